// Runs a network over a tile in overlapping strips, each on a thread of its own. The result has the bits of one run
// over the whole tile, as long as no cell of it depends on one that is more than 16 rows away.
//
//     Strips strips(network);                    // throws the Fault of a network that can't be run
//     int status = strips.run(in, out);          // the engine's
#pragma once
#include <array>

#include "ai/runtime/network.h"
#include "engine/engine_model.h"

// What a model is best planned for: four such strips cover a tile of 544 rows exactly.
constexpr int strip_rows = 160;

class Strips {
public:
    explicit Strips(const TileNetwork& network);

    size_t tile_words() const { return size_t(tile_rows_) * row_words_; }
    int run(const int16_t* in, int16_t* out);

private:
    // Two instances share a phone's eight cores, and every worker holds some 20 MB.
    static constexpr int most_workers = 4;

    struct Worker {
        EngineModel model;
        Buffer<float> strip;   // the input, then the output
    };
    struct Job;

    void bind(Worker& worker, int columns) const;
    int run_strip(const Worker& worker, int strip, const int16_t* in, int16_t* out) const;
    int step() const;
    int origin(int strip) const;

    int tile_rows_, strip_rows_ = 0, count_ = 1, worker_count_ = 1;
    size_t row_words_;
    std::array<Worker, most_workers> workers_;
};
