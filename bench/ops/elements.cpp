// What single layers cost on 16 planes of 320 x 320, against copying as many floats. The edges' share is left out.
#include "ops/elements/elements.h"

#include <cstring>

#include "bench.h"
#include "engine/engine.h"
#include "ops/movement/movement.h"

using namespace ops;

namespace {
constexpr Shape shape = {1, 16, 320, 320};

// Times the kernel of the net's last inner layer, on what a whole run has left in its inputs.
void row(const char* name, DataType type, const std::function<Tensor(NetBuilder&, Tensor, Tensor)>& describe) {
    NetBuilder b(type);
    const Format format = {.range = Range{-4, 5}};
    const Tensor x = b.input(shape, format), y = b.input(shape, format), result = b.fix(describe(b, x, y), format);
    for (const Tensor kept : {result, x, y}) b.output(kept);
    Blobs model = b.finish(Backend::cpu);
    std::vector<std::byte> workspace(size_t(Tarn_Net_GetInfo(model.graph.data(), info_workspace_size)));
    TarnNet* net = nullptr;
    int status = Tarn_Net_Create(&net, model.graph.data(), uint32_t(model.graph.size()), model.weights.data(),
                                 uint32_t(model.weights.size()), workspace.data(), uint32_t(workspace.size()), nullptr);
    if (status) std::exit(status);

    std::vector<float> source(shape.elements()), target(b.shape(result).elements() + shape.elements());
    for (size_t i = 0; i < source.size(); ++i) source[i] = float(i * 7919 % 1000) / 125 - 4;
    for (const uint32_t i : {0, 1}) Tarn_Net_SetInputData(net, i, source.data());
    for (const uint32_t i : {0, 1, 2}) Tarn_Net_SetOutputData(net, i, target.data());
    status = Tarn_Net_Forward(net, nullptr);

    const uint32_t layer = entries(net, net->layers).back(), state = at<TarnLayer>(net, layer)->state;
    const auto run = [&] { status |= tarn_kernel_record(net, state)->run(net, state, layer); };
    compare(name, run, "memcpy", [&] { std::memcpy(target.data(), source.data(), sizeof(float) * source.size()); }, 50);
    Tarn_Net_Release(net);
    if (status) std::exit(status);
}
}

int main() {
    using enum TarnDataType;
    const auto rectified = [](NetBuilder& b, Tensor x, Tensor) { return relu(b, x); };
    const auto sum = [](NetBuilder& b, Tensor x, Tensor y) { return eltwise(b, {x, y}, Combine::sum); };
    const auto permuted = [](Dimension c, Dimension h, Dimension w) {
        return [=](NetBuilder& b, Tensor x, Tensor) { return permute(b, x, {dim_n, c, h, w}); };
    };
    row("ReLU, floats", f32, rectified);
    row("ReLU, halves", f16, rectified);
    row("ReLU, bytes", u8, rectified);
    row("sigmoid", f32, [](NetBuilder& b, Tensor x, Tensor) { return sigmoid(b, x); });
    row("sum, floats", f32, sum);
    row("sum, halves", f16, sum);
    row("sum, bytes", u8, sum);
    row("product, bytes", u8, [](NetBuilder& b, Tensor x, Tensor y) { return eltwise(b, {x, y}, Combine::product); });
    row("permute to NCWH", f32, permuted(dim_c, dim_w, dim_h));
    row("permute to NHCW", f32, permuted(dim_h, dim_c, dim_w));
    row("permute to NHWC", f32, permuted(dim_h, dim_w, dim_c));
    row("permute to NWCH", f32, permuted(dim_w, dim_c, dim_h));
    row("permute to NWHC", f32, permuted(dim_w, dim_h, dim_c));
    row("upsample by 2", f32, [](NetBuilder& b, Tensor x, Tensor) { return upsample(b, x, 2); });
}
