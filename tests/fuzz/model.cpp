// Opens a model on the CPU and runs it twice. It starts from every case of the operators' table, in each of its types.
//
// An input is a Head, the graph and the weights. Each lies in memory of exactly its size, as do the workspace and the
// caller's buffers, so that the sanitizer sees a step too far.
#include <algorithm>

#include "engine/engine.h"
#include "engine/layers.h"
#include "fuzzer.h"
#include "ops/cases/case.h"

namespace {
using Bytes = std::vector<std::byte>;
constexpr size_t most_memory = 4 << 20;       // of the workspace, and of each buffer
constexpr uint32_t largest_alignment = 16;

struct Head {
    uint32_t graph_size;
    std::byte data[12];                       // over and over in every input: indices and places are data too
};

// What a caller provides for an edge as the model describes it. Empty: too much.
Bytes buffer_for(const TarnEdgeLayer& edge, const Head& head) {
    uint32_t alignment = 1;
    for (int i = 0; i < dimensions; ++i) alignment = std::max(alignment, uint32_t{edge.align[i]});
    if (alignment > largest_alignment) return {};
    size_t size = std::max(element_size(edge.type), 1u);
    for (int i = 0; i < dimensions; ++i) {
        size *= size_t(std::max(int{edge.dims[i]}, 1)) + alignment - 1;
        if (size > most_memory) return {};
    }
    Bytes buffer(size);
    for (size_t i = 0; i < size; ++i) buffer[i] = head.data[i % sizeof head.data];
    return buffer;
}

int run(TarnNet* net, const Head& head) {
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

StartingCase starting_case(const Case& c, const Net& net) {
    const Blobs model = net.b.finish(Backend::cpu);
    StartingCase start = {c.name + ", type " + std::to_string(uint32_t(net.type)),
                          bytes_of(Head{uint32_t(model.graph.size()), {}})};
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
                if (std::ranges::all_of(net.b.operators(), has_kernel)) all.push_back(starting_case(c, net));
            }
    }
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
