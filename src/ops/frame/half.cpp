/*
 * Converts runs of halves and floats into one another a vector at a time; the pointer types choose
 * the loads and stores.
 */
#include "ops/frame/half.h"

#include "ops/frame/vector.h"

namespace ops {
namespace {
template <class From, class To> void convert(const From* from, To* to, ptrdiff_t count) {
    ptrdiff_t i = 0;
#pragma GCC unroll 4
    for (; i + lanes<float> <= count; i += lanes<float>) store_floats(load_floats(from + i), to + i);
    // The rest is shorter than a vector, so its length goes along.
    if (i < count) store_floats(load_floats(from + i, int(count - i)), to + i, int(count - i));
}
}

void widen(const Half* from, float* to, ptrdiff_t count) { convert(from, to, count); }
void narrow(const float* from, Half* to, ptrdiff_t count) { convert(from, to, count); }
}
