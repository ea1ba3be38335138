/*
 * Builds the table of cases that check conversions, crops and warps of camera images. A case's
 * lambda draws a noise frame, feeds it to the builder's call under test, and hands the same frame
 * to a plain_ function that works out the truth. Results that go through exactly() must agree to
 * the bit, while the real conversion to colours goes through made() and keeps a tolerance. The
 * lambdas capture by copy, because they run after the function that made them has returned.
 * camera_cases() crosses these makers with the sources and both channel orders.
 */
#include <stdexcept>

#include "../camera/plain_camera.h"
#include "ops/movement/movement.h"

using enum TarnLayout;
using enum ChannelOrder;

namespace {
// Two items of three channels each. With 37 x 69 the last row and column have no partner to share
// a chroma sample with, so the halving of sides is tested at its edge too.
constexpr Shape even_sides = {2, 3, 38, 70}, odd_sides = {2, 3, 37, 69};

// An image, as a net is handed it.
struct Source {
    const char* name;
    TarnLayout format;
    Form form = Form::one_tensor;
    Shape shape = even_sides;
    DataType type = DataType::u8;

    // The pixels are drawn on each call, so a Source itself stays a small constant that the
    // lambdas can copy.
    Frame frame() const { return noise_frame(format, shape, type); }
};

constexpr Source yuv_sources[] = {
    {"NV21", nv21}, {"NV21 by planes", nv21, Form::plane_by_plane}, {"odd NV21", nv21, Form::one_tensor, odd_sides},
    {"NV12", nv12}, {"NV12 by planes", nv12, Form::plane_by_plane},
    {"I420", i420}, {"I420 by planes", i420, Form::plane_by_plane}, {"odd I420", i420, Form::one_tensor, odd_sides},
    {"YV12", yv12}, {"YV12 by planes", yv12, Form::plane_by_plane}, {"odd YV12", yv12, Form::plane_by_plane, odd_sides},
    {"4:2:2", i422}, {"4:2:2 by planes", i422, Form::plane_by_plane}, {"odd 4:2:2", i422, Form::one_tensor, odd_sides},
    {"4:2:2 by folded planes", i422, Form::two_rows_to_a_pitch},
    {"YUYV", yuyv}, {"odd YUYV", yuyv, Form::one_tensor, odd_sides},
};
constexpr Source three_planes = {"three planes", nchw};

// The inner parentheses make the first sum one of a literal and a string, as two character
// pointers can't be added. NV21 with "to colours" and bgr gives "NV21, to colours, BGR".
std::string name_of(const Source& source, const std::string& what, ChannelOrder order) {
    return source.name + (", " + what) + (order == bgr ? ", BGR" : "");
}

// To the bit, and with the range that the builder has given it.
Value exactly(Net& n, Tensor y, Plain truth) {
    // The tolerance belongs to the net, not to one result, so it also holds for whatever the case
    // hands to also_check().
    n.tolerance = 0;
    // Checked before the values are moved out, since a comparison place by place means nothing
    // between different shapes.
    if (truth.shape != n.b.shape(y)) throw std::logic_error("another shape than expected");
    return {std::move(truth), y};
}

// The type here is that of the result. The net itself runs in bytes either way, which is why the
// case lists only u8.
Case same_size(Source source, ChannelOrder order, DataType type = DataType::u8) {
    const std::string name = name_of(source, type == DataType::u8 ? "to colours" : "to floats", order);
    const Case whole = {name, {DataType::u8}, [=](Net& n) {
        n.leans_on_fusing = type == DataType::f32;
        const Frame frame = source.frame();
        return exactly(n, to_colours(n.b, frame.feed(n, source.form), order, type),
                       plain_colours(frame.seen(), order, type));
    }};
    // Vulkan must answer separate planes with tarn_unsupported. Any other status there fails the
    // case.
    return source.form == Form::plane_by_plane ? refused_by(Backend::vulkan, tarn_unsupported, whole) : whole;
}

// The source names the result.
Case way_back(Source target, ChannelOrder order) {
    return {name_of(target, "from colours", order), {DataType::u8}, [=](Net& n) {
        n.leans_on_fusing = target.type == DataType::f32;
        Frame colours = noise_frame(nchw, target.shape, target.type);
        // A sample of 0 becomes -45 and one of 255 becomes 304.35, so the conversion has to clip.
        // This comes before both plain_yuv() and feed(), so that the truth and the net start from
        // the same colours.
        if (target.type == DataType::f32)
            for (float& value : colours.planes.data) value = value * 1.37f - 45;          // beyond both ends
        const Frame truth = {target.format, plain_yuv(colours.planes, order, target.type)};
        const CameraImage image = to_yuv(n.b, colours.feed(n).tensors[0], target.format, order);
        return exactly(n, image.tensors[0], truth.packed()[0].values);
    }};
}

// A layer that only passes an image on leaves it its colours.
Case passed_on(Source source) {
    return {name_of(source, "passed on", rgb), {DataType::u8}, [=](Net& n) {
        const Frame colours = noise_frame(nchw, source.shape);
        // The truth makes the same round trip through plain_yuv() and plain_colours(), so what the
        // conversion loses is expected on both sides. Only the tensor inside the image is
        // exchanged for the identity's output, which gets the layout set again.
        CameraImage image = to_yuv(n.b, colours.feed(n).tensors[0], source.format);
        image.tensors[0] = n.b.fix(identity(n.b, image.tensors[0]), {.layout = source.format});
        const Frame frame = {source.format, plain_yuv(colours.planes)};
        return exactly(n, to_colours(n.b, image), plain_colours(frame.seen()));
    }};
}

// As OpenCL holds an image: in the net's own type. Its edges pack odd sides and further items in a way of their own.
constexpr Shape one_item = {1, 3, 38, 70};

// The CPU's refusals, one for f32 and one for f16, are added to the Vulkan ones that the case
// already lists, so only OpenCL is left to compute it.
Case real_to_colours(Source source, ChannelOrder order) {
    return refused_by(Backend::cpu, tarn_unsupported, {name_of(source, "real", order), real_types, [=](Net& n) {
        const Frame frame = noise_frame(source.format, one_item, n.type);
        // The truth is worked out in floats even where the net holds halves, and made() leaves the
        // default tolerance for the difference.
        return n.made(to_colours(n.b, frame.feed(n), order, n.type),
                      plain_colours(frame.seen(), order, DataType::f32));
    }, {no_floats_on_vulkan, no_halves_on_vulkan}});
}

Case real_way_back(ChannelOrder order) {
    // The CPU's refusals are written out one by one because their statuses differ between floats
    // and halves, while refused_by() gives a single status to all types.
    return {name_of({"NV21", nv21}, "real, from colours", order), real_types, [=](Net& n) {
        Frame colours = noise_frame(nchw, one_item, n.type);
        for (float& value : colours.planes.data) value = value * 1.5f - 45;
        const Frame truth = {nv21, plain_yuv(colours.planes, order, DataType::f32)};
        const CameraImage image = to_yuv(n.b, colours.feed(n).tensors[0], nv21, order, n.type);
        return exactly(n, image.tensors[0], truth.packed()[0].values);
    }, {{Backend::cpu, DataType::f32, tarn_unsupported}, {Backend::cpu, DataType::f16, tarn_bad_argument},
        no_floats_on_vulkan, no_halves_on_vulkan}};
}

// One result for each window.
Case resized(Source source, CropOptions options) {
    struct Crop {
        ImageWindow window;
        Extent size;
    };
    // Static, so that the lambda can use the table after this function has returned, without a
    // capture. The last two numbers of a window are its extent: 31 x 64 goes to 13 x 48, while 12
    // x 43 stays 12 x 43. The last window, 50 x 90 from a negative start, reaches past the image
    // on all four sides.
    static constexpr Crop crops[] = {
        {{3, 5, 31, 64}, {13, 48}},           // smaller, by 4 to 3 along the rows
        {{7, 1, 9, 11}, {20, 37}},            // larger
        {{5, 3, 12, 43}, {12, 43}},           // as it is
        {{4, 2, 7, 42}, {7, 42}},
        {{41, 31, 9, 35}, {9, 35}},           // as it is, but beyond the edges
        {{-7, -3, 50, 90}, {11, 19}},
    };
    const char* const what = options.sampling == Sampling::nearest ? "nearest" : "bilinear";
    return {name_of(source, what, options.order), {DataType::u8}, [=](Net& n) {
        const Frame frame = source.frame();
        const CameraImage image = frame.feed(n, source.form);
        const auto result = [&](const Crop& crop) {
            return exactly(n, crop_resize(n.b, image, crop.window, crop.size, options),
                           plain_resize(frame, crop.window, crop.size, options));
        };
        // All windows read the one image fed above. The first result is returned and the others
        // are checked beside it, so none is compared twice.
        for (const Crop& crop : std::span(crops).subspan(1)) n.also_check(result(crop));
        return result(crops[0]);
    }};
}

Case warped(Source source, Wanted wanted, ChannelOrder order = rgb) {
    static constexpr Extent size = {14, 35};
    // The first window has the extent of the output and gives no turn or scale. The others bring
    // in both, with a quarter turn and a negative turn among them.
    static constexpr TurnedWindow windows[] = {
        {size, 55, 33, 17, 7},                // a copy, across the last row and column
        {{31, 64}, 33, 19, 16, 8, 17, 1.1f},
        {{20, 51}, 35, 17, 17, 7, 90, 0.9f},
        {{-25, 33}, 51, 11, 11, 5, -133, 1.3f},
    };
    // The net's type follows the source, so the i16 source runs the same windows on 16-bit
    // samples.
    return {name_of(source, wanted == Wanted::grey ? "warped to grey" : "warped", order), {source.type}, [=](Net& n) {
        const Frame frame = source.frame();
        const CameraImage image = frame.feed(n, source.form);
        const auto result = [&](const TurnedWindow& window) {
            return exactly(n, warp(n.b, image, window, size, wanted, order),
                           plain_warp(frame, window, size, wanted, order));
        };
        for (const TurnedWindow& window : std::span(windows).subspan(1)) n.also_check(result(window));
        return result(windows[0]);
    }};
}
}

Cases camera_cases() {
    constexpr Shape odd_width = {2, 3, 38, 69}, one_plane = {2, 1, 38, 70};
    constexpr CropOptions nearest_planes = {Wanted::planes, Sampling::nearest};
    Cases cases = {
        resized(three_planes, {Wanted::planes}),
        resized(three_planes, nearest_planes),
        resized({"UYVY", uyvy}, nearest_planes),
        resized({"odd UYVY", uyvy, Form::one_tensor, odd_sides}, nearest_planes),
        warped(three_planes, Wanted::planes),
        warped({"one plane", nchw, Form::one_tensor, one_plane}, Wanted::planes),
        warped({"one plane", nchw, Form::one_tensor, one_plane, DataType::i16}, Wanted::planes),
        warped({"I420", i420}, Wanted::grey),
        warped({"NV12 by planes", nv12, Form::plane_by_plane}, Wanted::grey),
        warped({"YUYV", yuyv}, Wanted::grey),
        real_to_colours({"NV21", nv21}, rgb),
        real_to_colours({"NV12", nv12}, bgr),
        real_way_back(rgb),
        real_way_back(bgr),
        passed_on({"I420", i420}),
        passed_on({"YV12", yv12}),
    };
    // Kept out of the loop over channel orders below, as planes that stay planes have no order of
    // colours and would only be tested twice.
    for (const Source& source : yuv_sources)
        if (is_semi_planar(source.format)) cases.push_back(resized(source, nearest_planes));

    for (const ChannelOrder order : {rgb, bgr}) {
        for (const Source& source : yuv_sources) {
            cases.push_back(same_size(source, order));
            // Float results are asked for from the semi-planar sources only.
            if (is_semi_planar(source.format)) cases.push_back(same_size(source, order, DataType::f32));
            for (const Sampling sampling : {Sampling::bilinear, Sampling::nearest})
                cases.push_back(resized(source, {Wanted::colours, sampling, order}));
            cases.push_back(warped(source, Wanted::colours, order));
        }
        cases.push_back(same_size({"stacked NV21", nv21, Form::stacked}, order));
        cases.push_back(same_size({"stacked odd NV12", nv12, Form::stacked, odd_sides}, order));
        // Grey from three colour planes depends on which plane is which, so this one belongs
        // inside the loop, unlike the warps to grey from YUV above.
        cases.push_back(warped(three_planes, Wanted::grey, order));
        // The type is spelt out because a loop can't deduce it from nested braces. The list lives
        // until the loop ends, and way_back() takes its own copy of each target.
        for (const Source& target : std::initializer_list<Source>{
                 {"NV21", nv21}, {"odd NV21", nv21, Form::one_tensor, odd_width},
                 {"NV21 of floats", nv21, Form::one_tensor, even_sides, DataType::f32},
                 {"odd NV21 of floats", nv21, Form::one_tensor, odd_width, DataType::f32},
                 {"I420", i420}, {"YV12", yv12}, {"4:2:2", i422},
                 {"YUYV", yuyv}, {"odd YUYV", yuyv, Form::one_tensor, odd_sides}})
            cases.push_back(way_back(target, order));
    }
    return cases;
}
