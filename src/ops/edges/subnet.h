// How a sub-network reaches a runtime outside the engine: the operations of each subtype, and what they are handed.
//
//     cpu_subnet_create_s9(net, state, layer, config, {open, prepare, run, close});
//
// The library knows no such runtime: it sets layers up without operations, and their runs answer tarn_no_bridge.
// Operations return 0 for success. The layouts are those that the runtimes expect.
#pragma once
#include <vector>

#include "engine/engine.h"

namespace ops {
constexpr int tarn_no_bridge = 11;            // a status

// What only the runtime understands of the descriptors of the inputs, or of the outputs.
struct SubnetTails {
    const std::byte* const* tails;
    uint32_t count;
};

// Subtype 8: an object of the runtime executes the graph, and keeps the results.
struct Subnet8Entry {
    void* data;
    std::vector<uint32_t> dims;
    uint32_t reserved[2] = {0, 1};
};
class Subnet8Executor {
public:
    virtual void reserved0() {}
    virtual void reserved1() {}
    virtual void reserved2() {}
    virtual int execute(const std::vector<Subnet8Entry>& inputs, std::vector<Subnet8Entry>& outputs) = 0;
    virtual void destroy() = 0;

protected:
    ~Subnet8Executor() = default;
};
struct Subnet8Model {
    virtual ~Subnet8Model() = default;
};
struct Subnet8Handle {                        // from new, like its model; the layer's release deletes both
    void* reserved = nullptr;
    Subnet8Executor* executor = nullptr;
    Subnet8Model* model = nullptr;
};
struct Subnet8Operations {
    Subnet8Handle* (*open)(SubnetTails inputs, SubnetTails outputs) = nullptr;
};

// Subtypes 9 and 10: the runtime reads and writes the layer's tensors, of which it gets a record each.
struct Subnet9Record {
    uint32_t dims[3], bytes;
    void* data;
    uint32_t element_size;
};
struct Subnet9Graph {
    const std::byte* payload;
    uint32_t size;
    const std::byte* region;                  // of the blob's header
};
struct Subnet9Settings {
    uint32_t mode, performance, element_word; // the last is the first input's
};
struct Subnet9Operations {
    int (*open)(void** context, SubnetTails inputs, SubnetTails outputs, Subnet9Graph, Subnet9Settings, int) = nullptr;
    int (*prepare)(void** context, int, int, uint32_t inputs, int, uint32_t outputs) = nullptr;
    int (*run)(void** context, Subnet9Record* inputs, uint32_t, Subnet9Record* outputs, uint32_t, int) = nullptr;
    int (*close)(void** context) = nullptr;
};

struct Subnet10Record {
    uint32_t dims[3], element_size, bytes;
    void* data;
    uint64_t reserved;
};
// Two sets, of which the configuration's mode chooses one. An operation counts only where both have it.
struct Subnet10Operations {
    struct Set {
        int (*open)(void** context, int, const std::byte* payload, uint32_t size, int) = nullptr;
        int (*run)(void* context, Subnet10Record* inputs, uint32_t, Subnet10Record* outputs, uint32_t,
                   int, int) = nullptr;
        int (*close)(void** context, int) = nullptr;
    } first, second;
};
static_assert(sizeof(Subnet8Entry) == 40 && sizeof(Subnet9Record) == 32 && sizeof(Subnet10Record) == 40);

// For a prepared layer of their subtype; a bridge that it has already is released. 2: the blob is damaged, or doesn't
// fit the layer.
int cpu_subnet_create_s8(TarnNet* net, uint32_t state, uint32_t layer, const Subnet8Operations& operations);
int cpu_subnet_create_s9(TarnNet* net, uint32_t state, uint32_t layer, const TarnNetConfig* config,
                         const Subnet9Operations& operations);
int cpu_subnet_create_s10(TarnNet* net, uint32_t state, uint32_t layer, const TarnNetConfig* config,
                          const Subnet10Operations& operations);
}
