// The inner loops of convolve(), as the rest of it sees them. Each type has a file of its own, which may be compiled
// for a processor with more instructions: nothing in it is called unless platform/processor.h finds them.
#pragma once
#include "ops/convolution/staging.h"

namespace ops {
constexpr int batch_bytes = 96;       // the most that the vectors of a batch hold of one channel

// What all tiles of a convolution share. Weights are of the kind of the staged samples.
template <class T, class Sample> struct Job {
    const Convolution<T>& c;          // for its channels, and for what becomes of a sum
    const Sample* weights;
    const WeightBlocks& blocks;
    const int32_t* taps;              // bytes from an output's place to each of its samples
    int count;                        // of taps
    int position = 0;                 // of the blocks
};

// Vectors of outputs, from any rows, that go through all output channels together.
template <class Sample, class Out> struct Batch {
    const Sample* from[JoinedRows::most_vectors];
    Out* to[JoinedRows::most_vectors];            // in channel 0
    int count;
    ptrdiff_t out_plane;
};

// Outputs of one channel, in rows of a vector at least.
template <class Sample, class Out> struct OutputRows {
    const Sample* from;
    Out* to;
    int rows, columns;
    ptrdiff_t from_row, to_row;
    int lag;                          // a row sees from tap 0 on what the one above sees from this tap on; 0: nothing
};

template <class T, class Sample> struct Tiles {
    int lanes, vectors;               // outputs in a vector, and vectors in a batch
    void (*regular)(const Job<T, Sample>&, const Batch<Sample, T>&);
    void (*depthwise)(const Job<T, Sample>&, int channel, const OutputRows<Sample, T>&);
};

Tiles<float, float> float_tiles(const SumOrder* order);
Tiles<Half, Half> half_tiles(const SumOrder* order);
// Depthwise alone. Their weights have lost their zero point.
Tiles<uint8_t, int16_t> short_tiles();
// Regular alone. Behind the last channel's weights lie those of one more: a 1 for every channel of the input.
Tiles<uint8_t, uint32_t> word_tiles();
Tiles<uint8_t, uint32_t> word_tiles_with_dot_product();       // on Arm
}
