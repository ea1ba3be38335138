// Eltwise on OpenCL: a chain of steps, each of which combines the result so far with the next input.
#include <algorithm>

#include "ops/elements/elements.h"
#include "ops/elements/eltwise_layer.h"
#include "ops/frame/opencl/record.h"

namespace ops {
namespace {
constexpr uint32_t most_steps = 7;

// What the smaller of a step's operands is.
enum class Broadcast : uint32_t { matrix, vector, scalar };

#pragma pack(push, 1)
// `describe` fills in the broadcasts and the activation when the model is built, and `passes`
// reads them back. There is one result fewer than steps, because the last step writes to the
// layer's output.
struct ClEltwiseState {
    Word tag;
    TarnClKernelSlot steps[most_steps];
    TarnTensor results[most_steps - 1];        // of all steps but the last
    ClBufferNumber buffers[most_steps - 1];
    Broadcast broadcasts[most_steps];
    ClActivation activation;
    uint8_t reserved[124];

    // Names the parts that hold kernels, temporary tensors and their buffers; the plain numbers
    // aren't visited.
    void each_part(auto& visit) { visit(steps), visit(results), visit(buffers); }
};
#pragma pack(pop)
static_assert(sizeof(ClEltwiseState) == 1364 && offsetof(ClEltwiseState, activation) == 1232);

// Eight inputs make seven steps. Both `describe` and `passes` rely on these limits to stay within
// the state's arrays. A single input with a constant isn't supported here.
uint32_t step_count(TarnNet* net, uint32_t layer) {
    require(input_count(net, layer) >= 2, tarn_unsupported);
    require(input_count(net, layer) <= most_steps + 1, tarn_bad_argument);
    return input_count(net, layer) - 1;
}

// The larger extent on each axis: 8×1×1 with 4×5×5 gives 8×5×5.
Shape covering(Shape a, const Shape& b) {
    for (int axis = 0; axis < dimensions; ++axis) a[axis] = std::max(a[axis], b[axis]);
    return a;
}

bool same_planes(const Shape& a, const Shape& b) { return a.h == b.h && a.w == b.w; }
// Channels and slices may be fewer if they divide the whole evenly, as 2 do 8. The batch must be
// equal.
bool repeats_into(const Shape& part, const Shape& whole) {
    return part.n == whole.n && whole.c % part.c == 0 && whole.d % part.d == 0;
}

// Whether `full` may be the kernel's first operand, and `small` its second.
bool fits(Broadcast broadcast, const Shape& full, const Shape& small, const Shape& out) {
    // The first operand must have the output's full plane. Only then does the broadcast decide
    // what the second may be: one element, one sample for each channel, or a full plane too.
    if (!same_planes(full, out) || !repeats_into(full, out)) return false;
    if (broadcast == Broadcast::scalar) return small == Shape{};
    return same_planes(small, broadcast == Broadcast::vector ? Shape{} : out) && repeats_into(small, out);
}

// The larger operand comes first.
bool must_swap(Broadcast broadcast, const Shape& first, const Shape& second, const Shape& out) {
    // For vectors and scalars the operands are exchanged whenever the given order doesn't fit. If
    // neither order does, the check in `bind_step` refuses the step.
    if (broadcast != Broadcast::matrix) return !fits(broadcast, first, second, out);
    // Of two full planes, the one with more channels goes first, or more slices if the channels
    // agree. If both counts differ, the order stays.
    return first.d == second.d ? second.c > first.c : first.c == second.c && second.d > first.d;
}

void bind_step(const ClLayer& l, const ClPass& pass, Broadcast broadcast, ClTensor first, ClTensor second, ClTensor out,
               const ClActivation& activation) {
    // Differences and quotients depend on the order, so the kernel is told about the exchange
    // along with the operation.
    const bool swapped = must_swap(broadcast, first, second, out);
    if (swapped) std::swap(first, second);
    require(fits(broadcast, first, second, out), tarn_bad_argument);
    // The slopes are fetched with the output's channels as they are, before slices may be folded
    // into them below.
    const ClTensor slopes = l.slopes(0, out.c, activation.code);
    // Slices count as channels where only they differ; but slopes belong to the channels as they are.
    if (broadcast == Broadcast::matrix && first.c == second.c && first.d != second.d &&
        Act(activation.code) != Act::prelu)
        for (ClTensor* each : {&first, &second, &out}) each->c *= each->d, each->d = 1;
    const int32_t operation = int32_t(l.parameters<EltwiseLayer>().operation);
    pass.bind(out,
              {first, second, out, slopes, +activation.bound,
               Int16{first.d, first.c, first.pitch, first.plane, second.d, second.c, second.pitch, second.plane, out.d,
                     out.c, out.pitch, out.plane, slopes.plane, int32_t(activation.code), swapped, operation}});
}

void passes(ClLayer& l) {
    // Indexed by `Broadcast`, so the names must keep that enumeration's order.
    constexpr const char* names[] = {"eltwise_matrix_matrix", "eltwise_matrix_vector", "eltwise_matrix_scalar"};
    ClEltwiseState& state = l.state<ClEltwiseState>();
    require(Combine(l.parameters<EltwiseLayer>().operation) <= Combine::quotient, tarn_unsupported);
    const uint32_t steps = step_count(l.net, l.offset);
    ClTensor so_far;
    for (uint32_t i = 0; i < steps; ++i) {
        const Broadcast broadcast = state.broadcasts[i];
        require(broadcast <= Broadcast::scalar, tarn_bad_argument);
        const ClPass pass = l.pass(state.steps[i], names[size_t(broadcast)]);
        if (!pass) continue;
        const ClTensor first = i ? so_far : l.in(0), second = l.in(i + 1);
        const bool is_last = i + 1 == steps;
        // Inner results go to temporaries as large as both operands together require. The last
        // step writes to the output directly.
        so_far = is_last ? l.out() : l.temporary(state.results[i], state.buffers[i], covering(first, second));
        // Only the last step activates. Doing so earlier would change the partial results that
        // later steps build on.
        bind_step(l, pass, broadcast, first, second, so_far, is_last ? state.activation : ClActivation{});
    }
    l.convert_constants();
}

void describe(Finishing& f) {
    ClEltwiseState& state = f.state<ClEltwiseState>();
    // Follows the same chain as `passes`, but with shapes alone, so each stored broadcast suits
    // the operands that its step will meet.
    Shape so_far = shape_of(f.in());
    for (uint32_t i = 0; i < step_count(f.net, f.layer); ++i) {
        const Shape next = shape_of(f.in(i + 1));
        // Equal planes are tested first, so two operands of one element count as matrices. Next to
        // 1×8×4×4, a single element is a scalar and 1×8×1×1 a vector.
        state.broadcasts[i] = same_planes(so_far, next) && so_far.n == next.n ? Broadcast::matrix
                              : so_far == Shape{} || next == Shape{}          ? Broadcast::scalar
                                                                              : Broadcast::vector;
        so_far = covering(so_far, next);
    }
    state.activation = ClActivation::of(f.parameters<EltwiseLayer>().activation);
    // With two or more inputs there is no constant operand, so constant 0 can only be the slopes.
    store_vector(f, 0, Act(state.activation.code) == Act::prelu);
}
}

const ClRecord cl_kernel_eltwise = cl_record<ClEltwiseState, 0x109>(passes, describe);
}
