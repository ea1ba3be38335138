// The life of a net on Vulkan: its plan, changing shapes, other nets beside it, a device that fails, a damaged model.
#include <future>

#include "../test_net.h"
#include "engine/backend.h"
#include "engine/vulkan/context.h"
#include "engine/vulkan/pool.h"
#include "ops/convolution/convolution.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/windows/windows.h"
#include "support/test_gpu.h"

namespace {
using Device = VulkanStandIn::Settings;

// An ASSERT leaves this function only, so the test that calls it goes on. The sizes are compared
// first because they bound the index.
void expect_near(const std::vector<float>& result, const std::vector<float>& wanted) {
    ASSERT_EQ(result.size(), wanted.size());
    for (size_t i = 0; i < result.size(); ++i) ASSERT_NEAR(result[i], wanted[i], 1e-4) << i;
}

// One convolution with a border: it has constants, scratch and several passes, and is compiled in no time.
Blobs small_model() {
    NetBuilder b;
    // The border is one column on the left: the row 1, 2, 3 gives 0·1 + 1·2 = 2, 1·1 + 2·2 = 5 and
    // 2·1 + 3·2 = 8. The result thus has the input's shape, and tests below size their output
    // buffers by the input.
    b.output(conv(b, b.input({1, 1, 3, 3}), {.kernel = {1, 2}, .pad = {0, 1, 0, 0}}, std::vector<float>{1, 2}));
    return b.finish(Backend::vulkan);
}
const std::vector<float> small_input = {1, 2, 3, 4, 5, 6, 7, 8, 9}, small_result = {2, 5, 8, 8, 14, 17, 14, 23, 26};

// Its pads, its windows and the number of its passes all depend on the input's shape.
Blobs elastic_model(Shape shape, Backend backend) {
    NetBuilder b;
    // Five filters of 3 × 3 over three channels take the 5 · 27 weights, so a shape given here
    // must have three channels.
    Tensor x = conv(b, b.input(shape), {.kernel = 3, .stride = 2, .pad_mode = PadMode::same}, fractions(5 * 27, 1));
    x = pool(b, x, {.kind = PoolKind::average, .window = 3, .stride = 2, .pad_mode = PadMode::same});
    x = pool(b, x, {.window = 2, .stride = 1});
    const Tensor mean = pool(b, x, {.kind = PoolKind::average, .whole_plane = true});
    b.output(concat(b, {eltwise(b, {x, mean}, Combine::sum), x}));
    return b.finish(backend);
}

// The status of the new shape isn't looked at; one that doesn't fit shows in opened.status after
// the run. The input depends on the shape alone, so that runs at one shape can be compared.
std::vector<float> run_at(OpenNet& opened, Shape shape) {
    const int32_t dims[] = {shape.n, shape.c, shape.h, shape.w};
    Tarn_Net_SetInputShape(opened.net, 0, dims);
    return opened.run({fractions(shape.elements(), 2)});
}

// The place is in bytes from the start of the layer's state. The reference points into the graph,
// so writing to it changes the model.
Word& state_word(TarnNet& n, size_t layer, uint32_t place) {
    return *at<Word>(&n, inner_layer(n, layer).state + place);
}
}

TEST(VulkanModel, IsWrittenWithoutADevice) {
    const int calls = vulkan_stand_in.calls;
    TestNet net(Backend::vulkan);
    EXPECT_EQ(vulkan_stand_in.calls, calls);
    TarnNet& graph = *reinterpret_cast<TarnNet*>(net.model.graph.data());
    EXPECT_EQ(graph.weights_size, net.model.weights.size());
    // TestNet is made for memory to be shared, so the pool must have fewer records than the graph
    // has tensors.
    EXPECT_LT(at<TarnVkNetState>(&graph, graph.net_state)->pool.size, graph.tensors.size);

    // The deconvolution, described without a bias.
    const std::span<Word> constants = entries(&graph, inner_layer(graph, 2).constants);
    // Two constants all the same: the weights, and a bias of six values that the description
    // didn't give.
    ASSERT_EQ(constants.size(), 2u);
    EXPECT_EQ(uint32_t(at<TarnTensor>(&graph, constants[0])->layout), 1u);
    EXPECT_EQ(shape_of(*at<TarnTensor>(&graph, constants[1])), Shape{6});
    EXPECT_EQ(vulkan_device_table.choose_kernel(nullptr, &graph, entries(&graph, graph.layers)[0]), tarn_bad_argument);
    if (!has_vulkan) {
        EXPECT_EQ(OpenNet(net.model).status, -1);
    }
}

TEST(VulkanModel, ThePoolReusesWhatFitsWithinOneType) {
    GrowingBlock block;
    TarnNet* const net = block.net();
    net->net_state = tarn_kernel_state_create(net, named_by_id | vk_net_state.record.id);
    // Acquires a place and gives it back at once, so each request finds the earlier records free,
    // and the slot tells which one was chosen. Slots count from 1 but records from 0, hence the 1
    // taken off.
    const auto use = [&](Shape shape, DataType type = DataType::f32) {
        TarnTensor tensor = {};
        write_shape(shape, tensor.dims);
        tensor.type = type;
        EXPECT_EQ(tarn_tensor_pool_acquire(net, net->net_state, tensor), 0);
        tarn_tensor_pool_release(net, net->net_state, tensor.slot - 1);
        return +tensor.slot;
    };
    // The depth of 4 expected below is more than either request needs: 2 for the batch of the one,
    // times 2 for the fifth dimension of the other. A record grows in each dimension by itself.
    EXPECT_EQ(use({2, 4, 8, 8}), 1u);
    EXPECT_EQ(use({1, 4, 8, 8, 2}), 1u);
    EXPECT_EQ(vk_pooled(net, 0)->texels(), (TarnVkSize{8, 8, 4}));
    EXPECT_EQ(use({1, 4, 8, 8}, DataType::f16), 2u);
    EXPECT_EQ(use({1, 64, 1, 1}), 3u);                    // the first would grow by more than this takes
    EXPECT_EQ(use({1, 1, 1, 1}), 3u);                     // the last that fits
    // An empty tensor is no error, but it gets a record of its own although others are free.
    EXPECT_EQ(use({1, 0, 1, 1}), 4u);
    tarn_kernel_state_release(net, net->net_state);
}

TEST(VulkanModel, OtherShapesAndASecondOpeningEqualFreshNets) {
    NEEDS_VULKAN();
    constexpr Shape planned = {2, 3, 22, 27}, odd = {2, 3, 13, 18};
    constexpr Shape tiny = {1, 3, 7, 8};                  // the window of a pooling is its whole plane
    const auto on_cpu = [](Shape shape) {
        OpenNet fresh(elastic_model(shape, Backend::cpu));
        return run_at(fresh, shape);
    };
    for (const uint32_t vendor : both_modes) {
        const TestGpu gpu({.vendor = vendor});
        OpenNet opened(elastic_model(planned, Backend::vulkan)), fresh(elastic_model(odd, Backend::vulkan));
        const std::vector<float> first = run_at(opened, planned);
        expect_near(first, on_cpu(planned));
        // On one device a changed shape must equal a fresh plan to the last bit. The CPU computes
        // in its own way, so against it the results need only be near.
        EXPECT_EQ(run_at(opened, odd), run_at(fresh, odd));
        EXPECT_EQ(run_at(opened, planned), first);
        expect_near(run_at(opened, tiny), on_cpu(tiny));
        opened.close();
        opened.open();
        EXPECT_EQ(run_at(opened, planned), first);

        // Ten times the planned height, then nine in the batch instead of two: the model has no
        // room for either, and the status of the run must say so.
        for (const Shape& too_large : {Shape{2, 3, 220, 27}, Shape{9, 3, 22, 27}}) {
            run_at(opened, too_large);
            EXPECT_EQ(opened.status, tarn_no_room);
        }
        opened.close();
        opened.open();
        EXPECT_EQ(run_at(opened, planned), first);
    }
}

TEST(VulkanModel, APartEqualsTheWholeAndAForwardIsOneSubmission) {
    NEEDS_VULKAN();
    const TestNet net(Backend::vulkan), twin;
    OpenNet on_cpu(twin.model);
    for (const uint32_t vendor : both_modes) {
        const TestGpu gpu({.vendor = vendor});
        OpenNet opened(net.model);
        // The first forward may still create objects, so the counts are taken after it. The second
        // must create none and submit once.
        const std::vector<float> whole = run_all(opened, net, [&] {
            EXPECT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
            const int creations = vulkan_stand_in.creations, submissions = vulkan_stand_in.submissions;
            const int status = Tarn_Net_Forward(opened.net, nullptr);
            EXPECT_EQ(vulkan_stand_in.creations, creations);
            EXPECT_EQ(vulkan_stand_in.submissions, submissions + 1);
            return status;
        });
        expect_near(whole, run_all(on_cpu, twin));

        // The second output hangs on the first input alone: neither is the last of its kind.
        const uint32_t inputs[] = {0, 0}, outputs[] = {1, 1};
        // run_all leaves −1 where nothing was written, so a partial run that touches another
        // output is found out.
        std::vector<float> wanted(whole.size(), -1);
        // The outputs lie in one row: the first takes 10 · 20 · 24 = 4800 values, the third the
        // last 2 · 10 · 12 = 240, and the second all between.
        const ptrdiff_t from = 10 * 20 * 24, to = std::ssize(whole) - 2 * 10 * 12;
        std::copy(whole.begin() + from, whole.begin() + to, wanted.begin() + from);
        // With a count of 2 the same input and output are named twice, which must change nothing.
        for (const uint32_t count : {1, 2}) {
            ASSERT_EQ(Tarn_Net_PlanPartialRun(opened.net, inputs, count, outputs, count), 0);
            EXPECT_EQ(run_all(opened, net), wanted);
        }
    }
}

TEST(VulkanModel, AnotherBufferNeedsNoRecording) {
    NEEDS_VULKAN();
    const TestGpu gpu;
    OpenNet opened(small_model());
    std::vector<float> first = small_input, second(first.size()), result(first.size()), zeros(first.size());
    const auto calls_with = [&](std::vector<float>& in, std::vector<float>& out) {
        const int before = vulkan_stand_in.calls;
        Tarn_Net_SetInputData(opened.net, 0, in.data());
        Tarn_Net_SetOutputData(opened.net, 0, out.data());
        EXPECT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
        return vulkan_stand_in.calls - before;
    };
    // The first run may need more calls than later ones, so the number to compare with comes from
    // the second.
    calls_with(first, zeros);
    const int calls = calls_with(first, zeros);
    // Only the input changes, to zeros. The output held the convolution's result until now, so the
    // zeros found in it come from this run.
    EXPECT_EQ(calls_with(second, zeros), calls);
    EXPECT_EQ(zeros, second);                             // no bias: nothing comes of nothing
    EXPECT_EQ(calls_with(first, result), calls);
    EXPECT_EQ(result, small_result);
}

TEST(VulkanModel, NetsComeAndGoBesideOthers) {
    NEEDS_VULKAN();
    const TestGpu gpu;
    const Blobs model = small_model();
    OpenNet staying(model);
    std::future<void> other = std::async(std::launch::async, [&] {
        for (int i = 0; i < 3; ++i) {
            OpenNet own(small_model());
            for (int turn = 0; turn < 20; ++turn) EXPECT_EQ(own.run({small_input}), small_result);
        }
    });
    for (int i = 0; i < 40; ++i) {
        OpenNet passing(model);
        // At most three nets live at once: staying, own and passing. A higher index would mean
        // that those of closed nets aren't used again.
        EXPECT_LE(tarn_vk_net_index(passing.net), 3u);
        // Every tenth passing net runs; the others close without having run, while staying works
        // on.
        EXPECT_EQ((i % 10 ? staying : passing).run({small_input}), small_result);
    }
    other.get();
}

TEST(VulkanModel, EveryCallMayFail) {
    NEEDS_VULKAN();
    const Blobs model = small_model();
    // The failing call moves on by one each round, first through the opening and then through the
    // forward, until a round ends without a failure.
    for (const uint32_t vendor : both_modes)
        for (int good_calls = 0;; ++good_calls) {
            SCOPED_TRACE(good_calls);
            const TestGpu gpu({.vendor = vendor});
            vulkan_stand_in.fail_after(good_calls);
            OpenNet opened(model);
            if (!opened.net) {
                EXPECT_NE(opened.status, 0);
                // Nothing may remain, neither of the net nor of what was opened for it.
                EXPECT_EQ(vulkan_stand_in.objects, 0);
                vulkan_stand_in.settings.validates = false;       // which takes most of the time
                // Just the one call fails, so the same OpenNet must open at the second try.
                opened.open();
                ASSERT_EQ(opened.status, 0);
                continue;
            }
            if (vulkan_stand_in.has_failed()) {                       // all that a net can do without
                ASSERT_STREQ(vulkan_stand_in.failed_function, "vkCreatePipelineCache");
                EXPECT_EQ(opened.run({small_input}), small_result);
                continue;
            }
            std::vector<float> input = small_input, result(input.size());
            Tarn_Net_SetInputData(opened.net, 0, input.data());
            Tarn_Net_SetOutputData(opened.net, 0, result.data());
            const int status = Tarn_Net_Forward(opened.net, nullptr);
            EXPECT_EQ(status, vulkan_stand_in.has_failed() ? tarn_no_data : tarn_ok);
            // With failures switched off, the same net must run to the right result: a failed
            // forward may not spoil it.
            vulkan_stand_in.failing_call = 0;
            EXPECT_EQ(Tarn_Net_Forward(opened.net, nullptr), 0);
            EXPECT_EQ(result, small_result);
            // A status of 0 means that no call failed, so all of them have had their turn.
            if (!status) break;
        }
}

// A status tells of it, or it has changed nothing.
TEST(VulkanModel, NoFailureEndsInAWrongResult) {
    NEEDS_VULKAN();
    constexpr Shape planned = {1, 3, 9, 11}, smaller = {1, 3, 7, 8}, shapes[] = {planned, smaller, planned};
    std::vector<std::vector<float>> wanted;
    for (const Shape& shape : shapes) {
        OpenNet on_cpu(elastic_model(shape, Backend::cpu));
        wanted.push_back(run_at(on_cpu, shape));
    }
    const Blobs model = elastic_model(planned, Backend::vulkan);
    for (const Device& device : {Device{.vendor = with_images}, humble_phone}) {
        const OpenTestGpu gpu(device);
        int results = 0;
        // The first round runs whatever has_failed says, since that may still tell of what came
        // before. After it, the loop ends with the first round that meets no failure.
        for (int good_calls = 0; !good_calls || vulkan_stand_in.has_failed(); ++good_calls) {
            SCOPED_TRACE(good_calls);
            vulkan_stand_in.fail_after(good_calls);
            OpenNet opened(model);
            for (size_t i = 0; i < wanted.size() && opened.net; ++i) {
                std::vector<float> input = fractions(shapes[i].elements(), 2), result(wanted[i].size());
                const int32_t dims[] = {shapes[i].n, shapes[i].c, shapes[i].h, shapes[i].w};
                // The statuses of these three calls are left unread: if one of them fails, the
                // forward must either report it or still give the right result.
                Tarn_Net_SetInputShape(opened.net, 0, dims);
                Tarn_Net_SetInputData(opened.net, 0, input.data());
                Tarn_Net_SetOutputData(opened.net, 0, result.data());
                if (Tarn_Net_Forward(opened.net, nullptr)) continue;
                expect_near(result, wanted[i]);
                ++results;
            }
        }
        // Without this the test would pass even if each forward returned a status.
        EXPECT_GT(results, 0);
        vulkan_stand_in.failing_call = 0;
    }
}

TEST(VulkanModel, ASecondOpeningCompilesNothing) {
    NEEDS_VULKAN();
    static int compiled;
    const OpenTestGpu gpu({.on_pipeline = [](const uint32_t*) { ++compiled; }});
    const Blobs model = small_model();
    EXPECT_EQ(OpenNet(model).run({small_input}), small_result);
    // Set back to zero, so that the count at the end is of the later nets alone. The first net has
    // closed by now, so what it compiled must outlive it.
    EXPECT_GT(std::exchange(compiled, 0), 0);
    OpenNet again(model), beside(model);
    EXPECT_EQ(again.run({small_input}), small_result);
    EXPECT_EQ(beside.run({small_input}), small_result);
    EXPECT_EQ(compiled, 0);
}

TEST(VulkanModel, WhatTheDeviceLacksHasItsStatus) {
    NEEDS_VULKAN();
    const Blobs model = small_model();
    // full_kinds is a mask: with its first bit set the net finds no room, while the second, in
    // RunsOnDevicesOfOtherKinds, still lets it run.
    for (const Device& lack :
         {Device{.max_image_dim3d = 2}, Device{.lacks_host_memory = true}, Device{.full_kinds = 1}}) {
        const TestGpu gpu(lack);
        EXPECT_EQ(OpenNet(model).status, tarn_no_room);
    }
    const TestGpu gpu({.max_invocations = 64, .max_group_size = {16, 16, 4}});
    OpenNet staying(model);
    auto& shaders = tarn_vk_context().modules.shaders;
    const auto all = std::exchange(shaders, {});
    EXPECT_EQ(OpenNet(model).status, tarn_no_backend);
    // The table must be whole again before anything else opens. That is why the check above is an
    // EXPECT: an ASSERT would return with the table still empty.
    shaders = all;
    EXPECT_EQ(staying.run({small_input}), small_result);
}

TEST(VulkanModel, RunsOnDevicesOfOtherKinds) {
    NEEDS_VULKAN();
    for (const Device& device : {Device{.is_old = true}, Device{.vendor = with_buffers, .is_old = true},
                                 Device{.has_transfer_family = true},
                                 Device{.has_stale_cache = true, .full_kinds = 1 << 1}}) {
        const TestGpu gpu(device);
        EXPECT_EQ(OpenNet(small_model()).run({small_input}), small_result);
    }
}

TEST(VulkanModel, DamagedModelsLeadNowhere) {
    NEEDS_VULKAN();
    // Places in bytes within a layer's state, as state_word takes them. They must move along with
    // the fields of those states.
    static constexpr uint32_t scratch_index = 28, convolution_local = 152, eltwise_local = 12;     // in states
    const std::vector<Damage> of_vulkan = {
        {"a kernel of the CPU", tarn_bad_argument, [](TarnNet& n) { state_word(n, 0, 0) = named_by_id | 0x6d; }},
        {"a pool outside", tarn_mismatch,
         [](TarnNet& n) { at<TarnVkNetState>(&n, n.net_state)->pool.offset = n.size; }},
        {"a tensor for a record of the pool", tarn_mismatch,
         [](TarnNet& n) { entries(&n, at<TarnVkNetState>(&n, n.net_state)->pool)[0] = entries(&n, n.tensors)[0]; }},
        {"a record without end", tarn_no_room,
         [](TarnNet& n) { vk_pooled(&n, 0)->c = vk_pooled(&n, 0)->n = 1u << 31; }},
        {"a record too narrow", tarn_no_room, [](TarnNet& n) { vk_pooled(&n, 0)->w = 2; }},
        {"a result of another type", tarn_mismatch,
         [](TarnNet& n) { only_tensor(n, inner_layer(n, 0).outputs).type = DataType::u8; }},
        {"a result in the place of its input", tarn_mismatch,
         [](TarnNet& n) {
             // Layer 5 is the softmax, which would then write over what it still reads.
             only_tensor(n, inner_layer(n, 5).outputs).slot = only_tensor(n, inner_layer(n, 5).inputs).slot;
         }},
        {"scratch that isn't in the pool", tarn_mismatch,
         [](TarnNet& n) { parameter(n, 0, 44) = uint32_t(BorderMode::reflect), state_word(n, 0, scratch_index) = 99; }},
        {"pads that nobody has planned", tarn_bad_argument, [](TarnNet& n) { state_word(n, 0, 4) = 0; }},
        {"weights of fewer taps", tarn_bad_argument,
         [](TarnNet& n) { only_tensor(n, inner_layer(n, 0).constants).dims[dim_w] = 2; }},
        {"weights that aren't packed", tarn_bad_argument,
         [](TarnNet& n) { only_tensor(n, inner_layer(n, 0).constants).layout = TarnLayout::plain; }},
        {"a bias too short", tarn_bad_argument,
         [](TarnNet& n) { at<TarnTensor>(&n, entries(&n, inner_layer(n, 0).constants)[1])->dims[dim_n] = 3; }},
        {"no state of the net", tarn_no_data, [](TarnNet& n) { n.net_state = 0; }},
        {"handles, and local sizes that no device has", tarn_ok,
         [](TarnNet& n) {
             // An address that must not be used: as the run has to succeed, the opening must put a
             // handle of its own here.
             vk_pooled(&n, 0)->memory = reinterpret_cast<TarnVkMemory*>(8);
             for (const uint32_t place : {12, 20, 60, 96, 132}) state_word(n, 0, place) = 8;
             // Three words, one for each dimension of a local size. The run must still succeed, so
             // these sizes can't be used as the model gives them.
             for (uint32_t i = 0; i < 12; i += 4) state_word(n, 0, convolution_local + i) = 1u << 31;
             for (uint32_t i = 0; i < 12; i += 4) state_word(n, 1, eltwise_local + i) = 1000;
             state_word(n, 0, 168) = 1;
         }},
    };
    const TestNet net(Backend::vulkan);
    for (const uint32_t vendor : both_modes) {
        const OpenTestGpu gpu(vendor);
        // What may be wrong with a model of any back end comes first, then what only one for
        // Vulkan has.
        expect_damaged_headers_refused(net);
        expect_statuses(net, damages_of_any_model());
        expect_statuses(net, of_vulkan);
    }
}
