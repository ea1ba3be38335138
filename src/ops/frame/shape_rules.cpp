#include "ops/frame/shape_rules.h"

#include <algorithm>

namespace ops {
Dims dims_of(const TarnTensor& t) {
    return {t.dims[dim_n], t.dims[dim_c], t.dims[dim_h], t.dims[dim_w], std::max<int64_t>(t.dims[dim_d], 1)};
}

int set_four(TarnTensor& tensor, const Dims& dims) { return set_shape(tensor, dims.n, dims.c, dims.h, dims.w); }

int set_five(TarnTensor& tensor, const Dims& dims) {
    if (dims.d < 1 || dims.d > INT32_MAX) return tarn_bad_argument;
    if (const int status = set_four(tensor, dims)) return status;
    tensor.dims[dim_d] = int32_t(dims.d);
    return tarn_ok;
}

int64_t extent_product(std::initializer_list<int64_t> factors) {
    int64_t product = 1;
    for (const int64_t factor : factors)
        if (__builtin_mul_overflow(product, factor, &product)) return INT64_MAX;
    return product;
}

bool has_tensors(TarnNet* net, uint32_t layer, TensorCount inputs, TensorCount outputs) {
    const auto within = [](uint32_t count, TensorCount range) { return count >= range.least && count <= range.most; };
    return within(input_count(net, layer), inputs) && within(output_count(net, layer), outputs);
}

int first_four(TarnNet* net, uint32_t layer) { return set_four(output(net, layer), dims_of(input(net, layer))); }
int first_five(TarnNet* net, uint32_t layer) { return set_five(output(net, layer), dims_of(input(net, layer))); }
}
