/*
 * Turns the caller's image into the packed picture that a network reads; gray images stay gray.
 * QSEG_PrepareInput checks the image, picks a routine from a table by format and mode, and hands
 * it a crop that still points into the caller's memory. BGR and gray images are resized to the
 * size they have before the turn, and turned in place afterwards. The YUV routines go the whole
 * way themselves, turning and converting through temporary images.
 */
#include "ai/portrait/input.h"

#include <algorithm>

#include "ai/image/resize_bilinear.h"
#include "ai/image/rotate.h"
#include "ai/image/shrink.h"
#include "ai/image/yuv_to_bgr.h"
#include "ai/portrait/area_resize.h"
#include "common/parallel.h"

namespace {
bool is_yuv(uint32_t format) { return format == format_nv12 || format == format_nv21; }

// An image in the manager's memory.
struct Temporary : KVIMOFFSCREEN {
    Temporary(MemMgrHandle mem, uint32_t format, cv::Size size) {
        const size_t first = size_t(size.width) * size_t(size.height) * size_t(bytes_in_first_plane(format));
        // The chroma pairs add half as much again: 16 + 8 bytes for 4 x 4 pixels.
        bytes = {mem, is_yuv(format) ? first + first / 2 : first};
        KVIMOFFSCREEN::operator=(packed_image(format, bytes.data(), size));
    }
    Buffer<uint8_t> bytes;
};

void check_image(const KVIMOFFSCREEN& image) {
    const uint32_t format = image.u32PixelArrayFormat;
    require(format == format_bgr || format == format_gray || is_yuv(format), bad_argument);
    // The bound on the width lets an int count three bytes per pixel, which has to hold before the
    // planes are described below.
    require(image.i32Width > 0 && image.i32Width <= INT32_MAX / bgr_bytes && image.i32Height > 0, bad_argument);
    const auto holds_its_rows = [](In8 plane) { return plane.data && plane.pitch >= plane.cols; };
    require(holds_its_rows(first_plane(image)), bad_argument);
    require(!is_yuv(format) || holds_its_rows(chroma_plane(image)), bad_argument);
}

// YUV images come in whole blocks of 2 x 2 pixels, also without a rectangle.
KVIMOFFSCREEN cropped_image(KVIMOFFSCREEN image, const QSegRect* wanted) {
    const uint32_t format = image.u32PixelArrayFormat;
    if (!wanted && !is_yuv(format)) return image;
    QSegRect crop = wanted ? *wanted : QSegRect{0, 0, image.i32Width - 1, image.i32Height - 1};
    require_ok(QSEG_NormalizeRect(image.i32Height, image.i32Width, crop));
    const Out8 first = cropped(first_plane(image), crop, bytes_in_first_plane(format));
    KVIMOFFSCREEN part = {format, crop.width(), crop.height(), {first.data}, {int32_t(first.pitch)}};
    if (is_yuv(format)) {
        const Out8 chroma = chroma_plane(image);
        // A chroma row serves two picture rows, and a pair of two bytes serves two columns, so the
        // column is also the byte offset: top 10, left 20 leads to row 5, byte 20.
        part.pu8Plane[1] = &chroma(crop.top / 2, crop.left);
        part.i32Pitch[1] = int32_t(chroma.pitch);
    }
    return part;
}

// What a routine does. Those for BGR and gray images only resize; those for YUV images also turn and convert.
struct Task {
    MemMgrHandle mem;
    KVIMOFFSCREEN source, picture;
    // Read by the YUV routines only; for the others the size of the picture allows for the turn
    // already.
    int angle;
};
using Routine = void (*)(const Task&);

void QSEG_BgrToInput(const Task& task) {
    const Out8 source = first_plane(task.source), picture = first_plane(task.picture);
    if (source.size() == picture.size()) return copy_rows(source, picture);
    const Buffer<uint8_t> work(task.mem, bgr_work_bytes * size_t(task.picture.i32Width));
    require_ok(resize_bilinear_bgr(work, source, picture));
}

void QSEG_BgrToInputShrink(const Task& task) {
    const int status = resize_area_bgr(&task.source, &task.picture);
    // Out of range is no error here but sends the image the bilinear way; other complaints are
    // thrown.
    if (status == out_of_range) QSEG_BgrToInput(task);
    else require_ok(status);
}

void QSEG_BgrToInputArea(const Task& task) {
    QSEG_AreaResize(first_plane(task.source), first_plane(task.picture), bgr_bytes);
}

void QSEG_GrayToInput(const Task& task) {
    QSEG_ResizeGray(task.mem, first_plane(task.source), first_plane(task.picture));
}

void yuv_to_bgr(const KVIMOFFSCREEN& yuv, const KVIMOFFSCREEN& bgr) {
    require_ok(yuv.u32PixelArrayFormat == format_nv12 ? nv12_to_bgr24(&yuv, &bgr) : nv21_to_bgr24(&yuv, &bgr));
}

void resize_yuv(MemMgrHandle mem, const KVIMOFFSCREEN& source, const KVIMOFFSCREEN& resized) {
    const Buffer<uint8_t> work(mem, yuv_work_bytes * size_t(resized.i32Width));
    require_ok(resize_bilinear_yuv420sp(work, &source, &resized));
}

void shrink_yuv(MemMgrHandle mem, const KVIMOFFSCREEN& source, const KVIMOFFSCREEN& resized) {
    // Copies of the descriptions, so that the fallback below still gets the true format.
    KVIMOFFSCREEN from = source, to = resized;
    from.u32PixelArrayFormat = to.u32PixelArrayFormat = format_nv21;   // the order of the pairs is all the same to it
    const int status = resize_area_yuv420sp(&from, &to);
    if (status == out_of_range) resize_yuv(mem, source, resized);
    else require_ok(status);
}

template <auto resize> void yuv_to_input(const Task& task) {
    const uint32_t format = task.source.u32PixelArrayFormat;
    const cv::Size size = size_in_pixels(task.picture);
    // The size before the turn: for a picture of 320 x 480 and a quarter turn, 480 x 320.
    const Temporary resized(task.mem, format, turned_size(size, task.angle));
    resize(task.mem, task.source, resized);
    if (!is_a_turn(task.angle)) return yuv_to_bgr(resized, task.picture);
    const Temporary turned(task.mem, format, size);
    rotate_plane_u8(task.angle, first_plane(resized), first_plane(turned));
    // Turned in units of two bytes, so that each pair stays together and in order.
    rotate_plane_u8x2(task.angle, chroma_plane(resized), chroma_plane(turned));
    yuv_to_bgr(turned, task.picture);
}

void yuv_to_input_by_area(const Task& task) {
    // Converts before it resizes, which takes three bytes for each source pixel: 6,220,800 for
    // 1920 x 1080.
    const Temporary colours(task.mem, format_bgr, size_in_pixels(task.source));
    yuv_to_bgr(task.source, colours);
    const cv::Size size = turned_size(size_in_pixels(task.picture), task.angle);
    const Temporary resized(task.mem, format_bgr, size);
    QSEG_AreaResize(first_plane(colours), first_plane(resized), bgr_bytes);
    require_ok(QSEG_RotatePacked(task.angle, resized.bytes.data(), task.picture.pu8Plane[0], bgr_bytes, size));
}

// One routine serves both orders, since the format travels with the source and yuv_to_bgr looks at
// it.
constexpr Routine QSEG_Nv12ToInput = yuv_to_input<resize_yuv>, QSEG_Nv21ToInput = QSEG_Nv12ToInput;
constexpr Routine QSEG_Nv12ToInputShrink = yuv_to_input<shrink_yuv>, QSEG_Nv21ToInputShrink = QSEG_Nv12ToInputShrink;
constexpr Routine QSEG_Nv12ToInputArea = yuv_to_input_by_area, QSEG_Nv21ToInputArea = QSEG_Nv12ToInputArea;

struct Routines {
    uint32_t format;
    // Indexed by QSegResize, so the order has to follow its values.
    Routine by_mode[3];
};
// Needs a row for each format that check_image lets through: QSEG_PrepareInput uses what its
// search finds without asking whether it found one.
constexpr Routines routines[] = {
    {format_bgr, {QSEG_BgrToInput, QSEG_BgrToInputShrink, QSEG_BgrToInputArea}},
    {format_gray, {QSEG_GrayToInput, QSEG_GrayToInput, QSEG_GrayToInput}},
    {format_nv12, {QSEG_Nv12ToInput, QSEG_Nv12ToInputShrink, QSEG_Nv12ToInputArea}},
    {format_nv21, {QSEG_Nv21ToInput, QSEG_Nv21ToInputShrink, QSEG_Nv21ToInputArea}},
};

// An image that has the size already is copied, which the bilinear way does.
bool is_worth_shrinking(const KVIMOFFSCREEN& image, const QSegRect* crop, cv::Size size) {
    if (image.i32Width < size.width || image.i32Height < size.height) return false;
    if (!crop) return size_in_pixels(image) != size;
    // The edges are inclusive, so right - left is one less than the width and a crop must exceed
    // the target both ways: 0 to 319 gives 319, too little for 320. The rectangle isn't normalized
    // yet, so the difference is taken in 64 bits lest it overflow.
    return int64_t{crop->right} - crop->left >= size.width && int64_t{crop->bottom} - crop->top >= size.height;
}

void turn_in_place(MemMgrHandle mem, const KVIMOFFSCREEN& picture, int angle) {
    const uint32_t format = picture.u32PixelArrayFormat;
    // Gray pictures ignore an angle that isn't a turn; BGR ones go on and meet the complaint of
    // QSEG_RotatePacked.
    if (angle == 0 || angle == 360 || (format == format_gray && !is_a_turn(angle))) return;
    const cv::Size size = size_in_pixels(picture);
    const Temporary turned(mem, format, turned_size(size, angle));
    require_ok(QSEG_RotatePacked(angle, picture.pu8Plane[0], turned.bytes.data(), bytes_in_first_plane(format), size));
    // This fits, since a turn keeps the number of pixels and neither picture has gaps.
    std::ranges::copy(turned.bytes, picture.pu8Plane[0]);
}
}

void QSEG_PrepareInput(const QSegHandle& handle, const KVIMOFFSCREEN& image, const QSegRect* crop, int32_t angle,
                       uint8_t* picture, QSegResize mode) {
    require(picture && mode <= qseg_area, bad_argument);
    check_image(image);
    const uint32_t format = image.u32PixelArrayFormat;
    const cv::Size size = handle.work_size();
    // A YUV routine turns by itself and ends at the work size. The others write the size before
    // the turn, and turn_in_place finishes below.
    const KVIMOFFSCREEN written = is_yuv(format) ? packed_image(format_bgr, picture, size)
                                                 : packed_image(format, picture, turned_size(size, angle));
    if (mode == qseg_shrink && !is_worth_shrinking(image, crop, size_in_pixels(written))) mode = qseg_bilinear;
    const Routine routine = std::ranges::find(routines, format, &Routines::format)->by_mode[mode];
    routine({handle.mem, cropped_image(image, crop), written, angle});
    if (!is_yuv(format)) turn_in_place(handle.mem, written, angle);
}

int QSEG_RotatePacked(int32_t angle, const uint8_t* source, uint8_t* destination, int channels, cv::Size source_size) {
    const In8 from = packed_rows(source, source_size, channels);
    const Out8 to = packed_rows(destination, turned_size(source_size, angle), channels);
    if (angle == 0 || angle == 360) copy_rows(from, to);
    else if (is_a_turn(angle)) rotate_pixels(angle, from, to, channels);
    else return keep_reason(bad_argument, "a picture can't be turned by this angle");
    return ok;
}
