// The layers that OpenCL's records refuse, where a kernel would run and give a wrong result, or there is none.
#include "../open_net.h"
#include "../plain.h"
#include "../test_net.h"
#include "common/check.h"
#include "ops/camera/camera.h"
#include "ops/convolution/conv3d.h"
#include "ops/elements/elements.h"
#include "ops/matrix/matrix.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "ops/operators.h"
#include "pool.h"
#include "support/opencl.h"

namespace {
constexpr Shape usual = {2, 4, 6, 6};
constexpr int bad = tarn_bad_argument, no_kernel = tarn_no_backend;
const std::vector<float> many(usual.elements(), 1);

struct Refusal {
    const char* what;
    int status;
    Tensor (*layer)(NetBuilder&, Tensor);
    void (*damage)(TarnNet&) = nullptr;        // what only a stored model can say
    Shape input = usual;
};

Tensor swapped(NetBuilder& b, Tensor x) { return transpose(b, x, {0, 1, 3, 2}); }
Tensor sampled(NetBuilder& b, Tensor x) { return grid_sample(b, x, b.input({2, 3, 3, 2})); }
Tensor bordered(NetBuilder& b, Tensor x) { return pad(b, x, {.pad = 1}); }
Tensor squared(NetBuilder& b, Tensor x) { return matmul(b, x, x); }
Floats some(size_t count) { return Floats(many).first(count); }

const Refusal refusals[] = {
    // elements/
    {"an unknown function", bad, [](auto& b, auto x) { return math(b, x, MathFunction{7}); }},
    {"an unknown relation", bad, [](auto& b, auto x) { return compare(b, x, Relation{6}, x); }},
    {"a comparison with another shape", bad,
     [](auto& b, auto x) { return compare(b, x, Relation::less, b.input({})); }},
    {"a selection by another shape", bad, [](auto& b, auto x) { return equal_select(b, x, b.input({2, 4})); }},
    {"factors for each element in a record by channel", bad,
     [](auto& b, auto x) { return scale(b, x, many, {}, Act::none, {}, op_scale.opencl[1]); }},
    {"more lines than constants", bad,
     [](auto& b, auto x) { return gman(b, x, Floats(many).first(4), Floats(many).first(4)); },
     [](TarnNet& net) { parameter(net, 0, 32) = 8; }},
    // movement/
    {"pads along N", bad, bordered, [](TarnNet& net) { parameter(net, 0, 40) = 1, parameter(net, 0, 44) = -1u; }},
    {"pads along C", bad, [](auto& b, auto x) { return pad3d(b, x, {}); },
     [](TarnNet& net) { parameter(net, 0, 60) = 1, parameter(net, 0, 64) = -1u; }},
    {"a volume where the shape rule knows planes only", bad, bordered, nullptr, {2, 4, 6, 6, 3}},
    {"an unknown border", no_kernel, [](auto& b, auto x) { return pad(b, x, {.mode = BorderMode{4}}); }},
    {"blocks of 3 to items", bad, [](auto& b, auto x) { return space_to_batch(b, x, 3); }},
    {"items to blocks of 1", bad, [](auto& b, auto x) { return batch_to_space(b, x, 1); }},
    {"an unknown transposition", bad, swapped, [](TarnNet& net) { state_word(net, 0, 76) = 3; }},
    {"a mode that isn't the layer's", bad, swapped, [](TarnNet& net) { state_word(net, 0, 76) = 0; }},
    {"an axis named twice", bad, [](auto& b, auto x) { return permute(b, x, {dim_n, dim_c, dim_h, dim_h}); }},
    {"an alias with memory of its own", bad,
     [](auto& b, auto x) { return reshape(b, x, {2, 4, 6, 6}, ElementOrder::channels_last); },
     [](TarnNet& net) { state_word(net, 0, 76) = 1; }},
    {"more elements than there are", bad, [](auto& b, auto x) { return reshape(b, x, {2, 4, 6, 7}); }},
    {"constant rows", bad, [](auto& b, auto x) { return const_expand(b, x, 1, 0); },
     [](TarnNet& net) { parameter(net, 0, 40) = dim_h; }},
    {"one to interleave", bad, [](auto& b, auto x) { return interleave(b, {x}); }},
    {"nine to interleave", bad, [](auto& b, auto x) { return interleave(b, std::vector(9, x)); }},
    {"eighteen pieces", bad, [](auto& b, auto x) { return split(b, x, dim_c, 18)[0]; }, nullptr, {1, 18}},
    {"a cut before the first channel", bad, [](auto& b, auto x) { return strided_slice(b, x, {{dim_c, -6, 2}}); }},
    {"too few indices", bad, [](auto& b, auto x) { return gather(b, x, b.input({1, 2, 6, 6}), dim_c); }},
    {"a volume tripled", no_kernel, [](auto& b, auto x) { return upsample3d(b, x, 3, 3); }},
    // windows/
    {"a window of 1 x 1 x 2", no_kernel, [](auto& b, auto x) { return pool3d(b, x, {{.window = {1, 2}}}); }},
    {"an unknown way to pool", bad, [](auto& b, auto x) { return pool3d(b, x, {{.stride = 2}, 1, 2}); },
     [](TarnNet& net) { parameter(net, 0, 100) = 2; }, {2, 4, 6, 6, 2}},
    {"an unknown sampling", bad, sampled, [](TarnNet& net) { parameter(net, 0, 32) = 2; }},
    {"an unknown outside", bad, sampled, [](TarnNet& net) { parameter(net, 0, 36) = 3; }},
    {"a grid of six dimensions", no_kernel, sampled, [](TarnNet& net) { state_word(net, 0, 76) = 2; }},
    {"a grid for fewer items", bad, [](auto& b, auto x) { return grid_sample(b, x, b.input({1, 3, 3, 2})); }},
    {"a guide of another size", bad,
     [](auto& b, auto x) { return bilateral_slice(b, b.input({2, 8, 2, 2}), b.input({2, 1, 3, 3}), x, 2, false); }},
    {"a cost volume of two sizes", bad, [](auto& b, auto x) { return cost_volume(b, x, b.input({2, 4, 6, 7}), 2); }},
    // normalisation/
    {"a mean over H alone", bad, [](auto& b, auto x) { return reduce(b, x, Reduce::mean, {dim_h}); }},
    {"a mean of planes that keeps D", bad, [](auto& b, auto x) { return reduce(b, x, Reduce::mean, {dim_h, dim_w}); },
     nullptr, {1, 4, 5, 6, 3}},
    {"the smallest of planes", bad, [](auto& b, auto x) { return reduce(b, x, Reduce::smallest, {dim_h, dim_w}); }},
    {"the largest of rows", bad, [](auto& b, auto x) { return reduce(b, x, Reduce::largest, {dim_w}); }},
    {"softmax of the items", bad, [](auto& b, auto x) { return softmax(b, x, dim_n); }},
    {"top k of the channels", bad, [](auto& b, auto x) { return top_k(b, x, 2, dim_c)[0]; }},
    {"more of the largest than there are", bad, [](auto& b, auto x) { return top_k(b, x, 7)[0]; }},
    {"indices that no half holds", bad, [](auto& b, auto x) { return argmin(b, x, dim_c, DataType::f16); }, nullptr,
     {1, 2050}},
    {"groups that don't divide", bad, [](auto& b, auto x) { return group_norm(b, x, 3); }},
    {"no groups", bad, [](auto& b, auto x) { return group_norm(b, x, 0); }},
    {"a factor of another shape", bad, [](auto& b, auto x) { return instance_norm_mad(b, x, b.input({2, 4}), x); }},
    {"another variant of that norm", bad, [](auto& b, auto x) { return instance_norm_mad(b, x, x, x); },
     [](TarnNet& net) { parameter(net, 0, 32) = 1; }},
    {"a length by another power than 2", bad, [](auto& b, auto x) { return lp_normalize(b, x); },
     [](TarnNet& net) { parameter(net, 0, 32) = std::bit_cast<uint32_t>(1.0f); }},
    // matrix/
    {"matrices along the channels", bad, squared, nullptr, {1, 3, 3, 1}},
    {"an unknown form of operands", bad, squared, [](TarnNet& net) { parameter(net, 0, 36) = 3; }},
    {"an unknown variant of the product", no_kernel, squared, [](TarnNet& net) { state_word(net, 0, 268) = 1; }},
    {"an unknown variant of the inner product", no_kernel,
     [](auto& b, auto x) { return inner_product(b, x, {}, many); }, [](TarnNet& net) { state_word(net, 0, 76) = 3; }},
    {"a matrix larger than a work group", bad, [](auto& b, auto x) { return inverse(b, x); }, nullptr, {1, 1, 65, 65}},
    {"an LSTM of several channels", bad, [](auto& b, auto x) { return lstm(b, x, some(24), some(4), some(4)); }},
    // convolution/
    {"tiles with a stride", bad,
     [](auto& b, auto x) { return conv(b, x, {.kernel = 3, .stride = 2, .winograd_on_opencl = true}, some(36)); }},
    {"tiles without their pass for the pads", bad,
     [](auto& b, auto x) { return conv(b, x, {.kernel = 3, .pad = 1, .winograd_on_opencl = true}, some(36)); },
     [](TarnNet& net) { state_word(net, 0, 480) = 0; }},
    {"given weights of another window", bad,
     [](auto& b, auto x) { return conv(b, x, {.kernel = 3}, b.input({4, 1, 3, 2})); }},
    {"a stride that hides that the window is too deep", bad,
     [](auto& b, auto x) { return conv3d(b, x, {.kernel = 3, .stride = 2}, some(27)); }, nullptr, {1, 1, 5, 5, 2}},
    {"an unknown border of a volume", no_kernel,
     [](auto& b, auto x) { return conv3d(b, x, {.kernel = 3, .pad_end = 1, .border = BorderMode{4}}, some(27)); },
     nullptr, {1, 1, 5, 5, 2}},
    // camera/
    {"an image plane by plane", bad, [](auto& b, auto) {
         const CameraInputOptions o = {.plane_by_plane = true, .type = DataType::f32};
         return to_colours(b, camera_input(b, TarnLayout::nv21, 4, o), ChannelOrder::rgb, DataType::f32);
     }},
    {"a crop of an image", bad, [](auto& b, auto) {
         return crop(b, camera_input(b, TarnLayout::nv21, 4, {.type = DataType::f32}).tensors[0], {2, 2, 2, 2});
     }},
};

// The first that isn't 0: of the builder, of opening the model, or of a run.
int status_of(const Refusal& refusal) {
    return guarded([&] {
        NetBuilder b;
        b.output(refusal.layer(b, b.input(refusal.input)));
        Blobs model = b.finish(Backend::opencl);
        if (refusal.damage) refusal.damage(*graph_of(model));
        OpenNet opened(model);
        if (!opened.status) opened.run({});
        return opened.status;
    });
}
}

TEST(OpenClRecords, RefuseWhatWouldBeWrong) {
    NEEDS_OPENCL();
    const ClReference runtime;
    for (const Refusal& refusal : refusals) EXPECT_EQ(status_of(refusal), refusal.status) << refusal.what;
    // Or any row could be refused for the way it is run.
    for (const auto sound : {swapped, sampled, bordered, squared})
        EXPECT_EQ(status_of({"sound", tarn_ok, sound}), tarn_ok);
}
