// One layer on the CPU, fed with whole numbers that its type holds exactly, and open to damage.
//
//     ExactLayer layer({DataType::u8}, in, outputs, terms, [&](NetBuilder& b, Tensor x, Floats w, Floats bias) {...});
//     EXPECT_EQ(layer.run(), layer.stored(plain_sum(layer.x, layer.out, layer.weights, layer.bias)));
//
// Bytes have zero points off 0 and 128. They are small numbers too, so that every unit of a sum shows; or they use
// their full range, and their outputs go in steps of 512.
#pragma once
#include <optional>
#include <random>

#include "open_net.h"
#include "plain.h"

struct ExactType {
    DataType type;
    bool full_range = false;
};
inline constexpr ExactType full_bytes = {DataType::u8, true};

inline std::ostream& operator<<(std::ostream& text, ExactType t) {
    return text << "type " << int(t.type) << (t.full_range ? " over its range" : "");
}

class ExactLayer {
public:
    static constexpr int in_zero = 101, weight_zero = 140, out_zero = 117;

    template <class Describe>
    ExactLayer(ExactType t, Shape in, int outputs, int terms, Describe&& describe)
        : bytes(t.type == DataType::u8), full_range(t.full_range), x(in),
          weights(numbers(size_t(outputs * terms), weight_zero)), bias(whole_numbers(size_t(outputs), 3)) {
        x.data = numbers(in.elements(), in_zero);
        if (bytes) weights.front() = -weight_zero, weights.back() = 255 - weight_zero;        // which fix their scale
        if (full_range)
            for (float& value : bias) value *= 3001;
        NetBuilder b(t.type);
        const Tensor y = describe(b, b.input(in, {.range = Range{-in_zero, 255 - in_zero}}), weights, bias);
        b.output(b.fix(y, {.range = Range{-out_zero * out_step(), (255 - out_zero) * out_step()}}));
        out = b.shape(y);
        open.emplace(b.finish(Backend::cpu));
    }

    std::vector<float> run() {
        if (!bytes) return open->run({x.data});
        std::vector<uint8_t> in, result(out.elements());
        for (const float value : x.data) in.push_back(uint8_t(value + in_zero));
        Tarn_Net_SetInputData(net(), 0, in.data());
        Tarn_Net_SetOutputData(net(), 0, result.data());
        open->status = Tarn_Net_Forward(net(), nullptr);
        return {result.begin(), result.end()};
    }
    int status() { return run(), open->status; }

    // Real results, as the output holds them.
    std::vector<float> stored(Plain real) const {
        if (bytes)
            for (float& v : real.data)
                v = float(std::clamp(std::floor(double(v) / out_step() + 0.5) + out_zero, 0., 255.));
        return real.data;
    }

    TarnNet* net() const { return open->net; }
    uint32_t offset() const { return entries(net(), net()->layers).back(); }
    template <class Layer> Layer& layer() const { return *at<Layer>(net(), offset()); }
    template <class State> State& state() const { return *at<State>(net(), layer<TarnLayer>().state); }
    TarnTensor& weight_tensor() const { return *constant(net(), offset(), 0); }
    template <class T> T* stored_weights() const { return reinterpret_cast<T*>(net()->weights + weight_tensor().data); }

    const bool bytes, full_range;
    Plain x;
    std::vector<float> weights, bias;
    Shape out;

private:
    float out_step() const { return full_range ? 512 : 1; }

    std::vector<float> numbers(size_t count, int zero_point) const {
        std::vector<float> all = whole_numbers(count, unsigned(zero_point));
        if (!full_range) return all;
        std::minstd_rand random{unsigned(zero_point)};
        for (float& value : all) value = float(int(random() % 256) - zero_point);
        all.front() = float(-zero_point), all.back() = float(255 - zero_point);
        return all;
    }

    std::optional<OpenNet> open;
};
