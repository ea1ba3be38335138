// A work group inverts a matrix, a work item for each element: the steps that make `left` the identity make `right`,
// which begins as that, the inverse. Items beyond the matrix work on a border that nobody reads.
typedef struct {
    int in_pitch, in_plane, out_pitch, out_plane, size, spare[3];
} Sizes;

kernel void ENTRY(global const Stored* in, global Stored* out, local float* left, local float* right,
                  local float* pivot_left, local float* pivot_right, local float* column, Sizes s) {
    const int x = ITEM_X, y = ITEM_Y, pitch = get_local_size(0);
    const bool inside = x < s.size && y < s.size;
    float own_left = inside ? load1(in + ITEM_PLANE * s.in_plane + y * s.in_pitch + x) : 0, own_right = x == y;
    bool singular = false;
    for (int k = 0; k < s.size; ++k) {
        left[y * pitch + x] = own_left;
        right[y * pitch + x] = own_right;
        if (x == k) column[y] = own_left;
        barrier(CLK_LOCAL_MEM_FENCE);

        int best = k;
        for (int row = k + 1; row < s.size; ++row) best = fabs(column[row]) > fabs(column[best]) ? row : best;
        singular |= column[best] == 0;
        const float pivot = singular ? 1 : column[best];
        if (y == best) pivot_left[x] = own_left / pivot, pivot_right[x] = own_right / pivot;
        const int from = y == best ? k : y;    // the pivot's row changes places with row k
        const float factor = column[from];
        own_left = left[from * pitch + x];
        own_right = right[from * pitch + x];
        barrier(CLK_LOCAL_MEM_FENCE);

        own_left = y == k ? pivot_left[x] : own_left - factor * pivot_left[x];
        own_right = y == k ? pivot_right[x] : own_right - factor * pivot_right[x];
    }
    if (inside) store1(singular ? 0 : own_right, out + ITEM_PLANE * s.out_plane + y * s.out_pitch + x);
}
