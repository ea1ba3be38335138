// Convolutions on Vulkan, in both modes: 3 × 3 against a plain shader, and other windows and bytes against 3 × 3.
#include "device_net.h"
#include "engine/vulkan/context.h"
#include "engine/vulkan/dispatch.h"
#include "ops/convolution/convolution.h"
#include "stand_ins/vulkan.h"

extern "C" const TarnVkShaderTable* plain_shader_table();

using namespace ops;

namespace {
constexpr Shape shape = {1, 32, 32, 320};

DeviceNet convolution(const ConvOptions& o, Shape in = shape, DataType type = DataType::f32) {
    // The count takes its channels from shape, whatever in says, so in must have 32 channels too.
    // A 3 x 3 kernel gets 32 * 32 * 9 = 9216 weights.
    const std::vector<float> weights(size_t(shape.c * shape.c * o.kernel.h * o.kernel.w), 0.01f);
    NetBuilder b(type);
    const Format range = {.range = Range{-1, 3}};
    b.output(b.fix(conv(b, b.input(in, range), o, weights), range));
    return {b, Backend::vulkan, in};
}

// `products` is how many the net computes for each one of the other.
void report(const char* name, const DeviceNet& net, double products, const DeviceNet& other, int least_percent) {
    const double times = compare(name, net, "3 x 3", other, device_turns);
    // times is how long the net takes relative to the other. With a quarter of the products in 0.3
    // of the time, the rate is 0.25 / 0.3, or 83 %.
    std::printf("    %.0f %% of its products a second", 100 * products / times);
    // The least is only printed: nothing fails below it, and 0 leaves the note out.
    if (least_percent) std::printf(" (%d at least)", least_percent);
    std::puts("");
}

// Takes the place of that net's recording, with its memory.
struct PlainConvolution {
    // Declared first because record is read from it, and so destroyed last: the pipeline is bound
    // to its memory.
    const DeviceNet lender = convolution({.kernel = 3, .pad = 1});
    const uint32_t record = tarn_vk_net_index(lender.net);
    TarnVkPipeline* pipeline;

    PlainConvolution() {
        TarnNet* const net = lender.net;
        const uint32_t layer = entries(net, net->layers)[0];
        // Sets the usage, then hands the memory on through the comma, so each binding is marked as
        // it is listed.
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
        // The pipeline takes its shader from the context's modules, so the plain ones stand in
        // there for this one call. The second swap must come before the destroy, which would
        // otherwise release the context's own.
        std::swap(context.modules, own);
        pipeline =
            tarn_vk_pipeline_create({"plain_convolution", {}, bindings, 3, local}, global, DataType::f32, record);
        std::swap(context.modules, own);
        tarn_vk_shader_module_destroy(context.device.handle, own);

        // The pipeline is tested first, so that without one no recording begins. The calls on the
        // net answer 0 when they succeed, hence the negation.
        check(pipeline && !tarn_vk_net_cmd_begin(record));
        tarn_vk_dispatch(pipeline, words);
        check(!tarn_vk_net_cmd_end(record));
    }
    ~PlainConvolution() { tarn_vk_pipeline_destroy(pipeline); }
    // Submits the same recording on each call and waits, so the time covers the device's work.
    void operator()() const { check(!tarn_vk_net_submit_wait(record)); }
};
}

int main() {
    for (const uint32_t vendor : {0u, vk_vendor_arm}) {
        vulkan_stand_in.settings = {.vendor = vendor, .validates = false};
        std::printf("32 to 32 channels on 320 x 32, with %s\n", vendor ? "buffers" : "images");
        const ConvOptions whole = {.kernel = 3, .pad = 1}, halving = {.kernel = 3, .stride = 2, .pad = 1};
        // Stride 2 halves both sides: from 64 x 640 it gives 32 x 320 results, as many as the
        // yardstick, hence the ratio 1. From 32 x 320 it gives 16 x 160, a quarter of them.
        constexpr Shape larger = {1, shape.c, 2 * shape.h, 2 * shape.w};
        constexpr Shape smaller = {1, shape.c, shape.h / 2, shape.w / 2};
        const DeviceNet three = convolution(whole);
        compare("a plain shader (1.7 at least)", PlainConvolution(), "3 x 3", three, device_turns);
        report("stride 2, to that size", convolution(halving, larger), 1, three, 70);
        report("stride 2, from that size", convolution(halving), 1.0 / 4, three, 70);
        // A narrower output gets narrower work groups, which a device may pay for whatever the stride.
        report("stride 1, with as small an output", convolution(whole, smaller), 1.0 / 4, three, 0);
        report("1 x 1", convolution({}), 1.0 / 9, three, 70);
        report("3 x 3 of bytes", convolution(whole, shape, DataType::u8), 1, three, vendor ? 90 : 50);
    }
}
