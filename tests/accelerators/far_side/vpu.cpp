// Stands in for the VPU's stream, and for the engine's three programs behind it.
//
// It finds buffers by port and descriptor, never by address. It hears of no release, so it keeps no net: each request
// opens a copy of the block.
#include <algorithm>
#include <cstring>

#include "common/check.h"
#include "engine/engine.h"
#include "engine/vpu/protocol.h"
#include "far_net.h"
#include "ion_driver.h"
#include "platform/vpu_stream.h"

using Bytes = std::span<std::byte>;

// The device's view of each port's buffer; empty: there is none.
struct Ports {
    Bytes operator[](uint32_t port) const { return all.contains(port) ? all.at(port) : Bytes{}; }
    template <class Record> Record* record(uint32_t port) const {
        return (*this)[port].size() == sizeof(Record) ? reinterpret_cast<Record*>((*this)[port].data()) : nullptr;
    }

    std::map<uint32_t, Bytes> all;
};

struct VpuAlgorithm {
    std::string_view name;
    uint32_t property_size;
    bool (*run)(const Ports&);                 // false: not completed
};

namespace {
int open(FarNet& far, const Ports& ports) {
    if (ports[vpu_port_net].empty() || ports[vpu_port_weights].empty() || ports[vpu_port_workspace].empty())
        return tarn_no_data;
    return far.open(ports[vpu_port_weights], ports[vpu_port_workspace]);
}

bool load(const Ports& ports) {
    FarNet far(ports[vpu_port_net]);
    return open(far, ports) == tarn_ok;
}

bool forward(const Ports& ports) {
    VpuForwardRecord* const record = ports.record<VpuForwardRecord>(vpu_port_forward);
    if (!record || record->input_count > vpu_most_edges || record->output_count > vpu_most_edges) return false;
    std::vector<Bytes> buffers;
    for (uint32_t i = 0; i < record->input_count; ++i) buffers.push_back(ports[vpu_port_inputs + i]);
    for (uint32_t i = 0; i < record->output_count; ++i) buffers.push_back(ports[vpu_port_outputs + i]);
    FarNet far(ports[vpu_port_net]);
    const int status = open(far, ports);
    record->status = uint32_t(status ? status : far.forward(buffers));
    return true;
}

bool tell(const Ports& ports) {
    VpuInfoRecord* const record = ports.record<VpuInfoRecord>(vpu_port_info);
    if (!record) return false;
    record->count = 0;
    if (record->command == VpuQuestion::version) return Tarn_GetVersion(record->results), true;
    if (record->command != VpuQuestion::output_dims) return false;
    FarNet far(ports[vpu_port_info_data]);
    if (far.shape() || record->argument >= far.net()->outputs.size) return true;
    int32_t all[dimensions], dims[dimensions];
    std::memcpy(all, far.edge(far.net()->inputs.size + record->argument).dims, sizeof all);
    record->count = get_dims(all, dims, dimensions);
    std::copy_n(dims, record->count, record->results);
    return true;
}

VpuAlgorithm algorithms[] = {
    {vpu_load_algorithm, 96, load},
    {vpu_forward_algorithm, 512, forward},
    {vpu_info_algorithm, 80, tell},
};

struct Request : VpuRequest {
    const VpuAlgorithm* algorithm;
    Ports ports = {};
    bool has_property = false, has_parameters = false, queued = false;
};
Request& own(VpuRequest* request) { return *static_cast<Request*>(request); }

void add_buffer(VpuRequest* request, const VpuBuffer* given) {
    stand_in()->show("buffer", given, sizeof *given);
    const std::lock_guard lock(ion_driver()->mutex);
    IonBuffer* const buffer = ion_driver()->by_descriptor(int(given->descriptor));
    if (buffer && uint64_t{given->offset} + given->length <= buffer->device.size())
        own(request).ports.all[given->port] = Bytes(buffer->device).subspan(given->offset, given->length);
}

uint32_t set_property(VpuRequest* request, const void* property, uint32_t size) {
    stand_in()->show("property", property, size);
    return own(request).has_property =
        !stand_in()->fails("set_property") && size == own(request).algorithm->property_size;
}

uint32_t set_parameters(VpuRequest* request, const VpuParameters* parameters) {
    stand_in()->show("parameters", parameters, sizeof *parameters);
    return own(request).has_parameters = !stand_in()->fails("set_parameters");
}

constexpr VpuRequest::Slots request_slots = {{}, add_buffer, set_property, set_parameters};

VpuAlgorithm* algorithm(VpuStream*, const char* name) {
    stand_in()->show("algorithm", name, std::strlen(name));
    VpuAlgorithm* const found = std::ranges::find(algorithms, std::string_view(name), &VpuAlgorithm::name);
    return stand_in()->fails("algorithm") || found == std::end(algorithms) ? nullptr : found;
}

VpuRequest* acquire(VpuStream*, VpuAlgorithm* algorithm, uint32_t) {
    if (stand_in()->fails("acquire")) return nullptr;
    ++stand_in()->open;
    return new Request{{&request_slots}, algorithm};
}

void release(VpuStream*, VpuRequest* request) {
    --stand_in()->open;
    delete &own(request);
}

uint32_t queue(VpuStream*, VpuRequest* request, uint32_t) {
    Request& r = own(request);
    const Bytes record = r.ports[r.algorithm->run == tell ? vpu_port_info : vpu_port_forward];
    if (!record.empty()) stand_in()->show("record", record.data(), record.size());
    return r.queued = !stand_in()->fails("queue") && r.has_property && r.has_parameters;
}

uint32_t wait(VpuStream*, VpuRequest* request) {
    const Request& r = own(request);
    if (stand_in()->fails("wait") || !r.queued) return false;
    const bool completed = guarded([&] { return r.algorithm->run(r.ports) ? 0 : 1; }) == 0;
    const std::lock_guard lock(ion_driver()->mutex);
    for (auto& [handle, buffer] : ion_driver()->buffers)
        for (const auto& [port, bytes] : r.ports.all)
            if (bytes.data() == buffer.device.data()) buffer.evict();
    return completed;
}

void destroy(VpuStream* stream) {
    --stand_in()->open;
    delete stream;
}

constexpr VpuStream::Slots stream_slots = {algorithm, acquire, release, {}, queue, wait, {}, destroy};
}

VpuStream* VpuStream::createInstance() {
    if (stand_in()->fails("createInstance")) return nullptr;
    ++stand_in()->open;
    return new VpuStream{&stream_slots};
}

EXPORTED int getVPUVersion() { return 1; }
