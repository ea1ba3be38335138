// A caller's buffer, as the layer at the edge of a net describes it.
//
//     if (const std::optional<TensorView> buffer = host_view(edge)) copy(*buffer, view(tensor));
#pragma once
#include "engine/layers.h"
#include "ops/frame/image.h"

namespace ops {
// Rows, planes and items are rounded up as the caller said. None: the layout is a camera's or unknown, or it has four
// dimensions and the edge a depth.
std::optional<TensorView> host_view(const TarnEdgeLayer& host);

// From image to image there are as many planes as the edge has channels; or else the next one follows the last plane.
enum class ImageSpacing { by_channels, by_planes };
// None: the edge hasn't the channels of that format (two, or one for a single plane), or its items would overlap.
std::optional<Image> host_image(const TarnEdgeLayer& host, ImageFormat format,
                                ImageSpacing spacing = ImageSpacing::by_channels);

// Whether each element lies in the same place in both.
bool lies_alike(const TensorView& buffer, const TensorView& tensor);

// Whether the buffer may stand in for the tensor's memory: it lies alike, and ends no earlier. A layer may take any
// tensor for an image, or for planes, and reads whatever belongs to those.
bool can_replace(const TensorView& buffer, const TarnTensor& tensor);
bool can_replace(const Image& buffer, ImageFormat format, const TarnTensor& tensor);

bool has_alignments_of(const TarnEdgeLayer& host, const TarnTensor& tensor);
}
