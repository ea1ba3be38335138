// A work item applies a function to four elements of a row: FUNCTION, which has no parameters, or a named one.
typedef struct {
    int pitch, plane;
} Pitches;

typedef struct {
    Pitches in, out;
} Sides;

typedef struct {
    Pitches in;
    int depth, channels;
    Pitches out;
} SidesByChannel;

#define OWN(tensor, pitches) (tensor + ITEM_PLANE * pitches.plane + ITEM_Y * pitches.pitch + ITEM_X)
#define CHANNEL(depth, channels) (ITEM_PLANE / (depth) % (channels))
#define IN_AND_OUT global const Stored* in, global Stored* out

// The kernels are built for numbers that stay finite.
INLINE float4 sigmoid(float4 x) { return 1.0f / (1.0f + exp(fmin(-x, 80.0f))); }
INLINE float4 tangent(float4 x) { return tanh(clamp(x, -10.0f, 10.0f)); }
INLINE float4 softplus(float4 x) { return fmax(x, 0.0f) + log1p(exp(fmax(-fabs(x), -80.0f))); }

INLINE float4 hardswish(float4 x) { return x * clamp(x + 3.0f, 0.0f, 6.0f) * (1.0f / 6.0f); }
INLINE float4 gelu(float4 x) { return 0.5f * x * (1.0f + erf(x * M_SQRT1_2_F)); }

INLINE float4 gelu_tanh(float4 x) {
    const float root_of_2_over_pi = 0.7978845608f, cubic = 0.044715f;
    const float4 near = clamp(x, -10.0f, 10.0f);
    return x * sigmoid(2.0f * root_of_2_over_pi * (near + cubic * near * near * near));
}

#if defined(FUNCTION)
kernel void ENTRY(IN_AND_OUT, Sides s) { store4(FUNCTION(load4(OWN(in, s.in))), OWN(out, s.out)); }

#elif defined(ELU)
kernel void ENTRY(IN_AND_OUT, float alpha, Sides s) {
    const float4 x = load4(OWN(in, s.in));
    store4(select(alpha * (exp(clamp(x, -80.0f, 0.0f)) - 1.0f), x, x > 0.0f), OWN(out, s.out));
}

#elif defined(HARD_SIGMOID)
kernel void ENTRY(IN_AND_OUT, Sides s, float slope, float offset) {
    store4(clamp(slope * load4(OWN(in, s.in)) + offset, 0.0f, 1.0f), OWN(out, s.out));
}

#elif defined(MATH)
typedef struct {
    Pitches in, out;
    int function, spare[3];
} Sizes;

// The codes of a layer. Its reciprocal arrives as a power.
INLINE float4 math(float4 x, int function, float exponent) {
    switch (function) {
    case 0: return fabs(x);
    case 1: return -x;
    case 2: return exp(x);
    case 3: return log(x);
    case 4: return sqrt(x);
    default: return exponent == -1.0f ? 1.0f / x : pow(x, (float4)exponent);
    }
}

kernel void ENTRY(IN_AND_OUT, float exponent, Sizes s) {
    store4(math(load4(OWN(in, s.in)), s.function, exponent), OWN(out, s.out));
}

#elif defined(RELU)
typedef struct {
    SidesByChannel of;
    Pitches slopes;
} Sizes;

kernel void ENTRY(IN_AND_OUT, global const Stored* slopes, float bound, Sizes s) {
    const float4 x = load4(OWN(in, s.of.in));
    const float slope = load1(slopes + CHANNEL(s.of.depth, s.of.channels) * s.slopes.plane);
    store4(fmin(select(slope * x, x, x > 0.0f), bound), OWN(out, s.of.out));
}

#elif defined(CLAMP)
typedef struct {
    SidesByChannel of;
    int upper_plane, lower_plane;
} Sizes;

kernel void ENTRY(IN_AND_OUT, global const Stored* upper, global const Stored* lower, Sizes s) {
    const int c = CHANNEL(s.of.depth, s.of.channels);
    const float4 below = fmin(load4(OWN(in, s.of.in)), load1(upper + c * s.upper_plane));
    store4(fmax(below, load1(lower + c * s.lower_plane)), OWN(out, s.of.out));
}

#elif defined(GMAN)
typedef struct {
    Pitches in, out;
    int slopes_plane, offsets_plane, lines, channels;      // the lines of one channel
} Sizes;

kernel void ENTRY(IN_AND_OUT, global const Stored* slopes, global const Stored* offsets, Sizes s, int depth) {
    const float4 x = load4(OWN(in, s.in));
    const int first = CHANNEL(depth, s.channels) * s.lines;
    float4 largest = -FLT_MAX;
    for (int k = first; k < first + s.lines; ++k)
        largest = fmax(largest, load1(slopes + k * s.slopes_plane) * x + load1(offsets + k * s.offsets_plane));
    store4(largest, OWN(out, s.out));
}

#elif defined(COMPARE)
typedef struct {
    Pitches in, out, other;
    int is_scalar, relation;
} Sizes;

// The codes of a layer.
INLINE int4 holds(float4 a, float4 b, int relation) {
    switch (relation) {
    case 0: return a == b;
    case 1: return a != b;
    case 2: return a < b;
    case 3: return a <= b;
    case 4: return a > b;
    default: return a >= b;
    }
}

// A scalar is read from its tensor too, which knows its type.
kernel void ENTRY(IN_AND_OUT, global const Stored* other, float unused, Sizes s) {
    const float4 b = s.is_scalar ? (float4)load1(other) : load4(OWN(other, s.other));
    store4(select((float4)0.0f, (float4)1.0f, holds(load4(OWN(in, s.in)), b, s.relation)), OWN(out, s.out));
}

#elif defined(EQUAL_SELECT)
typedef struct {
    Pitches in, other, chosen, out;
} Sizes;

kernel void ENTRY(global const Stored* in, global const Stored* other, global const Stored* chosen, global Stored* out,
                  Sizes s) {
    const int4 equal = load4(OWN(in, s.in)) == load4(OWN(other, s.other));
    store4(select((float4)0.0f, load4(OWN(chosen, s.chosen)), equal), OWN(out, s.out));
}
#endif
