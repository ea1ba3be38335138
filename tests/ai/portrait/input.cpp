#include <opencv2/imgproc.hpp>

#include "ai/portrait/area_resize.h"
#include "ai/portrait/prepared_net.h"

namespace {
const cv::Size work(12, 8);
constexpr int any_mode = 5, by_area = 5007;      // ids

struct Prepared {
    int status;
    Levels picture;
};

Prepared prepared(const KVIMOFFSCREEN& image, const QSegRect* crop, int angle, int mode, int id = any_mode) {
    PreparedModel model({0, id, work, 2, {{{layer(work, 3)}, {layer(work, 2)}}}});
    Levels picture(size_t(work.area() * (image.u32PixelArrayFormat == format_gray ? 1 : 3)));
    const int status = QSEG_PreProcess(&model, &image, crop, uint32_t(angle), picture.data(), uint8_t(mode));
    return {status, picture};
}

// A gray picture in every format, with gaps between its rows.
struct Images {
    template <class Level>
    Images(cv::Size size, Level level)
        : gray(drawn(size, 1, 3, level)), bgr(drawn(size, 3, 5, [&](int y, int x) { return level(y, x / 3); })),
          chroma(drawn({size.width / 2, size.height / 2}, 2, 7, [](int, int) { return 128; })) {}
    std::vector<KVIMOFFSCREEN> all() const {
        return {bgr_image(bgr), {format_gray, gray.cols, gray.rows, {gray.data}, {int32_t(gray.pitch)}},
                yuv_image(format_nv12, gray, chroma), yuv_image(format_nv21, gray, chroma)};
    }
    Bytes gray, bgr, chroma;
};
}

TEST(AreaResize, GivesTheKnownLevels) {
    const struct { cv::Size from, to; int channels; Levels source, result; } rows[] = {
        {{2, 2}, {1, 1}, 1, {1, 2, 2, 2}, {2}},
        {{2, 2}, {1, 1}, 2, {1, 1, 2, 2, 2, 2, 2, 2}, {1, 1}},
        {{3, 3}, {1, 1}, 1, {1, 2, 2, 2, 2, 2, 2, 2, 2}, {1}},
        {{3, 1}, {2, 1}, 1, {100, 200, 50}, {133, 100}},
        {{2, 1}, {4, 1}, 1, {8, 200}, {8, 8, 200, 200}},
        {{2, 1}, {3, 1}, 1, {0, 200}, {0, 100, 200}},
        {{1, 4}, {2, 2}, 1, {0, 100, 200, 100}, {50, 50, 150, 150}},
    };
    for (const auto& [from, to, channels, source, result] : rows) {
        const Bytes out(to, channels);
        QSEG_AreaResize(with_levels(from, channels, source), out, channels);
        EXPECT_EQ(out.memory, result) << from << to;
    }
}

TEST(AreaResize, StaysWithinALevelOfOpenCv) {
    for (const cv::Size to : {cv::Size(25, 15), {10, 10}, {32, 19}, {1, 1}, {50, 30}, {77, 41}, {90, 7}})
        for (int channels = 1; channels <= 4; ++channels) {
            const Bytes source = speckled({50, 30}, channels, 3), out(to, channels);
            QSEG_AreaResize(source, out, channels);
            cv::Mat expected;
            cv::resize(cv::Mat(30, 50, CV_8UC(channels), source.data, size_t(source.pitch)), expected, to, 0, 0,
                       cv::INTER_AREA);
            EXPECT_LE(cv::norm(cv::Mat(to, expected.type(), out.data), expected, cv::NORM_INF), 1) << to << channels;
        }
}

TEST(PreProcess, CropsAndTurnsEveryFormatInEveryMode) {
    // Four quarters inside a black frame.
    const QSegRect crop = {67, 51, 21, 10};
    const Images images({81, 61}, [](int y, int x) {
        return x < 20 || x > 67 || y < 10 || y > 51 ? 0 : 60 + 50 * (x >= 44) + 100 * (y >= 31);
    });
    const std::pair<int, Levels> corners[] = {{0, {60, 110, 160, 210}},   {90, {160, 60, 210, 110}},
                                              {180, {210, 160, 110, 60}}, {270, {110, 210, 60, 160}},
                                              {360, {60, 110, 160, 210}}};
    for (const KVIMOFFSCREEN& image : images.all())
        for (const int mode : {0, 1, 2})
            for (const auto& [angle, levels] : corners) {
                const auto [status, picture] = prepared(image, &crop, angle, mode, mode == 2 ? by_area : any_mode);
                ASSERT_EQ(status, ok);
                const size_t row = picture.size() / size_t(work.height), last = picture.size() - 1;
                const uint8_t found[] = {picture[0], picture[row - 1], picture[last + 1 - row], picture[last]};
                for (size_t i = 0; i < 4; ++i)
                    EXPECT_NEAR(found[i], levels[i], 1) << image.u32PixelArrayFormat << ' ' << mode << ' ' << angle;
            }
}

TEST(PreProcess, ShrinksOnlyWhatIsLargerAndCopiesWhatFits) {
    const auto level = [](int y, int x) { return 37 * x * x + 91 * y; };
    const QSegRect one_short = {0, 0, work.width - 1, 30}, outside = {36, 0, 99, 30};
    const struct { cv::Size size; const QSegRect* crop; int angle; bool shrinks; } rows[] = {
        {{40, 32}, nullptr, 0, true}, {{40, 32}, &one_short, 0, false}, {{40, 32}, &outside, 0, false},
        {{10, 32}, nullptr, 0, false}, {work, nullptr, 0, false},       {{14, 10}, nullptr, 90, false}};
    for (const auto& [size, crop, angle, shrinks] : rows) {
        const Images images(size, level);
        for (const KVIMOFFSCREEN& image : images.all()) {
            const Prepared shrunk = prepared(image, crop, angle, qseg_shrink);
            EXPECT_EQ(shrunk.status, ok);
            EXPECT_EQ(shrunk.picture != prepared(image, crop, angle, qseg_bilinear).picture,
                      shrinks && image.u32PixelArrayFormat != format_gray) << size << image.u32PixelArrayFormat;
        }
    }
    EXPECT_EQ(prepared(Images(work, level).all()[0], nullptr, 0, qseg_shrink).picture,
              drawn(work, 3, 0, [&](int y, int x) { return level(y, x / 3); }).memory);
}

TEST(PreProcess, BearsOddAndTinyImages) {
    const QSegRect last_pixel = {99, 99, 99, 99};
    for (const cv::Size size : {cv::Size(3, 3), {2, 5}, {27, 19}}) {
        const Images images(size, [](int, int) { return 77; });
        for (const KVIMOFFSCREEN& image : images.all())
            for (const QSegRect* crop : {&last_pixel, static_cast<const QSegRect*>(nullptr)})
                for (const int mode : {0, 1, 2}) {
                    const auto [status, picture] = prepared(image, crop, 90, mode, mode == 2 ? by_area : any_mode);
                    EXPECT_EQ(status, ok);
                    EXPECT_TRUE(std::ranges::all_of(picture, [](int v) { return v == 77 || v == 76; })) << size;
                }
    }
    const Bytes dot = with_levels({1, 1}, 3, {1, 2, 3});
    EXPECT_EQ(prepared(bgr_image(dot), nullptr, 0, 0).picture, pixels(work, {1, 2, 3}));
    EXPECT_EQ(prepared(bgr_image(dot), &last_pixel, 0, 0).status, bad_argument);
}

TEST(PreProcess, RefusesWhatItDoesNotKnow) {
    const Images images({20, 20}, [](int y, int x) { return y * x; });
    for (KVIMOFFSCREEN image : images.all()) {
        const Prepared askew = prepared(image, nullptr, 45, 0);
        EXPECT_EQ(askew.status, image.u32PixelArrayFormat == format_bgr ? bad_argument : ok);
        EXPECT_EQ(askew.picture, prepared(image, nullptr, 0, 0).picture);
        EXPECT_EQ(prepared(image, nullptr, 0, qseg_area).status, bad_argument);
        EXPECT_EQ(prepared(image, nullptr, 0, 3, by_area).status, ok);
        for (void (*spoil)(KVIMOFFSCREEN&) : {+[](KVIMOFFSCREEN& i) { i.u32PixelArrayFormat = 1537; },
                                              +[](KVIMOFFSCREEN& i) { i.pu8Plane[0] = nullptr; },
                                              +[](KVIMOFFSCREEN& i) { i.i32Pitch[0] = 19; },
                                              +[](KVIMOFFSCREEN& i) { i.i32Height = -2; }}) {
            KVIMOFFSCREEN spoilt = image;
            spoil(spoilt);
            EXPECT_EQ(prepared(spoilt, nullptr, 0, 0).status, bad_argument);
        }
    }
}
