// What the AI denoise keeps: its networks from set-up to release, and the buffers of a burst.
//
// The frame is cut into overlapping tiles. Tiles count cells of 2 x 2 samples, widths and heights of frames samples.
#pragma once
#include <array>
#include <optional>

#include "ai/ai.h"
#include "ai/npu_client.h"
#include "common/buffer.h"
#include "common/task_pool.h"
#include "common/view.h"

constexpr int tile_side = 544, tile_overlap = 32, tile_step = tile_side - tile_overlap;   // cells
constexpr size_t tile_cells = size_t{tile_side} * tile_side;
constexpr size_t slot_words = 4 * tile_cells;

// The tiles along one side of the frame. The last one ends where the frame ends; each writes the cells between the
// middles of its overlaps, so that every cell belongs to one tile.
struct TileAxis {
    int cells, count;

    explicit TileAxis(int samples) : cells(samples / 2), count((cells - tile_overlap - 1 + tile_step) / tile_step) {}
    int origin(int tile) const { return tile + 1 < count ? tile * tile_step : cells - tile_side; }
    int begin(int tile) const { return tile ? tile * tile_step + tile_overlap / 2 - origin(tile) : 0; }   // inside the tile
    int end(int tile) const { return tile + 1 < count ? tile_side - tile_overlap / 2 : tile_side; }
};

struct AIDenoiseHandle {
    AIDenoiseHandle() = default;
    AIDenoiseHandle(const AIDenoiseHandle&) = delete;
    ~AIDenoiseHandle();

    int32_t model = 0;
    bool add_noise = false;
    uint32_t instance_count = 0;
    TaskPool* pool = nullptr;              // a worker for each instance
    struct Instance {
        NPU_handle* network = nullptr;
        TaskPool* pool = nullptr;          // prepares the next tile and finishes the last one beside the network
    };
    std::array<Instance, 4> instances;

    struct Burst {
        int32_t height, width;             // of its frames
        TileAxis down, across;
        Buffer<uint16_t> image;            // the frame as the network sees it: at least one tile large, red first
        Buffer<uint16_t> input, output;    // two slots for each instance
        Buffer<float> noise;               // one tile, in the gamma domain
    };
    std::optional<Burst> burst;
};

// What one step of the network's output stands for.
float output_scale(int model);

constexpr const char* ai_denoise_tag = "Nor_AIDenoise_L2";   // in the phone's log
