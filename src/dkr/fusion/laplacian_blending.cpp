/*
 * Splits images and weights into pyramids, mixes the detail of each level by the weights of that
 * level, and adds the levels up again from coarse to fine. Laplacianblending drives this: it
 * builds the pyramids, calls fuse_level, mixes the coarsest level directly, then enlarges, adds,
 * corrects tones and limits, level by level. The fused pyramid takes the place of the first
 * weights, so these must be fully reduced before the first sum is stored. EnlargedRows serves both
 * the splitting and the adding, so that what one subtracts the other puts back.
 */
#include "dkr/fusion/laplacian_blending.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "common/dump.h"
#include "common/log.h"
#include "common/parallel.h"
#include "common/tone_tables.h"
#include "common/view.h"
#include "dkr/camera_mode.h"
#include "dkr/fusion/fusion_tone.h"

namespace {
using Pyramid = std::vector<cv::Mat>;   // from the full size down to one pixel

constexpr int protected_level = 5;   // portraits are, from this one on

// Halves the longer side, rounding up as laid_out does, until one pixel is left: 4000 goes through
// 2000, 1000, 500, 250, 125, 63, 32, 16, 8, 4 and 2 to 1, which makes 13 levels.
int levels_of(cv::Size size) {
    int levels = 1;
    for (int side = std::max(size.width, size.height); side > 1; side = (side + 1) / 2) ++levels;
    return levels;
}

// The image, and room for its coarser levels: in the spare images, of one row each, as long as they last.
Pyramid laid_out(const cv::Mat& image, int levels, std::vector<cv::Mat>& spare) {
    // The first level shares the pixels of the image passed in, so writing to it changes that
    // image.
    Pyramid pyramid = {image};
    while (--levels > 0) {
        const cv::Size size((pyramid.back().cols + 1) / 2, (pyramid.back().rows + 1) / 2);
        // Takes the first spare row with enough left and cuts the level off its front. The rest
        // stays in spare for later levels and pyramids, so no two of them overlap.
        const auto room = std::ranges::find_if(spare, [&](const cv::Mat& left) { return left.cols >= size.area(); });
        if (room == spare.end()) {
            pyramid.emplace_back(size, CV_16SC1);
        } else {
            pyramid.push_back(room->colRange(0, size.area()).reshape(1, size.height));
            *room = room->colRange(size.area(), room->cols);
        }
    }
    return pyramid;
}

// The shift rounds down, for negative sums too, and the clamp saturates where a plain cast would
// wrap around.
void store(std::span<const int32_t> sums, int shift, int16_t* out) {
    for (size_t x = 0; x < sums.size(); ++x) out[x] = int16_t(std::clamp(sums[x] >> shift, INT16_MIN, INT16_MAX));
}

// Rows of a level as the next coarser one gives them: those of cv::pyrUp, made one at a time, so that they never leave
// the cache.
class EnlargedRows {
public:
    explicit EnlargedRows(InS16 coarse)
        : coarse_(coarse), sums_(size_t(coarse.cols) + 2), row_(2 * size_t(coarse.cols)) {}

    // Filters down the columns first, then along the row. Even rows weigh three coarse rows by 1,
    // 6, 1 and odd ones two rows by 4, 4, so each sum is 8 times the level; the second pass brings
    // another 8, and the shift by 6 removes both: a flat 100 becomes 800, then 6400, then 100. The
    // pointer refers to a buffer that the next call overwrites, so each thread needs an object of
    // its own.
    const int16_t* operator()(int y) {
        const int cols = coarse_.cols, last = coarse_.rows - 1;
        const int16_t* const row = &coarse_(y / 2, 0);
        // The coarse rows are mirrored at the top edge and repeated at the bottom; std::min covers
        // a level of a single row.
        const int16_t* const above = &coarse_(y > 1 ? y / 2 - 1 : std::min(1, last), 0);
        const int16_t* const below = &coarse_(std::min(y / 2 + 1, last), 0);
        int32_t* const sum = sums_.data() + 1;
        if (y % 2) for (int x = 0; x < cols; ++x) sum[x] = 4 * (row[x] + below[x]);
        else for (int x = 0; x < cols; ++x) sum[x] = above[x] + 6 * row[x] + below[x];
        // Likewise mirrored on the left and repeated on the right. The shifted pointer makes index
        // -1 valid.
        sum[-1] = sum[std::min(1, cols - 1)];
        sum[cols] = sum[cols - 1];
        for (int x = 0; x < cols; ++x) {
            row_[size_t(2 * x)] = int16_t((sum[x - 1] + 6 * sum[x] + sum[x + 1] + 32) >> 6);
            row_[size_t(2 * x + 1)] = int16_t((4 * (sum[x] + sum[x + 1]) + 32) >> 6);
        }
        return row_.data();
    }

private:
    InS16 coarse_;
    std::vector<int32_t> sums_;   // of three rows, and of one column more on either side
    std::vector<int16_t> row_;
};

// What each image has beyond the next coarser level, by its weight. The sum goes to the place of the first weights.
void fuse_level(const std::vector<Pyramid>& images, const std::vector<Pyramid>& weights, size_t level, int bits) {
    const cv::Mat& fused = weights[0][level];
    for (int k = 0; k < int(images.size()) && g_loglevel >= 4; ++k) {
        const Pyramid &image = images[size_t(k)], &weight = weights[size_t(k)];
        cv::Mat detail;
        cv::pyrUp(image[level + 1], detail, fused.size());
        cv::subtract(image[level], detail, detail);
        save_mat_dump(image[level], "%s/lp_image_pyramid[%d][%d].jpg", dump_prefix, k, int(level));
        save_mat_dump(detail, "%s/lp_diff_pyramid[%d][%d].jpg", dump_prefix, k, int(level));
        save_mat_dump(weight[level], "%s/lp_weight_pyramid[%d][%d].jpg", dump_prefix, k, int(level));
    }
    const OutS16 out = fused;
    parallel_bands(out.rows, [&](int from, int to) {
        std::vector<int32_t> sum(size_t(out.cols));
        std::vector<EnlargedRows> coarser;
        for (const Pyramid& image : images) coarser.emplace_back(image[level + 1]);
        for (int y = from; y < to; ++y) {
            std::ranges::fill(sum, 0);
            for (size_t k = 0; k < images.size(); ++k) {
                const int16_t *const image = images[k][level].ptr<int16_t>(y), *const coarse = coarser[k](y);
                const int16_t* const weight = weights[k][level].ptr<int16_t>(y);
                // Fits 32 bits as long as the weights of a pixel add up to less than 2^bits: at 14
                // bits even a difference of 65535 gives less than 2^30.
                for (size_t x = 0; x < sum.size(); ++x) sum[x] += (image[x] - coarse[x]) * weight[x];
            }
            // All weights of this row have been read by now, so the sums can replace the first
            // ones.
            store(sum, bits, &out(y, 0));
        }
    });
    save_mat_dump(fused, "%s/lp_weight_pyramid_fusion_%d.jpg", dump_prefix, int(level));
}

// From the first level whose tones are corrected.
Pyramid portrait_pyramid(const cv::Mat& portrait, const Pyramid& image) {
    // Levels finer than look_level stay empty, and so do all of them without a portrait or with
    // too short a pyramid. The caller has to test for that.
    Pyramid people(image.size());
    if (portrait.empty() || image.size() <= look_level) return people;
    cv::resize(portrait, people[look_level], image[look_level].size());
    for (size_t level = look_level + 1; level < image.size(); ++level) {
        cv::pyrDown(people[level - 1], people[level]);
        save_mat_dump(people[level], "%s/lp_portrait_level[%d].jpg", dump_prefix, int(level));
    }
    return people;
}

void limit(InS16 in, OutS16 out, int least, int most) {
    parallel_rows(out.rows, [&](int y) {
        const int16_t* const from = &in(y, 0);
        int16_t* const to = &out(y, 0);
        along_row(size_t(out.cols), [=](size_t x) { to[x] = int16_t(std::clamp<int>(from[x], least, most)); });
    });
}

// Where the fused portrait is darker than in the brightest exposure, it moves towards that one.
void protect_portrait(OutS16 fused, In8 portrait, InS16 brightest, In16 weight, int bits) {
    int64_t fused_sum = 0, brightest_sum = 0;
    for (int y = 0; y < fused.rows; ++y)
        for (int x = 0; x < fused.cols; ++x)
            if (portrait(y, x) > 32) {
                fused_sum += fused(y, x);
                brightest_sum += brightest(y, x);
            }
    // One decision for the whole level, from clear portrait pixels only: it goes on unless the
    // fused sum is more than about 5% above the brightest one's. Without such pixels both sums are
    // 0 and nothing changes.
    if (!(0.95 * double(fused_sum) < double(brightest_sum))) return;
    parallel_rows(fused.rows, [&](int y) {
        for (int x = 0; x < fused.cols; ++x) {
            if (portrait(y, x) < 2) continue;
            // At most about a quarter: full weight and full portrait at 14 bits give (255 * 3 +
            // 255) >> 4 = 63 of 256.
            const int w = ((weight(y, x) >> (bits - 8)) * 3 + portrait(y, x)) >> 4;   // Q8
            fused(y, x) = int16_t(((256 - w) * fused(y, x) + w * brightest(y, x)) >> 8);
        }
    });
}
}

void calc_mul_image16s(const std::vector<cv::Mat>& image, const std::vector<cv::Mat>& weightmask, cv::Mat& out,
                       int shift) {
    INVARIANT(image.size() == weightmask.size());
    INVARIANT(image.size() >= 2);
    parallel_bands(out.rows, [&](int from, int to) {
        std::vector<int32_t> sum(size_t(out.cols));
        for (int y = from; y < to; ++y) {
            std::ranges::fill(sum, 0);
            for (size_t k = 0; k < image.size(); ++k) {
                const int16_t *const a = image[k].ptr<int16_t>(y), *const b = weightmask[k].ptr<int16_t>(y);
                for (size_t x = 0; x < sum.size(); ++x) sum[x] += a[x] * b[x];
            }
            // The row is summed completely before it is stored, which is what lets out be one of
            // the inputs.
            store(sum, shift, out.ptr<int16_t>(y));
        }
    });
}

void Laplacianblending(const std::vector<cv::Mat>& pImgArray, const std::vector<cv::Mat>& pWeightmask, cv::Mat& out,
                       const cv::Mat& portrait, int bits, const effect_param& effect, std::vector<cv::Mat> spare,
                       bool clamp, int level_reduction) {
    PerfTimer timer("Laplacianblending -|||||");
    INVARIANT(pImgArray.size() >= 2);
    INVARIANT(pWeightmask.size() >= 2);
    INVARIANT(pImgArray[0].depth() == 3);
    INVARIANT(pWeightmask[0].depth() == 3);
    const int maxlevels = levels_of(pImgArray[0].size()) - level_reduction;
    // Each level that gets fused needs a coarser one to be compared with, hence two at least.
    INVARIANT(maxlevels >= 2);
    const size_t count = pImgArray.size(), top = size_t(maxlevels - 1);

    // Changes the headers of the local list only; the pixels are still the caller's, and their
    // contents may be overwritten.
    for (cv::Mat& image : spare) image = image.reshape(1, 1);
    std::vector<Pyramid> images, weights;
    for (const cv::Mat& image : pImgArray) images.push_back(laid_out(image, maxlevels, spare));
    for (const cv::Mat& weight : pWeightmask) weights.push_back(laid_out(weight, maxlevels, spare));
    // Pyramids are independent of each other, but within one each level is made from the level
    // before. Weights are matched to images by index, so both lists need the same length.
    parallel_rows(int(2 * count), [&](int i) {
        Pyramid& pyramid = size_t(i) < count ? images[size_t(i)] : weights[size_t(i) - count];
        for (size_t level = 1; level <= top; ++level) cv::pyrDown(pyramid[level - 1], pyramid[level]);
    });
    perf_timer_step(&timer, "buildPyramid");

    const Pyramid people = portrait_pyramid(portrait, images[0]);
    perf_timer_step(&timer, "buildPortraitPyramid");
    // From here on weights[0] holds fused detail. The other weights stay intact, and
    // protect_portrait still reads the last of them.
    for (size_t level = 0; level < top; ++level) fuse_level(images, weights, level, bits);
    perf_timer_step(&timer, "Each Layer Diff Fusion");
    std::vector<cv::Mat> coarsest, shares;
    for (const Pyramid& image : images) coarsest.push_back(image[top]);
    for (const Pyramid& weight : weights) shares.push_back(weight[top]);
    // Nothing coarser exists to subtract here, so the images themselves are mixed.
    calc_mul_image16s(coarsest, shares, shares[0], bits);
    perf_timer_step(&timer, "Maxlevel Layer Gray Fusion");

    const std::vector<uint16_t> look =
        adjustParamGetTable({effect.curve_mid, effect.bright_ness, effect.curve_contrast}, bits);
    perf_timer_step(&timer, "adjustParamGetTable");
    const CameraMode& mode = camera_mode(GlobalCameraMode);
    log_at(2, "pTable_face mid_value=%d,pTable_face sigma=%d", mode.face_middle, 28);

    const int most = clamp ? (1 << bits) - 1 : INT16_MAX, least = clamp ? 0 : INT16_MIN;
    // An image that already fits is kept, so the result can go straight into memory the caller
    // provides.
    if (out.size() != pImgArray[0].size() || out.elemSize() != 2) out.create(pImgArray[0].size(), CV_16SC1);
    Pyramid& fused = weights[0];
    // Each pass reads the level that the previous one corrected and limited, so tone changes carry
    // on down to the full size.
    for (size_t level = top; level-- > 0;) {
        cv::Mat& image = fused[level];
        parallel_bands(image.rows, [&](int from, int to) {
            EnlargedRows coarser(fused[level + 1]);
            for (int y = from; y < to; ++y) {
                const int16_t* const coarse = coarser(y);
                int16_t* const row = image.ptr<int16_t>(y);
                for (int x = 0; x < image.cols; ++x)
                    row[x] = int16_t(std::clamp(row[x] + coarse[x], INT16_MIN, INT16_MAX));
            }
        });
        save_mat_dump(image, "%s/lp_fusion_img_level[%d]_1.jpg", dump_prefix, int(level));
        // Comes before the limit, because room_factor counts values that are out of range. Levels
        // of 100 pixels or fewer are left as they are.
        if (level >= look_level && image.total() >= 101) {
            const In8 person = people[level].empty() ? In8() : In8(people[level]);
            axb_adjustFusion_face(image, person, images, int(level), bits, effect, look);
            if (person.data && level >= protected_level && count == 4 && mode.protects_portrait())
                protect_portrait(image, person, images[count - 1][level], weights[count - 1][level], bits);
        }
        save_mat_dump(image, "%s/lp_fusion_img_level[%d]_2.jpg", dump_prefix, int(level));
        // Only the full size goes to out; coarser levels are limited in place, where the next pass
        // reads them.
        limit(image, level ? image : out, least, most);
        save_mat_dump(level ? image : out, "%s/lp_fusion_img_level[%d]_3.jpg", dump_prefix, int(level));
    }
    perf_timer_step(&timer, "axb_adjustFusion_face");
}
