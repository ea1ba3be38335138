// Merges the matched blocks of all frames into the reference's, tile by tile, and lays the tiles over one another.
//
// Tiles are 16 x 16 samples of a colour plane, every 8 samples: four meet in each place, faded by their windows.
#include <algorithm>
#include <cstdlib>

#include "brivex/core.h"
#include "brivex/dct.h"
#include "brivex/work.h"
#include "common/bayer_planes.h"

namespace {
constexpr int side = 16, area = side * side;
using Block = std::array<float, area>;
using Blocks = std::array<Block, 4>;   // of the four colour planes

// Calls visit(x) along a row of a block. Clang would write so short a loop out first, and then find no vectors in it.
template <class Visit> void along_block(Visit&& visit) {
#ifdef __clang__
#pragma clang loop unroll(disable) vectorize(assume_safety) vectorize_width(side) interleave_count(1)
#endif
    for (int x = 0; x < side; ++x) visit(x);
}

// One tile of one frame, in its four colour planes.
struct Tile {
    const int16_t* plane[4];
    ptrdiff_t pitch;
    float weight;

    const int16_t* row(size_t c, int y) const { return plane[c] + y * pitch; }
};

struct brivex_fusion_body {
    explicit brivex_fusion_body(const qm_brivex_work& work) : work(work) {
        const float to_planes = work.csvar * 256.46945f;   // the noise model is stated for 10 bits
        a = to_planes * work.noise_a / area;
        b = to_planes * work.noise_b;
    }

    Tile tile(int i, int ty, int tx) const {
        const InS16 planes = work.planes[size_t(i)];
        const cv::Point at = work.matchgrid[size_t(i)].at<cv::Point>(ty, tx);
        Tile found = {{}, planes.pitch, work.weightmap[size_t(i)].at<float>(ty, tx)};
        for (int c = 0; c < 4; ++c) found.plane[c] = &plane_of(planes, c)(at.y, at.x);
        return found;
    }

    // Of the noise in each colour: it grows with the light.
    std::array<float, 4> variance(const Tile& reference) const {
        std::array<float, 4> found;
        for (size_t c = 0; c < 4; ++c) {
            int sum = 0;
            for (int y = 0; y < side; ++y)
                along_block([&](int x) { sum += std::max<int>(reference.row(c, y)[x], 0); });
            found[c] = b + a * float(sum);
        }
        return found;
    }

    const qm_brivex_work& work;
    float a, b;               // variance = a × sum over the tile + b
};

Block samples(const Tile& tile, size_t c) {
    Block block;
    for (int y = 0; y < side; ++y) along_block([&](int x) { block[size_t(side * y + x)] = tile.row(c, y)[x]; });
    return block;
}

// Each frame counts by how far its worst colour is from the reference.
void merge_samples(const brivex_fusion_body& body, int ty, int tx, Blocks& merged) {
    const Tile reference = body.tile(0, ty, tx);
    const std::array<float, 4> variance = body.variance(reference);
    for (size_t c = 0; c < 4; ++c) merged[c] = samples(reference, c);
    for (int i = 1; i < body.work.count; ++i) {
        const Tile frame = body.tile(i, ty, tx);
        float share = 1;
        for (size_t c = 0; c < 4; ++c) {
            int sum = 0;
            for (int y = 0; y < side; ++y)
                along_block([&](int x) {
                    sum += std::abs(std::max<int>(reference.row(c, y)[x], 0) - std::max<int>(frame.row(c, y)[x], 0));
                });
            const float difference = float(sum) / area, noise = variance[c] * frame.weight;
            share = std::min(share, noise / (difference * difference + noise));
        }
        for (size_t c = 0; c < 4; ++c)
            for (int y = 0; y < side; ++y) {
                const int16_t* const from = reference.row(c, y);
                const int16_t* const to = frame.row(c, y);
                float* const out = &merged[c][size_t(side * y)];
                along_block([&](int x) { out[x] += float(from[x]) + share * (float(to[x]) - float(from[x])); });
            }
    }
}

void transpose(Block& block) {
    for (size_t y = 0; y < side; ++y)
        for (size_t x = 0; x < y; ++x) std::swap(block[side * y + x], block[side * x + y]);
}

template <void (*columns)(const float*, float*)> void both_ways(Block& block) {
    columns(block.data(), block.data());
    transpose(block);
    columns(block.data(), block.data());
}

Block frequencies(const Tile& tile, size_t c) {
    Block block = samples(tile, c);
    both_ways<brivex_dct16_columns>(block);
    return block;
}

// The same for each frequency by itself: what a frame shows clearly enough is taken, though the rest may differ.
void merge_frequencies(const brivex_fusion_body& body, int ty, int tx, Blocks& merged) {
    const Tile reference_tile = body.tile(0, ty, tx);
    const std::array<float, 4> variance = body.variance(reference_tile);
    Blocks reference, frame;
    for (size_t c = 0; c < 4; ++c) merged[c] = reference[c] = frequencies(reference_tile, c);
    for (int i = 1; i < body.work.count; ++i) {
        const Tile tile = body.tile(i, ty, tx);
        Block share;
        share.fill(1);
        for (size_t c = 0; c < 4; ++c) {
            const float noise = variance[c] * tile.weight;
            frame[c] = frequencies(tile, c);
            for (size_t k = 0; k < area; ++k) {
                const float difference = frame[c][k] - reference[c][k];
                share[k] = std::min(share[k], noise / (noise + difference * difference));
            }
        }
        for (size_t c = 0; c < 4; ++c)
            for (size_t k = 0; k < area; ++k)
                merged[c][k] += reference[c][k] + share[k] * (frame[c][k] - reference[c][k]);
    }
    for (Block& block : merged) both_ways<brivex_idct16_columns>(block);
}

// Every second tile of a row: these don't overlap.
template <void (*merge)(const brivex_fusion_body&, int, int, Blocks&)>
void fuse_tiles(const brivex_fusion_body& body, OutF accum, int ty, int first) {
    const auto& window = body.work.window;
    Blocks merged;
    for (int tx = first; tx < body.work.matchgrid[0].cols; tx += 2) {
        merge(body, ty, tx, merged);
        for (int c = 0; c < 4; ++c)
            for (int y = 0; y < side; ++y) {
                const float* const in = &merged[size_t(c)][size_t(side * y)];
                float* const out = &plane_of(accum, c)(8 * ty + y, 8 * tx);
                along_block([&](int x) { out[x] += in[x] * window[size_t(y)][size_t(x)]; });
            }
    }
}
constexpr auto brivex_fuse_tiles_spatial = fuse_tiles<merge_samples>;
constexpr auto brivex_fuse_tiles_dct = fuse_tiles<merge_frequencies>;
}

// Rows of tiles overlap with the next ones alone, so all even rows can run at once, and then all odd ones. Each place
// gets its four tiles in the same order, however the rows are spread.
void brivex_fusion(qm_brivex_work& work) {
    work.accum = qm::matrix(work.planes[0].rows, work.planes[0].cols, CV_32FC1);
    work.accum.setTo(0);
    const brivex_fusion_body body(work);
    const auto fuse = work.spatial ? brivex_fuse_tiles_spatial : brivex_fuse_tiles_dct;
    const int rows = work.matchgrid[0].rows;
    for (const int odd : {0, 1})
        each_in_turn(0, (rows + 1 - odd) / 2, [&](int i) {
            for (const int first : {0, 1}) fuse(body, work.accum, 2 * i + odd, first);
        });
}
