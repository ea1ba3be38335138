/*
 * Checks the guided filters, one led by luma alone and one by all three planes, against a slow
 * version in doubles. `plain_filter` fits a linear model in the window around each pixel and
 * averages the models, with `direct_sums` doing the adding; `expect_plain_result` builds the
 * images, runs the library both into a separate plane and in place, and compares. The other tests
 * cover large sums, flat inputs and refused arguments.
 */
#include "burst/guided_filter.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "burst/byte_channels.h"
#include "yuv_image.h"

namespace {
// Adds up the window around each pixel, first down and then across. Beyond an edge the pixels at it repeat.
cv::Mat1d direct_sums(const cv::Mat1d& image, int radius) {
    // Splitting the window into two passes gives the same sums as a square loop. The clamped index
    // lets the radius exceed the image, as 200 does for 38 x 26.
    cv::Mat1d down(image.size(), 0.0), sums(image.size(), 0.0);
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.cols; ++x)
            for (int d = -radius; d <= radius; ++d) down(y, x) += image(std::clamp(y + d, 0, image.rows - 1), x);
    for (int y = 0; y < image.rows; ++y)
        for (int x = 0; x < image.cols; ++x)
            for (int d = -radius; d <= radius; ++d) sums(y, x) += down(y, std::clamp(x + d, 0, image.cols - 1));
    return sums;
}

// The filter as the books have it, over the area.
cv::Mat1d plain_filter(const std::vector<cv::Mat1d>& guide, const cv::Mat1d& input, int radius, cv::Rect area,
                       double epsilon) {
    const double window = std::pow(2 * radius + 1, 2);
    const auto mean = [&](const cv::Mat1d& of) { return cv::Mat1d(direct_sums(of, radius) / window); };
    const int n = int(guide.size());
    std::vector<cv::Mat1d> all = guide, means, products, line;
    all.push_back(input);
    // These means look at the whole image and are cropped afterwards, so pixels outside the area
    // still count near its sides. The averaging of the models further down sees the area alone and
    // repeats its edges.
    for (const cv::Mat1d& plane : all) means.push_back(mean(plane)(area));
    for (const cv::Mat1d& a : guide)
        for (const cv::Mat1d& b : all) products.push_back(mean(a.mul(b))(area));
    // One plane of slopes for each guide, and last the offset.
    for (int i = 0; i <= n; ++i) line.emplace_back(area.size());

    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; ++x) {
            cv::Mat1d covariance(n, n + 1), slopes;
            // The last column is the covariance of each guide with the input, the right side of
            // the equations. `products` has n + 1 entries for each guide, hence the index.
            for (int i = 0; i < n; ++i)
                for (int j = 0; j <= n; ++j)
                    covariance(i, j) = products[i * (n + 1) + j](y, x) - means[i](y, x) * means[j](y, x);
            // Keeps the equations solvable where the guide is flat. The slopes then become 0 and
            // the offset is the mean of the input.
            covariance.diag() += epsilon;
            cv::solve(covariance.colRange(0, n), covariance.col(n), slopes);
            line[n](y, x) = means[n](y, x);
            // Stores the slope and in the same step takes its share off the offset: mean of the
            // input minus slope times mean of the guide.
            for (int i = 0; i < n; ++i) line[n](y, x) -= (line[i](y, x) = slopes(i)) * means[i](y, x);
        }
    cv::Mat1d out = mean(line[n]);
    for (int i = 0; i < n; ++i) out += mean(line[i]).mul(guide[i](area));
    return out;
}

struct Case { uint32_t format; int radius; bool with_roi; };

// The input follows the guide in part, and a step of its own.
void expect_plain_result(const Case& c, bool colour) {
    const cv::Size size(38, 26);
    const cv::Rect area = c.with_roi ? cv::Rect(5, 0, 30, 19) : cv::Rect({}, size);
    const __tag_rect roi = {area.x, area.y, area.br().x, area.br().y};
    const Yuv yuv = random_yuv(c.format, size);
    std::vector<cv::Mat1d> guide;
    // Chroma planes can be smaller than luma, so each value is repeated to reach full size.
    for (const cv::Mat1b& plane : yuv)
        cv::resize(cv::Mat1d(plane), guide.emplace_back(), size, 0, 0, cv::INTER_NEAREST);
    cv::Mat1b input = cv::Mat1d(0.5 * guide[0] + 0.3 * guide[1] - 0.2 * guide[2]);
    input.colRange(0, 15) += 60;
    // Must follow the making of the input, which draws on all three planes even when luma alone
    // will guide.
    guide.resize(colour ? 3 : 1);

    const YuvImage image(c.format, yuv);
    const auto filter = colour ? QHDRP_GuidedFilterColor : QHDRP_GuidedFilter;
    const cv::Mat1b apart = input.clone(), in_place = input.clone();
    const auto gray = [](const cv::Mat1b& plane) { return gray_image(Out8(plane)); };
    // The two calls differ on purpose and must still agree to the bit. In colour 16.9 has to work
    // like 16, and without a region of its own the first call passes null where the second names
    // the whole image.
    filter(nullptr, image, gray(input), c.radius, c.with_roi ? &roi : nullptr, gray(apart), colour ? 16.9 : 1e-6);
    filter(nullptr, image, gray(in_place), c.radius, &roi, gray(in_place), colour ? 16 : 1e-6);
    EXPECT_EQ(cv::norm(apart, in_place, cv::NORM_INF), 0);

    const cv::Mat1d plain = plain_filter(guide, input, c.radius, area, colour ? 16 : 1e-6);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            if (!area.contains({x, y})) {
                // Outside the region the output isn't written, and the clone still shows the
                // input.
                ASSERT_EQ(apart(y, x), input(y, x));
                continue;
            }
            const double level = std::floor(plain(y - area.y, x - area.x));
            // The colour filter writes bytes of 0 to 255. The one led by luma writes signed bytes,
            // so its results stop at -128 and 127.
            if (colour) ASSERT_NEAR(apart(y, x), std::clamp(level, 0.0, 255.0), 1) << x << ' ' << y;
            else ASSERT_NEAR(int8_t(apart(y, x)), std::clamp(level, -128.0, 127.0), 1) << x << ' ' << y;
        }
}
}

TEST(GuidedFilter, AgreesWithDirectSums) {
    for (const Case& c : {Case{1540, 0, false}, {2050, 1, false}, {513, 4, true}, {2049, 8, true}, {1540, 90, false},
                          {1540, 200, true}})
        for (const bool colour : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.format << ", radius " << c.radius << ", colour " << colour);
            expect_plain_result(c, colour);
        }
}

// Bright pixels, whose squares add up to more than 32 bits.
TEST(GuidedFilter, TheSumsOfAWideFaceDoNotOverflow) {
    // The window has 301 x 301 = 90601 places. Times 250 * 250 that is about 5.7 billion, beyond
    // the 4.29 billion of 32 bits.
    Yuv yuv = flat_yuv(1540, {24, 16}, 250, 240, 245);
    yuv[0].colRange(12, 24) = 200;
    cv::Mat1b mask = yuv[0] == 250;
    // Has to be worked out before the library runs, which overwrites the mask in place.
    const cv::Mat1d plain = plain_filter({yuv[0], yuv[1], yuv[2]}, mask, 150, {0, 0, 24, 16}, 16);
    const KVIMOFFSCREEN image = gray_image(Out8(mask));
    QHDRP_GuidedFilterColor(nullptr, YuvImage(1540, yuv), image, 150, nullptr, image, 16);
    for (const int x : {0, 11, 12, 23}) EXPECT_NEAR(mask(8, x), std::floor(plain(8, x)), 1) << x;
    // The mask was 255 on the left of the step in luma and 0 on the right, and the edge has to
    // stay that steep.
    EXPECT_GT(mask(8, 11) - mask(8, 12), 240);
}

TEST(GuidedFilter, FlatInputsStayFlatAndWrongArgumentsAreRefused) {
    const YuvImage guide(2050, random_yuv(2050, {12, 10}));
    for (const auto filter : {QHDRP_GuidedFilter, QHDRP_GuidedFilterColor}) {
        cv::Mat1b plane(10, 12);
        const auto status = [&](const KVIMOFFSCREEN& by, const cv::Mat1b& out, int radius, __tag_rect roi) {
            // The filter's outcome comes back as a status: `ok` if it returns normally, otherwise
            // what `guarded` makes of the failure.
            return guarded([&] {
                filter(nullptr, by, gray_image(Out8(plane)), radius, &roi, gray_image(Out8(out)), 16);
                return ok;
            });
        };
        for (const int level : {0, 255}) {
            plane = uint8_t(level);
            EXPECT_EQ(status(guide, plane, 2, {0, 0, 12, 10}), 0);
            // In signed bytes a flat 255 can't be told, so the filter led by luma answers 127.
            EXPECT_EQ(cv::countNonZero(plane != std::min(level, filter == QHDRP_GuidedFilter ? 127 : 255)), 0);
        }
        KVIMOFFSCREEN raw = guide;
        raw.u32PixelArrayFormat = 3337;
        EXPECT_EQ(status(raw, plane, 2, {0, 0, 12, 10}), 3);
        EXPECT_EQ(status(guide, plane.rowRange(0, 9), 2, {0, 0, 12, 9}), 2);
        EXPECT_EQ(status(guide, plane, -1, {0, 0, 12, 10}), 2);
        EXPECT_EQ(status(guide, plane, 2, {0, 0, 13, 10}), 2);
        // An empty region is no error, unlike one that reaches past the image.
        EXPECT_EQ(status(guide, plane, 2, {0, 4, 12, 4}), 0);
    }
}
