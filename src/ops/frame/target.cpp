/*
 * Finds how long each tensor of a net is needed, and puts a layer's name into the Fault that its
 * step throws. last_readers must go over the whole net first: each_lifetime looks up in its map
 * which tensors end at the layer at hand. Only the run callback goes through step_for_layer, so a
 * Fault from begin or end gets no name here.
 */
#include "ops/frame/target.h"

#include <algorithm>

#include "common/check.h"

namespace ops {
namespace {
std::string name_of(TarnNet* net, uint32_t layer) {
    const std::span<Word> inner = entries(net, net->layers);
    const auto place = std::find(inner.begin(), inner.end(), layer);
    const std::string name = tarn_op_registry()->operators[tarn_op_type(net, layer)->op_type]->name;
    // A layer that isn't listed in net->layers has no place to tell.
    if (place == inner.end()) return name;
    return name + ", layer " + std::to_string(place - inner.begin() + 1) + " of " + std::to_string(inner.size()) + ',';
}
}

void step_for_layer(TarnNet* net, uint32_t layer, const std::function<void()>& step) {
    try {
        step();
    } catch (const Fault& fault) {
        const std::string why = fault.reason.empty() ? "" : ": " + fault.reason;
        throw Fault(fault.status, name_of(net, layer) + " is refused with " + std::to_string(fault.status) + why,
                    fault.place);
    }
}

std::map<uint32_t, uint32_t> last_readers(TarnNet* net) {
    std::map<uint32_t, uint32_t> readers;
    each_layer(net, [&](uint32_t layer) {
        // Later layers overwrite earlier ones, so the last reader remains. A tensor that nobody
        // reads gets no entry.
        for (const uint32_t tensor : entries(net, at<TarnLayer>(net, layer)->inputs)) readers[tensor] = layer;
        return 0;
    });
    return readers;
}

void each_lifetime(TarnNet* net, const Visit& begin, const Visit& run, const Visit& end) {
    std::map<uint32_t, uint32_t> last_reader = last_readers(net);
    each_layer(net, [&](uint32_t layer) {
        const auto outputs = entries(net, at<TarnLayer>(net, layer)->outputs),
                   inputs = entries(net, at<TarnLayer>(net, layer)->inputs);
        // Outputs begin before inputs end, so both are alive while the layer runs.
        for (const uint32_t tensor : outputs) begin(tensor);
        step_for_layer(net, layer, [&] { run(layer); });
        for (const uint32_t tensor : outputs)
            if (!last_reader.contains(tensor)) end(tensor);
        // A tensor that no layer writes still gets its end here, without a begin.
        for (const uint32_t tensor : inputs)
            if (const auto found = last_reader.find(tensor); found != last_reader.end() && found->second == layer) {
                end(tensor);
                last_reader.erase(found);         // a layer may read it twice
            }
        return 0;
    });
}
}
