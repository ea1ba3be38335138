/*
 * Packs a network as a fixed head, the graph and the weights, and takes it apart again. The head
 * tells the graph's length and the weights are the rest: of 116 bytes with a graph of 60, 16 are
 * the head and 40 the weights. The mark isn't judged in from_bytes, so a caller who cares must
 * compare it.
 */
#include "ai/runtime/network.h"

#include <algorithm>
#include <cstring>

namespace {
struct Head {
    uint32_t mark;
    int32_t rows, columns;
    uint32_t graph_bytes;   // the weights are all that follows the graph
};
}

std::vector<std::byte> to_bytes(const TileNetwork& network) {
    const Head head = {network.mark, network.rows, network.columns, uint32_t(network.graph.size())};
    std::vector<std::byte> bytes(sizeof head + network.graph.size() + network.weights.size());
    auto next = bytes.begin();
    for (const auto part : {std::as_bytes(std::span(&head, 1)).subspan(0), network.graph, network.weights})
        next = std::ranges::copy(part, next).out;
    return bytes;
}

std::optional<TileNetwork> from_bytes(std::span<const std::byte> bytes) {
    Head head;
    if (bytes.size() < sizeof head) return {};
    // Copied, since the bytes may start at an address that isn't aligned for a Head.
    std::memcpy(&head, bytes.data(), sizeof head);
    const auto model = bytes.subspan(sizeof head);
    if (head.graph_bytes > model.size()) return {};
    return {{head.mark, head.rows, head.columns, model.first(head.graph_bytes), model.subspan(head.graph_bytes)}};
}

bool begins_with_own_mark(std::span<const std::byte> bytes) {
    return bytes.size() >= sizeof own_mark && std::memcmp(bytes.data(), &own_mark, sizeof own_mark) == 0;
}
