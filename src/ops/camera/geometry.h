// The geometries: each fills a row of every component for every row of the sink's output, and has it converted.
//
// Their tables come from the carver, which must hold what the function beside each asks for.
#pragma once
#include "ops/camera/sink.h"

namespace ops {
// The output is as large as the picture.
void at_same_size(const Picture& picture, const RowSink& sink);
// The samples of `count` pixels from column `first` on, which all lie in the picture.
void spread_row(const Component& component, const uint8_t* row, int first, int count, uint8_t* to);

// Where a bilinear resize finds the chroma of a place in its window. With an odd origin, the two differ.
enum class Halving { origin_and_index, their_sum };
// The window has a height and a width. Bilinear places stay inside it; all places are clamped to the picture.
void resize_linearly(const Picture& picture, const ImageWindow& window, Halving halving, const RowSink& sink,
                     Carver& memory);
void resize_to_nearest(const Picture& picture, const ImageWindow& window, const RowSink& sink, Carver& memory);
uint64_t resize_scratch(const Shape& out);

// What lies outside the picture, or in its last row or column, is 0 in every plane of the output. The second takes one
// plane of 8 or 16 bits, and rounds once where the first cuts off at each step.
void warp_cutting_off(const Picture& picture, const WarpLayer& layer, const RowSink& sink, Carver& memory);
void warp_rounding(const Picture& picture, const WarpLayer& layer, const RowSink& sink, Carver& memory);
uint64_t warp_scratch(const Shape& out);
}
