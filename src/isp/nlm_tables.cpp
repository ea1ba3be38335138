/*
 * Works out in advance what the filter looks up: a guide value for each 12-bit sample and a weight
 * for each distance between blocks. Weights start as classes, made once per strength, which each
 * level then reads at its own scale.
 */
#include "isp/nlm_tables.h"

#include <cmath>

#include "common/curve.h"
#include "common/fixed_point.h"

// Levels 32 to 64 span 30 steps of the guide, 960 to 992 only 2, so differences in the dark count
// for more.
constexpr std::array<uint8_t, 1024> nlm_guide_curve = table_through<1024, uint8_t>({
    {0, 0}, {1, 0}, {9, 3}, {10, 4}, {20, 10}, {28, 16}, {32, 20}, {64, 50}, {96, 74}, {128, 92}, {160, 107},
    {192, 122}, {224, 134}, {256, 145}, {288, 154}, {320, 162}, {352, 169}, {384, 176}, {416, 181}, {448, 186},
    {480, 191}, {512, 196}, {544, 200}, {576, 205}, {608, 209}, {640, 214}, {672, 218}, {704, 222}, {736, 225},
    {768, 229}, {800, 232}, {832, 236}, {864, 239}, {896, 243}, {928, 246}, {960, 250}, {992, 252}, {1023, 255}});

void build_nlm_weight_table(uint8_t (&table)[512], float strength) {
    const int last = std::max(to_int(15 * strength) - 1, 0);
    for (int j = 0; j < 512; ++j) {
        // The mean difference per pixel, as j is a sum over 16. With strength 20, j = 64 gives 4,
        // squared 16, and e = 115, above six limits: class 6, weight 32.
        const float distance = float(j) * 0.0625f;
        const int i = std::min(to_int(distance * distance), last);
        const int e = to_int(std::exp(double(float(-i) / strength)) * 255 + 0.5);
        table[j] = 0;
        for (const int limit : {1, 3, 6, 13, 25, 58, 120, 240}) table[j] += e > limit;
    }
}

NlmTables::NlmTables(const NlmNoise& noise, const uint32_t (&black_level)[4]) {
    uint8_t classes[2][512];
    build_nlm_weight_table(classes[0], noise.fNoiseVar);
    build_nlm_weight_table(classes[1], std::max(noise.fNoiseVar, noise.fNoiseVar1));
    for (int k = 0; k < nlm_levels; ++k) {
        const float scale = float(std::pow(double(noise.fScale), k)) * noise.fScale1;
        for (int strong = 0; strong < 2; ++strong)
            for (int distance = 0; distance < nlm_distances; ++distance) {
                // With fScale 1.5 and fScale1 1, a distance of 64 is read at 96 on level 1, and
                // its weight falls from 32 to 16.
                const int c = classes[strong][std::min(to_int(double(float(distance) * scale) + 0.5), 511)];
                weight[k][strong][distance] = uint8_t(c < 2 ? 0 : 1 << (c - 1));
            }
    }
    const float darker = 1 / noise.low_isp_gain;
    for (int site = 0; site < 4; ++site) {
        const float black = float(black_level[site]);
        for (int v = 0; v < 4096; ++v) {
            // Black itself stays in place. With black 0 and low_isp_gain 4, 1000 becomes 250, then
            // 62 in 10 bits.
            const int level = to_int((float(v) - black) * darker + black) >> 2;
            guide[site][v] = nlm_guide_curve[size_t(std::clamp(level, 0, 1023))];
        }
    }
}
