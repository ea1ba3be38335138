// Takes the gaps out of weights that are a tensor. A work item copies the window of one input and one output channel;
// of a window of 1 × 1, four output channels, and then the work indices change places.
typedef struct {
    int w, h, inputs, outputs, from_pitch, from_plane, to_pitch, to_plane;
} Sizes;

kernel void ENTRY(global const Bits* from, global Bits* to, Sizes s) {
    const bool pointwise = s.w * s.h == 1;
    const int input = pointwise ? ITEM_Y : ITEM_X, first = pointwise ? 4 * ITEM_X : ITEM_Y;
    for (int output = first; output < min(s.outputs, first + (pointwise ? 4 : 1)); ++output)
        for (int y = 0; y < s.h; ++y)
            for (int x = 0; x < s.w; ++x)
                to[output * s.to_plane + input * s.to_pitch + y * s.w + x] =
                    from[(output * s.inputs + input) * s.from_plane + y * s.from_pitch + x];
}
