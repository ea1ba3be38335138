// The networks that our own neural runtime runs, as they travel in bytes: a mark, the size of a tile, and a model of
// the engine for the processor that is planned for one strip of that tile.
//
// The model has one input and one output, both of floats: 1 x 4 x the strip's rows x the tile's columns.
//
//     std::vector<std::byte> bytes = to_bytes({own_mark, 544, 544, model.graph, model.weights});
//     std::optional<TileNetwork> again = from_bytes(bytes);      // none: too short; else it points into the bytes
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

constexpr uint32_t own_mark = 0x55504356;        // "VCPU": for the runtime that is linked in
constexpr uint32_t stand_in_mark = 0x54534856;   // "VHST": for the one that a host loads in place of a phone's

// A tile comes and goes as signed 16-bit words, the channels of a cell side by side.
constexpr int tile_channels = 4;
constexpr float word_of_one = 32767;

struct TileNetwork {
    uint32_t mark;
    int32_t rows, columns;
    std::span<const std::byte> graph, weights;
};

std::vector<std::byte> to_bytes(const TileNetwork& network);
std::optional<TileNetwork> from_bytes(std::span<const std::byte> bytes);
bool begins_with_own_mark(std::span<const std::byte> bytes);
