#include "burst/merge_tiles.h"

#include <atomic>
#include <vector>

#include "common/fixed_point.h"
#include "common/thread.h"

namespace {
constexpr size_t worker_count = 8;

// How one side of the picture is cut. The last tile takes what is left.
struct Side {
    int length, tiles, step;   // quads

    explicit Side(int quads) : length(quads), tiles(14), step((quads / tiles + 2) & ~3) {
        if (quads > 364) return;               // below, fourteen such steps can be too many
        step = 32;
        tiles = (quads + step - 1) / step;
    }
    int size(int i) const { return i + 1 < tiles ? step : length - i * step; }
    int largest() const { return std::max(step, size(tiles - 1)); }
};

struct Worker {
    const MergeWorkRecord& merge;
    const Side &across, &down;
    std::atomic<int>& left;                    // tiles that nobody has taken yet
    TileWorkspace work;
};

void* QHDRP_TileWorker(void* argument) {
    Worker& worker = *static_cast<Worker*>(argument);
    const Side &across = worker.across, &down = worker.down;
    for (int i = --worker.left; i >= 0; i = --worker.left) {
        const int x = i % across.tiles, y = i / across.tiles;
        QHDRP_MergeTile(worker.merge, {x * across.step, y * down.step, across.size(x), down.size(y)}, worker.work);
    }
    return nullptr;
}
}

MergeNoiseLevels QHDRP_MergeNoiseLevels(float sigma, float gain) {
    const int g = to_int(gain * 50);
    int support = 32;
    if (g > 100 && g <= 400) support += (16 * g - 1450) / 300;
    else if (g > 400 && g <= 800) support = 48 + (6600 - 16 * g) / 400;
    return {gain < 6 ? 0 : gain < 10 ? 1 : 2, std::clamp(to_int(0.5f * sigma + float(support)), 32, 100)};
}

int QHDRP_MergeTiles(MemMgrHandle memory, const MergeWorkRecord& merge) {
    return guarded([&] {
        const Side across(merge.out.cols / 2), down(merge.out.rows / 2);
        std::atomic<int> left = across.tiles * down.tiles;
        const cv::Size largest(across.largest(), down.largest());
        std::vector<Worker> workers;
        for (size_t i = 0; i < worker_count; ++i) workers.push_back({merge, across, down, left, {memory, largest}});

        int status = ok;
        ThreadHandle threads[worker_count];
        for (size_t i = 0; i < worker_count; ++i) {
            threads[i] = QHDRP_CreateThread(QHDRP_TileWorker, &workers[i]);
            if (!threads[i]) status = no_thread;
        }
        for (const ThreadHandle thread : threads) {
            QHDRP_JoinThread(thread);
            QHDRP_ReleaseThread(thread);
        }
        return status;
    });
}
