/*
 * Opens a copy of the model, prepares its plan, binds the tensors, and takes the layers in turn
 * through prepare, shape, reshape and run. For the run, Outlines swaps the tensors' host pointers
 * for places in the first page, and puts them back afterwards. A status other than 0 becomes a
 * Fault in expect, which ends the rehearsal.
 */
#include "ops/frame/rehearsal.h"

#include <cstring>
#include <memory>
#include <utility>

#include "common/check.h"
#include "engine/engine.h"
#include "ops/operators.h"

namespace ops {
namespace {
// While it lives, what the layer reads lies at one place of the first page, and what it writes at another.
class Outlines {
public:
    Outlines(TarnNet* net, uint32_t layer) {
        // Neither place is null, so a plain check for missing data passes.
        void* const read = reinterpret_cast<void*>(first_page / 4);
        void* const written = reinterpret_cast<void*>(first_page / 2);
        TarnLayer& head = *at<TarnLayer>(net, layer);
        for (const uint32_t place : entries(net, head.inputs)) move(tensor_at(net, place), read);
        for (const uint32_t place : entries(net, head.outputs)) move(tensor_at(net, place), written);
        // The data pointer of an edge layer isn't put back later: the net is a private copy that
        // ends with rehearse.
        if (is_op_type(net, layer, op_input.type->op_type)) at<TarnEdgeLayer>(net, layer)->data = read;
        if (is_op_type(net, layer, op_output.type->op_type)) at<TarnEdgeLayer>(net, layer)->data = written;
    }
    ~Outlines() {
        // Backwards, because a tensor listed twice is saved twice: the later entry holds the
        // borrowed place, the first one the real pointer, which has to be written last.
        for (; !moved.empty(); moved.pop_back()) moved.back().first->host = moved.back().second;
    }
    Outlines(const Outlines&) = delete;

private:
    void move(TarnTensor& tensor, void* place) { moved.emplace_back(&tensor, std::exchange(tensor.host, place)); }

    std::vector<std::pair<TarnTensor*, void*>> moved;
};

void expect(int status) {
    if (status) throw Fault(status);
}

void run_without_samples(TarnNet* net, uint32_t layer) {
    const uint32_t state = at<TarnLayer>(net, layer)->state;
    const TarnOpTypeDescriptor& type = *tarn_op_type(net, layer);
    const TarnKernelRecord& kernel = *tarn_kernel_record(net, state);
    expect(kernel.prepare(net, state, layer, net->net_state));
    if (type.shape) expect(type.shape(net, layer));
    if (kernel.reshape) expect(kernel.reshape(net, state, layer));
    // Starts only here, so that the calls above still see the real host pointers.
    const Outlines outlines(net, layer);
    const int status = kernel.run(net, state, layer);
    if (!status || !is_op_type(net, layer, op_input.type->op_type)) return expect(status);
    // A caller may also bring the tensor's own form.
    TarnEdgeLayer& edge = *at<TarnEdgeLayer>(net, layer);
    // Only an input layer whose first run passed gets here; the outlines still hold for its second
    // run.
    std::memcpy(edge.align, output(net, layer).align, sizeof edge.align);
    expect(kernel.run(net, state, layer));
}
}

void rehearse(const Blobs& model) {
    std::vector<std::byte> block = model.graph;
    // Without its state, a net is opened but not prepared: each layer shall do that by itself.
    const uint32_t net_state = std::exchange(reinterpret_cast<TarnNet*>(block.data())->net_state, 0);
    TarnNet* net;
    expect(Tarn_Net_CreateEx(&net, block.data(), uint32_t(block.size()), model.weights.data(),
                             uint32_t(model.weights.size()), nullptr));
    // Declared after block, so that the net is released while those bytes still exist.
    const std::unique_ptr<TarnNet, int (*)(TarnNet*)> opened(net, Tarn_Net_Release);
    net->net_state = net_state;
    const TarnNetStateRecord& plan = *tarn_net_state_record(net);
    expect(plan.prepare(net, net_state));
    for (const uint32_t tensor : entries(net, net->tensors)) expect(plan.bind(net, net_state, tensor));
    each_layer(net, [&](uint32_t layer) {
        step_for_layer(net, layer, [&] { run_without_samples(net, layer); });
        return 0;
    });
}
}
