#include "ai/runtime/strips.h"

#include <algorithm>
#include <cmath>

#include "ai/host_tensor.h"
#include "common/fixed_point.h"
#include "common/thread.h"

namespace {
constexpr int spare_rows = 16;        // on each inner side of a strip: computed, but wrong
// A cell's bits depend on its place in the network's strides, and in the blocks that the engine's kernels work in.
constexpr int origin_multiple = 8;
constexpr int longest_side = 4096;

using Dims = std::array<int32_t, dimensions>;
}

// Every so manyth strip of a tile.
struct Strips::Job {
    const Strips* strips;
    int worker;
    const int16_t* in;
    int16_t* out;
    int status;

    static void* run(void* self) {
        auto& [strips, worker, in, out, status] = *static_cast<Job*>(self);
        for (int strip = worker; strip < strips->count_ && status == tarn_ok; strip += strips->worker_count_)
            status = strips->run_strip(strips->workers_[size_t(worker)], strip, in, out);
        return nullptr;
    }
};

Strips::Strips(const TileNetwork& network)
    : tile_rows_(network.rows), row_words_(size_t(network.columns) * tile_channels) {
    const auto possible = [](int side) { return side > 0 && side <= longest_side; };
    require(possible(network.rows) && possible(network.columns), tarn_mismatch);
    const auto open = [&](Worker& worker) {
        if (const int status = worker.model.open(nullptr, network.graph, network.weights)) throw Fault(status);
        return worker.model.net();
    };

    TarnNet* const net = open(workers_[0]);
    Dims in = {}, out = {};
    Tarn_Net_GetInputDims(net, 0, in.data(), dimensions);
    Tarn_Net_GetOutputDims(net, 0, out.data(), dimensions);
    require(Tarn_Net_GetInfo(net, info_backend) == uint32_t(TarnBackendId::cpu), tarn_mismatch);
    require(in == out && in[dim_n] == 1 && in[dim_c] == tile_channels && in[dim_w] == network.columns, tarn_mismatch);
    strip_rows_ = in[dim_h];
    if (strip_rows_ != tile_rows_) {
        require(strip_rows_ > 2 * spare_rows && strip_rows_ < tile_rows_, tarn_mismatch);
        require(strip_rows_ % origin_multiple == 0 && tile_rows_ % origin_multiple == 0, tarn_mismatch);
        count_ = 1 + (tile_rows_ - strip_rows_ + step() - 1) / step();
    }

    worker_count_ = std::min(count_, most_workers);
    for (Worker& worker : std::span(workers_).first(size_t(worker_count_))) {
        if (!worker.model.net()) open(worker);
        bind(worker, network.columns);
    }
}

// Says all about the buffer that a model could say otherwise: the engine stays inside it.
void Strips::bind(Worker& worker, int columns) const {
    worker.strip = {nullptr, size_t(strip_rows_) * row_words_};
    const Dims dims = {1, tile_channels, strip_rows_, columns, 1};
    const HostTensor strip = {worker.strip.data(), TarnDataType::f32, TarnLayout::nhwc, dims.data()};
    set_input(worker.model.net(), 0, strip);
    set_output(worker.model.net(), 0, strip);
}

int Strips::step() const { return strip_rows_ - 2 * spare_rows; }

// The last strip ends where the tile ends.
int Strips::origin(int strip) const { return strip + 1 < count_ ? strip * step() : tile_rows_ - strip_rows_; }

int Strips::run_strip(const Worker& worker, int strip, const int16_t* in, int16_t* out) const {
    const auto words = [&](int rows) { return size_t(rows) * row_words_; };
    const int top = origin(strip);
    std::transform(in + words(top), in + words(top + strip_rows_), worker.strip.data(),
                   [](int16_t word) { return float(word) * (1 / word_of_one); });
    if (const int status = Tarn_Net_Forward(worker.model.net(), nullptr)) return status;

    const int begin = strip ? strip * step() + spare_rows : 0;
    const int end = strip + 1 < count_ ? (strip + 1) * step() + spare_rows : tile_rows_;
    // Saturates: beside clipped lights the result exceeds 1.0, and would wrap to black.
    std::transform(worker.strip.data() + words(begin - top), worker.strip.data() + words(end - top), out + words(begin),
                   [](float value) { return to_int<int16_t>(std::rint(value * word_of_one)); });
    return tarn_ok;
}

// Not OpenCV's threads: those serve one caller at a time, and the merge beside the denoise needs them.
int Strips::run(const int16_t* in, int16_t* out) {
    Job jobs[most_workers] = {};
    ThreadHandle threads[most_workers] = {};
    for (int i = 0; i < worker_count_; ++i) {
        jobs[i] = {this, i, in, out, tarn_ok};
        if (i) threads[i] = createThread(Job::run, &jobs[i]);
    }
    for (int i = 0; i < worker_count_; ++i)
        if (!threads[i]) Job::run(&jobs[i]);

    int status = tarn_ok;
    for (int i = 0; i < worker_count_; ++i) {
        joinThread(threads[i]);
        releaseThread(threads[i]);
        if (status == tarn_ok) status = jobs[i].status;
    }
    return status;
}
