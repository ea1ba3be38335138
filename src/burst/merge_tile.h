// Merges one tile of a burst: each frame counts by how well it agrees with the reference around each place. Where the
// frames give little support, a place borrows from its neighbours in the merged tile instead.
//
//     TileWorkspace work(memory, largest_tile);
//     int status = QHDRP_MergeTile(merge, {0, 0, 144, 108}, work);
//
// Places and sizes count quads: the 2 x 2 samples of a Bayer cell. Weights are decided for 2 x 2 quads together.
#pragma once
#include <array>
#include <span>

#include "burst/fetch.h"
#include "burst/guide.h"
#include "burst/weight_lut.h"
#include "common/buffer.h"

// How guides are made, and how much support a place wants: both by the noise.
struct MergeNoiseLevels {
    int guide_radius;      // 0 … 2, as make_guide takes it
    int support;           // 32 … 100
};

// What the tiles of one merge share, and only read.
struct MergeWorkRecord {
    std::span<const In16> frames;                  // of one size
    std::span<const QHDRP_Transform> transforms;   // one for each frame
    int reference;
    int depth, pattern;                            // of the samples
    std::array<int32_t, 4> black;                  // of each site
    float gain;                                    // about the black level
    const uint8_t* tone_lut;
    const GuideTone* guide_tone;
    const uint8_t* weight_lut;
    MergeNoiseLevels levels;
    int DiffTor;                                   // differences of smoothed guides that don't count
    bool by_structure;                             // a frame counts by how sharp it is, too
    float strength;                                // 0 … : how strictly support is judged
    Out16 out;                                     // 14 bits
    Out16 weight_sums;                             // of the other frames, for each 2 x 2 quads; may be empty
};

// Buffers for tiles up to a size, margins not counted.
struct TileWorkspace {
    TileWorkspace(MemMgrHandle memory, cv::Size largest);

    cv::Size capacity;                             // with margins
    Buffer<uint16_t> reference, frame;             // taken apart into colour planes, like guides and sums
    Buffer<uint8_t> reference_guide, guide;
    Buffer<uint8_t> green, map;
    Buffer<uint32_t> sums;                         // of the weighted samples
    Buffer<uint16_t> weights;                      // their weights, for each 2 x 2 quads
    Buffer<uint16_t> support;                      // of the other frames, for each 4 x 4 quads
    Buffer<uint8_t> differences;
    Buffer<uint8_t> reference_structure, structure, structure_planes;
    Buffer<uint32_t> scratch;
};

// 4, and nothing is written, when the tile is too large for the workspace.
int QHDRP_MergeTile(const MergeWorkRecord& merge, cv::Rect tile, TileWorkspace& work);
