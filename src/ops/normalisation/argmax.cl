// Where the largest value lies; with a SIGN of −1, the smallest.
typedef struct {
    int w, h, depth, channels, pitch, plane;
} Tensor;

typedef struct {
    Tensor in, out;
    IndexType type;
    int spare[2];
} Sizes;

#ifdef OF_PLACES
// A work group takes a channel, and writes d, h and w. The second work index is the channel, the third the item.
kernel void ENTRY(global const Stored* in, global void* out, Sizes s) {
    local float values[LARGEST_GROUP];
    local int indices[LARGEST_GROUP];
    const int channel = ITEM_PLANE * s.in.channels + ITEM_Y;
    Candidate best = NO_CANDIDATE;
    for (int row = get_local_id(0); row < s.in.depth * s.in.h; row += get_local_size(0)) {
        global const Stored* const from =
            in + (channel * s.in.depth + row / s.in.h) * s.in.plane + row % s.in.h * s.in.pitch;
        for (int x = 0; x < s.in.w; ++x) best = better(best, SIGN * load1(from + x), row * s.in.w + x);
    }
    const int place = best_of_group(best, values, indices).index, row = place / s.in.w;
    if (get_local_id(0)) return;
    store_index(row / s.in.h, out, channel * s.out.plane, s.type);
    store_index(row % s.in.h, out, channel * s.out.plane + 1, s.type);
    store_index(place % s.in.w, out, channel * s.out.plane + 2, s.type);
}

#else
// A work item takes the channels at four places of a row.
kernel void ENTRY(global const Stored* in, global void* out, Sizes s) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.in.depth, 1);
    in += offset_of(at, s.in.depth, s.in.channels, s.in.pitch, s.in.plane);
    float4 most = SIGN * load4(in);
    int4 index = 0;
    for (int c = 1; c < s.in.channels; ++c) {
        const float4 values = SIGN * load4(in + c * s.in.depth * s.in.plane);
        index = select(index, (int4)c, values > most);
        most = fmax(most, values);
    }
    const int found[] = {index.x, index.y, index.z, index.w};
    const int place = offset_of(at, s.in.depth, 1, s.out.pitch, s.out.plane);
    UNROLLED for (int i = 0; i < 4; ++i) store_index(found[i], out, place + i, s.type);
}
#endif
