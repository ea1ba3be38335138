// One frame through the networks: cut into tiles, which the instances share, and put together again.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>

#include "ai/denoise_handle.h"
#include "common/fixed_point.h"
#include "platform/log.h"

namespace {
constexpr size_t levels = 65536;

// Samples to the gamma domain, 0 … 65535, and back. Both tables have an entry for every 16-bit word.
struct ToneTables {
    ToneTables(float gain, uint32_t input_depth, uint32_t output_depth) : there(nullptr, levels), back(nullptr, levels) {
        const double white = (1 << input_depth) - 1, white_out = (1 << output_depth) - 1;
        for (size_t i = 0; i <= size_t(white); ++i) {
            const float v = float(std::pow(std::min(double(gain) * double(i), white) / white, 0.45454545454545453));
            there[i] = to_int<uint16_t>(double(v) * 65535.0);
        }
        std::fill(there.begin() + size_t(white) + 1, there.end(), there[size_t(white)]);
        for (size_t i = 0; i < levels; ++i)
            back[i] = to_int<uint16_t>(std::min(white_out * std::pow(double(i) / 65535.0, 2.2) / double(gain), white_out));
    }
    Buffer<uint16_t> there, back;
};

// One frame on its way through the networks.
struct Run {
    const AIDenoiseHandle& handle;
    const AIDenoiseHandle::Burst& burst;
    In16 image;                  // what the network sees ...
    Out16 result;                // ... and gives, in its own order of colours
    bool quad;
    const ToneTables* tones[4];  // for the samples of the network's cell
    VrlCancelCallback cancel_callback;
    void* cancel_user_data;

    std::atomic<int> status = ok;
    std::mutex asking{};         // callers expect two threads in their callback at most, the driver's included

    bool goes_on() {
        const std::lock_guard lock(asking);
        if (status == ok && cancel_callback && cancel_callback(0, nullptr, cancel_user_data) == cancelled) {
            __android_log_print(log_priority_info, ai_denoise_tag, "QAD POINT MERR_USER_CANCEL==True\n");
            status = cancelled;
        }
        return status == ok;
    }
};

// Calls each(cell, sites) for the cells of a row of a tile, from one column up to another; sites are the places of the
// cell's four samples in the frame. Quad sensors have samples of one colour side by side: their cells interlock.
template <class Each> void each_cell(const Run& run, int tile, int y, int from, int to, Each&& each) {
    const auto place = [&](int cell) { return run.quad ? 4 * (cell / 2) + cell % 2 : 2 * cell; };
    const int apart = run.quad ? 2 : 1;
    const TileAxis &down = run.burst.down, &across = run.burst.across;
    const ptrdiff_t pitch = run.image.pitch;
    const ptrdiff_t start = (2 * down.origin(tile / across.count) + place(y)) * pitch + 2 * across.origin(tile % across.count);
    for (int x = from; x < to; ++x) {
        const ptrdiff_t top = start + place(x), bottom = top + apart * pitch;
        const ptrdiff_t sites[] = {top, top + apart, bottom, bottom + apart};
        each(y * tile_side + x, sites);
    }
}

void AIDenoise_NpuPreTile(const Run& run, int tile, uint16_t* slot) {
    for (int y = 0; y < tile_side; ++y)
        each_cell(run, tile, y, 0, tile_side, [&](int cell, const ptrdiff_t (&sites)[4]) {
            for (int k = 0; k < 4; ++k) slot[4 * cell + k] = run.tones[k]->there[run.image.data[sites[k]]] >> 1;
        });
}

void AIDenoise_NpuPostTile(const Run& run, int tile, const uint16_t* slot) {
    const TileAxis &down = run.burst.down, &across = run.burst.across;
    const int row = tile / across.count, column = tile % across.count;
    const float scale = output_scale(run.handle.model);
    for (int y = down.begin(row); y < down.end(row); ++y)
        each_cell(run, tile, y, across.begin(column), across.end(column), [&](int cell, const ptrdiff_t (&sites)[4]) {
            for (int k = 0; k < 4; ++k) {
                const float v = run.burst.noise[size_t(cell)] + scale * float(int16_t(slot[4 * cell + k]));
                run.result.data[sites[k]] = run.tones[k]->back[size_t(std::clamp(v, 0.0f, 1.0f) * 65535.0f)];
            }
        });
}

// Work that a pool does until the end of the block. A pool that can't take it leaves it to the caller.
template <class Work> class Beside {
public:
    Beside(TaskPool* pool, Work work) : pool(pool), work(work), task(TaskPool_Submit(pool, run, this)) {
        if (task < 0) this->work();
    }
    Beside(const Beside&) = delete;
    ~Beside() { TaskPool_Wait(pool, task); }

private:
    static void* run(void* self) {
        static_cast<Beside*>(self)->work();
        return nullptr;
    }
    TaskPool* const pool;
    Work work;
    const int32_t task;
};

// The tiles from first up to end, one after another, on one instance. After a failure nobody needs the others.
void AIDenoise_NpuWorker(Run& run, uint32_t index, int first, int end) {
    if (first == end) return;
    const auto& [network, pool] = run.handle.instances[index];
    const auto slot = [&](const Buffer<uint16_t>& slots, int tile) { return slots.data() + (2 * index + size_t(tile % 2)) * slot_words; };
    const auto prepare = [&](int tile) { AIDenoise_NpuPreTile(run, tile, slot(run.burst.input, tile)); };
    const auto finish = [&](int tile) { AIDenoise_NpuPostTile(run, tile, slot(run.burst.output, tile)); };

    prepare(first);
    for (int tile = first; tile < end; ++tile) {
        if (!run.goes_on()) return;
        const Beside next(pool, [&] { if (tile + 1 < end) prepare(tile + 1); });
        const Beside last(pool, [&] { if (tile > first) finish(tile - 1); });
        NpuRunParam param = {.inputNum = 1, .outputNum = 1, .inputs = {}, .outputs = {}};
        param.inputs[0] = {npu_16_bit, {4, tile_side, tile_side}, slot(run.burst.input, tile)};
        param.outputs[0] = {npu_16_bit, {4, tile_side, tile_side}, slot(run.burst.output, tile)};
        if (const int status = mcMorlinetMTK_NPURun(network, 1, &param)) {
            int none = ok;
            run.status.compare_exchange_strong(none, status);   // a cancelled run stays cancelled
            return;
        }
    }
    finish(end - 1);
}

// Turns a frame so that its colours lie as in another order. The same call turns it back.
void AIDenoise_FlipBayer(In16 source, Out16 destination, int order, int target) {
    constexpr int red_row[] = {1, 0, 0, 1}, red_column[] = {1, 0, 1, 0};   // of each AIDenoiseBayer
    const bool same_kind = order / 4 == target / 4;
    const bool rows = same_kind && red_row[order % 4] != red_row[target % 4];
    const bool columns = same_kind && red_column[order % 4] != red_column[target % 4];
    for (int y = 0; y < source.rows; ++y) {
        const auto from = source.row(rows ? source.rows - 1 - y : y);
        const auto to = destination.row(y).begin();
        if (columns) std::reverse_copy(from.begin(), from.end(), to);
        else std::copy(from.begin(), from.end(), to);
    }
}

// Continues a frame to the right and downwards by its mirror image. Whole cells are mirrored: their colours stay in
// place. A small frame is mirrored back and forth.
void extend(In16 frame, Out16 larger, int cell) {
    const auto mirrored = [&](int at, int side) {
        const int cells = side / cell, i = at / cell % (2 * cells);
        return (i < cells ? i : 2 * cells - 1 - i) * cell + at % cell;
    };
    for (int y = 0; y < larger.rows; ++y)
        for (int x = 0; x < larger.cols; ++x) larger(y, x) = frame(mirrored(y, frame.rows), mirrored(x, frame.cols));
}

void copy(In16 from, Out16 to) {
    for (int y = 0; y < to.rows; ++y) std::copy_n(from.row(y).begin(), to.cols, to.row(y).begin());
}

struct InstanceTask {
    Run* run;
    uint32_t index;
};

void* AIDenoise_NpuTask(void* argument) {
    const auto& [run, index] = *static_cast<InstanceTask*>(argument);
    const int tiles = run->burst.down.count * run->burst.across.count, instances = int(run->handle.instance_count);
    AIDenoise_NpuWorker(*run, index, tiles * int(index) / instances, tiles * int(index + 1) / instances);
    return nullptr;
}

int AIDenoise_Run(const AIDenoiseHandle& handle, const AIDenoiseParam& param, Out16 frame, VrlCancelCallback cancel_callback,
                  void* cancel_user_data) {
    const AIDenoiseHandle::Burst& burst = *handle.burst;
    const bool green_first = handle.model == 3451 || handle.model == 3364;
    const int target = green_first ? ai_grbg : param.bayer > ai_gbrg ? ai_quad_rggb : ai_rggb;
    const bool quad = target == ai_quad_rggb;
    const Out16 image(burst.image.data(), 2 * burst.down.cells, 2 * burst.across.cells);

    Buffer<uint16_t> extended;
    Out16 working = frame;
    if (frame.rows < image.rows || frame.cols < image.cols) {
        extended = {nullptr, burst.image.size()};
        working = Out16(extended.data(), image.rows, image.cols);
        extend(frame, working, quad ? 4 : 2);
    }

    Run run{.handle = handle, .burst = burst, .image = image, .result = working, .quad = quad, .tones = {},
            .cancel_callback = cancel_callback, .cancel_user_data = cancel_user_data};
    const float r = param.red_gain, g = param.green_gain, b = param.blue_gain;
    const std::array<float, 4> gains = green_first ? std::array{g, r, b, g} : std::array{r, g, g, b};
    std::vector<ToneTables> tables;
    tables.reserve(4);
    for (size_t k = 0; k < 4; ++k) {
        const auto same = size_t(std::find(gains.begin(), gains.begin() + k, gains[k]) - gains.begin());
        run.tones[k] = same < k ? run.tones[same] : &tables.emplace_back(gains[k], param.input_depth, param.output_depth);
    }

    AIDenoise_FlipBayer(working, image, param.bayer, target);
    InstanceTask tasks[std::tuple_size_v<decltype(handle.instances)>];
    int32_t ids[std::size(tasks)];
    for (uint32_t i = 0; i < handle.instance_count; ++i) {
        tasks[i] = {&run, i};
        ids[i] = TaskPool_Submit(handle.pool, AIDenoise_NpuTask, &tasks[i]);
        if (ids[i] < 0) AIDenoise_NpuTask(&tasks[i]);
    }
    for (uint32_t i = 0; i < handle.instance_count; ++i) TaskPool_Wait(handle.pool, ids[i]);

    // The tiles have overwritten the frame, but the image still holds what came in: after a failure that goes back.
    if (run.status == ok) copy(working, image);
    AIDenoise_FlipBayer(image, working, param.bayer, target);
    if (extended) copy(working, frame);
    return run.status;
}
}

int AIDenoise_Process(AIDenoiseHandle* handle, const AIDenoiseParam* param, uint16_t* frame, VrlCancelCallback cancel_callback,
                      void* cancel_user_data) {
    return guarded([&] {
        if (!handle) return int{ok};
        require(handle->burst, not_set_up);
        const auto possible = [](uint32_t depth) { return depth >= 1 && depth <= 16; };
        require(frame && possible(param->input_depth) && possible(param->output_depth), bad_argument);
        require(param->height == handle->burst->height && param->width == handle->burst->width, bad_argument);
        require(param->bayer >= ai_bggr && param->bayer <= ai_quad_gbrg, bad_argument);
        require(param->bayer <= ai_gbrg || (param->height % 4 == 0 && param->width % 4 == 0), bad_argument);
        return AIDenoise_Run(*handle, *param, Out16(frame, param->height, param->width), cancel_callback, cancel_user_data);
    });
}
