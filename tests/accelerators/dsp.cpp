#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <future>

#include "common/half.h"
#include "engine/dsp/fastrpc.h"
#include "engine/dsp/remote.h"
#include "engine/external.h"
#include "engine/layers.h"
#include "engine/opencl/entry_points.h"
#include "engine/vpu/shared_memory.h"
#include "session.h"
#include "support/opencl.h"

namespace {
constexpr Backend dsp = Backend::hexagon;
StandIn& transport() { return stand_in_of("libcdsprpc.so"); }

// The input is at once the output, so a test can compare what comes back with the bytes that went
// in.
NetBuilder passage(Shape shape, TarnLayout layout = TarnLayout::nchw, DataType type = DataType::u8) {
    NetBuilder b(type);
    b.output(b.input(shape, {.layout = layout, .range = Range{-10, 15.5f}}));      // steps of 0.1, from 100
    return b;
}
}

TEST(Dsp, GivesTheBytesOfTheCpu) { expect_like_the_cpu(dsp, DataType::u8); }

TEST(Dsp, BytesBecomeFloatsOnTheHost) {
    Session session(passage({2, 1, 1, 37}), dsp);
    Tarn_Net_SetOutputDataType(session.net, 0, uint32_t(DataType::f32));
    const Bytes result = session.run();
    ASSERT_EQ(session.status, 0);
    // The net has 2 * 37 = 74 elements. The 75th place is there to check that zeros follow them.
    float floats[75];
    std::memcpy(floats, result.data(), sizeof floats);
    const float scale = Tarn_Net_GetOutputScale(session.net, 0);
    // The comparison is exact, so the formula matters: scale * (byte - 100) may round differently
    // from the difference of two products.
    for (size_t i = 0; i < 74; ++i) EXPECT_EQ(floats[i], scale * session.buffers[0].bytes[i] - scale * 100) << i;
    EXPECT_EQ(floats[74], 0);
    // This asks for 80 elements where the net gives 74. The setter's own status is not looked at;
    // the refusal is expected from Forward.
    const int32_t longer[] = {2, 1, 1, 40};
    Tarn_Net_SetOutputShape(session.net, 0, longer);
    EXPECT_EQ(Tarn_Net_Forward(session.net, nullptr), tarn_bad_argument);

    Session real(passage({1, 1, 1, 4}, TarnLayout::nchw, DataType::f32), dsp);
    real.run();
    EXPECT_EQ(real.status, tarn_unsupported);
}

TEST(Dsp, ImagesTakeLessRoomThanOnTheCpu) {
    // An item of 6 rows of 20 has 120 bytes of luma, plus 60 of chroma for nv21 and i420 or 120
    // for i422. That makes 180 or 240 bytes; two items stand at the front of the buffer and zeros
    // fill the rest of its 8192 bytes.
    for (const auto& [layout, item] :
         {std::pair{TarnLayout::nv21, 180}, {TarnLayout::i420, 180}, {TarnLayout::i422, 240}}) {
        Session session(passage({2, 2, 6, 20}, layout), dsp);
        Tarn_Net_SetOutputLayout(session.net, 0, uint32_t(layout));
        const Bytes result = session.run();
        ASSERT_EQ(session.status, 0);
        EXPECT_TRUE(std::equal(result.begin(), result.begin() + 2 * item, session.buffers[0].bytes.begin()));
        EXPECT_EQ(std::count(result.begin() + 2 * item, result.end(), 0), 8192 - 2 * item);
    }
}

TEST(Dsp, BufferSizesFollowTheLayout) {
    struct Row {
        uint32_t layout;
        Shape shape;
        std::array<uint32_t, 4> align;
        // Empty when no size can be given, which is different from a size of 0.
        std::optional<uint32_t> bytes;
    };
    // Alignments round the running product up. In the row of 288 bytes, 7 becomes 8, 8 * 5 = 40
    // becomes 48, and 48 * 3 * 2 = 288. An alignment of 0 gives no size, nor does a product that
    // does not fit 32 bits, such as 2^16 * 2^16 = 2^32.
    const Row rows[] = {
        {22, {130, 1, 3, 1}, {1, 1, 1, 1}, 768},     {16, {1, 3, 5, 7}, {1, 1, 1, 1}, 52},
        {0, {2, 3, 5, 7}, {8, 16, 1, 1}, 288},       {4, {2, 3, 5, 7}, {4, 1, 64, 1}, 384},
        {18, {1, 2, 5, 7, 3}, {1, 4, 1, 32}, 224},   {19, {1, 2, 5, 7, 3}, {1, 4, 1, 1}, 240},
        {23, {1, 2, 5, 7}, {4, 64, 1, 1}, 56},       {25, {1, 2, 5, 7}, {4, 1, 1, 1}, 80},
        {2, {1, 2, 5, 7}, {1, 1, 1, 1}, 0},          {0, {1, 2, 5, 7}, {1, 0, 1, 1}, {}},
        {0, {1, 1 << 16, 1 << 16, 1 << 30}, {1, 1, 1, 1}, {}}, {0, {1 << 16, 1, 1, 1 << 16}, {1, 1, 1, 1}, {}},
    };
    for (const Row& row : rows) {
        DspRecord record = {};
        write_shape(row.shape, record.dims);
        std::ranges::copy(row.align, record.align);
        record.type = DataType::u8;
        record.layout = TarnLayout(row.layout);
        EXPECT_EQ(record.buffer_size(), row.bytes) << "row " << &row - rows;
    }
}

TEST(Dsp, TheCountsOfEdgesChooseTheMethod) {
    // A row holds the inputs, the outputs and the expected method, 0 for none. Method 5 has room
    // for 4 inputs and 4 outputs, 6 for 8 and 8, 17 for 4 and 12. So 5 with 9 fits nowhere: too
    // many inputs for 17, too many outputs for 6.
    const std::array<int, 3> rows[] = {{1, 1, 4}, {2, 1, 5}, {4, 5, 6}, {8, 8, 6}, {4, 12, 17}, {5, 9, 0}, {9, 1, 0}};
    for (const auto& [inputs, outputs, method] : rows) {
        SCOPED_TRACE(std::to_string(inputs) + " : " + std::to_string(outputs));
        Session session(wide_net(inputs, outputs), dsp);
        Recording recording(transport());
        session.run();
        const std::vector<std::string> sent = recording.take();
        // The scalars are recorded in memory order: 00020304 means two outputs, three inputs and
        // method 4. The last two hex digits, behind the 8 characters of the label and 6 more
        // digits, are therefore the method; 11 is 17.
        EXPECT_EQ(sent.empty() ? 0 : std::stoi(sent[0].substr(14), nullptr, 16), method);
        EXPECT_EQ(session.status, method ? 0 : 101);
        session.run();
        // Runs again to see that the first run, refused or not, has let go of the net.
        EXPECT_NE(session.status, tarn_busy);
        if (method) expect_like_the_cpu(dsp, wide_net(inputs, outputs));
    }
}

TEST(Dsp, EachMethodSendsWhatTheFarSideExpects) {
    // Gives the four bytes of a number in the order they have in memory: 128 becomes 80000000.
    const auto word = [](size_t n) {
        char text[9];
        std::snprintf(text, sizeof text, "%08x", __builtin_bswap32(uint32_t(n)));
        return std::string(text);
    };
    // Eight bytes that name the net on the far side. The dots stand for digits that may differ
    // from run to run, as do those of a pointer.
    const std::string net = "....000000000000", any_pointer(16, '.');
    // Shape, alignments, type, layout, scale 0.1 and zero point.
    const std::string record = any_pointer + "01000000 01000000 02000000 03000000 01000000  "
                                             "01000000 01000000 01000000 01000000"
                                             "31000000 00000000 cdcccc3d 64000000 00000000";
    const Blobs model = passage({1, 1, 2, 3}).finish(dsp);
    const size_t workspace = Tarn_Net_GetInfo(model.graph.data(), info_workspace_size);
    // Has to exist before the session, or the creating call would be missed.
    Recording recording(transport());
    Session session(model, dsp);
    expect_sent(recording.take(),
                {"scalars: 00010303", "input:" + word(model.graph.size()) + word(128) + word(workspace),
                 "input:" + std::to_string(model.graph.size()), "input:" + std::string(256, '.'), "output: 16"});
    session.run();
    expect_sent(recording.take(), {"scalars: 00020304", "input:" + net + "02000000 06000000 06000000 00000000",
                                   "input:" + record + record, "input: ............", "output: 4", "output: 6"});
    // The zero ends the list, so the 5 behind it is not taken. The two leading ones equal the
    // planned shape, and the records go out unchanged. Both come back as well: 128 bytes are two
    // records of 64.
    const int32_t until_zero[] = {1, 1, 0, 5};
    Tarn_Net_SetInputShape(session.net, 0, until_zero);
    expect_sent(recording.take(),
                {"scalars: 00020208", "input:" + net + "02000000 02000000", "input:" + record + record,
                 "output: 4", "output: 128"});
    // With 20 as the last argument one float travels, 0000803f for 1.0, and the rest of the
    // eight-byte place is zero although more values are at hand.
    const float values[] = {1, 2, 3, 4};
    Tarn_Net_SetScalar(session.net, 9, values, 20);
    expect_sent(recording.take(),
                {"scalars: 0001010c", "input:" + net + "09000000 00000000 0000803f00000000 1400000000000000",
                 "output: 4"});
    // With 15 two floats travel, 1.0 and 2.0, and fill the place.
    Tarn_Net_SetScalar(session.net, 9, values, 15);
    expect_sent(recording.take(),
                {"scalars: 0001010c", "input:" + net + "09000000 00000000 0000803f00000040 0f00000000000000",
                 "output: 4"});
    uint8_t object[] = {1, 2, 3};
    // The last argument carries the object's size, 3, in the form of a pointer.
    Tarn_Net_AttachExternal(session.net, object, reinterpret_cast<void*>(3));
    expect_sent(recording.take(),
                {"scalars: 00010209", "input:" + net + "03000000 00000000", "input: 010203", "output: 4"});
    // The attached object travels again as input, and its three bytes come back as the second
    // output.
    Tarn_Net_RunExternal(session.net, nullptr, nullptr);
    expect_sent(recording.take(),
                {"scalars: 0002020a", "input:" + net + "03000000 03000000", "input: 010203", "output: 4", "output: 3"});
    Tarn_Net_SetExternalFlag(session.net, 1);
    expect_sent(recording.take(), {"scalars: 0001010b", "input:" + net + "01000000 00000000", "output: 4"});
    session.close();
    expect_sent(recording.take(), {"scalars: 00010107", "input:" + net, "output: 4"});

    uint32_t three[] = {1, 2, 3};
    uint64_t two[] = {1, 2};
    // These two methods have no output, so there is no status word to receive; the return value is
    // all that tells of a failure.
    EXPECT_EQ(dsp_call(dsp_three_words, {buffer_of(three)}) | dsp_call(dsp_two_words, {buffer_of(two)}), 0);
    expect_sent(recording.take(), {"scalars: 00000102", "input: 01000000 02000000 03000000",
                                   "scalars: 0000010d", "input: 0100000000000000 0200000000000000"});

    // Two inputs of 6 bytes, an output of 18, and empty places.
    struct Forward {
        size_t row;
        const char* scalars;
        // Zero words that make the number of words behind the eight-byte name even. The first row
        // has 1 count of records, 4 input sizes and 4 output sizes, 9 words in all, so one is
        // added.
        size_t inputs, outputs, padding;
    };
    Session wide(wide_net(2, 1), dsp);
    wide.run();
    // The run sends 12 entries: the scalars, six inputs and five outputs. The eleventh from the
    // end is thus the first input, which begins with the net's name, 16 digits behind the label.
    const std::string name = recording.take().end()[-11].substr(6, 16);
    uint64_t remote;
    // The digits are in memory order but are read here as one number, highest digit first. The
    // byte swap in the call below turns them back into the real name.
    std::sscanf(name.c_str(), "%16lx", &remote);
    // Zeros will do, since what is compared is the message and not the outcome of the call.
    DspRecord records[3] = {};
    for (const Forward& f : {Forward{1, "00050605", 4, 4, 1}, {2, "00090a06", 8, 8, 1}, {3, "000d0611", 4, 12, 1},
                             {4, "0003030e", 1, 2, 0}, {5, "0006060f", 4, 5, 0}, {6, "000a0a10", 8, 9, 0}}) {
        const RemoteBuffer in = {object, 3}, out = {three, 12};
        dsp_call_forward(dsp_forward_methods[f.row], __builtin_bswap64(remote), records, {&in, 1}, {&out, 1});
        std::vector<std::string> wanted = {
            std::string("scalars:") + f.scalars,
            "input:" + name + "03000000 03000000" + std::string(8 * (f.inputs - 1), '0') + "0c000000" +
                std::string(8 * (f.outputs - 1 + f.padding), '0'),
            "input:" + std::string(2 * sizeof records, '0'), "input: 010203"};
        // Places without a buffer are still sent, with size 0, because a method's number of
        // arguments is fixed.
        wanted.insert(wanted.end(), f.inputs - 1, "input:");
        wanted.insert(wanted.end(), {"output: 4", "output: 12"});
        wanted.insert(wanted.end(), f.outputs - 1, "output: 0");
        expect_sent(recording.take(), wanted);
    }
}

TEST(Dsp, RefusesWhatItCannotSend) {
    const NetBuilder description = passage({1, 1, 2, 3});
    Session session(description, dsp);
    TarnNetConfig options;
    Tarn_Config_EnableFlag(Tarn_Config_Init(&options, sizeof options));
    EXPECT_EQ(Tarn_Net_Forward(session.net, &options), tarn_unsupported);
    // Nothing has been attached yet, which is why running the external object and setting its flag
    // are refused here; both go through once an object is attached.
    for (const int status : {Tarn_Net_Reserved(session.net, nullptr), Tarn_Net_FinalizeDevice(session.net),
                             Tarn_Net_RunExternal(session.net, nullptr, nullptr),
                             Tarn_Net_SetExternalFlag(session.net, 0)})
        EXPECT_EQ(status, tarn_unsupported);
    const int32_t huge[] = {1 << 16, 1, 1, 1 << 16}, planned[] = {1, 1, 2, 3};
    // 2^16 * 2^16 elements are more than 32 bits can count. The net then refuses to run until a
    // shape that fits has been set.
    EXPECT_EQ(Tarn_Net_SetInputShape(session.net, 0, huge), tarn_no_room);
    EXPECT_EQ(Tarn_Net_Forward(session.net, nullptr), tarn_bad_argument);
    EXPECT_EQ(Tarn_Net_SetInputShape(session.net, 0, planned), 0);
    Tarn_Net_SetOutputData(session.net, 0, nullptr);
    EXPECT_EQ(Tarn_Net_Forward(session.net, nullptr), tarn_no_data);

    Blobs model = description.finish(dsp);
    TarnNet* made;
    const uint32_t size = uint32_t(model.graph.size());
    uint64_t workspace[16];
    // The caller's workspace of 16 * 8 = 128 bytes is refused here, as is CreateEx below.
    EXPECT_EQ(Tarn_Net_Create(&made, model.graph.data(), size, model.weights.data(), 128, workspace, 128, nullptr), 2);
    EXPECT_EQ(Tarn_Net_CreateEx(&made, model.graph.data(), size, model.weights.data(), 128, nullptr), 101);
}

// The host reads the edges alone; what else is damaged, the far side finds.
TEST(Dsp, RefusesDamagedModels) {
    // Static, so that the lambdas below can use it without a capture; with one they would not
    // convert to function pointers.
    static const auto output_layer = [](TarnNet& n) -> TarnLayer& {
        return *at<TarnLayer>(&n, entries(&n, n.outputs)[0]);
    };
    // The flag tells whether the model reaches the far side before it is refused. An offset equal
    // to n.size points just past the end of the graph.
    const std::pair<void (*)(TarnNet&), bool> damages[] = {
        {[](TarnNet& n) { entries(&n, n.inputs)[0] = n.size; }, false},
        {[](TarnNet& n) { entries(&n, n.inputs)[0] = entries(&n, n.outputs)[0]; }, false},
        {[](TarnNet& n) { output_layer(n).inputs.value = n.size - 8; }, false},
        {[](TarnNet& n) { output_layer(n).inputs.count = 0; }, false},
        {[](TarnNet& n) { entries(&n, n.scalar_values)[0] = entries(&n, n.outputs)[0] + 16; }, false},
        {[](TarnNet& n) { entries(&n, n.layers)[0] = n.size; }, true},
        {[](TarnNet& n) { output_layer(n).state = 0; }, true},
    };
    for (const auto& [apply, is_sent] : damages) {
        // Built anew for each damage, because apply writes into the graph itself.
        Blobs model = small_net(DataType::u8).finish(dsp);
        apply(*reinterpret_cast<TarnNet*>(model.graph.data()));
        Recording recording(transport());
        EXPECT_EQ(Session(model, dsp).status, tarn_mismatch);
        // The status is the same in both cases, so the recorded traffic is what shows which side
        // refused.
        EXPECT_EQ(!recording.take().empty(), is_sent);
    }
}

namespace {
// An external object with one entry: two rows of 130 in each of its tensors.
struct Object {
    // Offsets from the start of the block. A tensor of floats takes at most 2 * 256 * 4 = 2048
    // bytes, so the first ends by 2560, before 4096, and the second by 6144, inside the 8192.
    static constexpr uint32_t list = 80, entry_place = 88, first = 512, second = 4096;
    Object(DataType first_type, DataType second_type, Backend backend) : bytes(8192) {
        head().size = 8192, head().backend = uint32_t(backend), head().entry_count = 1, head().entries = list;
        std::memcpy(&bytes[list], &entry_place, 4);
        entry().id = 77, entry().factor = 4;
        for (TarnTensor* tensor : {&entry().first, &entry().second}) write_shape({1, 2, 1, 130}, tensor->dims);
        entry().first.type = first_type, entry().first.data = first;
        entry().first.scale = 0.5f, entry().first.zero_point = 3;
        entry().second.type = second_type, entry().second.data = second;
    }
    TarnExternal& head() { return *reinterpret_cast<TarnExternal*>(bytes.data()); }
    TarnExternalEntry& entry() { return *reinterpret_cast<TarnExternalEntry*>(&bytes[entry_place]); }
    // Rows of 130 start 256 elements apart. Element 129 is at place 129, but element 130, the
    // first of the second row, is at 256.
    template <class T> T& element(uint32_t tensor, int i) {
        return reinterpret_cast<T*>(&bytes[tensor])[i / 130 * 256 + i % 130];
    }

    Bytes bytes;
};

// Attaches a copy of `from`, lets the far side return it, and has the result converted into `to`.
// Gives the status of that last step, so a damaged object can be told by its number.
int carry(Object& from, Object& to) {
    Session session(passage({1, 1, 2, 3}), dsp);
    Bytes attached = from.bytes;
    EXPECT_EQ(Tarn_Net_AttachExternal(session.net, attached.data(), reinterpret_cast<void*>(attached.size())), 0);
    EXPECT_EQ(Tarn_Net_SetExternalFlag(session.net, 0), 0);
    std::ranges::fill(attached, 0);                             // what counts is what comes back
    const int status = Tarn_Net_RunExternal(session.net, to.bytes.data(), nullptr);
    // The copy was cleared above, so this 1 was written during the run. It is expected for refused
    // objects too: the data are back before the conversion is turned down.
    EXPECT_EQ(attached[56], 1);
    return status;
}
}

TEST(Dsp, StatisticsAreCarriedOverForOpenCl) {
    using enum TarnDataType;
    for (const DataType whole : {u8, i16})
        for (const DataType real : {f16, f32}) {
            // The DSP side has whole numbers in the first tensor and floats in the second; the
            // OpenCL side takes both in one real type.
            Object from(whole, f32, dsp), to(real, real, Backend::opencl);
            for (int i = 0; i < 260; ++i) {
                if (whole == u8) from.element<uint8_t>(Object::first, i) = uint8_t(i);
                else from.element<uint16_t>(Object::first, i) = uint16_t(250 * i);
                from.element<float>(Object::second, i) = float(i);
            }
            to.head().flags = 6, to.head().device_copy = 8000;
            // Taken after the flags and device_copy are set, to show that the conversion writes
            // the tensors and leaves the header and the entry before them alone.
            const Bytes head(to.bytes.begin(), to.bytes.begin() + Object::first);
            ASSERT_EQ(carry(from, to), 0);
            const auto has = [&](uint32_t tensor, int i, float value) {
                return real == f32 ? to.element<float>(tensor, i) == value
                                   : to.element<uint16_t>(tensor, i) == tarn_float_to_half(value);
            };
            for (int i = 0; i < 260; ++i) {
                // A byte starts over at 256, so element 259 holds 3. The 16-bit values count in
                // steps of 1/256; the largest, 250 * 259 = 64750, still fits.
                const float number = whole == u8 ? float(i % 256) : float(250 * i) / 256;
                // Scale 0.5 and zero point 3 apply: a stored 100 becomes (100 - 3) / 2 = 48.5.
                EXPECT_TRUE(has(Object::first, i, (number - 3) / 2)) << i;
                // The second tensor turns into 1 / (factor * value) with a factor of 4: 5 becomes
                // 1 / 20, and 0 becomes infinity.
                EXPECT_TRUE(has(Object::second, i, i ? 1 / float(4 * i) : INFINITY)) << i;
            }
            EXPECT_TRUE(std::equal(head.begin(), head.end(), to.bytes.begin()));
        }

    // The number is the expected status: 101 where counts, back ends or types do not suit, 2 where
    // an id or a shape differs or an offset leaves the block. A second tensor at 7000, for
    // example, would run past 8192.
    const std::pair<void (*)(Object& from, Object& to), int> damages[] = {
        {[](Object& from, Object& to) { from.head().entry_count = to.head().entry_count = 0; }, 101},
        {[](Object& from, Object&) { from.head().entry_count = 2; }, 101},
        {[](Object&, Object& to) { to.head().backend = 2; }, 101},
        {[](Object& from, Object&) { from.entry().first.type = f32; }, 101},
        {[](Object&, Object& to) { to.entry().second.type = f16; }, 101},
        {[](Object& from, Object&) { from.entry().id = 78; }, 2},
        {[](Object& from, Object&) { from.head().entries = 8190; }, 2},
        {[](Object& from, Object&) { from.bytes[Object::list + 3] = 0xff; }, 2},
        {[](Object& from, Object&) { from.entry().second.data = 7000; }, 2},
        {[](Object& from, Object&) { from.entry().first.dims[dim_h] = INT32_MAX; }, 2},
        {[](Object& from, Object&) { from.entry().first.dims[dim_w] = 129; }, 2},
        {[](Object&, Object& to) { to.head().size = 5000; }, 2},
        {[](Object&, Object& to) { to.entry().first.data = 0; }, 2},
    };
    for (const auto& damage : damages) {
        Object from(u8, f32, dsp), to(f32, f32, Backend::opencl);
        damage.first(from, to);
        EXPECT_EQ(carry(from, to), damage.second) << "row " << &damage - damages;
    }
}

TEST(Dsp, AnyCallMayFail) {
    for (const bool by_status : {false, true}) {
        // Closes the handle first, so that opening it is again among the calls that can fail.
        EXPECT_EQ(tarn_dsp_close_handle(), 0);
        // With by_status a failing invoke returns 0 and puts 7 into the answer instead, so 7 joins
        // the statuses passed to the sweep.
        transport().by_status = by_status;
        sweep_failures(transport(), dsp, by_status ? std::vector{1, -1, 7} : std::vector{1, -1});
    }
    transport().by_status = false;

    // Also the opening of the handle, which the next call tries again.
    EXPECT_EQ(tarn_dsp_close_handle(), 0);
    transport().fail_call(2);
    EXPECT_EQ(Session(small_net(DataType::u8), dsp).status, -1);
    EXPECT_STREQ(transport().failed, "remote_handle_open");
    EXPECT_EQ(tarn_dsp_last_error(), -1);
    EXPECT_EQ(Session(small_net(DataType::u8), dsp).status, 0);
    EXPECT_EQ(tarn_dsp_last_error(), 0);
}

TEST(Dsp, ANetRunsOnOneThreadAtATime) {
    Session held(small_net(DataType::u8), dsp), other(small_net(DataType::u8), dsp);
    std::promise<void> inside, go_on;
    // Makes the first buffer shown wait and lets the others through, those of the second net
    // included. A promise can be fulfilled just once, so a second pass would throw.
    std::atomic<bool> first = true;
    transport().watch = [&](std::string_view, std::span<const std::byte>) {
        if (!first.exchange(false)) return;
        inside.set_value();
        go_on.get_future().wait();
    };
    std::future<Bytes> result = std::async(std::launch::async, [&] { return held.run(); });
    // From here on the held net is certain to be in the middle of its call.
    inside.get_future().wait();
    // Tried twice, since a refused attempt must not clear the mark of the thread that is still
    // running.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Tarn_Net_Forward(held.net, nullptr), tarn_busy);
    // Another net runs meanwhile, so the mark belongs to the net and not to the back end.
    const Bytes wanted = other.run();
    go_on.set_value();
    EXPECT_TRUE(result.get() == wanted && !wanted.empty());
    // Cleared after the waiting thread is done and before the locals that the function refers to
    // are gone.
    transport().watch = nullptr;
    EXPECT_TRUE(held.run() == wanted);
}

TEST(Dsp, IsLoadedThroughTheSupportLibrary) {
    void* const support = dlopen("libvndksupport.so", RTLD_NOW);
    // A counter inside the support library, read by reference, so it follows each load and unload.
    // It may not be read after dlclose.
    const int& loads = *static_cast<int*>(dlsym(support, "stand_in_sphal_loads"));
    EXPECT_EQ(tarn_fastrpc_load(), 0);
    EXPECT_EQ(loads, 1);
    tarn_fastrpc_unload();
    EXPECT_EQ(loads, 0);
    EXPECT_EQ(Session(small_net(DataType::u8), dsp).status, tarn_no_backend);
    EXPECT_EQ(vndk_remote_set_mode(1), -1);
    EXPECT_EQ(tarn_fastrpc_load(), 0);
    // OpenCL takes the same way, where the machine has it.
    EXPECT_TRUE(tarn_cl_library_load() ? loads == 2 : !opencl_expected) << loads;
    tarn_cl_library_unload();
    EXPECT_EQ(loads, 1);
    dlclose(support);

    uint32_t far_address = 0;
    testing::internal::CaptureStdout();
    EXPECT_EQ(vndk_remote_mmap(3, 1, 255, 16, &far_address), 0);
    vndk_remote_register_buf(nullptr, 8, 4);
    tarn_shm_free(dsp_malloc(0));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "vndk_remote_mmap: fd = 3,flags = 1,vaddrin = 255,size = 16,vaddrout = 0xff,res = 0\n"
              "vndk_remote_register_buf: buf = 0x0,size = 8,fd = 4\n[NorTarn]\tdsp_malloc size = 0\n");
}

TEST(DspWithoutSupportLibrary, IsLoadedDirectly) {
    EXPECT_EQ(dlopen("libvndksupport.so", RTLD_NOW), nullptr);
    EXPECT_TRUE(tarn_dsp_reachable());
    EXPECT_EQ(Session(small_net(DataType::u8), dsp).status, -1);                // nor is there a program for the DSP
    // The failed session has to give back the shared memory it took before the opening failed.
    EXPECT_EQ(transport().open, 0);
}

TEST(DspWithoutAllocator, IsRefused) {
    EXPECT_NE(dlopen("libcdsprpc.so", RTLD_NOW), nullptr);
    EXPECT_EQ(tarn_fastrpc_load(), -1);
    // The library has this function and lacks the allocator; still the whole table has to be empty
    // after a failed load.
    EXPECT_EQ(fastrpc().remote_handle_open, nullptr);
}

TEST(NoAccelerator, BothBackEndsSaySo) {
    EXPECT_EQ(dsp_malloc(16), nullptr);
    EXPECT_EQ(Session(small_net(DataType::u8), dsp).status, tarn_no_backend);
    // The model was finished for the VPU although the session names the CPU, and the answer is the
    // VPU's.
    EXPECT_EQ(Session(small_net(DataType::u8).finish(Backend::vpu), Backend::cpu).status, tarn_not_completed);
    uint32_t version[4];
    EXPECT_EQ(Tarn_Backend_GetVersion(uint32_t(Backend::vpu), version), tarn_not_completed);
}
