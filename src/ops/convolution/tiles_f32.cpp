// The tiles of floats.
#include "ops/convolution/winograd_driver.h"

namespace ops {
namespace {
struct FloatProducts : FloatLanes {
    using Data = float;
    // Four channels of 3 vectors keep 12 sums, 3 vectors of samples and 1 weight, 16 registers in
    // all; with 5 vectors it is 20 + 5 + 1 = 26 of 32.
    static constexpr int vectors = register_count == 32 ? 5 : 3, row_vectors = register_count == 32 ? 12 : 10;
    static constexpr bool unrolls_chains = true;

    static Sum load(const float* from) { return ops::load(from); }
    static Sum splat(float weight) { return ops::splat(weight); }
    static void put(Sum v, float* to) { ops::store(v, to); }
    // The precision is ignored here and in plus(): whatever a link asks for, the sum stays a
    // float.
    template <Precision> static Sum add(Sum sum, Sum weight, Sum samples) { return fused_add(weight, samples, sum); }
    template <Precision = Precision::own> static Sum plus(Sum a, Sum b) { return a + b; }
    static Sum minus(Sum a, Sum b) { return a - b; }
};
using Floats = Activated<FloatProducts>;

template <const SumOrder& order, int uses>
constexpr OrderedTiles<float> row = {&order, tiles_of<Floats, order, uses>()};
// A row compiled for one use leaves the other function null: left_column has no regular tile,
// middle_last no depthwise one. The row for plain also answers a null order.
constexpr OrderedTiles<float> table[] = {
    row<orders::plain, in_batches | by_rows>,
    row<orders::middle_last, in_batches>,
    row<orders::left_column, by_rows>,
    row<orders::middle_column, by_columns>,
    row<orders::right_column, by_columns>,
};
}

Tiles<float, float> float_tiles(const SumOrder* order) { return find_tiles(table, order); }

void winograd(const Convolution<float>& c, void* scratch) { Winograd<Floats, Floats>(c, c.weights, scratch).run(); }

void volume_winograd(const Convolution<float>& c, void* scratch) {
    Winograd<Floats, Floats, true>(c, c.weights, scratch).run();
}
}
