// Images as KVIMOFFSCREEN records that own their planes: laid out, allocated, copied, released.
//
//     KVIMOFFSCREEN* image;
//     int status = kvim_offscreen_alloc(&image, 1000, 750, 1793, manager);      // 8-bit gray
//     kvim_offscreen_free(&image, manager);
//
// For code that calls the stages with such images: our own keep theirs as cv::Mat, so only the tests call these. Two
// sets of names are for three sets of callers. Images of the night pipeline (kvim_offscreen_) and of the burst merge
// (QHDRP_Image with Layout, Create, Release, CopyAll, CopyRect) are laid out alike. Callers of the tile merge and the
// sharpening (QHDRP_Image with Size, Alloc, Copy, Free) keep the record themselves, give Bayer rows other pitches, and
// know some packed formats. One table in image.cpp holds them all.
//
// Statuses: 2 bad argument, 3 format unknown here, 4 out of memory. A null manager is the heap.
#pragma once
#include <cstdint>

#include "norvale_vrl.h"
#include "platform/memory.h"

// Fills in format, size and pitches, and the number of rows of the first three planes.
int kvim_offscreen_layout(KVIMOFFSCREEN* image, int32_t width, int32_t height, uint32_t format, int32_t rows[3]);
int kvim_offscreen_alloc(KVIMOFFSCREEN** image, int32_t width, int32_t height, uint32_t format, MemMgrHandle manager);
void kvim_offscreen_free(KVIMOFFSCREEN** image, MemMgrHandle manager);
// Both of one format. A null rectangle is the whole image; the two have the same size.
int kvim_offscreen_copy_rect(KVIMOFFSCREEN* to, const __tag_rect* to_rect, const KVIMOFFSCREEN* from,
                             const __tag_rect* from_rect);
inline void kvim_offscreen_copy(KVIMOFFSCREEN* to, const KVIMOFFSCREEN* from) {
    kvim_offscreen_copy_rect(to, nullptr, from, nullptr);
}

inline int QHDRP_ImageLayout(KVIMOFFSCREEN* image, int32_t width, int32_t height, uint32_t format, int32_t rows[3]) {
    return kvim_offscreen_layout(image, width, height, format, rows);
}
inline int QHDRP_ImageCreate(KVIMOFFSCREEN** image, int32_t width, int32_t height, uint32_t format,
                             MemMgrHandle manager) {
    return kvim_offscreen_alloc(image, width, height, format, manager);
}
inline void QHDRP_ImageRelease(KVIMOFFSCREEN** image, MemMgrHandle manager) { kvim_offscreen_free(image, manager); }
inline int QHDRP_ImageCopyRect(KVIMOFFSCREEN* to, const __tag_rect* to_rect, const KVIMOFFSCREEN* from,
                               const __tag_rect* from_rect) {
    return kvim_offscreen_copy_rect(to, to_rect, from, from_rect);
}
inline int QHDRP_ImageCopyAll(KVIMOFFSCREEN* to, const KVIMOFFSCREEN* from) {
    return kvim_offscreen_copy_rect(to, nullptr, from, nullptr);
}

// Bytes of the planes, −1 when there is no such image. Rounds width and height down to even.
int32_t QHDRP_ImageSize(int32_t width, int32_t height, uint32_t format, KVIMOFFSCREEN* image);
int QHDRP_ImageAlloc(MemMgrHandle manager, int32_t width, int32_t height, uint32_t format, KVIMOFFSCREEN* image);
int QHDRP_ImageCopy(KVIMOFFSCREEN* to, const KVIMOFFSCREEN* from);
void QHDRP_ImageFree(MemMgrHandle manager, KVIMOFFSCREEN* image);
