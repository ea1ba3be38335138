// The engine's calls around a run, which the pipeline doesn't make: settings, questions, taking a net apart.
#include <cstring>
#include <sstream>

#include "engine/runner.h"
#include "ops/elements/elements.h"
#include "test_net.h"

TEST(NetCalls, SettingsKeepToTheirRecords) {
    // The byte right behind the record shows whether a call writes past its 64 bytes.
    struct {
        TarnNetConfig config;
        uint8_t behind = 7;
    } net;
    EXPECT_EQ(Tarn_Config_Init(&net.config, 63), nullptr);
    ASSERT_EQ(Tarn_Config_Init(&net.config, 64), &net.config);
    // Options are single bits, eight to a byte: 9 and 10 are bits 1 and 2 of byte 1, and 255 is
    // the top bit of byte 31. Clearing 9 must leave 10 set, hence the 4 expected in options[1].
    for (const uint32_t option : {0, 9, 10, 255}) EXPECT_EQ(Tarn_Config_SetOption(&net.config, option), tarn_ok);
    EXPECT_EQ(Tarn_Config_ClearOption(&net.config, 9), tarn_ok);
    // Cut down to eight bits, this number would be option 3 and would set a bit in options[0]. The
    // comparison of whole records below would show that.
    EXPECT_EQ(Tarn_Config_SetOption(&net.config, 256 + 3), tarn_bad_argument);
    EXPECT_EQ(Tarn_Config_SetMode(&net.config, 5), tarn_ok);
    EXPECT_EQ(Tarn_Config_DisableFlag(nullptr), tarn_bad_argument);
    TarnNetConfig wanted = {};
    wanted.size = 64, wanted.mode = 5;
    wanted.options[0] = 1, wanted.options[1] = 4, wanted.options[31] = 128;
    EXPECT_EQ(std::memcmp(&net.config, &wanted, sizeof wanted), 0);
    EXPECT_EQ(net.behind, 7);

    // Left without values on purpose of the check: Init has to fill every word itself. The lambda
    // reads the record anew at each call, so it also sees what the setters change.
    TarnRunConfig run;
    const auto words = [&] { return std::vector{run.size, run.option1, run.option2, run.device_type}; };
    ASSERT_EQ(Tarn_RunConfig_Init(&run, 16), &run);
    EXPECT_EQ(words(), (std::vector<uint32_t>{16, 0, UINT32_MAX, UINT32_MAX}));
    Tarn_RunConfig_SetOption1(&run, 1);
    Tarn_RunConfig_SetOption2(&run, 2);
    Tarn_RunConfig_SetDeviceType(&run, 3);
    EXPECT_EQ(words(), (std::vector<uint32_t>{16, 1, 2, 3}));

    // The longest path accepted has 1024 characters, not counting the terminating null.
    EXPECT_EQ(Tarn_SetPathString(std::string(1024, 'a').c_str()), tarn_ok);
    EXPECT_EQ(Tarn_SetPathString(std::string(1025, 'a').c_str()), tarn_bad_argument);
}

TEST(NetCalls, AModelTellsWhetherItsWeightsAreItsOwn) {
    TestNet net;
    const std::byte* const graph = net.model.graph.data();
    uint32_t version[4] = {}, engine[4] = {};
    ASSERT_EQ(Tarn_Net_CheckCompatible(graph, net.model.weights.data(), version), tarn_ok);
    ASSERT_EQ(Tarn_Backend_GetVersion(uint32_t(TarnBackendId::opencl), engine), tarn_ok);
    EXPECT_TRUE(std::ranges::equal(version, engine));
    EXPECT_EQ(Tarn_Net_GetInfo(graph, 0x40000001), Tarn_Net_GetInfo(graph, info_workspace_size));
    // Each round flips one bit in a fresh copy of the weights, so a difference in the version or
    // in the model's id must be enough by itself. The version's destination may be null.
    for (const size_t place : {offsetof(TarnWeights, version[3]), offsetof(TarnWeights, model_id)}) {
        std::vector<std::byte> other = net.model.weights;
        other[place] ^= std::byte{1};
        EXPECT_EQ(Tarn_Net_CheckCompatible(graph, other.data(), nullptr), tarn_mismatch) << place;
    }
}

TEST(NetCalls, AnOpenNetTellsItsBuffersAndFindsItsMemoryAgain) {
    const TestNet net;
    OpenNet opened(net.model);
    TarnNet* const n = opened.net;
    const std::vector<float> whole = run_all(opened, net);
    float result;
    Tarn_Net_SetOutputData(n, 2, &result);
    EXPECT_EQ(tarn_net_input_host_data(n, 1), net.inputs[1].data());
    EXPECT_EQ(tarn_net_output_host_data(n, 2), &result);
    EXPECT_EQ(tarn_net_output_host_data(n, 3), nullptr);
    EXPECT_EQ(Tarn_Net_Reserved(n, nullptr), tarn_unsupported);
    EXPECT_EQ(Tarn_Net_RunExternal(n, nullptr, nullptr), tarn_unsupported);

    // Takes the address of an inner tensor away. Visiting the tensors has to work it out again, or
    // the second run couldn't give the same results as the first.
    only_tensor(*n, inner_layer(*n, 1).outputs).host = nullptr;
    EXPECT_EQ(tarn_net_state_visit_tensors(n), tarn_ok);
    EXPECT_EQ(run_all(opened, net), whole);
}

TEST(NetCalls, LayersWithoutKernelsGetThoseThatTheBuilderChose) {
    NetBuilder b;
    b.output(scale(b, b.input({1, 1, 1, 4}), std::vector<float>{2}));
    OpenNet opened(b.finish(Backend::cpu));
    TarnNet* const n = opened.net;
    // Collects the addresses of the kernel records, so the comparison below asks for the very same
    // records in the same order. The comma makes each visit return 0.
    const auto kernels = [&] {
        std::vector<const TarnKernelRecord*> all;
        each_layer(n, [&](uint32_t at_layer) {
            return all.push_back(tarn_kernel_record(n, at<TarnLayer>(n, at_layer)->state)), 0;
        });
        return all;
    };
    const auto chosen = kernels();
    EXPECT_EQ(tarn_net_generate_op_envs(n), tarn_bad_argument);       // they have theirs
    // The order matters: the net is unprepared while its layers still have their state, then the
    // states are cleared, and only then can kernels be chosen anew. It must be prepared again
    // before it runs.
    ASSERT_EQ(tarn_net_unprepare(n), tarn_ok);
    each_layer(n, [&](uint32_t layer) { return at<TarnLayer>(n, layer)->state = 0; });
    ASSERT_EQ(tarn_net_generate_op_envs(n), tarn_ok);
    EXPECT_EQ(kernels(), chosen);
    ASSERT_EQ(tarn_net_prepare(n), tarn_ok);
    EXPECT_EQ(opened.run({{1, 2, 3, 4}}), (std::vector<float>{2, 4, 6, 8}));
}

TEST(NetCalls, TakingANetApartFreesNothingTwice) {
    const TestNet net;
    // The net is created in place, inside this copy, so the model itself stays as it was. The
    // pointer is taken only after the resize, which may move the block.
    std::vector<std::byte> block = net.model.graph;
    block.resize(2 * block.size());                           // room to note what comes free
    TarnNet* n = reinterpret_cast<TarnNet*>(block.data());
    n->size = uint32_t(block.size());
    ASSERT_EQ(Tarn_Net_CreateEx(&n, n, n->size, net.model.weights.data(), n->weights_size, nullptr), tarn_ok);
    ASSERT_EQ(Tarn_Net_Release(n), tarn_ok);
    // The offsets of all layers, constants and tensors are noted before tarn_net_free_all, while
    // the lists that lead to them can still be followed.
    std::vector<uint32_t> records;
    each_layer(n, [&](uint32_t layer) {
        records.push_back(layer);
        for (const uint32_t constant : entries(n, at<TarnLayer>(n, layer)->constants)) records.push_back(constant);
        return 0;
    });
    for (const uint32_t tensor : entries(n, n->tensors)) records.push_back(tensor);

    EXPECT_EQ(tarn_net_free_all(n), tarn_ok);
    testing::internal::CaptureStdout();
    tarn_net_heap_report(n);
    std::istringstream report(testing::internal::GetCapturedStdout());
    std::vector<TarnExtent> free;
    // Reads the free extents from the printed report and stops at the heading of the parameter
    // heap, whose extents don't count here.
    for (std::string line; std::getline(report, line) && line != "Report Parameter Heap:";)
        if (unsigned base, size; std::sscanf(line.c_str(), " Base = %u Size = %u", &base, &size) == 2)
            free.push_back({base, size});
    // The subtraction is unsigned: a record before an extent wraps round to a huge number, so one
    // comparison checks both ends. With an extent at 64 of size 64, record 96 gives 32 and is
    // inside. A count of 0 means the record wasn't freed, and 2 that free extents overlap.
    for (const uint32_t record : records)
        EXPECT_EQ(std::ranges::count_if(free, [&](TarnExtent e) { return record - e.offset < e.size; }), 1) << record;
}
