// What the format of models fixes about each operator: how it is named, its records for Vulkan, and what a new layer of
// it holds.
#include <gtest/gtest.h>

#include <algorithm>

#include "lone_layer.h"

using namespace ops;

namespace {
// Holds what the tests below expect of one operator. The reference ties a row to the operator's
// own object, so rows are matched by address and not by name.
struct Descriptor {
    const Operator& op;
    // op_type is the operator's place in the registry, while index follows the IDs, so the two can
    // run in different orders: 0x37, 0x3a and 0x3d have the indices 20, 21 and 22, but their
    // operators are numbers 19, 18 and 21. id is written without named_by_id, which the tests add.
    // size is the length of a layer's record in bytes.
    uint32_t op_type, index, id, size;        // index: the place of its record when all are sorted by ID
    // Where both IDs are the same, as for op_permute, one record serves both kinds of data. A 0 in
    // second place only, as for op_relu, leaves 8 and 16 bits without a record.
    std::array<uint32_t, 2> vulkan = {};      // the IDs for floats, and for 8 and 16 bits; 0: no record
    // The answer of the type's check to a layer that holds nothing but its defaults: 0 for
    // op_sigmoid, for example, but 1 for op_relu.
    int check = 0;
    // Written as a byte offset, a colon and the values from there on, four bytes apart: "32: 1.0
    // 2" puts 1.0 at 32 and 2 at 36. Another offset starts a new run.
    const char* defaults = "";                // all other parameters are 0
};

// Rows go by op_type, and none has 22. The index also counts records that have no row here:
// between op_prior_box at 23 and op_resize_bilinear at 32 lie eight of them, with IDs between 0x3f
// and 0x75. A new record with an ID in the middle would therefore move the index of each row with
// a higher ID, while one above all others leaves the table as it is.
constexpr Descriptor descriptors[] = {
    {op_output, 0, 8, 0x8, 88, {0x260, 0x425}, 0, "40: 20 0 1 1 1 1 1 1 1 1 1 1"},
    {op_input, 1, 7, 0x7, 104, {0x25c, 0x424}, 0, "40: 20 0 1 1 1 1 1 1 1 1 1 1"},
    {op_convolution, 2, 2, 0x2, 172, {0x256, 0x41e}, 0, "48: 1 1 1 1 1 1 1 1 100: 1"},
    {op_pooling, 3, 4, 0x4, 120, {0x258, 0x420}, 0, "48: 1 1 1 1"},
    {op_relu, 4, 5, 0x5, 76, {0x430, 0}, 1},
    {op_inner_product, 5, 3, 0x3, 96, {0x257, 0x422}, 0, "40: 1 0 1 1 1 1"},
    {op_softmax, 6, 6, 0x6, 592, {0x259, 0x423}, 0, "32: 1 1 1"},
    {op_permute, 7, 9, 0x1d, 124, {0x3b6, 0x3b6}, 0, "32: 0 2 3 1 84: 4 1"},
    {op_flatten, 8, 10, 0x1e, 69, {0x3b4, 0x3b4}, 1},
    {op_concat, 9, 11, 0x1f, 116, {0x25b, 0x427}, 0, "32: 1 76: 22"},
    {op_reshape, 10, 13, 0x25, 84, {0x3b5, 0x421}, 1, "32: 1 1 1 1 1 1"},
    {op_sigmoid, 11, 14, 0x26, 320, {0x37e, 0x429}},
    {op_type12, 12, 12, 0x22, 68},
    {op_dequantize, 13, 15, 0x29, 64},
    {op_identity, 14, 16, 0x2b, 68, {}, 1},
    {op_eltwise, 15, 17, 0x2e, 116, {0x25a, 0x41f}, 0, "32: 1 76: 22"},
    {op_prelu, 16, 18, 0x31, 72, {0x396, 0x396}, 1},
    {op_slice, 17, 19, 0x34, 160, {0x3a0, 0x3a0}},
    {op_shufflechannel, 18, 21, 0x3a, 76, {0x39d, 0x39d}, 0, "32: 1"},
    {op_upsample, 19, 20, 0x37, 72, {}, 0, "32: 1.0 2"},
    {op_prior_box, 20, 23, 0x3f, 488, {}, 0, "440: 0.5 448: 1"},
    {op_deconvolution, 21, 22, 0x3d, 171, {0x345, 0x443}, 0, "48: 1 1 1 1 1 1 1 1"},
    {op_resize_bilinear, 23, 32, 0x75, 81, {0x25f, 0x428}, 0, "61: 1"},
    {op_type24, 24, 33, 0x79, 68, {}, 1},
    {op_scale, 25, 34, 0x7a, 80, {0x25d, 0x25d}, 1},
    {op_pad3d, 26, 47, 0x88, 104, {0x3b7, 0x3b7}},
    {op_transpose, 27, 48, 0x8b, 112, {0x394, 0x394}},
    {op_depth_to_space, 28, 49, 0x8d, 76, {0x39c, 0x426}},
    {op_space_to_depth, 29, 53, 0xc0, 76, {0x39e, 0x39e}, 0, "36: 1"},
    {op_type30, 30, 50, 0xb5, 80, {}, 1, "32: 1 1 1 1"},
    {op_type31, 31, 51, 0xb7, 64},
    {op_type32, 32, 52, 0xb9, 100, {}, 0, "32: 2 52: 1 1 1 1"},
    {op_resize_nearest, 33, 55, 0xc3, 88, {0x346, 0x346}},
    {op_relu6, 34, 56, 0xcc, 76, {0x397, 0x397}, 1},
    {op_instance_norm, 35, 57, 0xce, 76, {0x344, 0x344}},
    {op_reduction, 36, 58, 0xe8, 92, {0x25e, 0x25e}},
    {op_normalize, 37, 59, 0xed, 100, {0x392, 0x392}},
    {op_nv21_to_rgb, 38, 60, 0xef, 72, {0x390, 0x42a}},
    {op_type39, 39, 61, 0xf0, 80},
    {op_interleave, 40, 62, 0xf2, 116, {}, 0, "32: 1 76: 22"},
    {op_unnormalize, 41, 63, 0xfa, 100, {0x393, 0x393}, 0, "64: 1"},
    {op_rgb_to_nv21, 42, 75, 0x10f, 72, {0x391, 0x42b}},
    {op_tanh, 43, 96, 0x126, 320, {0x395, 0x395}},
    {op_clamp, 44, 98, 0x129, 64, {0x399, 0x399}},
    {op_unpooling, 45, 99, 0x12b, 88},
    {op_math, 46, 103, 0x130, 65, {0x3b8, 0x3b8}, 0, "32: 2"},
    {op_group_norm, 47, 104, 0x132, 80, {0x39f, 0x39f}, 0, "36: 1"},
    {op_tile, 48, 105, 0x134, 84, {0x3b2, 0x3b2}},
    {op_softplus, 49, 109, 0x139, 64},
    {op_channel_scale, 50, 112, 0x144, 80, {}, 0, "40: 22"},
    {op_detection_output, 51, 113, 0x155, 116, {}, 0, "36: 1 48: 0.3 1 1.0 1 0 -1"},
    {op_hardswish, 52, 114, 0x157, 76, {0x398, 0x398}},
    {op_gman, 53, 117, 0x17c, 72},
    {op_bilateral_slice, 54, 119, 0x187, 88},
    {op_max_sum_norm, 55, 124, 0x19b, 76},
    {op_upsample3d, 56, 126, 0x1b8, 76, {}, 0, "32: 1 1 1"},
    {op_conv3d, 57, 127, 0x1ba, 192, {0x414, 0x414}, 0, "48: 1 1 0 1 1 0 1 1 0 1 1 120: 1"},
    {op_const_expand, 58, 128, 0x1bc, 76, {}, 0, "36: 1"},
    {op_equal_select, 59, 136, 0x1cc, 64},
    {op_max_mask, 60, 138, 0x1cf, 68},
    {op_strided_slice, 61, 139, 0x1d2, 144, {0x3b3, 0x3b3}, 0, "32: -1 -1 -1 -1 -1 92: 1 1 1 1 1"},
    {op_type62, 62, 142, 0x244, 84, {}, 0, "32: 5"},
    {op_lp_normalize, 63, 143, 0x248, 76, {}, 0, "32: 2.0 1 1.0e-12"},
    {op_subnet, 64, 144, 0x251, 84},
    {op_pooling3d, 65, 145, 0x252, 144},
    {op_layout_export, 66, 160, 0x263, 68, {}, 0, "32: 1"},
    {op_layout_convert, 67, 161, 0x265, 68, {}, 0, "32: 1"},
    {op_pad, 68, 165, 0x26a, 104, {0x3b0, 0x3b0}},
    {op_crop, 69, 171, 0x271, 80, {0x3af, 0x3af}},
    {op_cast, 70, 173, 0x27c, 68},
    {op_yv12_to_rgb, 71, 178, 0x286, 68},
    {op_type72, 72, 180, 0x289, 72, {}, 0, "32: 1.0"},
    {op_yv12_resize_to_rgb, 73, 181, 0x28b, 96},
    {op_planes_resize, 74, 183, 0x28e, 92},
    {op_rgb_to_yv12, 75, 184, 0x290, 68},
    {op_i420_to_rgb, 76, 185, 0x292, 68, {0x40f, 0x40f}},
    {op_rgb_to_i420, 77, 186, 0x294, 68, {0x413, 0}},
    {op_yuv422_to_rgb, 78, 187, 0x296, 68},
    {op_rgb_to_yuv422, 79, 188, 0x298, 68},
    {op_yuyv_to_rgb, 80, 189, 0x29a, 68},
    {op_rgb_to_yuyv, 81, 190, 0x29c, 68},
    {op_lstm, 82, 191, 0x29f, 76},
    {op_i420_resize_to_rgb, 83, 193, 0x2a7, 96},
    {op_type84, 84, 203, 0x2b2, 100},
    {op_planes_warp, 85, 204, 0x2b3, 116},
    {op_batch_to_space, 86, 206, 0x2b6, 68, {}, 0, "32: 1"},
    {op_space_to_batch, 87, 207, 0x2b8, 72, {}, 0, "32: 1"},
    {op_yv12_warp_to_rgb, 88, 215, 0x2c1, 120},
    {op_nv21_resize_to_rgb, 89, 216, 0x2c3, 96},
    {op_nv21_warp_to_rgb, 90, 217, 0x2c5, 120},
    {op_yuv422_resize_to_rgb, 91, 218, 0x2c7, 96},
    {op_yuv422_warp_to_rgb, 92, 219, 0x2c9, 120},
    {op_yuyv_resize_to_rgb, 93, 220, 0x2cb, 96},
    {op_yuyv_warp_to_rgb, 94, 221, 0x2cd, 120},
    {op_type95, 95, 222, 0x2cf, 68},
    {op_type96, 96, 223, 0x2d0, 64},
    {op_type97, 97, 224, 0x2d1, 64},
    {op_rgb_warp_to_grey, 98, 225, 0x2d2, 120},
    {op_luma_warp_to_grey, 99, 226, 0x2d4, 116},
    {op_yuyv_warp_to_grey, 100, 227, 0x2d6, 116},
    {op_i420_warp_to_rgb, 101, 228, 0x2d8, 120},
    {op_matmul, 102, 229, 0x2da, 64, {0x3b1, 0x3b1}},
    {op_type103, 103, 246, 0x31d, 76},
    {op_argmax, 104, 253, 0x341, 68, {0x39a, 0x39a}},
    {op_instance_norm_mad, 105, 258, 0x347, 80, {0x409, 0x409}},
    {op_type106, 106, 260, 0x349, 64},
    {op_grid_sample, 107, 262, 0x35b, 76, {0x38e, 0x38e}},
    {op_argmin, 108, 263, 0x35d, 68, {0x39b, 0x39b}},
    {op_elu, 109, 271, 0x36a, 68, {0x38f, 0x38f}, 1},
    {op_type110, 110, 274, 0x370, 64},
    {op_gather, 111, 275, 0x371, 72},
    {op_top_k, 112, 276, 0x373, 72},
    {op_cost_volume, 113, 280, 0x37c, 92},
    {op_type114, 114, 282, 0x385, 68},
    {op_layer_norm, 115, 283, 0x38a, 84, {0x441, 0}},
    {op_hard_sigmoid, 116, 315, 0x3ce, 72},
    {op_type117, 117, 317, 0x3d2, 64},
    {op_type118, 118, 318, 0x3d4, 80},
    {op_nv21_resize_to_planes, 119, 319, 0x3d8, 92},
    {op_type120, 120, 320, 0x3db, 64},
    {op_uyvy_resize_to_planes, 121, 321, 0x3dc, 92},
    {op_type122, 122, 324, 0x3e1, 64},
    {op_type123, 123, 325, 0x3e2, 116},
    {op_type124, 124, 327, 0x3e8, 68},
    {op_type125, 125, 328, 0x3e9, 96},
    {op_type126, 126, 329, 0x3ea, 120},
    {op_type127, 127, 330, 0x3ef, 68},
    {op_compare, 128, 331, 0x3f2, 68},
    {op_type129, 129, 332, 0x3f5, 104, {}, 0, "32: 1 1 1 1 1 1"},
    {op_inverse, 130, 358, 0x42c, 64},
    {op_type131, 131, 361, 0x431, 100, {}, 0, "36: -1"},
    {op_gelu, 132, 363, 0x436, 68},
    {op_type133, 133, 368, 0x444, 116, {}, 0, "40: 1.0 56: 1.0"},
};

// An operator without a kernel gives 0, the same as a row that leaves vulkan out, so the two
// compare equal.
uint32_t id_of(Operator::Kernel kernel) { return kernel ? kernel->record.id : 0; }
}

TEST(Descriptors, EachOperatorHasARow) {
    // A place in the registry may be null and then needs no row. The projection yields the address
    // of a row's operator, so it is compared with op as a pointer.
    for (const Operator* op : tarn_op_registry()->operators)
        EXPECT_TRUE(!op || std::ranges::count(descriptors, op, [](const Descriptor& row) { return &row.op; }))
            << "descriptors in descriptors.cpp has no row for " << op->name;
}

// The test above goes from the registry to the table, this one from the table to the registry, so
// a row with a wrong number fails here even though its operator has been found there.
TEST(Descriptors, EachIsFoundByIndexAndById) {
    const std::span operators = tarn_op_registry()->operators;
    for (const Descriptor& expected : descriptors) {
        const Operator& op = expected.op;
        SCOPED_TRACE(op.name);
        // The bound is tested first, so that a number past the end fails the test instead of
        // reading beyond the span.
        EXPECT_TRUE(expected.op_type < operators.size() && operators[expected.op_type] == &op)
            << "operators in ops/registry.cpp doesn't have it as number " << expected.op_type;
        // A reference is either a place or, with named_by_id set, an ID: op_deconvolution has to
        // be found through 22 and through named_by_id | 0x3d. Comparing addresses makes sure that
        // both lead to the operator's own record. When places shift, a reference by place leads to
        // another record, though one by ID still finds its own.
        for (Word reference : {expected.index, named_by_id | expected.id})
            EXPECT_EQ(tarn_registry_lookup(nullptr, &reference), &op.type->record) << "is a new ID below an older one?";
        EXPECT_EQ(op.type->op_type, expected.op_type);
        EXPECT_EQ(op.type->record.size, expected.size);
        EXPECT_EQ((std::array{id_of(op.vulkan.real), id_of(op.vulkan.quantised)}), expected.vulkan);
    }
}

// Puts together the bytes that a new layer should hold and compares the whole record, so a default
// that isn't 0 and is missing from the table fails as well.
TEST(Descriptors, ANewLayerHoldsItsTagAndItsDefaults) {
    for (const Descriptor& expected : descriptors) {
        SCOPED_TRACE(expected.op.name);
        // The empty text sets no fields, so what the layer holds comes from the operator.
        LoneLayer layer(expected.op, "", 0);
        // Begins as zeros, which is why a row lists only the parameters that differ from 0.
        std::vector<uint8_t> record(expected.size);
        // The tag goes in at offset 0 as a decimal number. The defaults follow after a space and
        // begin with an offset of their own, so they don't run on from the tag; where they are
        // empty, only the tag is written.
        write_fields(record, "0: " + std::to_string(named_by_id | expected.id) + ' ' + expected.defaults);
        EXPECT_EQ(layer.stored(), record);
        EXPECT_EQ(layer.type.check(layer.net, layer.offset), expected.check);
        // Offset 0 stands for a missing layer, which the shape function of each type has to accept
        // without an error.
        EXPECT_EQ(layer.type.shape(layer.net, 0), tarn_ok);       // no layer at all
    }
}
