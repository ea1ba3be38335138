#include "ai/denoise_network.h"

#include <algorithm>
#include <bit>

#include "ai/runtime/strips.h"
#include "ops/convolution/convolution.h"
#include "ops/elements/elements.h"
#include "ops/frame/half.h"

namespace {
// denoise_weights.f16 holds halves, the low byte first. For each layer: its weights (output, input, row, column), its
// biases, and the lowest and highest of its results before the activation.
constexpr uint8_t stored[] = {
#include "denoise_weights.inc"
};

// A tensor, with the range that a net of whole numbers scales it by.
struct Planes {
    ops::Tensor tensor;
    ops::Range range;
};

// Describes layers in the order in which their numbers are stored.
class StoredLayers {
public:
    explicit StoredLayers(ops::NetBuilder& b) : b_(b) {}

    Planes conv(Planes x, int channels, int stride = 1, ops::Act act = ops::Act::relu) {
        const auto weights = take(channels * b_.shape(x.tensor).c * 3 * 3), bias = take(channels), range = take(2);
        const ops::ConvOptions options = {.kernel = 3, .stride = stride, .pad = 1, .act = act};
        const float lowest = act == ops::Act::relu ? 0 : range[0];
        return within({lowest, range[1]}, ops::conv(b_, x.tensor, options, weights, bias));
    }
    Planes down(Planes x, int channels) { return conv(x, channels, 2); }
    // Doubles the sides of x, and adds what the way down has left at that size.
    Planes up(Planes x, Planes beside) {
        const int channels = b_.shape(beside.tensor).c;
        const auto weights = take(channels * b_.shape(x.tensor).c * 2 * 2), bias = take(channels), range = take(2);
        const Planes doubled =
            within({range[0], range[1]}, ops::deconv(b_, x.tensor, {.kernel = 2, .stride = 2}, weights, bias));
        return within({range[0] + beside.range.low, range[1] + beside.range.high},
                      ops::eltwise(b_, {doubled.tensor, beside.tensor}, ops::Combine::sum));
    }
    Planes within(ops::Range range, ops::Tensor x) { return {b_.fix(x, {.range = range}), range}; }
    bool all_taken() const { return rest_.empty(); }

private:
    std::vector<float> take(int count) {
        std::vector<float> values(static_cast<size_t>(count));
        INVARIANT(rest_.size() >= sizeof(ops::Half) * values.size());
        for (float& value : values) {
            value = float(std::bit_cast<ops::Half>(uint16_t(rest_[0] | rest_[1] << 8)));
            rest_ = rest_.subspan(sizeof(ops::Half));
        }
        return values;
    }

    ops::NetBuilder& b_;
    std::span<const uint8_t> rest_ = stored;
};
}

ops::Blobs denoise_model(ops::DataType type, ops::Backend backend, int rows, int columns, float scale) {
    constexpr int at_full = 16, at_half = 32, at_quarter = 48;   // channels
    require(rows % 4 == 0 && columns % 4 == 0, bad_argument);
    ops::NetBuilder b(type);
    StoredLayers next(b);

    const Planes noisy = next.within({0, 1}, b.input({1, tile_channels, rows, columns}));
    const Planes full = next.conv(noisy, at_full);
    const Planes half = next.conv(next.down(full, at_half), at_half);
    const Planes quarter = next.conv(next.down(half, at_quarter), at_quarter);
    const Planes half_again = next.conv(next.up(quarter, half), at_half);
    const Planes full_again = next.conv(next.up(half_again, full), at_full);
    const Planes correction = next.conv(full_again, tile_channels, 1, ops::Act::none);
    INVARIANT(next.all_taken());

    Planes clean = next.within({0, 1}, ops::eltwise(b, {noisy.tensor, correction.tensor}, ops::Combine::sum));
    if (scale != 1) clean = next.within({0, scale}, ops::scale(b, clean.tensor, std::vector(tile_channels, scale)));
    b.output(clean.tensor);
    return b.finish(backend);
}

std::vector<std::byte> denoise_network(int rows, int columns, float scale, uint32_t mark) {
    const auto model = denoise_model(ops::DataType::f32, ops::Backend::cpu, std::min(rows, strip_rows), columns, scale);
    return to_bytes({mark, rows, columns, model.graph, model.weights});
}
