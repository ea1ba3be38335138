// A work item computes x · factor + addend for four elements of a row. The two operands have a value for each channel,
// or lie like the output; then an extent of 1 serves its whole axis.
typedef struct {
    int pitch, plane;
} Pitches;

typedef struct {
    Pitches in;
    int depth, channels;
    Pitches out, factors, addends, slopes;
    int activation, like_output;
    int factors_n, factors_c;
} Sizes;

typedef struct {
    int factors_d, factors_h, factors_w, addends_n, addends_c, addends_d, addends_h, addends_w;
} Extents;

INLINE float4 operand(global const Stored* values, Place at, Place extent, Pitches pitches, int like_output) {
    if (!like_output) return (float4)load1(values + at.c * pitches.plane);
    const Place own = {at.x % extent.x, at.y % extent.y, at.z % extent.z, at.c % extent.c, at.n % extent.n};
    const float4 four = load4(values + offset_of(own, extent.z, extent.c, pitches.pitch, pitches.plane));
    return extent.x == 1 ? four.xxxx : four;
}

kernel void ENTRY(global const Stored* in, global Stored* out, global const Stored* factors,
                  global const Stored* addends, global const Stored* slopes, float bound, Sizes s, Extents e) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.depth, s.channels);
    const Place of_factors = {e.factors_w, e.factors_h, e.factors_d, s.factors_c, s.factors_n};
    const Place of_addends = {e.addends_w, e.addends_h, e.addends_d, e.addends_c, e.addends_n};
    const float4 result = MAD(load4(in + offset_of(at, s.depth, s.channels, s.in.pitch, s.in.plane)),
                              operand(factors, at, of_factors, s.factors, s.like_output),
                              operand(addends, at, of_addends, s.addends, s.like_output));
    store4(activated(result, s.activation, bound, slopes, at.c * s.slopes.plane),
           out + offset_of(at, s.depth, s.channels, s.out.pitch, s.out.plane));
}
