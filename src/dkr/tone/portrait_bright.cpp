/*
 * Measures how far the mean gray of the first face falls short of 168 and turns that into a lift
 * in steps of 10: a mean of 120 gives 40, and a face wholly outside the image counts as black.
 */
#include "dkr/tone/portrait_bright.h"

#include <algorithm>

#include "dkr/camera_mode.h"

void estimate_portrait_bright(const RAW_HDR& hdr, int32_t* lPortraitBright, const faceInfo& faces, int mode) {
    if (!camera_mode(mode).measures_portrait || faces.count == 0) return;
    constexpr int scale = RAW_HDR::thumb_scale;
    const __tag_rect& face = faces.rects[0];
    const cv::Mat& gray = hdr.gray_plain[hdr.ref_id];
    const int left = face.left / scale, top = face.top / scale;
    const cv::Rect there =
        cv::Rect(left, top, face.right / scale - left, face.bottom / scale - top) & cv::Rect({}, gray.size());
    const int level = there.empty() ? 0 : int(cv::sum(gray(there))[0]) / there.area();
    *lPortraitBright = 10 * std::clamp((168 - level) / 10, 0, 10);   // 0 from level 159 on, 100 below 69
}
