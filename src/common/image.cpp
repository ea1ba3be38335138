/*
 * Derives the memory layout of an image from one table row per format, then allocates, copies or
 * frees its planes by it. A public function looks the format code up under the rules of its family
 * and hands the row to shared helpers, so sizes, pitches and copies agree on how wide and high
 * each plane is. The planes share a single block that starts at plane 0, so freeing that one
 * pointer releases them together.
 */
#include "common/image.h"

#include <cstring>

#include "common/check.h"

namespace {
// One code may be laid out differently under the two: at width 1001, code 3337 has 2002 bytes in a
// row, which pipeline pads to 2004 and tiles to 2008.
enum Rules { pipeline, tiles };
// Under up8 a row has an even number of bytes, 2 for each pixel, so adding 6 is enough to round up
// to a multiple of 8: 10 becomes 16, and 8 stays 8.
enum Pitch { exact, up4, up8 };   // up8: 2 more than needed before it is rounded, as peers expect

// Planes after the first, and by how much they are narrower and lower.
struct Chroma { int planes = 0, across = 1, down = 1; };

// Bytes and pixels hold for the chroma planes too. Semi-planar chroma therefore has across = 1:
// half as many pairs of 2 bytes fill as many bytes as the luma row.
struct Format {
    Rules rules;
    uint32_t first, last;
    int bytes, pixels;     // that many bytes for that many pixels
    Pitch pitch;
    Chroma chroma = {};
    // Without copied, a copy answers unsupported_format; without sized, QHDRP_ImageSize answers
    // −1. Allocation ignores both.
    bool copied = true, sized = true;
};

// The first matching row wins. Ranges under the same rules don't overlap now, so their order is
// free; a new row that overlaps an earlier one would be partly hidden.
constexpr Format formats[] = {
    {pipeline, 3328, 3583, 2, 1, up4},                                  // Bayer, 10 to 16 bits
    {pipeline, 1793, 1793, 1, 1, up4},                                  // gray
    {pipeline,  513,  513, 3, 1, up4, {}, false},                       // B, G, R
    {pipeline,  769,  769, 3, 1, up4},
    {pipeline,  771,  771, 3, 1, up4},
    {pipeline,  770,  770, 4, 1, exact},
    {pipeline,  772,  772, 4, 1, exact},
    {pipeline, 1025, 1028, 3, 1, up4},
    {pipeline, 1281, 1288, 2, 1, up4},
    {pipeline, 3584, 3839, 6, 1, up4, {}, false},
    {pipeline, 1537, 1537, 1, 1, up4, {2, 2, 2}},                       // planar YUV
    {pipeline, 1541, 1541, 1, 1, up4, {2, 2, 2}},
    {pipeline, 1538, 1538, 1, 1, up4, {2, 1, 2}},
    {pipeline, 1542, 1542, 1, 1, up4, {2, 1, 2}},
    {pipeline, 1539, 1539, 1, 1, up4, {2, 2, 1}},
    {pipeline, 1543, 1543, 1, 1, up4, {2, 2, 1}},
    {pipeline, 1540, 1540, 1, 1, up4, {2, 1, 1}},
    {pipeline, 1544, 1544, 1, 1, up4, {2, 1, 1}},
    {pipeline, 2049, 2050, 1, 1, up4, {1, 1, 2}},                       // semi-planar YUV: chroma in pairs
    {pipeline, 2051, 2051, 1, 1, up4, {1, 1, 1}},

    {tiles, 1793, 1793, 1, 1, up4},
    {tiles, 1537, 1537, 1, 1, up4, {2, 2, 2}},
    {tiles, 1539, 1539, 1, 1, up4, {2, 2, 1}},
    {tiles, 1540, 1540, 1, 1, up4, {2, 1, 1}, false, false},
    {tiles, 2049, 2050, 1, 1, up4, {1, 1, 2}},
    {tiles, 2051, 2052, 1, 1, up4, {1, 1, 1}},
    {tiles, 1281, 1281, 2, 1, up4},
    {tiles, 1283, 1283, 2, 1, up4},
    {tiles, 3337, 3340, 2, 1, up8},
    {tiles, 3345, 3348, 2, 1, up8},
    {tiles, 3361, 3364, 2, 1, up8},
    {tiles, 3393, 3396, 2, 1, up8},
    {tiles, 3408, 3408, 2, 1, up8},
    {tiles, 3409, 3409, 2, 1, up8, {3, 1, 1}},                          // the four colours apart
    {tiles, 3410, 3410, 1, 1, up4},
    {tiles, 3329, 3332, 5, 4, up4},                                     // packed
    {tiles, 3585, 3588, 8, 6, exact},
    {tiles, 3589, 3589, 4, 1, exact, {}, false, false},
};

const Format* find(Rules rules, uint32_t code) {
    for (const Format& format : formats)
        if (format.rules == rules && code >= format.first && code <= format.last) return &format;
    return nullptr;
}

int planes_of(const Format& format) { return 1 + format.chroma.planes; }
int across(const Format& format, int plane) { return plane ? format.chroma.across : 1; }
int down(const Format& format, int plane) { return plane ? format.chroma.down : 1; }

// A group begun counts as a whole one: with 5 bytes for 4 pixels, 1001 pixels take 251 groups, or
// 1255 bytes.
int64_t row_bytes(const Format& format, int64_t width) {
    return (width + format.pixels - 1) / format.pixels * format.bytes;
}

int64_t pitch_of(const Format& format, int64_t width) {
    const int64_t bytes = row_bytes(format, width);
    return format.pitch == exact ? bytes : format.pitch == up4 ? (bytes + 3) & ~int64_t{3} : (bytes + 6) & ~int64_t{7};
}

// Format, size and pitches. False when a pitch doesn't fit.
bool lay_out(const Format& format, uint32_t code, int32_t width, int32_t height, KVIMOFFSCREEN* image) {
    image->u32PixelArrayFormat = code;
    image->i32Width = width;
    image->i32Height = height;
    // Only the planes of the format are written, so callers clear the record's other pitches
    // beforehand. Chroma sizes round down: a width of 5 gives 2 samples at across = 2.
    for (int p = 0; p < planes_of(format); ++p) {
        const int64_t pitch = pitch_of(format, width / across(format, p));
        // Earlier planes and the size are already filled in when this fails.
        if (pitch > INT32_MAX) return false;
        image->i32Pitch[p] = int32_t(pitch);
    }
    return true;
}

// Widened before the product, which can exceed 32 bits. Planar YUV 1537 at 1000 × 750 takes 750000
// bytes, then twice 500 · 375, together 1125000.
size_t plane_bytes(const Format& format, const KVIMOFFSCREEN& image, int plane) {
    return size_t(image.i32Pitch[plane]) * size_t(image.i32Height / down(format, plane));
}

size_t total_bytes(const Format& format, const KVIMOFFSCREEN& image) {
    size_t bytes = 0;
    for (int p = 0; p < planes_of(format); ++p) bytes += plane_bytes(format, image, p);
    return bytes;
}

// One block for all planes, one after the other.
int allocate_planes(const Format& format, MemMgrHandle manager, KVIMOFFSCREEN* image) {
    auto* next = static_cast<uint8_t*>(MMemAlloc(manager, total_bytes(format, *image)));
    if (!next) return no_memory;
    for (int p = 0; p < planes_of(format); ++p) {
        // A chroma plane can be empty: at width 1 and across = 2 its pitch is 0. Plane 0 can't,
        // since callers demand a width of at least 1, so it holds the address to free.
        image->pu8Plane[p] = image->i32Pitch[p] ? next : nullptr;
        next += plane_bytes(format, *image, p);
    }
    return ok;
}

// Empty rectangles pass. The chain of comparisons also keeps each edge between 0 and the image's
// size, so later differences can't overflow.
bool inside(const __tag_rect& r, const KVIMOFFSCREEN& image) {
    return r.left >= 0 && r.left <= r.right && r.right <= image.i32Width &&
           r.top >= 0 && r.top <= r.bottom && r.bottom <= image.i32Height;
}

void copy_plane(const Format& format, int plane, KVIMOFFSCREEN* to, const __tag_rect& t, const KVIMOFFSCREEN* from,
                const __tag_rect& f) {
    const int narrower = across(format, plane), lower = down(format, plane);
    const auto place = [&](const KVIMOFFSCREEN* image, const __tag_rect& r) {
        // Edges are halved by rounding down: a left edge of 3 starts at chroma sample 1. Rounding
        // up to whole pixel groups does no harm to the offset, because formats with several pixels
        // in a group are copied only from 0.
        return image->pu8Plane[plane] + ptrdiff_t(r.top / lower) * image->i32Pitch[plane] +
               row_bytes(format, r.left / narrower);
    };
    uint8_t* out = place(to, t);
    const uint8_t* in = place(from, f);
    const size_t bytes = size_t(row_bytes(format, (f.right - f.left) / narrower));
    // Each image advances by its own pitch, so the two may be padded differently; the padding
    // itself isn't copied.
    for (int y = 0; y < (f.bottom - f.top) / lower; ++y, out += to->i32Pitch[plane], in += from->i32Pitch[plane])
        MMemCpy(out, in, bytes);
}

int copy(Rules rules, KVIMOFFSCREEN* to, const __tag_rect& t, const KVIMOFFSCREEN* from, const __tag_rect& f) {
    constexpr Format luma = {pipeline, 0, 0, 1, 1, up4};
    const uint32_t code = from->u32PixelArrayFormat;
    const Format* const format = find(rules, code);
    // The luma plane is copied even though the call still reports unsupported_format. Code 2052 is
    // such a case: 2052 >> 8 is 8, but the pipeline rows end at 2051.
    if (!format && rules == pipeline && (code >> 8 == 6 || code >> 8 == 8))   // YUV whose chroma isn't known
        copy_plane(luma, 0, to, t, from, f);
    if (!format || !format->copied) return unsupported_format;
    for (int p = 0; p < planes_of(*format); ++p) copy_plane(*format, p, to, t, from, f);
    return ok;
}

__tag_rect whole(const KVIMOFFSCREEN& image) { return {0, 0, image.i32Width, image.i32Height}; }
}

int kvim_offscreen_layout(KVIMOFFSCREEN* image, int32_t width, int32_t height, uint32_t code, int32_t rows[3]) {
    if (!image) return bad_argument;
    // Rows and pitches are cleared before anything can fail, so an unknown format leaves zeros.
    // Three entries suffice because no pipeline format has more than three planes.
    std::memset(rows, 0, 3 * sizeof *rows);
    const Format* const format = find(pipeline, code);
    image->u32PixelArrayFormat = code;
    image->i32Width = width;
    image->i32Height = height;
    for (int p = 0; p < 3; ++p) image->i32Pitch[p] = 0;
    if (!format) return unsupported_format;
    if (width < 1 || height < 1 || !lay_out(*format, code, width, height, image)) return bad_argument;
    for (int p = 0; p < planes_of(*format); ++p) rows[p] = height / down(*format, p);
    return ok;
}

int kvim_offscreen_alloc(KVIMOFFSCREEN** out, int32_t width, int32_t height, uint32_t code, MemMgrHandle manager) {
    *out = nullptr;
    auto* image = static_cast<KVIMOFFSCREEN*>(MMemAlloc(manager, sizeof(KVIMOFFSCREEN)));
    if (!image) return no_memory;
    *image = {};
    int32_t rows[3];
    int status = kvim_offscreen_layout(image, width, height, code, rows);
    // A good layout proves that the code is in the table, so find can't return null here. The
    // planes come last: on failure there is only the record to free.
    if (status == ok) status = allocate_planes(*find(pipeline, code), manager, image);
    if (status == ok) *out = image;
    else MMemFree(manager, image);
    return status;
}

void kvim_offscreen_free(KVIMOFFSCREEN** image, MemMgrHandle manager) {
    if (!*image) return;
    // The planes go first, as their address is in the record. The pointer must still be the one
    // that allocation stored.
    MMemFree(manager, (*image)->pu8Plane[0]);
    MMemFree(manager, *image);
    *image = nullptr;
}

int kvim_offscreen_copy_rect(KVIMOFFSCREEN* to, const __tag_rect* to_rect, const KVIMOFFSCREEN* from,
                             const __tag_rect* from_rect) {
    if (!to || !from || to->u32PixelArrayFormat != from->u32PixelArrayFormat) return bad_argument;
    const __tag_rect t = to_rect ? *to_rect : whole(*to), f = from_rect ? *from_rect : whole(*from);
    if (!inside(t, *to) || !inside(f, *from)) return bad_argument;
    // Compared after the bounds check, which rules out overflow in the subtractions.
    if (t.right - t.left != f.right - f.left || t.bottom - t.top != f.bottom - f.top) return bad_argument;
    return copy(pipeline, to, t, from, f);
}

int32_t QHDRP_ImageSize(int32_t width, int32_t height, uint32_t code, KVIMOFFSCREEN* image) {
    const Format* const format = find(tiles, code);
    if (!image || width < 1 || height < 1 || !format || !format->sized) return -1;
    // Worked out in a local record, so the caller's stays untouched on failure. A width or height
    // of 1 becomes 0 and gives 0 bytes, not −1.
    KVIMOFFSCREEN made = {};
    if (!lay_out(*format, code, width & ~1, height & ~1, &made)) return -1;
    const size_t bytes = total_bytes(*format, made);
    if (bytes > INT32_MAX) return -1;
    *image = made;
    return int32_t(bytes);
}

// Keeps odd sizes, unlike QHDRP_ImageSize, so the two can differ in bytes for the same arguments.
// The record is overwritten without being freed: planes it still owns must be released before.
int QHDRP_ImageAlloc(MemMgrHandle manager, int32_t width, int32_t height, uint32_t code, KVIMOFFSCREEN* image) {
    if (!image || width < 1 || height < 1) return bad_argument;
    const Format* const format = find(tiles, code);
    if (!format) return unsupported_format;
    *image = {};
    if (!lay_out(*format, code, width, height, image)) return bad_argument;
    const int status = allocate_planes(*format, manager, image);
    if (status != ok) *image = {};
    return status;
}

int QHDRP_ImageCopy(KVIMOFFSCREEN* to, const KVIMOFFSCREEN* from) {
    if (!to || !from || to->i32Width != from->i32Width || to->i32Height != from->i32Height ||
        to->u32PixelArrayFormat != from->u32PixelArrayFormat)
        return bad_argument;
    return copy(tiles, to, whole(*to), from, whole(*from));
}

void QHDRP_ImageFree(MemMgrHandle manager, KVIMOFFSCREEN* image) {
    if (!image || !image->pu8Plane[0]) return;
    MMemFree(manager, image->pu8Plane[0]);
    // Plane 0 alone tells whether the record owns memory, which makes a second call harmless. The
    // other plane pointers keep their old values and mustn't be used.
    image->pu8Plane[0] = nullptr;
}
