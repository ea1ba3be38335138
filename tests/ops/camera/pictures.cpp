// The camera operators against OpenCV, and against their own way back.
#include <opencv2/imgproc.hpp>

#include "outcome.h"

using enum TarnLayout;

namespace {
// Both sides are even, so that all blocks are whole, but their halves, 19 and 35, are odd.
constexpr Shape frame_shape = {1, 3, 38, 70};

// Of the first item.
cv::Mat3b interleaved(const Plain& planes) {
    // The cast to bytes below doesn't round or clamp, so the planes must already hold whole levels
    // from 0 to 255.
    cv::Mat3b image(planes.shape.h, planes.shape.w);
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.cols; ++x)
            for (int c = 0; c < 3; ++c) image(y, x)[c] = uint8_t(planes(0, c, y, x));
    return image;
}

// The pairs read from, to: channel 0 stays, 1 goes to 2 and 2 to 1. The swap undoes itself, so it
// serves both ways between our Y, U, V and OpenCV's Y, Cr, Cb.
cv::Mat3b with_chroma_swapped(const cv::Mat3b& image) {
    cv::Mat3b swapped(image.size());
    cv::mixChannels(image, swapped, std::vector{0, 0, 1, 2, 2, 1});
    return swapped;
}

// Their codes for NV21 and I420 have the limited range; those for YCrCb have ours.
cv::Mat3b colours_by_opencv(const cv::Mat3b& yuv) {
    cv::Mat3b colours;
    cv::cvtColor(with_chroma_swapped(yuv), colours, cv::COLOR_YCrCb2RGB);
    return colours;
}

// Where a mask is given, only its pixels count.
void expect_between(const cv::Mat3b& ours, const cv::Mat3b& theirs, int least, int most, const cv::Mat1b& mask = {}) {
    // Starts from zeros because subtract leaves the pixels outside the mask as they are. These
    // then count as a difference of 0, so the bounds must include 0.
    cv::Mat3s difference = cv::Mat3s::zeros(ours.size());
    // Signed 16 bits hold differences from -255 to 255, where bytes would cut off the negative
    // ones.
    cv::subtract(ours, theirs, difference, mask, CV_16S);
    double low, high;
    // minMaxLoc takes a single channel, so the three are viewed as one, and the bounds hold for
    // each component.
    cv::minMaxLoc(difference.reshape(1), &low, &high);
    EXPECT_GE(low, least);
    EXPECT_LE(high, most);
}

// Handed in through the builder's own inputs.
template <class Describe> Plain result_of(const Frame& frame, Form form, Describe&& describe) {
    // Ordinary planes go in through Frame::feed. For camera formats the builder declares the
    // inputs itself, and the packed parts are then attached to its tensors.
    const Shape& s = frame.planes.shape;
    Net n(DataType::u8);
    const CameraImage image = frame.format == nchw
                                  ? frame.feed(n)
                                  : camera_input(n.b, frame.format, {s.h, s.w}, {s.n, form == Form::plane_by_plane});
    if (frame.format != nchw)
        for (const Frame::Part& part : frame.packed(form)) {
            // The number of inputs attached so far is the index of the next tensor, so the parts
            // must come in the builder's order. With more parts than tensors, at() throws.
            const Tensor tensor = image.tensors.at(n.inputs.size());
            EXPECT_EQ(n.b.shape(tensor), part.values.shape);
            n.inputs.push_back({part.values, tensor});
        }
    const Tensor result = describe(n.b, image);
    // The result is fetched in the layout that the builder recorded for it, so a packed picture
    // comes back as packed bytes.
    const Outcome made = outcome(n, result, n.b.record(result).layout);
    EXPECT_EQ(made.status, 0);
    return made.values;
}

// Every 15th level of each component, in flat blocks of 2 x 2.
Plain lattice() {
    // 18 levels, 15 apart, reach from 0 to 17 * 15 = 255 and give a picture of 36 x 648. Column 40
    // is in block 20, so U is 15 * (20 % 18) = 30 and V is 15 * (20 / 18) = 15. As blocks are
    // flat, subsampling loses nothing.
    constexpr int levels = 18, apart = 15;
    return Plain({1, 3, 2 * levels, 2 * levels * levels}).fill([](int, int c, int y, int x) {
        return apart * (c == 0 ? y / 2 : c == 1 ? x / 2 % levels : x / 2 / levels);
    });
}

// At most 7 levels from pixel to pixel, chroma too: OpenCV places its samples in steps of 1/32.
Plain smooth_planes() {
    // Luma stays within 68 to 188 and chroma within 100 to 156, and rounding makes the levels
    // whole, as interleaved() needs.
    return Plain(frame_shape).fill([](int, int c, int y, int x) {
        return std::round(128 + (c == 0 ? 60 : 28) * std::sin(0.1 * x + c) * std::cos(0.09 * y + 2 * c));
    });
}
}

TEST(Camera, ColoursAreThoseOfOpenCV) {
    const Plain levels = lattice();
    for (const TarnLayout format : {nv21, nv12, i420, yv12, i422, yuyv})
        for (const Form form : {Form::one_tensor, Form::plane_by_plane}) {
            const Plain ours =
                result_of({format, levels}, form, [](auto& b, auto& image) { return to_colours(b, image); });
            expect_between(interleaved(ours), colours_by_opencv(interleaved(levels)), -1, 1);
        }

    cv::Mat3b theirs;
    cv::cvtColor(interleaved(levels), theirs, cv::COLOR_RGB2YCrCb);
    // There is no direct way to look at the planes of a packed picture, so a crop of the whole
    // picture to its own size unpacks them. At a scale of 1, nearest sampling moves nothing, and
    // what remains is the error of to_yuv.
    const Plain ours = result_of({nchw, levels}, Form::one_tensor, [&](NetBuilder& b, const CameraImage& colours) {
        const Extent size = {levels.shape.h, levels.shape.w};
        return crop_resize(b, to_yuv(b, colours.tensors[0], nv21), {0, 0, size.h, size.w}, size,
                           {Wanted::planes, Sampling::nearest});
    });
    expect_between(interleaved(ours), with_chroma_swapped(theirs), -1, 1);
}

// Each of our two steps cuts off, where they round once.
TEST(Camera, AResizeIsThatOfOpenCV) {
    constexpr ImageWindow window = {6, 4, 31, 57};
    // From a window of 31 x 57, the first size shrinks the picture and the second enlarges it.
    for (const TarnLayout format : {nchw, nv21, i420, yv12, i422, yuyv})
        for (const Extent size : {Extent{20, 33}, Extent{45, 80}}) {
            const Frame frame = noise_frame(format, frame_shape);
            cv::Mat3b theirs;
            const cv::Rect part(window.left, window.top, window.width, window.height);
            // The window is cut out before resizing, so that OpenCV repeats the window's edge
            // pixels and doesn't blend in those outside it.
            cv::resize(interleaved(frame.seen())(part), theirs, {size.w, size.h}, 0, 0, cv::INTER_LINEAR);
            const Plain ours = result_of(frame, Form::one_tensor, [&](NetBuilder& b, const CameraImage& image) {
                return crop_resize(b, image, window, size, {format == nchw ? Wanted::planes : Wanted::colours});
            });
            // Camera formats need wider bounds because the conversion enlarges errors: 2 levels
            // lost in luma and 2 in U move blue by 2 + 1.772 * 2, about 5.5.
            if (format == nchw) expect_between(interleaved(ours), theirs, -2, 0);
            else expect_between(interleaved(ours), colours_by_opencv(theirs), -6, 6);
        }
}

TEST(Camera, AWarpIsThatOfOpenCV) {
    constexpr Extent size = {30, 44};
    for (const TarnLayout format : {nchw, nv21, i420, yv12, i422, yuyv})
        for (const int degrees : {0, 17, 90, -133}) {
            const TurnedWindow w = {{25, 52}, 36, 18, 20, 16, degrees, 1.1f};
            // Source pixels per pixel of the output: 1.1 * 52 / 44 = 1.3 across and 1.1 * 25 / 30,
            // about 0.92, down.
            const double across = double(w.zoom) * w.size.w / size.w, down = double(w.zoom) * w.size.h / size.h;
            const double sine = std::sin(degrees * CV_PI / 180), cosine = std::cos(degrees * CV_PI / 180);
            const cv::Matx22d turn(cosine * across, sine * down, -sine * across, cosine * down);
            // Chosen so that the window's centre in the output lands on (source_x, source_y) at
            // any angle.
            const cv::Vec2d start = cv::Vec2d(w.source_x, w.source_y) - turn * cv::Vec2d(w.centre_x, w.centre_y);
            const cv::Matx23d to_source(turn(0, 0), turn(0, 1), start[0], turn(1, 0), turn(1, 1), start[1]);
            const auto warped = [&](const cv::Mat& image) {
                cv::Mat result;
                cv::warpAffine(image, result, to_source, {size.w, size.h}, cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
                return result;
            };
            // Warping a mask that is 0 along the frame's edge finds the pixels drawn from the
            // interior. Elsewhere OpenCV blends in a border of zeros, which is not the rule at our
            // edges.
            cv::Mat1b interior = cv::Mat1b::zeros(frame_shape.h, frame_shape.w);
            interior(cv::Rect(1, 1, frame_shape.w - 2, frame_shape.h - 2)) = 255;
            const cv::Mat1b inside = warped(interior) == 255;
            // Without enough pixels in the mask, the comparison below would pass whatever the
            // result: more than 660 of 1320 must count.
            ASSERT_GT(cv::countNonZero(inside), size.h * size.w / 2);

            const Frame frame = {format, smooth_planes()};
            const cv::Mat3b theirs = warped(interleaved(frame.seen()));
            const Plain ours = result_of(frame, Form::one_tensor, [&](NetBuilder& b, const CameraImage& image) {
                return warp(b, image, w, size, format == nchw ? Wanted::planes : Wanted::colours);
            });
            if (format == nchw) expect_between(interleaved(ours), theirs, -2, 0, inside);
            else expect_between(interleaved(ours), colours_by_opencv(theirs), -6, 6, inside);
        }
}

TEST(Camera, FlatBlocksComeBackFromEveryFormat) {
    const Plain noise = noise_frame(nchw, {2, 3, 19, 35}).planes;
    // Each of the 19 x 35 noise pixels fills a 2 x 2 block, so every chroma sample stands for a
    // single colour and only rounding can change it.
    const auto doubled = [&](int n, int c, int y, int x) { return noise(n, c, y / 2, x / 2); };
    const Frame blocks = {nchw, Plain({2, 3, 38, 70}).fill(doubled)};
    const auto expect_blocks = [&](const Plain& result) {
        const auto is_near = [](float a, float b) { return std::abs(a - b) <= 1; };
        EXPECT_TRUE(std::ranges::equal(result.data, blocks.planes.data, is_near));
    };
    for (const TarnLayout format : {nv21, i420, yv12, i422, yuyv}) {
        SCOPED_TRACE(uint32_t(format));
        // There and back within one net, where the second step takes the first one's tensor
        // directly.
        expect_blocks(result_of(blocks, Form::one_tensor, [&](NetBuilder& b, const CameraImage& colours) {
            return to_colours(b, to_yuv(b, colours.tensors[0], format));
        }));

        // The same trip by way of real bytes: one net writes the buffer and a second reads it as
        // an input of that format. This catches a buffer whose layout only its own net
        // understands.
        const Plain buffer = result_of(blocks, Form::one_tensor, [&](NetBuilder& b, const CameraImage& colours) {
            return to_yuv(b, colours.tensors[0], format).tensors[0];
        });
        Net back(DataType::u8);
        const Tensor image = back.input(buffer, {.layout = format, .range = Range{0, 255}});
        expect_blocks(outcome(back, to_colours(back.b, {format, {image}})).values);
    }
}
