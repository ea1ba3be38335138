// The camera operators with numbers and sizes that make little sense. The sanitizers are the other judge.
#include <random>

#include "../lone_run.h"
#include "outcome.h"
#include "plain_camera.h"

using enum TarnLayout;

namespace {
constexpr TarnLayout yuv_formats[] = {nv21, nv12, i420, yv12, i422, yuyv};

// Chroma at half resolution needs at least two columns, and two rows as well unless the format
// stores chroma in every row. A frame 1 high and 3 wide therefore has chroma as i422 but not as
// nv21. Planar colour frames have no such limit.
bool has_chroma(const Frame& frame) {
    const bool in_every_row = frame.format == i422 || frame.format == yuyv || frame.format == uyvy;
    return frame.format == nchw || (frame.planes.shape.w > 1 && (frame.planes.shape.h > 1 || in_every_row));
}

// The truth is asked for only where the layer makes sense; else it has to answer 2.
template <class Describe, class Truth>
void expect_picture(const Frame& frame, bool makes_sense, Describe&& describe, Truth&& truth) {
    Net n(DataType::u8);
    const Outcome made = outcome(n, describe(n.b, frame.feed(n)));
    ASSERT_EQ(made.status, makes_sense ? tarn_ok : tarn_bad_argument);
    // The check stops at its first half for a refused layer, so truth() is never called with a
    // window it can't handle.
    EXPECT_TRUE(!makes_sense || made.values.data == truth().data);
}

void expect_resize(const Frame& frame, ImageWindow window, Extent size, CropOptions options) {
    // Only the window's size decides, not its place: one that lies wholly outside the image still
    // has to give a picture.
    expect_picture(
        frame, has_chroma(frame) && window.height > 0 && window.width > 0,
        [&](NetBuilder& b, const CameraImage& image) { return crop_resize(b, image, window, size, options); },
        [&] { return plain_resize(frame, window, size, options); });
}

// The window isn't part of the condition at all. Empty sizes, endless zooms and NaN must all give
// the same picture as the plain version; only missing chroma is refused, and grey doesn't need it.
void expect_warp(const Frame& frame, const TurnedWindow& window, Extent size, Wanted wanted) {
    expect_picture(
        frame, has_chroma(frame) || wanted == Wanted::grey,
        [&](NetBuilder& b, const CameraImage& image) { return warp(b, image, window, size, wanted); },
        [&] { return plain_warp(frame, window, size, wanted, ChannelOrder::rgb); });
}

// By every operator that has a window.
void expect_windows(Shape shape, const std::function<ImageWindow()>& upright,
                    const std::function<TurnedWindow()>& turned, Extent size) {
    for (const TarnLayout format : yuv_formats) {
        SCOPED_TRACE(uint32_t(format));
        const Frame frame = noise_frame(format, shape);
        for (const Sampling sampling : {Sampling::bilinear, Sampling::nearest})
            expect_resize(frame, upright(), size, {Wanted::colours, sampling});
        for (const Wanted wanted : {Wanted::colours, Wanted::grey}) expect_warp(frame, turned(), size, wanted);
    }
    for (const TarnLayout format : {nv21, uyvy, nchw})
        expect_resize(noise_frame(format, shape), upright(), size, {Wanted::planes, Sampling::nearest});
    const Frame planes = noise_frame(nchw, shape), plane = noise_frame(nchw, {shape.n, 1, shape.h, shape.w});
    expect_resize(planes, upright(), size, {Wanted::planes});
    for (const Wanted wanted : {Wanted::planes, Wanted::grey}) expect_warp(planes, turned(), size, wanted);
    expect_warp(plane, turned(), size, Wanted::planes);
}
}

TEST(Camera, AnyWindowGivesAPictureOrAStatus) {
    constexpr int32_t extremes[] = {INT32_MIN, INT32_MIN + 1, -65536, -1, 0,
                                  32767, 32768, 65536, INT32_MAX - 1, INT32_MAX};
    // Nine zooms make little sense and seven are usable, some of them repeated, so that nearly
    // half of the draws give a real picture.
    constexpr float zooms[] = {0, -1, 1e-40f, 1e-9f, 1e4f, 3e38f, INFINITY, -INFINITY, NAN, 1, 1, 1, 1, 0.7f, 0.7f, 2};
    std::mt19937 random(1);
    const auto number = [&] {
        // One number in three is extreme, the others are 1 to 9. All four numbers of a window are
        // ordinary in (2/3)^4, about a fifth of the cases.
        return random() % 3 == 0 ? extremes[random() % std::size(extremes)] : int32_t(random() % 9 + 1);
    };
    // Braces evaluate their values from left to right, so the fixed seed gives the same windows
    // with any compiler.
    const auto upright = [&] { return ImageWindow{number(), number(), number(), number()}; };
    const auto turned = [&] {
        return TurnedWindow{{number(), number()}, number(), number(), number(), number(), number(),
                            zooms[random() % std::size(zooms)]};
    };
    for (int round = 0; round < 20; ++round) expect_windows({2, 3, 9, 16}, upright, turned, {3, 5 + round % 4});
}

TEST(Camera, TheSmallestImagesGiveAPictureOrAStatus) {
    for (int h = 1; h <= 3; ++h)
        for (int w = 1; w <= 3; ++w) {
            SCOPED_TRACE(testing::Message() << h << " x " << w);
            const Shape shape = {2, 3, h, w};
            // A window of 3 x 3 reaches beyond all of these images but the largest.
            expect_windows(shape, [] { return ImageWindow{0, 0, 3, 3}; },
                           [] { return TurnedWindow{2, 0, 0, 0, 0, 5}; }, {w, h});
            for (const TarnLayout format : yuv_formats) {
                const Frame frame = noise_frame(format, shape);
                expect_picture(
                    frame, has_chroma(frame), [](auto& b, const auto& image) { return to_colours(b, image); },
                    [&] { return plain_colours(frame.seen()); });
                // The way back to YUV is checked for the other five formats only.
                if (format == nv12) continue;

                const Frame colours = noise_frame(nchw, shape);
                Net n(DataType::u8);
                const Outcome made = outcome(n, to_yuv(n.b, colours.feed(n).tensors[0], format).tensors[0], format);
                // yuyv takes any size here, nv21 any width but only even heights, and the rest
                // need both to be even. An image 2 high and 3 wide thus works as nv21 and is a bad
                // argument as i420.
                const int status = format == yuyv   ? tarn_ok
                                   : format == nv21 ? (h % 2 ? tarn_unsupported : tarn_ok)
                                                    : (h % 2 || w % 2 ? tarn_bad_argument : tarn_ok);
                ASSERT_EQ(made.status, status);
                const Frame truth = {format, plain_yuv(colours.planes)};
                // A status other than 0 leaves no picture to compare.
                EXPECT_TRUE(status || made.values.data == truth.packed()[0].values.data);
            }
        }
}

TEST(Camera, AnOddLastRowAndColumnMayHaveChromaOfTheirOwn) {
    constexpr TarnDataType u8 = TarnDataType::u8;
    std::vector<double> red_corner(3 * 9);
    // The last chroma sample belongs to the corner pixel alone. Its V of 255 gives a red of 1.402
    // * (255 - 128) = 178, while green and blue stay at 0. Index 8 is the last pixel of the red
    // plane.
    red_corner[8] = 178;
    expect_results({{"3 x 3", op_i420_to_rgb,
                     {{"1x1x3x3@39", u8}, {"1x1x2x2@40", u8, {128}}, {"1x1x2x2@41", u8, {128, 128, 128, 255}}}, "",
                     {"", u8, red_corner}}});
}

TEST(Camera, ANetTakesEverySmallerFrame) {
    NetBuilder b(DataType::u8);
    const CameraImage frame = camera_input(b, nv21, {12, 40});
    b.output(to_colours(b, to_yuv(b, to_colours(b, frame), yuyv)));
    OpenNet planned(b.finish(Backend::cpu));
    // The planned width comes first, then the smallest, then odd ones, so the net has to grow
    // again after it has shrunk.
    for (const int32_t width : {40, 2, 17, 33, 39}) {
        const int32_t dims[] = {1, 2, 6, width};
        // Chroma of 128 means no colour, so 128 throughout has to survive all three conversions
        // unchanged. Both buffers live for one round only, which is why their pointers are set
        // again each time.
        std::vector<uint8_t> grey(size_t(2 * 6 * width), 128), colours(size_t(3 * 6 * width));
        Tarn_Net_SetInputShape(planned.net, 0, dims);
        Tarn_Net_SetInputData(planned.net, 0, grey.data());
        Tarn_Net_SetOutputData(planned.net, 0, colours.data());
        EXPECT_EQ(Tarn_Net_Forward(planned.net, nullptr), 0) << width;
        EXPECT_EQ(colours, std::vector<uint8_t>(colours.size(), 128)) << width;
    }
}
