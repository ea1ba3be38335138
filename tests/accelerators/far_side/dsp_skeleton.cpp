// Stands in for the engine's program on the DSP. It checks every size, and never follows a pointer of the host's.
#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>

#include "common/check.h"
#include "engine/dsp/protocol.h"
#include "engine/engine.h"
#include "engine/external.h"
#include "far_net.h"
#include "platform/fastrpc.h"
#include "stand_in.h"

namespace {
using Bytes = std::span<std::byte>;
constexpr int malformed = -2;                  // a call that isn't one of the protocol's

struct RemoteNet {
    RemoteNet(Bytes block, Bytes given) : weights(given.begin(), given.end()), far(block) {}

    std::vector<std::byte> weights, external;
    FarNet far;
};
std::mutex mutex;
std::map<uint64_t, std::shared_ptr<RemoteNet>> nets;
uint64_t last_name = 0x1000;

std::shared_ptr<RemoteNet> net_named(uint64_t name) {
    const std::lock_guard lock(mutex);
    require(nets.contains(name), tarn_bad_argument);
    return nets[name];
}

struct Call {
    RemoteScalars scalars;
    RemoteBuffer* arguments;
    StandIn* control;

    Bytes input(uint32_t i, uint64_t size) const { return sized(arguments[i], size); }
    Bytes output(uint32_t i, uint64_t size) const { return sized(arguments[scalars.inputs + i], size); }
    static Bytes sized(const RemoteBuffer& buffer, uint64_t size) {
        require(buffer.size == size, malformed);
        return {static_cast<std::byte*>(buffer.data), size};
    }

    // Its numbers, once it has shown to have so many buffers.
    template <class Numbers> Numbers numbers(uint32_t inputs, uint32_t outputs, size_t size = sizeof(Numbers)) const {
        require(scalars.inputs == inputs && scalars.outputs == outputs, malformed);
        Numbers read = {};
        std::memcpy(&read, input(0, size).data(), size);
        return read;
    }

    std::vector<DspRecord> records(RemoteNet& net, uint32_t count) const {
        require(count == net.far.edges(), tarn_bad_argument);
        std::vector<DspRecord> read(count);
        std::ranges::copy(input(1, count * sizeof(DspRecord)), reinterpret_cast<std::byte*>(read.data()));
        return read;
    }
};

// Floats of an 8-bit output are the host's work: it gets the bytes.
bool wants_floats(FarNet& far, uint32_t i, const DspRecord& record) {
    return i >= far.net()->inputs.size && record.type == TarnDataType::f32 &&
           at<TarnTensor>(far.net(), first(far.net(), far.edge(i).head.inputs))->type == TarnDataType::u8;
}

// Takes the caller's settings from the records, and leaves the outputs' shapes there.
void reshape(FarNet& far, std::span<DspRecord> records) {
    for (uint32_t i = 0; i < records.size(); ++i) {
        const DspRecord& record = records[i];
        TarnEdgeLayer& edge = far.edge(i);
        edge.data = nullptr;
        edge.type = wants_floats(far, i, record) ? TarnDataType::u8 : record.type;
        edge.layout = record.layout;
        std::memcpy(edge.dims, record.dims, sizeof record.dims);
        std::memcpy(edge.align, record.align, sizeof record.align);
        if (record.layout >= TarnLayout::yv12 && record.layout <= TarnLayout::i422)
            edge.align[1] = 1;     // no gaps here
    }
    far.net()->flags |= inputs_changed | outputs_changed;
    if (const int status = tarn_net_reshape(far.net())) throw Fault(status);
    for (uint32_t i = 0; i < records.size(); ++i)
        std::memcpy(records[i].dims, far.edge(i).dims, sizeof records[i].dims);
}

// A buffer whose items the engine can't use where they are: images take less room here, floats more.
struct Repacked {
    Bytes sent;
    size_t items, sent_step, start, bytes;     // the elements of an item begin at `start`
    std::vector<std::byte> own;

    template <class Move> void each_item(Move&& move) {
        for (size_t n = 0; n < items; ++n) move(&sent[n * sent_step + start], &own[n * (own.size() / items)]);
    }
};

int forward(const Call& call, const DspForwardMethod& method) {
    const auto numbers = call.numbers<DspForwardCall>(2 + method.inputs, 1 + method.outputs, method.call_bytes());
    const std::shared_ptr<RemoteNet> net = net_named(numbers.net);
    FarNet& far = net->far;
    std::vector<DspRecord> records = call.records(*net, numbers.records);
    const uint32_t inputs = far.net()->inputs.size;
    require(inputs <= method.inputs && far.edges() - inputs <= method.outputs, tarn_bad_argument);
    reshape(far, records);

    std::vector<Bytes> buffers;
    std::map<uint32_t, Repacked> repacked;
    for (uint32_t i = 0; i < far.edges(); ++i) {
        const Bytes sent = i < inputs ? call.input(2 + i, numbers.sizes[i])
                                      : call.output(1 + i - inputs, numbers.sizes[method.inputs + i - inputs]);
        const DspRecord& record = records[i];
        require(record.buffer_size().value_or(0) && far.item_bytes(i), tarn_unsupported);
        require(*record.buffer_size() <= sent.size(), tarn_no_room);
        // The host looks for those bytes by the sizes that it knows.
        require(!wants_floats(far, i, record) || *record.buffer_size() == sent.size(), tarn_bad_argument);
        const size_t items = size_t(record.dims[dim_n]), step = *record.buffer_size() / items;
        const size_t bytes = wants_floats(far, i, record) ? step / sizeof(float) : step;
        buffers.push_back(sent);
        if (far.item_bytes(i) == step) continue;
        const size_t own_step = std::max<size_t>(far.item_bytes(i), bytes);
        if (own_step > step) far.edge(i).align[2] = uint32_t(own_step);          // an image's
        repacked[i] = {sent, items, step, step - bytes, bytes, std::vector<std::byte>(items * own_step)};
        buffers.back() = repacked[i].own;
    }
    for (auto& [i, buffer] : repacked)
        if (i < inputs)
            buffer.each_item([&](std::byte* sent, std::byte* own) { std::memcpy(own, sent, buffer.bytes); });
    if (const int status = far.forward(buffers)) return status;
    for (auto& [i, buffer] : repacked)
        if (i >= inputs)
            buffer.each_item([&](std::byte* sent, std::byte* own) { std::memcpy(sent, own, buffer.bytes); });
    return tarn_ok;
}

int create(const Call& call) {
    const auto numbers = call.numbers<DspCreateCall>(3, 1);
    const Bytes answer = call.output(0, sizeof(DspCreateAnswer));
    auto net = std::make_shared<RemoteNet>(call.input(1, numbers.block_size), call.input(2, numbers.weights_size));
    if (const int status = net->far.open(net->weights)) return status;
    const std::lock_guard lock(mutex);
    nets[++last_name] = std::move(net);
    ++call.control->open;
    std::memcpy(answer.data(), &last_name, sizeof last_name);
    return tarn_ok;
}

int release(const Call& call) {
    const uint64_t name = call.numbers<uint64_t>(1, 1);
    const std::lock_guard lock(mutex);
    require(nets.erase(name), tarn_bad_argument);
    --call.control->open;
    return tarn_ok;
}

int reshape(const Call& call) {
    const auto numbers = call.numbers<DspNetCall>(2, 2);
    const std::shared_ptr<RemoteNet> net = net_named(numbers.net);
    std::vector<DspRecord> records = call.records(*net, numbers.first);
    const Bytes answer = call.output(1, numbers.second * sizeof(DspRecord));
    require(numbers.second == numbers.first, malformed);
    reshape(net->far, records);
    std::ranges::copy(std::as_bytes(std::span(records)), answer.begin());
    return tarn_ok;
}

int attach_external(const Call& call) {
    const auto numbers = call.numbers<DspNetCall>(2, 1);
    const Bytes object = call.input(1, numbers.first);
    net_named(numbers.net)->external.assign(object.begin(), object.end());
    return tarn_ok;
}

int run_external(const Call& call) {
    const auto numbers = call.numbers<DspNetCall>(2, 2);
    const std::shared_ptr<RemoteNet> net = net_named(numbers.net);
    call.input(1, numbers.first);
    require(numbers.second == net->external.size(), tarn_bad_argument);
    std::ranges::copy(net->external, call.output(1, numbers.second).begin());
    return tarn_ok;
}

int set_external_flag(const Call& call) {
    const auto numbers = call.numbers<DspNetCall>(1, 1);
    const std::shared_ptr<RemoteNet> net = net_named(numbers.net);
    require(net->external.size() >= sizeof(TarnExternal), tarn_unsupported);
    TarnExternal& object = *reinterpret_cast<TarnExternal*>(net->external.data());
    object.flags = (object.flags & ~TarnExternal::takes_statistics) |
                   (numbers.first ? 0 : TarnExternal::takes_statistics);
    return tarn_ok;
}

int set_scalar(const Call& call) {
    const auto numbers = call.numbers<DspScalarCall>(1, 1);
    return Tarn_Net_SetScalar(net_named(numbers.net)->far.net(), numbers.id, &numbers.value, uint32_t(numbers.type));
}

int serve(const Call& call) {
    switch (call.scalars.method) {
    case dsp_create: return create(call);
    case dsp_release: return release(call);
    case dsp_reshape: return reshape(call);
    case dsp_attach_external: return attach_external(call);
    case dsp_run_external: return run_external(call);
    case dsp_set_external_flag: return set_external_flag(call);
    case dsp_set_scalar: return set_scalar(call);
    case dsp_three_words: return call.numbers<std::array<uint32_t, 3>>(1, 0), tarn_ok;
    case dsp_two_words: return call.numbers<std::array<uint64_t, 2>>(1, 0), tarn_ok;
    }
    const auto method = std::ranges::find(dsp_forward_methods, call.scalars.method, &DspForwardMethod::number);
    return method == std::end(dsp_forward_methods) ? malformed : forward(call, *method);
}
}

extern "C" EXPORTED int tarn_1_2_skel_handle_invoke(uint32_t scalars, RemoteBuffer* arguments, StandIn* control) {
    const Call call = {RemoteScalars::of(scalars), arguments, control};
    const int status = guarded([&] { return serve(call); });
    if (status < 0 || !call.scalars.outputs) return status;
    const RemoteBuffer& answer = arguments[call.scalars.inputs];
    const bool creates = call.scalars.method == dsp_create;
    if (answer.size != (creates ? sizeof(DspCreateAnswer) : sizeof status)) return malformed;
    const size_t status_offset = creates ? offsetof(DspCreateAnswer, status) : 0;
    std::memcpy(static_cast<std::byte*>(answer.data) + status_offset, &status, sizeof status);
    return 0;
}
