#include "isp/nlm_tile.h"

#include <cmath>

#include "common/bayer.h"
#include "common/bit_depth.h"
#include "common/curve.h"
#include "common/fixed_point.h"
#include "isp/bayer_window.h"

constexpr std::array<uint8_t, 1024> nlm_guide_curve = table_through<1024, uint8_t>({
    {0, 0}, {1, 0}, {9, 3}, {10, 4}, {20, 10}, {28, 16}, {32, 20}, {64, 50}, {96, 74}, {128, 92}, {160, 107}, {192, 122},
    {224, 134}, {256, 145}, {288, 154}, {320, 162}, {352, 169}, {384, 176}, {416, 181}, {448, 186}, {480, 191}, {512, 196},
    {544, 200}, {576, 205}, {608, 209}, {640, 214}, {672, 218}, {704, 222}, {736, 225}, {768, 229}, {800, 232}, {832, 236},
    {864, 239}, {896, 243}, {928, 246}, {960, 250}, {992, 252}, {1023, 255}});

void build_nlm_weight_table(uint8_t (&table)[512], float strength) {
    const int last = std::max(to_int(15 * strength) - 1, 0);
    for (int j = 0; j < 512; ++j) {
        const float distance = float(j) * 0.0625f;
        const int i = std::min(to_int(distance * distance), last), e = to_int(std::exp(float(-i) / strength) * 255 + 0.5f);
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
                const int c = classes[strong][std::min(to_int(double(float(distance) * scale) + 0.5), 511)];
                weight[k][strong][distance] = uint8_t(c < 2 ? 0 : 1 << (c - 1));
            }
    }
    const float darker = 1 / noise.low_isp_gain;
    for (int site = 0; site < 4; ++site) {
        const float black = float(black_level[site]);
        for (int v = 0; v < 4096; ++v)
            guide[site][v] = nlm_guide_curve[size_t(std::clamp(to_int((float(v) - black) * darker + black) >> 2, 0, 1023))];
    }
}

namespace {
cv::Size with_margin(cv::Size tile) { return {tile.width + 2 * nlm_margin, tile.height + 2 * nlm_margin}; }
cv::Size coarser(cv::Size fine) { return {fine.width / 8 * 4, fine.height / 8 * 4}; }

// Halves each colour: a sample of the coarse level draws on four by four samples of its colour.
void bayer_pyr_down(In16 fine, Out16 coarse, int32_t* line) {
    int32_t* const sum = line + 2;   // the outermost pairs repeat beyond both ends
    for (int y = 0; y < coarse.rows; ++y) {
        const auto row = [&](int i) { return &fine(same_colour_inside(4 * (y / 2) + (y & 1) + 2 * i, fine.rows), 0); };
        const uint16_t *const above = row(-1), *const upper = row(0), *const lower = row(1), *const below = row(2);
        for (int x = 0; x < fine.cols; ++x) sum[x] = 87 * above[x] + 150 * upper[x] + 41 * lower[x] - 22 * below[x];
        for (int i = 0; i < 2; ++i) {
            sum[i - 2] = sum[i];
            sum[fine.cols + i] = sum[fine.cols - 2 + i];
        }
        for (int x = 0; x < coarse.cols; x += 2)
            for (int site = 0; site < 2; ++site) {
                const int32_t* const s = sum + 2 * x + site;
                coarse(y, x + site) = uint16_t(std::clamp(round_shift<16>(87 * s[-2] + 150 * s[0] + 41 * s[2] - 22 * s[4]), 0, 4095));
            }
    }
}

// What denoising has changed: the correction takes the place of the level as it was.
void nlm_band_diff(In16 denoised, Out16 before) {
    for (int y = 0; y < before.rows; ++y)
        for (int x = 0; x < before.cols; ++x)
            before(y, x) = uint16_t(std::clamp(denoised(y, x) - before(y, x), -2048, 2047));   // read as int16_t
}

// Adds the corrections of the coarse level, twice as large. At its borders the outermost ones repeat, unless the fine
// level reaches further: there it stays.
void bayer_pyr_up_add(InS16 band, Out16 fine, int32_t* line) {
    int32_t* const sum = line + 2;
    const bool rows_end = band.rows * 2 == fine.rows, cols_end = band.cols * 2 == fine.cols;
    for (int y = 0; y < fine.rows; ++y) {
        const int cell = y / 4 * 2 + (y & 1), upper = y & 2 ? cell : cell - 2, lower = upper + 2;
        const auto row = [&](int i) { return &band(same_colour_inside(i, band.rows), 0); };
        const auto known = [&](int i) { return i < band.rows || rows_end; };
        const int32_t w0 = known(upper) ? y & 2 ? 41 : -22 : 0, w1 = known(lower) ? y & 2 ? 87 : 150 : 0;
        const int16_t *const above = row(upper), *const below = row(lower);
        for (int x = 0; x < band.cols; ++x) sum[x] = w0 * above[x] + w1 * below[x];
        for (int i = 0; i < 2; ++i) sum[i - 2] = sum[i];
        for (int i = 0; i < 6; ++i) sum[band.cols + i] = cols_end ? sum[band.cols - 2 + (i & 1)] : 0;

        uint16_t* const out = &fine(y, 0);
        for (int x = 0; x < fine.cols; ++x) {
            const int32_t* const s = sum + x / 4 * 2 + (x & 1);
            const int32_t correction = x & 2 ? 41 * s[0] + 87 * s[2] : 150 * s[0] - 22 * s[-2];
            out[x] = uint16_t(std::clamp(out[x] + (correction >> 14), 0, 4095));
        }
    }
}

void nlm_make_guide(In16 level, Out8 guide, const NlmTables& tables) {
    for (int y = 0; y < level.rows; ++y)
        for (int x = 0; x < level.cols; ++x) guide(y, x) = tables.guide[2 * (y & 1) + (x & 1)][level(y, x)];
}

// Sums over the candidates of a row of blocks, for each of its samples.
struct BlockRow {
    int32_t *samples[4], *weights;
    uint16_t *distance, *weight;
    uint8_t* strong;
};

// Adds the blocks at (dx, dy) from those at row y, from column `from` up to `to`.
void nlm_block_accumulate(In16 level, In8 guide, int y, int dx, int dy, int from, int to, const uint8_t (&weight)[2][nlm_distances],
                          const BlockRow& sums) {
    const auto patch = [&](int row) { return &guide(y + row, 0); };
    const auto other = [&](int row) { return &guide(y + dy + row, 0) + dx; };
    const uint8_t *const a0 = patch(0), *const a1 = patch(1), *const a2 = patch(2), *const a3 = patch(3);
    const uint8_t *const b0 = other(0), *const b1 = other(1), *const b2 = other(2), *const b3 = other(3);
    for (int x = from; x < to; ++x)
        sums.distance[x] = uint16_t(std::abs(a0[x] - b0[x]) + std::abs(a1[x] - b1[x]) + std::abs(a2[x] - b2[x]) + std::abs(a3[x] - b3[x]));
    for (int x = from; x < to; x += 4) {
        const uint16_t* const d = sums.distance + x;
        std::fill_n(sums.weight + x, 4, weight[sums.strong[x / 4]][d[0] + d[1] + d[2] + d[3]]);
    }
    for (int x = from; x < to; ++x) sums.weights[x] += sums.weight[x];
    for (int row = 0; row < 4; ++row) {
        const uint16_t* const samples = &level(y + dy + row, 0) + dx;
        int32_t* const sum = sums.samples[row];
        for (int x = from; x < to; ++x) sum[x] += sums.weight[x] * samples[x];
    }
}

constexpr int neighbours_q7 = 128;   // how much the neighbours count beside the block itself

// The mask begins at the tile's window. A rest of two rows or columns stays unwritten: it lies in the margin.
void nlm_level_denoise(In16 level, In8 guide, Out16 out, int k, In8 mask, const NlmTables& tables, const BlockRow& sums) {
    const int cols = level.cols & ~3;
    for (int y = 0; y + 4 <= level.rows; y += 4) {
        const bool top = y == 0, bottom = y + 6 > level.rows, right = cols + 2 > level.cols;
        for (int x = 0; x < cols; x += 4) {
            const bool border = top || bottom || x == 0 || (right && x + 4 == cols);
            sums.strong[x / 4] = !border && mask(y << k >> 3, x << k >> 3) != 0;
        }
        for (int32_t* const sum : {sums.samples[0], sums.samples[1], sums.samples[2], sums.samples[3], sums.weights}) std::fill_n(sum, cols, 0);
        for (int dy = top ? 0 : -2; dy <= (bottom ? 0 : 2); dy += 2)
            for (const int dx : {-2, 0, 2})
                if (dx || dy)
                    nlm_block_accumulate(level, guide, y, dx, dy, dx < 0 ? 4 : 0, dx > 0 && right ? cols - 4 : cols, tables.weight[k], sums);

        for (int x = 0; x < cols; x += 4) std::fill_n(sums.weights + x, 4, (1 << 18) / (round_shift<7>(sums.weights[x] * neighbours_q7) + 256));
        for (int row = 0; row < 4; ++row) {
            const uint16_t* const samples = &level(y + row, 0);
            const int32_t* const sum = sums.samples[row];
            uint16_t* const to = &out(y + row, 0);
            for (int x = 0; x < cols; ++x)
                to[x] = uint16_t(((((sum[x] * neighbours_q7 + 64) >> 7) + 256 * samples[x]) * sums.weights[x] + (1 << 17)) >> 18);
        }
    }
}
}

NlmScratch::NlmScratch(MemMgrHandle memory, cv::Size largest_tile) {
    const cv::Size window = with_margin(largest_tile);
    const size_t width = size_t(window.width);
    cv::Size size = window;
    for (int k = 0; k < nlm_levels; ++k, size = coarser(size)) {
        level[k] = {memory, size_t(size.area())};
        if (k > 0) before[k] = {memory, size_t(size.area())};
    }
    denoised = {memory, size_t(window.area())};
    guide = {memory, size_t(window.area())};
    sums = {memory, 5 * width + 8};
    line = {memory, 2 * width};
    strong = {memory, width};
}

void mlnr_tile_worker(In16 source, Out16 destination, int bits, cv::Rect tile, In8 mask, const NlmTables& tables, NlmScratch& scratch) {
    Out16 level[nlm_levels], before[nlm_levels];
    cv::Size size = with_margin(tile.size());
    for (int k = 0; k < nlm_levels; ++k, size = coarser(size)) {
        level[k] = {scratch.level[k].data(), size.height, size.width};
        before[k] = {scratch.before[k].data(), size.height, size.width};
    }
    const int width = level[0].cols;
    int32_t* const sum = scratch.sums.data();
    const BlockRow row = {{sum, sum + width, sum + 2 * width, sum + 3 * width}, sum + 4 * width,
                          scratch.line.data(), scratch.line.data() + width, scratch.strong.data()};

    fetch_window(source, tile.tl() - cv::Point(nlm_margin, nlm_margin), level[0], BitConversion(bits, 12));
    for (int k = 1; k < nlm_levels; ++k) {
        bayer_pyr_down(level[k - 1], level[k], sum);
        std::copy_n(level[k].data, level[k].rows * level[k].cols, before[k].data);
    }
    Out16 denoised;
    for (int k = nlm_levels - 1; k >= 0; --k) {
        if (k + 1 < nlm_levels) {
            const Out16 band = before[k + 1];
            nlm_band_diff(denoised, band);
            bayer_pyr_up_add({reinterpret_cast<const int16_t*>(band.data), band.rows, band.cols}, level[k], sum);
        }
        const Out8 guide(scratch.guide.data(), level[k].rows, level[k].cols);
        nlm_make_guide(level[k], guide, tables);
        denoised = {scratch.denoised.data(), level[k].rows, level[k].cols};
        const cv::Point corner = tile.tl() / 8;
        nlm_level_denoise(level[k], guide, denoised, k, mask.part({corner, mask.size() - cv::Size(corner)}), tables, row);
    }
    const BitConversion back(12, bits);
    for (int y = 0; y < tile.height; ++y)
        std::transform(&denoised(nlm_margin + y, nlm_margin), &denoised(nlm_margin + y, nlm_margin) + tile.width, &destination(tile.y + y, tile.x), back);
}
