// Stands in for the phone's neural runtime, on the processor: runs the networks of host/network.h.
//
// Tests give it orders through the environment variable neuron_orders, read when an instance is created:
//
//     identity      the output is the input
//     clear=0       channel 0 of the output is 0
//     fail=7        the 7th run fails, counted over all instances that live together
//     refuse        no instance can be created
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <memory>
#include <sstream>

#include "platform/host/network.h"
#include "platform/neuron_runtime.h"

namespace {
constexpr int block = 16;                                                  // px, two vectors of eight
using Vector = float __attribute__((vector_size(32)));

Vector fused(float weight, Vector v, Vector sum) {
    for (int i = 0; i < 8; ++i) sum[i] = __builtin_fmaf(weight, v[i], sum[i]);
    return sum;
}

// One convolution, fed row by row. Three rows of its input are all that it keeps: they stay in the cache.
class Layer {
public:
    // Takes the pitch from the Runtime, as all layers must share it: each writes straight into the
    // rows of the next.
    Layer(const Convolution& c, int pitch) : c(c), pitch(pitch), rows(size_t(3 * c.in * pitch)), weights(c.weights.size()) {
        // Four output channels side by side, as convolve reads them.
        const size_t taps = size_t(c.in) * 9;
        // With 4 input channels there are 36 taps, and tap 2 of output channel 5 moves from 5 * 36
        // + 2 = 182 to (36 + 2) * 4 + 1 = 153. This needs a multiple of 4 output channels, which
        // from_bytes ensures.
        for (size_t out = 0; out < size_t(c.out); ++out)
            for (size_t tap = 0; tap < taps; ++tap)
                weights[(out / 4 * taps + tap) * 4 + out % 4] = c.weights[out * taps + tap];
    }

    // Where the next row goes: one plane for each channel, a pitch apart.
    float* next_row() { return row(count++); }
    // convolve reads back to row count - 3, so it may run only once this holds.
    bool full() const { return count >= 3; }
    // Old rows stay in memory but are overwritten before full() holds again.
    void restart() { count = 0; }

    // Makes one output row from the last three input rows. Column x comes from input columns x to
    // x + 2, so each layer shifts the image left by one and shortens it by two. A block reads 18
    // columns, hence the + 2 in the loop's bound; columns beyond the valid ones are computed but
    // not used in the end.
    void convolve(float* out) {
        for (int channel = 0; channel < c.out; channel += 4)
            for (int x = 0; x + block + 2 <= pitch; x += block) {
                Vector sum[4][2];
                for (int o = 0; o < 4; ++o) sum[o][0] = sum[o][1] = Vector{} + c.bias[size_t(channel + o)];
                // Runs straight through the group's weights, four for each tap, in the order in
                // which the constructor laid them out.
                const float* weight = weights.data() + channel * c.in * 9;
                for (int in = 0; in < c.in; ++in)
                    for (int y = 0; y < 3; ++y) {
                        // The oldest of the three rows comes first, to match the kernel's top row.
                        const float* const from = row(count - 3 + y) + in * pitch + x;
                        for (int tap = 0; tap < 3; ++tap, weight += 4) {
                            Vector left, right;
                            // Copies because from + tap moves by single floats and is rarely
                            // aligned for a Vector.
                            std::memcpy(&left, from + tap, sizeof left);
                            std::memcpy(&right, from + tap + 8, sizeof right);
#pragma GCC unroll 4   // keeps the sums in registers: half the time
                            for (int o = 0; o < 4; ++o) {
                                sum[o][0] = fused(weight[o], left, sum[o][0]);
                                sum[o][1] = fused(weight[o], right, sum[o][1]);
                            }
                        }
                    }
                for (int o = 0; o < 4; ++o)
                    for (int half = 0; half < 2; ++half) {
                        const Vector v = sum[o][half], result = c.relu ? (v > 0 ? v : Vector{}) : v;
                        std::memcpy(out + (channel + o) * pitch + x + 8 * half, &result, sizeof result);
                    }
            }
    }

    // A copy, since the Network that it came from is gone once loading ends.
    const Convolution c;

private:
    // A ring of three: row 3 overwrites row 0.
    float* row(int i) { return rows.data() + i % 3 * c.in * pitch; }

    const int pitch;
    int count = 0;
    std::vector<float> rows, weights;
};

struct Runtime {
    void load(const Network& network) {
        height = network.height;
        width = network.width;
        // Rounds the widened row up to whole blocks and adds one more. A width of 100 with 3
        // layers gives 106, then 112, then 128. Without the extra block, convolve would stop after
        // 96 columns, too few for the first layer's 104.
        pitch = (width + 2 * int(network.layers.size()) + block - 1) / block * block + block;
        for (const Convolution& layer : network.layers) layers.emplace_back(layer, pitch);
        result.resize(size_t(layers.back().c.out * pitch));
    }

    // Each row of the widened input goes as far through the layers as it can. A layer gives
    // nothing for its first two rows, so with 2 layers and a height of 4, 8 rows enter, 6 reach
    // the second layer and 4 come out.
    void run() {
        const int border = int(layers.size()), channels = layers.front().c.in;
        for (Layer& layer : layers) layer.restart();
        int16_t* out = output;
        for (int y = -border; y < height + border; ++y) {
            // Clamping repeats the first and last row above and below the image; the columns are
            // treated likewise.
            const int16_t* const in = input + std::clamp(y, 0, height - 1) * width * channels;
            float* const row = layers.front().next_row();
            for (int x = 0; x < width + 2 * border; ++x)
                for (int c = 0; c < channels; ++c)
                    row[c * pitch + x] = float(in[std::clamp(x - border, 0, width - 1) * channels + c]) * (1.0f / 32767);
            size_t i = 0;
            // Stops at the first layer that still lacks rows, or at the last layer, whose output
            // goes to result instead.
            for (; layers[i].full() && i + 1 < layers.size(); ++i) layers[i].convolve(layers[i + 1].next_row());
            if (!layers[i].full()) continue;
            layers[i].convolve(result.data());
            // Saturates: beside clipped lights the result exceeds 1.0 and would wrap to black.
            for (int x = 0; x < width; ++x)
                for (int c = 0; c < layers[i].c.out; ++c)
                    *out++ = int16_t(std::clamp(std::lrint(result[size_t(c * pitch + x)] * 32767), -32768L, 32767L));
        }
    }

    size_t bytes(int channels) const { return size_t(height) * size_t(width) * size_t(channels) * sizeof(int16_t); }
    // Without a network there is no layer to ask, hence 0.
    size_t input_bytes() const { return layers.empty() ? 0 : bytes(layers.front().c.in); }
    size_t output_bytes() const { return layers.empty() ? 0 : bytes(layers.back().c.out); }

    int height = 0, width = 0, pitch = 0;
    std::vector<Layer> layers;
    std::vector<float> result;
    // Both buffers stay the caller's and must outlive the inference.
    const int16_t* input = nullptr;
    int16_t* output = nullptr;

    bool identity = false;
    // These values switch the orders off: channels start at 0, and runs are counted from 1.
    int cleared_channel = -1, failing_run = 0;
};

std::atomic<int> instances{0}, runs{0};

// Turns false and exceptions into 1, so that no std::exception leaves an entry point.
template <class Body> int guarded(Body&& body) {
    try {
        return body() ? 0 : 1;
    } catch (const std::exception&) {
        return 1;
    }
}
}

int NeuronRuntime_create(const NeuronEnvironment* environment, void** runtime) {
    return guarded([&] {
        auto made = std::make_unique<Runtime>();
        const char* const orders = std::getenv("neuron_orders");
        std::istringstream words(orders ? orders : "");
        for (std::string word; words >> word;) {
            // For "fail=7" this reads from behind the sign. Without one, npos + 1 wraps to 0 and
            // the whole word is read, which gives 0 for "identity".
            const int number = std::atoi(word.c_str() + std::min(word.find('=') + 1, word.size()));
            if (word == "refuse") return false;
            if (word == "identity") made->identity = true;
            if (word.starts_with("clear=")) made->cleared_channel = number;
            if (word.starts_with("fail=")) made->failing_run = number;
        }
        if (environment->device != 4) return false;
        // Comes after every refusal, so that only instances handed out are counted, as release
        // takes one off for each. The first of a new group starts the count of runs again.
        if (instances++ == 0) runs = 0;
        *runtime = made.release();
        return true;
    });
}

void NeuronRuntime_release(void* runtime) {
    delete static_cast<Runtime*>(runtime);
    --instances;
}

int NeuronRuntime_loadNetworkFromBuffer(void* runtime, const void* data, size_t size) {
    return guarded([&] {
        const std::optional<Network> network = from_bytes(data, size);
        // Data that from_bytes rejects leaves the instance as it was.
        if (network) static_cast<Runtime*>(runtime)->load(*network);
        return network.has_value();
    });
}

int NeuronRuntime_getInputSize(void* runtime, uint64_t index, size_t* bytes) {
    *bytes = static_cast<Runtime*>(runtime)->input_bytes();
    // There is a single input, number 0. The size is written for other numbers too, but they
    // return 1.
    return index != 0;
}

int NeuronRuntime_getOutputSize(void* runtime, uint64_t index, size_t* bytes) {
    *bytes = static_cast<Runtime*>(runtime)->output_bytes();
    return index != 0;
}

int NeuronRuntime_setInput(void* runtime, uint64_t index, const void* buffer, size_t bytes, int32_t attribute) {
    auto* const r = static_cast<Runtime*>(runtime);
    r->input = static_cast<const int16_t*>(buffer);
    // A larger buffer will do. The network has to be loaded before this, as the size needed counts
    // as 0 until then.
    return index != 0 || bytes < r->input_bytes() || attribute != neuron_plain_memory;
}

int NeuronRuntime_setOutput(void* runtime, uint64_t index, void* buffer, size_t bytes, int32_t attribute) {
    auto* const r = static_cast<Runtime*>(runtime);
    r->output = static_cast<int16_t*>(buffer);
    return index != 0 || bytes < r->output_bytes() || attribute != neuron_plain_memory;
}

int NeuronRuntime_inference(void* runtime) {
    auto* const r = static_cast<Runtime*>(runtime);
    // The count goes up only when a network and both buffers are there, so calls without them
    // don't use up a run.
    if (r->layers.empty() || !r->input || !r->output || ++runs == r->failing_run) return 1;
    if (r->identity) std::copy_n(r->input, r->input_bytes() / sizeof(int16_t), r->output);
    else r->run();
    const int channels = r->layers.back().c.out;
    // Channels lie side by side, so with 4 of them clear=0 wipes words 0, 4, 8 and so on. It
    // applies to a copied input as well.
    if (r->cleared_channel >= 0)
        for (size_t i = size_t(r->cleared_channel); i < r->output_bytes() / sizeof(int16_t); i += size_t(channels)) r->output[i] = 0;
    return 0;
}

// Accepts any options and ignores them.
int NeuronRuntime_setQoSOption(void*, const NeuronQoS*) { return 0; }

int NeuronRuntime_getVersion(uint32_t version[4]) {
    std::fill_n(version, 4, 0u);
    return 0;
}
