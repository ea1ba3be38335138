/*
 * Cuts the picture into a grid of tiles and merges them on several threads. Each worker owns a
 * workspace and draws tiles from a list through an atomic counter until none is left, while the
 * merge record is shared. With region_worker set, the middle tiles go to a list and a worker of
 * their own, whose failure is also reported apart. The first failure in a list becomes its status
 * but doesn't stop the remaining tiles.
 */
#include "burst/merge_tiles.h"

#include <atomic>
#include <cstdio>
#include <vector>

#include "common/fixed_point.h"
#include "common/thread.h"

namespace {
constexpr size_t worker_count = 8;
const cv::Rect middle_tiles(3, 5, 8, 4);       // of a grid of 14 x 14; a smaller one has fewer of them

// How one side of the picture is cut. The last tile takes what is left.
struct Side {
    int length, tiles, step;   // quads

    // 1034 quads give a step of 73 + 2 rounded down to 72, and the last of 14 tiles takes 1034 −
    // 936 = 98, more than a step. At 365 the step is 28 and 1 quad is left for the last; at 364
    // none would be.
    explicit Side(int quads) : length(quads), tiles(14), step((quads / tiles + 2) & ~3) {
        if (quads > 364) return;               // below, fourteen such steps can be too many
        step = 32;
        tiles = (quads + step - 1) / step;
    }
    int size(int i) const { return i + 1 < tiles ? step : length - i * step; }
    int largest() const { return std::max(step, size(tiles - 1)); }
};

// Tiles for whoever comes first, from the last one on.
struct TileList {
    std::vector<cv::Rect> tiles;
    std::atomic<size_t> taken = 0;
    std::atomic<int> status = ok;              // the first failure

    void fail(int failure) {
        int none = ok;
        status.compare_exchange_strong(none, failure);
    }
};

struct Worker {
    const MergeWorkRecord& merge;
    TileList& list;
    TileWorkspace work;
    ThreadHandle thread = nullptr;
};

void* QHDRP_TileWorker(void* argument) {
    Worker& worker = *static_cast<Worker*>(argument);
    TileList& list = worker.list;
    // The first draw yields 1, so 3 tiles are taken as indexes 2, 1, 0, and a fourth draw ends the
    // loop.
    for (size_t taken = ++list.taken; taken <= list.tiles.size(); taken = ++list.taken) {
        const int status = QHDRP_MergeTile(worker.merge, list.tiles[list.tiles.size() - taken], worker.work);
        if (status != ok) list.fail(status);
    }
    return nullptr;
}
}

int staged_threshold(float gain) {
    const int whole = to_int(gain);
    return whole < 10 ? 10 : whole > 255 ? 50 : 10 + (whole - 10) / 8;
}

MergeNoiseLevels QHDRP_MergeNoiseLevels(float sigma, float gain) {
    const int g = to_int(gain * 50);
    int support = 32;
    // Support rises with the gain and then falls: gain 4 gives 37, gain 8 gives 48 and gain 10
    // gives 45, before half of sigma is added.
    if (g > 100 && g <= 400) support += (16 * g - 1450) / 300;
    else if (g > 400 && g <= 800) support = 48 + (6600 - 16 * g) / 400;
    return {gain < 6 ? 0 : gain < 10 ? 1 : 2, std::clamp(to_int(0.5f * sigma + float(support)), 32, 100)};
}

int QHDRP_MergeTiles(MemMgrHandle memory, const MergeWorkRecord& merge, bool region_worker, int& Error_HVX) {
    return guarded([&] {
        const Side across(merge.out.cols / 2), down(merge.out.rows / 2);
        TileList shared, region;
        for (int y = 0; y < down.tiles; ++y)
            for (int x = 0; x < across.tiles; ++x) {
                TileList& list = region_worker && middle_tiles.contains({x, y}) ? region : shared;
                list.tiles.emplace_back(x * across.step, y * down.step, across.size(x), down.size(y));
            }

        const cv::Size largest(across.largest(), down.largest());
        std::vector<Worker> workers;
        if (region_worker) workers.push_back({merge, region, {memory, largest}});
        for (size_t i = 0; i < worker_count; ++i) workers.push_back({merge, shared, {memory, largest}});

        // Threads start once the vector is complete, as push_back can move the workers and each
        // thread holds a pointer to its own.
        for (Worker& worker : workers) {
            worker.thread = QHDRP_CreateThread(QHDRP_TileWorker, &worker);
            if (!worker.thread) shared.fail(keep_reason(no_thread, "a worker of the merge can't be started"));
        }
        for (const Worker& worker : workers) {
            QHDRP_JoinThread(worker.thread);
            QHDRP_ReleaseThread(worker.thread);
        }
        // Read after the join, when its worker has finished. A failure already in the shared list
        // stays the one returned.
        if (region.status != ok) {
            Error_HVX = region.status;
            std::printf("pHDRPHandle->Error_HVX = %d\n", Error_HVX);
            shared.fail(Error_HVX);
        }
        return shared.status.load();
    });
}
