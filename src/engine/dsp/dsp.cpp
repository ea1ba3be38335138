// The back end of the DSP. The net runs there as a whole: the host keeps a record of each input and output in memory
// that both share, and turns the calls of engine.h into remote ones.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

#include "engine/backend.h"
#include "engine/check_model.h"
#include "engine/dsp/fastrpc.h"
#include "engine/dsp/remote.h"
#include "engine/dsp/statistics.h"
#include "engine/engine.h"
#include "engine/runner.h"

namespace {
// What a caller holds for the net: it begins like one.
struct DspNet {
    ~DspNet() {
        if (records.data() && fastrpc().rpcmem_free) fastrpc().rpcmem_free(records.data());
    }

    uint64_t reserved = 0;
    const TarnRuntimeTable* runtime = &dsp_runtime_table;
    uint64_t remote = 0;                       // the DSP's name for it
    uint32_t inputs = 0;
    std::span<DspRecord> records;              // inputs first; behind them, the same once more as the model has them
    std::vector<void*> buffers;                // of the records: the DSP can write to those
    std::span<std::byte> external;
    std::atomic<bool> busy = false;

    RemoteBuffer table() const { return {records.data(), records.size_bytes()}; }
    TarnDataType native_type(size_t i) const { return records.data()[records.size() + i].type; }
};

DspNet& dsp(TarnNet* net) { return *reinterpret_cast<DspNet*>(net); }

// Null: there is none.
DspRecord* input(TarnNet* net, uint32_t i) { return i < dsp(net).inputs ? &dsp(net).records[i] : nullptr; }
DspRecord* output(TarnNet* net, uint32_t i) {
    const std::span<DspRecord> outputs = dsp(net).records.subspan(dsp(net).inputs);
    return i < outputs.size() ? &outputs[i] : nullptr;
}

DspRecord record_of(const TarnEdgeLayer& edge, float scale, int32_t zero_point) {
    DspRecord record = {nullptr, {}, {}, edge.type, edge.layout, scale, zero_point, 0};
    int32_t dims[dimensions], align[dimensions];
    std::memcpy(dims, edge.dims, sizeof dims);
    std::memcpy(align, edge.align, sizeof align);
    set_some(record.dims, dims, dimensions);
    set_some(record.align, align, 4);
    return record;
}

void describe_edges(TarnNet* net, DspRecord* next) {
    for (const uint32_t layer : entries(net, net->inputs)) {
        const TarnInputLayer& in = *at<TarnInputLayer>(net, layer);
        *next++ = record_of(in.edge, in.scale, int32_t(in.zero_point));
    }
    for (const uint32_t layer : entries(net, net->outputs)) {
        TarnEdgeLayer& out = *at<TarnEdgeLayer>(net, layer);
        const TarnTensor& tensor = *at<TarnTensor>(net, first(net, out.head.inputs));
        *next++ = record_of(out, tensor.scale, tensor.zero_point);
    }
}

int create(TarnNet** out, TarnNet* net, uint32_t block_size, const void* weights, uint32_t weights_size,
           void* workspace, uint32_t workspace_size, TarnNetConfig*) try {
    *out = nullptr;
    if (workspace) return tarn_bad_argument;                  // the DSP has its own
    if (!tarn_dsp_reachable()) return tarn_no_backend;
    if (const int status = check_edges(net)) return status;

    auto made = std::make_unique<DspNet>();
    const size_t count = size_t{net->inputs.size} + net->outputs.size, bytes = 2 * count * sizeof(DspRecord);
    made->inputs = net->inputs.size;
    made->buffers.resize(count);
    void* const shared = bytes <= INT32_MAX ? fastrpc().rpcmem_alloc(rpcmem_heap, rpcmem_flags, int(bytes)) : nullptr;
    if (!shared) return tarn_no_room;
    made->records = {static_cast<DspRecord*>(shared), count};
    for (DspRecord* const half : {made->records.data(), made->records.data() + count}) describe_edges(net, half);

    const int status = dsp_call_create({net, block_size}, {const_cast<void*>(weights), weights_size}, workspace_size,
                                       &made->remote);
    if (!status) *out = reinterpret_cast<TarnNet*>(made.release());
    return status;
} catch (const std::bad_alloc&) {
    return tarn_no_room;
}

int release(TarnNet* net) {
    const std::unique_ptr<DspNet> gone(&dsp(net));
    return dsp_call(dsp_release, {buffer_of(gone->remote)});
}

// The bytes of each item lie in its last quarter. Eight are read before their floats are written, which never reach the
// bytes that follow.
void expand_to_floats(const DspRecord& record) {
    const size_t count = *record.item_elements();
    const float scale = record.scale, offset = scale * float(record.zero_point);
    std::byte* item = static_cast<std::byte*>(record.data);
    for (int n = 0; n < record.dims[dim_n]; ++n, item += sizeof(float) * count) {
        const auto expand = [&](size_t first, size_t some) {
            uint8_t bytes[8] = {};
            float floats[8];
            std::memcpy(bytes, item + 3 * count + first, some);
            for (size_t k = 0; k < 8; ++k) floats[k] = scale * float(bytes[k]) - offset;
            std::memcpy(item + sizeof(float) * first, floats, sizeof(float) * some);
        };
        for (size_t i = 0; i + 8 <= count; i += 8) expand(i, 8);
        expand(count / 8 * 8, count % 8);
    }
}

int run(DspNet& net) {
    const size_t count = net.records.size(), outputs = count - net.inputs;
    const std::span methods = std::span(dsp_forward_methods).first(4);
    const auto method = std::ranges::find_if(methods, [&](const DspForwardMethod& m) {
        return m.inputs == 1 ? net.inputs == 1 && outputs == 1 : net.inputs <= m.inputs && outputs <= m.outputs;
    });
    if (method == methods.end()) return tarn_unsupported;

    // As they are before the call, in which the DSP may change them.
    DspRecord records[dsp_most_buffers];
    TarnDataType native[dsp_most_buffers];
    RemoteBuffer buffers[dsp_most_buffers];
    for (size_t i = 0; i < count; ++i) {
        records[i] = net.records[i];
        records[i].data = net.buffers[i];
        native[i] = net.native_type(i);
        const std::optional<uint32_t> size = records[i].buffer_size();
        if (!size) return tarn_bad_argument;
        if (!records[i].data) return tarn_no_data;
        buffers[i] = {records[i].data, *size};
    }
    if (const int status = dsp_call_forward(*method, net.remote, net.records, {buffers, net.inputs},
                                            {buffers + net.inputs, outputs}))
        return status;
    for (size_t i = net.inputs; i < count; ++i) {
        if (records[i].type != TarnDataType::f32) continue;
        if (native[i] != TarnDataType::u8) return tarn_unsupported;
        expand_to_floats(records[i]);
    }
    return tarn_ok;
}

int NorN_RPC_HVX_forward(TarnNet* net, const void* options) {
    if (options && static_cast<const TarnNetConfig*>(options)->flag) return tarn_unsupported;
    if (dsp(net).busy.exchange(true)) {
        std::puts("NorN_RPC_HVX_forward: net is used in another thread");
        return tarn_busy;
    }
    const int status = run(dsp(net));
    dsp(net).busy = false;
    return status;
}

// The DSP takes the inputs' shapes from the records, and writes those of the outputs there.
int reshape(const DspNet& net) {
    DspNetCall call = {net.remote, uint32_t(net.records.size()), uint32_t(net.records.size())};
    return dsp_call(dsp_reshape, {buffer_of(call), net.table()}, {net.table()});
}

template <auto find> void set_data(TarnNet* net, uint32_t i, void* data) {
    if (DspRecord* const record = find(net, i))
        record->data = dsp(net).buffers[size_t(record - dsp(net).records.data())] = data;
}
template <auto find> void set_shape(TarnNet* net, uint32_t i, const int32_t* dims) {
    if (DspRecord* const record = find(net, i); record && dims) set_some(record->dims, dims, rank_of(record->layout));
}
template <auto find> void set_align(TarnNet* net, uint32_t i, const int32_t* align) {
    if (DspRecord* const record = find(net, i); record && align) set_some(record->align, align, 4);
}
template <auto find> void set_type(TarnNet* net, uint32_t i, uint32_t type) {
    if (DspRecord* const record = find(net, i)) record->type = TarnDataType(type);
}
template <auto find> void set_layout(TarnNet* net, uint32_t i, uint32_t layout) {
    if (DspRecord* const record = find(net, i)) record->layout = TarnLayout(layout);
}
template <auto find> float scale(TarnNet* net, uint32_t i) { return find(net, i) ? find(net, i)->scale : 1; }
template <auto find> uint32_t zero_point(TarnNet* net, uint32_t i) {
    return find(net, i) ? uint32_t(find(net, i)->zero_point) : 0;
}

int set_input_shape(TarnNet* net, uint32_t i, const int32_t* dims) {
    if (!input(net, i) || !dims) return tarn_ok;
    set_shape<input>(net, i, dims);
    return reshape(dsp(net));
}

uint32_t input_dims(TarnNet* net, uint32_t i, int32_t* dims, uint32_t count) {
    return input(net, i) ? get_dims(input(net, i)->dims, dims, count) : 0;
}

uint32_t output_dims(TarnNet* net, uint32_t i, int32_t* dims, uint32_t count) {
    return output(net, i) && !reshape(dsp(net)) ? get_dims(output(net, i)->dims, dims, count) : 0;
}

int set_scalar(TarnNet* net, uint32_t id, const void* value, uint32_t type) {
    if (!value) return tarn_ok;
    DspScalarCall call = {dsp(net).remote, id, 0, 0, type};
    std::memcpy(&call.value, value, std::min<size_t>(element_size(TarnDataType(type)), sizeof call.value));
    return dsp_call(dsp_set_scalar, {buffer_of(call)});
}

// Its second argument is the object's size.
int attach_external(TarnNet* net, void* object, void* size) {
    DspNetCall call = {dsp(net).remote, uint32_t(reinterpret_cast<uintptr_t>(size))};
    if (!object && call.first) return tarn_bad_argument;
    const int status = dsp_call(dsp_attach_external, {buffer_of(call), {object, call.first}});
    if (!status) dsp(net).external = {static_cast<std::byte*>(object), call.first};
    return status;
}

int run_external(TarnNet* net, void* for_opencl, void*) {
    const std::span<std::byte> object = dsp(net).external;
    if (object.empty()) return tarn_unsupported;
    DspNetCall call = {dsp(net).remote, uint32_t(object.size()), uint32_t(object.size())};
    const RemoteBuffer in_place = {object.data(), object.size()};
    const int status = dsp_call(dsp_run_external, {buffer_of(call), in_place}, {in_place});
    return status ? status : carry_statistics_over(object, for_opencl);
}

int set_external_flag(TarnNet* net, int32_t on) {
    DspNetCall call = {dsp(net).remote, uint32_t(on)};
    return dsp_call(dsp_set_external_flag, {buffer_of(call)});
}
}

constinit const TarnRuntimeTable dsp_runtime_table = {
    .create = create,
    .forward = NorN_RPC_HVX_forward,
    .release = release,
    .set_input_data = set_data<input>,
    .get_input_tensor = nullptr,
    .set_input_shape = set_input_shape,
    .set_input_align = set_align<input>,
    .set_input_type = set_type<input>,
    .set_input_layout = set_layout<input>,
    .input_scale = scale<input>,
    .input_zero_point = zero_point<input>,
    .set_output_data = set_data<output>,
    .get_output_tensor = nullptr,
    .set_output_shape = set_shape<output>,
    .set_output_align = set_align<output>,
    .set_output_type = set_type<output>,
    .set_output_layout = set_layout<output>,
    .output_scale = scale<output>,
    .output_zero_point = zero_point<output>,
    .reserved = not_offered,
    .create_with_workspace = not_offered,
    .input_dims = input_dims,
    .output_dims = output_dims,
    .query = [](const TarnNet*, uint32_t) -> uint32_t { return tarn_unsupported; },
    .set_scalar = set_scalar,
    .attach_external = attach_external,
    .run_external = run_external,
    .finalize_device = not_offered,
    .set_external_flag = set_external_flag,
    .plan_partial_run = nullptr,
    .version = nullptr,
};
