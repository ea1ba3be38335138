/*
 * Brightens a Bayer frame in place with a smooth map of gains. A half-size luminance image yields
 * one overall gain; its plain and its gained exposure, both display-encoded, are blended as
 * pyramids into a target, and the ratio of the decoded target to the luminance is each place's
 * gain. Memory is reused on the way: the luminance becomes the gains, and the finest level's block
 * becomes the full-size map, so the pipeline's steps can't trade places.
 */
#include "brivex/tone.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "brivex/core.h"
#include "brivex/scale.h"
#include "brivex/work.h"
#include "common/gamma_curve.h"
#include "common/view.h"

namespace {
constexpr int white = 4095, one = 4096;   // luminance has 12 bits, gains and weights are Q12

using Table = std::array<int16_t, white + 1>;
template <class Curve> Table table_of(Curve&& curve) {
    Table table;
    for (int i = 0; i <= white; ++i) table[size_t(i)] = int16_t(curve(i * (1.0 / white)) * white + 0.5);
    return table;
}
const Table encoded = table_of(gamma_encoded);
// Undoes a gamma with a linear foot. Both pieces give about 0.018 at the threshold, so the table
// has no jump there.
const Table decoded = table_of([](double y) {
    return y < 0.08124794403514046 ? 0.22154406753006375 * y
                                   : std::pow((y + 0.099) * 0.9099181073703367, 2.2222222222222223);
});

// Calls each(y, x) for every sample, rows on all tasks.
template <class Each> void each_sample(cv::Size size, Each&& each) {
    each_in_turn(0, size.height, [&](int y) {
        for (int x = 0; x < size.width; ++x) each(y, x);
    });
}

// One sample for each Bayer cell.
cv::Mat luminance(InS16 image, cv::Size size) {
    cv::Mat luma = qm::matrix(size.height, size.width, CV_16SC1);
    const OutS16 out = luma;
    each_sample(size, [&](int y, int x) {
        const int sum = image(2 * y, 2 * x) + image(2 * y, 2 * x + 1) + image(2 * y + 1, 2 * x) +
                        image(2 * y + 1, 2 * x + 1);
        // Samples can lie below 0 or above white, and the result indexes tables of 4096 entries,
        // hence the clamp. A cell mean of 8000 becomes 1999, cut off.
        out(y, x) = int16_t(std::clamp(int((sum >> 2) * (double(white) / working_white)), 0, white));
    });
    return luma;
}

// The plain exposure, the gained one, and how much the plain one counts: where the gained one nears white.
struct Level {
    cv::Mat plain, gained, weight;
};

Level exposures(InS16 luma, int dgain, const cv::Mat& block) {
    std::array<int16_t, white + 1> gained, weight;
    for (int l = 0; l <= white; ++l) {
        gained[size_t(l)] = encoded[size_t(std::min((dgain * l) >> 12, white))];
        const double shown = double(encoded[size_t(l)]) / white;
        // Where the gained exposure is above 0.9, the plain one counts alone. Elsewhere its share
        // is small: none below 0.1, then rising slowly, so that 0.5 gives 0.048, or 197 in Q12.
        const double share = double(gained[size_t(l)]) / white > 0.9 ? 1 : shown < 0.1 ? 0 : (shown - 0.1) * 0.12;
        weight[size_t(l)] = int16_t(std::lrint(share * one));
    }
    // The finest level consists of views into the block's first three quarters. If the block is
    // the caller's scratch memory, they own nothing.
    const auto part = [&](int i) { return block.rowRange(i * luma.rows, (i + 1) * luma.rows); };
    const Level level = {part(0), part(1), part(2)};
    const OutS16 plain_out = level.plain, gained_out = level.gained, weight_out = level.weight;
    each_sample(luma.size(), [&](int y, int x) {
        const size_t l = size_t(luma(y, x));
        plain_out(y, x) = encoded[l];
        gained_out(y, x) = gained[l];
        weight_out(y, x) = weight[l];
    });
    return level;
}

// Detail by detail, from the coarsest level to the finest.
cv::Mat blend(std::vector<Level>& levels) {
    cv::Mat blended, coarser;
    for (size_t i = levels.size(); i-- > 0;) {
        Level& level = levels[i];
        const cv::Size size = level.plain.size();
        if (i + 1 == levels.size()) {
            blended = cv::Mat::zeros(size, CV_16SC1);
        } else {
            // pyrUp can't write into its source, hence the swap. The size is passed because levels
            // can be odd: 21 columns shrink to 11, which would double to 22.
            cv::pyrUp(blended, coarser, size);
            cv::swap(blended, coarser);
        }
        cv::Mat detail[2];
        for (const int gained : {0, 1}) {
            const auto exposure = gained ? &Level::gained : &Level::plain;
            if (i + 1 == levels.size()) {
                detail[gained] = level.*exposure;
            } else {
                cv::pyrUp(levels[i + 1].*exposure, detail[gained], size);
                cv::subtract(level.*exposure, detail[gained], detail[gained]);
            }
        }
        const InS16 plain = detail[0], gained = detail[1], weight = level.weight;
        const OutS16 out = blended;
        each_sample(size, [&](int y, int x) {
            const int w = weight(y, x);
            // With w at 1024, a plain 400 and a gained 800 add 700.
            out(y, x) = int16_t(out(y, x) + ((plain(y, x) * w + (one - w) * gained(y, x)) >> 12));
        });
    }
    return blended;
}

// Stretches the contrast between the darkest and the brightest values, with more of it in the middle.
void compress(cv::Mat& image, int curve) {
    const OutS16 samples = image;
    std::vector<int> count(65536);
    for (int y = 0; y < samples.rows; ++y)
        for (const int16_t v : samples.row(y)) ++count[size_t(v + 32768)];
    const auto used = [](int n) { return n > 0; };
    const int lowest = int(std::ranges::find_if(count, used) - count.begin()) - 32768;
    // base() points one past the last used entry, hence the − 1.
    const int highest = int(std::find_if(count.rbegin(), count.rend(), used).base() - count.begin()) - 1 - 32768;
    const int lo = std::min(lowest, 0), hi = std::max(highest, 0);
    if (hi <= lo) {
        image.setTo(0);
        return;
    }

    const int total = samples.rows * samples.cols;
    const auto above = [&](int most) {   // the first value up to which there are more samples than that
        int sum = 0;
        for (int v = lo; v < hi; ++v)
            if ((sum += count[size_t(v + 32768)]) > most) return v;
        return hi;
    };
    // Black is the level where 2% of the samples are passed, or 16 below that for 5% if this is
    // higher, but at most 64. With the brightest at 4031 or more, the divisor below is at least
    // 3968, so a flat image isn't stretched to full range.
    const int black = std::min(std::max(above(total / 50), above(total / 20) - 16), 64);
    const int brightest = std::max(above(total - total / 1000), 4031);

    const double strength = curve * 0.005, step = 1.0 / (brightest - black + 1);
    std::vector<int16_t> stretched(size_t(hi - lo) + 1);
    for (int v = lo; v <= hi; ++v) {
        // A curve of 40 gives a strength of 0.2: t = 0.25 drops to 0.2 and 0.75 rises to 0.8,
        // while 0, 0.5 and 1 stay.
        const double t = step * v - step * black;
        const double y = t >= 0.5 ? t + strength * (0.25 - std::abs(t - 0.75))
                                  : t - strength * (0.25 - std::abs(t - 0.25));
        stretched[size_t(v - lo)] = int16_t(std::clamp(y, 0.0, 1.0) * white);
    }
    each_sample(samples.size(), [&](int y, int x) { samples(y, x) = stretched[size_t(samples(y, x) - lo)]; });
}
}

void brivex_tone_pipeline(brivex_tone_state& state) {
    if (state.image.rows < 321 || state.image.cols < 321) return;
    state.stageidx = 0;
    state.tick_total = 0;
    state.tick_last = cv::getTickCount();

    const cv::Size whole(state.image.cols & ~15, state.image.rows & ~15), half = whole / 2;
    const OutS16 image = state.image;
    cv::Mat luma = luminance(image, half);
    // The added 1 keeps the mean above 0 in a black frame, since it divides next. A mean of 205
    // gives a gain of about 3.78; the limits are met near 103 and 388.
    const double mean = (1 + cv::sum(luma)[0]) / double(half.area());
    const double gain = std::clamp(0.18946457081379978 / (mean / white), 2.0, 7.5);
    state.dgain = int32_t(gain * one);
    if (state.verbose & 1) qm::printf(0, "%-40sdgain = %f\n", "│ │", gain);
    finish_step(state, true, "autogain");

    // The finest level's images, and afterwards the gains.
    const cv::Mat block = state.scratch ? cv::Mat(4 * half.height, half.width, CV_16SC1, state.scratch)
                                        : qm::matrix(4 * half.height, half.width, CV_16SC1);
    std::vector<Level> levels = {exposures(luma, state.dgain, block)};
    // A short side of 320 gives 10, which has four bits: four levels, the coarsest with 20 samples
    // on that side.
    const int count = int(std::bit_width(unsigned(std::min(whole.width, whole.height) / 32)));
    for (int i = 1; i < count; ++i) {
        Level next;
        for (const auto image_of : {&Level::plain, &Level::gained, &Level::weight})
            cv::pyrDown(levels.back().*image_of, next.*image_of);
        levels.push_back(next);
    }
    finish_step(state, true, "exposure");
    cv::Mat target = blend(levels);
    finish_step(state, true, "fusion");
    compress(target, state.curve);
    finish_step(state, true, "compress");

    // From the frame's own luminance to the target's. Dark places don't get darker than half.
    const OutS16 gains = luma;
    const InS16 wanted = target;
    each_sample(half, [&](int y, int x) {
        // Luminance is read here before its gain overwrites it, and is at least 1 for the
        // division. Luminance 500 and a target that decodes to 1000 give 8192, a gain of 2.
        const int l = std::max<int>(gains(y, x), 1), ratio = decoded[size_t(wanted(y, x))] * one / l;
        // The floor rises from 2048 at luminance 1 to 4096 at 2049, from where nothing is
        // darkened. dgain is at least 8192, so floor and ceiling can't cross.
        gains(y, x) = int16_t(std::clamp(ratio, std::min(l + 2047, one), state.dgain));
    });
    // Takes the whole block, as large as four half-size images, and so overwrites the finest
    // level, which is no longer needed once blending is done. pyrUp writes there because size and
    // type already fit.
    cv::Mat gainmap(whole, CV_16SC1, block.data);
    cv::pyrUp(luma, gainmap, whole);
    const InS16 map = gainmap;
    each_sample(whole, [&](int y, int x) {
        // The largest gain, 30720, times a 16-bit sample still fits into 32 bits; highlights then
        // saturate instead of wrapping.
        image(y, x) = int16_t(std::clamp((map(y, x) * image(y, x)) >> 12, -32768, 32767));
    });
    finish_step(state, true, "scale");
}
