// The shape rules of all op types. lone_layer.h tells how tensors and fields are written.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

#include "lone_layer.h"
#include "ops/movement/strided_slice.h"
#include "ops/windows/resize_nearest.h"

namespace {
struct Row {
    std::vector<uint32_t> op_types;
    const char* tensors;
    const char* fields;
    const char* outputs;                      // their shapes; of a refusal, "!" and its status for each
    const char* written = "";                 // the fields that the rule changes: no others do
};

// The first row of each op type is one that it accepts.
const Row rows[] = {
    // Edges.
    {{0}, "2x3x5x7x4", "", "", "68: 2 3 5 7 4"},
    {{1}, "", "68: 2 3 5 7 4", "2x3x5x7x4"},
    {{1}, "", "76: 0", "!2"},
    {{12, 64}, "2x3x5x7", "", "0x0x0x0"},
    {{66, 67}, "2x3x5x7x4", "36: 3 0x04030201", "2x3x5x7x4"},
    {{66}, "1x3x20x30", "36: 4 0x08040201", "1x3x23x42x1"},
    {{67}, "1x3x20x30", "36: 4 0x08040201", "1x3x17x18x1"},
    {{67}, "1x3x3x30", "36: 4 0x08040201", "!2"},

    // Shapes that stay.
    {{14, 18, 24, 31, 35, 37, 41, 43, 44, 49, 52, 53, 55, 132}, "2x3x5x7x4", "", "2x3x5x7"},
    {{4, 11, 13, 16, 25, 34, 39, 46, 47, 60, 62, 63, 70, 72, 106, 109, 115, 116, 127}, "2x3x5x7x4", "", "2x3x5x7x4"},
    {{59, 110, 128}, "2x3x5x7x4 1x1x9x9", "", "2x3x5x7x4"},
    {{105}, "2x3x5x7x4 1x1x9x9 1x1x1x1", "", "2x3x5x7x4"},
    {{130}, "2x3x4x4", "", "2x3x4x4"},
    {{130}, "2x3x4x5", "", "!2"},
    {{44, 130}, "2x3x4x4", "", "2x3x4x4 0x0x0x0"},

    // Eltwise and channel scale.
    {{15}, "2x8x4x5x3 1x8x4x5", "", "2x8x4x5x3"},
    {{15}, "1x8x1x1 1x8x4x5", "", "1x8x4x5x1"},
    {{15}, "1x8x4x4 1x9x4x5", "32: 2", "1x9x4x5x1"},
    {{15}, "1x8x4x5 =1x8x1x1", "", "1x8x4x5x1"},
    {{15}, "1x8x4x4 1x8x4x5", "", "!4"},
    {{15}, "1x8x4x4 1x8x5x4", "32: 5", "!4"},
    {{15}, "1x8x4x4 2x8x4x4", "", "!4"},
    {{15}, "1x8x4x4 1x8x4x4x2", "", "!4"},
    {{50}, "2x8x1x9 1x4x16x1", "", "2x8x16x9"},

    // Softmax.
    {{6}, "2x3x5x7", "", "2x3x5x7", "36: 35 2"},
    {{6}, "2x3x5x7", "32: 0", "2x3x5x7", "36: 105 1"},
    {{6}, "2x3x5x7", "32: 3", "2x3x5x7", "36: 1 30"},
    {{6}, "2x3x5x7", "32: 4", "2x3x5x7", "36: 1 210"},
    {{6}, "2x3x5x7", "32: 5", "!2"},
    {{6}, "2x3x5x7x4", "", "2x3x5x7x4", "36: 140 2"},
    {{6}, "2x3x5x7x4", "32: 2", "2x3x5x7x4", "36: 7 24"},
    {{6}, "2x3x5x7x4", "32: 3", "2x3x5x7x4", "36: 1 120"},
    {{6}, "2x3x5x7x4", "32: 4", "2x3x5x7x4", "36: 35 6"},
    {{6}, "2x3x5x7x4", "32: 0", "!101"},

    // Convolutions.
    {{2}, "2x3x20x30", "52: 8 3 5 2 3 2 1 1 2 3 6", "2x8x10x12"},
    {{2}, "1x3x6x7", "36: 1 56: 3 3 2 2", "1x1x3x4", "80: 0 1 1 1"},
    {{2}, "1x3x6x6", "36: 1 64: 2 2 80: 1 1 1 1", "1x1x3x3", "80: 0 0 0 0"},
    {{2}, "1x3x6x7", "36: 2 56: 3 3 80: 1 1 1 1", "1x1x4x5", "80: 0 0 0 0"},
    {{2}, "1x3x2x2", "36: 3 56: 5 5 4 0", "1x1x1x1"},
    {{2}, "1x3x2x2", "56: 5 5", "!2"},
    {{21}, "2x3x10x12", "52: 8 3 2 2 3 1 2 1 0 2 4 139: 0x08040201", "2x8x23x42"},
    {{21}, "1x3x10x11", "36: 1 56: 3 3 2 2", "1x1x20x21", "80: 0 1 1 1"},
    {{21}, "1x3x48x64", "36: 2 56: 2 2 2 2 80: 1 1 1 1", "1x1x96x128", "80: 0 0 0 0"},
    {{21}, "1x3x2x2", "80: 1 1 1 1", "!2"},
    {{57}, "2x3x20x30x9", "52: 8 2 3 5 1 2 3 3 2 1 1 2 0 3 6 1", "2x8x10x12x7"},
    {{57}, "1x3x5x7x8", "", "1x1x5x7x1"},
    {{57}, "1x3x6x7x4", "36: 1 56: 4 3 3 1 2 2 1", "1x1x3x4x4", "92: 0 1 1 1 1 2"},
    {{57}, "1x3x6x7x4", "36: 2 56: 3 3 3 1 1 1 1 92: 1 1 1 1 1 1", "1x1x4x5x2", "92: 0 0 0 0 0 0"},
    {{57}, "1x3x6x7x2", "56: 4 1 1 1 1 1 1", "!2"},
    {{2, 21, 57}, "1x3x6x7", "36: 4", "!2"},

    // Pooling.
    {{3}, "2x3x7x8", "48: 3 3 2 2", "2x3x3x4"},
    {{3}, "1x3x7x5", "48: 3 2 2 2 1 1 1 1", "1x3x4x3"},                       // no window starts in the end pad
    {{3}, "1x3x7x5", "32: 3 48: 3 2 2 2 1 1 1 1 88: 1", "1x3x4x4"},           // here one does
    {{3}, "1x3x7x9", "32: 2 48: 2 2 2 3", "1x3x3x3"},
    {{3}, "1x3x7x9", "32: 1 3 48: 2 2 2 3 1 0 0 2", "1x3x4x4"},
    {{3}, "1x3x7x8", "32: 1 1 48: 3 3 2 2", "1x3x4x4", "64: 1 0 1 1"},
    {{3}, "1x3x7x8", "32: 9 2 48: 2 2 2 2 1 1 1 1", "1x3x3x4", "64: 0 0 0 0"},
    {{3}, "1x3x13x17", "80: 1", "1x3x1x1 1x3x1x1", "48: 13 17"},
    {{3}, "1x3x2x2", "48: 4 4", "!2"},
    {{65}, "2x3x7x8x6", "48: 3 3 3 2 2 2", "2x3x3x4x3"},
    {{65}, "1x3x7x5x5", "48: 2 3 2 2 2 2 1 1 1 1 1 1", "1x3x4x3x3"},
    {{65}, "1x3x4x4x4", "48: 1 1 1 2 2 2 92: 1", "1x3x2x2x2"},                // one pad counts for all axes
    {{65}, "1x3x7x5x5", "32: 4 48: 2 3 2 2 2 2 1 1 1 1 1 1 104: 1", "1x3x4x4x4"},
    {{65}, "1x3x10x20x30", "32: 2 48: 2 3 4 1 2 3 1 2 4 8 16 32", "1x3x9x13x62"},
    {{65}, "1x3x8x7x5", "32: 1 1 48: 3 3 4 2 2 2", "1x3x4x4x3", "72: 1 0 1 1 2 1"},
    {{65}, "1x8x16x16x4", "32: 1 2 48: 2 2 2 2 2 2 1 1 1 1 1 1", "1x8x8x8x2", "72: 0 0 0 0 0 0"},
    {{65}, "1x3x13x17x4", "96: 1", "1x3x1x1x1 1x3x1x1x1", "48: 4 13 17"},
    {{65}, "1x3x4x4x2", "48: 4 1 1 1 1 1", "!2"},
    {{3, 65}, "1x3x7x8", "32: 1 5", "!2"},
    {{45}, "2x3x5x7 2x3x5x7", "32: 2 3 1 4", "2x3x9x17"},
    {{45}, "2x3x5x7 2x3x5x7", "32: 2 3 1 4 11 12", "2x3x11x12"},
    {{45}, "2x3x5x7 2x3x5x7", "32: 2 3 1 4 11 0", "2x3x9x17"},
    {{45}, "2x3x5x7 2x3x5x7", "", "!2"},

    // Resizing and sampling.
    {{23}, "1x2x16x16", "40: 32 48 61: 0", "1x2x32x48x1"},
    {{23}, "1x2x16x16", "40: 32 48 61: 3", "1x2x32x48x3"},
    {{23}, "1x2x10x10x4", "49: 0.5 3.0 2.0", "1x2x20x3x2"},
    {{23}, "1x2x10x10x4", "49: 0.5 3.0", "1x2x20x3x1"},
    {{23}, "1x2x10x10 3x4x5x6", "61: 0", "3x4x5x6x0"},
    {{33}, "1x2x10x10", "32: 1 0 19 30", "1x2x19x30"},
    {{33}, "1x2x10x10", "32: 1 48: 0.5 3.0", "1x2x20x3"},
    {{33}, "1x2x10x10", "48: 0.5 3.0 2.0 0.25", "1x2x5x40"},
    {{33}, "1x2x10x10", "48: 0.5 3.0 2.0 0.0", "!2"},
    {{23, 33}, "1x2x10x10", "44: 64", "!2"},
    {{23, 33}, "1x2x10x10", "", "!2"},
    {{19}, "2x3x5x7", "36: 3", "2x3x15x21"},
    {{19}, "2x3x5x7", "36: 0x40000000", "!2"},
    {{56}, "2x3x5x7x4", "32: 2 3 4", "2x3x20x21x8"},
    {{107}, "2x3x5x7 2x8x9x2", "", "2x3x8x9"},
    {{107}, "2x3x5x7x4 =2x8x9x3x6", "", "2x3x6x9x8"},
    {{107}, "2x3x5x7 2x8x9x4", "", "!2"},
    {{107}, "2x3x5x7", "", "!2"},
    {{54}, "1x96x4x4 1x1x9x9 1x20x5x7", "32: 1 2 52: 84", "2x4x5x7"},
    {{54}, "1x96x4x4 1x1x9x9 1x3x5x7", "32: 0 2 52: 10", "2x3x5x7"},
    {{54}, "1x96x4x4 1x1x9x9 1x3x5x7", "", "!2"},
    {{113}, "2x3x5x7 1x1x9x9", "40: 12", "2x12x5x7"},

    // Other orders of the axes.
    {{7}, "2x3x5x7", "", "2x5x7x3", "48: 105 35 7 1 105 21 3 1 210"},
    {{7}, "2x3x5x7", "32: 3 0 1 2", "7x2x3x5", "48: 105 35 7 1 30 15 5 1 210"},
    {{7}, "2x3x5x7", "44: 4", "!2"},
    {{7}, "2x3x5x7", "32: -1", "!2"},
    {{7}, "2x3x5x7", "84: 5", "!2"},
    {{27}, "2x3x5x7", "40: 0 2 3 1", "2x5x7x3"},
    {{27}, "2x3x5x7x4", "40: 0 2 1 4 3", "2x4x7x5x3"},
    {{27}, "2x3x5x7x4", "40: 1 2 3 4 0", "3x4x7x2x5"},
    {{27}, "2x3x5x7", "", "!2"},
    {{27}, "2x3x5x7", "40: 1 2 3 4 1", "!2"},
    {{27}, "2x3x5x7", "40: 0 2 4 1", "!2"},
    {{27}, "2x3x5x7x4", "40: 0 2 1 5 3", "!2"},

    // Reshape: targets, squeeze, unsqueeze.
    {{10}, "2x16x4x4", "32: 0 -1 1 1", "2x256x1x1"},
    {{10}, "2x16x4x4", "32: 0 4 -1 0 0 2", "2x8x8x4"},
    {{10}, "2x16x4x4", "32: 0 4 2 0 18 -1", "2x4x2x4x8"},
    {{10}, "2x16x4x4", "32: 0 4 -1 0 19 2", "2x4x8x4x2"},
    {{10}, "2x16x4x4x3", "32: 0 4 -1 0 18 0", "2x4x16x4"},
    {{10}, "2x16x4x4", "32: 0 -2 1 1", "!2"},
    {{10}, "2x16x4x4", "32: 0 -1 300 1", "!2"},
    {{10}, "2x1x5x7x4", "32: -1 -2 -3 -4 0 1", "2x4x5x7x1"},
    {{10}, "2x3x1x7x4", "32: -1 -2 -3 -4 0 3", "2x3x4x7x1"},
    {{10}, "2x3x5x7x4", "32: -1 -2 -3 -4 0 2", "!2"},
    {{10}, "2x1x5x7", "32: -1 -2 -3 -4 0 1", "2x5x7x1x1"},
    {{10}, "2x3x5x7", "32: -1 -2 -3 -4 0 2", "2x3x5x7x1"},
    {{10}, "2x3x5x7", "32: -1 -2 -3 -4 0 3", "!2"},
    {{10}, "2x3x5x7", "32: -1 -2 -3 -4 0 5", "!2"},
    {{10}, "2x3x5x7", "32: -4 -3 -2 -1 0 1", "2x1x5x7x3"},
    {{10}, "2x3x5x7", "32: -4 -3 -2 -1 0 4", "2x3x7x1x5"},
    {{10}, "2x3x5x1", "32: -4 -3 -2 -1 0 1", "2x1x3x5x1"},
    {{10}, "2x3x5x1", "32: -4 -3 -2 -1 0 4", "2x3x5x1x1"},
    {{10}, "2x3x5x7x4", "32: -4 -3 -2 -1 0 1", "!2"},
    {{10}, "2x3x5x7", "32: -4 -3 -2 -1 0 -1", "!2"},
    {{8}, "2x3x5x7", "", "2x105x1x1"},
    {{8}, "1x65536x65536x1", "", "!2"},

    // Cutting.
    {{17}, "2x10x5x7", "32: 1 124: 3", "2x3x5x7 2x3x5x7 2x3x5x7", "76: 3 3 3 116: 2 35"},
    {{17}, "2x3x10x7", "32: 2 2 7 124: 3", "2x3x2x7 2x3x5x7 2x3x3x7", "76: 2 5 3 116: 6 7"},
    {{17}, "2x3x5x7x4", "32: 2 1 124: 2", "2x3x5x7x1 2x3x5x7x3", "76: 1 3 116: 6 35"},
    {{17}, "2x3x5x8x4", "32: 4 124: 2", "2x3x5x4x4", "76: 4 4 116: 120 1"},
    {{17}, "2x3x5x7", "32: 4 124: 1", "!101"},
    {{17}, "2x3x5x7x4", "32: 5 124: 1", "!101"},
    {{17}, "2x3x5x7", "32: -1 124: 1", "!101"},
    {{17}, "2x3x5x7", "32: 1", "!2"},
    {{17}, "2x22x5x7", "32: 1 124: 11", "!2"},
    {{17}, "2x3x5x7", "32: 1 3 124: 2", "!2 !2"},
    {{61}, "2x3x10x20", "32: 3 2 60: 1 -5 80: -2 99 100: 3 2", "2x3x3x3x1"},
    {{61}, "2x3x10x20x6", "48: 2 60: 1 80: -1 100: 2", "2x3x10x20x2"},
    {{61}, "2x3x10x20", "48: 2 60: 1 80: -1 100: 2", "2x3x10x20x1"},          // the fifth entry is for volumes
    {{61}, "2x3x10x20x0", "32: 3 84: 5", "2x3x10x20x1"},
    {{61}, "2x3x10x20", "32: 5", "!2"},
    {{61}, "2x3x10x20", "32: 3 64: -5", "!2"},
    {{61}, "2x3x10x20", "32: 3 84: 20 104: 0", "!2"},
    {{69}, "2x3x10x20", "40: 6 99", "2x3x6x20"},
    {{69}, "2x1x10x20@39 2x2x5x10@42", "40: 99 8", "2x3x10x8"},
    {{69}, "2x1x10x20@39 2x1x5x10@41 2x1x5x10@40", "40: 6 8", "2x3x6x8"},
    {{69}, "2x1x10x20@39 2x1x5x10@40 2x1x5x10@41", "40: 6 8", "2x3x6x8"},
    {{69}, "2x1x10x20@39 2x1x5x10@40 2x1x5x10@40", "40: 6 8", "!2"},
    {{69}, "2x1x10x20@39 2x1x5x10@40", "40: 6 8", "!2"},
    {{111}, "2x3x10x20 1x1x1x7", "32: 3", "2x3x10x7x1"},
    {{111}, "2x3x10x20 1x1x1x7", "32: 3 4", "2x7x3x10x1"},
    {{111}, "2x3x10x20 1x1x1x7", "32: 5", "!2"},
    {{111}, "2x3x10x20x2 1x1x1x7", "", "!2"},
    {{111}, "2x3x10x20 1x1x1x7x2", "", "!2"},

    // Joining and growing.
    {{9}, "2x16x5x7 2x8x5x7 2x1x5x7", "", "2x25x5x7x1"},
    {{9}, "2x3x5x7x4 2x3x5x7x2", "32: 2", "2x3x5x7x6"},
    {{9}, "2x3x5x7x4 =2x3x8x7x4", "32: 2", "2x3x13x7x4"},
    {{9}, "1x16x5x7 1x8x5x7 =1x4x5x7", "84: 1", "1x28x5x7x1"},
    {{9}, "1x16x5x7 1x8x5x7", "84: 1", "!2"},
    {{40}, "2x16x5x7 2x8x5x7 2x1x5x7", "", "2x25x5x7"},
    {{40}, "2x3x5x7x4 2x3x6x7x2", "32: 2", "2x3x11x7"},
    {{40}, "2x3x5x7x4 2x3x5x7x2", "32: 4", "2x3x5x7x6"},
    {{9, 40}, "2x3x5x7 2x3x5x7", "32: 5", "!2"},
    {{9, 40}, "2x3x5x7 2x3x5x7", "32: -1", "!2"},
    {{58}, "2x3x5x7x4", "36: 6 1", "2x9x5x7x4"},
    {{58}, "2x3x5x7", "", "!101"},
    {{26}, "2x3x5x7x4", "36: 1 2 4 8 16 32 64 128 72: 256 512", "5x195x17x55x772"},
    {{68}, "2x3x5x7x4", "40: 1 2 4 8 16 32 64 128", "5x15x53x199"},
    {{26, 68}, "2x3x5x7", "56: -7", "!2"},
    {{48}, "2x3x5x7x4", "52: 1 2 3 4", "2x6x15x28"},
    {{48}, "2x3x5x7x4", "52: 1 2 3 4 5", "2x6x15x28x20"},
    {{48}, "2x3x5x7", "32: 4 6 8 9", "4x6x8x9x1"},
    {{48}, "2x3x5x7", "32: 4 6 8 9 72: 3", "4x6x8x9x3"},
    {{48}, "2x3x5x7", "52: 1 0 3 4", "!2"},

    // Blocks.
    {{28}, "2x18x5x7", "36: 3 1", "2x2x15x21"},
    {{28}, "2x10x5x7", "36: 2", "!2"},
    {{28}, "2x8x5x7", "36: 2 2", "!2"},
    {{29}, "2x3x8x6", "36: 2", "2x12x4x3"},
    {{29}, "2x3x8x5", "36: 2", "!2"},
    {{29}, "2x3x8x6", "36: 2 1", "!2"},
    {{28, 29}, "2x4x8x6", "36: 0", "!2"},
    {{87}, "2x3x6x4", "32: 2", "8x3x3x2"},
    {{86}, "8x3x3x2", "32: 2", "2x3x6x4"},
    {{86, 87}, "2x3x5x6", "32: 2", "!2"},
    {{86, 87}, "4x3x6x4", "32: 0", "!2"},

    // Reductions.
    {{36}, "2x3x5x7", "40: 1", "2x1x5x7x1"},
    {{36}, "2x3x5x7", "44: 1 1", "2x3x1x1x1"},
    {{36}, "2x3x5x7", "44: 1", "2x3x1x7x1"},
    {{36}, "2x3x5x7", "48: 1", "2x3x5x1x1"},
    {{36}, "2x3x5x7x4", "40: 1", "2x1x5x7x4"},
    {{36}, "2x3x5x7x4", "48: 1 1", "2x3x1x1x4"},
    {{36}, "2x3x5x7x4", "48: 1", "2x3x1x7x4"},
    {{36}, "2x3x5x7x4", "52: 1", "2x3x5x1x4"},
    {{36}, "2x3x5x7", "36: 1 1", "!2"},
    {{36}, "2x3x5x7", "40: 1 0 1", "!2"},
    {{36}, "2x3x5x7", "40: 2", "!2"},
    {{36}, "2x3x5x7", "48: 1 1", "!2"},
    {{36}, "2x3x5x7x4", "44: 1 1", "!2"},
    {{104, 108}, "2x3x5x7x4", "32: 1", "2x1x5x7x4"},
    {{104, 108}, "2x3x5x7x4", "32: 3", "2x3x5x1x4"},
    {{104, 108}, "2x3x5x7x4", "32: 7", "2x3x1x3x1"},
    {{104, 108}, "2x3x5x7", "32: 2", "!2"},
    {{36, 104, 108}, "2x3x5x7", "", "!2"},
    {{112}, "2x3x5x7x4", "32: 2 3", "2x3x3x7x4 2x3x3x7x4"},
    {{112}, "2x3x5x7", "32: 5 3", "!2 !2"},
    {{112}, "2x3x5x7", "32: 2 0", "!2 !2"},

    // Matrices.
    {{5}, "2x3x10x64", "40: 16 52: 4 5 6 68: 64", "2x3x10x16"},
    {{5}, "2x3x10x64", "40: 16 52: 4 5 6", "2x4x5x6"},
    {{102}, "2x3x32x64 2x3x64x16", "", "2x3x32x16"},
    {{102}, "2x3x4x4", "", "2x3x4x4"},
    {{102}, "2x8x16x1 1x16x5x1", "", "2x1x8x5"},
    {{102}, "2x8x16x1 1x16x1x1", "", "2x1x8x1"},
    {{102}, "2x8x16x1 1x16x1x5", "", "2x8x16x5"},
    {{102}, "2x8x16x1 1x15x5x1", "", "!2"},
    {{102}, "2x3x32x64 2x3x63x16", "", "!2"},
    {{102}, "2x3x7x32", "36: 1 10", "2x3x10x32"},
    {{102}, "2x1x7x32", "36: 2 10", "2x1x7x10"},
    {{102}, "2x4x1x1", "36: 2 10", "2x1x1x10"},
    {{102}, "2x4x2x1", "36: 2 10", "!2"},
    {{102}, "2x3x4x4", "36: 3 10", "!2"},
    {{82}, "2x1x5x7", "36: 12", "2x1x5x12"},

    // Detection.
    {{20}, "2x8x10x5 2x3x300x300", "444: 6", "1x2x1200x1"},
    {{20}, "2x8x10x5 2x3x300x300", "", "!2"},
    {{51}, "1x40x1x1 1x30x1x1 1x2x40x1", "68: 20", "1x1x20x7"},
    {{51}, "1x40x1x1 1x30x1x1 1x2x40x1", "", "!2"},

    // Camera images in one tensor.
    {{38, 117}, "2x1x30x40", "", "2x3x20x40"},
    {{38, 117}, "2x2x30x40", "", "2x3x30x40"},
    {{71, 76, 78}, "2x1x30x40", "", "2x3x30x40"},
    {{80, 120, 124}, "2x1x30x41", "", "2x3x30x20"},
    {{97, 122}, "2x2x30x41", "", "2x1x30x20"},
    {{95, 96}, "2x3x30x40", "", "2x1x30x40"},
    {{42, 75, 77, 79}, "2x3x30x40", "", "2x2x30x40"},
    {{81}, "2x3x30x40", "", "2x1x30x80"},
    {{118}, "2x1x30x40", "40: 12 99", "2x3x12x40"},
    {{73, 83, 89, 91, 93, 125}, "2x2x30x40", "56: 16 12", "2x3x12x16"},
    {{119, 121}, "2x2x30x40", "52: 16 12", "2x3x12x16"},
    {{74}, "2x4x30x40", "52: 16 12", "2x4x12x16"},
    {{84}, "2x4x30x40", "60: 12 16", "2x4x12x16"},
    {{88, 90, 92, 94, 101, 126}, "2x2x30x40", "76: 12 16", "2x3x12x16"},
    {{98, 99, 100, 123}, "2x2x30x40", "76: 12 16", "2x1x12x16"},
    {{85}, "2x4x30x40", "76: 12 16", "2x4x12x16"},
    {{73, 74, 84, 85, 88, 99, 118}, "2x2x30x40", "", "!2"},

    // Op types that nothing runs.
    {{30}, "2x3x5x7", "32: 4 6 8 9", "4x6x8x9"},
    {{32}, "2x3x5x7", "52: 4 6 8 9", "4x6x8x9"},
    {{133}, "2x3x5x7", "68: 6 8 9", "2x6x8x9"},
    {{103}, "1x256x50x50 20x5x1x1", "32: 7 9", "20x256x7x9"},
    {{114}, "2x3x5x7x4", "32: 1", "2x1x5x7x4 2x1x5x7x4"},
    {{114}, "2x3x5x7", "", "!2 !2"},
    {{129}, "2x3x20x30", "32: 3 5 2 3 2 1 1 2 3 6", "2x45x120x1"},
    {{129}, "2x3x20x30", "32: 3 5 2 3 2 1 1 2 3 6 1", "2x45x10x12"},
    {{129}, "2x3x2x2", "32: 5 5", "!2"},
    {{131}, "2x3x5x7", "64: 9", "2x3x7x9x5"},
    {{131}, "2x3x5x7", "40: 1 0 4 6 0 8 9", "4x6x9x7x8"},
    {{131}, "2x3x5x7x4", "64: 9", "!2"},
};

bool is_refusal(const Row& row) { return row.outputs[0] == '!'; }
size_t output_count(const Row& row) { return words_of(row.outputs).size(); }

template <class Check> void each_row(Check&& check) {
    for (const Row& row : rows)
        for (const uint32_t op_type : row.op_types) {
            SCOPED_TRACE(testing::Message() << "op type " << op_type << ": " << row.tensors << ", " << row.fields);
            check(row, op_type);
        }
}

void expect_row(LoneLayer& layer, const Row& row, const std::vector<uint8_t>& record) {
    const int status = layer.shape();
    if (is_refusal(row)) {
        EXPECT_EQ(status, std::stoi(row.outputs + 1));
        return;
    }
    EXPECT_EQ(status, tarn_ok);
    EXPECT_EQ(layer.outputs(), row.outputs);
    EXPECT_EQ(layer.stored(), record);
}

// Planes of one sample keep their meaning.
void grow(TarnTensor& tensor) {
    for (const int k : {dim_h, dim_w}) tensor.dims[k] *= tensor.dims[k] > 1 ? 3 : 1;
}
void shrink(TarnTensor& tensor) {
    for (const int k : {dim_h, dim_w}) tensor.dims[k] /= tensor.dims[k] > 1 ? 3 : 1;
}
}

TEST(Shapes, EveryRowHoldsWhateverTheLayerHasSeenBefore) {
    std::set<uint32_t> seen;
    each_row([&](const Row& row, uint32_t op_type) {
        seen.insert(op_type);
        LoneLayer layer(op_type, row.tensors, output_count(row), row.fields);
        std::vector<uint8_t> record = layer.stored();
        write_fields(record, row.written);
        expect_row(layer, row, record);
        expect_row(layer, row, record);

        LoneLayer fresh(op_type, row.tensors, output_count(row), row.fields);
        layer.each_input(grow);
        fresh.each_input(grow);
        const int status = fresh.shape();
        EXPECT_EQ(layer.shape(), status);
        EXPECT_TRUE(status || layer.outputs() == fresh.outputs()) << layer.outputs() << " for " << fresh.outputs();

        layer.each_input(shrink);
        expect_row(layer, row, record);
    });
    EXPECT_EQ(seen.size(), op_types - 1) << "an op type has no row that it accepts";
}

TEST(Shapes, OnlyTheRightCountsOfTensorsAreTaken) {
    constexpr size_t many = 5;
    struct Counts {
        std::vector<uint32_t> op_types;
        size_t least_inputs, most_inputs, least_outputs, most_outputs;
    };
    const Counts unusual[] = {
        {{0, 1, 12, 64}, 0, many, 0, many},
        {{66, 67}, 1, many, 1, many},
        {{2}, 1, 3, 1, 1},
        {{21, 23, 102}, 1, 2, 1, 1},
        {{40, 58, 128}, 1, many, 1, 1},
        {{9, 15}, 2, many, 1, 1},             // without a constant, like op type 107
        {{20, 59, 103, 107, 110, 111, 113}, 2, 2, 1, 1},
        {{50}, 2, 3, 1, 1},
        {{51, 105}, 3, 3, 1, 1},
        {{3, 44, 61, 65, 130}, 1, 1, 1, many},
        {{17}, 1, 1, 1, 3},                   // as many as its row has pieces
        {{45}, 2, 2, 1, many},
        {{54}, 3, 3, 1, many},
        {{112, 114}, 1, 1, 2, 2},
    };
    std::set<uint32_t> seen;
    each_row([&](const Row& row, uint32_t op_type) {
        if (!seen.insert(op_type).second) return;
        Counts counts = {{}, 1, 1, 1, 1};
        for (const Counts& each : unusual)
            if (std::count(each.op_types.begin(), each.op_types.end(), op_type)) counts = each;
        // A single input of a matrix product stands for both.
        const std::vector<std::string> given = words_of(op_type == 102 || op_type == 1 ? "1x1x4x4" : row.tensors);
        std::string tensors;
        for (size_t inputs = 0; inputs <= many; tensors += given[std::min(inputs++, given.size() - 1)] + ' ')
            for (size_t outputs = 0; outputs <= many; ++outputs) {
                const bool right = inputs >= counts.least_inputs && inputs <= counts.most_inputs &&
                                   outputs >= counts.least_outputs && outputs <= counts.most_outputs;
                EXPECT_EQ(LoneLayer(op_type, tensors, outputs, row.fields).shape(), right ? tarn_ok : tarn_bad_argument)
                    << inputs << " inputs, " << outputs << " outputs";
            }
    });
}

TEST(Shapes, CameraOperatorsTakeOnlyTheirOwnPlanes) {
    const std::set<uint32_t> semi_planar = {38, 89, 90, 117, 118, 119}, u_first = {76, 78, 83, 91, 92, 101},
                             v_first = {71, 73, 88};
    const std::pair<const char*, std::set<uint32_t>> plane_sets[] = {
        {"2x1x30x40@39 2x1x15x40@42", semi_planar},
        {"2x1x30x40@39 2x1x15x40@43", semi_planar},
        {"2x1x30x40@39 2x1x15x20@40 2x1x15x20@41", u_first},
        {"2x1x30x40@39 2x1x15x20@41 2x1x15x20@40", v_first},
        {"2x1x30x40@39 2x1x15x40@41", {}},
        {"2x1x30x40 2x1x15x40@42", {}},
        {"2x1x30x40 2x1x15x20@40 2x1x15x20@41", {}},
        {"2x1x30x40 2x1x15x20@41 2x1x15x20@40", {}},
    };
    each_row([&](const Row& row, uint32_t op_type) {
        // The rows of camera images: what an operator makes of one tensor, it makes of the planes too.
        if (is_refusal(row) || !std::string(row.tensors).ends_with("x30x40")) return;
        for (const auto& [planes, takers] : plane_sets) {
            LoneLayer layer(op_type, planes, 1, row.fields);
            ASSERT_EQ(layer.shape(), takers.contains(op_type) ? tarn_ok : tarn_bad_argument) << planes;
            const bool keeps_size = !*row.fields;             // a luma plane of its own holds no chroma
            EXPECT_TRUE(!takers.contains(op_type) || layer.outputs() == (keeps_size ? "2x3x30x40" : row.outputs))
                << planes << " gives " << layer.outputs();
        }
    });
}

// The sanitizers are the other judge.
TEST(Shapes, NoFieldOfAModelLeadsToAnExtentBelowOne) {
    const int32_t extremes[] = {INT32_MIN, -5, -1, 0, 1, 2, 5, 11, 0x10000, INT32_MAX};
    std::mt19937 random(1);
    each_row([&](const Row& row, uint32_t op_type) {
        if (is_refusal(row) || op_type == 0 || op_type == 12 || op_type == 64) return;     // these write no output
        for (int round = 0; round < 20; ++round) {
            LoneLayer layer(op_type, row.tensors, output_count(row), row.fields);
            const size_t words = std::min<size_t>((layer.record().size() - sizeof(TarnLayer)) / 4, 24);
            for (int i = 0; i <= round % 6; ++i) {
                const int32_t value = extremes[random() % std::size(extremes)];
                std::memcpy(&layer.record()[sizeof(TarnLayer) + 4 * (random() % words)], &value, sizeof value);
            }
            if (round % 4 == 3) layer.each_input([&](TarnTensor& t) { t.dims[random() % dimensions] = INT32_MAX; });
            if (layer.shape() != tarn_ok) continue;
            for (int k = 0; k < 4; ++k) EXPECT_GE(int32_t{layer.first_output().dims[k]}, 1) << layer.outputs();
        }
    });
}

TEST(Shapes, ANearestResizeStepsByItsShapes) {
    struct Steps {
        const char* fields;
        float down, across;
    };
    const Steps cases[] = {
        {"32: 0 0 20 4", 0.5f, 2.5f},
        {"32: 1 0 19 4", 0.5f, 3},
        {"32: 1 0 19 1", 0.5f, 10},           // a single column has no corners to join
        {"32: 2 0 20 4 7.0 7.0", 0.5f, 2.5f},
    };
    for (const Steps& expected : cases) {
        LoneLayer layer(33, "1x2x10x10", 1, expected.fields);
        ASSERT_EQ(layer.shape(), tarn_ok);
        const ops::NearestSteps steps = ops::nearest_steps(layer.net, layer.offset);
        EXPECT_EQ(std::pair(steps.down, steps.across), std::pair(expected.down, expected.across)) << expected.fields;
    }
}

TEST(Shapes, AStridedSliceCountsFromTheEndOfTheInputAsItIsNow) {
    // Cuts D and W of a volume. The begin and step of H belong to no entry.
    LoneLayer layer(61, "2x3x10x20x6", 1, "32: 2 4 60: 1 7 -5 80: -1 0 99 100: 2 7 3");
    const auto cuts = [&] {
        std::vector<std::array<int64_t, 3>> all;
        const ops::SliceAxes axes = ops::slice_axes(layer.net, layer.offset).value();
        for (const ops::SliceAxis& axis : axes) all.push_back({axis.begin, axis.step, axis.count});
        return all;
    };
    using Cuts = decltype(cuts());
    EXPECT_EQ(cuts(), (Cuts{{0, 1, 2}, {0, 1, 3}, {0, 1, 10}, {15, 3, 2}, {1, 2, 2}}));
    ASSERT_EQ(layer.shape(), tarn_ok);
    layer.each_input(grow);
    EXPECT_EQ(cuts(), (Cuts{{0, 1, 2}, {0, 1, 3}, {0, 1, 30}, {55, 3, 2}, {1, 2, 2}}));
}
