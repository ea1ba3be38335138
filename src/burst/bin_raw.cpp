/*
 * Averages blocks of RAW samples, less black, into 8-bit planes, colour pixels or tones. Blocks
 * does the sampling for all of them: it sums a block site by site, sorts the sums into R, G and B,
 * and brings them to a scale of 10 bits, or four times that for finer steps. The functions after
 * it apply gains, clamp to a table's range and look up the display curve or a tone. Rows run in
 * parallel, except while the shared histogram is counted.
 */
#include "burst/bin_raw.h"

#include <algorithm>

#include "burst/display_curve.h"
#include "common/bayer.h"
#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
constexpr int white = 1023;
// They add up to 32769, one more than 1 in Q15; the luma made with them is limited to 255 later.
constexpr int luma_q15[] = {9798, 19235, 3736};   // of R, G, B

using Light = std::array<int, 3>;                 // R, G, B

int within_range(int64_t level) { return int(std::clamp<int64_t>(level, 0, white)); }
int shown(int level) { return standard_display_curve[size_t(level)]; }

// The light of the blocks of a frame.
class Blocks {
public:
    // The black levels are kept by pointer and must outlive this object. They are indexed by
    // channel but the white balance gains by site, hence the way through sites_.
    Blocks(In16 raw, RawFormat format, const QHDRP_Params& params)
        : raw_(raw), depth_(format.depth), sites_(bayer_sites[size_t(format.pattern)]), black_(params.blackLevel) {
        for (const Channel channel : {channel_r, channel_gr, channel_b})
            gain_q10_[colour_of(channel)] = to_int(params.wbGain[sites_[channel]] * 1024 + 0.5f);
    }

    // The mean of a cell's greens above black, at 10 bits.
    int green_of_2(int y, int x) const {
        // The shift halves the sum of two greens and brings it to 10 bits. At a depth of 12,
        // greens of 1064 and 1080 over blacks of 64 give (2016 + 4) >> 3 = 252.
        return (add_up<2>(y, x)[1] - black_[1] - black_[2] + (1 << (depth_ - 10))) >> (depth_ - 9);
    }

    // Four times the means above black, at 10 bits.
    Light light_of_4(int y, int x) const {
        // Four reds, eight greens and four blues. Light below black comes out negative, so callers
        // have to clamp.
        const Light sum = add_up<4>(y, x);
        return {(sum[0] - 4 * black_[0]) >> (depth_ - 10), (sum[1] - 4 * (black_[1] + black_[2]) + 1) >> (depth_ - 9),
                (sum[2] - 4 * black_[3]) >> (depth_ - 10)};
    }
    // The same, but the first black level holds for every colour.
    Light light_of_8(int y, int x) const {
        const Light sum = add_up<8>(y, x);
        const auto mean = [&](int total, int samples, int shift) {
            // At a depth of 12, 16 reds of 1064 over a black of 64 give (16000 + 8) >> 4 = 1000,
            // four times the mean of 250.
            return std::clamp((total - samples * black_[0] + (1 << (shift - 1))) >> shift, 0, 4 * white + 3);
        };
        return {mean(sum[0], 16, depth_ - 8), mean(sum[1], 32, depth_ - 7), mean(sum[2], 16, depth_ - 8)};
    }

    size_t green(int factor, int y, int x) const {
        const int light = (factor == 4 ? light_of_4(y, x) : light_of_8(y, x))[1];
        return size_t(std::clamp(light, 0, int(LightTones().size()) - 1));
    }

    // The mean itself, with the white balance in.
    int64_t balanced(const Light& light, int colour) const {
        // The shift removes the gain's 10 bits and the factor of four: light 1000 at a gain of 2
        // gives 500.
        return (gain_q10_[colour] * light[size_t(colour)] + 2048) >> 12;
    }

private:
    template <int size> Light add_up(int block_y, int block_x) const {
        const uint16_t* const corner = &raw_(size * block_y, size * block_x);
        int sums[4] = {};      // site by site
        // Block sizes are even, so odd and even within the block are the same as within the frame.
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) sums[2 * (y & 1) + (x & 1)] += corner[y * raw_.pitch + x];
        return {sums[sites_[0]], sums[sites_[1]] + sums[sites_[2]], sums[sites_[3]]};
    }

    In16 raw_;
    int depth_;
    Sites sites_;
    const int32_t* black_;
    int64_t gain_q10_[3];
};

void bin_greens(const Blocks& blocks, Out8 gray) {
    parallel_rows(gray.rows, [&](int y) {
        for (int x = 0; x < gray.cols; ++x)
            gray(y, x) = uint8_t(shown(within_range(blocks.green_of_2(y, x))) >> display_fraction);
    });
}
}

void bin_raw(In16 raw, RawFormat format, const QHDRP_Params& params, int factor, const WorkingPlanes& planes) {
    const Blocks blocks(raw, format, params);
    // Factor 2 fills the first plane alone, and no gain is applied.
    if (factor == 2) return bin_greens(blocks, planes[0]);

    const int64_t gain = std::clamp(to_int(params.ispGain + 0.5f), 1, white);   // from there on, all light is white
    parallel_rows(raw.rows / factor, [&](int y) {
        for (int x = 0; x < raw.cols / factor; ++x) {
            const Light light = factor == 4 ? blocks.light_of_4(y, x) : blocks.light_of_8(y, x);
            // Green counts at four times the scale of the others, so that shadows have contrast to align by.
            const int r = within_range(blocks.balanced(light, 0) * gain), g = within_range(light[1] * gain),
                      b = within_range(blocks.balanced(light, 2) * gain);
            const int luma = luma_q15[0] * shown(r) + luma_q15[1] * shown(g) + luma_q15[2] * shown(b);
            // At most 4092 either way, which takes two planes: 15 in the high byte and 252 in the
            // low one.
            const int linear = factor == 4 ? 4 * g : r + 2 * g + b;
            if (planes[0].data) planes[0](y, x) = uint8_t(std::min(round_shift<15 + display_fraction>(luma), 255));
            if (planes[1].data) planes[1](y, x) = uint8_t(linear >> 8);
            if (planes[2].data) planes[2](y, x) = uint8_t(linear);
        }
    });
}

void bin_raw_to_colour(In16 raw, RawFormat format, const QHDRP_Params& params, View<cv::Vec3b> rgb) {
    const Blocks blocks(raw, format, params);
    parallel_rows(rgb.rows, [&](int y) {
        for (int x = 0; x < rgb.cols; ++x) {
            const Light light = blocks.light_of_8(y, x);
            for (int colour = 0; colour < 3; ++colour)
                rgb(y, x)[colour] = uint8_t(shown(within_range(blocks.balanced(light, colour))) >> display_fraction);
        }
    });
}

LightTones even_tones(In16 raw, RawFormat format, const QHDRP_Params& params, int factor) {
    const Blocks blocks(raw, format, params);
    const cv::Size size = working_size(raw.size(), factor);
    std::array<int64_t, LightTones().size()> histogram = {};
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) ++histogram[blocks.green(factor, y, x)];
    LightTones tones;
    int64_t darker = 0;
    for (size_t light = 0; light < tones.size(); ++light) {
        // A level's own blocks are added after its tone is set, so the darkest light present gets
        // 0. With 25 of 100 blocks darker, the tone is 63. The area divides, so the frame must
        // hold at least one block.
        tones[light] = uint8_t(255 * darker / size.area());
        darker += histogram[light];
    }
    return tones;
}

void bin_raw_to_tones(In16 raw, RawFormat format, const QHDRP_Params& params, int factor, const LightTones& tones,
                      Out8 gray) {
    const Blocks blocks(raw, format, params);
    parallel_rows(gray.rows, [&](int y) {
        // The index is clamped to the table, so light below black takes the first tone.
        for (int x = 0; x < gray.cols; ++x) gray(y, x) = tones[blocks.green(factor, y, x)];
    });
}
