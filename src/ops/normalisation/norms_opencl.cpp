// The four norms on OpenCL: one kernel takes the statistics of each group of planes, or row; the next applies them.
//
// Statistics are floats in every net. Those of the two instance norms move into an external object once the net is
// attached to one; while its flag says so, they are then used as they stand, whichever net has taken them.
#include "engine/external.h"
#include "engine/opencl/device.h"
#include "engine/runner.h"
#include "ops/frame/opencl/own_tensor.h"
#include "ops/normalisation/norm_layers.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Each norm runs as two passes: the first fills two tensors owned by the layer's state, means and
// factors, and the second reads them together with the constants. Statistics carries the tensors
// from one to the other. Group and whole-item norms use the same first kernel as the instance norm
// and differ in how many planes make a group; rows have kernels of their own. describe stores the
// constants and works out the places in the external object, and move_into_external later swaps
// the tensors of the two instance norms for aliases at those places.
struct SharedPlaces {                         // bytes into the external object
    uint32_t means, factors;
};
struct TwoKernels {
    Word tag;
    TarnClKernelSlot take, apply;
};
struct InstanceState : TwoKernels {           // of the group norm too
    uint8_t reserved[144];
    ClOwnTensor means;
    uint8_t reserved2[224];
    ClOwnTensor factors;                      // 1 / √(variance + epsilon)
    uint8_t reserved3[8];
    ClActivation activation;
    SharedPlaces shared;
    uint8_t reserved4[112];

    void each_part(auto& visit) { visit(take), visit(apply), visit(means), visit(factors); }
};
// The functions below are templates that reach the state's members by name, so these names have to
// agree with those of InstanceState, though the layouts differ.
struct CloseState : TwoKernels {
    ClOwnTensor means, factors;

    void each_part(auto& visit) { visit(take), visit(apply), visit(means), visit(factors); }
};
struct MadState : CloseState {
    SharedPlaces shared;
    ClActivation activation;
    uint8_t reserved[128];
};
struct LayerState : CloseState {
    ClActivation activation;
    // One group per item: layer_passes hands this to take_of_groups, which then takes the
    // statistics over all c · d planes.
    int32_t groups = 1;
    uint8_t reserved[124];
};
#pragma pack(pop)
static_assert(sizeof(InstanceState) == 876 && sizeof(MadState) == 516 && sizeof(LayerState) == 508);

// What the first pass leaves for the second.
struct Statistics {
    ClTensor means, factors;
    int32_t planes = 0;                       // of a group
};

Int8 taking_sizes(const ClTensor& in, const Statistics& s) {
    return {in.w, in.h, in.pitch, in.plane, s.means.plane, s.factors.plane, s.planes};
}

Statistics statistics_of(const ClLayer& l, auto& state, const Shape& shape, int32_t planes) {
    return {own_tensor(l, state.means, shape, DataType::f32), own_tensor(l, state.factors, shape, DataType::f32),
            planes};
}

// Without a number of groups: each channel is one.
Statistics take_of_groups(ClLayer& l, auto& state, float epsilon, std::optional<int32_t> given_groups = {}) {
    const ClPass pass = l.pass(state.take, "instance_norm_step0");
    if (!pass) return {};
    const ClTensor in = l.in();
    const int32_t groups = given_groups.value_or(in.c);
    // The planes of an item must divide evenly among the groups: 32 channels of depth 1 in 4
    // groups make 8 planes each. Without a given number there are in.c groups, and each has in.d
    // planes.
    require(groups > 0 && in.c * in.d % groups == 0, tarn_bad_argument);
    // The groups of all items lie one after another as channels: 2 items of 4 groups give 8.
    const Statistics s = statistics_of(l, state, {.c = groups * in.n}, in.c * in.d / groups);
    // The width counts in whole fours, so 10 columns count as 12; with 20 rows and 8 planes that
    // makes 1920. The product is formed in 64 bits, since a large group could overflow 32. The
    // instance norm leaves its planes out of the count.
    const int32_t group = pass.group_for(int64_t{(in.w + 3) / 4 * 4} * in.h * (given_groups ? s.planes : 1));
    pass.bind({.h = groups * in.n, .w = group}, {in, s.means, s.factors, epsilon, taking_sizes(in, s)});
    return s;
}

Statistics take_of_rows(ClLayer& l, LayerState& state, float epsilon) {
    const ClPass pass = l.pass(state.take, "layer_norm_w_step0");
    if (!pass) return {};
    const ClTensor in = l.in();
    const int32_t planes = in.n * in.c * in.d;
    // One value for each row of each plane: 2 items of 3 channels, depth 1 and 20 rows give 6
    // channels of width 20. The last argument is here the number of planes in an item, not in a
    // group.
    const Statistics s = statistics_of(l, state, {.c = planes, .w = in.h}, in.c * in.d);
    pass.bind({.h = planes, .w = in.h}, {in, s.means, s.factors, epsilon, taking_sizes(in, s)});
    return s;
}

Statistics take_or_keep(ClLayer& l, auto& state, float epsilon) {
    const auto* const object = may_extend(l.net, 1) ? static_cast<const TarnExternal*>(l.net->external) : nullptr;
    // The first pass is left out only in the run step, with an object attached whose flag is
    // clear. In the other steps take_of_groups is called whatever the flag says.
    const bool keeps = l.step == ClLayer::Step::run && object && !(object->flags & TarnExternal::takes_statistics);
    return keeps ? Statistics{} : take_of_groups(l, state, epsilon);
}

struct Constants {
    // The indices 0, 1 and 2 are those under which describe stores the vectors.
    Constants(const ClLayer& l, int32_t channels, uint32_t activation)
        : scales(l.vector(0, channels)), shifts(l.vector(1, channels)), slopes(l.slopes(2, channels, activation)) {}
    ClTensor scales, shifts, slopes;
};

// Each norm ends with this, outside the blocks of its passes, so it runs even when no pass is
// given.
void prepare_the_rest(const ClLayer& l, auto& state) {
    make_memory(l, state.means);
    make_memory(l, state.factors);
    l.convert_constants();
}

void apply(ClLayer& l, auto& state, const Statistics& s, const char* name = "instance_norm_step1") {
    if (const ClPass pass = l.pass(state.apply, name)) {
        const ClTensor in = l.in(), out = l.out_like(in);
        const Constants c(l, in.c, state.activation.code);
        pass.bind(in, {in, out, s.means, s.factors, c.scales, c.shifts, c.slopes, +state.activation.bound,
                       Int16{in.pitch, in.plane, out.d, out.c, out.pitch, out.plane, s.means.plane, s.factors.plane,
                             c.scales.plane, c.shifts.plane, c.slopes.plane, s.planes,
                             int32_t(state.activation.code)}});
    }
    prepare_the_rest(l, state);
}

void instance_passes(ClLayer& l) {
    InstanceState& state = l.state<InstanceState>();
    apply(l, state, take_or_keep(l, state, l.parameters<InstanceNormLayer>().epsilon));
}

void group_passes(ClLayer& l) {
    const GroupNormLayer& p = l.parameters<GroupNormLayer>();
    InstanceState& state = l.state<InstanceState>();
    // The plus passes a copy; without it, std::optional's constructor would bind a reference to a
    // field of a packed struct.
    apply(l, state, take_of_groups(l, state, p.epsilon, +p.groups));
}

void layer_passes(ClLayer& l) {
    const LayerNormLayer& p = l.parameters<LayerNormLayer>();
    LayerState& state = l.state<LayerState>();
    if (p.whole_item) apply(l, state, take_of_groups(l, state, p.epsilon, +state.groups));
    else apply(l, state, take_of_rows(l, state, p.epsilon), "layer_norm_w_step1");
}

void mad_passes(ClLayer& l) {
    const InstanceNormMadLayer& p = l.parameters<InstanceNormMadLayer>();
    MadState& state = l.state<MadState>();
    require(p.variant == 0, tarn_bad_argument);
    const Statistics s = take_or_keep(l, state, p.epsilon);
    if (const ClPass pass = l.pass(state.apply, "mad_in")) {
        const ClTensor in = l.in(), times = l.in(1), plus = l.in(2), out = l.out_like(in);
        // Both extra inputs must match the first in full; nothing is broadcast.
        require(times.shape() == in.shape() && plus.shape() == in.shape(), tarn_bad_argument);
        const Constants c(l, in.c, state.activation.code);
        pass.bind(in, {in, times, plus, out, s.means, s.factors, c.scales, c.shifts, c.slopes,
                       int32_t(state.activation.code), +state.activation.bound,
                       Int16{in.pitch, in.plane, times.pitch, times.plane, plus.pitch, plus.plane,
                             out.d, out.c, out.pitch, out.plane, s.means.plane, s.factors.plane,
                             c.scales.plane, c.shifts.plane, c.slopes.plane, s.planes}});
    }
    prepare_the_rest(l, state);
}

template <class State> int move_into_external(TarnNet* net, uint32_t offset, uint32_t) {
    // A net that can't be extended keeps the statistics in the layer's own memory, and that counts
    // as success. This test also comes before the read of net->external, as it does in
    // take_or_keep.
    if (!may_extend(net, 1)) return tarn_ok;
    if (!net->external) return tarn_unsupported;
    GpuMemory* const object = tarn_cl_external_memory(net);
    if (!object) return tarn_bad_argument;
    const auto move = [&](ClOwnTensor& t, uint32_t place) {
        // The old memory is released first; the alias then takes over with the same layout, type
        // and sizes, and differs only in starting `place` bytes into the object.
        tarn_cl_mem_destroy(tarn_cl_tensor_memory(t));
        t.device = tarn_cl_mem_create_alias(object, int32_t(place), t.layout, t.type, uint32_t(t.dims[dim_w]),
                                            uint32_t(t.dims[dim_h]), uint32_t(t.dims[dim_c]), ClAccess::write);
        return t.device != nullptr;
    };
    State& state = *at<State>(net, offset);
    net->flags |= must_reshape;                // the kernels still name the old memory
    // If the alias for the means can't be made, the factors aren't touched. The tensor that failed
    // is left with a null device.
    return move(state.means, state.shared.means) && move(state.factors, state.shared.factors) ? tarn_ok : tarn_no_room;
}

template <class State> constexpr ClRecord sharing(ClRecord record) {
    record.finish = move_into_external<State>;
    return record;
}

// Behind the object's head, layer after layer.
SharedPlaces places_in_external(const Finishing& f) {
    // An input with n = 1 and c = 3 needs 64 · 3 = 192 bytes, rounded up to 256. If it comes
    // first, at byte 128, its means lie at 128, its factors at 384, and the next such layer starts
    // at 640.
    constexpr uint32_t alignment = 128, plane_bytes = 4 * 4 * sizeof(float);
    SharedPlaces places = {};
    uint32_t next = round_up(uint32_t{sizeof(TarnExternal)}, alignment);
    each_layer(f.net, [&](uint32_t layer) -> int {
        const TarnKernelRecord* const kernel = tarn_kernel_record(f.net, at<TarnLayer>(f.net, layer)->state);
        // Records are compared by address. Only the two kernels that move their statistics take up
        // room; group and layer norms are passed over.
        if (kernel != &cl_kernel_instancenorm && kernel != &cl_kernel_mad_in) return 0;
        const Shape in = shape_of(input(f.net, layer));
        const uint32_t bytes = round_up(plane_bytes * uint32_t(in.n) * uint32_t(in.c), alignment);
        places = {next, next + bytes};
        next += 2 * bytes;
        // The walk has to stop at the layer asked for, because `places` is overwritten by each
        // instance norm it meets.
        return layer == f.layer;
    });
    return places;
}

// Scales, shifts and slopes are always there.
template <class Layer, class State> void describe(Finishing& f) {
    const Layer& p = f.parameters<Layer>();
    State& state = f.state<State>();
    bool affine = true;
    // A layer without the field, as the layer norm is, counts as having both scales and shifts.
    if constexpr (requires { p.affine; }) affine = p.affine == scaled_and_shifted;
    // Scales of 1 leave the values as they are. They go in at the front because index 0 belongs to
    // the scales, and the list may already hold PReLU's slopes.
    if (!affine) {
        Constant ones = by_channel(Role::like_data, std::vector<float>(size_t(f.out().dims[dim_c]), 1));
        ones.store_as(f.out().type);
        f.constants.insert(f.constants.begin(), std::move(ones));
    }
    store_vector(f, 0, true);
    store_vector(f, 1, affine);
    store_vector(f, 2, Act(p.activation) == Act::prelu);
    state.activation = ClActivation::of(p.activation);
    // The group norm uses InstanceState too and so has the field, but its record lacks the
    // finishing move; only the layer type tells it apart.
    if constexpr (requires { state.shared; })
        if (!std::is_same_v<Layer, GroupNormLayer>) state.shared = places_in_external(f);
}
}

const ClRecord cl_kernel_instancenorm = sharing<InstanceState>(
    cl_record<InstanceState, 0x118>(instance_passes, describe<InstanceNormLayer, InstanceState>));
const ClRecord cl_kernel_mad_in =
    sharing<MadState>(cl_record<MadState, 0x348>(mad_passes, describe<InstanceNormMadLayer, MadState>));
const ClRecord cl_kernel_instancenorm_b =
    cl_record<InstanceState, 0x137>(group_passes, describe<GroupNormLayer, InstanceState>);
const ClRecord cl_kernel_layernorm = cl_record<LayerState, 0x38c>(layer_passes, describe<LayerNormLayer, LayerState>);
}
