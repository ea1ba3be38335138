#include "far_net.h"

#include "engine/backend.h"
#include "engine/check_model.h"
#include "engine/engine.h"
#include "engine/runner.h"
#include "ops/frame/host_layout.h"

const TarnRuntimeTable* tarn_backend_runtime_table(uint32_t backend) {
    return TarnBackendId(backend) == TarnBackendId::cpu ? &cpu_runtime_table : nullptr;
}

const TarnDeviceTable* tarn_backend_device_table(uint32_t backend) {
    return TarnBackendId(backend) == TarnBackendId::cpu ? &cpu_device_table : nullptr;
}

FarNet::FarNet(std::span<const std::byte> given) : block(given.begin(), given.end()) {
    if (block.size() >= sizeof(TarnNet)) net()->backend = TarnBackendId::cpu;
}

FarNet::~FarNet() {
    if (opened) Tarn_Net_Release(net());
}

int FarNet::open(std::span<const std::byte> weights, std::span<std::byte> workspace) {
    TarnNet* made;
    const uint32_t size = uint32_t(block.size()), weights_size = uint32_t(weights.size());
    const int status = workspace.empty() ? Tarn_Net_CreateEx(&made, block.data(), size, weights.data(), weights_size,
                                                             nullptr)
                                         : Tarn_Net_Create(&made, block.data(), size, weights.data(), weights_size,
                                                           workspace.data(), uint32_t(workspace.size()), nullptr);
    opened = !status;
    return status;
}

int FarNet::shape() {
    if (block.size() < sizeof(TarnNet) || net()->arena_start > block.size()) return tarn_mismatch;
    net()->flags &= ~runs_partially;
    const int status = check_model(net());
    return status ? status : tarn_net_shape_all(net());
}

TarnEdgeLayer& FarNet::edge(uint32_t i) {
    const uint32_t inputs = net()->inputs.size;
    const uint32_t layer = i < inputs ? tarn_net_input_layer(net(), i) : tarn_net_output_layer(net(), i - inputs);
    return *at<TarnEdgeLayer>(net(), layer);
}

uint64_t FarNet::item_bytes(uint32_t i) {
    TarnEdgeLayer host = edge(i);
    if (const std::optional<ops::ImageFormat> format = ops::image_format(host.layout)) {
        std::byte start[1];
        host.data = start;
        const std::optional<ops::Image> image = ops::host_image(host, *format);
        if (!image) return 0;
        const ops::ImagePlane& last = image->planes[image->count - 1];
        return uint64_t(std::max(last.item, last.row(0, last.rows) - image->planes[0].data));
    }
    const std::optional<ops::TensorView> view = ops::host_view(host);
    return view ? uint64_t(view->step[dim_n]) * element_size(host.type) : 0;
}

int FarNet::forward(std::span<const std::span<std::byte>> buffers) {
    if (buffers.size() != edges()) return tarn_bad_argument;
    const uint32_t inputs = net()->inputs.size;
    for (uint32_t i = 0; i < edges(); ++i) {
        if (buffers[i].empty()) return tarn_no_data;
        if (i < inputs) Tarn_Net_SetInputData(net(), i, buffers[i].data());
        else Tarn_Net_SetOutputData(net(), i - inputs, buffers[i].data());
    }
    if (const int status = tarn_net_reshape(net())) return status;
    for (uint32_t i = 0; i < edges(); ++i) {
        if (!item_bytes(i)) return tarn_unsupported;
        if (item_bytes(i) > buffers[i].size() / uint32_t(edge(i).dims[dim_n])) return tarn_no_room;
    }
    return Tarn_Net_Forward(net(), nullptr);
}
