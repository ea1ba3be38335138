/*
 * Brightens faces through a soft weight that is made small and then enlarged. make_face_mask bins
 * the RAW frame to a small colour image, paints the face rectangles and has a guided filter fit
 * them to the colours. enlarge_mask brings the mask to one value per Bayer cell, a box mean
 * smooths it, and brighten_faces moves `fused` by it. Each step needs the one before, and mask,
 * weight and `fused` are changed in place.
 */
#include "burst/tone/face_correction.h"

#include "burst/bin_raw.h"
#include "burst/byte_channels.h"
#include "burst/guided_filter.h"
#include "burst/plane_buffer.h"
#include "burst/tone/exposure_fusion.h"
#include "common/box_mean.h"
#include "common/fixed_point.h"

namespace {
constexpr int mask_factor = 8;                 // px of the frame to one of the mask
constexpr int cells_per_pixel = mask_factor / 2;
constexpr double edge_variance = 16;
constexpr int weight_radius = 4;               // cells

// BT.601, Q14. Chroma has a pair V, U for each 2 x 2 pixels.
void to_nv21(View<const cv::Vec3b> rgb, Out8 luma, Out8 chroma) {
    // The three luma weights add up to 16384, so white stays at 255.
    constexpr int of_red = 4899, of_green = 9617, of_blue = 1868, red_to_v = 11682, blue_to_u = 9241;
    // Strong colours need the clamp: pure red has a level of 76, and 179 * 11682 / 16384 puts V at
    // about 255.6.
    const auto mean = [](int sum) { return uint8_t(std::clamp(128 + (sum >> 2), 0, 255)); };
    // Each step writes two rows and two columns, so both sizes must be even.
    for (int y = 0; y < rgb.rows; y += 2)
        for (int x = 0; x < rgb.cols; x += 2) {
            int v = 0, u = 0;
            for (int i = 0; i < 4; ++i) {
                const int row = y + i / 2, col = x + i % 2;
                const int red = rgb(row, col)[0], green = rgb(row, col)[1], blue = rgb(row, col)[2];
                const int level = round_shift<14>(of_red * red + of_green * green + of_blue * blue);
                luma(row, col) = uint8_t(level);
                v += mul_q<14>(red - level, red_to_v);
                u += mul_q<14>(blue - level, blue_to_u);
            }
            chroma(y / 2, x) = mean(v);
            chroma(y / 2, x + 1) = mean(u);
        }
}

// Sets what lies strictly inside the faces. Returns the width of the widest, in pixels of the mask.
int paint_faces(const QHDRP_FaceList& faces, cv::Size frame, Out8 mask) {
    fill(mask, 0);
    int widest = 0;
    for (int i = 0; i < faces.faceCount; ++i) {
        __tag_rect face = faces.faceRects[i];
        narrow(face, {0, 0, frame.width, frame.height});
        if (face.right <= face.left || face.bottom <= face.top) continue;
        // A face from 80 to 240 gives 10 and 30: a width of 20, with columns 11 to 29 set.
        const int left = face.left / mask_factor, right = face.right / mask_factor;
        widest = std::max(widest, right - left);
        for (int y = face.top / mask_factor + 1; y < std::min(face.bottom / mask_factor, mask.rows); ++y)
            for (int x = left + 1; x < std::min(right, mask.cols); ++x) mask(y, x) = 255;
    }
    return widest;
}

void make_face_mask(MemMgrHandle memory, const MergedFrame& frame, const QHDRP_FaceList& faces, Out8 mask) {
    const PlaneBuffer<cv::Vec3b> rgb(memory, mask.size());
    const PlaneBuffer<uint8_t> luma(memory, mask.size()), chroma(memory, {mask.cols, mask.rows / 2});
    bin_raw_to_colour(frame.samples, frame.format, frame.params, rgb);
    to_nv21(rgb, luma, chroma);
    const KVIMOFFSCREEN guide = {layout_nv21, mask.cols, mask.rows, {luma.data, chroma.data}, {}};
    // Must come before the filter, which reads the mask. The radius is the width of the widest
    // face, or 0 when none lies in the frame.
    const int radius = paint_faces(faces, frame.samples.size(), mask);
    QHDRP_GuidedFilterColor(memory, guide, gray_image(mask), radius, nullptr, gray_image(mask), edge_variance);
}

// Straight lines between the middles of the mask's pixels, cut off. Around them, the nearest pixel.
void enlarge_mask(In8 mask, Out8 weight) {
    constexpr int n = cells_per_pixel;
    // Mask pixel i covers cells 4i to 4i + 3, and its middle is taken at 4i + 2. Inside this
    // rectangle row + 1 and col + 1 exist, so the sums below need no clamp.
    const cv::Rect between(n / 2, n / 2, n * (mask.cols - 1), n * (mask.rows - 1));
    parallel_rows(weight.rows, [&](int y) {
        for (int x = 0; x < weight.cols; ++x) {
            if (!between.contains({x, y})) {
                weight(y, x) = mask(std::min(y / n, mask.rows - 1), std::min(x / n, mask.cols - 1));
                continue;
            }
            const int row = (y - between.y) / n, down = (y - between.y) % n;
            const int col = (x - between.x) / n, across = (x - between.x) % n;
            const auto column = [&](int at) { return (n - down) * mask(row, at) + down * mask(row + 1, at); };
            // Both directions weigh up to n, hence n * n. With 0 on the left and 255 on the right,
            // across = 3 gives 3 * 1020 / 16 = 191.
            weight(y, x) = uint8_t(((n - across) * column(col) + across * column(col + 1)) / (n * n));
        }
    });
}
}

void brighten_faces(MemMgrHandle memory, const MergedFrame& frame, const QHDRP_FaceList& faces, In8 bright,
                    OutS16 fused) {
    const PlaneBuffer<uint8_t> mask(memory, working_size(frame.samples.size(), mask_factor));
    const PlaneBuffer<uint8_t> weight(memory, fused.size());
    make_face_mask(memory, frame, faces, mask);
    enlarge_mask(mask, weight);
    QHDRP_BoxMeanU8(memory, weight, weight_radius);
    // A weight of 128 gives the bright exposure, and 255 goes as far again beyond it.
    parallel_rows(fused.rows, [&](int y) {
        // A weight of 255 widens to 4088. With a bright level of 100, which is 1608 at 12 bits, it
        // takes a fused 1000 to 2214.
        for (int x = 0; x < fused.cols; ++x)
            fused(y, x) = blend_q11(at_12_bits(bright(y, x)), fused(y, x), at_12_bits(weight(y, x)));
    });
}
