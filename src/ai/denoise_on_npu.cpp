// The road through the neural runtime: its instances share the tiles, which the processor converts with tables.
// In split mode the GPU net takes the last of them in the same way.
#include <algorithm>
#include <cmath>

#include "ai/denoise_run.h"
#include "common/fixed_point.h"

namespace {
constexpr size_t levels = 65536;

// Samples to the gamma domain and back. Each table has an entry for every 16-bit word.
struct ToneTables {
    ToneTables(float gain, uint32_t input_depth, uint32_t output_depth)
        : real(nullptr, levels), there(nullptr, levels), back(nullptr, levels) {
        const double white = (1 << input_depth) - 1, white_out = (1 << output_depth) - 1;
        for (size_t i = 0; i <= size_t(white); ++i)
            real[i] = float(std::pow(std::min(double(gain) * double(i), white) / white, 0.45454545454545453));
        std::fill(real.begin() + size_t(white) + 1, real.end(), real[size_t(white)]);
        for (size_t i = 0; i < levels; ++i) {
            there[i] = to_int<uint16_t>(double(real[i]) * 65535.0);
            const double sample = white_out * std::pow(double(i) / 65535.0, 2.2) / double(gain);
            back[i] = to_int<uint16_t>(std::min(sample, white_out));
        }
    }
    Buffer<float> real;             // the gamma domain as 0 … 1
    Buffer<uint16_t> there, back;   // ... and as 0 … 65535
};

// Tiles are read from the image and written into the run's working image, both in the network's order of colours.
struct Conversion {
    DenoiseRun& run;
    In16 image;
    const ToneTables* tones[4];  // for the samples of the network's cell
};

// Calls each(cell, sites) for the cells of a row of a tile, from one column up to another; sites are the places of the
// cell's four samples in the frame. Quad sensors have samples of one colour side by side: their cells interlock.
template <class Each> void each_cell(const Conversion& frame, DenoiseTile tile, int y, int from, int to, Each&& each) {
    const bool quad = frame.run.family == ai_quad_rggb;
    const auto place = [&](int cell) { return quad ? 4 * (cell / 2) + cell % 2 : 2 * cell; };
    const int apart = quad ? 2 : 1;
    const ptrdiff_t pitch = frame.image.pitch, start = (2 * tile.row + place(y)) * pitch + 2 * tile.column;
    for (int x = from; x < to; ++x) {
        const ptrdiff_t top = start + place(x), bottom = top + apart * pitch;
        const ptrdiff_t sites[] = {top, top + apart, bottom, bottom + apart};
        each(size_t(y * tile_side + x), sites);
    }
}

// Calls take(cell, channel, tables, sample) for all samples of a tile.
template <class Take> void read_tile(const Conversion& frame, int index, Take&& take) {
    const DenoiseTile tile = frame.run.burst.grid.tile(index);
    for (int y = 0; y < tile_side; ++y)
        each_cell(frame, tile, y, 0, tile_side, [&](size_t cell, const ptrdiff_t (&sites)[4]) {
            for (size_t k = 0; k < 4; ++k) take(cell, k, *frame.tones[k], frame.image.data[sites[k]]);
        });
}

// Writes the part of the frame that belongs to a tile, from result(cell, channel) in the gamma domain.
template <class Result> void write_tile(const Conversion& frame, int index, Result&& result) {
    const DenoiseRun& run = frame.run;
    const DenoiseTile tile = run.burst.grid.tile(index);
    for (int y = tile.top; y < tile.bottom; ++y)
        each_cell(frame, tile, y, tile.left, tile.right, [&](size_t cell, const ptrdiff_t (&sites)[4]) {
            for (size_t k = 0; k < 4; ++k) {
                const float v = run.burst.noise[cell] + result(cell, k);
                run.working.data[sites[k]] = frame.tones[k]->back[to_int<uint16_t>(v * 65535.0f)];
            }
        });
}

void AIDenoise_NpuPreTile(const Conversion& frame, int tile, uint16_t* slot) {
    read_tile(frame, tile, [&](size_t cell, size_t k, const ToneTables& tones, uint16_t sample) {
        slot[4 * cell + k] = tones.there[sample] >> 1;
    });
}

void AIDenoise_NpuPostTile(const Conversion& frame, int tile, const uint16_t* slot) {
    const float scale = output_scale(frame.run.handle.model);
    write_tile(frame, tile, [&](size_t cell, size_t k) { return scale * float(int16_t(slot[4 * cell + k])); });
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

// The tiles from first up to end through one network, while the pool converts their neighbours. After a failure nobody
// needs the others.
template <class Prepare, class Infer, class Finish>
void one_after_another(DenoiseRun& run, TaskPool* pool, int first, int end, Prepare prepare, Infer infer,
                       Finish finish) {
    if (first == end) return;
    prepare(first);
    for (int tile = first; tile < end; ++tile) {
        if (!run.goes_on()) return;
        const Beside next(pool, [&] { if (tile + 1 < end) prepare(tile + 1); });
        const Beside last(pool, [&] { if (tile > first) finish(tile - 1); });
        if (const int status = infer(tile)) return run.fail(status);
    }
    finish(end - 1);
}

// Tiles take turns in two slots.
template <class T> T* slot_of(int tile, T* slots) { return slots + size_t(tile % 2) * tile_samples; }

void AIDenoise_NpuWorker(const Conversion& frame, uint32_t index, int first, int end) {
    const AIDenoiseHandle::Instance& instance = frame.run.handle.instances[index];
    uint16_t* const inputs = frame.run.burst.slots->input() + 2 * index * tile_samples;
    uint16_t* const outputs = frame.run.burst.slots->output() + 2 * index * tile_samples;
    const auto prepare = [&](int tile) { AIDenoise_NpuPreTile(frame, tile, slot_of(tile, inputs)); };
    const auto infer = [&](int tile) {
        NpuRunParam param = {.inputNum = 1, .outputNum = 1, .inputs = {}, .outputs = {}};
        param.inputs[0] = {npu_16_bit, {4, tile_side, tile_side}, slot_of(tile, inputs)};
        param.outputs[0] = {npu_16_bit, {4, tile_side, tile_side}, slot_of(tile, outputs)};
        return mcMorlinetMTK_NPURun(instance.network, 1, &param);
    };
    const auto finish = [&](int tile) { AIDenoise_NpuPostTile(frame, tile, slot_of(tile, outputs)); };
    one_after_another(frame.run, instance.pool, first, end, prepare, infer, finish);
}

// The GPU net's share in split mode, as planes of floats.
void split_worker(const Conversion& frame, int first, int end) {
    const AIDenoiseHandle& handle = frame.run.handle;
    const AIDenoiseHandle::Burst& burst = frame.run.burst;
    const auto input = [&](int tile) { return slot_of(tile, burst.split_input.data()); };
    const auto output = [&](int tile) { return slot_of(tile, burst.split_output.data()); };
    const auto prepare = [&](int tile) {
        read_tile(frame, tile, [planes = input(tile)](size_t cell, size_t k, const ToneTables& tones, uint16_t sample) {
            planes[k * tile_cells + cell] = tones.real[sample];
        });
    };
    const auto infer = [&](int tile) {
        TarnNet* const net = handle.gpu_net.net();
        const int status =
            AIDenoise_SetNetIO(net, tile_side, tile_side, handle.model, nullptr, input(tile), output(tile));
        return status ? status : run_gpu_net(net);
    };
    const auto finish = [&](int tile) {
        write_tile(frame, tile, [planes = output(tile)](size_t cell, size_t k) {
            return planes[k * tile_cells + cell];
        });
    };
    one_after_another(frame.run, handle.split_pool, first, end, prepare, infer, finish);
}

struct InstanceTask {
    const Conversion* frame;
    uint32_t index;
    int first, end;
};

void* AIDenoise_NpuTask(void* argument) {
    const auto& [frame, index, first, end] = *static_cast<InstanceTask*>(argument);
    AIDenoise_NpuWorker(*frame, index, first, end);
    return nullptr;
}

// The GPU's share falls to the calling thread, which would only wait.
void share_out_tiles(const Conversion& frame) {
    const AIDenoiseHandle& handle = frame.run.handle;
    const int tiles = frame.run.burst.grid.count(), npu_tiles = tiles - frame.run.burst.gpu_tiles;
    const int instances = int(handle.instance_count);
    InstanceTask tasks[std::tuple_size_v<decltype(handle.instances)>];
    int32_t ids[std::size(tasks)];
    for (int i = 0; i < instances; ++i) {
        tasks[i] = {&frame, uint32_t(i), npu_tiles * i / instances, npu_tiles * (i + 1) / instances};
        ids[i] = TaskPool_Submit(handle.pool, AIDenoise_NpuTask, &tasks[i]);
        if (ids[i] < 0) AIDenoise_NpuTask(&tasks[i]);
    }
    split_worker(frame, npu_tiles, tiles);
    for (int i = 0; i < instances; ++i) TaskPool_Wait(handle.pool, ids[i]);
}
}

void denoise_on_npu(DenoiseRun& run) {
    const Out16 image(run.burst.image.data(), run.working.rows, run.working.cols);
    Conversion frame{.run = run, .image = image, .tones = {}};
    std::optional<ToneTables> tables[4];
    for (size_t k = 0; k < 4; ++k) {
        const auto same = size_t(std::find(run.gains.begin(), run.gains.begin() + k, run.gains[k]) - run.gains.begin());
        if (same == k) tables[k].emplace(run.gains[k], run.param.input_depth, run.param.output_depth);
        frame.tones[k] = &*tables[same];
    }

    AIDenoise_FlipBayer(run.working, image, run.param.bayer, run.family);
    share_out_tiles(frame);
    // The tiles have overwritten the frame, but the image still holds what came in: after a failure that goes back.
    if (run.status == ok) std::copy_n(run.working.data, run.burst.image.size(), image.data);
    AIDenoise_FlipBayer(image, run.working, run.param.bayer, run.family);
}
