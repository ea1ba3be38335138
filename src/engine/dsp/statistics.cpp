#include "engine/dsp/statistics.h"

#include <algorithm>
#include <cstring>

#include "common/check.h"
#include "common/half.h"
#include "engine/dsp/protocol.h"
#include "engine/external.h"

namespace {
template <class T> T read(const std::byte* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// Its offsets come from elsewhere: each is held against its size.
struct Object {
    const std::byte* start;
    uint64_t size;

    const std::byte* at(uint64_t offset, uint64_t bytes) const {
        require(offset <= size && bytes <= size - offset, tarn_bad_argument);
        return start + offset;
    }
    template <class T> T record(uint64_t offset) const { return read<T>(at(offset, sizeof(T))); }
    TarnExternalEntry entry(uint32_t i) const {
        return record<TarnExternalEntry>(record<uint32_t>(record<TarnExternal>(0).entries + uint64_t{4} * i));
    }
};

struct Rows {
    Rows(const Object& object, const TarnTensor& tensor) : size(element_size(tensor.type)) {
        for (int axis = 0; axis < dimensions; ++axis) {
            require(tensor.dims[axis] >= 1 && count * uint64_t(tensor.dims[axis]) <= object.size, tarn_bad_argument);
            count *= uint64_t(tensor.dims[axis]);
        }
        width = uint64_t(tensor.dims[dim_w]);
        pitch = (width + dsp_row_alignment - 1) / dsp_row_alignment * dsp_row_alignment;
        require(tensor.data >= sizeof(TarnExternal), tarn_bad_argument);
        data = object.at(tensor.data, ((count / width - 1) * pitch + width) * size);
    }
    const std::byte* element(uint64_t i) const { return data + (i / width * pitch + i % width) * size; }

    const std::byte* data;
    uint64_t size, count = 1, width, pitch;
};

template <class Value> void carry(const Rows& from, const Rows& to, Value&& value) {
    require(from.count == to.count && from.width == to.width, tarn_bad_argument);
    for (uint64_t i = 0; i < to.count; ++i) {
        const float real = value(from.element(i));
        const uint16_t half = uint16_t(tarn_float_to_half(real));
        std::byte* const target = const_cast<std::byte*>(to.element(i));
        if (to.size == sizeof real) std::memcpy(target, &real, sizeof real);
        else std::memcpy(target, &half, sizeof half);
    }
}

// False: not one for this.
bool carry_entry(const Object& dsp, const Object& gpu, uint32_t i) {
    using enum TarnDataType;
    const TarnExternalEntry from = dsp.entry(i), to = gpu.entry(i);
    require(from.id == to.id, tarn_bad_argument);
    const TarnDataType whole = from.first.type, real = to.first.type;
    if ((whole != u8 && whole != i16) || (real != f16 && real != f32) || to.second.type != real) return false;
    require(from.second.type == f32, tarn_bad_argument);

    const Rows sources[] = {{dsp, from.first}, {dsp, from.second}}, targets[] = {{gpu, to.first}, {gpu, to.second}};
    carry(sources[0], targets[0], [&](const std::byte* q) {
        const float steps = whole == u8 ? float(read<uint8_t>(q)) : float(read<uint16_t>(q)) * 0x1p-8f;
        return (steps - float(from.first.zero_point)) * from.first.scale;
    });
    carry(sources[1], targets[1], [&](const std::byte* value) { return 1 / (from.factor * read<float>(value)); });
    return true;
}
}

int carry_statistics_over(std::span<const std::byte> from_dsp, void* for_opencl) {
    if (!for_opencl) return tarn_bad_argument;
    return guarded([&] {
        const std::byte* const start = static_cast<const std::byte*>(for_opencl);
        const Object dsp = {from_dsp.data(), from_dsp.size()}, gpu = {start, read<uint32_t>(start)};
        const uint32_t count = dsp.record<TarnExternal>(0).entry_count;
        const TarnExternal head = gpu.record<TarnExternal>(0);
        require(count && count == head.entry_count && TarnBackendId(head.backend) == TarnBackendId::opencl,
                tarn_unsupported);
        bool any = false;
        for (uint32_t i = 0; i < count; ++i) any |= carry_entry(dsp, gpu, i);
        return any ? tarn_ok : tarn_unsupported;
    });
}
