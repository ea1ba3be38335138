// Our own neural runtime: the calls of a phone's (platform/neuron_runtime.h), on the processor, for the networks of
// network.h. Anything but 0 is a failure.
//
// It is linked into the library. A host builds this file once more, as libneuron_runtime.so, which takes networks of
// another mark: that stands in for the phone's own.
#include "platform/neuron_runtime.h"

#include "ai/runtime/orders.h"
#include "ai/runtime/strips.h"

namespace {
#ifdef NEURON_RUNTIME_STANDS_IN
constexpr uint32_t mark = stand_in_mark;
#else
constexpr uint32_t mark = own_mark;
#endif

// What a runtime handle points to. The strips may be shared with other instances; input and output
// are the caller's buffers, which have to last until the inference is over.
struct Instance {
#ifndef NORVALE_ON_PHONE
    Orders orders;
#endif
    std::shared_ptr<Strips> strips;
    const int16_t* input = nullptr;
    int16_t* output = nullptr;

    size_t tile_bytes() const { return strips ? strips->tile_words() * sizeof(int16_t) : 0; }
    // Refuses everything until there is a network. A buffer may be larger than a tile, but not
    // smaller.
    bool takes(uint64_t index, size_t bytes, int32_t attribute) const {
        return index == 0 && strips && bytes >= tile_bytes() && attribute == neuron_plain_memory;
    }
};

Instance& instance(void* runtime) { return *static_cast<Instance*>(runtime); }
}

// Off the phone, a new Instance also reads its Orders, so an order to refuse comes back from here
// as a failure.
int NeuronRuntime_create(const NeuronEnvironment* environment, void** runtime) {
    return guarded([&] {
        require(environment->device == neuron_unit, bad_argument);
        *runtime = new Instance;
        return ok;
    });
}

void NeuronRuntime_release(void* runtime) { delete static_cast<Instance*>(runtime); }

// Comes before the buffers are set, and they before the inference. A load drops the buffers set
// earlier, even if building the new strips then fails. Other instances that share the former
// strips keep them.
int NeuronRuntime_loadNetworkFromBuffer(void* runtime, const void* data, size_t size) {
    return guarded([&] {
        const std::optional<TileNetwork> network = from_bytes({static_cast<const std::byte*>(data), size});
        require(network && network->mark == mark, bad_argument);
        instance(runtime).input = instance(runtime).output = nullptr;   // they fitted the network before
        instance(runtime).strips = std::make_shared<Strips>(*network);
        return ok;
    });
}

// Afterwards both instances run the same Strips object, while the buffers stay each one's own.
void NeuronRuntime_shareNetwork(void* runtime, void* other) { instance(runtime).strips = instance(other).strips; }

// Needs a network: the strips are used without a check.
void NeuronRuntime_rest(void* runtime) { instance(runtime).strips->rest(); }

// The size is written whatever the index, and is 0 as long as there is no network.
int NeuronRuntime_getInputSize(void* runtime, uint64_t index, size_t* bytes) {
    *bytes = instance(runtime).tile_bytes();
    return index == 0 ? ok : bad_argument;
}

int NeuronRuntime_getOutputSize(void* runtime, uint64_t index, size_t* bytes) {
    *bytes = instance(runtime).tile_bytes();
    return index == 0 ? ok : bad_argument;
}

int NeuronRuntime_setInput(void* runtime, uint64_t index, const void* buffer, size_t bytes, int32_t attribute) {
    if (!instance(runtime).takes(index, bytes, attribute)) return bad_argument;
    instance(runtime).input = static_cast<const int16_t*>(buffer);
    return ok;
}

int NeuronRuntime_setOutput(void* runtime, uint64_t index, void* buffer, size_t bytes, int32_t attribute) {
    if (!instance(runtime).takes(index, bytes, attribute)) return bad_argument;
    instance(runtime).output = static_cast<int16_t*>(buffer);
    return ok;
}

// On a phone the strips run directly; elsewhere the orders come in between and may replace, alter
// or fail the run.
int NeuronRuntime_inference(void* runtime) {
    Instance& own = instance(runtime);
    if (!own.input || !own.output) return not_set_up;
#ifdef NORVALE_ON_PHONE
    return own.strips->run(own.input, own.output);
#else
    return own.orders.run(*own.strips, own.input, own.output);
#endif
}

// Accepts any wish and does nothing with it.
int NeuronRuntime_setQoSOption(void*, const NeuronQoS*) { return ok; }

int NeuronRuntime_getVersion(uint32_t version[4]) {
    Tarn_GetVersion(version);
    return ok;
}
