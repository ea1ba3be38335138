#include "ai/runtime/strips.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "ai/host_tensor.h"
#include "common/fixed_point.h"

namespace {
constexpr int spare_rows = 16;        // on each inner side of a strip: computed, but wrong
// A cell's bits depend on its place in the network's strides, and in the blocks that the engine's kernels work in.
constexpr int origin_multiple = 8;
constexpr int longest_side = 4096;

using Dims = std::array<int32_t, dimensions>;
}

// A tile on its way. Each of the workers on it takes the next strip that nobody has begun.
struct Strips::Tile {
    Strips* strips;
    const int16_t* in;
    int16_t* out;
    std::atomic<int> next = 0, status = tarn_ok;

    static void* work(void* self) {
        auto& [strips, in, out, next, status] = *static_cast<Tile*>(self);
        Worker* const worker = strips->take_idle_worker();
        for (int strip; status == tarn_ok && (strip = next++) < strips->count_;)
            if (const int failure = strips->run_strip(*worker, strip, in, out)) status = failure;
        strips->give_back(worker);
        return nullptr;
    }
};

// A process may be near its limit of threads: fewer take longer.
TaskPool* Strips::start_threads() {
    for (uint32_t count = most_workers; count; count /= 2)
        if (TaskPool* const pool = TaskPool_Create(nullptr, count)) return pool;
    return nullptr;
}

Strips::Strips(const TileNetwork& network)
    : tile_rows_(network.rows), row_words_(size_t(network.columns) * tile_channels),
      pool_(start_threads()), workers_(size_t(TaskPool_WorkerCount(pool_.get()))) {
    const auto possible = [](int side) { return side > 0 && side <= longest_side; };
    require(possible(network.rows) && possible(network.columns), tarn_mismatch);
    require(pool_, no_memory);
    for (Worker& worker : workers_) {
        if (const int status = worker.model.open(nullptr, network.graph, network.weights)) throw Fault(status);
        idle_.push_back(&worker);
    }

    TarnNet* const net = workers_[0].model.net();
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
    for (Worker& worker : workers_) bind(worker, network.columns);
}

// There is one for each thread of the pool.
Strips::Worker* Strips::take_idle_worker() {
    const std::lock_guard lock(mutex_);
    Worker* const worker = idle_.back();
    idle_.pop_back();
    return worker;
}

void Strips::give_back(Worker* worker) {
    const std::lock_guard lock(mutex_);
    idle_.push_back(worker);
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
    Tile tile{.strips = this, .in = in, .out = out};
    int32_t each[most_workers];
    const std::span tasks(each, std::min(size_t(count_), workers_.size()));
    for (int32_t& task : tasks) task = TaskPool_Submit(pool_.get(), Tile::work, &tile);
    bool begun = false;
    for (const int32_t task : tasks) begun |= TaskPool_Wait(pool_.get(), task) == 0;
    return begun ? int{tile.status} : tarn_no_room;
}

void Strips::rest() {
    for (Worker& worker : workers_) worker.model.rest();
}
