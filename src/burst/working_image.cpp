#include "burst/working_image.h"

#include <algorithm>
#include <array>

#include "burst/handle.h"
#include "common/bayer.h"
#include "common/curve.h"
#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
// Linear light, 10 bits, to 8 bits and 6 more of fraction.
constexpr auto tone_curve = table_through<1024>({
    {0, 0}, {1, 71}, {2, 143}, {3, 214}, {4, 286}, {32, 37 * 64}, {64, 69 * 64}, {96, 97 * 64}, {128, 119 * 64},
    {160, 138 * 64}, {192, 155 * 64}, {224, 167 * 64}, {256, 178 * 64}, {288, 186 * 64}, {320, 194 * 64}, {352, 201 * 64},
    {384, 208 * 64}, {416, 213 * 64}, {448, 218 * 64}, {480, 223 * 64}, {511, 226 * 64 + 2}, {512, 226 * 64}, {544, 231 * 64},
    {576, 233 * 64}, {608, 236 * 64}, {640, 239 * 64}, {672, 242 * 64}, {704, 244 * 64}, {736, 246 * 64}, {768, 248 * 64},
    {800, 250 * 64}, {832, 252 * 64}, {864, 254 * 64}, {896, 255 * 64}, {991, 255 * 64}, {992, 255 * 64 + 8}, {1023, 255 * 64 + 8}});

// Sums of a block of samples: R, both greens, B.
using Light = std::array<int, 3>;

template <int size> Light add_up(const uint16_t* corner, ptrdiff_t pitch, const Sites& sites) {
    int sums[4] = {};          // site by site
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) sums[2 * (y & 1) + (x & 1)] += corner[y * pitch + x];
    return {sums[sites[0]], sums[sites[1]] + sums[sites[2]], sums[sites[3]]};
}

// The same as four times the mean above the black levels of R, Gr, Gb and B, 10 bits.
Light above_black_4(const Light& sum, const int32_t* black, int depth) {
    return {(sum[0] - 4 * black[0]) >> (depth - 10), (sum[1] - 4 * (black[1] + black[2]) + 1) >> (depth - 9),
            (sum[2] - 4 * black[3]) >> (depth - 10)};
}
Light above_black_8(const Light& sum, int black, int depth) {
    const auto mean = [&](int sum, int samples, int shift) {
        return std::clamp((sum - samples * black + (1 << (shift - 1))) >> shift, 0, 4095);
    };
    return {mean(sum[0], 16, depth - 8), mean(sum[1], 32, depth - 7), mean(sum[2], 16, depth - 8)};
}
}

void QHDRP_ConvertDownscale(const KVIMOFFSCREEN& frame, Out8 gray, int factor, const QHDRP_Params& params) {
    const auto [depth, pattern] = format_of(frame);
    const Sites& sites = bayer_sites[size_t(pattern)];
    const int64_t gain = std::clamp(to_int(params.ispGain + 0.5f), 1, 1023);   // from there on, all light is white
    const auto q10 = [&](Channel channel) { return int64_t{to_int(params.wbGain[site_of(pattern, channel)] * 1024 + 0.5f)}; };
    const int64_t red = q10(channel_r), blue = q10(channel_b);

    const In16 in = samples(frame);
    parallel_rows(gray.rows, [&](int y) {
        for (int x = 0; x < gray.cols; ++x) {
            const uint16_t* const corner = &in(factor * y, factor * x);
            const Light light = factor == 4 ? above_black_4(add_up<4>(corner, in.pitch, sites), params.blackLevel, depth)
                                            : above_black_8(add_up<8>(corner, in.pitch, sites), params.blackLevel[0], depth);
            const auto shown = [](int64_t level) { return int(tone_curve[size_t(std::clamp<int64_t>(level, 0, 1023))]); };
            // Green counts at four times the scale of the others, so that shadows have contrast to align by.
            const int r = shown(((red * light[0] + 2048) >> 12) * gain), g = shown(light[1] * gain),
                      b = shown(((blue * light[2] + 2048) >> 12) * gain);
            gray(y, x) = uint8_t(std::clamp((9798 * r + 19235 * g + 3736 * b + (1 << 20)) >> 21, 0, 255));
        }
    });
}
