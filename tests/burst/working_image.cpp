/*
 * Checks the conversion of YUV and raw frames into a smaller working image, and the display
 * curves. For YUV, plain_mean works out each output sample on its own from the planes the frame
 * was built from, including the way the means are cut off. Raw frames are uniform inside the
 * region, so one luma and one linear level describe the whole result. Output planes start out
 * filled with a marker value, and comparing them whole also shows writes outside the expected
 * area.
 */
#include "burst/working_image.h"

#include <gtest/gtest.h>

#include "burst/display_curve.h"
#include "merge.h"
#include "support/rows.h"
#include "yuv_image.h"

namespace {
// In all of these chroma has half the width of luma; 1281 keeps everything in a single plane.
constexpr uint32_t layouts[] = {1537, 1539, 2049, 2050, 2051, 1281};
constexpr uint8_t unwritten = 99;

Yuv blank(cv::Size size) { return flat_yuv(1540, size, unwritten, unwritten, unwritten); }

int convert(const KVIMOFFSCREEN& frame, const Yuv& out, int factor, const __tag_rect* roi = nullptr,
            const QHDRP_Params* params = nullptr) {
    // An empty plane becomes an empty view, which is how a test asks for luma without chroma.
    const auto view = [](const cv::Mat1b& plane) { return plane.empty() ? Out8() : Out8(plane); };
    return guarded([&] {
        QHDRP_ConvertDownscale(frame, {view(out[0]), view(out[1]), view(out[2])}, roi, factor, params);
        return ok;
    });
}

// What becomes of the block that begins at (x, y).
int plain_mean(uint32_t format, const Yuv& yuv, size_t channel, int factor, int y, int x) {
    const cv::Mat1b& plane = yuv[channel];
    const bool packed = format == 1281;
    // Takes luma coordinates for every channel. With 52 luma and 26 chroma rows, row 5 reads
    // chroma row 2; columns past either side repeat the edge sample.
    const auto at = [&](int row, int col) -> int {
        return plane(row * plane.rows / yuv[0].rows, std::clamp(channel ? col >> 1 : col, 0, plane.cols - 1));
    };
    // At full size, chroma between two samples is averaged from both. U does this at odd columns
    // and V at even ones, and the packed layout takes U's partner from the right instead of the
    // left. At column 0, V's partner is clamped to the same sample.
    if (factor == 1 && channel == 1 && x % 2) return (at(y, x) + at(y, packed ? x + 2 : x - 2)) / 2;
    if (factor == 1 && channel == 2 && x % 2 == 0) return (at(y, x) + at(y, x - 2)) / 2;
    if (factor == 1) return at(y, x);
    // A block two pixels wide needs one chroma column. Of the layouts with full chroma height,
    // 1539 and 1281 average both rows, but 2051 keeps the upper one.
    if (factor == 2 && channel) return format == 1539 || packed ? (at(y, x) + at(y + 1, x)) / 2 : at(y, x);

    using List = std::vector<int>;
    // Large blocks are sampled, not summed in full: factor 4 reads offsets 0 and 2 both ways, so 4
    // of 16 pixels count.
    List down = factor == 2 ? List{0, 1} : factor <= 4 ? List{0, 2} : factor <= 6 ? List{0, 2, 4} : List{0, 3, 6};
    List across = down, taps;
    if (packed && factor == 3) down = {0, 1, 2};
    // The middle column moves with the parity of x at factor 7, so the block's own column in the
    // frame matters, not just its contents.
    if (packed && factor >= 7) across = {0, factor == 7 && x % 2 ? 4 : 2, 6};
    for (const int dy : down)
        for (const int dx : across) taps.push_back(at(y + dy, x + dx));
    const auto sum = [&](int from, int to) { return std::accumulate(taps.begin() + from, taps.begin() + to, 0); };
    if (taps.size() == 4) return sum(0, 4) / 4;
    // Four and two taps are cut down separately before the division. 174763 / 2^20 lies just above
    // 1/6, so a uniform 200 stays 200.
    if (taps.size() == 6) return ((sum(0, 4) / 4 * 4 + sum(4, 6) / 2 * 2) * 174763) >> 20;
    // 116508 / 2^20 lies just below 1/9: nine taps of 200 make 1800 and come out as 199. The
    // packed layout first cuts the sum of eight taps down to a multiple of 8.
    return ((packed ? sum(0, 8) / 8 * 8 + taps[8] : sum(0, 9)) * 116508) >> 20;
}
}

TEST(WorkingImage, EveryLayoutAndFactorAgreesWithThePlainMean) {
    const ShuffledRows shuffled;
    const __tag_rect whole = {0, 0, 69, 51}, inner = {6, 4, 61, 42}, odd = {3, 1, 68, 50};
    for (const uint32_t format : layouts) {
        const Yuv yuv = random_yuv(format, {70, 52});
        const YuvImage frame(format, yuv);
        for (int factor = 1; factor <= 8; ++factor)
            for (const __tag_rect* const roi : {&whole, &inner, &odd}) {
                const Yuv out = blank({72, 54}), expected = blank({72, 54});
                ASSERT_EQ(convert(frame, out, factor, roi == &whole ? nullptr : roi), 0);
                for (size_t channel = 0; channel < 3; ++channel) {
                    const Out8 plain = expected[channel];
                    // The region's last row and column belong to it, hence the + 1, and the output
                    // has an even number of rows and columns. 56 columns by factor 3 give 56 / 6 *
                    // 2 = 18.
                    for (int y = 0; y < (roi->bottom - roi->top + 1) / (2 * factor) * 2; ++y)
                        for (int x = 0; x < (roi->right - roi->left + 1) / (2 * factor) * 2; ++x)
                            plain(y, x) = uint8_t(plain_mean(format, yuv, channel, factor, roi->top + factor * y,
                                                             roi->left + factor * x));
                    EXPECT_TRUE(same(out[channel], expected[channel]))
                        << format << " by " << factor << ", plane " << channel << " from " << roi->left;
                }
            }
    }
}

TEST(WorkingImage, YuvMeansAreCutOff) {
    const Yuv out = blank({16, 16});
    const auto first = [&] { return cv::Vec3i(out[0](0, 0), out[1](0, 0), out[2](0, 0)); };
    YuvImage uniform(2049, flat_yuv(2049, {16, 16}, 200, 100, 60));
    for (int factor = 1; factor <= 8; ++factor) {
        convert(uniform, out, factor);
        EXPECT_EQ(first(), factor < 5 ? cv::Vec3i(200, 100, 60) : cv::Vec3i(199, 99, 59)) << factor;
    }
    // The same bytes read as 2050 swap U and V.
    uniform.u32PixelArrayFormat = 2050;
    convert(uniform, out, 2);
    EXPECT_EQ(first(), cv::Vec3i(200, 60, 100));

    Yuv striped = flat_yuv(1539, {4, 4}, 0, 100, 0);
    // Rows of 100 and 104 tell a mean of both, 102, from a copy of the upper one.
    striped[1].row(1) = 104;
    for (const auto& [format, level] : {std::pair(1539u, 102), {2051u, 100}}) {
        convert(YuvImage(format, striped), out, 2);
        EXPECT_EQ(first()[1], level) << format;
    }
}

TEST(WorkingImage, RawBlocksGiveLumaAndALinearLevel) {
    // At factor 4, going from an isp gain of 1.4 to 1.5 doubles the linear level for light 32 from
    // 512 to 1024. Light below black counts as none.
    const struct { int factor, light; float isp_gain; int luma, linear; } cases[] = {   // light: above black, 10 bits
        {4, 0, 1, 0, 0},         {8, 0, 1, 0, 0},         {4, -20, 1, 0, 0},    {8, -20, 1, 0, 0},
        {4, 300, 1, 228, 4092},  {8, 300, 1, 228, 2646},  // green is 1023, red and blue 300
        {4, 32, 1.4f, 85, 512},  {4, 32, 1.5f, 133, 1024}, {8, 32, 1, 85, 320},
        {2, 128, 4, 119, unwritten * 257}};               // no gains, and no linear level
    for (const auto& [first_format, depth] : {std::pair(3337u, 10), {3346u, 12}, {3395u, 14}, {3364u, 16}})
        for (const auto& c : cases) {
            const int up = depth - 10;
            // Around the region everything is at 1023, so a block that reads past the edge comes
            // out too bright.
            cv::Mat1w raw(40, 48, uint16_t(1023 << up));
            raw(cv::Rect(8, 2, 30, 20)) = (64 + c.light) << up;
            // The pitches stay 0, although the rows of raw lie 48 * 2 = 96 bytes apart.
            const KVIMOFFSCREEN frame = {first_format, raw.cols, raw.rows, {raw.data}, {}};
            QHDRP_Params params = {.blackLevel = {}, .wbGain = {1, 1, 1, 1}, .sensorGain = 1, .ispGain = c.isp_gain};
            std::ranges::fill(params.blackLevel, 64 << up);
            const __tag_rect roi = {8, 2, 37, 21};
            const Yuv out = blank({16, 12}), expected = blank({16, 12});
            const cv::Rect written(0, 0, 30 / (2 * c.factor) * 2, 20 / (2 * c.factor) * 2);
            expected[0](written) = c.luma;
            // The linear level is split over the two chroma planes, high byte first: 4092 becomes
            // 15 and 252. The level 99 * 257 gives 99 in both, which is the same as leaving them
            // unwritten.
            expected[1](written) = c.linear >> 8;
            expected[2](written) = c.linear & 255;
            ASSERT_EQ(convert(frame, out, c.factor, &roi, &params), 0);
            for (size_t i = 0; i < 3; ++i)
                EXPECT_TRUE(same(out[i], expected[i])) << depth << ' ' << c.factor << ' ' << c.light << ": " << i;
        }
}

TEST(WorkingImage, SaysWhyItWritesNothing) {
    const cv::Mat1w samples(32, 32, uint16_t(2000));
    const KVIMOFFSCREEN raw = describe({samples}, QBP_RGGB, 14)[0];
    const YuvImage yuv(1537, random_yuv(1537, {32, 32})), full(1540, random_yuv(1540, {32, 32}));
    KVIMOFFSCREEN without_v = yuv;
    without_v.pu8Plane[2] = nullptr;
    const QHDRP_Params params = Merge().params;
    const __tag_rect whole = {0, 0, 31, 31};
    struct Case { KVIMOFFSCREEN frame; int factor; __tag_rect roi; const QHDRP_Params* params; int status; };
    // Factors outside 1 to 8, regions that leave the frame or end before they begin, and raw
    // without its parameters give 2; a layout or raw factor that isn't supported gives 3.
    const Case cases[] = {
        {yuv, 0, whole, nullptr, 2}, {yuv, 9, whole, nullptr, 2}, {full, 4, whole, nullptr, 3},
        {raw, 1, whole, &params, 3}, {raw, 6, whole, &params, 3}, {raw, 4, whole, nullptr, 2},
        {yuv, 4, {0, 0, 32, 31}, nullptr, 2}, {yuv, 4, {0, -1, 31, 31}, nullptr, 2},
        {yuv, 4, {9, 0, 3, 31}, nullptr, 2},
        {yuv, 3, whole, nullptr, 2},                 // 10 x 10 pixels are too many
        {without_v, 4, whole, nullptr, 2},
        {yuv, 4, {0, 0, 6, 31}, nullptr, 0}};        // narrower than two blocks
    for (const auto& c : cases) {
        const Yuv out = blank({8, 8});
        EXPECT_EQ(convert(c.frame, out, c.factor, &c.roi, c.params), c.status) << &c - cases;
        // This holds for the successful case too: 7 columns by factor 4 give 7 / 8 * 2 = 0 output
        // columns.
        EXPECT_EQ(cv::countNonZero(out[0] != unwritten), 0) << &c - cases;
    }
    for (const KVIMOFFSCREEN& frame : {raw, KVIMOFFSCREEN(yuv)}) {
        const Yuv all = blank({8, 8}), gray = {blank({8, 8})[0]};
        convert(frame, all, 4, nullptr, &params);
        EXPECT_EQ(convert(frame, gray, 4, nullptr, &params), 0);
        EXPECT_TRUE(same(gray[0], all[0]));
    }
}

TEST(DisplayCurve, BothRiseToWhiteWithOneDip) {
    for (const auto& [mode, at_256] : {std::pair(4098u, 178), {1025u, 178}, {257u, 160}}) {
        const DisplayCurve& curve = QHDRP_SelectToneCurve(mode);
        // Entries are 64 times an 8-bit level; the last, 16328, still divides down to 255.
        EXPECT_EQ(curve[256], at_256 * 64);
        EXPECT_EQ(curve[1023], 255 * 64 + 8);
        // The curve steps down by 2 here, so the two halves are checked for order separately; a
        // check over the whole would fail.
        EXPECT_EQ(curve[511] - curve[512], 2);
        EXPECT_TRUE(std::is_sorted(curve.begin(), curve.begin() + 512));
        EXPECT_TRUE(std::is_sorted(curve.begin() + 512, curve.end()));
    }
}
