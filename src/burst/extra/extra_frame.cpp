/*
 * Adds what a brighter frame has over the base onto the base, plane by plane. Both are first
 * shrunk by 8. There the extra frame's tones are matched to the base's to find ghosts, and the
 * differences are taken, bridged across the ghosts, smoothed and cleared in highlights. Each plane
 * of them then grows to the base's own size, is filtered along the base's edges and added.
 * Differences are signed bytes throughout, while the filter takes unsigned ones, so signs are
 * split off before it runs.
 */
#include "burst/extra/extra_frame.h"

#include "burst/byte_channels.h"
#include "burst/extra/ghost_mask.h"
#include "burst/frames.h"
#include "burst/guided_filter.h"
#include "burst/plane_buffer.h"
#include "burst/planes.h"
#include "burst/working_image.h"
#include "common/match_histogram.h"

namespace {
constexpr int working_shift = 3, working_factor = 1 << working_shift;
constexpr int tone_segments = 10;
// A radius of 4 on the small images spans 32 pixels of the frame, and 8 in an NV21 chroma plane
// spans 16.
constexpr int working_radius = 4, luma_radius = 90, chroma_radius = 8;   // each in pixels of its own plane
constexpr double epsilon = 1e-6;

constexpr int fade_from = 129, fade_to = 224;   // luma of the extra frame: above, it is too near to clipping
constexpr int bright_enough = 193;              // luma of the reference: from here on it takes nothing

using Differences = View<int8_t>;

// Y, U and V, all of one size.
template <class T> struct ThreePlanes : std::array<PlaneBuffer<T>, 3> {
    ThreePlanes(MemMgrHandle memory, cv::Size size)
        : std::array<PlaneBuffer<T>, 3>{{{memory, size}, {memory, size}, {memory, size}}} {}
};

struct WorkingImage : ThreePlanes<uint8_t> {
    WorkingImage(MemMgrHandle memory, const KVIMOFFSCREEN& frame)
        : ThreePlanes(memory, working_size(frame_size(frame), working_factor)) {
        QHDRP_ConvertDownscale(frame, {luma(), (*this)[1], (*this)[2]}, nullptr, working_factor, nullptr);
    }
    Out8 luma() const { return front(); }
    YuvPlanes with_luma(In8 other) const { return {other, (*this)[1], (*this)[2]}; }
};

// Luma only ever rises.
void subtract(const WorkingImage& extra, const WorkingImage& reference, size_t plane, Differences out) {
    for (int y = 0; y < out.rows; ++y)
        for (int x = 0; x < out.cols; ++x) {
            const int luma = extra.luma()(y, x);
            const int least = plane == 0 ? 0 : INT8_MIN;
            // Luma that is darker in the extra frame counts as 0, and a rise of 200 is held at
            // 127, the most a signed byte takes.
            int difference = std::clamp(extra[plane](y, x) - reference[plane](y, x), least, INT8_MAX);
            // Chroma is dropped above 224 without a fade. Luma fades before that: a difference of
            // 100 where the extra frame's luma is 160 becomes 100 * 64 >> 7 = 50, and at 224
            // nothing is left.
            if (luma > fade_to) difference = 0;
            else if (plane == 0 && luma >= fade_from) difference = (difference * (fade_to - luma)) >> 7;
            out(y, x) = int8_t(difference);
        }
}

// Each row of a ghost becomes a straight line between the pixels on either side of its box. At the image's edge
// there is no such pixel: the other side stands for it, and a ghost from edge to edge gets nothing.
void bridge_ghosts(const _tag_RegionLabels& ghosts, In8 mask, Differences differences) {
    for (const _tag_RegionInfo& ghost : ghosts.regions) {
        // With xmin 3 and xmax 5 the line runs between columns 2 and 6: values of 10 and 30 there
        // give 15, 20 and 25. The two ends are at least 2 apart, so the division never meets 0.
        const int from = ghost.xmin - 1, to = ghost.xmax + 1;
        const bool has_left = from >= 0, has_right = to < mask.cols;
        for (int y = ghost.ymin; y <= ghost.ymax; ++y) {
            const int left = has_left ? differences(y, from) : has_right ? differences(y, to) : 0;
            const int right = has_right ? differences(y, to) : left;
            for (int x = ghost.xmin; x <= ghost.xmax; ++x)
                if (mask(y, x)) differences(y, x) = int8_t(left + (x - from) * (right - left) / (to - from));
        }
    }
}

// The filter reads no sign: it gets the positive differences alone, and what it leaves below 0 is cut.
void smooth_positive(MemMgrHandle memory, const KVIMOFFSCREEN& guide, int radius, Differences differences) {
    // The image shares the bytes of the differences, so the result lands in their place, and a −1
    // going in would read as 255.
    const KVIMOFFSCREEN image = gray_image(differences);
    QHDRP_GuidedFilter(memory, guide, image, radius, nullptr, image, epsilon);
    parallel_rows(differences.rows, [&](int y) {
        for (int8_t& difference : differences.row(y)) difference = std::max<int8_t>(difference, 0);
    });
}

// Filters the two signs apart and joins them again: −20 goes in as 20 in one half and 0 in the
// other. Both halves come back within 0 … 127, so their difference fits a signed byte.
void smooth_signed(MemMgrHandle memory, const KVIMOFFSCREEN& guide, int radius, Differences differences) {
    const PlaneBuffer<int8_t> negative(memory, differences.size());
    parallel_rows(differences.rows, [&](int y) {
        for (int x = 0; x < differences.cols; ++x) {
            // Has to come before the next line, which erases negative values. −128 has no positive
            // twin in a signed byte and becomes 127.
            negative(y, x) = int8_t(std::clamp(-differences(y, x), 0, INT8_MAX));
            differences(y, x) = std::max<int8_t>(differences(y, x), 0);
        }
    });
    smooth_positive(memory, guide, radius, differences);
    smooth_positive(memory, guide, radius, negative);
    parallel_rows(differences.rows, [&](int y) {
        for (int x = 0; x < differences.cols; ++x) differences(y, x) = int8_t(differences(y, x) - negative(y, x));
    });
}

// Runs after the smoothing, which can carry differences into bright pixels from those around them.
void spare_highlights(In8 luma, Differences differences) {
    for (int y = 0; y < luma.rows; ++y)
        for (int x = 0; x < luma.cols; ++x)
            if (luma(y, x) >= bright_enough) differences(y, x) = 0;
}

// What the extra frame adds to each plane of the base's working image.
ThreePlanes<int8_t> small_differences(MemMgrHandle memory, const KVIMOFFSCREEN& base, const KVIMOFFSCREEN& frame) {
    const WorkingImage reference(memory, base), extra(memory, frame);
    const cv::Size size = reference.luma().size();
    const PlaneBuffer<uint8_t> ghostCompareImage(memory, size), ghostMaskImage(memory, size), luma_guide(memory, size);
    const auto to_reference = histogram_match_lut(getHist(extra.luma()), getHist(reference.luma()), tone_segments);

    copy_rows(extra.luma(), ghostCompareImage);   // more light alone is no ghost
    QHDRP_ApplyLut(ghostCompareImage, to_reference);
    QHDRP_GhostMask(reference.with_luma(reference.luma()), extra.with_luma(ghostCompareImage), ghostMaskImage);
    const _tag_RegionLabels ghosts = QHDRP_LabelRegions(ghostMaskImage);

    // The table is applied to a copy, since the loop below still subtracts the reference's own
    // luma and looks for highlights in it.
    copy_rows(reference.luma(), luma_guide);
    QHDRP_ApplyLut(luma_guide, to_reference);
    const YuvPlanes guides = reference.with_luma(luma_guide);
    ThreePlanes<int8_t> fusionDiffImage(memory, size);
    for (size_t plane = 0; plane < guides.size(); ++plane) {
        const Differences differences = fusionDiffImage[plane];
        subtract(extra, reference, plane, differences);
        // Comes before the smoothing, or the filter would spread what a ghost shows into the
        // pixels around it.
        bridge_ghosts(ghosts, ghostMaskImage, differences);
        (plane == 0 ? smooth_positive : smooth_signed)(memory, gray_image(guides[plane]), working_radius, differences);
        spare_highlights(reference.luma(), differences);
    }
    return fusionDiffImage;
}

// One channel of the differences at the base's own size, with edges that follow the base's.
PlaneBuffer<int8_t> enlarged(MemMgrHandle memory, Differences small, const KVIMOFFSCREEN& base, int channel) {
    const ByteChannel own = channel_of(base, channel);
    PlaneBuffer<int8_t> differences(memory, {own.cols, own.rows});
    const KVIMOFFSCREEN from = gray_image(small);
    KVIMOFFSCREEN to = gray_image(differences);
    // The shift is 3 for luma and 2 for NV21 chroma, whose planes are half as wide: they grow by 4
    // where luma grows by 8.
    QHDRP_UpscaleGrayImage( &from, &to, nullptr, working_shift - own.across);
    if (channel == 0) {
        smooth_positive(memory, base, luma_radius, differences);
        return differences;
    }
    // NV21 interleaves its chroma, and gray_image describes only samples that lie next to each
    // other, so the channel is gathered into a plane of its own.
    const PlaneBuffer<uint8_t> guide(memory, differences.size());
    parallel_rows(own.rows, [&](int y) {
        for (int x = 0; x < own.cols; ++x) guide(y, x) = own(y, x);
    });
    smooth_signed(memory, gray_image(guide), chroma_radius, differences);
    return differences;
}

// Each sample is read and written at the same place, so the output may be the base. Sums are
// clipped: 250 + 20 gives 255.
void add(const ByteChannel& base, Differences differences, const ByteChannel& out) {
    parallel_rows(out.rows, [&](int y) {
        for (int x = 0; x < out.cols; ++x) out(y, x) = uint8_t(std::clamp(base(y, x) + differences(y, x), 0, 255));
    });
}
}

void QHDRP_ExtraFrameFusion(MemMgrHandle memory, const KVIMOFFSCREEN& base, const KVIMOFFSCREEN& extra,
                            const KVIMOFFSCREEN& output) {
    const ThreePlanes<int8_t> small = small_differences(memory, base, extra);
    // All three channels are finished before the first write, so running out of memory leaves the
    // output as it was.
    const PlaneBuffer<int8_t> full[] = {enlarged(memory, small[0], base, 0), enlarged(memory, small[1], base, 1),
                                        enlarged(memory, small[2], base, 2)};
    for (int channel = 0; channel < 3; ++channel)
        add(channel_of(base, channel), full[channel], channel_of(output, channel));
}
