/*
 * Feeds a network with bytes and collects its results as floats. First create opens the model from
 * the stored graph and weights, and keeps it only if its edges hold as many values as described.
 * Then forward hands over each input, either as raw bytes or normalised to planes of floats, sets
 * where the results go, and runs the net.
 */
#include "ai/portrait/tarn_net.h"

#include <algorithm>
#include <numeric>

#include "ai/host_tensor.h"

namespace {
constexpr int shape_length = 5;

// In double, which no shape overflows.
double values_of(const int32_t* shape, uint32_t length) {
    // Sizes below 1 count as 1, so unused places of a shape may be 0: 1, 3, 4, 0, 0 gives 12.
    return std::accumulate(shape, shape + length, 1.0, [](double all, int32_t n) { return all * std::max(n, 1); });
}

// The floats come out plane by plane, whichever way the bytes lie. With 3 interleaved channels,
// channel 1 of pixel 2 is byte 1 + 2 * 3 = 7.
void normalise(const QSegLayerDesc& input, const uint8_t* bytes, int32_t layout, float* planes) {
    const size_t pixels = input.pixels(), channels = size_t(input.d2);
    const size_t pixel_step = layout == qseg_planar ? 1 : channels, channel_step = layout == qseg_planar ? pixels : 1;
    for (size_t c = 0; c < channels; ++c) {
        // All 256 levels are worked out once for each channel, so the loop over the pixels only
        // looks them up.
        float levels[256];
        for (int byte = 0; byte < 256; ++byte) levels[byte] = (float(byte) - input.mean[c]) / input.scale[c];
        for (size_t i = 0; i < pixels; ++i) *planes++ = levels[bytes[c * channel_step + i * pixel_step]];
    }
}
}

QSegTarnNet::QSegTarnNet(QSegNetDesc description, MemMgrHandle mem)
    : QSegNet(std::move(description.inputs), std::move(description.outputs)), graph_(std::move(description.graph)),
      weights_(std::move(description.weights)), mem_(mem) {}

int QSegTarnNet::create() {
    if (const int status = model_.open(mem_, graph_, weights_)) return status;
    if (has_the_described_edges()) return ok;
    model_.release();
    return bad_argument;
}

bool QSegTarnNet::has_the_described_edges() const {
    // Only the number of values has to agree, not the sides: 1 x 3 x 4 passes for 3 x 4 x 1.
    const auto agree = [&](const QSegLayers& layers, decltype(Tarn_Net_GetInputDims) get_shape) {
        int32_t shape[shape_length];
        for (uint32_t i = 0; i < layers.size(); ++i) {
            const uint32_t length = get_shape(model_.net(), i, shape, shape_length);
            if (length == 0 || values_of(shape, length) != double(layers[i].values())) return false;
        }
        return true;
    };
    // An input that isn't raw goes through normalise, which reads a mean and a scale for each
    // channel.
    const auto can_be_fed = [](const QSegLayerDesc& in) { return in.raw_bytes || in.d2 <= in.most_channels; };
    return std::ranges::all_of(inputs, can_be_fed) && agree(inputs, Tarn_Net_GetInputDims) &&
           agree(outputs, Tarn_Net_GetOutputDims);
}

int QSegTarnNet::forward(const uint8_t* const* data, float* const* results, int32_t layout, const int32_t* shapes) {
    return guarded([&] {
        TarnNet* const net = model_.net();
        require(net && data && results, bad_argument);
        // Declared outside the loop, so that the converted floats are still there when the net
        // runs.
        std::vector<Buffer<float>> normalised(inputs.size());
        for (uint32_t i = 0; i < inputs.size(); ++i) {
            require(data[i], bad_argument);
            // The shapes lie back to back, five numbers each: that of input 1 starts at shapes[5].
            const int32_t* const shape = shapes ? shapes + i * shape_length : nullptr;
            require(!shape || values_of(shape, shape_length) <= double(inputs[i].values()), bad_argument);
            if (inputs[i].raw_bytes) {
                set_input(net, i, {data[i], TarnDataType::u8, TarnLayout::nhwc, shape});
                continue;
            }
            require(layout == qseg_interleaved || layout == qseg_planar, bad_argument);
            normalised[i] = {mem_, inputs[i].values()};
            normalise(inputs[i], data[i], layout, normalised[i].data());
            set_input(net, i, {.data = normalised[i].data(), .shape = shape});
        }
        for (uint32_t i = 0; i < outputs.size(); ++i) {
            require(results[i], bad_argument);
            set_output(net, i, {results[i]});
        }
        return Tarn_Net_Forward(net, nullptr);
    });
}
