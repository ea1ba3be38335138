// A work item applies FUNCTION to four elements of a row.
typedef struct {
    int in_pitch, in_plane, out_pitch, out_plane;
} Pitches;

// The kernels are built for numbers that stay finite.
INLINE float4 sigmoid(float4 x) { return 1.0f / (1.0f + exp(fmin(-x, 80.0f))); }

INLINE float4 hardswish(float4 x) { return x * clamp(x + 3.0f, 0.0f, 6.0f) * (1.0f / 6.0f); }

kernel void ENTRY(global const Stored* in, global Stored* out, Pitches p) {
    const float4 x = load4(in + ITEM_PLANE * p.in_plane + ITEM_Y * p.in_pitch + ITEM_X);
    store4(FUNCTION(x), out + ITEM_PLANE * p.out_plane + ITEM_Y * p.out_pitch + ITEM_X);
}
