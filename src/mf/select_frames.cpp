/*
 * Ranks raw frames of one exposure by the gradients in a shrunken gray copy, moves the best early
 * one to index 0, and overwrites frames that lag behind with the samples of a better one. Each
 * frame becomes a gray image first; these are then measured in parallel into one Look per frame,
 * and everything after that works from the Looks alone. Frames and Looks share their index, so
 * whatever reorders one has to reorder the other.
 */
#include "mf/select_frames.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "common/dump.h"
#include "common/log.h"
#include "common/parallel.h"
#include "mf/thumbnails.h"

namespace {
struct Look {
    uint32_t sharpness = 0;
    float face_luminance = 0;
    float face_deviation = 0;   // from the burst's mean, as a part of it
    bool odd_face = false;
};

// Where sharpness is measured on the gray image, which is half as large as the frame.
cv::Rect measured_part(cv::Size gray, const faceInfo& faces) {
    // Face rectangles are in pixels of the frame, hence the halving. Starts are at least 1, and
    // the exclusive ends at most one less than the size, because look_at also reads the pixel to
    // the right and the one below. Without faces the middle counts: 400 to 1600 of a width of
    // 2000.
    int left, top, right, bottom;
    if (faces.count) {
        const __tag_rect& face = faces.rects[0];
        left = std::max(face.left / 2, 1);
        top = std::max(face.top / 2, 1);
        right = std::min(face.right / 2, gray.width - 1);
        bottom = std::min(face.bottom / 2, gray.height - 1);
    } else {
        left = std::max(int(0.2f * float(gray.width)), 1);
        top = std::max(int(0.2f * float(gray.height)), 1);
        right = std::min(int(0.8f * float(gray.width)), gray.width - 1);
        bottom = std::min(int(0.8f * float(gray.height)), gray.height - 1);
    }
    // A face beyond the border would give a negative size; it becomes an empty part, whose
    // sharpness is 0.
    return {left, top, std::max(right - left, 0), std::max(bottom - top, 0)};
}

// The sharpness is a sum, not a mean, so it compares only between frames measured over a part of
// the same size.
Look look_at(In8 gray, cv::Rect part) {
    uint32_t count[512] = {};   // of each gradient, 0 … 510
    uint64_t light = 0;
    for (int y = part.y; y < part.y + part.height; ++y)
        for (int x = part.x; x < part.x + part.width; ++x) {
            const int level = gray(y, x);
            ++count[std::abs(gray(y, x + 1) - level) + std::abs(gray(y + 1, x) - level)];
            light += uint64_t(level);
        }
    Look look;
    // The steepest 5 % count twice.
    uint32_t steepest = uint32_t(0.05f * float(part.area()));
    // Walks down from the steepest bin until the 5 % are used up. With 1000 pixels, 50 count
    // twice: 30 of gradient 510 add 510 * 60, then 40 of gradient 400 add 400 * 60, as only 20 are
    // left to double.
    for (uint32_t gradient = 511; gradient > 0; --gradient) {
        const uint32_t twice = std::min(steepest, count[gradient]);
        look.sharpness += gradient * (count[gradient] + twice);
        steepest -= twice;
    }
    if (!part.empty()) look.face_luminance = float(light) / float(part.area());
    return look;
}
}

int select_frames(std::span<_tag_RAWImage> frames, int range, int keep, const faceInfo& faces) {
    const int count = int(frames.size());
    std::vector<cv::Mat> grays(frames.size());
    for (int i = 0; i < count; ++i) {   // each on all cores: there are fewer frames than those
        cv::Mat& gray = grays[size_t(i)];
        RAWImage_G_downsample(frames[size_t(i)], gray, 2);
        save_mat_dump(gray, "%s/select_frame_gray_%d.jpg", dump_prefix, i);
    }
    std::vector<Look> looks(frames.size());
    parallel_rows(count, [&](int i) {
        const cv::Mat& gray = grays[size_t(i)];
        looks[size_t(i)] = look_at(gray, measured_part(gray.size(), faces));
    });
    if (faces.count) {
        float mean = 0;
        for (const Look& look : looks) mean += look.face_luminance;
        mean /= float(count);
        for (Look& look : looks) {
            // Luminances of 100, 100 and 130 have a mean of 110 and deviate by 0.09, 0.09 and
            // 0.18, so only the third is odd.
            look.face_deviation = std::abs(look.face_luminance - mean) / mean;
            look.odd_face = look.face_deviation > 0.1f;
        }
    }

    // The sharpest frame from `first` on, or frame 0.
    const auto sharpest = [&](int first, int end) {
        // Stays 0, with `most` at 0, if each candidate has an odd face or no gradients. A tie
        // keeps the earlier frame.
        size_t best = 0;
        uint32_t most = 0;
        for (size_t i = size_t(first); i < size_t(end); ++i)
            if (!looks[i].odd_face && looks[i].sharpness > most) {
                best = i;
                most = looks[i].sharpness;
            }
        return std::pair(best, most);
    };
    // From here on index `reference` holds what used to be frame 0, which may itself serve as the
    // source below.
    const size_t reference = sharpest(0, range).first;
    std::swap(frames[0], frames[reference]);
    std::swap(looks[0], looks[reference]);

    const auto [source, most] = sharpest(1, count);
    int replaced = 0;
    log_at(2, "input[] counts frames of one exposure after sorting; 0 is the reference");
    for (size_t i = 1; i < frames.size(); ++i) {
        Look& look = looks[i];
        // Signed and absolute, since a frame with an odd face took no part in the search and can
        // be sharper than `most`. Against a best of 50000, a sharpness of 44000 gives 0.12 and
        // counts as blurred.
        const float blur = float(std::abs(int64_t{most} - look.sharpness)) / float(most);
        log_at(2, "input[%d/%d] blurvalue:%f", int(i), count, double(blur));
        log_at(2, "input[%d/%d] facelum:%f facelumException:%d", int(i), count, double(look.face_deviation),
               look.odd_face);
        // The limit is spent in index order, not on the worst frames first: of 6 frames with
        // `keep` at 4, the first two that fail are replaced.
        if ((blur > 0.1f || look.odd_face) && replaced < count - keep) {
            log_at(3, "input[%d/%d] frame has been checked blured,blurvalue:%f > blurthreshold:%f, "
                      "replaced by input[%d]", int(i), count, double(blur), 0.1, int(source));
            if (look.odd_face) log_at(3, "input[%d/%d] frame has been checked facelumException", int(i), count);
            copy_samples(frames[source], frames[i]);
            ++replaced;
        }
    }
    return int(reference);
}
