// Each output is its bias, plus the sum of the input times its row of weights: OVER_ITEM, OVER_CHANNELS or over a row.
typedef struct {
    int w, h, channels, in_pitch, in_plane, out_channels, out_pitch, out_plane;
    int weights_pitch, weights_plane, bias_pitch, bias_plane, slopes_pitch, slopes_plane, activation, spare;
} Sizes;

#define ARGUMENTS \
    global const Stored* in, global Stored* out, global const Stored* weights, global const Stored* bias, \
    global const Stored* slopes, float bound, Sizes s
#define FINISHED(sums, output, c) \
    activated((float4)(sums) + load1(bias + (output) * s.bias_plane), s.activation, bound, slopes, (c) * s.slopes_plane)

#if defined(OVER_ITEM)
// A work group computes one output. The second work index runs through the outputs of an item, the third through items.
kernel void ENTRY(ARGUMENTS, int2 out_size) {
    local float shared[LARGEST_GROUP];
    const int output = ITEM_Y, fours = (s.w + 3) / 4;
    in += ITEM_PLANE * s.channels * s.in_plane;
    weights += output * s.weights_plane;
    float4 parts = 0;
    for (int i = get_local_id(0); i < s.channels * s.h * fours; i += get_local_size(0)) {
        const int row = i / fours, x = i % fours * 4;
        parts += products(in + row / s.h * s.in_plane + row % s.h * s.in_pitch, weights + row * s.w, x, s.w);
    }
    const float sum = over_group(sum_of_lanes(parts), false, shared);
    if (get_local_id(0)) return;
    const int row = output / out_size.x;
    const Place at = {output % out_size.x, row % out_size.y, 0, row / out_size.y, ITEM_PLANE};
    store1(FINISHED(sum, output, at.c).x, out + offset_of(at, 1, s.out_channels, s.out_pitch, s.out_plane));
}

#elif defined(OVER_CHANNELS)
// A work item computes four places of a row.
kernel void ENTRY(ARGUMENTS) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, 1, s.out_channels);
    in += at.n * s.channels * s.in_plane + at.y * s.in_pitch + at.x;
    weights += at.c * s.weights_plane;
    float4 sums = 0;
    for (int c = 0; c < s.channels; ++c) sums = MAD(load4(in + c * s.in_plane), (float4)load1(weights + c), sums);
    store4(FINISHED(sums, at.c, at.c), out + offset_of(at, 1, s.out_channels, s.out_pitch, s.out_plane));
}

#else
// A work item computes one output.
kernel void ENTRY(ARGUMENTS) {
    const float sum =
        dot_of_rows(in + ITEM_PLANE * s.in_plane + ITEM_Y * s.in_pitch, weights + ITEM_X * s.weights_plane, s.w);
    store1(FINISHED(sum, ITEM_X, ITEM_PLANE % s.out_channels).x,
           out + ITEM_PLANE * s.out_plane + ITEM_Y * s.out_pitch + ITEM_X);
}
#endif
