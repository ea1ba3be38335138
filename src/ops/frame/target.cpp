#include "ops/frame/target.h"

#include <map>

namespace ops {
void each_lifetime(TarnNet* net, const Visit& begin, const Visit& run, const Visit& end) {
    std::map<uint32_t, uint32_t> last_reader;
    each_layer(net, [&](uint32_t layer) {
        for (const uint32_t tensor : entries(net, at<TarnLayer>(net, layer)->inputs)) last_reader[tensor] = layer;
        return 0;
    });
    each_layer(net, [&](uint32_t layer) {
        const auto outputs = entries(net, at<TarnLayer>(net, layer)->outputs),
                   inputs = entries(net, at<TarnLayer>(net, layer)->inputs);
        for (const uint32_t tensor : outputs) begin(tensor);
        run(layer);
        for (const uint32_t tensor : outputs)
            if (!last_reader.contains(tensor)) end(tensor);
        for (const uint32_t tensor : inputs)
            if (const auto found = last_reader.find(tensor); found != last_reader.end() && found->second == layer) {
                end(tensor);
                last_reader.erase(found);         // a layer may read it twice
            }
        return 0;
    });
}
}
