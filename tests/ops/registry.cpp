/*
 * Checks how operator records are found, which kernel a layer gets on the CPU, and what shape an
 * exported layout has. Lookups go through the one table of tarn_op_registry(), either by place or,
 * with named_by_id set, by id. The kernel test builds its layers by hand in one arena, where they
 * are addressed by offset, while the last test lets NetBuilder derive the shapes.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "engine/arena.h"
#include "engine/backend.h"
#include "engine/engine.h"
#include "engine/layers.h"
#include "ops/net_builder.h"
#include "ops/operators.h"

using namespace ops;

// A lookup also rewrites the reference it is given: id 0x84 is found and becomes place 44. A miss
// returns null, and an unknown id stays as it was, but id 0 becomes plain 0.
TEST(Registry, FindsRecordsByPlaceAndById) {
    struct Lookup {
        uint32_t reference, then;
        const TarnRecord* record;
    };
    // One more than the last valid place, so this number itself must find nothing.
    const uint32_t places = uint32_t(tarn_op_registry()->records.size());
    const Lookup lookups[] = {
        {7, 7, &op_input.type->record},
        {named_by_id | 7, 7, &op_input.type->record},
        {named_by_id | 0x84, 44, &op_deconvolution.cpu.real->record},
        {named_by_id | 0x444, 368, &op_type133.type->record},
        {named_by_id | 0x7fffffff, named_by_id | 0x7fffffff, nullptr},
        {named_by_id, 0, nullptr},
        {places, places, nullptr},
    };
    for (const Lookup& lookup : lookups) {
        // A copy, because the lookup writes through the pointer and the table is const.
        Word reference = lookup.reference;
        EXPECT_EQ(tarn_registry_lookup(nullptr, &reference), lookup.record) << std::hex << lookup.reference;
        EXPECT_EQ(uint32_t(reference), lookup.then);
    }
    uint32_t version[4];
    Tarn_GetVersion(version);
    EXPECT_EQ(version[3], 523u);
    // A backend that exists but gives no version is told apart from an id that no backend has.
    EXPECT_EQ(Tarn_Backend_GetVersion(uint32_t(Backend::cpu), version), tarn_unsupported);
    EXPECT_EQ(Tarn_Backend_GetVersion(1, version), tarn_no_backend);
}

TEST(Registry, EachRecordHasAnIdOfItsOwn) {
    const TarnOpRegistry& registry = *tarn_op_registry();
    // If two records share an id, the lookup returns the same one for both, and the comparison of
    // addresses fails for the other. The hint in the message takes the last of the ids for the
    // largest.
    const auto expect_found = [&](const Operator& op, const TarnRecord& record) {
        Word reference = named_by_id | record.id;
        EXPECT_EQ(tarn_registry_lookup(nullptr, &reference), &record)
            << std::hex << "0x" << record.id << " of " << op.name << " is taken; the next that is free is 0x"
            << registry.ids.back() + 1;
    };
    for (const Operator* op : registry.operators) {
        // Places without an operator are null.
        if (!op) continue;
        expect_found(*op, op->type->record);
        // Kernels draw their ids from the same range as the op types, so an id must be unique
        // across both.
        op->each_kernel([&](TarnBackendId, const TarnKernelRecord& kernel) { expect_found(*op, kernel.record); });
    }
}

TEST(Registry, ALayerGetsOneKernelAndAlignedOutputs) {
    std::vector<std::byte> block(4096);
    // The net lives inside block, which therefore has to outlast it. The layers of all the choices
    // below share these 4096 bytes.
    TarnNet* const net = tarn_arena_init(block.data(), uint32_t(block.size()));
    TarnDevice* device = nullptr;
    ASSERT_EQ(tarn_device_attach(&device, uint32_t(Backend::cpu)), 0);
    // Makes a layer with no inputs and one output, whose type and layout are what the choice of a
    // kernel is tested on.
    const auto layer_on = [&](const Operator& op, DataType type, TarnLayout layout) {
        const uint32_t layer = tarn_arena_alloc(net, op.type->record.size), tensor = tarn_tensor_alloc(net);
        op.type->record.init(net, at<std::byte>(net, layer));
        at<TarnTensor>(net, tensor)->type = type;
        at<TarnTensor>(net, tensor)->layout = layout;
        at<TarnLayer>(net, layer)->outputs = {tensor, 1};
        return layer;
    };
    struct Choice {
        const Operator& op;
        DataType type;
        TarnLayout layout;
        int status;
        int rounded;                                             // the alignment that isn't 1, and
        uint32_t to;
    };
    const Choice choices[] = {
        {op_convolution, DataType::f32, TarnLayout::nchw, 0, 1, 4},
        {op_pooling, DataType::f16, TarnLayout::nchw, 0, 3, 4},
        {op_softmax, DataType::u8, TarnLayout::nchw, 0, 3, 8},
        {op_input, DataType::f32, TarnLayout::ncdhw, 0, 4, 4},
        {op_depth_to_space, DataType::u8, TarnLayout::nchw, 1, 3, 8},        // floats only
        {op_convolution, DataType::f32, TarnLayout::ncdhw, 1, 4, 4},
        {op_layout_export, DataType::f32, TarnLayout::nchw, 0, 1, 1},        // keeps those of the model
    };
    for (const Choice& choice : choices) {
        const uint32_t layer = layer_on(choice.op, choice.type, choice.layout);
        EXPECT_EQ(device->table->choose_kernel(device, net, layer), choice.status) << choice.op.name;
        // Checked after a refusal too: depth to space on u8 gets status 1, yet its output is still
        // aligned to 8 along axis 3.
        EXPECT_EQ(at<TarnTensor>(net, first(net, at<TarnLayer>(net, layer)->outputs))->align[choice.rounded], choice.to)
            << choice.op.name;
        // A refused layer has no kernel yet, so the second call would prove nothing.
        if (choice.status) continue;
        EXPECT_EQ(device->table->choose_kernel(device, net, layer), tarn_bad_argument);      // it has one
    }
}

TEST(Registry, ExportedLayoutsMayHaveMargins) {
    NetBuilder b;
    const auto x = b.input({1, 3, 16, 8});
    // Writes the mode at byte 36 of the record and the four margins as single bytes from 40 on.
    const auto export_with = [&](uint32_t mode) {
        return b.shape(b.add_layer(op_layout_export, {{x}}, [&](void* layer) {
            const uint8_t margins[] = {1, 1, 2, 2};
            std::memcpy(static_cast<std::byte*>(layer) + 36, &mode, 4);
            std::memcpy(static_cast<std::byte*>(layer) + 40, margins, 4);
        })[0]);
    };
    // Mode 4 adds the margins: 16 + 1 + 1 = 18 rows and 8 + 2 + 2 = 12 columns. Mode 0 leaves them
    // out of the shape.
    EXPECT_EQ(export_with(4), (Shape{1, 3, 18, 12}));
    EXPECT_EQ(export_with(0), (Shape{1, 3, 16, 8}));
}
