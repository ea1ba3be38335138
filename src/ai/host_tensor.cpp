/*
 * Passes a HostTensor to the engine through one shared template, which is given either the input
 * or the output setters.
 */
#include "ai/host_tensor.h"

#include "common/check.h"

namespace {
template <auto set_layout, auto set_type, auto set_alignments, auto set_shape, auto set_data>
void describe(TarnNet* net, uint32_t index, const HostTensor& tensor) {
    constexpr int32_t no_gaps[] = {1, 1, 1, 1};
    // The braces guarantee the order of the calls from top to bottom. All of them are made even if
    // an early one fails; a null shape or null data counts as success and leaves the net's own in
    // place.
    const int statuses[] = {
        set_layout(net, index, uint32_t(tensor.layout)),       // first: it says how many numbers a shape has
        set_type(net, index, uint32_t(tensor.type)),
        set_alignments(net, index, no_gaps),
        tensor.shape ? set_shape(net, index, tensor.shape) : tarn_ok,
        tensor.data ? set_data(net, index, const_cast<void*>(tensor.data)) : tarn_ok,
    };
    // Throws the first status that isn't tarn_ok.
    for (const int status : statuses) require(status == tarn_ok, status);
}
}

void set_input(TarnNet* net, uint32_t index, const HostTensor& tensor) {
    describe<Tarn_Net_SetInputLayout, Tarn_Net_SetInputDataType, Tarn_Net_SetInputParams, Tarn_Net_SetInputShape,
             Tarn_Net_SetInputData>(net, index, tensor);
}

void set_output(TarnNet* net, uint32_t index, const HostTensor& tensor) {
    describe<Tarn_Net_SetOutputLayout, Tarn_Net_SetOutputDataType, Tarn_Net_SetOutputParams, Tarn_Net_SetOutputShape,
             Tarn_Net_SetOutputData>(net, index, tensor);
}
