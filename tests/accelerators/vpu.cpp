#include <algorithm>
#include <future>

#include "engine/vpu/library.h"
#include "engine/vpu/shared_memory.h"
#include "session.h"

namespace {
constexpr Backend vpu = Backend::vpu;
StandIn& driver() { return stand_in_of("libion.so"); }

// The pool as either allocator serves it.
void expect_pool(StandIn& allocator) {
    // The counts below are relative to this one, so blocks held elsewhere don't disturb them.
    const int open = allocator.open;
    uint8_t* const block = static_cast<uint8_t*>(dsp_malloc(100));
    uint8_t* const request = static_cast<uint8_t*>(tarn_shm_alloc_request(8));
    EXPECT_EQ(tarn_shm_block_size(block), 100u);
    EXPECT_TRUE(tarn_shm_is_block(block) && !tarn_shm_is_block(block + 1) && !tarn_shm_block_handle(block + 1));
    // An address inside a block, here the last of its 8 bytes, finds the same kind as its start
    // would.
    EXPECT_EQ(tarn_shm_block_kind(request + 7) - tarn_shm_block_kind(block), 1u);
    // A device address is the block's handle plus the offset: with handle 5, byte 10 lies at 15.
    // The next line goes the way back.
    EXPECT_EQ(tarn_shm_device_address(block + 10), uint64_t{tarn_shm_block_handle(block)} + 10);
    EXPECT_EQ(tarn_shm_host_address(tarn_shm_device_address(block + 10)), block + 10);
    EXPECT_EQ(tarn_shm_device_address(&open), 0u);
    // Neither null nor an address inside a block frees anything, as the count of two open blocks
    // shows.
    for (void* const address : std::initializer_list<void*>{nullptr, block + 1}) tarn_shm_free(address);
    EXPECT_EQ(allocator.open, open + 2);
    for (void* const address : {block, request}) tarn_shm_free(address);
    EXPECT_EQ(dsp_malloc(1u << 31), nullptr);

    // Two threads take 400 blocks each at once. Together they fill the pool's 800 places, so one
    // more is refused, and a block lost between the threads would show in the count.
    const auto take_half = [] {
        std::vector<void*> blocks(400);
        for (void*& each : blocks) tarn_shm_flush(each = dsp_malloc(16), 16);
        return blocks;
    };
    // Without the launch policy this half could be put off until get(), and the two would not
    // overlap.
    std::future<std::vector<void*>> other = std::async(std::launch::async, take_half);
    const std::vector<void*> halves[] = {take_half(), other.get()};
    EXPECT_EQ(dsp_malloc(16), nullptr);
    EXPECT_EQ(allocator.open, open + 800);
    for (const std::vector<void*>& half : halves) std::ranges::for_each(half, tarn_shm_free);
    EXPECT_EQ(allocator.open, open);
}
}

TEST(Dsp, ServesThePool) { expect_pool(stand_in_of("libcdsprpc.so")); }
TEST(Vpu, ServesThePool) { expect_pool(driver()); }

TEST(Vpu, GivesTheBytesOfTheCpu) {
    for (const DataType type : {DataType::u8, DataType::f32}) expect_like_the_cpu(vpu, type);
    expect_like_the_cpu(vpu, wide_net(8, 8));
}

TEST(Vpu, RefusesWhatItCannotSend) {
    // The far side's record has eight places for inputs, so nine is the first count that doesn't
    // fit. The net can still be made; it's the run that fails.
    for (const int inputs : {9, 20}) {
        Session session(wide_net(inputs, 1), vpu);
        ASSERT_EQ(session.status, 0);
        session.run();
        EXPECT_EQ(session.status, tarn_not_completed);
    }
    Session session(small_net(DataType::u8), vpu);
    int32_t dims[4];
    EXPECT_EQ(Tarn_Net_GetOutputDims(session.net, 0, dims, 1), 0u);
    EXPECT_EQ(Tarn_Net_Reserved(session.net, nullptr), tarn_unsupported);
    // The first has room but lies outside the pool, the second is in the pool but holds 8 bytes of
    // the 2 x 4 x 7 x 9 = 504 needed. Each buffer thus has one defect and its own status.
    const Memory outside(8192, false), too_small(8, true);
    for (const auto& [buffer, status] : {std::pair{&outside, tarn_no_data}, {&too_small, tarn_no_room}}) {
        Tarn_Net_SetInputData(session.net, 0, buffer->bytes.data());
        EXPECT_EQ(Tarn_Net_Forward(session.net, nullptr), status);
    }

    Blobs model = small_net(DataType::u8).finish(vpu);
    TarnNet *const graph = reinterpret_cast<TarnNet*>(model.graph.data()), *made;
    EXPECT_EQ(Tarn_Net_GetInfo(graph, 0x40000001), graph->workspace_size);
    EXPECT_EQ(Session(model, Backend::cpu).status, tarn_not_completed);          // none of its blocks is the pool's
    const int status =
        Tarn_Net_Create(&made, graph, graph->size, model.weights.data(), graph->weights_size, nullptr, 0, nullptr);
    EXPECT_EQ(status, 2);
    entries(graph, graph->layers)[0] = graph->size;
    EXPECT_EQ(Session(model, vpu).status, tarn_not_completed);
    // The layer entry is still spoilt from above, yet the status is now another one: the bad
    // output is what gets reported when both are wrong.
    entries(graph, graph->outputs)[0] = graph->size;
    EXPECT_EQ(Session(model, vpu).status, tarn_mismatch);
}

TEST(Vpu, EachRequestSendsWhatTheFarSideExpects) {
    const auto zeros = [](size_t bytes) { return std::string(2 * bytes, '0'); };
    // Numbers are sent low byte first, so `any` accepts those below 65536. A block takes 24 bytes:
    // 8 of zeros, 8 of pointer, 4 of `any` and 4 more zeros.
    const std::string any = "....0000", pointer(16, '.'), block = zeros(8) + pointer + any + zeros(4);
    const std::string parameters = "parameters: ff64" + zeros(14) + "ff000000 ffffffff 0000";
    const auto buffer = [&](const char* port, const std::string& size) {
        return "buffer: 01000000" + any + zeros(4) + size + size + zeros(36) + size + "01000000" + port + "000000";
    };
    Recording recording(driver());
    Session session(wide_net(2, 1), vpu);
    const std::string tagged = any + zeros(4) + pointer + any + zeros(4);
    expect_sent(recording.take(),
                {"algorithm: vpu_lib_tarn_load", buffer("00", any), buffer("01", "80000000"), buffer("02", any),
                 "property:" + tagged + tagged + tagged + zeros(24), parameters});
    session.run();
    const std::string edge = zeros(8) + pointer + "00200000" + zeros(4);
    // The size f0010000 is 0x1f0 = 496, the length of the record below: 20 places of 24 bytes,
    // then 16 bytes that begin with the two inputs and the one output.
    expect_sent(recording.take(),
                {"algorithm: vpu_lib_tarn_forward", buffer("00", any), buffer("01", any), buffer("02", any),
                 buffer("05", "f0010000"), buffer("06", "00200000"), buffer("07", "00200000"), buffer("0e", "00200000"),
                 "property:" + block + zeros(488), parameters,
                 "record:" + block + block + block + edge + edge + zeros(6 * 24) + edge + zeros(8 * 24) +
                     "02000000 01000000 64000000 00000000"});
    int32_t dims[4];
    EXPECT_EQ(Tarn_Net_GetOutputDims(session.net, 0, dims, 4), 4u);
    expect_sent(recording.take(), {"algorithm: vpu_lib_tarn_getinfo", buffer("00", any), buffer("01", "40000000"),
                                   "property:" + block + zeros(56), parameters,
                                   "record:" + block + "1c01" + zeros(38)});
    uint32_t version[4] = {};
    EXPECT_EQ(Tarn_Backend_GetVersion(uint32_t(vpu), version), 0);
    EXPECT_EQ(version[3], 523u);
    // This question concerns no net, so buffer 00 is absent and the 80 bytes of the property are
    // zeros, where the question about dimensions sent a block.
    expect_sent(recording.take(),
                {"algorithm: vpu_lib_tarn_getinfo", buffer("01", "40000000"), "property:" + zeros(80), parameters,
                 "record:" + zeros(24) + "1402" + zeros(30) + "65000000 00000000"});
}

TEST(Vpu, AnyCallMayFail) { sweep_failures(driver(), vpu, {tarn_no_room, tarn_not_completed}); }

TEST(Vpu, WithoutItsStreamNothingIsCompleted) {
    Session session(small_net(DataType::u8), vpu);
    // The net was made while the stream was open. Closing it fails the run but leaves the net
    // whole, so the same session works once the stream is back.
    tarn_vpu_stream_close();
    session.run();
    EXPECT_EQ(session.status, tarn_not_completed);
    uint32_t version[4];
    EXPECT_EQ(Tarn_Backend_GetVersion(uint32_t(vpu), version), tarn_not_completed);
    tarn_vpu_stream_open();
    session.run();
    EXPECT_EQ(session.status, 0);
}
