// OpenCL's colour records on what the table of operators can't hand them: several items of odd sides, without gaps.
#include "../camera/plain_camera.h"
#include "../open_net.h"
#include "pool.h"
#include "support/opencl.h"

namespace {
using enum TarnLayout;
constexpr ChannelOrder rgb = ChannelOrder::rgb;

// Every block takes the chroma of its last pixel.
int last_of_block(int i, int size) { return std::min(i | 1, size - 1); }

// NV21 of planes Y, U, V. A block that is cut off has a whole pair.
std::vector<float> packed(const Plain& yuv) {
    const Shape& s = yuv.shape;
    std::vector<float> image;
    for (int n = 0; n < s.n; ++n) {
        for (int i = 0; i < s.h * s.w; ++i) image.push_back(yuv(n, 0, i / s.w, i % s.w));
        for (int y = 0; y < s.h; y += 2)
            for (int x = 0; x < s.w; x += 2)
                for (const int c : {2, 1}) image.push_back(yuv(n, c, last_of_block(y, s.h), last_of_block(x, s.w)));
    }
    return image;
}
}

TEST(OpenClColours, AllItemsBecomeColours) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const Plain yuv = noise_frame(nv21, {2, 3, 5, 7}).planes;
    const Plain seen = Plain(yuv.shape).fill([&](int n, int c, int y, int x) {
        return c ? yuv(n, c, last_of_block(y, 5), last_of_block(x, 7)) : yuv(n, 0, y, x);
    });
    NetBuilder b;
    b.output(to_colours(b, camera_input(b, nv21, {5, 7}, {.items = 2, .type = DataType::f32}), rgb, DataType::f32));
    OpenNet opened(b.finish(Backend::opencl));
    ASSERT_EQ(opened.status, 0);
    fill_pool_with_nan(opened.net);
    const std::vector<float> result = opened.run({packed(yuv)}), wanted = plain_colours(seen, rgb, DataType::f32).data;
    for (size_t i = 0; i < wanted.size(); ++i) ASSERT_NEAR(result[i], wanted[i], 1e-3) << i;
}

TEST(OpenClColours, AllItemsBecomeImages) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const Plain colours = noise_frame(nchw, {2, 3, 6, 7}).planes;
    NetBuilder b;
    b.output(to_yuv(b, b.input(colours.shape), nv21, rgb, DataType::f32).tensors[0]);
    OpenNet opened(b.finish(Backend::opencl));
    ASSERT_EQ(opened.status, 0);
    fill_pool_with_nan(opened.net);
    Tarn_Net_SetOutputLayout(opened.net, 0, uint32_t(nv21));
    const std::vector<float> wanted = packed(plain_yuv(colours, rgb, DataType::f32));
    std::vector<float> result = opened.run({colours.data});
    result.resize(wanted.size());
    EXPECT_EQ(result, wanted);
}
