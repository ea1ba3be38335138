// Checks a layer that reads a camera's image, and leads its picture through the geometry into the sink.
#include "ops/camera/route.h"

#include "ops/camera/geometry.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
using enum Geometry;

bool is_warp(Geometry geometry) { return geometry == warp || geometry == warp_rounding_grey; }
bool is_resize(Geometry geometry) { return geometry != same_size && !is_warp(geometry); }

// What the layers have in different places. One without a field keeps its default.
struct Settings {
    ChannelOrder order = ChannelOrder::rgb;
    Sampling sampling = Sampling::bilinear;
    ImageWindow window = {};
};

// The type of a layer's state goes with the geometry and the sink, so these tests have to match
// the layer that the route is used for: read as another type, it would give other fields as the
// settings.
Settings settings_of(const Route& route, TarnNet* net, uint32_t layer) {
    const bool has_order = route.sink != Sink::planes;
    if (route.geometry == same_size) return {at<ColourLayer>(net, layer)->order};
    if (is_warp(route.geometry)) return has_order ? Settings{at<WarpLayer>(net, layer)->order} : Settings{};
    if (has_order) {
        const ColourResizeLayer& l = *at<ColourResizeLayer>(net, layer);
        return {l.order, l.sampling, l.window};
    }
    const PlaneResizeLayer& l = *at<PlaneResizeLayer>(net, layer);
    return {.sampling = l.sampling, .window = l.window};
}

int check_types(const Route& route, TarnNet* net, uint32_t layer) {
    const DataType in = input(net, layer).type, out = output(net, layer).type;
    // With this geometry 16 bits pass whatever the refusals say of them.
    const bool wide = in == DataType::i16 && route.geometry == warp_rounding_grey;
    if (const int status = wide ? tarn_ok : route.refusals.of_type(in)) return status;
    const bool floats = out == DataType::f32 && route.sink == Sink::colours_or_floats;
    // The output has to have the input's type, except for floats from a route that allows them.
    return check_tensors(net, layer, {.output = floats ? out : in});
}

int check_settings(const Route& route, const Settings& s) {
    // A layer without a mode of its own keeps the bilinear default, which passes here;
    // nearest_resize has to be told nearest.
    const bool known_mode =
        s.sampling == Sampling::nearest || (s.sampling == Sampling::bilinear && route.geometry != nearest_resize);
    if (!known_mode) return route.refusals.other_modes;
    if (!is_known(s.order)) return tarn_unsupported;
    return is_resize(route.geometry) && (s.window.height < 1 || s.window.width < 1) ? tarn_bad_argument : tarn_ok;
}

int check_output(const Route& route, const Picture& picture, const RowSink& sink) {
    const Shape& out = sink.out.shape;
    // With this source the channels must match exactly; with others the output may have more,
    // which stay unwritten.
    if (route.source == Storage::one_or_three_planes && out.c != sink.planes) return tarn_unsupported;
    const bool has_size = route.geometry != same_size || (out.h == picture.height && out.w == picture.width);
    return has_size && out.n == picture.items && out.c >= sink.planes ? tarn_ok : tarn_bad_argument;
}
}

uint64_t Route::scratch(const Shape& out) const {
    // The layer's mode isn't known here, so both modes of a resize get the same room.
    const uint64_t tables = is_warp(geometry) ? warp_scratch(out) : is_resize(geometry) ? resize_scratch(out) : 0;
    return RowSink::scratch(out) + tables;
}

int Route::run(TarnNet* net, uint32_t layer, ScratchPlace place) const {
    const Settings settings = settings_of(*this, net, layer);
    Picture picture;
    // If several things are wrong, the order of these checks decides which status the caller sees.
    if (const int status = check_types(*this, net, layer)) return status;
    if (const int status = picture_at_inputs(net, layer, source, picture)) return status;
    if (const int status = check_settings(*this, settings)) return status;

    const TensorView out = view(output(net, layer));
    // Has to live until the geometry is done: the sink's rows and the tables are carved out of it,
    // one after the other, and Route::scratch has to add up both.
    const Scratch block(net, place.offset, place.size, scratch(out.shape));
    if (!block.data) return tarn_no_room;
    Carver memory(block.data);
    const RowSink rows(sink, settings.order, out, picture.count, memory);
    // Needs the sink, which knows how many planes it writes, so it can't stand with the earlier
    // checks.
    if (const int status = check_output(*this, picture, rows)) return status;
    if (is_outline(out.data)) return tarn_ok;

    const Halving halving = geometry == resize_halving_sums ? Halving::their_sum : Halving::origin_and_index;
    if (geometry == same_size) at_same_size(picture, rows);
    else if (is_warp(geometry)) {
        // Three planes are cut off even on this route. With one_or_three_planes as the source they
        // can't have 16 bits, as it takes three channels only as u8.
        const bool rounds = geometry == warp_rounding_grey && picture.count == 1;
        (rounds ? warp_rounding : warp_cutting_off)(picture, *at<WarpLayer>(net, layer), rows, memory);
    } else if (settings.sampling == Sampling::nearest) resize_to_nearest(picture, settings.window, rows, memory);
    else resize_linearly(picture, settings.window, halving, rows, memory);
    return tarn_ok;
}
}
