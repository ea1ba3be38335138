/*
 * Splits a Bayer image into its four colour planes and denoises them in overlapping tiles, writing
 * back into the image. For each tile that the mask marks as having content, a plane is smoothed
 * four times with growing reach, the differences between the steps are thresholded, and all is
 * summed again. The planes are a copy made beforehand, so parallel bands never read each other's
 * results.
 */
#include "mf/wavelet_denoise.h"

#include "common/bayer_planes.h"
#include "common/fixed_point.h"
#include "common/log.h"
#include "common/soft_threshold.h"

namespace {
// In samples of a colour plane. Tiles overlap by what the finest scales smear in from their borders.
constexpr int tile = 72, overlap = 3, step = tile - 2 * overlap;
constexpr float wavelet_noise_table[] = {0.8002f, 0.2735f, 0.1202f, 0.0585f};   // of white noise, at each scale

using Layer = int32_t[tile][tile];

// Reflects without repeating the border sample: in a tile of 72, -2 becomes 2 and 72 becomes 70.
int mirrored(int i, int size) { return cv::borderInterpolate(i, size, cv::BORDER_REFLECT_101); }

// Each sample takes half of its value from two others, `reach` away on both sides.
void smooth(const Layer& in, Layer& rows, Layer& out, int reach) {
    // The largest reach, 1 << 3 at the last level, has to fit in the margin.
    constexpr int margin = 8;
    for (int y = 0; y < tile; ++y) {
        int32_t line[margin + tile + margin];
        std::copy(in[y], in[y] + tile, line + margin);
        for (int i = 1; i <= reach; ++i) {
            line[margin - i] = in[y][i];
            line[margin + tile - 1 + i] = in[y][tile - 1 - i];
        }
        for (int x = 0; x < tile; ++x)
            rows[y][x] = (2 * line[margin + x] + line[margin + x - reach] + line[margin + x + reach]) >> 2;
    }
    // The vertical pass reads rows above and below, so it needs the finished horizontal pass in a
    // layer apart from the output.
    for (int y = 0; y < tile; ++y) {
        const int32_t *const above = rows[mirrored(y - reach, tile)], *const below = rows[mirrored(y + reach, tile)];
        for (int x = 0; x < tile; ++x) out[y][x] = (2 * rows[y][x] + above[x] + below[x]) >> 2;
    }
}

// Four layers take about 83 kB, and each band holds one on its stack.
struct Scratch {
    Layer plane, fine, coarse, rows;
};

// The plane becomes the sum of its coarsest picture and of what is left of the differences between the scales.
void wavelet_denoise_plane(Scratch& s, int threshold) {
    // The input moves to `fine`, as `plane` collects the result. With no threshold the differences
    // would cancel out along the levels and give the input back.
    std::copy_n(&s.plane[0][0], tile * tile, &s.fine[0][0]);
    std::fill_n(&s.plane[0][0], tile * tile, 0);
    Layer *fine = &s.fine, *coarse = &s.coarse;
    for (int level = 0; level < 4; ++level) {
        smooth(*fine, s.rows, *coarse, 1 << level);
        const int noise = to_int(wavelet_noise_table[level] * float(threshold));
        for (int y = 0; y < tile; ++y)
            for (int x = 0; x < tile; ++x) s.plane[y][x] += soft_threshold((*fine)[y][x] - (*coarse)[y][x], noise);
        // The smoothed picture is the input of the next level; after the last one, `fine` points
        // to the coarsest.
        std::swap(fine, coarse);
    }
    for (int y = 0; y < tile; ++y)
        for (int x = 0; x < tile; ++x) s.plane[y][x] += (*fine)[y][x];
}

bool has_content(In8 mask, int tile_y, int tile_x) {
    // A mask pixel covers two samples of a plane each way, so a step of 66 is 33 of them. The
    // search starts one pixel early: tile 1 looks at 32 to 65.
    constexpr int cells = step / 2;   // mask pixels along a tile
    int count = 0;
    const int bottom = std::min(cells * (tile_y + 1), mask.rows), right = std::min(cells * (tile_x + 1), mask.cols);
    for (int y = std::max(cells * tile_y, 1) - 1; y < bottom; ++y)
        for (int x = std::max(cells * tile_x, 1) - 1; x < right; ++x) count += mask(y, x) >= 33;
    return count > 3;
}
}

int wavelet_denoise_dcraw(Out16 image, In8 mask, float strength, int bits) {
    PerfTimer timer("wavelet_denoise_dcraw");
    // `bits` must be at least 10 for the shift, and samples must stay below 32768, because the
    // planes are read as signed. With 14 bits and a strength of 1.4 the threshold is 179.
    const int threshold = to_int(float(8 << (bits - 10)) * strength), most = (1 << bits) - 1;
    const int rows = image.rows / 2, cols = image.cols / 2;
    // Rounded up, so that the last tile reaches the inner border: 1000 columns need 16 tiles for
    // the 994 between the margins.
    const int tiles_x = (cols - 2 * overlap + step - 1) / step, tiles_y = (rows - 2 * overlap + step - 1) / step;

    // Tiles read what their neighbours write: they read it from here.
    cv::Mat1w planes(4 * rows, cols);
    split_bayer(image, planes);
    parallel_bands(tiles_x * tiles_y, [&](int from, int to) {
        Scratch s;
        for (int t = from; t < to; ++t) {
            const int tile_y = t / tiles_x, tile_x = t % tiles_x, top = tile_y * step, left = tile_x * step;
            if (!has_content(mask, tile_y, tile_x)) continue;
            int column[tile];
            // The last tile sticks out of the plane and reads mirrored samples there.
            for (int x = 0; x < tile; ++x) column[x] = mirrored(left + x, cols);
            for (int site = 0; site < 4; ++site) {
                const InS16 plane = plane_of(InS16(planes), site);
                for (int y = 0; y < tile; ++y) {
                    const int16_t* const row = &plane(mirrored(top + y, rows), 0);
                    for (int x = 0; x < tile; ++x) s.plane[y][x] = row[column[x]];
                }
                wavelet_denoise_plane(s, threshold);
                // Only the inner part is written, so neighbours meet without gap or overlap: tile
                // 0 ends at row 68, tile 1 starts at 69. The second limit spares three rows of the
                // plane, six of the frame.
                for (int y = overlap; y < std::min(tile - overlap, rows - overlap - top); ++y) {
                    uint16_t* const out = &image(2 * (top + y) + row_of(site), 2 * left + column_of(site));
                    for (int x = overlap; x < std::min(tile - overlap, cols - overlap - left); ++x)
                        out[2 * x] = uint16_t(std::clamp(s.plane[y][x], 0, most));
                }
            }
        }
    });
    perf_timer_step(&timer, "wavelet_denoise_dcraw");
    return 0;
}
