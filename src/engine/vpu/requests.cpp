/*
 * Turns a record into a request on a VPU stream and brings the answer back. Each call lists its
 * ports; run flushes the buffers that the device reads, has submit queue the request and wait for
 * it, then invalidates those it may have written. Forward and info also send a copy of their
 * record in a pool block, which is copied back only if all of that succeeded. These two use the
 * library's shared stream, while a load creates its own and destroys it afterwards.
 */
#include "engine/vpu/requests.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "engine/vpu/library.h"
#include "engine/vpu/shared_memory.h"

namespace {
enum Flow { to_device = 1, from_device = 2, both_ways = 3 };

struct Port {
    uint32_t number;
    VpuBufferRecord buffer;
    Flow flow;
};

// A property repeats some of a record in the same places, and is 16 bytes longer.
template <class Record> struct Property {
    // The parts are byte ranges, end excluded, and must lie within the record; the rest stays
    // zero. For a load, {0, 72} and {76, 80} take everything but the status at 72, into a property
    // of 96 bytes.
    Property(const Record& record, std::initializer_list<std::pair<size_t, size_t>> parts) {
        for (const auto& [begin, end] : parts)
            std::memcpy(bytes + begin, reinterpret_cast<const std::byte*>(&record) + begin, end - begin);
    }
    std::byte bytes[sizeof(Record) + 16] = {};
};

// Once acquired, the request is released whatever happens next. The low bit of an answer means
// success, and the chain stops at the first failure, so a request that couldn't be queued is not
// waited for.
bool submit(VpuStream* stream, const char* name, std::span<const Port> ports, std::span<const std::byte> property) {
    VpuAlgorithm* const algorithm = stream ? stream->slots->algorithm(stream, name) : nullptr;
    VpuRequest* const request = algorithm ? stream->slots->acquire(stream, algorithm, 0) : nullptr;
    if (!request) return false;
    for (const Port& port : ports) {
        const uint32_t size = port.buffer.size;
        const VpuBuffer buffer = {.descriptor = tarn_shm_block_handle(port.buffer.address), .length = size,
                                  .plane_size = size, .size = size, .port = port.number};
        if (buffer.descriptor && size) request->slots->add_buffer(request, &buffer);
    }
    const VpuParameters parameters;
    const bool completed = request->slots->set_property(request, property.data(), uint32_t(property.size())) & 1 &&
                           request->slots->set_parameters(request, &parameters) & 1 &&
                           stream->slots->queue(stream, request, 1) & 1 && stream->slots->wait(stream, request) & 1;
    stream->slots->release(stream, request);
    return completed;
}

// After a failed flush nothing is invalidated either: that would drop what the host has written.
bool run(VpuStream* stream, const char* name, std::span<const Port> ports, std::span<const std::byte> property) {
    for (const Port& port : ports)
        if (port.flow & to_device && !tarn_shm_flush(port.buffer.address, port.buffer.size)) return false;
    bool completed = submit(stream, name, ports, property);
    // This runs after a failed submission too. These ports were flushed above, so the host's own
    // writes are in memory and invalidating loses none. One failure makes the answer false but
    // doesn't keep the other buffers from their turn.
    for (const Port& port : ports)
        if (port.flow & from_device) completed &= tarn_shm_invalidate(port.buffer.address, port.buffer.size);
    return completed;
}

// A copy of a record that the VPU can write to.
template <class Record> class SharedRecord {
public:
    explicit SharedRecord(const Record& record) : block(tarn_shm_alloc_request(sizeof record)) {
        if (block) std::memcpy(block, &record, sizeof record);
    }
    // A copy would free the same block twice.
    SharedRecord(const SharedRecord&) = delete;
    ~SharedRecord() { tarn_shm_free(block); }

    explicit operator bool() const { return block; }
    VpuBufferRecord buffer() const { return {0, block, sizeof(Record)}; }
    void copy_to(Record* record) const { std::memcpy(record, block, sizeof *record); }

private:
    void* block;
};
}

int tarn_vpu_request_load(VpuLoadRecord* record) {
    const Port ports[] = {{vpu_port_net, record->net, both_ways}, {vpu_port_weights, record->weights, both_ways},
                          {vpu_port_workspace, record->workspace, both_ways}};
    VpuStream* const own = vpu_library().createInstance ? vpu_library().createInstance() : nullptr;
    // The VPU gets no record to write into here, so completion alone sets the status.
    if (run(own, vpu_load_algorithm, ports, Property(*record, {{0, 72}, {76, 80}}).bytes)) record->status = 0;
    if (own) own->slots->destroy(own);
    return 0;
}

int tarn_vpu_request_forward(VpuForwardRecord* record) {
    // The record's arrays and the ports below have room for eight of each.
    if (record->input_count > vpu_most_edges || record->output_count > vpu_most_edges) return 0;
    const SharedRecord shared(*record);
    if (!shared) return 0;
    // Five fixed ports, then inputs numbered from 6 and outputs from 14. Two inputs and one output
    // use eight entries, the last three numbered 6, 7 and 14.
    Port ports[5 + 2 * vpu_most_edges] = {
        {vpu_port_net, record->net, both_ways},     {vpu_port_weights, record->weights, to_device},
        {vpu_port_workspace, record->workspace, to_device}, {vpu_port_extra, record->extra, to_device},
        {vpu_port_forward, shared.buffer(), both_ways}};
    Port* next = ports + 5;
    for (uint32_t i = 0; i < record->input_count; ++i) *next++ = {vpu_port_inputs + i, record->inputs[i], to_device};
    // Outputs are flushed too: what the cache still holds of the caller's would replace results when it makes room.
    for (uint32_t i = 0; i < record->output_count; ++i)
        *next++ = {vpu_port_outputs + i, record->outputs[i], both_ways};
    // Net, extra and the last reserved word. The counts reach the device through the shared record
    // alone.
    const Property property(*record, {{0, 24}, {456, 480}, {492, 496}});
    if (run(vpu_library().stream, vpu_forward_algorithm, {ports, next}, property.bytes)) shared.copy_to(record);
    return 0;
}

int tarn_vpu_request_getinfo(VpuInfoRecord* record) {
    const SharedRecord shared(*record);
    if (!shared) return 0;
    const Port ports[] = {{vpu_port_info_data, record->data, both_ways}, {vpu_port_info, shared.buffer(), both_ways}};
    if (run(vpu_library().stream, vpu_info_algorithm, ports, Property(*record, {{0, 24}, {60, 64}}).bytes))
        shared.copy_to(record);
    return 0;
}
