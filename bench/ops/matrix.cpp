// Layers that multiply matrices: against a good matrix product, or for one vector against copying the weights.
#include "ops/matrix/matrix.h"

#include <cstring>

#include "bench.h"
#include "last_layer.h"
#include "matrix_product.h"

using namespace ops;

namespace {
// Builds nets of one matrix layer and prints how fast their last kernel is. square_product and the
// many vectors of weighted_sums go to against_product, which relates multiplications per
// millisecond to those of a MatrixProduct; a single vector is held against a memcpy of its weights
// instead.
void against_product(const char* name, const LastLayer& layer, double products) {
    MatrixProduct product;
    const double time = fastest(layer, 50), other = fastest(product, 20);
    std::printf("%-44s %9.2f ms = %3.0f %% of a matrix product's speed\n", name, time,
                100 * products / time / (product.products() / other));
}

void square_product(const char* name, DataType type) {
    constexpr int side = 256;
    NetBuilder b(type);
    const Tensor left = b.input({1, 1, side, side}), right = b.input({1, 1, side, side});
    against_product(name, LastLayer(b, {left, right}, matmul(b, left, right)), double{side} * side * side);
}

void weighted_sums(const char* name, DataType type, int items) {
    constexpr int side = 1024;
    // 1024 weights of 1 / 1024 make each sum the mean of its inputs, so results stay within the
    // format's range of -4 to 5.
    const std::vector<float> weights(side * side, 0x1p-10f);
    std::vector<float> copied(weights.size());
    NetBuilder b(type);
    const Format format = {.range = Range{-4, 5}};
    const Tensor x = b.input({items, side}, format);
    const LastLayer layer(b, {x}, b.fix(inner_product(b, x, {}, weights), format));
    if (items > 1) return against_product(name, layer, double{side} * side * items);
    const auto copy = [&] {
        // Copies as many bytes as the weights take in the layer's type: 4 MiB for floats, 2 MiB
        // for halves, 1 MiB for bytes.
        std::memcpy(copied.data(), weights.data(), weights.size() * element_size(type));
        asm volatile("" : : "r"(copied.data()) : "memory");       // or clang leaves it out
    };
    compare(name, layer, "copying the weights", copy, 100);
}
}

int main() {
    using enum TarnDataType;
    square_product("256 x 256 x 256, floats", f32);
    square_product("256 x 256 x 256, halves", f16);
    weighted_sums("1024 x 1024, one vector of floats", f32, 1);
    weighted_sums("1024 x 1024, one vector of halves", f16, 1);
    weighted_sums("1024 x 1024, one vector of bytes", u8, 1);
    weighted_sums("1024 x 1024, 96 vectors of floats", f32, 96);
}
