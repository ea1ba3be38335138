// Copies between the host and a memory object whose pitches may differ.
#include <cstring>

#include "common/half.h"
#include "engine/opencl/memory.h"

namespace {
// Host item pitch 0 means that items follow one another without a gap: with 3 blocks at a distance
// of 100 elements, the next item starts at 300.
uint64_t item_pitch(const ClCopyShape& shape, const ClPitches& host) {
    return host.item ? host.item : shape.blocks * host.block;
}

// Gaps on the host are the caller's own, and his buffer may end with its last element.
bool is_one_run(const ClCopyShape& shape, const ClPitches& host, const ClPitches& device) {
    // Pitches count elements. A row of 60 at a pitch of 64 has a gap of 4, which a single copy of
    // the whole would read or overwrite, so such a shape goes row by row.
    const bool has_gaps = host.row != shape.row_length || host.plane != shape.rows * host.row ||
                          host.block != shape.planes * host.plane;
    const bool items_follow = shape.items == 1 || item_pitch(shape, host) == shape.blocks * host.block;
    return tarn_cl_uses_buffers() && !has_gaps && items_follow && host.row == device.row &&
           host.plane == device.plane && host.block == device.block;
}

// Maps the memory around `copy`, which gets its first byte, if the shape lies within it. Images have their own pitches.
template <class Copy> int while_mapped(GpuMemory& memory, const ClCopyShape& shape, ClPitches& device, Copy&& copy) {
    std::byte* const start = static_cast<std::byte*>(memory.map());
    if (!start) return -1;
    // `device` is the caller's own variable, taken by reference: the callbacks that compute places
    // from it run after this, and so see the image's pitches instead of those passed in.
    if (dynamic_cast<GpuImage*>(&memory))
        device = {memory.row_pitch(), memory.plane_pitch(), uint64_t{memory.plane_pitch()} * shape.planes};
    // Checked from the inside out: 3 rows at a pitch of 64 need a plane of at least 192 elements.
    // The last line counts whole blocks with their padding, since write_rows clears up to there.
    const bool fits =
        shape.row_length <= device.row && bounded_product({shape.rows, device.row}) <= device.plane &&
        bounded_product({shape.planes, device.plane}) <= device.block &&
        bounded_product({shape.items, shape.blocks, device.block, shape.element_size}) <= memory.byte_size();
    if (fits) copy(start);
    // unmap stands first in the condition, so it runs even when the shape didn't fit and nothing
    // was copied. If it fails, the copy counts as failed.
    return memory.unmap() && fits ? 0 : -1;
}

// Calls visit(place on the host, place on the device), in elements, for each row in the order of the device.
template <class Visit>
void each_row(const ClCopyShape& shape, const ClPitches& host, const ClPitches& device, Visit&& visit) {
    // Items have no pitch of their own on the device: with 3 blocks an item, block 2 of item 1 is
    // block 5 there. The places on the device ascend, which write_rows relies on.
    for (uint64_t item = 0; item < shape.items; ++item)
        for (uint64_t block = 0; block < shape.blocks; ++block)
            for (uint64_t plane = 0; plane < shape.planes; ++plane)
                for (uint64_t row = 0; row < shape.rows; ++row)
                    visit(item * item_pitch(shape, host) + block * host.block + plane * host.plane + row * host.row,
                          (item * shape.blocks + block) * device.block + plane * device.plane + row * device.row);
}

// write_row(place on the host, the row's bytes on the device) fills the rows; all else becomes 0.
template <class WriteRow>
int write_rows(const ClCopyShape& shape, const ClPitches& host, GpuMemory& to, ClPitches device, WriteRow&& write_row) {
    return while_mapped(to, shape, device, [&](std::byte* start) {
        uint64_t written = 0;
        // `written` is the end of the last row, in elements. With rows of 5 at a device pitch of 8
        // it is 5 after row 0, so row 1, at 8, first clears 5 to 7. The difference is unsigned and
        // must not fall below 0; the check in while_mapped, which keeps rows from overlapping,
        // sees to that.
        const auto clear_until = [&](uint64_t place) {
            std::memset(start + written * shape.element_size, 0, (place - written) * shape.element_size);
        };
        each_row(shape, host, device, [&](uint64_t on_host, uint64_t on_device) {
            clear_until(on_device);
            write_row(on_host, start + on_device * shape.element_size);
            written = on_device + shape.row_length;
        });
        clear_until(uint64_t{shape.items} * shape.blocks * device.block);
    });
}

// The zero point is subtracted in unsigned arithmetic, where wrapping is defined: value 3 with
// zero point 5 becomes -2 after the cast back, and -1 at scale 0.5. memcpy is used because the
// values needn't be aligned.
template <class Source>
void dequantise_row(const std::byte* from, std::byte* to, uint32_t count, int32_t zero_point, float scale) {
    for (size_t i = 0; i < count; ++i) {
        Source value;
        std::memcpy(&value, from + i * sizeof value, sizeof value);
        const int32_t centred = int32_t(uint32_t(value) - uint32_t(zero_point));
        const uint16_t half = uint16_t(tarn_float_to_half(float(centred) * scale));
        std::memcpy(to + i * sizeof half, &half, sizeof half);
    }
}

// Calls copy(place on the host, row on the device, length), in bytes, for each row of luma and chroma.
template <class Copy>
int each_yuv_row(const ClCopyShape& shape, const ClPitches& host, GpuMemory& memory, ClPitches device, Copy&& copy) {
    const uint64_t size = shape.element_size, luma = uint64_t{shape.rows} * shape.row_length;
    // A frame on the host must be dense, with chroma right behind luma; other row or plane pitches
    // fail.
    if (host.row != shape.row_length || host.plane != luma) return -1;
    // Odd sizes round up: 5 by 3 elements give 15 of luma, then 2 chroma rows of 6, so the next
    // frame starts at 27.
    const uint32_t chroma_length = round_up(shape.row_length, 2), chroma_rows = (shape.rows + 1) / 2;
    const uint64_t frame = luma + uint64_t{chroma_rows} * chroma_length;
    // On the device a frame takes two planes, luma in the first and chroma in the second. The
    // shape to be checked therefore has 2 planes and rows of chroma_length, the wider of the two.
    // Padding keeps its content here, unlike in write_rows.
    device.block = 2 * device.plane;
    const ClCopyShape on_device = {shape.element_size, chroma_length, shape.rows, 2, 1, shape.items};
    return while_mapped(memory, on_device, device, [&](std::byte* start) {
        for (uint64_t item = 0; item < shape.items; ++item) {
            std::byte* const first = start + item * device.block * size;
            for (uint64_t y = 0; y < shape.rows; ++y)
                copy((item * frame + y * shape.row_length) * size, first + y * device.row * size,
                     shape.row_length * size);
            for (uint64_t y = 0; y < chroma_rows; ++y)
                copy((item * frame + luma + y * chroma_length) * size, first + (device.plane + y * device.row) * size,
                     chroma_length * size);
        }
    });
}
}

int tarn_cl_mem_write(const ClCopyShape& shape, const void* from, const ClPitches& host, GpuMemory* to,
                      ClPitches device) {
    if (!from || !to) return -1;
    if (is_one_run(shape, host, device)) return to->write(from, shape, host) ? 0 : -1;
    const size_t size = shape.element_size;
    return write_rows(shape, host, *to, device, [&](uint64_t on_host, std::byte* row) {
        std::memcpy(row, static_cast<const std::byte*>(from) + on_host * size, shape.row_length * size);
    });
}

int tarn_cl_mem_read(const ClCopyShape& shape, GpuMemory* from, ClPitches device, void* to, const ClPitches& host) {
    if (!from || !to) return -1;
    if (is_one_run(shape, host, device)) return from->read(to, shape, host) ? 0 : -1;
    const size_t size = shape.element_size;
    return while_mapped(*from, shape, device, [&](const std::byte* start) {
        each_row(shape, host, device, [&](uint64_t on_host, uint64_t on_device) {
            std::memcpy(static_cast<std::byte*>(to) + on_host * size, start + on_device * size,
                        shape.row_length * size);
        });
    });
}

int tarn_cl_mem_write_dequant_fp16(const ClCopyShape& shape, const void* from, TarnDataType from_type,
                                   const ClPitches& host, GpuMemory* to, TarnDataType to_type, ClPitches device,
                                   int32_t zero_point, float scale) {
    if (!from || !to || to_type != TarnDataType::f16) return -1;
    if (from_type != TarnDataType::u8 && from_type != TarnDataType::i32) return -1;
    const auto convert = from_type == TarnDataType::u8 ? dequantise_row<uint8_t> : dequantise_row<int32_t>;
    // Places are in elements, whose size differs between the two sides: element 10 of an i32
    // source is at byte 40, its half at byte 20. So the shape for write_rows, which also sizes the
    // check and the clearing, gets the size of a half.
    ClCopyShape halves = shape;
    halves.element_size = element_size(to_type);
    return write_rows(halves, host, *to, device, [&](uint64_t on_host, std::byte* row) {
        const std::byte* const source = static_cast<const std::byte*>(from) + on_host * element_size(from_type);
        convert(source, row, shape.row_length, zero_point, scale);
    });
}

int tarn_cl_mem_write_yuv420sp(const ClCopyShape& shape, const void* from, const ClPitches& host, GpuMemory* to,
                               ClPitches device) {
    if (!from || !to) return -1;
    // on_host and length are in bytes already, unlike the places that write_rows hands out.
    return each_yuv_row(shape, host, *to, device, [&](uint64_t on_host, std::byte* row, size_t length) {
        std::memcpy(row, static_cast<const std::byte*>(from) + on_host, length);
    });
}

int tarn_cl_mem_read_yuv420sp(const ClCopyShape& shape, GpuMemory* from, ClPitches device, void* to,
                              const ClPitches& host) {
    if (!from || !to) return -1;
    return each_yuv_row(shape, host, *from, device, [&](uint64_t on_host, const std::byte* row, size_t length) {
        std::memcpy(static_cast<std::byte*>(to) + on_host, row, length);
    });
}
