/*
 * Writes host data into several kinds of OpenCL memory, reads it back and compares, under vendor
 * names that switch the runtime between buffers, images and images over buffers. Data goes through
 * the tarn_cl_mem functions or the object's own methods, with pitches counted in elements. A
 * disguise comes before the ClReference and the memory after it, so that they end in the opposite
 * order. A count of objects then shows whether all were released.
 */
#include "engine/opencl/memory.h"

#include <gtest/gtest.h>

#include "support/opencl.h"

namespace {
using test_opencl::Disguise;
using enum TarnDataType;

// Runs from 1 to 251 and starts over, so no byte is 0 and cleared or padded bytes stand out; the
// odd period keeps rows of 8 or 64 from looking alike.
std::vector<uint8_t> counting(size_t bytes) {
    std::vector<uint8_t> all(bytes);
    for (size_t i = 0; i < bytes; ++i) all[i] = uint8_t(i % 251 + 1);
    return all;
}

ClPitches pitches_of(GpuMemory& memory) { return {memory.row_pitch(), memory.plane_pitch(), memory.plane_pitch()}; }
}

TEST(OpenClMemory, EveryKindReturnsWhatWasWritten) {
    NEEDS_OPENCL();
    for (const char* const vendor : {"Vivante", "Intel", "QUALCOMM"}) {        // buffers, images, images of buffers
        const Disguise disguise({vendor});
        const ClReference runtime;
        ASSERT_TRUE(runtime);
        const std::unique_ptr<GpuMemory> parent(tarn_cl_mem_create_buffer(u8, 8192, 1, 1, {1, 1, 1}));
        for (const TarnDataType type : {f32, f16, u8, i32, i16})
            for (const TarnLayout layout : {TarnLayout(0), TarnLayout(1), TarnLayout(2)})
                for (const bool is_view : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << vendor << ' ' << int(type) << ' ' << int(layout) << ' ' << is_view);
                    const std::unique_ptr<GpuMemory> memory(
                        is_view ? tarn_cl_mem_create_alias(parent.get(), 1024, layout, type, 5, 3, 6)
                                : tarn_cl_mem_create_for_layout(layout, type, 5, 3, 6));
                    ASSERT_TRUE(memory);
                    const ClCopyShape shape = {element_size(type), 5, 3, 1, 3, 2};
                    const std::vector<uint8_t> written = counting(90 * shape.element_size);
                    std::vector<uint8_t> read(written.size());
                    EXPECT_EQ(tarn_cl_mem_write(shape, written.data(), {5, 15, 15}, memory.get(), pitches_of(*memory)),
                              0);
                    EXPECT_EQ(tarn_cl_mem_read(shape, memory.get(), pitches_of(*memory), read.data(), {5, 15, 15}), 0);
                    EXPECT_EQ(read, written);
                    const bool is_image = !tarn_cl_uses_buffers() && layout != TarnLayout::plain;
                    // The handle is there for buffers and for images made over one. The vendor is
                    // compared as a string because == on two char pointers would compare
                    // addresses.
                    EXPECT_EQ(memory->buffer_handle() != nullptr, !is_image || vendor == std::string("QUALCOMM"));
                    EXPECT_EQ(memory->buffer_handle(), memory->buffer_handle());

                    // The host copy takes over the memory's own pitches. It starts as 1s, and byte
                    // 17 must become 18 by the write and 0 by the clear, so a read that does
                    // nothing fails.
                    std::vector<uint8_t> whole(memory->byte_size(), 1);
                    const ClCopyShape run = {shape.element_size, 5, 3, 1, 6};
                    EXPECT_TRUE(memory->write(counting(whole.size()).data(), run, pitches_of(*memory)));
                    EXPECT_TRUE(memory->read(whole.data(), run, pitches_of(*memory)));
                    EXPECT_EQ(whole[17], 18);
                    EXPECT_TRUE(memory->clear() && memory->read(whole.data(), run, pitches_of(*memory)));
                    EXPECT_EQ(whole[17], 0);
                }
    }
    EXPECT_EQ(test_opencl::objects(), 0);
}

TEST(OpenClMemory, SharedMemoryIsReachedByMapping) {
    NEEDS_OPENCL();
    {
        const ClReference runtime;
        GpuSvmMemory memory, part;
        ASSERT_TRUE(memory.allocate({u8, 64, 2, 1, {1, 1, 1}}, 0, 0));
        const std::vector<uint8_t> written = counting(120);
        EXPECT_EQ(tarn_cl_mem_write({1, 60, 2}, written.data(), {60, 120, 120}, &memory, pitches_of(memory)), 0);
        // The view begins 64 bytes in, at the second row. Its places 58 and 59 hold elements 118
        // and 119 of the 60-wide source, so 119 and 120, while 60 and 61 are the row's padding.
        ASSERT_TRUE(part.alias({64, memory.native_handle(), nullptr, -1}, {u8, 64, 1, 1, {1, 1, 1}}, 0, 0));
        const uint8_t* const second_row = static_cast<uint8_t*>(part.map());
        ASSERT_TRUE(second_row);
        EXPECT_EQ(std::vector(second_row + 58, second_row + 62), (std::vector<uint8_t>{119, 120, 0, 0}));
        EXPECT_TRUE(part.unmap());
    }
    EXPECT_EQ(test_opencl::objects(), 0);
}

TEST(OpenClMemory, RefusesWhatDoesNotFit) {
    NEEDS_OPENCL();
    const Disguise disguise({"Intel"});
    const ClReference runtime;
    const auto made = [](GpuMemory* memory) { return std::unique_ptr<GpuMemory>(memory); };
    EXPECT_TRUE(made(tarn_cl_mem_create_image3d(u8, 4, 1, 2048, {1, 1, 1})));
    EXPECT_FALSE(made(tarn_cl_mem_create_image3d(u8, 4, 1, 2049, {1, 1, 1})));
    // 2⁶⁶ wraps to 0 in 64 bits, so an unchecked product would pass for an empty buffer.
    EXPECT_FALSE(made(tarn_cl_mem_create_buffer(f32, 1 << 30, 1 << 30, 16, {4, 4, 4})));        // 2⁶⁶ bytes
    EXPECT_FALSE(made(tarn_cl_mem_create_for_layout(TarnLayout(21), f32, 4, 4, 4)));
    const auto buffer = made(tarn_cl_mem_create_buffer(u8, 8, 2, 1, {1, 1, 1}));
    EXPECT_FALSE(made(tarn_cl_mem_create_alias(buffer.get(), 0, TarnLayout(16), u8, 1, 1, 1)));
    EXPECT_FALSE(made(tarn_cl_mem_create_device_only(TarnLayout::nchw, f32, 4, 4, 4))->map());
    // Read-only and write-only bind the kernels, not the host, which may still clear and map.
    EXPECT_TRUE(made(tarn_cl_mem_create_read_only(f32, 4, 4, 4, {1, 1, 1}))->clear());
    EXPECT_TRUE(made(tarn_cl_mem_create_write_only(f32, 4, 4, 4, {1, 1, 1}))->map());

    std::vector<uint8_t> bytes(64);
    EXPECT_FALSE(buffer->write(bytes.data(), {1, 17}, {17, 17, 17}));
    // With pitches of 8 and 16 the second block starts at byte 16, where the buffer ends.
    EXPECT_EQ(tarn_cl_mem_write({1, 7, 2, 1, 2}, bytes.data(), {7, 14, 14}, buffer.get(), {8, 16, 16}), -1);   // blocks
    EXPECT_EQ(tarn_cl_mem_read({1, 9}, buffer.get(), {8, 16, 16}, bytes.data(), {9, 9, 9}), -1);               // a row
    // Two luma rows at a pitch of 8 take up the 16 bytes and leave none for chroma. At a pitch of
    // 4 it's 8 + 4, which fits, but only while the rows have no gaps.
    EXPECT_EQ(tarn_cl_mem_write_yuv420sp({1, 4, 2}, bytes.data(), {4, 8, 8}, buffer.get(), {8, 16, 16}), -1);  // chroma
    EXPECT_EQ(tarn_cl_mem_write_yuv420sp({1, 4, 2}, bytes.data(), {4, 8, 8}, buffer.get(), {4, 8, 8}), 0);
    EXPECT_EQ(tarn_cl_mem_write_yuv420sp({1, 3, 2}, bytes.data(), {4, 8, 8}, buffer.get(), {4, 8, 8}), -1);    // gaps
}

TEST(OpenClMemory, WholeNumbersArriveAsHalves) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const std::unique_ptr<GpuMemory> memory(tarn_cl_mem_create_buffer(f16, 3, 1, 1, {4, 1, 1}));
    const auto halves = [&](const void* from, TarnDataType type, int32_t zero_point, float scale) {
        std::array<uint16_t, 4> read = {1, 1, 1, 1};
        EXPECT_EQ(tarn_cl_mem_write_dequant_fp16({0, 3}, from, type, {3, 3, 3}, memory.get(), f16, {4, 4, 4},
                                                 zero_point, scale),
                  0);
        memory->read(read.data(), {2, 4}, {4, 4, 4});
        return read;
    };
    const uint8_t bytes[] = {0, 2, 254};
    const int32_t words[] = {0, 70000, -1};
    // Each value is (number - zero point) * scale: 254 gives 126, which is 0x57e0. 70000 is beyond
    // the largest half, 65504, and becomes infinity, 0x7c00.
    EXPECT_EQ(halves(bytes, u8, 2, 0.5f), (std::array<uint16_t, 4>{0xbc00, 0, 0x57e0, 0}));
    EXPECT_EQ(halves(words, i32, 0, 1), (std::array<uint16_t, 4>{0, 0x7c00, 0xbc00, 0}));
}
