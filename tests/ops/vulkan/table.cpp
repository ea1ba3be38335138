// Which record Vulkan chooses for each op type, and that the table of operators (nets.cpp) runs them all.
#include <gtest/gtest.h>

#include <set>

#include "common/check.h"
#include "engine/arena.h"
#include "engine/backend.h"
#include "engine/runner.h"
#include "support/test_gpu.h"
#include "table_nets.h"

namespace {
using enum TarnDataType;
constexpr uint32_t dash = 0;

struct Choice {
    uint32_t op_type, real, quantised;
};
constexpr Choice choices[] = {
    {0, 0x260, 0x425},    {1, 0x25c, 0x424},    {2, 0x256, 0x41e},    {3, 0x258, 0x420},    {4, 0x430, dash},
    {5, 0x257, 0x422},    {6, 0x259, 0x423},    {7, 0x3b6, 0x3b6},    {8, 0x3b4, 0x3b4},    {9, 0x25b, 0x427},
    {10, 0x3b5, 0x421},   {11, 0x37e, 0x429},   {15, 0x25a, 0x41f},   {16, 0x396, 0x396},   {17, 0x3a0, 0x3a0},
    {18, 0x39d, 0x39d},   {21, 0x345, 0x443},   {23, 0x25f, 0x428},   {25, 0x25d, 0x25d},   {26, 0x3b7, 0x3b7},
    {27, 0x394, 0x394},   {28, 0x39c, 0x426},   {29, 0x39e, 0x39e},   {33, 0x346, 0x346},   {34, 0x397, 0x397},
    {35, 0x344, 0x344},   {36, 0x25e, 0x25e},   {37, 0x392, 0x392},   {38, 0x390, 0x42a},   {41, 0x393, 0x393},
    {42, 0x391, 0x42b},   {43, 0x395, 0x395},   {44, 0x399, 0x399},   {46, 0x3b8, 0x3b8},   {47, 0x39f, 0x39f},
    {48, 0x3b2, 0x3b2},   {52, 0x398, 0x398},   {57, 0x414, 0x414},   {61, 0x3b3, 0x3b3},   {68, 0x3b0, 0x3b0},
    {69, 0x3af, 0x3af},   {76, 0x40f, 0x40f},   {77, 0x413, dash},    {102, 0x3b1, 0x3b1},  {104, 0x39a, 0x39a},
    {105, 0x409, 0x409},  {107, 0x38e, 0x38e},  {108, 0x39b, 0x39b},  {109, 0x38f, 0x38f},  {115, 0x441, dash},
};
constexpr DataType types[] = {f32, f16, u8, i16};

uint32_t wanted_record(uint32_t op_type, DataType type) {
    const auto found = std::ranges::find(choices, op_type, &Choice::op_type);
    return found == std::end(choices) ? dash : is_quantised(type) ? found->quantised : found->real;
}
}

TEST(VulkanTable, EachOpTypeGetsItsRecordOrNone) {
    TarnDevice* const device = vulkan_device_table.get(&vulkan_device_table);
    for (const Operator* op : tarn_op_registry()->operators)
        for (const DataType type : types) {
            if (!op) continue;
            std::vector<std::byte> block(8192);
            TarnNet* const net = tarn_arena_init(block.data(), uint32_t(block.size()));
            const uint32_t layer = tarn_arena_alloc(net, op->type->record.size), tensor = tarn_tensor_alloc(net);
            op->type->record.init(net, at<std::byte>(net, layer));
            at<TarnTensor>(net, tensor)->type = type;
            TarnLayer& head = *at<TarnLayer>(net, layer);
            (op->type->op_type == 0 ? head.inputs : head.outputs) = {tensor, 1};
            const uint32_t wanted = wanted_record(op->type->op_type, type);
            EXPECT_EQ(vulkan_device_table.choose_kernel(device, net, layer), wanted ? 0 : 1) << op->name;
            EXPECT_EQ(head.state ? tarn_kernel_record(net, head.state)->record.id : dash, wanted) << op->name;
        }
}

TEST(VulkanTable, EachRecordHasACaseInEachOfItsTypes) {
    NEEDS_VULKAN();
    std::set<std::pair<uint32_t, DataType>> seen;
    each_net_of_the_table([&](const Net& net, const std::string&) {
        for (const Operator* op : net.b.operators()) seen.emplace(op->type->op_type, net.type);
    });
    // Reduction takes floats only. sums.cpp convolves volumes of 16 bits, moves.cpp converts the other colours.
    const std::set<std::pair<uint32_t, DataType>> elsewhere = {
        {36, f16}, {36, u8}, {36, i16}, {38, f32}, {38, f16}, {38, i16}, {42, f32}, {42, f16}, {42, i16},
        {57, i16}, {76, f32}, {76, f16}, {76, i16}, {77, f32}, {77, f16}};
    for (const Choice& choice : choices)
        for (const DataType type : types)
            EXPECT_TRUE(wanted_record(choice.op_type, type) == dash || seen.contains({choice.op_type, type}) ||
                        elsewhere.contains({choice.op_type, type}))
                << "op type " << choice.op_type << ", type " << int(type);
}
