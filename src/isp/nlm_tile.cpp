#include "isp/nlm_tile.h"

#include "common/bit_depth.h"
#include "common/fixed_point.h"
#include "isp/bayer_window.h"

namespace {
cv::Size with_margin(cv::Size tile) { return {tile.width + 2 * nlm_margin, tile.height + 2 * nlm_margin}; }
cv::Size coarser(cv::Size fine) { return {fine.width / 8 * 4, fine.height / 8 * 4}; }

// Halves each colour: a sample of the coarse level draws on four by four samples of its colour.
void bayer_pyr_down(In16 fine, Out16 coarse, int32_t* line) {
    int32_t* const sum = line + 2;     // the outermost pairs repeat beyond both ends
    for (int y = 0; y < coarse.rows; ++y) {
        const int first = 4 * (y / 2) + (y & 1);
        const auto row = [&](int i) { return &fine(same_colour_inside(first + 2 * i, fine.rows), 0); };
        const uint16_t *const above = row(-1), *const upper = row(0), *const lower = row(1), *const below = row(2);
        for (int x = 0; x < fine.cols; ++x) sum[x] = 87 * above[x] + 150 * upper[x] + 41 * lower[x] - 22 * below[x];
        for (int i = 0; i < 2; ++i) {
            sum[i - 2] = sum[i];
            sum[fine.cols + i] = sum[fine.cols - 2 + i];
        }
        uint16_t* const out = &coarse(y, 0);
        for (int x = 0; x < coarse.cols; x += 2)
            for (int i = 0; i < 2; ++i) {
                const int32_t* const s = sum + 2 * x + i;
                const int32_t level = (87 * s[-2] + 150 * s[0] + 41 * s[2] - 22 * s[4] + (1 << 15)) >> 16;
                out[x + i] = uint16_t(std::clamp(level, 0, 4095));
            }
    }
}

// The correction by the denoising takes the place of the level as it was. To be read as int16_t.
void nlm_band_diff(In16 denoised, Out16 before) {
    for (int y = 0; y < before.rows; ++y)
        for (int x = 0; x < before.cols; ++x)
            before(y, x) = uint16_t(std::clamp(denoised(y, x) - before(y, x), -2048, 2047));
}

// Adds the corrections of the coarse level, twice as large. At its borders the outermost ones repeat, unless the fine
// level reaches further: there it stays.
void bayer_pyr_up_add(InS16 band, Out16 fine, int32_t* line) {
    int32_t *const sum = line + 2, *const correction = line + fine.cols;
    const bool rows_end = band.rows * 2 == fine.rows, cols_end = band.cols * 2 == fine.cols;
    for (int y = 0; y < fine.rows; ++y) {
        const bool second = y & 2;     // of the two rows that lie between the same two of the band
        const int upper = y / 4 * 2 + (y & 1) - (second ? 0 : 2), lower = upper + 2;
        const auto row = [&](int i) { return &band(same_colour_inside(i, band.rows), 0); };
        const auto known = [&](int i) { return i < band.rows || rows_end; };
        const int32_t upper_weight = known(upper) ? second ? 41 : -22 : 0;
        const int32_t lower_weight = known(lower) ? second ? 87 : 150 : 0;
        const int16_t *const above = row(upper), *const below = row(lower);
        for (int x = 0; x < band.cols; ++x) sum[x] = upper_weight * above[x] + lower_weight * below[x];
        for (int i = 0; i < 2; ++i) sum[i - 2] = sum[i];
        for (int i = 0; i < 6; ++i) sum[band.cols + i] = cols_end ? sum[band.cols - 2 + (i & 1)] : 0;

        uint16_t* const out = &fine(y, 0);
        for (int x = 0; x < fine.cols; x += 4) {        // the last four may reach beyond the row
            const int32_t* const s = sum + x / 2;
            correction[x] = -22 * s[-2] + 150 * s[0];
            correction[x + 1] = -22 * s[-1] + 150 * s[1];
            correction[x + 2] = 41 * s[0] + 87 * s[2];
            correction[x + 3] = 41 * s[1] + 87 * s[3];
        }
        for (int x = 0; x < fine.cols; ++x) out[x] = uint16_t(std::clamp(out[x] + (correction[x] >> 14), 0, 4095));
    }
}

void nlm_make_guide(In16 level, Out8 guide, const NlmTables& tables) {
    for (int y = 0; y < level.rows; ++y)
        for (int x = 0; x < level.cols; ++x) guide(y, x) = tables.guide[2 * (y & 1) + (x & 1)][level(y, x)];
}

// A row of blocks: for each of its columns the weighted sums over the neighbours, and what they are made from.
struct BlockRow {
    int32_t *samples[4], *weights;
    uint16_t *distance, *weight;
    uint8_t* strong;                   // for each block, which table of weights it takes
};

// One neighbour of each block from column `from` up to `to`: the block (dx, dy) away from it.
struct Neighbours { int dx, dy, from, to; };

void nlm_block_accumulate(In16 level, In8 guide, int y, const Neighbours& n, const uint8_t (&weight)[2][nlm_distances],
                          const BlockRow& sums) {
    std::fill(sums.distance + n.from, sums.distance + n.to, uint16_t(0));
    for (int row = 0; row < 4; ++row) {
        const uint8_t *const own = &guide(y + row, 0), *const other = &guide(y + row + n.dy, 0) + n.dx;
        for (int x = n.from; x < n.to; ++x) sums.distance[x] += uint16_t(std::abs(own[x] - other[x]));
    }
    for (int x = n.from; x < n.to; x += 4) {
        const uint16_t* const d = sums.distance + x;
        std::fill_n(sums.weight + x, 4, weight[sums.strong[x / 4]][d[0] + d[1] + d[2] + d[3]]);
    }
    for (int x = n.from; x < n.to; ++x) sums.weights[x] += sums.weight[x];
    for (int row = 0; row < 4; ++row) {
        const uint16_t* const other = &level(y + row + n.dy, 0) + n.dx;
        int32_t* const sum = sums.samples[row];
        for (int x = n.from; x < n.to; ++x) sum[x] += sums.weight[x] * other[x];
    }
}

constexpr int neighbours_q7 = 128;     // how much the neighbours count beside the block itself

// The mask begins where the level does. A rest of two rows or columns stays unwritten: it lies in the margin.
void nlm_level_denoise(In16 level, In8 guide, Out16 out, int k, In8 mask, const NlmTables& tables,
                       const BlockRow& sums) {
    const int cols = level.cols & ~3;
    const bool ends = cols + 2 > level.cols;            // the last block has nothing to its right
    for (int y = 0; y + 4 <= level.rows; y += 4) {
        const bool top = y == 0, bottom = y + 6 > level.rows;
        for (int x = 0; x < cols; x += 4) {
            const bool border = top || bottom || x == 0 || (ends && x + 4 == cols);
            sums.strong[x / 4] = !border && mask(y << k >> 3, x << k >> 3) != 0;
        }
        for (int32_t* const sum : sums.samples) std::fill_n(sum, cols, 0);
        std::fill_n(sums.weights, cols, 0);
        for (int dy = top ? 0 : -2; dy <= (bottom ? 0 : 2); dy += 2)
            for (const int dx : {-2, 0, 2}) {
                const Neighbours n = {dx, dy, dx < 0 ? 4 : 0, dx > 0 && ends ? cols - 4 : cols};
                if (dx || dy) nlm_block_accumulate(level, guide, y, n, tables.weight[k], sums);
            }

        // The mean: times 2^18 over the sum of all weights, cut off.
        for (int x = 0; x < cols; x += 4) {
            const int weights = round_shift<7>(sums.weights[x] * neighbours_q7) + 256;
            std::fill_n(sums.weights + x, 4, (1 << 18) / weights);
        }
        for (int row = 0; row < 4; ++row) {
            const uint16_t* const own = &level(y + row, 0);
            const int32_t* const sum = sums.samples[row];
            uint16_t* const to = &out(y + row, 0);
            for (int x = 0; x < cols; ++x) {
                const int32_t all = ((sum[x] * neighbours_q7 + 64) >> 7) + 256 * own[x];
                to[x] = uint16_t((all * sums.weights[x] + (1 << 17)) >> 18);
            }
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
    sums = {memory, 5 * width};
    line = {memory, 2 * width};
    strong = {memory, width};
}

void mlnr_tile_worker(const MlnrWorkerArgs& args, cv::Rect tile, NlmScratch& scratch) {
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
    const cv::Point corner = tile.tl() / 8;
    const In8 mask = args.mask.part({corner, cv::Point(args.mask.cols, args.mask.rows)});

    fetch_window(args.source, tile.tl() - cv::Point(nlm_margin, nlm_margin), level[0], BitConversion(args.bits, 12));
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
        nlm_make_guide(level[k], guide, args.tables);
        denoised = {scratch.denoised.data(), level[k].rows, level[k].cols};
        nlm_level_denoise(level[k], guide, denoised, k, mask, args.tables, row);
    }
    for (int y = 0; y < tile.height; ++y) {
        const uint16_t* const from = &denoised(nlm_margin + y, nlm_margin);
        std::transform(from, from + tile.width, &args.destination(tile.y + y, tile.x), BitConversion(12, args.bits));
    }
}
