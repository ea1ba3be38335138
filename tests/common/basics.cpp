/*
 * Tests the small helpers that other code builds on: bit depth conversion, curve lookup, parallel
 * rows, buffers, raw formats and dumps. Failures are provoked inside guarded, which turns what is
 * thrown into a status to compare. The buffer test also counts the memory blocks held before and
 * after, and the dump test changes global settings that it has to put back.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "common/bit_depth.h"
#include "common/buffer.h"
#include "common/curve.h"
#include "common/dump.h"
#include "common/log.h"
#include "common/parallel.h"
#include "common/preview_gamma.h"
#include "common/raw_format.h"
#include "common/settings.h"
#include "support/data_folder.h"
#include "support/rows.h"

TEST(BitDepth, ThereAndBackLosesNoMoreThanHalfAStep) {
    cv::Mat1w fourteen(1, 16384 - 16), ten(fourteen.size()), back(fourteen.size());   // the last step is clipped
    for (int i = 0; i < fourteen.cols; ++i) fourteen(i) = uint16_t(i);
    // One step at 10 bits is 16 at 14 bits, so rounding costs at most 8: 7 goes to 0 and 8 goes to
    // 1.
    convert_bits(fourteen, ten, 14, 10);
    convert_bits(ten, back, 10, 14);
    EXPECT_LE(cv::norm(fourteen, back, cv::NORM_INF), 8);
    EXPECT_EQ(ten(7), 0);
    EXPECT_EQ(ten(8), 1);
    cv::Mat1w ends = (cv::Mat1w(1, 2) << 16383, 1023);
    // Source and target are the same memory here. Going up multiplies by 16, so white ends at
    // 16368 and not at 16383.
    convert_bits(ends.colRange(0, 1), ends.colRange(0, 1), 14, 10);
    convert_bits(ends.colRange(1, 2), ends.colRange(1, 2), 10, 14);
    EXPECT_EQ(ends(0), 1023);
    EXPECT_EQ(ends(1), 16368);
}

TEST(Curve, LooksUpBothWays) {
    float curve[2 * curve_points];
    for (int i = 0; i < curve_points; ++i) {
        // Points 0, 1 and 2 lie at x = 0, 0.5 and 1 with y = x * x, and the rest repeat the end.
        // Lookup is linear between points: 0.75 lies halfway from 0.25 to 1 in y, which is 0.625.
        // The repeated points have no width, and the search in either direction must cope with
        // that.
        curve[2 * i] = float(std::min(i, 2)) / 2;
        curve[2 * i + 1] = curve[2 * i] * curve[2 * i];
    }
    const float pairs[][2] = {{0, 0}, {0.25f, 0.125f}, {0.75f, 0.625f}, {1, 1}};
    for (const auto& [x, y] : pairs) {
        EXPECT_FLOAT_EQ(QHDRP_InterpCurve(curve, x), y);
        EXPECT_FLOAT_EQ(QHDRP_InterpCurveInverse(curve, y), x);
    }
    // Input beyond the ends gets the value at the nearer end.
    EXPECT_EQ(QHDRP_InterpCurve(curve, -1), 0);
    EXPECT_EQ(QHDRP_InterpCurveInverse(curve, 3), 1);
    EXPECT_EQ(preview_gamma_lut[128] >> 4, 345);
}

TEST(Parallel, WhatARowThrowsArrivesAtTheCaller) {
    const auto run = [] {
        return guarded([] {
            parallel_rows(1000, [](int y) { require(y != 700, unsupported_format); });
            return 0;
        });
    };
    EXPECT_EQ(run(), unsupported_format);
    const ShuffledRows shuffled;
    EXPECT_EQ(run(), unsupported_format);
}

TEST(Buffer, GivesItsMemoryBackAndReportsWhenThereIsNone) {
    const int held = host::blocks_held();
    EXPECT_EQ(guarded([] {
        // This buffer already holds memory when the second one fails, so the block count at the
        // end shows whether it was given back on the way out.
        const Buffer<int> first(nullptr, 100);
        host::fail_allocation(1);
        const Buffer<int> second(nullptr, 100);
        return 0;
    }), no_memory);
    // This many ints take SIZE_MAX - 3 bytes, which no allocation can provide.
    EXPECT_EQ(guarded([] { return int(Buffer<int>(nullptr, SIZE_MAX / 4).size()); }), no_memory);
    host::fail_allocation(0);
    EXPECT_EQ(host::blocks_held(), held);
}

TEST(RawFormat, NamesDepthAndPattern) {
    for (const int depth : {10, 12, 14})
        for (int pattern = 0; pattern < 4; ++pattern) {
            int32_t found_depth = 0, found_pattern = 0;
            parse_raw_format(combine_format(pattern, depth), &found_depth, &found_pattern);
            EXPECT_EQ(found_depth, depth);
            EXPECT_EQ(found_pattern, pattern);
        }
    // An unknown format leaves the caller's values as they were. Depth 16 can be read from a
    // format, but combine_format stops the program when asked for it.
    int32_t depth = 7, pattern = 7;
    parse_raw_format(3341, &depth, &pattern);
    EXPECT_EQ(depth, 7);
    parse_raw_format(3364, &depth, &pattern);
    EXPECT_EQ(depth, 16);
    EXPECT_EQ(pattern, 3);
    EXPECT_DEATH(combine_format(0, 16), "Assert occurs: depth == 10");
}

TEST(Dump, WritesIntoTheDumpFolderAtLevelFourAlone) {
    const DataFolder folder("/data/dumps");
    GlobalDumpPath = "/data/dumps";
    const cv::Mat1b image(3, 5, uint8_t{9});
    // Level 3 has to come first, because the file written at level 4 would still be there to be
    // found.
    for (const int level : {3, 4}) {
        set_log_level(level);
        save_mat_dump(image, "%s/gray_%d.jpg", dump_prefix, 2);
        // The .jpg ending of the requested name gives way to .raw, and the file holds the bare 3 *
        // 5 samples.
        std::ifstream written(folder.path / "gray_2.raw", std::ios::binary);
        EXPECT_EQ(written.good(), level == 4);
        if (level == 4) {
            EXPECT_EQ(std::string(std::istreambuf_iterator<char>(written), {}), std::string(15, 9));
        }
    }
    EXPECT_EQ(DumpDataAsRaw(1, "/nowhere", "a.raw", image.data, 15), 0);
    set_log_level(0);
    GlobalDumpPath = "F:/Tmp/RAWHDR";
}

TEST(Dump, MarksStayInsideTheImage) {
    cv::Mat1b memory = cv::Mat1b::zeros(6, 8), expected = memory.clone();
    const float x[] = {0.4f, 5.6f}, y[] = {0.6f, 4.5f};
    // The image is 6 wide and 5 high within rows of 8, so marks that spill over land in memory
    // that is checked too. A mark is 3 x 3 around the rounded point: (0.4, 0.6) goes to column 0,
    // row 1, and loses its left column, while (5.6, 4.5) goes to column 6, row 5, and keeps one
    // corner.
    QHDRP_MarkPoints(memory.data, 6, 5, 8, x, y, 2);
    expected(cv::Rect(0, 0, 2, 3)) = 255;
    expected(4, 5) = 255;
    EXPECT_EQ(cv::norm(memory, expected, cv::NORM_INF), 0);
}
