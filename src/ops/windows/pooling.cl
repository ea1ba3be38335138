// A work item computes ITEM_W × ITEM_H maxima (LARGEST is 1) or means of windows, clipped to what the source holds.
typedef struct {
    int left, right, top, bottom;
} Pads;

typedef struct {
    int in_w, in_h, source_pitch, source_plane, out_pitch, out_plane;
    Pads counted;                              // how far a mean's divisor goes beyond the input
    Pads reached;                              // how far the windows do
    int source_has_pads, spare;                // those that the windows reach
} Sizes;

#define SPAN ((ITEM_W - 1) * STRIDE_W + KERNEL_W)
#define NEUTRAL (LARGEST ? -FLT_MAX : 0.0f)

INLINE int4 counted(int4 start, int window, int size, int before, int after) {
    return max(min(start + window, (int4)(size + after)) - max(start, (int4)-before), (int4)1);
}

kernel void ENTRY(global const Stored* source, global Stored* out, Sizes s) {
    const Pads none = {0, 0, 0, 0}, held = s.source_has_pads ? s.reached : none;
    const int width = held.left + s.in_w + max(held.right, 0), height = held.top + s.in_h + max(held.bottom, 0);
    const int left = ITEM_X * STRIDE_W - s.reached.left;
    source += ITEM_PLANE * s.source_plane;
    for (int r = 0; r < ITEM_H; ++r) {
        const int top = (ITEM_Y + r) * STRIDE_H - s.reached.top;
        float4 result = NEUTRAL;
        for (int y = max(top + held.top, 0); y < min(top + held.top + KERNEL_H, height); ++y) {
            float row[SPAN];
            load_bordered(row, source + y * s.source_pitch, left + held.left, width, SPAN, NEUTRAL);
            UNROLLED for (int x = 0; x < KERNEL_W; ++x) {
                const float4 samples = every(row + x, STRIDE_W, ITEM_W);
                result = LARGEST ? fmax(result, samples) : result + samples;
            }
        }
        const int4 columns = counted(left + LANES * STRIDE_W, KERNEL_W, s.in_w, s.counted.left, s.counted.right);
        const int4 rows = counted((int4)top, KERNEL_H, s.in_h, s.counted.top, s.counted.bottom);
        if (!LARGEST) result /= convert_float4(columns * rows);
        store_lanes(result, out + ITEM_PLANE * s.out_plane + (ITEM_Y + r) * s.out_pitch + ITEM_X, ITEM_W);
    }
}
