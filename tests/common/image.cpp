/*
 * Tests how images are laid out, allocated, freed and copied, for two families of functions with
 * different rules. The kvim_offscreen functions place the planes one after another in a single
 * block and copy rectangles; the QHDRP_Image functions have other pitches and copy whole images of
 * the same size and format. Refused calls must leave no block behind and no target changed.
 */
#include "common/image.h"

#include <gtest/gtest.h>

#include "common/check.h"
#include "common/buffer.h"

TEST(Image, LayoutsOfEveryFormatFamily) {
    // Rows are padded to whole multiples of four bytes: 5 pixels of three bytes take 16. Odd
    // heights round down for chroma, so 75 rows of luma have 37 of chroma.
    const struct {
        uint32_t format;
        int width, height;
        int pitches[3], rows[3];
    } cases[] = {
        {1793, 5, 3, {8, 0, 0}, {3, 0, 0}},
        {3337, 5, 3, {12, 0, 0}, {3, 0, 0}},
        {3396, 4, 2, {8, 0, 0}, {2, 0, 0}},
        {513, 5, 3, {16, 0, 0}, {3, 0, 0}},
        {770, 5, 3, {20, 0, 0}, {3, 0, 0}},
        {1281, 5, 3, {12, 0, 0}, {3, 0, 0}},
        {3584, 1, 3, {8, 0, 0}, {3, 0, 0}},
        {1537, 101, 75, {104, 52, 52}, {75, 37, 37}},
        {1538, 7, 5, {8, 8, 8}, {5, 2, 2}},
        {1539, 7, 5, {8, 4, 4}, {5, 5, 5}},
        {1540, 1000, 750, {1000, 1000, 1000}, {750, 750, 750}},
        {2049, 7, 5, {8, 8, 0}, {5, 2, 0}},
        {2051, 7, 5, {8, 8, 0}, {5, 5, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.format);
        int32_t rows[3];
        KVIMOFFSCREEN layout = {}, *image;
        EXPECT_EQ(kvim_offscreen_layout(&layout, c.width, c.height, c.format, rows), ok);
        ASSERT_EQ(kvim_offscreen_alloc(&image, c.width, c.height, c.format, nullptr), ok);
        // Follows the planes through the block: each begins where the rows of the one before end,
        // and planes a layout doesn't have are null.
        const uint8_t* next = image->pu8Plane[0];
        for (int p = 0; p < 3; ++p) {
            EXPECT_EQ(image->i32Pitch[p], c.pitches[p]);
            EXPECT_EQ(rows[p], c.rows[p]);
            EXPECT_EQ(image->pu8Plane[p], c.pitches[p] ? next : nullptr);
            next += c.pitches[p] * c.rows[p];
        }
        kvim_offscreen_free(&image, nullptr);
        // Freeing again must do no harm, which relies on the first call changing the caller's
        // pointer.
        kvim_offscreen_free(&image, nullptr);
    }
}

TEST(Image, RefusesWhatItCannotMake) {
    // INT32_MAX pixels of two bytes don't fit a pitch and give 2. The last case has a pitch that
    // fits, but asks for about 4.6e18 bytes and fails as lack of memory.
    const struct {
        uint32_t format;
        int width, height, status;
    } cases[] = {{1536, 8, 8, 3}, {2052, 8, 8, 3}, {3840, 8, 8, 3}, {1793, 0, 8, 2},
                 {1793, 8, -1, 2}, {3337, INT32_MAX, 8, 2}, {1793, INT32_MAX - 8, INT32_MAX, 4}};
    const int held = host::blocks_held();
    for (const auto& c : cases) {
        // Left unset on purpose: a refused call has to write null here itself.
        KVIMOFFSCREEN* image;
        EXPECT_EQ(kvim_offscreen_alloc(&image, c.width, c.height, c.format, nullptr), c.status)
            << c.format << ' ' << c.width;
        EXPECT_FALSE(image);
    }
    EXPECT_EQ(host::blocks_held(), held);
}

TEST(Image, TileMergeHasPitchesOfItsOwn) {
    // Sizing drops an odd row and column: 5 x 5 samples of two bytes count as 4 x 4, which makes
    // 32 bytes with a pitch of 8. Allocating keeps the width of 5 and gets a longer pitch. A size
    // of -1 doesn't mean that allocation fails, as 1540 and 3589 show.
    const struct {
        uint32_t format;
        int width, height, bytes, pitch, allocated_pitch;
    } cases[] = {
        {3337, 5, 5, 32, 8, 16},
        {1537, 100, 50, 7600, 100, 100},
        {3329, 6, 2, 24, 12, 12},
        {1540, 6, 2, -1, 0, 8},
        {3589, 6, 2, -1, 0, 24},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.format);
        KVIMOFFSCREEN sized = {}, made;
        EXPECT_EQ(QHDRP_ImageSize(c.width, c.height, c.format, &sized), c.bytes);
        EXPECT_EQ(sized.i32Pitch[0], c.pitch);
        ASSERT_EQ(QHDRP_ImageAlloc(nullptr, c.width, c.height, c.format, &made), ok);
        EXPECT_EQ(made.i32Pitch[0], c.allocated_pitch);
        EXPECT_EQ(made.i32Width, c.width);
        QHDRP_ImageFree(nullptr, &made);
        QHDRP_ImageFree(nullptr, &made);
    }
}

TEST(Image, TileMergeCopiesOnlyBetweenEquals) {
    // The source has a pitch of 6 bytes for 4 bytes of samples; the nines are its gaps and must
    // not reach the target.
    uint16_t from[] = {1, 2, 9, 3, 4, 9}, to[4] = {};
    const KVIMOFFSCREEN source = {3337, 2, 2, {reinterpret_cast<uint8_t*>(from)}, {6}};
    KVIMOFFSCREEN target = {3337, 2, 2, {reinterpret_cast<uint8_t*>(to)}, {4}}, lower = target, other = target;
    lower.i32Height = 1;
    other.u32PixelArrayFormat = 3338;
    for (KVIMOFFSCREEN* const unfit : {&lower, &other}) EXPECT_EQ(QHDRP_ImageCopy(unfit, &source), bad_argument);
    EXPECT_EQ(to[0], 0);
    EXPECT_EQ(QHDRP_ImageCopy(&target, &source), ok);
    EXPECT_EQ(std::vector(to, to + 4), (std::vector<uint16_t>{1, 2, 3, 4}));
}

TEST(Image, CopiesRectangles) {
    const auto filled = [](uint32_t format, int width, int height) {
        KVIMOFFSCREEN* image;
        // The count runs on through the planes, and steps of 7 repeat only after 256 samples, so a
        // copy that is off by a row or a column shows up.
        EXPECT_EQ(kvim_offscreen_alloc(&image, width, height, format, nullptr), ok);
        for (int p = 0, value = 0; p < 3 && image->pu8Plane[p]; ++p)
            for (int y = 0; y < (p ? height / 2 : height); ++y)
                for (int x = 0; x < image->i32Pitch[p]; ++x)
                    image->pu8Plane[p][y * image->i32Pitch[p] + x] = uint8_t(value++ * 7);
        return image;
    };
    KVIMOFFSCREEN *from = filled(1537, 32, 16), *to = filled(1537, 16, 8), *gray = filled(1793, 16, 8),
                  *colour = filled(513, 16, 8);
    // Right and bottom lie just past the rectangle here, so both valid ones are 16 x 4; the third
    // reaches column 24 of an image 16 wide.
    const __tag_rect right = {16, 4, 32, 8}, left = {0, 0, 16, 4}, outside = {8, 0, 24, 4};
    EXPECT_EQ(kvim_offscreen_copy_rect(to, &left, from, &right), ok);
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 16; ++x) ASSERT_EQ(to->pu8Plane[0][y * 16 + x], from->pu8Plane[0][(y + 4) * 32 + x + 16]);
    // Chroma uses the rectangle halved: from column 16, row 4 in luma to column 8, row 2 here.
    for (int p = 1; p < 3; ++p)
        for (int y = 0; y < 2; ++y)
            for (int x = 0; x < 8; ++x) ASSERT_EQ(to->pu8Plane[p][y * 8 + x], from->pu8Plane[p][(y + 2) * 16 + x + 8]);
    EXPECT_EQ(kvim_offscreen_copy_rect(to, &outside, from, &right), bad_argument);
    // Without rectangles the whole images are meant, and 32 x 16 doesn't match 16 x 8.
    EXPECT_EQ(kvim_offscreen_copy_rect(to, nullptr, from, nullptr), bad_argument);
    EXPECT_EQ(kvim_offscreen_copy_rect(gray, nullptr, to, nullptr), bad_argument);
    // Size and format agree here, so it is the layout itself that is refused.
    EXPECT_EQ(kvim_offscreen_copy_rect(colour, nullptr, colour, nullptr), unsupported_format);
    for (KVIMOFFSCREEN* image : {from, to, gray, colour}) kvim_offscreen_free(&image, nullptr);
}
