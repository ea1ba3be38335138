// What the format of models fixes about each op type: how it is named, and what a new layer of it holds.
#include <gtest/gtest.h>

#include "lone_layer.h"

namespace {
struct Descriptor {
    uint32_t op_type, index, id, size;
    int check = 0;
    const char* defaults = "";                // all other parameters are 0
};

constexpr Descriptor descriptors[] = {
    {0, 8, 0x8, 88, 0, "40: 20 0 1 1 1 1 1 1 1 1 1 1"},
    {1, 7, 0x7, 104, 0, "40: 20 0 1 1 1 1 1 1 1 1 1 1"},
    {2, 2, 0x2, 172, 0, "48: 1 1 1 1 1 1 1 1 100: 1"},
    {3, 4, 0x4, 120, 0, "48: 1 1 1 1"},
    {4, 5, 0x5, 76, 1},
    {5, 3, 0x3, 96, 0, "40: 1 0 1 1 1 1"},
    {6, 6, 0x6, 592, 0, "32: 1 1 1"},
    {7, 9, 0x1d, 124, 0, "32: 0 2 3 1 84: 4 1"},
    {8, 10, 0x1e, 69, 1},
    {9, 11, 0x1f, 116, 0, "32: 1 76: 22"},
    {10, 13, 0x25, 84, 1, "32: 1 1 1 1 1 1"},
    {11, 14, 0x26, 320},
    {12, 12, 0x22, 68},
    {13, 15, 0x29, 64},
    {14, 16, 0x2b, 68, 1},
    {15, 17, 0x2e, 116, 0, "32: 1 76: 22"},
    {16, 18, 0x31, 72, 1},
    {17, 19, 0x34, 160},
    {18, 21, 0x3a, 76, 0, "32: 1"},
    {19, 20, 0x37, 72, 0, "32: 1.0 2"},
    {20, 23, 0x3f, 488, 0, "440: 0.5 448: 1"},
    {21, 22, 0x3d, 171, 0, "48: 1 1 1 1 1 1 1 1"},
    {23, 32, 0x75, 81, 0, "61: 1"},
    {24, 33, 0x79, 68, 1},
    {25, 34, 0x7a, 80, 1},
    {26, 47, 0x88, 104},
    {27, 48, 0x8b, 112},
    {28, 49, 0x8d, 76},
    {29, 53, 0xc0, 76, 0, "36: 1"},
    {30, 50, 0xb5, 80, 1, "32: 1 1 1 1"},
    {31, 51, 0xb7, 64},
    {32, 52, 0xb9, 100, 0, "32: 2 52: 1 1 1 1"},
    {33, 55, 0xc3, 88},
    {34, 56, 0xcc, 76, 1},
    {35, 57, 0xce, 76},
    {36, 58, 0xe8, 92},
    {37, 59, 0xed, 100},
    {38, 60, 0xef, 72},
    {39, 61, 0xf0, 80},
    {40, 62, 0xf2, 116, 0, "32: 1 76: 22"},
    {41, 63, 0xfa, 100, 0, "64: 1"},
    {42, 75, 0x10f, 72},
    {43, 96, 0x126, 320},
    {44, 98, 0x129, 64},
    {45, 99, 0x12b, 88},
    {46, 103, 0x130, 65, 0, "32: 2"},
    {47, 104, 0x132, 80, 0, "36: 1"},
    {48, 105, 0x134, 84},
    {49, 109, 0x139, 64},
    {50, 112, 0x144, 80, 0, "40: 22"},
    {51, 113, 0x155, 116, 0, "36: 1 48: 0.3 1 1.0 1 0 -1"},
    {52, 114, 0x157, 76},
    {53, 117, 0x17c, 72},
    {54, 119, 0x187, 88},
    {55, 124, 0x19b, 76},
    {56, 126, 0x1b8, 76, 0, "32: 1 1 1"},
    {57, 127, 0x1ba, 192, 0, "48: 1 1 0 1 1 0 1 1 0 1 1 120: 1"},
    {58, 128, 0x1bc, 76, 0, "36: 1"},
    {59, 136, 0x1cc, 64},
    {60, 138, 0x1cf, 68},
    {61, 139, 0x1d2, 144, 0, "32: -1 -1 -1 -1 -1 92: 1 1 1 1 1"},
    {62, 142, 0x244, 84, 0, "32: 5"},
    {63, 143, 0x248, 76, 0, "32: 2.0 1 1.0e-12"},
    {64, 144, 0x251, 84},
    {65, 145, 0x252, 144},
    {66, 160, 0x263, 68, 0, "32: 1"},
    {67, 161, 0x265, 68, 0, "32: 1"},
    {68, 165, 0x26a, 104},
    {69, 171, 0x271, 80},
    {70, 173, 0x27c, 68},
    {71, 178, 0x286, 68},
    {72, 180, 0x289, 72, 0, "32: 1.0"},
    {73, 181, 0x28b, 96},
    {74, 183, 0x28e, 92},
    {75, 184, 0x290, 68},
    {76, 185, 0x292, 68},
    {77, 186, 0x294, 68},
    {78, 187, 0x296, 68},
    {79, 188, 0x298, 68},
    {80, 189, 0x29a, 68},
    {81, 190, 0x29c, 68},
    {82, 191, 0x29f, 76},
    {83, 193, 0x2a7, 96},
    {84, 203, 0x2b2, 100},
    {85, 204, 0x2b3, 116},
    {86, 206, 0x2b6, 68, 0, "32: 1"},
    {87, 207, 0x2b8, 72, 0, "32: 1"},
    {88, 215, 0x2c1, 120},
    {89, 216, 0x2c3, 96},
    {90, 217, 0x2c5, 120},
    {91, 218, 0x2c7, 96},
    {92, 219, 0x2c9, 120},
    {93, 220, 0x2cb, 96},
    {94, 221, 0x2cd, 120},
    {95, 222, 0x2cf, 68},
    {96, 223, 0x2d0, 64},
    {97, 224, 0x2d1, 64},
    {98, 225, 0x2d2, 120},
    {99, 226, 0x2d4, 116},
    {100, 227, 0x2d6, 116},
    {101, 228, 0x2d8, 120},
    {102, 229, 0x2da, 64},
    {103, 246, 0x31d, 76},
    {104, 253, 0x341, 68},
    {105, 258, 0x347, 80},
    {106, 260, 0x349, 64},
    {107, 262, 0x35b, 76},
    {108, 263, 0x35d, 68},
    {109, 271, 0x36a, 68, 1},
    {110, 274, 0x370, 64},
    {111, 275, 0x371, 72},
    {112, 276, 0x373, 72},
    {113, 280, 0x37c, 92},
    {114, 282, 0x385, 68},
    {115, 283, 0x38a, 84},
    {116, 315, 0x3ce, 72},
    {117, 317, 0x3d2, 64},
    {118, 318, 0x3d4, 80},
    {119, 319, 0x3d8, 92},
    {120, 320, 0x3db, 64},
    {121, 321, 0x3dc, 92},
    {122, 324, 0x3e1, 64},
    {123, 325, 0x3e2, 116},
    {124, 327, 0x3e8, 68},
    {125, 328, 0x3e9, 96},
    {126, 329, 0x3ea, 120},
    {127, 330, 0x3ef, 68},
    {128, 331, 0x3f2, 68},
    {129, 332, 0x3f5, 104, 0, "32: 1 1 1 1 1 1"},
    {130, 358, 0x42c, 64},
    {131, 361, 0x431, 100, 0, "36: -1"},
    {132, 363, 0x436, 68},
    {133, 368, 0x444, 116, 0, "40: 1.0 56: 1.0"},
};
static_assert(std::size(descriptors) == op_types - 1, "one row for each op type; 22 is none");
}

TEST(Descriptors, EachIsFoundByIndexAndById) {
    for (const Descriptor& expected : descriptors) {
        SCOPED_TRACE(testing::Message() << "op type " << expected.op_type);
        const Operator* const op = tarn_op_registry()->operators[expected.op_type];
        ASSERT_TRUE(op);
        for (Word reference : {expected.index, named_by_id | expected.id})
            EXPECT_EQ(tarn_registry_lookup(nullptr, &reference), &op->type->record);
        EXPECT_EQ(op->type->op_type, expected.op_type);
        EXPECT_EQ(op->type->record.size, expected.size);
    }
}

TEST(Descriptors, ANewLayerHoldsItsTagAndItsDefaults) {
    for (const Descriptor& expected : descriptors) {
        SCOPED_TRACE(testing::Message() << "op type " << expected.op_type);
        LoneLayer layer(expected.op_type, "", 0);
        std::vector<uint8_t> record(expected.size);
        write_fields(record, "0: " + std::to_string(named_by_id | expected.id) + ' ' + expected.defaults);
        EXPECT_EQ(layer.stored(), record);
        EXPECT_EQ(layer.type.check(layer.net, layer.offset), expected.check);
        EXPECT_EQ(layer.type.shape(layer.net, 0), tarn_ok);       // no layer at all
    }
}
