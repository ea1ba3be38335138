// Sub-network: hands its inputs to a runtime outside the engine, with a compiled graph that its first constant holds.
//
// No rule knows what that graph gives back: the outputs keep the shapes that the model stores.
#include "ops/edges/subnet.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "common/check.h"
#include "engine/backend.h"
#include "ops/edges/edges.h"
#include "ops/edges/subnet_blob.h"
#include "ops/frame/kernel_record.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct SubnetLayer {
    TarnLayer head;
    uint32_t subtype = 0;                     // 8, 9 and 10 each stand for a runtime
    uint32_t reserved = 0;
    TarnArenaVector reserved_vector = {};
    TarnIndexList reserved_list;
    uint32_t reserved2[6] = {};
};
// The plan gives a layer's scratch to other layers too, so the bridge is kept here.
struct TarnSubnetState {
    Word tag;
    uint32_t scratch;
    void* bridge;                             // null: none
    uint32_t subtype;                         // of the bridge: a caller may change the layer's
    uint32_t reserved[5];
};
#pragma pack(pop)
static_assert(sizeof(SubnetLayer) == 84 && sizeof(TarnSubnetState) == 40);

constexpr uint32_t refused_subtype = 2, by_executor = 8, by_one_set = 9, by_two_sets = 10;

// Of subtypes 9 and 10: one block, in which the records of the inputs follow, and then those of the outputs.
template <class Head, class Record> struct Bridge : Head {
    uint32_t inputs, outputs;
    // Both point into the same block, right behind this struct, so one operator delete frees
    // everything. The outputs' records follow the inputs' without a gap, and refresh_records
    // relies on it.
    Record *input_records, *output_records;
};
struct Head9 {
    uint64_t reserved;
    // Belongs to the runtime; null after a failed open. Run and close are called with it all the
    // same.
    void* context;
    Subnet9Operations operations;
};
struct Head10 {
    uint64_t reserved;
    void* context;
    // 0 unless a configuration is given. 1 chooses the second set, any other value the first.
    uint32_t variant;
    Subnet10Operations operations;

    // Null, unless both sets have it.
    template <class Operation> Operation chosen(Operation Subnet10Operations::Set::*which) const {
        if (!(operations.first.*which) || !(operations.second.*which)) return nullptr;
        return (variant == 1 ? operations.second : operations.first).*which;
    }
};
using Bridge9 = Bridge<Head9, Subnet9Record>;
using Bridge10 = Bridge<Head10, Subnet10Record>;
using Set = Subnet10Operations::Set;
static_assert(sizeof(Bridge9) == 72 && sizeof(Bridge10) == 96);

// The engine has a status of its own for exhausted memory.
template <class Body> int with_status(Body&& body) {
    try {
        return body();
    } catch (const Fault& fault) {
        return fault.status;
    } catch (const std::bad_alloc&) {
        return tarn_no_room;
    }
}

// A configuration counts as given only if its size reaches the field reserved; a shorter one is
// treated like null.
bool is_given(const TarnNetConfig* config) { return config && config->size >= offsetof(TarnNetConfig, reserved); }

// The size of what a runtime reads or writes, which has to lie within the tensor.
uint32_t bytes_within(const TarnTensor& tensor, int64_t items, std::span<const uint32_t> dims) {
    // The extents leave out what items already covers: 2 items of f32 with extents 3, 4 and 5 make
    // 2 * 4 * 3 * 4 * 5 = 480 bytes.
    ptrdiff_t bytes = times(items, element_size(tensor.type));
    for (const uint32_t extent : dims) bytes = times(bytes, extent);
    require(tensor.host, tarn_no_data);
    // Compared as unsigned, so that a negative product counts as huge and is refused. The limit of
    // 32 bits is that of the records' bytes field.
    require(uint64_t(bytes) <= std::min<uint64_t>(storage_bytes(tensor), UINT32_MAX), tarn_bad_argument);
    return uint32_t(bytes);
}

template <class B> B& new_bridge(TarnSubnetState& state, uint32_t subtype, const SubnetBlob& blob) {
    using Record = std::remove_pointer_t<decltype(B::input_records)>;
    // One block for the struct and its records: a Bridge9 with 2 inputs and 1 output takes 72 + 3
    // * 32 = 168 bytes. It comes from plain operator new, to match the operator delete in
    // cpu_subnet_release.
    B* const bridge = new (operator new(sizeof(B) + sizeof(Record) * blob.descriptors.size())) B{};
    bridge->inputs = blob.header->inputs, bridge->outputs = blob.header->outputs;
    bridge->input_records = reinterpret_cast<Record*>(bridge + 1);
    bridge->output_records = bridge->input_records + bridge->inputs;
    for (Record* record = bridge->input_records; const SubnetDescriptor& descriptor : blob.descriptors) {
        *record = {};
        // Skips the descriptor's first extent; refresh_records takes the tensor's dim_n in its
        // place when it works out the bytes.
        for (size_t i = 0; i < std::size(record->dims); ++i) record->dims[i] = descriptor.dims[i + 1];
        // Holds only until a run, when refresh_records puts the tensor's element size here. Before
        // that, cpu_subnet_create_s9 hands the first input's word to open.
        record++->element_size = descriptor.element_word;
    }
    // The state owns the bridge from here on, before open is called, so cpu_subnet_release can
    // free it even if open fails.
    state.bridge = bridge, state.subtype = subtype;
    return *bridge;
}

// Comes before each run of subtypes 9 and 10, because a tensor's memory, type and batch may differ
// from the last run, and the runtime works on the tensors themselves.
template <class B> void refresh_records(TarnNet* net, uint32_t layer, B& bridge) {
    for (uint32_t i = 0; i < bridge.inputs + bridge.outputs; ++i) {
        const TarnTensor& tensor = i < bridge.inputs ? input(net, layer, i) : output(net, layer, i - bridge.inputs);
        auto& record = bridge.input_records[i];
        record.element_size = element_size(tensor.type);
        record.bytes = bytes_within(tensor, tensor.dims[dim_n], record.dims);
        record.data = tensor.host;
    }
}

uint32_t performance_of(const TarnNetConfig* config) {
    constexpr uint32_t by_option[] = {1, 2, 5, 3, 6, 7, 8};
    constexpr int32_t first_without = 11;
    if (!is_given(config)) return 1;
    // Options 0 to 6 come from the table, so 2 yields 5. From 7 to 10 the comparison gives 1, and
    // from 11 on 0. The cast makes an option with the top bit set negative, and that gives 1 too.
    return config->option < std::size(by_option) ? by_option[config->option] : int32_t(config->option) < first_without;
}

int cpu_subnet_run_s8(TarnNet* net, uint32_t layer, const Subnet8Handle& handle) {
    if (!handle.executor) return tarn_no_bridge;
    const SubnetBlob blob(net, layer);
    std::vector<Subnet8Entry> inputs, results;
    for (uint32_t i = 0; i < blob.header->inputs; ++i) {
        const SubnetDescriptor& given = blob.descriptors[i];
        inputs.push_back({input(net, layer, i).host, {given.dims[0], given.dims[1], given.dims[2], given.dims[3]}});
        // Here the dims include the descriptor's first extent, hence 1 item. The check comes
        // before execute, so the runtime isn't told of more data than the tensor holds.
        bytes_within(input(net, layer, i), 1, inputs.back().dims);
    }
    if (const int status = handle.executor->execute(inputs, results)) return status;
    if (results.empty()) return tarn_no_data;
    for (uint32_t j = 0; j < blob.header->outputs; ++j) {
        // Fewer results than outputs is an error; surplus ones are ignored.
        if (j == results.size()) return tarn_bad_argument;
        if (!results[j].data) return tarn_no_bridge;
        // An extent of 0 would make the whole product 0, and nothing would be copied: {10, 0, 0,
        // 0} has to count as 10 elements.
        std::ranges::replace(results[j].dims, 0u, 1u);
        const TarnTensor& out = output(net, layer, j);
        // The result names no type, so its length is reckoned in the output's element size. It has
        // to fit the output's memory before memcpy writes there.
        const uint32_t bytes = bytes_within(out, 1, results[j].dims);
        std::memcpy(out.host, results[j].data, bytes);
    }
    return tarn_ok;
}

int cpu_subnet_run_s9(TarnNet* net, uint32_t layer, Bridge9& b) {
    refresh_records(net, layer, b);
    const auto run = b.operations.run;
    return run ? run(&b.context, b.input_records, b.inputs, b.output_records, b.outputs, 0) : tarn_no_bridge;
}

int cpu_subnet_run_s10(TarnNet* net, uint32_t layer, Bridge10& b) {
    refresh_records(net, layer, b);
    const auto run = b.chosen(&Set::run);
    return run ? run(b.context, b.input_records, b.inputs, b.output_records, b.outputs, 0, 1) : tarn_no_bridge;
}

int cpu_subnet_run(TarnNet* net, uint32_t state_offset, uint32_t layer) {
    const uint32_t subtype = at<SubnetLayer>(net, layer)->subtype;
    // Has to precede the next test, which would let 2 pass as a subtype that does nothing.
    if (subtype == refused_subtype || subtype > by_two_sets) return tarn_bad_argument;
    if (subtype < by_executor) return tarn_ok;                // these are defined to do nothing
    const void* const result = output_count(net, layer) ? output(net, layer).host : nullptr;
    if (result && is_outline(result)) return tarn_ok;         // the other engine knows
    const TarnSubnetState& state = *at<TarnSubnetState>(net, state_offset);
    // The bridge's type follows the subtype it was made for. If the layer's subtype has changed
    // since, the casts below would read the wrong struct.
    if (!state.bridge || state.subtype != subtype) return tarn_no_bridge;
    return with_status([&] {
        if (subtype == by_executor) return cpu_subnet_run_s8(net, layer, *static_cast<Subnet8Handle*>(state.bridge));
        if (subtype == by_one_set) return cpu_subnet_run_s9(net, layer, *static_cast<Bridge9*>(state.bridge));
        return cpu_subnet_run_s10(net, layer, *static_cast<Bridge10*>(state.bridge));
    });
}

// A stored state may hold anything.
int cpu_subnet_prepare(TarnNet* net, uint32_t state, uint32_t, uint32_t) {
    // Left as it is, cpu_subnet_release would take a stray value for a bridge and free it.
    at<TarnSubnetState>(net, state)->bridge = nullptr;
    net->flags |= has_subnet;
    return tarn_ok;
}

int cpu_subnet_release(TarnNet* net, uint32_t state_offset, uint32_t, uint32_t) {
    TarnSubnetState& state = *at<TarnSubnetState>(net, state_offset);
    void* const bridge = state.bridge;
    // Cleared first, so that a second release finds nothing to free.
    state.bridge = nullptr;
    if (!bridge) return tarn_ok;
    if (state.subtype == by_executor) {
        // Frees the handle at the end of the block, after the executor and the model that it
        // points to. The executor's destructor is protected, so destroy is the way to end it.
        const std::unique_ptr<Subnet8Handle> handle(static_cast<Subnet8Handle*>(bridge));
        if (handle->executor) handle->executor->destroy();
        delete handle->model;
        return tarn_ok;
    }
    if (state.subtype == by_one_set) {
        Bridge9& b = *static_cast<Bridge9*>(bridge);
        if (b.operations.close) b.operations.close(&b.context);
    } else {
        Bridge10& b = *static_cast<Bridge10*>(bridge);
        if (const auto close = b.chosen(&Set::close)) close(&b.context, 1);
    }
    operator delete(bridge);
    return tarn_ok;
}

template <class Body> int set_up(TarnNet* net, uint32_t state, uint32_t layer, Body&& body) {
    // Comes before the blob is read: if that faults, the layer is left without a bridge, and its
    // run answers tarn_no_bridge.
    cpu_subnet_release(net, state, layer, 0);
    return with_status([&] {
        body(*at<TarnSubnetState>(net, state), SubnetBlob(net, layer));
        return int{tarn_ok};
    });
}

constexpr TarnKernelRecord kernel() {
    TarnKernelRecord record = cpu_kernel<TarnSubnetState, 0x2c0>(cpu_subnet_run);
    record.prepare = cpu_subnet_prepare;
    record.unprepare = cpu_subnet_release;
    return record;
}
}

int cpu_subnet_create_s8(TarnNet* net, uint32_t state, uint32_t layer, const Subnet8Operations& operations) {
    return set_up(net, state, layer, [&](TarnSubnetState& s, const SubnetBlob& blob) {
        if (!operations.open) return;
        const std::vector<const std::byte*> tails = blob.tails();
        const uint32_t inputs = blob.header->inputs;
        // With 2 inputs and 1 output, open gets tails 0 and 1 as inputs and tail 2 as output. The
        // array of pointers goes when this body ends, so open must not keep it. If open returns
        // null, there is no bridge.
        s.bridge = operations.open({tails.data(), inputs}, {tails.data() + inputs, blob.header->outputs});
        s.subtype = by_executor;
    });
}

// A runtime that can't be opened leaves no context: it is up to its run to say so.
int cpu_subnet_create_s9(TarnNet* net, uint32_t state, uint32_t layer, const TarnNetConfig* config,
                         const Subnet9Operations& operations) {
    constexpr uint32_t modes = 4, usual_mode = 1, prepares_at_once = 2;
    return set_up(net, state, layer, [&](TarnSubnetState& s, const SubnetBlob& blob) {
        const std::vector<const std::byte*> tails = blob.tails();
        Bridge9& b = new_bridge<Bridge9>(s, by_one_set, blob);
        b.operations = operations;
        if (!operations.open) return;
        const Subnet9Graph graph = {blob.payload.data(), uint32_t(blob.payload.size()), blob.header->region};
        // Modes 0 to 3 pass, others become 1. Without inputs the first record would be an
        // output's, or lie behind the block, so the word is 0 then.
        const Subnet9Settings settings = {blob.header->mode < modes ? uint32_t{blob.header->mode} : usual_mode,
                                          performance_of(config), b.inputs ? b.input_records->element_size : 0};
        if (operations.open(&b.context, {tails.data(), b.inputs}, {tails.data() + b.inputs, b.outputs}, graph,
                            settings, 1))
            b.context = nullptr;
        else if (is_given(config) && config->mode == prepares_at_once && operations.prepare)
            operations.prepare(&b.context, 1, 0, b.inputs, 0, b.outputs);
    });
}

int cpu_subnet_create_s10(TarnNet* net, uint32_t state, uint32_t layer, const TarnNetConfig* config,
                          const Subnet10Operations& operations) {
    return set_up(net, state, layer, [&](TarnSubnetState& s, const SubnetBlob& blob) {
        Bridge10& b = new_bridge<Bridge10>(s, by_two_sets, blob);
        b.operations = operations;
        if (is_given(config)) b.variant = config->mode;
        const auto open = b.chosen(&Set::open);
        if (open && open(&b.context, 0, blob.payload.data(), uint32_t(blob.payload.size()), 1)) b.context = nullptr;
    });
}

const TarnOpTypeDescriptor op_desc_subnet = op_type<SubnetLayer, 0x251>(64, tarn_op_return_zero);
const TarnKernelRecord cpu_kernel_subnet = kernel();
const Operator op_subnet = {"SubNetwork", &op_desc_subnet, {&cpu_kernel_subnet, &cpu_kernel_subnet}};

std::vector<Tensor> subnet(NetBuilder& b, const std::vector<Tensor>& inputs, uint32_t subtype,
                           std::span<const uint8_t> blob, const std::vector<Format>& outputs) {
    // The constant's one extent is the length in bytes, as SubnetBlob reads it back.
    const LayerDescription layer = {inputs, {Constant::given(blob, {int32_t(blob.size())})}, int(outputs.size())};
    std::vector<Tensor> made =
        b.add_layer(op_subnet, layer, [&](void* record) { static_cast<SubnetLayer*>(record)->subtype = subtype; });
    for (size_t i = 0; i < made.size(); ++i) b.fix(made[i], outputs[i]);
    return made;
}
}

// Subtype 8 gets no bridge from this, while 9 and 10 get one without operations; in both cases the
// layer's run answers tarn_no_bridge. A damaged blob is reported already here.
int tarn_subnet_create(TarnNet* net, uint32_t state, uint32_t layer, const TarnNetConfig* config) {
    using namespace ops;
    switch (at<SubnetLayer>(net, layer)->subtype) {
    case by_executor: return cpu_subnet_create_s8(net, state, layer, {});
    case by_one_set: return cpu_subnet_create_s9(net, state, layer, config, {});
    case by_two_sets: return cpu_subnet_create_s10(net, state, layer, config, {});
    default: return tarn_ok;
    }
}
