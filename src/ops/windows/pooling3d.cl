// A work item computes the maximum (LARGEST is 1) or the mean of one window, clipped to what the source holds.
//
// `counted_` pads tell how far a mean's divisor goes beyond the input, the others how far the windows do.
typedef struct {
    int from, to, size;                        // places in the source, and its extent
    int counted;
} Span;

INLINE Span span_of(int start, int window, int size, int2 counted, int2 reached, int source_has_pads) {
    const int before = source_has_pads ? reached.x : 0, held = before + size + (source_has_pads ? reached.y : 0);
    start -= reached.x;
    const Span span = {max(start + before, 0), min(start + before + window, held), held,
                       max(min(start + window, size + counted.y) - max(start, -counted.x), 1)};
    return span;
}

kernel void ENTRY(global const Stored* source, int in_w, int in_h, int in_d, int source_pitch, int source_plane,
                  global Stored* out, int out_d, int out_pitch, int out_plane,
                  int counted_left, int counted_right, int counted_top, int counted_bottom, int counted_front,
                  int counted_back, int left, int right, int top, int bottom, int front, int back,
                  int source_has_pads) {
    const Span across = span_of(ITEM_X * STRIDE_W, KERNEL_W, in_w, (int2)(counted_left, counted_right),
                                (int2)(left, right), source_has_pads);
    const Span down = span_of(ITEM_Y * STRIDE_H, KERNEL_H, in_h, (int2)(counted_top, counted_bottom),
                              (int2)(top, bottom), source_has_pads);
    const Span deep = span_of(ITEM_PLANE % out_d * STRIDE_D, KERNEL_D, in_d, (int2)(counted_front, counted_back),
                              (int2)(front, back), source_has_pads);
    source += ITEM_PLANE / out_d * deep.size * source_plane;
    float result = LARGEST ? -FLT_MAX : 0.0f;
    for (int z = deep.from; z < deep.to; ++z)
        for (int y = down.from; y < down.to; ++y)
            for (int x = across.from; x < across.to; ++x) {
                const float sample = load1(source + z * source_plane + y * source_pitch + x);
                result = LARGEST ? fmax(result, sample) : result + sample;
            }
    if (!LARGEST) result /= across.counted * down.counted * deep.counted;
    store1(result, out + ITEM_PLANE * out_plane + ITEM_Y * out_pitch + ITEM_X);
}
