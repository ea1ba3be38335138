// A net on an accelerator, or its twin on the CPU, as a caller of either sets it up.
//
//     Session dsp(byte_net(), Backend::hexagon), cpu(byte_net(), Backend::cpu);
//     EXPECT_EQ(dsp.run(), cpu.run());
#pragma once
#include <gtest/gtest.h>

#include <deque>

#include "engine/engine.h"
#include "far_side/stand_in.h"
#include "ops/net_builder.h"

using namespace ops;
using Bytes = std::vector<uint8_t>;

StandIn& stand_in_of(const char* library);

// A block of the shared pool where `shared`, filled with zeros.
class Memory {
public:
    Memory(size_t size, bool shared);
    Memory(const Memory&) = delete;
    ~Memory();
    std::span<uint8_t> bytes;                  // empty: there was none

private:
    Bytes own;
};

class Session {
public:
    Session(const NetBuilder& description, Backend backend) : Session(description.finish(backend), backend) {}
    Session(const Blobs& model, Backend backend);
    ~Session() { close(); }

    // Each input gets bytes, or floats, that depend on the seed. All outputs in one row; nothing after a failure.
    Bytes run(unsigned seed = 1);
    int close();

    TarnNet* net = nullptr;
    int status;
    std::deque<Memory> buffers;                // inputs first; each has room for any of the tests' layouts

private:
    bool shared, floats;
    uint32_t inputs;
    Memory block, weights, workspace;
};

constexpr uint32_t groups_scalar = 5;
// 2 x 4 x 7 x 9 through a scale and a shuffle, whose groups are a scalar.
NetBuilder small_net(DataType type);
// Each output has a range of its own, and the first sees all inputs.
NetBuilder wide_net(int inputs, int outputs);

// At the planned size, with alignments, after a smaller shape and a scalar, with new input in the same buffers.
void expect_like_the_cpu(Backend backend, DataType type);
void expect_like_the_cpu(Backend backend, const NetBuilder& description);

// What a stand-in has been sent, as "what: bytes in hexadecimal"; where a piece is long, its size.
class Recording {
public:
    explicit Recording(StandIn& stand_in);
    ~Recording() { watched.watch = nullptr; }
    std::vector<std::string> take() { return std::exchange(pieces, {}); }

private:
    StandIn& watched;
    std::vector<std::string> pieces;
};
// Spaces in a pattern don't count, and a full stop stands for any digit.
void expect_sent(const std::vector<std::string>& pieces, const std::vector<std::string>& patterns);

// Makes each call of a net's life fail in turn. `told` are the statuses that may come of it.
void sweep_failures(StandIn& stand_in, Backend backend, const std::vector<int>& told);
