/*
 * Multiplies each pixel by a gain that depends on how dark its surroundings are. ltm_process gets
 * the darkness from ltm_base_layer, looks the gains up in the table of ltm_tone_table, smooths
 * them along the edges of an 8-bit guide, and applies them in linear light through output_curve.
 * One buffer holds the darkness, then the raw gains, then the smoothed ones, so the steps must
 * keep their order.
 */
#include "dkr/tone/local_tone_mapping.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "common/buffer.h"
#include "common/check.h"
#include "common/curve.h"
#include "common/parallel.h"
#include "dkr/tone/guided_filter.h"
#include "dkr/tone/local_darkness.h"

namespace {
// Displayed levels, 10 bits, to linear light, 12 bits, and back. Both go through the same points, or there and back
// would lose up to 9 levels.
constexpr auto ltm_degamma_lut = table_through<1024>({
    {0, 0}, {2, 4}, {4, 9}, {6, 13}, {8, 18}, {15, 32}, {64, 109}, {128, 179}, {192, 246}, {200, 256}, {256, 327},
    {320, 426}, {368, 512}, {384, 542}, {448, 675}, {488, 768}, {512, 826}, {576, 1010}, {580, 1024}, {640, 1248},
    {648, 1280}, {704, 1536}, {744, 1792}, {768, 1943}, {784, 2048}, {820, 2304}, {832, 2388}, {856, 2560}, {888, 2816},
    {896, 2887}, {916, 3072}, {944, 3328}, {960, 3475}, {972, 3584}, {1000, 3840}, {1023, 4095}});
constexpr auto ltm_gamma_lut = table_through<4096>(
    {{0, 0},      {2, 0},      {3, 1},      {5, 1},      {8, 3},      {10, 3},      {13, 5},     {15, 5},
     {109, 64},   {148, 98},   {179, 128},  {246, 192},  {256, 200},  {327, 257},   {426, 320},  {512, 368},
     {542, 384},  {675, 448},  {768, 488},  {826, 512},  {1010, 576}, {1024, 580},  {1248, 640}, {1280, 648},
     {1536, 704}, {1792, 744}, {1943, 768}, {2048, 784}, {2304, 820}, {2388, 832},  {2560, 856}, {2816, 888},
     {2887, 896}, {3072, 916}, {3328, 944}, {3475, 960}, {3584, 972}, {3840, 1000}, {4095, 1023}});

// Linear light to displayed levels, with shadows a little darker and the rest a little brighter.
std::array<uint16_t, 4096> output_curve(int contrast) {
    const double f = ((contrast >= 0 && contrast <= 100 ? contrast : 20) * 0.005 + 1.0) - 1.0;
    std::array<uint16_t, 4096> curve;
    for (int i = 0; i < 4096; ++i) {
        // Two tents bend the line: one takes up to f · 368 off at 368, the other adds up to f ·
        // 1679 at 2416, and both are 0 at their ends. So bent stays within 0 … 4095, and with f at
        // most 0.5 the curve does not turn back. At contrast 100, 368 becomes 184.
        const int bent = i <= 736 ? i - int(f * (368 - std::abs(i - 368))) : i + int(f * (1679 - std::abs(i - 2416)));
        curve[size_t(i)] = ltm_gamma_lut[size_t(bent)];
    }
    return curve;
}
}

std::vector<uint16_t> ltm_tone_table(int length) {
    constexpr int unity = 1024;
    std::vector<uint16_t> table(65536, unity);
    const double x = std::max(length, 0) * 1.33 * 0.02;
    if (x == 0) return table;
    const int limit = int(std::min(std::exp(x) * unity, 65535.0));
    const double k = 1 / (std::pow(x + 0.0625, 0.25) * 1024);
    int lifted = unity, lowered = unity;
    for (int v = 1; v <= 32767; ++v) {
        if (lifted < limit) {
            // tanh lets the gain rise fast near 0 and level off towards exp(x). For length 50, x
            // is 1.33: lifted ends at 3871 and lowered at 271, and these repeat from there on.
            const double gain = std::exp(x * std::tanh(k * v));
            lifted = int(std::min(gain * unity + 0.5, 65535.0));
            lowered = int(unity / gain + 0.5);
        }
        table[size_t(v)] = uint16_t(lifted);
        // Index 65536 - v is -v as an unsigned 16-bit number: bright surroundings, which get the
        // reciprocal gain.
        table[size_t(65536 - v)] = uint16_t(lowered);
    }
    // -32768 has no positive partner, so the loop leaves it out.
    table[32768] = table[32769];
    return table;
}

int ltm_process(MemMgrHandle manager, OutS16 image, ToneMapping parameters, Levels levels) {
    return guarded([&]() -> int {
        require(image.rows % 2 == 0 && image.cols % 2 == 0, bad_argument);
        if (image.rows == 0 || image.cols == 0) return ok;
        const bool displayed = levels == Levels::displayed;
        const size_t size = size_t(image.rows) * size_t(image.cols);
        const Buffer<uint8_t> gray(manager, size);
        const Buffer<int16_t> gain(manager, size);
        const OutS16 gains(gain.data(), image.rows, image.cols);   // Q7; first the darkness that they come from
        const auto linear_at = [&](int y, int x) {
            return displayed ? ltm_degamma_lut[size_t(image(y, x))] : 4 * image(y, x);
        };
        {
            // Linear light is stored for the darkness alone, so its buffer ends with this block.
            const Buffer<uint16_t> memory(manager, size);
            const Out16 linear(memory.data(), image.rows, image.cols);
            const Out8 guide(gray.data(), image.rows, image.cols);
            parallel_rows(image.rows, [&](int y) {
                for (int x = 0; x < image.cols; ++x) {
                    const int level = displayed ? image(y, x) >> 2 : ltm_degamma_lut[size_t(image(y, x))] >> 4;
                    linear(y, x) = uint16_t(linear_at(y, x));
                    guide(y, x) = uint8_t(std::min(level, 255));
                }
            });
            ltm_base_layer(manager, linear, gains);
        }

        const std::vector<uint16_t> tones = ltm_tone_table(parameters.length);
        parallel_rows(image.rows, [&](int y) {
            for (int x = 0; x < image.cols; ++x) {
                // The gain fades out by displayed level: full below 385, half of its effect at
                // 576, none above 768.
                const int v = displayed ? image(y, x) : ltm_gamma_lut[size_t(4 * image(y, x))];
                const int full = tones[uint16_t(gains(y, x))];
                // Bright pixels stay as they are.
                const int faded = v > 768 ? 1024 : v < 385 ? full : (768 - v) * (full - 1024) / 384 + 1024;
                // From Q10 to Q7: 65535 would not fit a signed 16-bit number, 8191 does.
                gains(y, x) = int16_t(faded >> 3);
            }
        });
        // Only a header over the memory of gain, so the filtered values show up in gains.
        cv::Mat smooth(image.rows, image.cols, CV_16SC1, gain.data());
        kvim_guided_filter_mt(cv::Mat(image.rows, image.cols, CV_8UC1, gray.data()), smooth, 2, smooth, 4.0);

        const std::array<uint16_t, 4096> curve = output_curve(parameters.contrast);
        // The image is first written here, each pixel from its own old value. Linear 1000 with a
        // gain of 256, twofold in Q7, gives 1000 · 8 · 256 >> 10 = 2000; the clamp keeps the index
        // inside the curve.
        parallel_rows(image.rows, [&](int y) {
            for (int x = 0; x < image.cols; ++x)
                image(y, x) = int16_t(curve[size_t(std::clamp((linear_at(y, x) * 8 * gains(y, x)) >> 10, 0, 4095))]);
        });
        return ok;
    });
}
