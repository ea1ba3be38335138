// Where each block of the reference lies in the other frames.
#include "brivex/core.h"
#include "brivex/work.h"
#include "common/tile_matcher.h"

namespace {
struct MatchRules {
    template <int tile>
    static uint32_t distance(const int16_t* a, ptrdiff_t a_pitch, const int16_t* b, ptrdiff_t b_pitch) {
        return squared_difference<tile>(a, a_pitch, b, b_pitch);
    }
    // A tile of 16 gives 1, one of 32 gives 3, one of 64 gives 7.
    static int cells_given(int tile) { return tile / 8 - 1; }   // those wholly inside it
    static constexpr bool rows_adjoin = true;
};
using brivex_match_body = TileMatcher<MatchRules>;
}

void brivex_match(qm_brivex_work& work) {
    const brivex_match_body matcher(work.luma[0], work.tilesize);
    const cv::Size cells = matcher.cells();
    // One block of memory holds the grids of all frames. Each entry of matchgrid is a header on
    // its own rows, so a match written through it lands here.
    const cv::Mat grid = qm::matrix(work.count * cells.height, cells.width, CV_32SC2);
    work.matchgrid.clear();
    for (int i = 0; i < work.count; ++i)
        work.matchgrid.push_back(grid.rowRange(i * cells.height, (i + 1) * cells.height));

    // The reference isn't searched: its cells point at their own places, x before y. Cell r = 2, c
    // = 3 holds (24, 16).
    const View<cv::Point> places = work.matchgrid[0];
    for (int r = 0; r < places.rows; ++r)
        for (int c = 0; c < places.cols; ++c) places(r, c) = {8 * c, 8 * r};
    // What each_in_turn returns under the deadline replaces the count.
    work.count = each_in_turn(1, work.count, [&](int i) {
        matcher.match(work.luma[size_t(i)], work.matchgrid[size_t(i)], matcher.first_direction());
    }, work.deadline);
}
