// A work group takes a column, which the second work index names. Each turn finds its largest value that isn't
// marked as taken, and marks it. A work item looks only at the marks of its own rows.
typedef struct {
    int in_pitch, in_plane, depth, channels, out_pitch, out_plane, indices_pitch, indices_plane;
    int taken_pitch, taken_plane, rows;
    IndexType type;
    int spare[3];
} Sizes;

kernel void ENTRY(global const Stored* in, global Stored* out, global void* out_indices, global Bits* taken, Sizes s,
                  int turn) {
    local float values[LARGEST_GROUP];
    local int indices[LARGEST_GROUP];
    const int own = get_local_id(0), step = get_local_size(0), x = ITEM_Y;
    in += ITEM_PLANE * s.in_plane + x;
    taken += ITEM_PLANE * s.taken_plane + x;
    Candidate best = NO_CANDIDATE;
    for (int y = own; y < s.rows; y += step) {
        if (turn == 0) taken[y * s.taken_pitch] = 0;
        if (!taken[y * s.taken_pitch]) best = better(best, load1(in + y * s.in_pitch), y);
    }
    best = best_of_group(best, values, indices);
    if (best.index % step != own) return;
    taken[best.index * s.taken_pitch] = 1;
    store1(best.value, out + ITEM_PLANE * s.out_plane + turn * s.out_pitch + x);
    store_index(best.index, out_indices, ITEM_PLANE * s.indices_plane + turn * s.indices_pitch + x, s.type);
}
