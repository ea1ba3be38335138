// For kernels that weigh the channels at a place against one another. A work item takes four places of a row.
//
// Where the output has all channels too, the item of the first takes them all, and the others have nothing to do.
typedef struct {
    global const Stored* first;
    int step, count;
} Channels;

INLINE Channels channels_at(global const Stored* tensor, Place at, int depth, int channels, int pitch, int plane) {
    const Channels all = {tensor + offset_of(at, depth, channels, pitch, plane), depth * plane, channels};
    return all;
}

INLINE float4 channel(Channels all, int c) { return load4(all.first + c * all.step); }

// With a sign of −1: the smallest.
INLINE float4 largest_of(Channels all, float sign) {
    float4 most = sign * channel(all, 0);
    for (int c = 1; c < all.count; ++c) most = fmax(most, sign * channel(all, c));
    return sign * most;
}

INLINE float4 sum_of(Channels all, bool squares) {
    float4 sum = 0;
    for (int c = 0; c < all.count; ++c) sum += squares ? channel(all, c) * channel(all, c) : channel(all, c);
    return sum;
}
