/*
 * Fills in configuration records, answers questions about blobs, creates nets in place and hands
 * calls on a net to its back end. Both ways of creating one start with open, which checks the two
 * headers and resets the arena, then look the back end's table up by the number in the header and
 * let that table finish the net. From then on the functions that take a net go through call, which
 * picks a slot of net->runtime and has one rule for null nets and empty slots. The net is the
 * caller's block itself, so nothing here allocates or frees memory.
 */
#include "engine/engine.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "engine/backend.h"
#include "engine/registry.h"

namespace {
// Both a lower bound on what a caller must hand over before its header is read, and the lowest
// place where an arena may start.
constexpr uint32_t header_size = 160;

// The caller says how long its record is, and all of that is zeroed, not just the part known here:
// with a size of 80, a 64-byte record and the 16 bytes after it. So config must really have size
// bytes behind it. A size that is too small leaves the memory untouched.
template <class Record> Record* init_config(Record* config, uint32_t size) {
    if (!config || size < sizeof(Record)) return nullptr;
    std::memset(config, 0, size);
    config->size = size;
    return config;
}

// type_identity_t keeps value out of the deduction, so Field comes from the member alone. Without
// it, a plain 1 for a uint32_t field would be deduced as int and the call wouldn't compile.
template <class Record, class Field>
int store(Record* config, Field Record::*field, std::type_identity_t<Field> value) {
    if (!config) return tarn_bad_argument;
    config->*field = value;
    return tarn_ok;
}

// Options lie eight to a byte, lowest bit first: option 13 is bit 5 of byte 1, mask 32. Anything
// above 255 would fall outside the 32 bytes and is refused.
int set_option(TarnNetConfig* config, uint32_t option, bool on) {
    if (!config || option > 255) return tarn_bad_argument;
    const uint8_t bit = uint8_t(1u << option % 8);
    uint8_t& byte = config->options[option / 8];
    byte = uint8_t(on ? byte | bit : byte & ~bit);
    return tarn_ok;
}

// Only the first two of the four version words have to match the registry's; the other two may
// differ.
bool has_magic(const uint32_t (&version)[4]) { return std::equal(version, version + 2, tarn_op_registry()->version); }

// The arena lies inside the block, behind the header.
bool is_sound(const TarnNet& net) {
    // At least one 8-byte extent must fit between the arena's start and the block's end, which
    // keeps the subtraction in open from going below zero. The product is taken in 64 bits: a
    // free_count of 0x20000000 times 8 would be 0 in 32 bits and pass.
    return net.size >= sizeof(TarnNet) && net.size % 8 == 0 && net.arena_start >= header_size &&
           net.arena_start % 8 == 0 && net.free_count > 0 && net.arena_start + 8 * uint64_t{net.free_count} <= net.size;
}

// Checks both blobs' headers and opens the arena. Writes nothing before all checks have passed.
int open(void* block, uint32_t block_size, const void* weights, uint32_t weights_size) {
    // The order matters: pointers first, then lengths, and only then are the headers read.
    if (!block || !weights) return tarn_bad_argument;
    if (block_size < header_size || weights_size < sizeof(TarnWeights)) return tarn_no_room;
    TarnNet& net = *static_cast<TarnNet*>(block);
    const TarnWeights& data = *static_cast<const TarnWeights*>(weights);
    if (!has_magic(net.version) || !has_magic(data.version) || net.model_id != data.model_id) return tarn_mismatch;
    // Buffers longer than the headers ask for are fine. This has to hold before the extent is
    // written, since its place is counted from net.size and not from block_size.
    if (net.size > block_size || net.weights_size > weights_size) return tarn_no_room;
    // For a size of 4096 and an arena that starts at 1024, the single free extent is written at
    // 4088 and covers 3064 bytes, everything but itself.
    if (!is_sound(net)) return tarn_mismatch;
    // Whatever an earlier life of the net has left in the arena, or in the header, ends here.
    net.free_count = 1;
    *at<TarnExtent>(&net, net.size - 8) = {net.arena_start, net.size - 8 - net.arena_start};
    // Two flags describe the block and survive. The other three are raised so that the first
    // tarn_net_reshape does its full round, whatever the blob had stored.
    net.flags = (net.flags & (has_subnet | has_extension)) | inputs_changed | outputs_changed | must_reshape;
    // Addresses from an earlier use of the block must not be followed in this one. Without
    // has_extension the bytes of these fields are left alone.
    if (has_flag(&net, has_extension)) net.options = net.external = nullptr;
    // The base lies 8 bytes in front of the blob, so offset 8 is its first byte. place_workspace
    // stores its base the same way.
    net.weights = reinterpret_cast<uint64_t>(weights) - 8;
    return tarn_ok;
}

int place_workspace(TarnNet& net, void* workspace, uint32_t size) {
    net.workspace = 0;
    if (net.backend == TarnBackendId::hexagon) return tarn_ok;        // it takes none
    if (!workspace) return net.workspace_size ? tarn_bad_argument : tarn_ok;
    uint64_t start = reinterpret_cast<uint64_t>(workspace);
    const uint64_t end = start + size;
    // Rounding eats into the caller's room. A start of 1001 becomes 1008, so a net that needs 64
    // bytes ends at 1072 and the caller must have given 71.
    if (net.backend == TarnBackendId::cpu) start = (start + 15) / 16 * 16;
    if (start + net.workspace_size > end) return tarn_mismatch;
    // Clears all that the caller gave, not just the part the net needs, and only once the size has
    // been found sufficient.
    if (net.backend == TarnBackendId::opencl) std::memset(workspace, 0, size);
    net.workspace = start - 8;
    return tarn_ok;
}

// Calls a function of the net's back end. `otherwise` is the answer of one that lacks it.
template <class Result, class... Arguments, class... Given>
auto call(TarnNet* net, Result (*TarnRuntimeTable::*slot)(TarnNet*, Arguments...), int otherwise, Given... given) {
    using Answer = std::conditional_t<std::is_void_v<Result>, int, Result>;
    // A net whose runtime is null is treated like one whose back end lacks the function.
    const auto function = net && net->runtime ? net->runtime->*slot : nullptr;
    // A null net turns tarn_unsupported into tarn_bad_argument, so callers can tell the two apart.
    // Getters pass a neutral value instead, and that comes back for a null net as well.
    if (!function) return Answer(net || otherwise != tarn_unsupported ? otherwise : int{tarn_bad_argument});
    // A slot without a result can't report failure, so tarn_ok says only that it was called.
    if constexpr (std::is_void_v<Result>) {
        function(net, given...);
        return int{tarn_ok};
    } else {
        return function(net, given...);
    }
}
using Table = TarnRuntimeTable;
}

// Apart from size, mode is the one field that doesn't start as zero.
TarnNetConfig* Tarn_Config_Init(TarnNetConfig* config, uint32_t size) {
    if (!init_config(config, size)) return nullptr;
    config->mode = 2;
    return config;
}
int Tarn_Config_SetMode(TarnNetConfig* config, uint32_t mode) { return store(config, &TarnNetConfig::mode, mode); }
int Tarn_Config_SetOption(TarnNetConfig* config, uint32_t option) { return set_option(config, option, true); }
int Tarn_Config_ClearOption(TarnNetConfig* config, uint32_t option) { return set_option(config, option, false); }
int Tarn_Config_EnableFlag(TarnNetConfig* config) { return store(config, &TarnNetConfig::flag, 1); }
int Tarn_Config_DisableFlag(TarnNetConfig* config) { return store(config, &TarnNetConfig::flag, 0); }

TarnRunConfig* Tarn_RunConfig_Init(TarnRunConfig* config, uint32_t size) {
    if (!init_config(config, size)) return nullptr;
    // These start with all bits set, so a 0 that the caller stores differs from the initial value;
    // option1 starts as 0.
    config->option2 = config->device_type = UINT32_MAX;
    return config;
}
int Tarn_RunConfig_SetOption1(TarnRunConfig* config, uint32_t value) {
    return store(config, &TarnRunConfig::option1, value);
}
int Tarn_RunConfig_SetOption2(TarnRunConfig* config, uint32_t value) {
    return store(config, &TarnRunConfig::option2, value);
}
int Tarn_RunConfig_SetDeviceType(TarnRunConfig* config, uint32_t value) {
    return store(config, &TarnRunConfig::device_type, value);
}

uint32_t Tarn_Net_GetHeaderSize() { return header_size; }

// Works on a bare header, before any net exists, which is why the table is found by the back end's
// number and not through net->runtime. The header isn't checked against the registry, and 0 is
// also the answer for null and for unknown keys.
uint64_t Tarn_Net_GetInfo(const void* header, uint32_t key) {
    if (!header) return 0;
    const TarnNet* const net = static_cast<const TarnNet*>(header);
    switch (key) {
    case info_block_size: return net->size;
    case info_weights_size: return net->weights_size;
    case info_workspace_size: return net->workspace_size;
    case info_backend: return uint32_t(net->backend);
    // These keys are answered by the back end itself, and are 0 if it is unknown or has no query.
    case 0x80000001: case 0x80000002: case 0x80000004: case 0x40000001: {
        const TarnRuntimeTable* const table = tarn_backend_runtime_table(uint32_t(net->backend));
        return table && table->query ? table->query(net, key) : 0;
    }
    default: return 0;
    }
}

// Compares the blobs with each other in all four version words, but not with this engine. open
// asks for other things, so neither result foretells the other. version may be null, and is
// written only on success.
int Tarn_Net_CheckCompatible(const void* header, const void* weights, uint32_t version[4]) {
    if (!header || !weights) return tarn_bad_argument;
    const TarnNet& net = *static_cast<const TarnNet*>(header);
    const TarnWeights& data = *static_cast<const TarnWeights*>(weights);
    if (std::memcmp(net.version, data.version, sizeof net.version) != 0 || net.model_id != data.model_id)
        return tarn_mismatch;
    if (version) std::memcpy(version, net.version, sizeof net.version);
    return tarn_ok;
}

void Tarn_GetVersion(uint32_t version[4]) { std::copy_n(tarn_op_registry()->version, 4, version); }

// An unknown back end and one that doesn't tell its version give different statuses.
int Tarn_Backend_GetVersion(uint32_t backend, uint32_t version[4]) {
    const TarnRuntimeTable* const table = tarn_backend_runtime_table(backend);
    if (!table) return tarn_no_backend;
    return table->version ? table->version(version) : int{tarn_unsupported};
}

// Callers may name a folder; no back end keeps files.
int Tarn_SetPathString(const char* path) { return path && strnlen(path, 1025) <= 1024 ? tarn_ok : tarn_bad_argument; }

// The caller's pointer is nulled before the first check and again if the back end fails, so it
// never keeps a net that wasn't finished. The block is changed even so once open has succeeded.
int Tarn_Net_Create(TarnNet** net, void* block, uint32_t block_size, const void* weights, uint32_t weights_size,
                    void* workspace, uint32_t workspace_size, TarnNetConfig* config) {
    if (!net) return tarn_bad_argument;
    *net = nullptr;
    if (const int status = open(block, block_size, weights, weights_size)) return status;
    TarnNet* const made = static_cast<TarnNet*>(block);
    const TarnRuntimeTable* const table = tarn_backend_runtime_table(uint32_t(made->backend));
    // Comes before the test of table, so a bad workspace is reported ahead of an unknown back end.
    if (const int status = place_workspace(*made, workspace, workspace_size)) return status;
    if (!table) return tarn_no_backend;
    *net = made;
    // The back end is given the caller's own workspace pointer, with the size that the net needs
    // instead of the one passed in. The rounded start is found only through made->workspace.
    const int status =
        table->create(net, made, block_size, weights, weights_size, workspace, made->workspace_size, config);
    if (status) *net = nullptr;
    return status;
}

// Skips place_workspace, so setting net.workspace is left to the back end.
int Tarn_Net_CreateEx(TarnNet** net, void* block, uint32_t block_size, const void* weights, uint32_t weights_size,
                      TarnNetConfig* config) {
    if (!net) return tarn_bad_argument;
    *net = nullptr;
    if (const int status = open(block, block_size, weights, weights_size)) return status;
    TarnNet* const made = static_cast<TarnNet*>(block);
    const TarnRuntimeTable* const table = tarn_backend_runtime_table(uint32_t(made->backend));
    if (!table) return tarn_no_backend;
    // By now open has already reset the block, though no net comes of it.
    if (!table->create_with_workspace) return tarn_unsupported;
    *net = made;
    const int status = table->create_with_workspace(net, made, block_size, weights, weights_size, config);
    if (status) *net = nullptr;
    return status;
}

int Tarn_Net_Forward(TarnNet* net, const void* options) {
    return call(net, &Table::forward, tarn_unsupported, options);
}
// Releasing null is an error here and not a silent success, so owners test their pointer first.
int Tarn_Net_Release(TarnNet* net) { return call(net, &Table::release, tarn_unsupported); }

// For this and the setters below, the index and the values go through unchecked; judging them is
// up to the back end.
int Tarn_Net_SetInputData(TarnNet* net, uint32_t i, void* data) {
    return call(net, &Table::set_input_data, tarn_unsupported, i, data);
}
int Tarn_Net_GetInputTensor(TarnNet* net, uint32_t i, TarnTensor** tensor) {
    return call(net, &Table::get_input_tensor, tarn_unsupported, i, tensor);
}
int Tarn_Net_SetInputShape(TarnNet* net, uint32_t i, const int32_t* dims) {
    return call(net, &Table::set_input_shape, tarn_unsupported, i, dims);
}
int Tarn_Net_SetInputParams(TarnNet* net, uint32_t i, const int32_t* alignments) {
    return call(net, &Table::set_input_align, tarn_unsupported, i, alignments);
}
int Tarn_Net_SetInputDataType(TarnNet* net, uint32_t i, uint32_t type) {
    return call(net, &Table::set_input_type, tarn_unsupported, i, type);
}
int Tarn_Net_SetInputLayout(TarnNet* net, uint32_t i, uint32_t layout) {
    return call(net, &Table::set_input_layout, tarn_unsupported, i, layout);
}
// The defaults of 1 for a scale and 0 for a zero point leave a number as it is: (q − 0) · 1 = q.
float Tarn_Net_GetInputScale(TarnNet* net, uint32_t i) { return call(net, &Table::input_scale, 1, i); }
uint32_t Tarn_Net_GetInputZeroPoint(TarnNet* net, uint32_t i) { return call(net, &Table::input_zero_point, 0, i); }
uint32_t Tarn_Net_GetInputDims(TarnNet* net, uint32_t i, int32_t* dims, uint32_t count) {
    return call(net, &Table::input_dims, 0, i, dims, count);
}

int Tarn_Net_SetOutputData(TarnNet* net, uint32_t i, void* data) {
    return call(net, &Table::set_output_data, tarn_unsupported, i, data);
}
int Tarn_Net_GetOutputTensor(TarnNet* net, uint32_t i, TarnTensor** tensor) {
    return call(net, &Table::get_output_tensor, tarn_unsupported, i, tensor);
}
int Tarn_Net_SetOutputShape(TarnNet* net, uint32_t i, const int32_t* dims) {
    return call(net, &Table::set_output_shape, tarn_unsupported, i, dims);
}
int Tarn_Net_SetOutputParams(TarnNet* net, uint32_t i, const int32_t* alignments) {
    return call(net, &Table::set_output_align, tarn_unsupported, i, alignments);
}
int Tarn_Net_SetOutputDataType(TarnNet* net, uint32_t i, uint32_t type) {
    return call(net, &Table::set_output_type, tarn_unsupported, i, type);
}
int Tarn_Net_SetOutputLayout(TarnNet* net, uint32_t i, uint32_t layout) {
    return call(net, &Table::set_output_layout, tarn_unsupported, i, layout);
}
float Tarn_Net_GetOutputScale(TarnNet* net, uint32_t i) { return call(net, &Table::output_scale, 1, i); }
uint32_t Tarn_Net_GetOutputZeroPoint(TarnNet* net, uint32_t i) { return call(net, &Table::output_zero_point, 0, i); }
uint32_t Tarn_Net_GetOutputDims(TarnNet* net, uint32_t i, int32_t* dims, uint32_t count) {
    return call(net, &Table::output_dims, 0, i, dims, count);
}

int Tarn_Net_Reserved(TarnNet* net, void* argument) { return call(net, &Table::reserved, tarn_unsupported, argument); }
int Tarn_Net_SetScalar(TarnNet* net, uint32_t id, const void* value, uint32_t type) {
    return call(net, &Table::set_scalar, tarn_unsupported, id, value, type);
}
int Tarn_Net_AttachExternal(TarnNet* net, void* object, void* argument) {
    return call(net, &Table::attach_external, tarn_unsupported, object, argument);
}
int Tarn_Net_RunExternal(TarnNet* net, void* argument, void* argument2) {
    return call(net, &Table::run_external, tarn_unsupported, argument, argument2);
}
int Tarn_Net_FinalizeDevice(TarnNet* net) { return call(net, &Table::finalize_device, tarn_unsupported); }
int Tarn_Net_SetExternalFlag(TarnNet* net, int32_t on) {
    return call(net, &Table::set_external_flag, tarn_unsupported, on);
}
int Tarn_Net_PlanPartialRun(TarnNet* net, const uint32_t* inputs, uint32_t input_count, const uint32_t* outputs,
                            uint32_t output_count) {
    return call(net, &Table::plan_partial_run, tarn_unsupported, inputs, input_count, outputs, output_count);
}
