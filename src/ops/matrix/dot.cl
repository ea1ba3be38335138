// Products of a tensor's row with a row of weights, which has no room beyond its end.

// Of the four elements from column x on.
INLINE float4 products(global const Stored* row, global const Stored* weights, int x, int width) {
    float factors[4];
    load_bordered(factors, weights, x, width, 4, 0);
    return load4_within(row, x, width, 0) * every(factors, 1, 4);
}

INLINE float sum_of_lanes(float4 parts) { return parts.x + parts.y + parts.z + parts.w; }

INLINE float dot_of_rows(global const Stored* row, global const Stored* weights, int width) {
    float4 parts = 0;
    for (int x = 0; x < width; x += 4) parts += products(row, weights, x, width);
    return sum_of_lanes(parts);
}
