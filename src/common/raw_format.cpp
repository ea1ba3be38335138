/*
 * Translates between a format number and a depth with a pattern through one table, which
 * combine_format and parse_raw_format read in opposite directions.
 */
#include "common/raw_format.h"

#include "common/bayer.h"
#include "common/log.h"

namespace {
struct Block {
    uint32_t first;   // RGGB; the other patterns follow
    int depth;
};
constexpr Block blocks[] = {{3337, 10}, {3345, 12}, {3361, 16}, {3393, 14}};
}

void parse_raw_format(uint32_t format, int32_t* depth, int32_t* pattern) {
    // The subtraction is unsigned, so a code below a block wraps to a huge number and fails the
    // test too: 3347 gives 10 against 3337, then 2 against 3345, hence 12 bits and pattern 2.
    for (const Block& block : blocks)
        if (format - block.first < 4) {
            *depth = block.depth;
            *pattern = int32_t(format - block.first);
        }
}

uint32_t combine_format(int pattern, int depth) {
    const int bayer = pattern;
    INVARIANT(depth == 10 || depth == 12 || depth == 14);
    INVARIANT(bayer == QBP_RGGB || bayer == QBP_GBRG || bayer == QBP_GRBG || bayer == QBP_BGGR);
    for (const Block& block : blocks)
        if (block.depth == depth) return block.first + uint32_t(bayer);
    return 0;
}

void convertRaw2Kvim(const cv::Mat& src, KVIMOFFSCREEN* kvim, int pattern, int depth) {
    log_at(2, "src.type() = %d", src.type());
    INVARIANT(kvim != __null);
    INVARIANT(src.type() == ((2) | ((1 - 1) << 3)) || src.type() == ((3) | ((1 - 1) << 3)));   // CV_16UC1 or CV_16SC1
    kvim->u32PixelArrayFormat = combine_format(pattern, depth);
    kvim->i32Width = src.cols;
    kvim->i32Height = src.rows;
    // The record borrows these samples, so their memory must outlive its use.
    kvim->pu8Plane[0] = src.data;
    kvim->i32Pitch[0] = int32_t(src.step[0]);
}
