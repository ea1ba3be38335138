#include "ops/frame/kernel_record.h"

#include "engine/backend.h"

namespace ops {
// Only a net that has been open names its runtime.
bool is_new(const TarnNet* net) { return net->runtime != tarn_backend_runtime_table(uint32_t(net->backend)); }

int tarn_kernel_return_zero(TarnNet*, uint32_t, uint32_t, uint32_t) { return 0; }

int check_scratch(TarnNet* net, uint32_t layer, uint32_t offset, uint32_t size) {
    if (!size) return tarn_ok;
    const TarnCpuNetState& plan = *at<TarnCpuNetState>(net, net->net_state);
    if (!cpu_plan_has(net, offset, size)) return tarn_mismatch;
    const uint64_t begin = net->workspace + plan.offset + offset;
    for (TarnIndexList* list : {&at<TarnLayer>(net, layer)->inputs, &at<TarnLayer>(net, layer)->outputs})
        for (const uint32_t each : entries(net, *list)) {
            const TarnTensor& tensor = tensor_at(net, each);
            const uint64_t start = reinterpret_cast<uint64_t>(tensor.host);
            if (start < begin + size && begin < start + tensor.planned_size) return tarn_mismatch;
        }
    return tarn_ok;
}

bool outgrows_plan(const TarnTensor& tensor) { return tensor.slot && storage_bytes(tensor) > tensor.planned_size; }

int fits_plan(TarnNet* net, uint32_t layer) {
    for (const uint32_t offset : entries(net, at<TarnLayer>(net, layer)->outputs))
        if (outgrows_plan(tensor_at(net, offset))) return tarn_no_room;
    return tarn_ok;
}

int reshape_within_plan(TarnNet* net, uint32_t, uint32_t layer) { return fits_plan(net, layer); }
}

uint64_t tarn_tensor_bytes(const TarnTensor& tensor) { return ops::storage_bytes(tensor); }
