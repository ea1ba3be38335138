// LSTM: a recurrent layer. Each row of the input is one step in time, and gives one row of the output.
//
// The constants are the weights of the input, those of the last output, and the biases: a row for each unit of the
// input, forget, cell and output gate, in this order. Output and cell start at 0 in every forward.
#include "ops/frame/opencl/own_tensor.h"
#include "ops/frame/opencl/turns.h"
#include "ops/frame/shape_rules.h"
#include "ops/matrix/matrix.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// `units` is the width of an output row. Everything else about the sizes comes from the input.
struct LstmLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    int32_t units = 0;
    uint32_t reserved2[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(LstmLayer) == 76);

// The height is the number of steps, so the output has as many rows as the input.
int shape(LstmLayer& l, const Dims& in, TarnTensor& out) { return set_shape(out, in.n, in.c, in.h, l.units); }

constexpr int32_t gate_count = 4;

#pragma pack(push, 1)
struct ClLstmState {                          // all three tensors hold floats
    Word tag;
    TarnClKernelSlot weigh_input, weigh_output, advance;
    TarnTensor given;                         // what input and bias give the gates, at all times
    ClOwnTensor gates, cells;                 // at one time
    ClBufferNumber buffer;
    uint8_t reserved[124];

    void each_part(auto& visit) {
        visit(weigh_input), visit(weigh_output), visit(advance);
        visit(given), visit(gates), visit(cells), visit(buffer);
    }
};
#pragma pack(pop)
static_assert(sizeof(ClLstmState) == 684);

// Preparation binds three kernels; a run then goes through time. What the input gives the gates
// doesn't depend on earlier steps, so it is worked out for all times in one pass. The rest has to
// go step by step.
void on_opencl(ClLayer& l) {
    ClLstmState& state = l.state<ClLstmState>();
    const ClPass weigh_input = l.pass(state.weigh_input, "lstm_step0");
    if (l.step == ClLayer::Step::run) {
        // The two turns alternate: weigh_output needs the row that advance wrote for the step
        // before, and advance needs the gates that weigh_output has just filled. Two separate
        // loops would read rows that aren't there yet.
        for (int32_t time = 0; time < l.record_in().dims[dim_h]; ++time) {
            run_turn(l, state.weigh_output, 0, time);
            run_turn(l, state.advance, 0, time);
        }
        return;
    }
    const ClPass weigh_output = l.pass(state.weigh_output, "lstm_step1"), advance = l.pass(state.advance, "lstm_step2");
    make_memory(l, state.gates);
    make_memory(l, state.cells);
    l.convert_constants();
    // Kernels, memory and constants are seen to before this point; what follows needs the extents.
    if (!l.has_shapes()) return;

    const int32_t units = l.parameters<LstmLayer>().units;
    const ClTensor in = l.in(), out = l.out_like({in.n, 1, in.h, units});
    require(in.c == 1 && in.d == 1, tarn_bad_argument);
    // Time lies along the channels: 20 steps of 64 units make {n, 20, 4, 64}. The gates and cells
    // below have no extent for time, because each step overwrites them.
    const ClTensor given = l.temporary(state.given, state.buffer, {in.n, in.h, gate_count, units}, DataType::f32);
    const ClTensor gates = own_tensor(l, state.gates, {in.n, 1, gate_count, units}, DataType::f32);
    const ClTensor cells = own_tensor(l, state.cells, {in.n, 1, 1, units}, DataType::f32);
    // With 64 units, weights and bias have 256 rows, 64 for each gate in turn.
    const int32_t rows = gate_count * units;
    const ClTensor of_input = l.weights(0, rows, in.w, 1), of_output = l.weights(1, rows, units, 1);
    const ClTensor bias = l.vector(2, rows);
    weigh_input.bind({.c = in.n, .h = gate_count, .w = units, .d = in.h},
                     {in, given, of_input, bias,
                      Int16{in.w, in.pitch, in.plane, out.w, out.h, given.pitch, given.plane, of_input.pitch,
                            of_input.plane, bias.pitch, bias.plane}});
    // The leading 0 keeps the place of the time, which run_turn sets as argument 0 at every step.
    // The items of a batch are independent, so they lie along d.
    weigh_output.bind({.h = gate_count, .w = units, .d = in.n},
                      {0, out, gates, of_output, given,
                       Int16{out.w, out.h, out.pitch, out.plane, out.w, gates.pitch, gates.plane, of_output.pitch,
                             of_output.plane, given.pitch, given.plane}});
    advance.bind({.h = in.n, .w = units},
                 {0, gates, out, cells,
                  Int8{out.w, gates.pitch, gates.plane, out.h, out.pitch, out.plane, cells.pitch, cells.plane}});
}
}

const TarnOpTypeDescriptor op_desc_type82 = op_type<LstmLayer, 0x29f>(82, one_to_one<shape>);
const ClRecord cl_kernel_lstm = cl_record<ClLstmState, 0x2a6>(on_opencl);
const Operator op_lstm = {"LSTM", &op_desc_type82, {}, {&cl_kernel_lstm}};

// The number of units comes from the bias: 256 values are 64 units. The weights then have to be
// 256 rows, as wide as the input for the first and 64 wide for the second.
Tensor lstm(NetBuilder& b, Tensor x, Floats input_weights, Floats output_weights, Floats bias) {
    const int32_t rows = int32_t(bias.size()), units = rows / gate_count;
    const Shape of_input = {rows, b.shape(x).w}, of_output = {rows, units};
    require(rows % gate_count == 0, tarn_bad_argument);
    require(input_weights.size() == of_input.elements() && output_weights.size() == of_output.elements(),
            tarn_bad_argument);
    // on_opencl reads the constants by place, so this order is fixed.
    const std::vector<Constant> constants = {
        {Role::weights, input_weights, of_input}, {Role::weights, output_weights, of_output},
        {Role::bias, bias, {rows}}};
    return b.add<LstmLayer>(op_lstm, {{x}, constants}, [&](LstmLayer& l) { l.units = units; });
}
}
