// For kernels that look for the index of the largest value. Of equal ones the lowest index wins.
typedef struct {
    float value;
    int index;                                 // −1: none yet
} Candidate;
#define NO_CANDIDATE {0, -1}

INLINE Candidate better(Candidate a, float value, int index) {
    if (index >= 0 && (a.index < 0 || value > a.value || (value == a.value && index < a.index)))
        a.value = value, a.index = index;
    return a;
}

// As over_group(), but only once in a kernel.
INLINE Candidate best_of_group(Candidate best, local float* values, local int* indices) {
    const int own = get_local_id(0);
    for (int apart = get_local_size(0); apart > 0; apart /= 2) {
        if (own < apart) {
            if (own + apart < get_local_size(0)) best = better(best, values[own + apart], indices[own + apart]);
            values[own] = best.value, indices[own] = best.index;
        }
        barrier(CLK_LOCAL_MEM_FENCE);
    }
    const Candidate result = {values[0], indices[0]};
    return result;
}

// Indices are ints, floats or halves, whatever the values are.
typedef struct {
    int is_real, bytes;
} IndexType;

INLINE void store_index(int index, global void* out, int place, IndexType type) {
    if (!type.is_real) ((global int*)out)[place] = index;
    else if (type.bytes == sizeof(float)) ((global float*)out)[place] = index;
    else vstore_half((float)index, place, (global half*)out);
}
