// The three steps of an LSTM. A plane of gates has a row for each of the four, and a column for each unit.
enum { input_gate, forget_gate, cell_gate, output_gate };

#if STEP == 0
// A work item computes what the input and the bias give a gate; the third work index runs through times and items.
typedef struct {
    int inputs, in_pitch, in_plane, units, times, gates_pitch, gates_plane;
    int weights_pitch, weights_plane, bias_pitch, bias_plane, spare[5];
} Sizes;

kernel void ENTRY(global const Stored* in, global float* gates, global const Stored* weights,
                  global const Stored* bias, Sizes s) {
    const int row = ITEM_Y * s.units + ITEM_X;
    in += ITEM_PLANE / s.times * s.in_plane + ITEM_PLANE % s.times * s.in_pitch;
    gates[ITEM_PLANE * s.gates_plane + ITEM_Y * s.gates_pitch + ITEM_X] =
        dot_of_rows(in, weights + row * s.weights_plane, s.inputs) + load1(bias + row * s.bias_plane);
}

#elif STEP == 1
// A work item adds what the last output gives a gate; the third work index is the item.
typedef struct {
    int units, times, out_pitch, out_plane, gates_w, gates_pitch, gates_plane;
    int weights_pitch, weights_plane, given_pitch, given_plane, spare[5];
} Sizes;

kernel void ENTRY(int time, global const Stored* out, global float* gates, global const Stored* weights,
                  global const float* given, Sizes s) {
    float sum = given[(ITEM_PLANE * s.times + time) * s.given_plane + ITEM_Y * s.given_pitch + ITEM_X];
    if (time > 0)
        sum += dot_of_rows(out + ITEM_PLANE * s.out_plane + (time - 1) * s.out_pitch,
                           weights + (ITEM_Y * s.units + ITEM_X) * s.weights_plane, s.units);
    gates[ITEM_PLANE * s.gates_plane + ITEM_Y * s.gates_pitch + ITEM_X] = sum;
}

#else
// A work item computes a unit's cell and output; the second work index is the item.
typedef struct {
    int units, gates_pitch, gates_plane, times, out_pitch, out_plane, cells_pitch, cells_plane;
} Sizes;

#define SATURATED 30.0f                        // beyond it neither curve changes, but exponentials may overflow

INLINE float logistic(float x) { return 1 / (1 + exp(-clamp(x, -SATURATED, SATURATED))); }
INLINE float squashed(float x) { return tanh(clamp(x, -SATURATED, SATURATED)); }

kernel void ENTRY(int time, global const float* gates, global Stored* out, global float* cells, Sizes s) {
    gates += ITEM_Y * s.gates_plane + ITEM_X;
    cells += ITEM_Y * s.cells_plane + ITEM_X;
    float cell = logistic(gates[input_gate * s.gates_pitch]) * squashed(gates[cell_gate * s.gates_pitch]);
    if (time > 0) cell += logistic(gates[forget_gate * s.gates_pitch]) * *cells;
    *cells = cell;
    store1(logistic(gates[output_gate * s.gates_pitch]) * squashed(cell),
           out + ITEM_Y * s.out_plane + time * s.out_pitch + ITEM_X);
}
#endif
