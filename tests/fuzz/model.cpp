// Opens a model on the CPU and runs it, twice as it is and twice with other buffers. It starts from every case of the
// operators' table, in each of its types, and from models that our builder hasn't written.
//
// An input is a Head, the graph and the weights. Each lies in memory of exactly its size, as do the workspace and the
// caller's buffers, so that the sanitizer sees a step too far.
#include <algorithm>

#include "engine/engine.h"
#include "fuzzer.h"
#include "ops/cases/case.h"
#include "ops/foreign_model.h"
#include "ops/frame/host_layout.h"

namespace {
using Bytes = std::vector<std::byte>;
constexpr size_t most_memory = 4 << 20;       // of the workspace, and of each buffer

struct Head {
    uint32_t graph_size;
    uint32_t type, layout;                    // of the caller's buffers in the last two runs; 0: as the model says
    uint8_t align[4];                         // likewise
    std::byte data[16];                       // over and over in every input: indices and places are data too
};

// Ends with the last element that the edge's layout has. Empty: too much.
Bytes buffer_for(TarnEdgeLayer edge, const Head& head) {
    std::byte somewhere;
    edge.data = &somewhere;
    uint64_t size = std::max(element_size(edge.type), 1u);
    for (int i = 0; i < dimensions; ++i) {
        size *= uint64_t(std::max(int{edge.dims[i]}, 1));
        if (size > most_memory) return {};
    }
    const std::optional<ImageFormat> format = image_format(edge.layout);
    if (const auto plain = host_view(edge)) size = used_bytes(*plain);
    else if (const auto image = format ? host_image(edge, *format) : std::nullopt)
        size = used_bytes(*image, std::max(int{edge.dims[dim_n]}, 1));
    if (size > most_memory) return {};
    Bytes buffer(std::max<uint64_t>(size, 1));
    for (size_t i = 0; i < buffer.size(); ++i) buffer[i] = head.data[i % sizeof head.data];
    return buffer;
}

int run_twice(TarnNet* net, const Head& head) {
    std::vector<Bytes> buffers;
    const auto provide = [&](const TarnArenaVector& edges, int (*set_data)(TarnNet*, uint32_t, void*)) {
        for (uint32_t i = 0; i < edges.size; ++i) {
            buffers.push_back(buffer_for(*at<TarnEdgeLayer>(net, entries(net, edges)[i]), head));
            set_data(net, i, buffers.back().data());
        }
    };
    provide(net->inputs, Tarn_Net_SetInputData);
    for (uint32_t i = 0; i < net->outputs.size; ++i) Tarn_Net_GetOutputDims(net, i, nullptr, 0);     // works them out
    provide(net->outputs, Tarn_Net_SetOutputData);
    if (std::ranges::any_of(buffers, &Bytes::empty)) return not_tried;
    const int status = Tarn_Net_Forward(net, nullptr), again = Tarn_Net_Forward(net, nullptr);
    return status ? status : again;
}

void change_edges(TarnNet* net, const Head& head) {
    using enum TarnDataType;
    constexpr TarnDataType types[] = {f32, f16, u8, i32, i16, none};
    constexpr uint32_t layouts = 48;
    const int32_t align[] = {head.align[0] % 33, head.align[1] % 33, head.align[2] % 33, head.align[3] % 33};
    const auto change = [&](uint32_t count, auto set_type, auto set_layout, auto set_align) {
        for (uint32_t i = 0; i < count; ++i) {
            if (head.type) set_type(net, i, uint32_t(types[head.type % std::size(types)]));
            if (head.layout) set_layout(net, i, head.layout % layouts);
            set_align(net, i, align);
        }
    };
    change(net->inputs.size, Tarn_Net_SetInputDataType, Tarn_Net_SetInputLayout, Tarn_Net_SetInputParams);
    change(net->outputs.size, Tarn_Net_SetOutputDataType, Tarn_Net_SetOutputLayout, Tarn_Net_SetOutputParams);
}

int run(TarnNet* net, const Head& head) {
    const int status = run_twice(net, head);
    change_edges(net, head);
    const int changed = run_twice(net, head);
    return status ? status : changed;
}

StartingCase starting_case(std::string name, const Blobs& model) {
    StartingCase start = {std::move(name), bytes_of(Head{uint32_t(model.graph.size()), 0, 0, {}, {}})};
    for (const Bytes* blob : {&model.graph, &model.weights}) std::ranges::copy(*blob, std::back_inserter(start.input));
    return start;
}
}

std::vector<StartingCase> starting_cases() {
    std::vector<StartingCase> all;
    for (const Family& family : families) {
        if (family.only_on.value_or(Backend::cpu) != Backend::cpu) continue;
        for (const Case& c : family.cases())
            for (const DataType type : c.types) {
                const auto applies = [&](const auto& r) { return r.backend == Backend::cpu && r.type == type; };
                if (std::ranges::any_of(c.refusals, applies)) continue;
                Net net(type);
                net.also_check(c.describe(net));
                for (const Value& result : net.results) net.b.output(result);
                const auto has_kernel = [&](const Operator* op) { return has_cpu_kernel(*op, type); };
                if (std::ranges::all_of(net.b.operators(), has_kernel))
                    all.push_back(starting_case(c.name + ", type " + std::to_string(uint32_t(type)),
                                                net.b.finish(Backend::cpu)));
            }
    }
    for (const ForeignModel& m : foreign_models()) all.push_back(starting_case(m.name, m.blobs));
    return all;
}

size_t record_bytes(Input input) { return sizeof(Head) + record_at_start<Head>(input).graph_size; }

int try_input(Input input) {
    const Head head = record_at_start<Head>(input);
    if (head.graph_size < Tarn_Net_GetHeaderSize() || record_bytes(input) > input.size()) return not_tried;
    const Input graph = input.subspan(sizeof head, head.graph_size), rest = input.subspan(record_bytes(input));
    Bytes block(graph.begin(), graph.end());
    const Bytes weights(rest.begin(), rest.end());
    const size_t workspace_size = Tarn_Net_GetInfo(block.data(), info_workspace_size);
    if (Tarn_Net_GetInfo(block.data(), info_backend) != uint32_t(TarnBackendId::cpu) || workspace_size > most_memory)
        return not_tried;
    Bytes workspace(workspace_size);

    TarnNet* net = nullptr;
    const int created = Tarn_Net_Create(&net, block.data(), head.graph_size, weights.data(), uint32_t(weights.size()),
                                        workspace.data(), uint32_t(workspace_size), nullptr);
    if (created != tarn_ok) return created;
    const int status = run(net, head), released = Tarn_Net_Release(net);
    return status ? status : released;
}
