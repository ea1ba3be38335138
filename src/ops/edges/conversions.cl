// A work item gives four elements of a row another type.
//
// FROM and TO are FLOAT, HALF, UCHAR, USHORT or STORED, the net's.
// Whole types cut fractions off, stay within their range, and take 0 for NaN.
#define FLOAT 0
#define HALF 1
#define UCHAR 2
#define USHORT 3
#define STORED (HALVES ? HALF : FLOAT)

typedef struct {
    int from_pitch, from_plane, to_pitch, to_plane;
} Sizes;

// By their bits: the compiler may take it that no float is NaN.
INLINE float4 without_nan(float4 values) {
    const int4 bits = as_int4(values);
    return as_float4(bits & ((bits & 0x7fffffff) - 0x7f800001) >> 31);
}

kernel void ENTRY(global const uchar* from, global uchar* to, Sizes s) {
    const int source = ITEM_PLANE * s.from_plane + ITEM_Y * s.from_pitch + ITEM_X;
    const int target = ITEM_PLANE * s.to_plane + ITEM_Y * s.to_pitch + ITEM_X;
    float4 values;
    switch (FROM) {
    case FLOAT: values = vload4(0, (global const float*)from + source); break;
    case HALF: values = vload_half4(0, (global const half*)from + source); break;
    case UCHAR: values = convert_float4(vload4(0, from + source)); break;
    default: values = convert_float4(vload4(0, (global const ushort*)from + source));
    }
    switch (TO) {
    case FLOAT: vstore4(values, 0, (global float*)to + target); break;
    case HALF: vstore_half4(values, 0, (global half*)to + target); break;
    case UCHAR: vstore4(convert_uchar4_sat(without_nan(values)), 0, to + target); break;
    default: vstore4(convert_ushort4_sat(without_nan(values)), 0, (global ushort*)to + target);
    }
}
