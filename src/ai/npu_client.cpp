/*
 * Loads a neural network and runs it through a table of runtime functions, filled either from the
 * runtime linked in or from a vendor library. NPU_Init reads the model, picks the runtime by the
 * mark in the network, creates it, and loads or shares the network. NPU_Run binds the caller's
 * buffers, runs the inference and turns quantised outputs into floats in place. NPU_UnInit gives
 * everything back. With the bypass 'A' there is no runtime behind the handle, so NPU_Run looks at
 * the bypass before it uses the table.
 */
#include "ai/npu_client.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>

#include "ai/runtime/network.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/memory.h"
#include "platform/properties.h"

namespace {
constexpr const char* npu_tag = "Nor_NPU";

// Calls each(name, entry, ours) for the entries of a handle's table, as long as it answers true.
template <class Each> bool each_entry(decltype(NPU_handle::call)& call, Each&& each) {
#define ENTRY(name) each("NeuronRuntime_" #name, call.name, NeuronRuntime_##name)
    // The && ends the walk at the first entry that is refused, so the later ones stay unfilled.
    return ENTRY(create) && ENTRY(loadNetworkFromBuffer) && ENTRY(setQoSOption) && ENTRY(getInputSize) &&
           ENTRY(setInput) && ENTRY(getOutputSize) && ENTRY(setOutput) && ENTRY(inference) && ENTRY(release) &&
           ENTRY(getVersion);
#undef ENTRY
}

void take_own_runtime(NPU_handle& handle) {
    each_entry(handle.call, [](const char*, auto& entry, auto* ours) {
        entry = ours;
        return true;
    });
}

bool has_own_runtime(const NPU_handle& handle) {
    // Both runtimes fill the same table, so the address of release tells whose functions it holds.
    return handle.vpuRuntime && handle.call.release == NeuronRuntime_release;
}

bool NPU_LoadRuntime(NPU_handle& handle) {
    for (const char* const path : {"/vendor/lib64/libneuron_runtime.so", "/odm/lib64/libneuron_runtime.so"})
        handle.library.open(path, VendorLibrary::or_its_stand_in);
    return each_entry(handle.call, [&](const char* name, auto& entry, auto*) {
        return handle.library.find(name, entry);
    });
}

// The container: "NorNPU", two zero bytes, where the network begins, its size. What follows is the compiler's own.
bool find_network(const uint8_t* model, size_t size, size_t& offset, size_t& length) {
    offset = 0;
    length = size;
    if (size < 16 || std::memcmp(model, "NorNPU", 6) != 0) return true;
    uint32_t place[2];
    std::memcpy(place, model + 8, sizeof place);
    offset = place[0];
    length = place[1];
    // The first comparison keeps size - offset from wrapping. Of 116 bytes, an offset of 16 leaves
    // room for a length of 100 and no more.
    return offset <= size && length <= size - offset;
}

NeuronQoS quality_of_service() {
    const int preference = property_number("vendor.camera.norvale.apu.property");
    const int boost = property_number("vendor.camera.norvale.apu.boost");
    const char* const power_off = "vendor.camera.norvale.apu.powerofftime";
    NeuronQoS options = {};
    options.preference = preference == 1 || preference == 2 ? preference : 0;
    options.priority = 1;
    // A setting of 2 gives 85 and 10 gives 5, so higher settings mean less boost; outside 2 to 10
    // it is 100.
    options.boost = uint8_t(boost >= 2 && boost <= 10 ? 105 - 10 * boost : 100);
    // An unset property has to be told apart from one that says 0.
    options.power_off_ms = property(power_off).empty() ? -1 : property_number(power_off);
    return options;
}

size_t elements(const NpuTensorDesc& tensor) {
    return size_t{tensor.dimensions[0]} * tensor.dimensions[1] * tensor.dimensions[2];
}

size_t bytes(const NpuTensorDesc& tensor) {
    // This is the room the caller has: a float output takes 4 bytes an element, though dequantise
    // reads only 1 for each.
    return elements(tensor) * (tensor.type == npu_16_bit ? 2 : tensor.type == npu_float_from_8_bit ? 4 : 1);
}

void fill_with_pattern(const NpuRunParam& run) {
    constexpr size_t most = 12 << 20;
    for (int i = 0; i < std::min(run.outputNum, npu_tensors) && run.outputs[i].buffer; ++i) {
        auto* const out = static_cast<uint8_t*>(run.outputs[i].buffer);
        for (size_t j = 0; j < std::min(bytes(run.outputs[i]), most); ++j) out[j] = uint8_t(j % 127);
    }
}

// The runtime reads and writes as much as its network needs, whatever the caller has. A network for smaller tiles would
// leave the rest of an output as it was.
template <class GetSize, class Set>
bool bind_tensors(void* runtime, GetSize get_size, Set set, const NpuTensorDesc* tensors, int count) {
    for (int i = 0; i < count; ++i) {
        size_t size;
        if (get_size(runtime, uint64_t(i), &size) != 0 || size > bytes(tensors[i])) return false;
        // Together with the check above, 16-bit tensors have to match exactly; the other types may
        // be larger than the network needs.
        if (tensors[i].type == npu_16_bit && size < bytes(tensors[i])) return false;
        if (set(runtime, uint64_t(i), tensors[i].buffer, size, neuron_plain_memory) != 0) return false;
    }
    return true;
}

void dequantise(const NPU_handle& handle, const NpuRunParam& run) {
    for (int i = 0; i < run.outputNum; ++i) {
        const auto& [enabled, zero_point, scale] = handle.dequantisation[i];
        if (!enabled || run.outputs[i].type != npu_float_from_8_bit) return;
        auto* const out = static_cast<uint8_t*>(run.outputs[i].buffer);
        for (size_t k = elements(run.outputs[i]); k-- > 0;) {   // backwards: a float covers only bytes that were read
            // With a scale of 0.5 and a zero point of 10, a byte of 14 becomes 2.0. Element 3 is
            // read from byte 3 and written to bytes 12 to 15.
            const float value = scale * float(out[k] - zero_point);
            std::memcpy(out + 4 * k, &value, sizeof value);
        }
    }
}
}

int NPU_CloseRuntime(VendorLibrary& library) {
    library.close();
    return 0;
}

NPU_handle::~NPU_handle() {
    // Has to come before the library closes, as release may be code inside it. The model's bytes
    // are freed last, when the runtime is gone.
    if (vpuRuntime) call.release(vpuRuntime);
    NPU_CloseRuntime(library);
    MMemFree(nullptr, DlaData);
}

// A path takes precedence over model and size. Returns 0, or 1 when the file can't be opened, or
// -1 for other failures; *handle is then null, and the half-made handle is destroyed along with
// what it holds. After success the caller owns the handle until NPU_UnInit.
int NPU_Init(NPU_handle** handle, const char* path, const void* model, int32_t size, const NPU_handle* neighbour) {
    *handle = nullptr;
    std::unique_ptr<NPU_handle> made(new (std::nothrow) NPU_handle);
    if (!made) {
        log_as(npu_tag, "NPU_handle malloc err\n");
        return -1;
    }
    const std::string bypass = property("vendor.camera.norvale.apu.bypass");
    if (bypass.starts_with('A') || bypass.starts_with('C')) made->bypass = bypass[0];
    if (made->bypass == 'A') {
        *handle = made.release();
        return 0;
    }

    using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;
    const File file(path ? std::fopen(platform_path(path).c_str(), "rb") : nullptr, std::fclose);
    if (path) {
        if (!file) return 1;
        std::fseek(file.get(), 0, SEEK_END);
        // A failed ftell stays at -1 and is refused below.
        size = int32_t(std::clamp(std::ftell(file.get()), -1L, long{INT32_MAX}));
        std::rewind(file.get());
    }
    if (size < 0) return -1;
    const size_t length = size_t(size);
    made->DlaData = static_cast<uint8_t*>(MMemAlloc(nullptr, length));
    if (!made->DlaData) {
        log_as(npu_tag, "DlaData malloc err\n");
        return -1;
    }
    if (!path) MMemCpy(made->DlaData, model, length);
    else if (std::fread(made->DlaData, 1, length, file.get()) != length) return -1;

    size_t offset, network_size;
    if (!find_network(made->DlaData, length, offset, network_size)) return -1;
    if (begins_with_own_mark(std::as_bytes(std::span(made->DlaData + offset, network_size)))) take_own_runtime(*made);
    else if (!NPU_LoadRuntime(*made)) return -1;
    uint32_t version[4];
    made->call.getVersion(version);
    const NeuronEnvironment environment = {.device = neuron_unit, .reserved = {}};
    if (made->call.create(&environment, &made->vpuRuntime) != 0) return -1;
    // Only two handles on the linked runtime can share, as NeuronRuntime_shareNetwork has no entry
    // in the table. The model is read even then, since its mark decides which runtime this handle
    // gets.
    const bool shares = neighbour && has_own_runtime(*neighbour) && has_own_runtime(*made);
    if (shares) NeuronRuntime_shareNetwork(made->vpuRuntime, neighbour->vpuRuntime);
    else if (made->call.loadNetworkFromBuffer(made->vpuRuntime, made->DlaData + offset, network_size) != 0) return -1;
    const NeuronQoS options = quality_of_service();
    made->call.setQoSOption(made->vpuRuntime, &options);
    *handle = made.release();
    return 0;
}

int NPU_Run(NPU_handle* handle, const NpuRunParam* run) {
    if (!handle) {
        log_as(npu_tag, "NPU_handle is NULL\n");
        return -1;
    }
    if (handle->bypass == 'A') {
        fill_with_pattern(*run);
        return 0;
    }
    const auto& [input_num, output_num, inputs, outputs] = *run;
    if (!inputs[0].buffer || !outputs[0].buffer || input_num > npu_tensors || output_num > npu_tensors) {
        log_as(npu_tag, "InputBuf:%p,OutputBuf:%p,inputNum:%d,outputNum:%d\n",
               inputs[0].buffer, outputs[0].buffer, input_num, output_num);
        return -1;
    }
    const auto& call = handle->call;
    // Buffers come with each call, so they are bound anew before every inference.
    if (!bind_tensors(handle->vpuRuntime, call.getInputSize, call.setInput, inputs, input_num)) return -1;
    if (!bind_tensors(handle->vpuRuntime, call.getOutputSize, call.setOutput, outputs, output_num)) return -1;
    if (call.inference(handle->vpuRuntime) != 0) return -1;
    dequantise(*handle, *run);
    // 'C' goes through the whole inference and then overwrites its results, whereas 'A' has
    // returned above without one.
    if (handle->bypass == 'C') fill_with_pattern(*run);
    return 0;
}

void NPU_Rest(const NPU_handle& handle) {
    // The table has no entry for rest, so a vendor runtime is left alone.
    if (has_own_runtime(handle)) NeuronRuntime_rest(handle.vpuRuntime);
}

int NPU_UnInit(NPU_handle* handle) {
    if (!handle) {
        log_as(npu_tag, "UnInit NPU_handle is NULL\n");
        return -1;
    }
    delete handle;
    return 0;
}
