// The movers of the CPU: what only a stored model asks of them, and what they refuse.
#include <gtest/gtest.h>

#include <numeric>

#include "lone_run.h"

using namespace ops;

namespace {
using enum TarnDataType;
// All four share 1x2x4x6, so their rows differ only in element type and settings. The shape holds
// 48 elements, and the reshape rows rest on that: "1 48" keeps the count, while "1 49" doesn't.
const LoneTensor floats = {"1x2x4x6", f32}, halves = {"1x2x4x6", f16}, bytes = {"1x2x4x6", u8},
                 words = {"1x2x4x6", i32};
// These stand as outputs in the refusal rows. Their type is a part of the question: bytes paired
// with to_floats ask for a conversion along with the move.
const LoneTensor to_floats = {"", f32}, to_halves = {"", f16}, to_bytes = {"", u8}, to_words = {"", i32};

// Each element holds its own number.
LoneTensor counting(std::string shape, TarnDataType type) {
    // Must be at least as many as the largest shape counted here has elements, which is 48 for
    // 1x2x4x6. A larger shape needs a longer list.
    std::vector<double> values(100);
    std::iota(values.begin(), values.end(), 0);
    return {shape, type, values};
}
}

// Since inputs count up from 0, each expected list shows directly where an element came from. With
// 1x2x1x3 and the order 0 3 1 2, columns become the outer axis and channels the inner one, which
// gives 0 3 1 4 2 5. For "blocks that lie like planes", the extents 2 3 1 2 split the 12 elements
// into two groups of three pairs. Swapping the first two axes puts pair 0 1 beside 6 7, then 2 3
// beside 8 9.
TEST(Movement, ExamplesByHand) {
    // Marks places that a cropped image leaves alone. The second channel of a two-channel image
    // has as much room as the first, but chroma has half the rows. A 2x2 crop therefore fills two
    // of its four places, and a 4x4 crop eight of sixteen.
    constexpr double u = unwritten;
    // The two reflections differ at the edge: mode 1 turns 0 1 2 3 into 2 1 0 1 2 3 2 1 without
    // repeating it, while mode 2 repeats it and goes on turning when the border is wider than the
    // row. The interleaved bytes are requantised: (13 - 10) * 3 / 4 + 20 gives 22, (0 - 9) * 8 / 4
    // + 20 gives 2, and 255 is clamped. The crop from column 3 takes its chroma from column 2, at
    // 24 + 2, because chroma bytes come in pairs.
    expect_results({
        {"an order of two entries", op_permute, {counting("1x2x1x3", f32)}, "32: 0 3 1 2 84: 2",
         {"", f32, {0, 3, 1, 4, 2, 5}}},
        {"blocks that lie like planes", op_transpose, {counting("1x2x1x2x3", f32)}, "40: 0 2 1 3 4 64: 2 3 1 2",
         {"", f32, {0, 1, 6, 7, 2, 3, 8, 9, 4, 5, 10, 11}}},
        {"blocks by the other extents", op_transpose, {counting("1x6x2x1", f32)}, "40: 0 1 2 4 3 64: 1 2 3 2",
         {"", f32, {0, 1, 4, 5, 8, 9, 2, 3, 6, 7, 10, 11}}},
        {"channels last", op_reshape, {counting("1x2x1x3", u8)}, "32: 1 6 1 1 4", {"", u8, {0, 3, 1, 4, 2, 5}}},
        in_place({"channels last, in place", op_reshape, {counting("1x2x1x3", u8)}, "32: 1 6 1 1 4",
                  {"", u8, {0, 3, 1, 4, 2, 5}}}),
        in_place({"other items, in place", op_reshape, {counting("1x2x1x3", f32)}, "32: 3 2 1 1",
                  {"", f32, {0, 1, 2, 3, 4, 5}}}),
        {"words handed on", op_identity, {counting("2x1x1x3", i32)}, "", {"", i32, {0, 1, 2, 3, 4, 5}}},
        {"bytes aren't scaled", op_upsample, {{"1x1x1x1", u8, {8}}}, "32: 0.5", {"", u8, {8, 8, 8, 8}}},
        {"reflected", op_pad3d, {counting("1x1x1x4", f32)}, "32: 1 52: 2 2", {"", f32, {2, 1, 0, 1, 2, 3, 2, 1}}},
        {"reflected again and again", op_pad3d, {counting("1x1x1x2", f16)}, "32: 2 52: 5 0",
         {"", f16, {0, 0, 1, 1, 0, 0, 1}}},
        {"halves padded along D", op_pad3d, {{"1x1x1x1", f16, {3}}}, "68: 1.5 1 1", {"", f16, {1.5, 3, 1.5}}},
        {"no such border", op_pad3d, {{"1x1x1x1", f32, {3}}}, "32: 7 52: 1 1 68: 1.5", {"", f32, {0, 3, 0}}},
        {"two items interleaved", op_interleave, {{"2x1x1x1", u8, {10, 13}, 10}, {"2x1x1x1", u8, {0, 255}, 9}},
         "36: 3 8 76: 2", {"", u8, {20, 2, 22, 255}, 20}},
        {"a list across planes", op_gather, {counting("1x4x1x1", f32), {"1x3x1x1", i32, {3, 0, 2}}}, "32: 1 40: 1",
         {"", f32, {3, 0, 2}}},
        {"an image from an odd column", op_crop, {counting("1x2x4x6@17", u8)}, "32: 3 1 2 2",
         {"@17", u8, {9, 10, 15, 16, 26, 27, u, u}}},
        {"an image beyond its edges", op_crop, {counting("1x2x4x6@16", u8)}, "32: 4 2 4 4",
         {"@16", u8, {16, 17, 17, 17, 22, 23, 23, 23, 22, 23, 23, 23, 22, 23, 23, 23,
                      34, 35, 34, 35, 34, 35, 34, 35, u, u, u, u, u, u, u, u}}},
    });
}

// These requests stay within their tensors, so the status must be tarn_unsupported and not
// tarn_bad_argument. Many have a close relative that is computed: bytes may be reshaped to
// channels last in place, halves may not.
TEST(Movement, RefusesWhatItDoesNotCompute) {
    // Holds 96 elements. Both reshapes of it below keep that count, 4 * 4 * 6 and 4 * 2 * 6 * 2,
    // so a wrong count can't be what they are refused for.
    const LoneTensor volume = {"1x2x4x6x2@18", f32};
    expect_refusals(tarn_unsupported, {
        {"permuted words", op_permute, {words}, "", to_words},
        {"permuted items", op_permute, {floats}, "32: 1 0 2 3", to_floats},
        {"transposed words", op_transpose, {words}, "40: 0 1 3 2", to_words},
        {"five axes of halves", op_transpose, {halves}, "40: 0 2 1 3 4", to_halves},
        {"flattened words", op_flatten, {words}, "", to_words},
        {"reshaped words", op_reshape, {words}, "32: 1 48", to_words},
        in_place({"flattened in place", op_flatten, {floats}, "", to_floats}),
        in_place({"halves reshaped in place", op_reshape, {halves}, "32: 1 48 1 1 4", to_halves}),
        in_place({"a volume reshaped in place", op_reshape, {volume}, "32: 1 4 4 6", to_floats}),
        {"from a volume to a volume", op_reshape, {volume}, "32: 1 4 2 6 18 2", {"@18", f32}},
        {"sliced words", op_slice, {words}, "32: 1 124: 1", to_words},
        {"channels and rows cut", op_strided_slice, {floats}, "32: 1 2 76: 1 2", to_floats},
        {"only columns cut", op_strided_slice, {floats}, "32: 3 84: 2", to_floats},
        {"tiled bytes as floats", op_tile, {bytes}, "52: 1 1 1 2", to_floats},
        {"tiled 16 bits", op_tile, {{"1x1x1x1", i16}}, "52: 1 1 1 2", {"", i16}},
        {"bytes to depth", op_space_to_depth, {bytes}, "36: 2", to_floats},
        {"upsampled words", op_upsample, {words}, "", to_words},
        {"interleaved rows", op_interleave, {floats, floats}, "32: 2", to_floats},
        {"three interleaved", op_interleave, {floats, floats, floats}, "", to_floats},
    });
}

// Here the settings contradict the tensors: an axis named twice, a start outside the axis, element
// counts that differ. A row that gets tarn_unsupported fails as well, so the order in which an
// operator makes its checks matters.
TEST(Movement, RefusesWhatLeadsOutsideATensor) {
    // The index in question comes second, behind a valid 0, so looking at the first index alone
    // wouldn't find it. Indices 2 and 6 are the first ones beyond axes of 2 channels and 6
    // columns.
    const auto indices = [](const char* shape, double index) { return LoneTensor{shape, i32, {0, index}}; };
    // Four blocks of -1 have the product 1, so each extent has to be looked at and not just their
    // product. Blocks of 2 2 4 6 ask for 96 elements where there are 48. A start of -5 on 4 rows,
    // even if counted from the end, lies one before the first.
    expect_refusals(tarn_bad_argument, {
        {"an order beyond its count", op_permute, {floats}, "32: 0 2 3 1 84: 2", to_floats},
        {"an axis permuted twice", op_permute, {floats}, "32: 0 3 3 1", to_floats},
        {"an axis transposed twice", op_transpose, {floats}, "40: 0 3 3 1", to_floats},
        {"five axes that end in 0", op_transpose, {bytes}, "40: 1 2 3 4 0", to_bytes},
        {"another order of five for floats", op_transpose, {floats}, "40: 0 1 3 2 4", to_floats},
        {"too many blocks", op_transpose, {floats}, "40: 0 2 1 3 4 64: 2 2 4 6", to_floats},
        {"blocks beyond all numbers", op_transpose, {floats}, "40: 0 2 1 3 4 64: -1 -1 -1 -1", to_floats},
        {"other elements", op_reshape, {floats}, "32: 1 49", to_floats},
        in_place({"the same items, in place", op_reshape, {floats}, "32: 1 48", to_floats}),
        {"other elements in a volume", op_reshape, {floats}, "32: 1 2 4 6 18 2", {"@18", f32}},
        {"sliced items", op_slice, {floats}, "124: 1", to_floats},
        {"the one channel sliced", op_slice, {{"1x1x2x2", f32}}, "32: 1 124: 1", to_floats},
        {"the one row of a vector sliced", op_slice, {{"1x1x1x4", f32}}, "32: 2 124: 1", to_floats},
        {"a point beyond the axis", op_slice, {floats}, "32: 3 7 124: 2", to_floats},
        {"a cut from before the axis", op_strided_slice, {floats}, "32: 2 60: -5 80: 2", to_floats},
        {"a cut that runs back beyond it", op_strided_slice, {floats}, "32: 2 60: 1 80: -5 100: -2", to_floats},
        {"a volume cut", op_strided_slice, {{"1x2x4x6x2", f32}}, "32: 1 76: 1", to_floats},
        {"no such order of depth", op_space_to_depth, {halves}, "36: 2 44: 2", to_halves},
        {"words to depth", op_space_to_depth, {words}, "36: 2", to_words},
        {"padded bytes", op_pad3d, {bytes}, "", to_floats},
        {"padded items", op_pad3d, {floats}, "40: 1", to_floats},
        {"shifted channels", op_pad3d, {floats}, "60: 1 -1", to_floats},
        {"a crop beyond the width", op_crop, {bytes}, "32: 6 0 2 2", to_bytes},
        {"an odd crop of an image", op_crop, {{"1x2x6x6@16", u8}}, "32: 0 0 5 2", {"@16", u8}},
        {"an image without chroma", op_crop, {{"1x1x6x6@16", u8}}, "32: 0 0 2 2", {"@16", u8}},
        {"a crop of a planar image", op_crop, {{"1x2x6x6@24", u8}}, "32: 0 0 2 2", {"@24", u8}},
        {"more channels in the second", op_interleave, {floats, {"1x3x4x6", f32}}, "", to_floats},
        {"other planes in the second", op_interleave, {bytes, {"1x2x4x5", u8}}, "", to_bytes},
        {"gathered halves", op_gather, {halves, words}, "32: 1", to_halves},
        {"gathered along D", op_gather, {floats, words}, "32: 4", to_floats},
        {"floats for indices", op_gather, {floats, floats}, "32: 1", to_floats},
        {"too few indices", op_gather, {floats, indices("1x2x4x5", 0)}, "32: 1", to_floats},
        {"an index beyond the axis", op_gather, {floats, indices("1x2x4x6", 2)}, "32: 1", to_floats},
        {"a negative index", op_gather, {floats, indices("1x2x4x6", -1)}, "32: 1", to_floats},
        {"a listed index beyond the axis", op_gather, {floats, indices("1x1x1x2", 6)}, "32: 3 40: 1", to_floats},
        {"a negative listed index", op_gather, {floats, indices("1x1x1x2", -1)}, "32: 3 40: 1", to_floats},
        {"gathered with channels last", op_gather, {floats, words}, "32: 1 4", to_floats},
    });
}
