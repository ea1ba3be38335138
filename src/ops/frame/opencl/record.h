// An operator's record for OpenCL: one function that lists its passes.
//
// The frame calls it to plan the pool, to prepare, to bind and to run. A pass is true when its arguments are wanted:
// only then may shapes be looked at, and what they are used for be checked with require().
//
//     void passes(ClLayer& l) {
//         if (ClPass pass = l.pass(l.state<ClState<204>>().kernel, "tanh")) {
//             const ClTensor in = l.in(), out = l.out_like(in);
//             pass.bind(out, {in, out, Int4{in.pitch, in.plane, out.pitch, out.plane}});
//         }
//     }
//     const ClRecord cl_kernel_tanh = cl_record<ClState<204>, 0x128>(passes);
//
// The kernel's name is a row in ops/opencl_kernels.cpp. Tensors lie as N, C, D, H, W; pitch and plane belong to the
// planned shape, and what lies beyond W and H may hold anything, NaN too. A kernel may write up to W and H rounded up
// to 4.
#pragma once
#include <cfloat>
#include <string>

#include "common/check.h"
#include "engine/opencl/net_state.h"
#include "engine/opencl/opencl.h"
#include "ops/frame/act.h"
#include "ops/frame/kernel_record.h"
#include "ops/frame/target.h"

namespace ops {
// A tensor that has been held against its memory. Pitches count elements.
struct ClTensor : Shape {
    GpuMemory* memory = nullptr;
    int32_t pitch = 0, plane = 0;

    const Shape& shape() const { return *this; }
};

using Int2 = std::array<int32_t, 2>;
using Int4 = std::array<int32_t, 4>;
using Int8 = std::array<int32_t, 8>;
using Int16 = std::array<int32_t, 16>;
struct LocalMemory {
    size_t bytes;
};

class ClArgument {
public:
    ClArgument(const ClTensor& tensor) { keep(tarn_cl_mem_handle(tensor.memory)); }
    ClArgument(float value) { keep(value); }
    ClArgument(int32_t value) { keep(value); }
    template <class T, size_t count> ClArgument(const std::array<T, count>& block) { keep(block); }
    ClArgument(LocalMemory memory) : size(memory.bytes), is_local(true) {}

    int set(TarnClKernelHandle* kernel) const {
        return tarn_cl_kernel_set_arg(kernel, size, is_local ? nullptr : bytes);
    }

private:
    template <class T> void keep(const T& value) {
        static_assert(sizeof value <= sizeof bytes);
        std::memcpy(bytes, &value, size = sizeof value);
    }

    alignas(64) std::byte bytes[64];
    size_t size = 0;
    bool is_local = false;
};

class ClPass {
public:
    explicit operator bool() const { return wanted; }
    void bind(const Shape& work, std::initializer_list<ClArgument> arguments) const;

    // For a kernel that reduces so many elements within a work group: sets the local size, which is the work's W too.
    int32_t group_for(int64_t elements, int32_t least = 1, int32_t most = 256) const;
    int32_t group_for_row(int32_t elements) const;     // by tarn_cl_set_local_size_1d

    bool wanted = false;
    TarnClKernelHandle* kernel = nullptr;              // null while the pool is planned
};

struct ClBufferNumber;

// A layer while its passes are listed. All that doesn't fit throws its Fault.
class ClLayer {
public:
    enum class Step { plan, prepare, bind, run };
    ClLayer(Step step, TarnNet* net, uint32_t offset, ClPoolPlan* pool = nullptr);
    ~ClLayer();
    ClLayer(const ClLayer&) = delete;

    template <class Parameters> Parameters& parameters() const { return *at<Parameters>(net, offset); }
    template <class State> State& state() const { return *at<State>(net, head.state); }
    bool has_shapes() const { return step == Step::plan || step == Step::bind; }

    // The kernel's precision is that of `type`, unless another is named. Binding refuses a kernel of another name.
    ClPass pass(TarnClKernelHandle& kernel, const std::string& name, DataType precision = DataType::none);
    // For a choice that stays when shapes change: `fits` until the kernel exists, then whether it has this name.
    bool chose(const TarnClKernelHandle& kernel, const std::string& name, bool fits) const;
    void convert_constants() const;            // in a net of halves: those of bytes or int32, once

    // As they are stored, for a choice of kernels: their shapes haven't been checked.
    const TarnTensor& record_in(size_t i = 0) const;
    const TarnTensor& record_out(size_t i = 0) const;

    // All of `type`, unless another is named.
    ClTensor in(size_t i = 0, DataType of = DataType::none) const;
    ClTensor out(size_t i = 0, DataType of = DataType::none) const;
    ClTensor out_like(const Shape& shape) const;       // the first, which has to have that shape
    // Lives in a buffer of the pool while the layer runs. Its record and the buffer's number lie in the state.
    ClTensor temporary(TarnTensor& record, ClBufferNumber& buffer, const Shape& shape, DataType of = DataType::none);
    // Any other that has its memory.
    ClTensor own(const TarnTensor& record) const { return placed(record, record.type, tarn_no_room); }

    // Constants. Element c of a vector lies at c · plane; row i of output o of weights at o · plane + i · pitch.
    ClTensor vector(size_t i, int32_t count) const;
    ClTensor slopes(size_t i, int32_t count, uint32_t activation) const;       // may be missing where they aren't read
    ClTensor weights(size_t i, int32_t outputs, int32_t inputs, int64_t taps) const;
    ClTensor stored_tensor(size_t i) const;            // one that lies like the net's own

    const Step step;
    TarnNet* const net;
    const uint32_t offset;
    TarnLayer& head;
    const DataType type;                       // of the first output; for an output layer, of its input
    bool run_failed = false;

private:
    const TarnTensor& constant_at(size_t i) const;
    ClTensor placed(const TarnTensor& tensor, DataType stored, int misfit) const;
    ClTensor reaching(const TarnTensor& constant, int32_t blocks) const;

    ClPoolPlan* const pool;
    std::vector<uint32_t> temporaries;
};

std::string kernel_name(const char* format, ...) __attribute__((format(printf, 1, 2)));

// A tensor's record with the extents that the shape needs.
void set_extents(TarnTensor& tensor, const Shape& shape);

// What states are made of. Each state lists the kernels, tensors and buffer numbers that it holds in each_part().
#pragma pack(push, 1)
struct ClOneKernel {
    Word tag;
    TarnClKernelSlot kernel;

    void each_part(auto& visit) { visit(kernel); }
};
template <size_t bytes> struct ClState : ClOneKernel {         // and nothing else
    uint8_t reserved[bytes - sizeof(ClOneKernel)];
};
struct ClOwnTensor : TarnTensor {};            // its memory is made by the record, and destroyed by the frame
struct ClBufferNumber {                        // in the pool
    static constexpr int32_t none = -1;
    int32_t value = none;
};
struct ClActivation {
    uint32_t code = 0;                         // Act; 1 and 2 keep values within 0 … bound
    float bound = FLT_MAX;

    static ClActivation of(uint32_t code) { return {code, Act(code) == Act::relu6 ? 6 : FLT_MAX}; }
};
#pragma pack(pop)

// Empties the parts of a state. What a stored state points to is forgotten; what a prepared one holds, released.
struct ClEmptying {
    void operator()(TarnClKernelHandle& kernel) const;
    void operator()(TarnTensor& temporary) const { temporary.device = nullptr; }
    void operator()(ClOwnTensor& tensor) const;
    void operator()(const ClBufferNumber& buffer) const;       // a stored one has to be in the pool
    template <class Part, size_t count> void operator()(Part (&parts)[count]) const {
        for (Part& part : parts) (*this)(part);
    }
    bool releases;
    TarnNet* net = nullptr;
};

struct ClRecord : TarnKernelRecord {
    void (*passes)(ClLayer&);
    // When a model is written: fills in the state, and gives the layer the constants that the passes bind. May be null.
    void (*describe)(Finishing&);
};

// For `describe`: constant i becomes a vector of the output's channels; zeros are put in where the layer has none.
void store_vector(Finishing& f, size_t i, bool present);

int list_passes(ClLayer::Step step, TarnNet* net, uint32_t layer, ClPoolPlan* pool = nullptr);

template <class State, bool releases> void empty_state(TarnNet* net, uint32_t state) {
    const ClEmptying emptying = {releases, net};
    at<State>(net, state)->each_part(emptying);
}

template <class State, uint32_t id>
constexpr ClRecord cl_record(void (*passes)(ClLayer&), void (*describe)(Finishing&) = nullptr) {
    using enum ClLayer::Step;
    ClRecord made = {{}, passes, describe};
    made.record = {RecordKind::kernel, id, sizeof(State), init_state<State, id>, tarn_kernel_noop, Backend::opencl};
    made.record.survey = [](TarnNet* net, uint32_t state, ModelPieces&) { empty_state<State, false>(net, state); };
    made.prepare = [](TarnNet* net, uint32_t, uint32_t layer, uint32_t) { return list_passes(prepare, net, layer); };
    made.reshape = [](TarnNet* net, uint32_t, uint32_t layer) { return list_passes(bind, net, layer); };
    made.run = [](TarnNet* net, uint32_t, uint32_t layer) { return list_passes(run, net, layer); };
    made.unprepare = [](TarnNet* net, uint32_t state, uint32_t, uint32_t) {
        return empty_state<State, true>(net, state), 0;
    };
    return made;
}

// They do nothing, for any inner layer: its output stays as it is.
extern const ClRecord cl_no_op_records[3];
}
