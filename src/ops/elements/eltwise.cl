// A work item combines four elements of a row with those of a second operand, which is a MATRIX of the same planes, a
// VECTOR of one sample for a plane, or a SCALAR. Each channel and slice of a smaller operand serves several neighbours.
#define MATRIX 0
#define VECTOR 1
#define SCALAR 2

typedef struct {
    int depth, channels, pitch, plane;
} Operand;

typedef struct {
    Operand first, second, out;
    int slopes_plane, activation, swapped, operation;
} Sizes;

INLINE int offset_in(Operand operand, Place at, Operand out) {
    if (operand.channels != out.channels) at.c /= out.channels / operand.channels;
    if (operand.depth != out.depth) at.z /= out.depth / operand.depth;
    return offset_of(at, operand.depth, operand.channels, operand.pitch, operand.plane);
}

// The codes of a layer.
INLINE float4 combined(float4 a, float4 b, int operation) {
    switch (operation) {
    case 1: return a + b;
    case 2: return fmax(a, b);
    case 4: return fmin(a, b);
    case 5: return a - b;
    case 6: return a / b;
    default: return a * b;
    }
}

kernel void ENTRY(global const Stored* first, global const Stored* second, global Stored* out,
                  global const Stored* slopes, float bound, Sizes s) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.out.depth, s.out.channels);
    const Place corner = {0, 0, at.z, at.c, at.n};
    const float4 a = load4(first + offset_in(s.first, at, s.out));
    const float4 b = SECOND == MATRIX   ? load4(second + offset_in(s.second, at, s.out))
                     : SECOND == VECTOR ? load4(second + offset_in(s.second, corner, s.out)).xxxx
                                        : load4(second).xxxx;
    const float4 result = combined(s.swapped ? b : a, s.swapped ? a : b, s.operation);
    store4(activated(result, s.activation, bound, slopes, at.c * s.slopes_plane), out + offset_in(s.out, at, s.out));
}
