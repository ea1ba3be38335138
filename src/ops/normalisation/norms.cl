// A work item normalises four elements of a row by the statistics of their group of planes, or with OF_ROWS of the row;
// then scales, shifts and activates them. Before the activation, TIMES_PLUS multiplies by a second input and adds a
// third.
typedef struct {
    int in_pitch, in_plane;
#ifdef TIMES_PLUS
    int times_pitch, times_plane, plus_pitch, plus_plane;
#endif
    int depth, channels, out_pitch, out_plane;
    int means_plane, factors_plane, scales_plane, shifts_plane, slopes_plane;
    int planes;                                // of a group
#ifndef TIMES_PLUS
    int activation, spare[3];
#endif
} Sizes;

#define OWN_FOUR(tensor) (tensor + ITEM_PLANE * s.tensor##_plane + ITEM_Y * s.tensor##_pitch + ITEM_X)

kernel void ENTRY(global const Stored* in,
#ifdef TIMES_PLUS
                  global const Stored* times, global const Stored* plus,
#endif
                  global Stored* out, global const float* means, global const float* factors,
                  global const Stored* scales, global const Stored* shifts, global const Stored* slopes,
#ifdef TIMES_PLUS
                  int activation,
#endif
                  float bound, Sizes s) {
#ifdef OF_ROWS
    const int group = ITEM_PLANE, place = ITEM_Y;
#else
    const int group = ITEM_PLANE / s.planes, place = 0;
#endif
    const int c = ITEM_PLANE / s.depth % s.channels;
    const float factor = factors[group * s.factors_plane + place] * load1(scales + c * s.scales_plane);
    float4 values = (load4(OWN_FOUR(in)) - means[group * s.means_plane + place]) * factor;
    values += load1(shifts + c * s.shifts_plane);
#ifdef TIMES_PLUS
    values = values * load4(OWN_FOUR(times)) + load4(OWN_FOUR(plus));
#else
    const int activation = s.activation;
#endif
    store4(activated(values, activation, bound, slopes, c * s.slopes_plane), OWN_FOUR(out));
}
