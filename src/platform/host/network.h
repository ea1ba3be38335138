// The networks that our stand-in for the neural runtime runs, and how they travel as bytes: convolutions of 3 x 3, one
// after another, on an image of a fixed size.
//
// Each layer makes the image smaller by its border, so the input is widened by as many pixels as there are layers,
// repeating its edge. Input and output are 16-bit words, the channels of a pixel side by side; 32767 stands for 1.0.
//
//     std::string bytes = to_bytes(network);
//     std::optional<Network> again = from_bytes(bytes.data(), bytes.size());      // none: not a network
#pragma once
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

struct Convolution {
    int32_t in, out;              // channels; multiples of 4
    bool relu;
    std::vector<float> weights;   // [out][in][3][3], row by row
    std::vector<float> bias;      // [out]
};

struct Network {
    int32_t height, width;
    std::vector<Convolution> layers;
};

constexpr int32_t network_mark = 0x33783343;

inline std::string to_bytes(const Network& network) {
    std::string bytes;
    const auto put = [&](const void* data, size_t size) { bytes.append(static_cast<const char*>(data), size); };
    const int32_t head[] = {network_mark, network.height, network.width, int32_t(network.layers.size())};
    put(head, sizeof head);
    for (const Convolution& layer : network.layers) {
        const int32_t shape[] = {layer.in, layer.out, layer.relu};
        put(shape, sizeof shape);
        put(layer.weights.data(), layer.weights.size() * sizeof(float));
        put(layer.bias.data(), layer.bias.size() * sizeof(float));
    }
    return bytes;
}

inline std::optional<Network> from_bytes(const void* data, size_t size) {
    const char* from = static_cast<const char*>(data);
    const auto take = [&](void* to, size_t bytes) {
        if (bytes > size) return false;
        std::memcpy(to, from, bytes);
        from += bytes;
        size -= bytes;
        return true;
    };
    const auto within = [](int32_t v, int32_t most) { return v > 0 && v <= most; };
    int32_t head[4], channels = 0;
    if (!take(head, sizeof head) || head[0] != network_mark) return {};
    if (!within(head[1], 4096) || !within(head[2], 4096) || !within(head[3], 16)) return {};
    Network network{head[1], head[2], {}};
    for (int32_t i = 0; i < head[3]; ++i) {
        int32_t shape[3];
        if (!take(shape, sizeof shape)) return {};
        const auto [in, out, relu] = shape;
        if (!within(in, 1024) || !within(out, 1024) || in % 4 || out % 4 || (i && in != channels)) return {};
        channels = out;
        Convolution layer{in, out, relu != 0, std::vector<float>(size_t(in) * size_t(out) * 9), std::vector<float>(size_t(out))};
        if (!take(layer.weights.data(), layer.weights.size() * sizeof(float))) return {};
        if (!take(layer.bias.data(), layer.bias.size() * sizeof(float))) return {};
        network.layers.push_back(std::move(layer));
    }
    if (size) return {};
    return network;
}
