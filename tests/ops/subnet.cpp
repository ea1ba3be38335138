// Sub-networks: what a runtime is handed, in which order, and which blobs never reach it.
#include "ops/edges/subnet.h"

#include "open_net.h"
#include "ops/edges/edges.h"
#include "ops/windows/windows.h"

namespace {
constexpr Shape shape = {1, 2, 2, 4};         // without gaps on the CPU
constexpr size_t samples = shape.elements(), payload_offset = 124 + 2 * 128;
constexpr uint32_t element_word = 77;
using Words = std::vector<uint32_t>;

// One input and one output. The payload is one word, as is the start of each tail and of the header's region.
Words sound_blob() {
    Words blob(payload_offset / 4 + 1);
    std::ranges::copy(Words{0x3010, 0x41514353, 3, 0, 1, 1, 'r'}, blob.begin());
    blob[30] = payload_offset;
    std::ranges::copy(Words{element_word, 1, 2, 2, 4, 'i'}, &blob[31 + 5]);
    std::ranges::copy(Words{element_word, 1, 1, 4, 4, 'o'}, &blob[31 + 32 + 5]);
    blob.back() = 'p';
    return blob;
}

// Between two layers with scratch that change nothing, or as the last one.
Blobs model(uint32_t subtype, const Words& blob = sound_blob(), size_t length = SIZE_MAX, bool last = false) {
    NetBuilder b;
    const auto unchanged = [&](Tensor x) { return resize_bilinear(b, x, {shape.h, shape.w}); };
    const std::span bytes(reinterpret_cast<const uint8_t*>(blob.data()), std::min(length, 4 * blob.size()));
    const Tensor y = subnet(b, {unchanged(b.input(shape))}, subtype, bytes, {{.shape = shape}})[0];
    b.output(last ? y : unchanged(y));
    return b.write(Backend::cpu);
}

// A runtime that doubles its input, and notes what it is asked.
std::string calls;
int open_status, run_status;
std::vector<Subnet8Entry> results_of_8;

template <class... Values> void note(const char* call, Values... values) {
    calls += call;
    ((calls += ' ' + std::to_string(values)), ...);
    calls += "; ";
}

void twice(const void* in, void* out) {
    for (size_t i = 0; i < samples; ++i) static_cast<float*>(out)[i] = 2 * static_cast<const float*>(in)[i];
}

void expect_tails(SubnetTails in, SubnetTails out) {
    EXPECT_TRUE(in.count == 1 && out.count == 1 && *in.tails[0] == std::byte{'i'} && *out.tails[0] == std::byte{'o'});
}

template <class Record> int run_records(void* context, Record* in, uint32_t inputs, Record* out, uint32_t outputs) {
    note(context ? "run" : "run unopened", inputs, outputs, in->dims[0], in->bytes, out->dims[0], out->element_size);
    twice(in->data, out->data);
    return run_status;
}

class Executor final : public Subnet8Executor {
    int execute(const std::vector<Subnet8Entry>& in, std::vector<Subnet8Entry>& out) override {
        note("execute", in.size(), out.size(), in[0].dims.size(), in[0].dims[3]);
        twice(in[0].data, doubled);
        out = results_of_8;
        return run_status;
    }
    void destroy() override { note("destroy"); }

public:
    float doubled[2 * samples] = {};
} executor;

struct Model : Subnet8Model {
    ~Model() override { note("model"); }
};

constexpr Subnet8Operations runtime8 = {[](SubnetTails in, SubnetTails out) {
    expect_tails(in, out);
    note("open");
    return new Subnet8Handle{nullptr, &executor, new Model};
}};

constexpr Subnet9Operations runtime9 = {
    [](void** context, SubnetTails in, SubnetTails out, Subnet9Graph graph, Subnet9Settings s, int) {
        expect_tails(in, out);
        EXPECT_TRUE(*graph.payload == std::byte{'p'} && graph.size == 4 && *graph.region == std::byte{'r'});
        note("open", s.mode, s.performance, s.element_word);
        *context = &calls;
        return open_status;
    },
    [](void**, int, int, uint32_t inputs, int, uint32_t outputs) { return note("prepare", inputs, outputs), 0; },
    [](void** context, Subnet9Record* in, uint32_t inputs, Subnet9Record* out, uint32_t outputs, int) {
        return run_records(*context, in, inputs, out, outputs);
    },
    [](void**) { return note("close"), 0; }};

template <int number> constexpr Subnet10Operations::Set set = {
    [](void** context, int, const std::byte* payload, uint32_t size, int) {
        EXPECT_TRUE(*payload == std::byte{'p'} && size == 4);
        note("open set", number);
        *context = &calls;
        return open_status;
    },
    [](void* context, Subnet10Record* in, uint32_t inputs, Subnet10Record* out, uint32_t outputs, int, int) {
        return run_records(context, in, inputs, out, outputs);
    },
    [](void**, int) { return note("close set", number), 0; }};

class Subnet : public testing::Test {
protected:
    void SetUp() override {
        open_status = run_status = 0;
        results_of_8 = {{executor.doubled, {0, 4, 4}}};
    }

    // The library has set the layer up without a runtime.
    static void connect(TarnNet* net, uint32_t subtype, const TarnNetConfig* config = nullptr) {
        calls.clear();
        const uint32_t layer = entries(net, net->layers)[1], state = at<TarnLayer>(net, layer)->state;
        EXPECT_EQ(subtype == 8   ? cpu_subnet_create_s8(net, state, layer, runtime8)
                  : subtype == 9 ? cpu_subnet_create_s9(net, state, layer, config, runtime9)
                                 : cpu_subnet_create_s10(net, state, layer, config, {set<1>, set<2>}),
                  tarn_ok);
    }

    int status_of_run(uint32_t subtype, const Words& blob = sound_blob()) {
        OpenNet opened(model(subtype, blob));
        connect(opened.net, subtype);
        opened.run({x});
        return opened.status;
    }

    const std::vector<float> x = whole_numbers(samples, 1);
};

TarnNetConfig config_with(uint32_t mode, int32_t option, uint32_t size = 16) {
    TarnNetConfig config = {};
    config.size = size, config.mode = mode, config.option = uint32_t(option);
    return config;
}
}

TEST_F(Subnet, RunsTwiceBetweenOneOpenAndOneClose) {
    const std::string run = "run 1 1 2 64 1 4; ", execute = "execute 1 0 4 4; ";
    const std::pair<uint32_t, std::string> lives[] = {{8, "open; " + execute + execute + "destroy; model; "},
                                                      {9, "open 3 1 77; " + run + run + "close; "},
                                                      {10, "open set 1; " + run + run + "close set 1; "}};
    std::vector<float> doubled(samples);
    twice(x.data(), doubled.data());
    for (const auto& [subtype, life] : lives)
        for (const bool last : {false, true}) {
            OpenNet opened(model(subtype, sound_blob(), SIZE_MAX, last));
            connect(opened.net, subtype);
            // The last layer's result is given as it lies, whatever the caller asks for.
            if (last) Tarn_Net_SetOutputLayout(opened.net, 0, uint32_t(TarnLayout::nhwc));
            for (int turn = 0; turn < 2; ++turn) EXPECT_EQ(opened.run({x}), doubled) << subtype;
            opened.close();
            EXPECT_EQ(calls, life);
        }
}

TEST_F(Subnet, TheConfigurationReachesTheRuntime) {
    struct Row {
        uint32_t subtype;
        TarnNetConfig config;
        const char* calls;
    };
    const Row rows[] = {
        {9, config_with(0, 2), "open 1 5 77; close; "},
        {9, config_with(2, 9), "open 1 1 77; prepare 1 1; close; "},
        {9, config_with(0, -1), "open 1 1 77; close; "},
        {9, config_with(0, 11), "open 1 0 77; close; "},
        {9, config_with(2, 2, 15), "open 1 1 77; close; "},           // too short to count
        {10, config_with(1, 0), "open set 2; close set 2; "},
        {10, config_with(2, 0), "open set 1; close set 1; "},
    };
    Words blob = sound_blob();
    blob[2] = 4;                              // no mode
    for (const Row& row : rows) {
        connect(OpenNet(model(row.subtype, blob)).net, row.subtype, &row.config);
        EXPECT_EQ(calls, row.calls);
    }
}

TEST_F(Subnet, WithoutARuntimeOnlyTheIdleSubtypesSucceed) {
    const int statuses[] = {0, 0, 2, 0, 0, 0, 0, 0, 11, 11, 11, 2, 2};
    for (uint32_t subtype = 0; subtype < std::size(statuses); ++subtype) {
        Blobs stored = model(subtype);
        TarnNet* const net = reinterpret_cast<TarnNet*>(stored.graph.data());
        std::memset(&stored.graph[at<TarnLayer>(net, entries(net, net->layers)[1])->state + 4], 0x5a, 36);
        OpenNet opened(stored);               // what the state has stored is no bridge
        opened.run({x});
        EXPECT_EQ(opened.status, statuses[subtype]) << subtype;
    }
}

TEST_F(Subnet, FailuresOfTheRuntimeArePassedOn) {
    const std::pair<std::vector<Subnet8Entry>, int> results[] = {
        {{}, tarn_no_data},
        {{{nullptr, {1}}}, tarn_no_bridge},
        {{{executor.doubled, {17}}}, tarn_bad_argument},
        {{{executor.doubled, {1 << 16, 1 << 16, 1 << 16, 1 << 16}}}, tarn_bad_argument}};
    for (const auto& [result, status] : results) {
        results_of_8 = result;
        EXPECT_EQ(status_of_run(8), status);
    }
    open_status = 1, run_status = 42;
    for (const uint32_t subtype : {8, 9, 10}) {
        EXPECT_EQ(status_of_run(subtype), 42);
        EXPECT_EQ(calls.find("unopened") != std::string::npos, subtype != 8);
    }
}

TEST_F(Subnet, DamagedBlobsAreRefused) {
    const auto changed = [](size_t word, uint32_t value) {
        Words blob = sound_blob();
        blob[word] = value;
        return blob;
    };
    for (const uint32_t subtype : {8, 9, 10}) {
        for (const Words& blob : {changed(0, 0x300f), changed(1, 0), changed(4, 2), changed(5, 0),
                                  changed(5, UINT32_MAX), changed(30, payload_offset + 5)})
            EXPECT_EQ(OpenNet(model(subtype, blob)).status, tarn_bad_argument);
        EXPECT_EQ(OpenNet(model(subtype, changed(30, 0), payload_offset - 1)).status, tarn_bad_argument);
        EXPECT_EQ(status_of_run(subtype, changed(31 + 9, 5)), tarn_bad_argument);       // an input beyond its tensor
    }
    for (size_t length = 0; length <= payload_offset; ++length)
        EXPECT_EQ(OpenNet(model(8 + uint32_t(length % 3), sound_blob(), length)).status,
                  length < payload_offset ? tarn_bad_argument : tarn_ok) << length;
}
