/*
 * Turns input extents into output extents and refuses those that a tensor can't hold. dims_of
 * widens to 64 bits, so that rules can multiply freely; set_four and set_five pass through
 * set_shape, which checks all four values before it narrows and writes them. copy_four and
 * copy_five move stored dimensions without that check. On any refusal here the tensor keeps the
 * dimensions it had.
 */
#include "ops/frame/shape_rules.h"

#include <algorithm>

#include "ops/operators.h"

namespace ops {
int set_shape(TarnTensor& tensor, int64_t n, int64_t c, int64_t h, int64_t w) {
    const int64_t dims[] = {n, c, h, w};
    if (std::any_of(dims, dims + 4, [](int64_t dim) { return dim < 1 || dim > INT32_MAX; })) return tarn_bad_argument;
    std::copy_n(dims, 4, tensor.dims);
    return tarn_ok;
}

namespace {
int copy_dims(TarnNet* net, uint32_t layer, int count) {
    // Layer 0 counts as success with nothing to copy, as in with_tensors.
    if (!layer) return tarn_ok;
    if (input_count(net, layer) != 1 || output_count(net, layer) != 1) return tarn_bad_argument;
    std::copy_n(input(net, layer).dims, count, output(net, layer).dims);
    return tarn_ok;
}
}
int copy_four(TarnNet* net, uint32_t layer) { return copy_dims(net, layer, 4); }
int copy_five(TarnNet* net, uint32_t layer) { return copy_dims(net, layer, 5); }

const TarnOpTypeDescriptor op_desc_generic = {
    {RecordKind::op_type, 1, sizeof(TarnLayer),
     [](TarnNet* net, void* layer) { tarn_layer_init(net, static_cast<TarnLayer*>(layer)); }, tarn_layer_release},
    0, tarn_op_return_zero, tarn_op_return_zero};

Dims dims_of(const TarnTensor& t) {
    return {t.dims[dim_n], t.dims[dim_c], t.dims[dim_h], t.dims[dim_w], std::max<int64_t>(t.dims[dim_d], 1)};
}

int set_four(TarnTensor& tensor, const Dims& dims) { return set_shape(tensor, dims.n, dims.c, dims.h, dims.w); }

int set_five(TarnTensor& tensor, const Dims& dims) {
    // D is checked first: set_four writes when it succeeds, and a later refusal would leave the
    // tensor half changed.
    if (dims.d < 1 || dims.d > INT32_MAX) return tarn_bad_argument;
    if (const int status = set_four(tensor, dims)) return status;
    tensor.dims[dim_d] = int32_t(dims.d);
    return tarn_ok;
}

int64_t extent_product(std::initializer_list<int64_t> factors) {
    int64_t product = 1;
    // Four factors of 65536 overflow at the last, 2^64. The INT64_MAX returned is above INT32_MAX,
    // so set_shape refuses it as an extent.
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
