// What the engine knows of operators: a registry of records, each a few sizes and functions.
//
// An operator has an operator type, which knows its layer (parameters, output shapes), and for each back end a kernel,
// which knows how to run it. Models name both by an ID that never changes. The engine only declares the registry; the
// operators fill it.
//
//     const TarnKernelRecord* kernel = tarn_kernel_record(net, layer.state);     // null: not built here
#pragma once
#include <array>
#include <span>

#include "engine/net_block.h"

class ModelPieces;

enum class RecordKind : uint8_t { op_type, kernel, net_state };

// What all records begin with. `size` is that of what init fills in: a layer, or a state.
struct TarnRecord {
    RecordKind kind;
    uint32_t id;
    uint32_t size;
    void (*init)(TarnNet*, void*);
    void (*release)(TarnNet*, void*);

    // Of kernels and net states, for check_model.h: whose they are, and what else there is to a stored state.
    TarnBackendId backend = TarnBackendId::cpu;
    void (*survey)(TarnNet*, uint32_t state, ModelPieces&) = nullptr;
};

struct TarnOpTypeDescriptor {
    TarnRecord record;
    uint32_t op_type;
    int (*check)(TarnNet*, uint32_t layer);
    int (*shape)(TarnNet*, uint32_t layer);            // output dimensions from those of the inputs
};

struct TarnKernelRecord {
    TarnRecord record;
    int (*prepare)(TarnNet*, uint32_t state, uint32_t layer, uint32_t net_state);     // once for each net
    int (*unprepare)(TarnNet*, uint32_t state, uint32_t layer, uint32_t net_state);
    int (*reshape)(TarnNet*, uint32_t state, uint32_t layer);                         // after shapes have changed
    int (*run)(TarnNet*, uint32_t state, uint32_t layer);
    int (*finish)(TarnNet*, uint32_t state, uint32_t layer);
    int (*host_reshape)(TarnNet*, uint32_t state, uint32_t layer);                    // inputs and outputs: new settings

    // For whoever plans a net's memory: the bytes that a run wants beside its tensors, and where they were put.
    uint64_t (*scratch)(TarnNet*, uint32_t layer);
    void (*place_scratch)(void* state, uint32_t offset, uint32_t size);

    bool serves_any_layer = false;                     // any inner one: it reads no parameters
    bool finds_buffer = false;                         // an edge's: in each run, wherever the caller has put it by then
};

// A back end's own record of a net: it places the tensors.
struct TarnNetStateRecord {
    TarnRecord record;
    void (*finish_planning)(TarnNet*, uint32_t net_state);
    int (*prepare)(TarnNet*, uint32_t net_state);
    int (*bind)(TarnNet*, uint32_t net_state, uint32_t tensor);
    int (*unbind)(TarnNet*, uint32_t net_state, uint32_t tensor);
    int (*finish)(TarnNet*, uint32_t net_state);
};

// One operator with the kernels that run it: on each back end, a column for each kind of data. Null: none.
//
//     const Operator op_relu = {"ReLU", &op_desc_relu, {&cpu_kernel_relu, &cpu_kernel_relu}, {&cl_kernel_relu}};
struct Operator {
    using Kernel = const TarnKernelRecord*;

    const char* name;
    const TarnOpTypeDescriptor* type;
    struct Cpu {
        Kernel real = nullptr;                // floats and integers
        Kernel quantised = nullptr;           // 8 and 16 bits
        Kernel volume = nullptr;              // five dimensions
        Kernel packed = nullptr;              // in place of the first two, for the layers that
        bool (*takes_packed)(TarnNet*, uint32_t layer) = nullptr;
    } cpu = {};
    std::array<Kernel, 4> opencl = {};        // the first, unless a layer's description names another
    struct Vulkan {
        Kernel real = nullptr, quantised = nullptr;
    } vulkan = {};

    // Calls visit(back end, kernel) for each column that is filled: the one list of them.
    template <class Visit> void each_kernel(Visit&& visit) const {
        const auto each = [&](TarnBackendId backend, const auto& columns) {
            for (const Kernel kernel : columns)
                if (kernel) visit(backend, *kernel);
        };
        each(TarnBackendId::cpu, std::array{cpu.real, cpu.quantised, cpu.volume, cpu.packed});
        each(TarnBackendId::opencl, opencl);
        each(TarnBackendId::vulkan, std::array{vulkan.real, vulkan.quantised});
    }

    // Whether the kernel reads this operator's parameters, and runs on that back end.
    bool has(Kernel kernel, TarnBackendId backend) const {
        bool found = false;
        each_kernel([&](TarnBackendId own, const TarnKernelRecord& each) { found |= own == backend && &each == kernel; });
        return found;
    }
};

constexpr uint32_t named_by_id = 0x80000000;

struct TarnOpRegistry {
    uint32_t version[4];                      // major, minor, patch, build; the first two are the format of models
    char identifier[33];
    char build_date[11];
    char banner[40];
    char notice[64];
    uint32_t reserved[2];
    std::span<const uint32_t> ids;            // ascending; the first, 0, is nobody's
    std::span<const TarnRecord* const> records;       // of these IDs
    std::span<const Operator* const> operators;       // by op type; null: none
};

extern "C" const TarnOpRegistry* tarn_op_registry();   // never null

int32_t tarn_find_u32(const uint32_t* sorted, int32_t count, uint32_t key);   // −1: isn't there

// A reference is a place in the registry, or a record's ID with the top bit set; a hit turns the ID into the place.
const TarnRecord* tarn_registry_lookup(TarnNet* net, Word* reference);
const TarnOpTypeDescriptor* tarn_op_type(TarnNet* net, uint32_t layer);       // null for none, as with the next two
const TarnKernelRecord* tarn_kernel_record(TarnNet* net, uint32_t state);
const TarnNetStateRecord* tarn_net_state_record(TarnNet* net);
bool is_op_type(TarnNet* net, uint32_t layer, uint32_t op_type);

// 0: no such record, or the block is full.
uint32_t tarn_kernel_state_create(TarnNet* net, uint32_t reference);
void tarn_kernel_state_release(TarnNet* net, uint32_t offset);                // of a state or a layer

// Slots of records that have nothing to do.
void tarn_kernel_noop(TarnNet*, void*);
int tarn_op_return_zero(TarnNet*, uint32_t);
