/*
 * Checks the compiled graph in a layer's first constant and sets pointers into it. The constructor
 * gets the bytes, then tests the header before it uses a count or an offset from it, and sets the
 * spans last. A failed test throws a fault with tarn_bad_argument. The spans and the tails own
 * nothing, so they are good only as long as the constant's memory.
 */
#include "ops/edges/subnet_blob.h"

#include <cstring>

#include "common/check.h"

namespace ops {
namespace {
constexpr uint32_t oldest_version = 0x3010;

// The constant's first extent is its length in bytes, whatever type it names.
std::span<const std::byte> bytes_of(TarnNet* net, uint32_t layer) {
    require(constant(net, layer, 0), tarn_bad_argument);
    // A copy, so the type set below doesn't change the layer's constant.
    TarnTensor blob = *constant(net, layer, 0);
    blob.type = DataType::u8;
    const size_t length = size_t(std::max(int32_t{blob.dims[dim_n]}, 0));
    const void* const data = stored_data(net, blob, blob.type, length);
    require(data, tarn_bad_argument);
    return {static_cast<const std::byte*>(data), length};
}
}

SubnetBlob::SubnetBlob(TarnNet* net, uint32_t layer) {
    const std::span<const std::byte> bytes = bytes_of(net, layer);
    require(bytes.size() >= sizeof(SubnetHeader), tarn_bad_argument);
    header = reinterpret_cast<const SubnetHeader*>(bytes.data());
    require(header->version >= oldest_version && !std::memcmp(header->magic, "SCQA", sizeof header->magic),
            tarn_bad_argument);
    require(header->inputs == input_count(net, layer) && header->outputs == output_count(net, layer),
            tarn_bad_argument);
    // Added as size_t, so that two large 32-bit counts don't wrap. 2 inputs and 1 output need 124
    // + 3 * 128 = 508 bytes.
    const size_t count = size_t{header->inputs} + header->outputs;
    require(sizeof(SubnetHeader) + count * sizeof(SubnetDescriptor) <= bytes.size() && header->payload <= bytes.size(),
            tarn_bad_argument);
    descriptors = {reinterpret_cast<const SubnetDescriptor*>(header + 1), count};
    payload = bytes.subspan(header->payload);
}

std::vector<const std::byte*> SubnetBlob::tails() const {
    std::vector<const std::byte*> all;
    for (const SubnetDescriptor& descriptor : descriptors) all.push_back(descriptor.tail);
    return all;
}
}
