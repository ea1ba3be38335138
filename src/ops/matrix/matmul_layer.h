// A matrix product's layer, as models store it.
#pragma once
#include <algorithm>

#include "ops/frame/shape.h"

namespace ops {
enum class Operands : uint32_t { inputs, constant_a, constant_b };    // a single one of `inputs` stands for both

#pragma pack(push, 1)
struct MatMulLayer {
    TarnLayer head;
    uint32_t activation = 0;                  // Act
    Operands operands = Operands::inputs;
    int32_t extent = 0;                       // rows of a constant A, columns of a constant B
    uint32_t reserved[5] = {};
};
#pragma pack(pop)
static_assert(sizeof(MatMulLayer) == 64);

// An operand's single item, or channel, serves all.
inline bool multiplies_to(const Shape& a, const Shape& b, const Shape& out) {
    const auto spread = [&](Dimension axis) {
        const auto [fewer, more] = std::minmax({a[axis], b[axis]});
        return out[axis] == more && (fewer == more || fewer == 1);
    };
    return a.w == b.h && out.h == a.h && out.w == b.w && spread(dim_n) && spread(dim_c);
}

extern const struct VulkanKernel vk_kernel_matmul;
}
