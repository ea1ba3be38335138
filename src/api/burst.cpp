/*
 * Checks a burst or a single image, and turns it into the frames that the pipeline takes. run
 * calls check_burst first and raw_frames after it; NOR_VRL_CorrectImage does the same for one
 * image with check_single and packed. The checks throw a Fault and change nothing. A raw frame
 * only points to samples, either the caller's or those in the context's copies, so both have to
 * stay until the pipeline is through. packed and spread are a pair: one closes gaps between rows
 * by copying, the other brings the result back.
 */
#include "api/burst.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "common/bayer.h"
#include "common/fixed_point.h"
#include "common/raw_format.h"

namespace {
constexpr int grid = 17;   // cells on each side of the lens-shading table

bool positive(float v) { return std::isfinite(v) && v > 0; }

size_t pitch_of(const KVIMOFFSCREEN& image) {
    return size_t(image.i32Pitch[0] ? image.i32Pitch[0] : 2 * image.i32Width);
}

// channelGain is ordered by the places in the Bayer square, so the pattern decides which entry
// belongs to a colour.
float white_balance(const VrlInputInfo& info, int pattern, Channel c) { return info.channelGain[site_of(pattern, c)]; }

void check_image(const KVIMOFFSCREEN& image) {
    require(image.i32Width > 0 && image.i32Height > 0 && image.i32Width % 2 == 0 && image.i32Height % 2 == 0,
            bad_argument, "width and height must be even");
    require(image.pu8Plane[0], bad_argument, "an image has no samples");
    require(image.i32Pitch[0] == 0 || image.i32Pitch[0] >= 2 * int64_t{image.i32Width}, bad_argument,
            "a pitch is shorter than a row");
}

void check_black_levels(const VrlInputInfo& info, int depth) {
    // At 10 bits the largest sample is 1023 and the highest level 1022: above black at least one
    // step remains.
    for (const int32_t level : info.blackLevel)
        require(level >= 0 && level < (1 << depth) - 1, bad_argument, "a black level is out of range");
}

void check_lens_shading(const VrlInputInfo& info) {
    if (!info.bEnableLSC) return;
    const _tag_NOR_LenshadingTable lsc = lens_shading(info);
    for (const auto& table : lsc.flscTable)
        require(std::all_of(table, table + grid * grid, positive), bad_argument, "a lens-shading gain isn't positive");
}

void check_exposure(const VrlInputInfo& info, int pattern) {
    // The product is tested too: two factors of 1e-30 are positive, but a float makes 0 of their
    // product.
    const float exposure = info.shutter * info.sensorGain * info.ispGain;
    for (const float factor : {info.shutter, info.sensorGain, info.ispGain, exposure})
        require(positive(factor), bad_argument, "shutter, sensorGain and ispGain must be positive");
    for (const Channel c : {channel_r, channel_gr, channel_b})
        require(positive(white_balance(info, pattern, c)), bad_argument, "a white-balance gain isn't positive");
}
}

void check_burst(const VrlContext& context, const KVIMOFFSCREEN& output) {
    const VrlInputImages& burst = context.input_images;
    const bool* const end = context.added + burst.frame_count;
    // Two answers: no frame at all is nothing_to_do, 2 of 3 is bad_argument. An emptied burst
    // keeps its frame_count, so only the flags tell.
    require(std::any_of(context.added, end, std::identity()), nothing_to_do, "no frame was added");
    require(std::all_of(context.added, end, std::identity()), bad_argument, "a frame of the burst is missing");

    const uint32_t format = burst.images[0].u32PixelArrayFormat;
    const auto check = [&](const KVIMOFFSCREEN& image, int32_t height) {
        const int depth = RawFormat(image.u32PixelArrayFormat).depth;
        require(depth != 0 && depth != 16, unsupported_format, "a pixel format isn't Bayer of 10, 12 or 14 bits");
        require(image.u32PixelArrayFormat == format, bad_argument, "frames and output must have one format");
        require(image.i32Width == context.width && height == context.height, bad_argument,
                "frames and output must have the size given to NOR_VRL_Init");
        check_image(image);
    };
    for (int i = 0; i < burst.frame_count; ++i) {
        // The height of a frame was cut when it was added; the output's is cut below, for the
        // comparison alone.
        check(burst.images[i], burst.images[i].i32Height);
        check_black_levels(context.frame_infos[i], RawFormat(format).depth);
        check_exposure(context.frame_infos[i], RawFormat(format).pattern);
    }
    check(output, picture_height(output.i32Width, output.i32Height));
    // run takes the shading from the first frame, so the others' tables don't matter.
    check_lens_shading(context.frame_infos[0]);
}

void check_single(const KVIMOFFSCREEN& image, const VrlInputInfo& info) {
    const int depth = RawFormat(image.u32PixelArrayFormat).depth;
    require(depth != 0, unsupported_format, "the pixel format isn't Bayer");
    check_image(image);
    check_black_levels(info, depth);
    require(positive(info.ispGain), bad_argument, "ispGain must be positive");
    check_lens_shading(info);
}

bool share_memory(const KVIMOFFSCREEN& a, const KVIMOFFSCREEN& b) {
    const auto begins_within = [](const KVIMOFFSCREEN& image, const KVIMOFFSCREEN& other) {
        const auto from = reinterpret_cast<uintptr_t>(other.pu8Plane[0]);
        // The subtraction is unsigned, so one comparison tests both ends. With 800 bytes from 1000
        // on, 1500 gives 500 and lies inside, 1800 gives 800 and doesn't, and 900 wraps to a huge
        // number.
        return reinterpret_cast<uintptr_t>(image.pu8Plane[0]) - from < pitch_of(other) * size_t(other.i32Height);
    };
    return begins_within(a, b) || begins_within(b, a);
}

KVIMOFFSCREEN packed(KVIMOFFSCREEN image, Buffer<uint16_t>& copy, bool always) {
    check_image(image);
    const size_t row = 2 * size_t(image.i32Width), pitch = pitch_of(image);
    if (always || pitch != row) {
        // Filled before it replaces copy, so an image that lies in copy's old memory can still be
        // read.
        Buffer<uint16_t> samples(nullptr, size_t(image.i32Width) * size_t(image.i32Height));
        for (size_t y = 0; y < size_t(image.i32Height); ++y)
            std::memcpy(samples.data() + y * size_t(image.i32Width), image.pu8Plane[0] + y * pitch, row);
        copy = std::move(samples);
        image.pu8Plane[0] = reinterpret_cast<uint8_t*>(copy.data());
    }
    image.i32Pitch[0] = int32_t(row);
    return image;
}

void spread(const Buffer<uint16_t>& copy, const KVIMOFFSCREEN& image, int32_t height) {
    // An empty copy means that packed left the samples in place. image has to be the description
    // from before packed, with the caller's plane and pitch; the bytes between its rows stay
    // untouched.
    if (!copy) return;
    const size_t row = 2 * size_t(image.i32Width), pitch = pitch_of(image);
    for (size_t y = 0; y < size_t(height); ++y)
        std::memcpy(image.pu8Plane[0] + y * pitch, copy.data() + y * size_t(image.i32Width), row);
}

int make_raw_image(const KVIMOFFSCREEN* image, int32_t ev, uint32_t format, const VrlInputInfo* info,
                   _tag_RAWImage* raw) {
    if (!image || !info) return bad_argument;
    const auto [depth, pattern] = RawFormat(format);
    *raw = {};
    raw->data = reinterpret_cast<uint16_t*>(image->pu8Plane[0]);
    raw->width = image->i32Width;
    raw->height = image->i32Height;
    raw->pitch = image->i32Pitch[0];
    raw->bitDepth = depth;
    raw->bayer = pattern;
    raw->ev = float(ev);
    raw->sensorGain = info->sensorGain;
    raw->ispGain = info->ispGain;
    raw->totalGain = info->sensorGain * info->ispGain;
    raw->adrcGain = info->adrc_gain;
    raw->shutter = info->shutter;
    raw->awbGain[0] = white_balance(*info, pattern, channel_r);
    raw->awbGain[1] = white_balance(*info, pattern, channel_gr);
    raw->awbGain[2] = white_balance(*info, pattern, channel_b);
    std::ranges::copy(info->blackLevel, raw->blackLevel);
    raw->luxIndex = info->luxIndex;
    return ok;
}

std::vector<_tag_RAWImage> raw_frames(VrlContext& context) {
    const VrlInputImages& burst = context.input_images;
    std::vector<_tag_RAWImage> frames(size_t(burst.frame_count));
    for (size_t i = 0; i < frames.size(); ++i) {
        // A service may hand an earlier frame over again in the place of a dropped one.
        const KVIMOFFSCREEN& taken = burst.images[i];
        // The earliest frame keeps its memory: if the third is the first again, only the third is
        // copied.
        const bool again = std::any_of(burst.images, burst.images + i,
                                       [&](const KVIMOFFSCREEN& earlier) { return share_memory(earlier, taken); });
        const KVIMOFFSCREEN image = packed(taken, context.copies[i], again);
        make_raw_image(&image, to_int(burst.ev[i]), image.u32PixelArrayFormat, &context.frame_infos[i], &frames[i]);
    }
    return frames;
}

void default_black_levels(VrlInputInfo& info, uint32_t format) {
    const int depth = RawFormat(format).depth;
    if (depth != 10 && depth != 12 && depth != 14) return;
    // 64 at 10 bits, 256 at 12 and 1024 at 14; each level is looked at by itself, and 16 bits keep
    // their 0.
    for (int32_t& level : info.blackLevel)
        if (level == 0) level = 1 << (depth - 4);
}

_tag_NOR_LenshadingTable lens_shading(const VrlInputInfo& info) {
    _tag_NOR_LenshadingTable lsc = {.bEnableLSC = info.bEnableLSC,
                                    .i32LSCWidth = grid,
                                    .i32LSCHeight = grid,
                                    .flscTable = {}};
    for (size_t c = 0; c < 4; ++c) {
        // The first gain of the first table decides for all four: 0.05 there makes every gain 1.
        // NaN isn't below 0.1, so it is copied, and check_lens_shading refuses it if shading is
        // enabled.
        if (info.flscTable[0][0] < 0.1f) std::ranges::fill(lsc.flscTable[c], 1.0f);
        else std::ranges::copy(info.flscTable[c], lsc.flscTable[c]);
    }
    return lsc;
}
