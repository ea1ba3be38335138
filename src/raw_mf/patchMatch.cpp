#include "raw_mf/patchMatch.h"

#include "common/cells.h"
#include "common/tile_matcher.h"

struct MF_Impl::Matcher::Rules {
    template <int tile>
    static uint32_t distance(const int16_t* a, ptrdiff_t a_pitch, const int16_t* b, ptrdiff_t b_pitch) {
        if constexpr (tile == 64) return absolute_difference<tile>(a, a_pitch, b, b_pitch);
        else return squared_difference<tile>(a, a_pitch, b, b_pitch);
    }
    static int cells_given(int tile) { return tile / cell_step; }   // all that begin in it
    static constexpr bool rows_adjoin = false;
};

MF_Impl::Matcher::Matcher(MF_Impl& owner)
    : owner_(owner), tiles_(std::make_unique<TileMatcher<Rules>>(owner.linearGray[0], owner.tileSize)) {
    const cv::Size cells = tiles_->cells();
    const cv::Mat all(owner.frameCount * cells.height, cells.width, CV_32SC2);
    owner.fields.clear();
    for (int i = 0; i < owner.frameCount; ++i)
        owner.fields.push_back(all.rowRange(i * cells.height, (i + 1) * cells.height));

    const View<cv::Point> places = owner.fields[0];
    for (int r = 0; r < places.rows; ++r)
        for (int c = 0; c < places.cols; ++c) places(r, c) = cell_place(r, c);
}

MF_Impl::Matcher::~Matcher() = default;

// The direction turns from level to level. So an odd number of levels, which begins with −1, ends as it began, and an
// even number, which begins with 1, hands the other direction on.
void MF_Impl::Matcher::calc() const {
    parallel_rows(owner_.frameCount - 1, [&](int before) {
        match_frame(before + 1, before % 2 ? -1 : tiles_->first_direction());
    });
}

void MF_Impl::Matcher::operator()(const cv::Range& frames) const {
    for (int i = std::max(frames.start, 1); i < frames.end; ++i) match_frame(i, tiles_->first_direction());
}

void MF_Impl::Matcher::match_frame(int frame, int direction) const {
    const View<cv::Point> shifts = owner_.fields[size_t(frame)];
    tiles_->match(owner_.linearGray[size_t(frame)], shifts, direction);

    // A tile's last cells reach beyond it, so its shift may have carried them over the image's edge.
    const cv::Size last = owner_.halfSize - cv::Size(cell_side, cell_side);
    for (int r = 0; r < shifts.rows; ++r)
        for (int c = 0; c < shifts.cols; ++c) {
            const cv::Point place = cell_place(r, c), there = place + shifts(r, c);
            shifts(r, c) = cv::Point(std::clamp(there.x, 0, last.width), std::clamp(there.y, 0, last.height)) - place;
        }
}
