#include "back_ends.h"

#include "cases/case.h"
#include "opencl/pool.h"
#include "support/opencl.h"
#include "support/test_gpu.h"

using namespace ops;

namespace {
BackEnd on_opencl() {
    const auto has_kernel = [](const Operator& op, DataType) { return op.opencl[0] != nullptr; };
    BackEnd row = {"opencl", Backend::opencl, {}, 1e-4f, 2e-3f, has_kernel};
    if (opencl_expected) row.types = {DataType::f32, DataType::f16};
    row.set_up = []() -> std::shared_ptr<void> { return std::make_shared<ClReference>(); };     // keeps the programs
    // Oclgrind doesn't see reads past a part of a buffer.
    if (test_opencl::under_oclgrind()) row.adapt = without_workspace;
    row.spoil = fill_pool_with_nan;
    return row;
}

template <uint32_t vendor> BackEnd on_vulkan(const char* name) {
    const auto has_kernel = [](const Operator& op, DataType type) {
        return (is_quantised(type) ? op.vulkan.quantised : op.vulkan.real) != nullptr;
    };
    BackEnd row = {name, Backend::vulkan, {}, 1e-5f, 0x1p-10f, has_kernel};
    if (has_vulkan) row.types = {DataType::f32, DataType::f16, DataType::u8, DataType::i16};
    row.set_up = []() -> std::shared_ptr<void> { return std::make_shared<OpenTestGpu>(vendor); };
    row.takes_volumes = false;
    return row;
}
}

const std::vector<BackEnd>& back_ends() {
    using enum TarnDataType;
    static const std::vector<BackEnd> all = {
        {"cpu", Backend::cpu, {f32, f16, u8, i16, i32}, 1e-5f, 0x1p-10f, has_cpu_kernel},
        on_opencl(),
        on_vulkan<with_images>("vulkan_images"),
        on_vulkan<with_buffers>("vulkan_buffers"),
    };
    return all;
}
