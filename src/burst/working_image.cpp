/*
 * Checks a request for a reduced 8-bit image, narrows the frame and the planes to what will be
 * written, and hands over to the RAW or the YUV binning. The checks here all come before that, so
 * a request they refuse leaves the planes untouched.
 */
#include "burst/working_image.h"

#include "burst/bin_raw.h"
#include "burst/bin_yuv.h"
#include "burst/frames.h"

namespace {
cv::Rect region_of(const KVIMOFFSCREEN& frame, const __tag_rect* roi) {
    if (!roi) return {{0, 0}, frame_size(frame)};
    require(roi->left >= 0 && roi->left <= roi->right && roi->right < frame.i32Width, bad_argument);
    require(roi->top >= 0 && roi->top <= roi->bottom && roi->bottom < frame.i32Height, bad_argument);
    // The ROI includes its last column and row, a cv::Rect doesn't: left 10 and right 19 are 10
    // pixels.
    return {cv::Point(roi->left, roi->top), cv::Point(roi->right + 1, roi->bottom + 1)};
}
}

void QHDRP_ConvertDownscale(const KVIMOFFSCREEN& frame, const WorkingPlanes& planes, const __tag_rect* roi, int factor,
                            const QHDRP_Params* params) {
    require(factor >= 1 && factor <= 8, bad_argument);
    require_frame(frame);
    const bool raw = is_raw_frame(frame);
    require(!raw || factor == 2 || factor == 4 || factor == 8, unsupported_format);
    require(!raw || params, bad_argument);

    const cv::Rect region = region_of(frame, roi);
    const cv::Size size = working_size(region.size(), factor);
    if (size.empty()) return;
    WorkingPlanes written = {};
    for (size_t i = 0; i < planes.size(); ++i) {
        if (!planes[i].data) continue;
        require(planes[i].cols >= size.width && planes[i].rows >= size.height, bad_argument);
        // bin_yuv is passed no size, so the planes have to carry it: 101 pixels at factor 4 give
        // 24.
        written[i] = planes[i].part({{0, 0}, size});
    }

    if (!raw) return bin_yuv(frame, region.tl(), factor, written);
    const In16 pixels = In16(samples(frame)).part({region.tl(), size * factor});
    bin_raw(pixels, RawFormat(frame.u32PixelArrayFormat), *params, factor, written);
}
