// Resizes a picture: each pixel from the four around its place in the source, with weights of 8 bits, cut off.
//
// The caller lends the work memory, aligned to 4 bytes: so many bytes for each column of the destination.
// -1: something is null; -2: too little work memory, or a picture without pixels.
//
//     Buffer<uint8_t> work(manager, plane_work_bytes * small.cols);
//     resize_bilinear_u8(work, mask, small);
#pragma once
#include <span>

#include "ai/image/planes.h"

constexpr size_t plane_work_bytes = 10, yuv_work_bytes = 18, bgr_work_bytes = 22;

// Samples lie in the middle of their pixels.
int resize_bilinear_u8(std::span<uint8_t> work, In8 source, Out8 destination);

// Luma likewise; chroma pairs are picked, in either order. -2 also for an odd height, or an odd width to write.
int resize_bilinear_yuv420sp(std::span<uint8_t> work, const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination);

// The outermost pixels of both pictures nearly coincide: so even at equal sizes a little of the neighbour comes in.
int resize_bilinear_bgr(std::span<uint8_t> work, In8 source, Out8 destination);
