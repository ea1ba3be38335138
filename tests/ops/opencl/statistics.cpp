// Norms that keep their statistics in an external object.
#include "../open_net.h"
#include "engine/external.h"
#include "ops/normalisation/normalisation.h"
#include "runs.h"
#include "support/opencl.h"

namespace {
struct Object {
    TarnExternal head = {};
    alignas(void*) void* device_copy = nullptr;
    std::byte statistics[2048] = {};

    explicit Object(uint32_t size = sizeof(Object)) {
        head.size = size;
        head.flags = TarnExternal::takes_statistics;
        head.device_flags = TarnExternal::wants_device_copy;
        head.device_copy = offsetof(Object, device_copy);
    }
};

// Both kinds of norm, whose statistics must not meet: of x, and then of that result, times x, plus x.
Blobs two_norms(DataType type) {
    NetBuilder b(type);
    const Tensor x = b.input({2, 2, 1, 2});
    b.output(instance_norm_mad(b, instance_norm(b, x, {.epsilon = 0}), x, x, {.epsilon = 3}));
    return b.finish(Backend::opencl);
}

// Means of 2, 4, 0, 8 and deviations of 1, 2, 4, 1; the second norm halves its input.
const std::vector<float> early = {1, 3, 2, 6, 4, -4, 7, 9}, of_early = {0.5f, 4.5f, 1, 9, 6, -2, 3.5f, 13.5f};
const std::vector<float> late = {4, 2, 8, 0, 8, 0, 6, 10}, of_late = {6, 1, 12, 0, 12, 0, 3, 15};
const std::vector<float> late_by_early = {8, 2, 16, 0, 16, 0, 0, 20};
}

TEST(OpenClStatistics, ServeLaterInputsAndOtherNetsWhileTheFlagSaysSo) {
    NEEDS_OPENCL();
    for (const DataType type : {DataType::f32, DataType::f16}) {
        Object object;
        OpenNet one(two_norms(type)), other(two_norms(type));
        expect_near(one.run({late}), of_late);            // its kernels are bound to memory of its own
        ASSERT_EQ(Tarn_Net_AttachExternal(one.net, &object, nullptr), 0);
        ASSERT_EQ(Tarn_Net_AttachExternal(other.net, &object, nullptr), 0);
        expect_near(one.run({early}), of_early);

        ASSERT_EQ(Tarn_Net_SetExternalFlag(one.net, 1), 0);
        expect_near(one.run({late}), late_by_early);
        expect_near(other.run({late}), late_by_early);
        ASSERT_EQ(Tarn_Net_SetExternalFlag(one.net, 0), 0);
        expect_near(other.run({late}), of_late);
    }
}

TEST(OpenClStatistics, NeedRoomOnTheDevice) {
    NEEDS_OPENCL();
    Object on_the_host, small(512);
    on_the_host.head.device_flags = 0;
    OpenNet opened(two_norms(DataType::f32));
    EXPECT_EQ(Tarn_Net_AttachExternal(opened.net, nullptr, nullptr), tarn_unsupported);
    EXPECT_EQ(Tarn_Net_AttachExternal(opened.net, &on_the_host, nullptr), tarn_bad_argument);
    expect_near(opened.run({early}), of_early);
    EXPECT_EQ(Tarn_Net_AttachExternal(opened.net, &small, nullptr), tarn_no_room);
    opened.run({early});
    EXPECT_EQ(opened.status, tarn_no_room);
}
