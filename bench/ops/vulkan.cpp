// Convolutions on Vulkan, in both modes: 3 × 3 against a plain shader, and other windows and bytes against 3 × 3.
#include <cstdlib>
#include <vector>

#include "bench.h"
#include "engine/engine.h"
#include "engine/vulkan/context.h"
#include "engine/vulkan/dispatch.h"
#include "ops/convolution/convolution.h"
#include "stand_ins/vulkan.h"

extern "C" const TarnVkShaderTable* plain_shader_table();

using namespace ops;

namespace {
constexpr Shape shape = {1, 32, 32, 320};
constexpr int turns = 15;

void check(bool holds) {
    if (!holds) std::puts("The device has failed."), std::exit(1);
}

// A net of one convolution. After a first run it has no buffers of a caller's, so that nothing else is dispatched.
struct Convolution {
    explicit Convolution(const ConvOptions& o, Shape in = shape, DataType type = DataType::f32) {
        const std::vector<float> weights(size_t(shape.c * shape.c * o.kernel.h * o.kernel.w), 0.01f);
        NetBuilder b(type);
        const Format range = {.range = Range{-1, 3}};
        const Tensor y = b.fix(conv(b, b.input(in, range), o, weights), range);
        b.output(y);
        products = double(weights.size()) * b.shape(y).h * b.shape(y).w;
        model = b.finish(Backend::vulkan);
        check(!Tarn_Net_CreateEx(&net, model.graph.data(), uint32_t(model.graph.size()), model.weights.data(),
                                 uint32_t(model.weights.size()), nullptr));
        std::vector<float> input(in.elements(), 1);
        Tarn_Net_SetInputData(net, 0, input.data());
        (*this)();
        Tarn_Net_SetInputData(net, 0, nullptr);
    }
    ~Convolution() { Tarn_Net_Release(net); }
    void operator()() const { check(!Tarn_Net_Forward(net, nullptr)); }

    Blobs model;
    TarnNet* net = nullptr;
    double products;
};

// Takes the place of that net's recording, with its memory.
struct PlainConvolution {
    Convolution lender{{.kernel = 3, .pad = 1}};
    const uint32_t record = tarn_vk_net_index(lender.net);
    TarnVkPipeline* pipeline;

    PlainConvolution() {
        TarnNet* const net = lender.net;
        const uint32_t layer = entries(net, net->layers)[0];
        const auto marked = [](const TarnTensor& tensor, TarnVkUsage usage) {
            TarnVkMemory* const memory = static_cast<TarnVkMemory*>(tensor.device);
            return tarn_vk_memory_set_usage(memory, usage), memory;
        };
        const std::vector bindings = {marked(input(net, layer), TarnVkUsage::read),
                                      marked(output(net, layer), TarnVkUsage::written),
                                      marked(*constant(net, layer, 0), TarnVkUsage::constant)};
        TarnVkContext& context = tarn_vk_context();
        const uint32_t words[] = {shape.w, shape.h, vk_blocks(shape.c)};
        TarnVkSize global = {words[0], words[1], words[2]};
        const TarnVkSize local = tarn_vk_local_size_for_shape(context.device.groups, global);

        TarnVkShaderModules own = tarn_vk_shader_modules_create(*plain_shader_table());
        std::swap(context.modules, own);
        pipeline =
            tarn_vk_pipeline_create({"plain_convolution", {}, bindings, 3, local}, global, DataType::f32, record);
        std::swap(context.modules, own);
        tarn_vk_shader_module_destroy(context.device.handle, own);

        check(pipeline && !tarn_vk_net_cmd_begin(record));
        tarn_vk_dispatch(pipeline, words);
        check(!tarn_vk_net_cmd_end(record));
    }
    ~PlainConvolution() { tarn_vk_pipeline_destroy(pipeline); }
    void operator()() const { check(!tarn_vk_net_submit_wait(record)); }
};
}

int main() {
    for (const uint32_t vendor : {0u, vk_vendor_arm}) {
        vulkan_stand_in.settings = {.vendor = vendor, .validates = false};
        std::printf("32 to 32 channels on 320 x 32, with %s\n", vendor ? "buffers" : "images");
        const Convolution three({.kernel = 3, .pad = 1}), one({});
        // A narrower output gets narrower work groups, which a device may pay for.
        const ConvOptions halving = {.kernel = 3, .stride = 2, .pad = 1};
        const Convolution from(halving), to(halving, {1, shape.c, 2 * shape.h, 2 * shape.w});
        compare("a plain shader (1.7 at least)", PlainConvolution(), "3 x 3", three, turns);
        for (const auto& [name, other] :
             {std::pair{"stride 2, to that size", &to}, {"stride 2, from that size", &from}, {"1 x 1", &one}}) {
            const double times = compare(name, *other, "3 x 3", three, turns);
            std::printf("    %.0f %% of its products a second (70 at least)\n",
                        100 * other->products / three.products / times);
        }
        const Convolution bytes({.kernel = 3, .pad = 1}, shape, DataType::u8);
        std::printf("    %.0f %% of its products a second (%d at least)\n",
                    100 / compare("3 x 3 of bytes", bytes, "3 x 3", three, turns), vendor ? 90 : 50);
    }
}
