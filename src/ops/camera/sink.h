// Makes a row of the output from a row of each component.
//
//     const ComponentRows rows = sink.rows(n, y);       // for the geometry to fill
//     sink.convert(n, y, rows);
#pragma once
#include "ops/camera/carver.h"
#include "ops/camera/layers.h"
#include "ops/camera/picture.h"

namespace ops {
enum class Sink {
    colours,              // of Y, U and V
    colours_or_floats,    // by the output's type
    planes,               // the components, as they are
    grey,                 // of three colours, cut off
};

class RowSink {
public:
    // The order is that of the colours, on whichever side they are.
    RowSink(Sink sink, ChannelOrder order, const TensorView& out, int components, Carver& memory);
    static uint64_t scratch(const Shape& out);

    ComponentRows rows(int n, int y) const { return sink == Sink::planes ? output_rows(n, y) : buffers.rows; }
    // Unless the planes are kept, the rows may also lie anywhere else.
    void convert(int n, int y, const ComponentRows& components) const;
    // Clears the whole numbers of a converted row where the mask is 0, and keeps them where it is 255.
    void apply_mask(int n, int y, const uint8_t* mask) const;

    const TensorView out;
    const int planes;                 // of the output that it writes

private:
    struct Buffers {
        Buffers(Carver& memory, const Shape& out);
        ComponentRows rows;
    };
    ComponentRows output_rows(int n, int y) const;

    const Sink sink;
    const ChannelOrder order;
    const Buffers buffers;
};
}
