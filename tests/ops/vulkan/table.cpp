// Which record Vulkan chooses for each operator, and that the table of operators (nets.cpp) runs them all.
#include <gtest/gtest.h>

#include <set>

#include "common/check.h"
#include "engine/arena.h"
#include "engine/backend.h"
#include "engine/runner.h"
#include "ops/operators.h"
#include "support/test_gpu.h"
#include "table_nets.h"

namespace {
using enum TarnDataType;
constexpr DataType types[] = {f32, f16, u8, i16};

// One record serves the types for which is_quantised holds and another serves the rest, so types
// can share a record and a null entry means none for that group.
Operator::Kernel kernel_for(const Operator& op, DataType type) {
    return is_quantised(type) ? op.vulkan.quantised : op.vulkan.real;
}
}

TEST(VulkanTable, EachOperatorGetsItsRecordOrNone) {
    TarnDevice* const device = vulkan_device_table.get(&vulkan_device_table);
    for (const Operator* op : tarn_op_registry()->operators)
        for (const DataType type : types) {
            // The registry may hold null entries, so this test must come before the first use of
            // op.
            if (!op) continue;
            // A fresh block for each pair keeps the state left by one choice out of the next.
            std::vector<std::byte> block(8192);
            TarnNet* const net = tarn_arena_init(block.data(), uint32_t(block.size()));
            // Both are offsets into the net, which at<> turns into pointers.
            const uint32_t layer = tarn_arena_alloc(net, op->type->record.size), tensor = tarn_tensor_alloc(net);
            op->type->record.init(net, at<std::byte>(net, layer));
            at<TarnTensor>(net, tensor)->type = type;
            // op_output gets the tensor as its input, every other operator as its output.
            TarnLayer& head = *at<TarnLayer>(net, layer);
            (op == &op_output ? head.inputs : head.outputs) = {tensor, 1};
            const Operator::Kernel wanted = kernel_for(*op, type);
            // The choice returns 0 when it finds a record and 1 when the operator has none for the
            // type.
            EXPECT_EQ(vulkan_device_table.choose_kernel(device, net, layer), wanted ? 0 : 1) << op->name;
            // A state of 0 stands for no record, which must then match a null kernel.
            EXPECT_EQ(head.state ? tarn_kernel_record(net, head.state) : nullptr, wanted) << op->name;
        }
}

TEST(VulkanTable, EachRecordHasACaseInEachOfItsTypes) {
    NEEDS_VULKAN();
    std::set<std::pair<const Operator*, DataType>> seen;
    // A net counts for each operator in it, helpers included, under the net's one type.
    each_net_of_the_table([&](const Net& net, const std::string&) {
        for (const Operator* op : net.b.operators()) seen.emplace(op, net.type);
    });
    // Reduction takes floats only. sums.cpp convolves volumes of 16 bits, moves.cpp converts the other colours.
    const Operator* const colours[] = {&op_nv21_to_rgb, &op_rgb_to_nv21, &op_i420_to_rgb, &op_rgb_to_i420};
    const auto is_elsewhere = [&](const Operator* op, DataType type) {
        return (op == &op_reduction && type != f32) || (op == &op_conv3d && type == i16) ||
               (type != u8 && std::ranges::count(colours, op));
    };
    // A pair fails only if the operator has a record for the type, isn't excused above and was
    // never visited.
    for (const Operator* op : tarn_op_registry()->operators)
        for (const DataType type : types)
            EXPECT_TRUE(!op || !kernel_for(*op, type) || is_elsewhere(op, type) || seen.contains({op, type}))
                << "no case that runs on Vulkan has " << op->name << " in type " << int(type);
}
