// Runs a network over tiles in overlapping strips, which all tiles put into one queue: no core waits for the end of a
// tile while another one has strips left. The result has the bits of one run over the whole tile, as long as no cell
// of it depends on one that is more than 16 rows away.
//
//     Strips strips(network);                    // throws the Fault of a network that can't be run
//     int status = strips.run(in, out);          // the engine's; several threads may bring a tile each
//     strips.rest();                             // when no more tiles come for a while
#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "ai/runtime/network.h"
#include "common/task_pool.h"
#include "engine/engine_model.h"

// What a model is best planned for: four such strips cover a tile of 544 rows exactly.
constexpr int strip_rows = 160;

class Strips {
public:
    explicit Strips(const TileNetwork& network);

    size_t tile_words() const { return size_t(tile_rows_) * row_words_; }
    int run(const int16_t* in, int16_t* out);
    void rest();   // gives back the memory that runs work in, until the next one

private:
    static constexpr uint32_t most_workers = 8;   // each works in some 20 MB

    struct Worker {
        EngineModel model;
        Buffer<float> strip;   // the input, then the output
    };
    struct Tile;
    struct Destroy { void operator()(TaskPool* pool) const { TaskPool_Destroy(pool); } };

    static TaskPool* start_threads();          // null: not even one
    Worker* take_idle_worker();
    void give_back(Worker* worker);
    void bind(Worker& worker, int columns) const;
    int run_strip(const Worker& worker, int strip, const int16_t* in, int16_t* out) const;
    int step() const;
    int origin(int strip) const;

    int tile_rows_, strip_rows_ = 0, count_ = 1;
    size_t row_words_;
    std::unique_ptr<TaskPool, Destroy> pool_;   // nothing is in it when the network goes
    std::vector<Worker> workers_;
    std::mutex mutex_;
    std::vector<Worker*> idle_;
};
