// For numbers from a net's data that are to become addresses.

// Keeps a value within ±2²⁴, infinity and NaN too. It works on the bits: the compiler may drop a test for NaN.
INLINE float bounded(float value) {
    const uint bits = as_uint(value), sign = 1u << 31;
    return as_float((bits & sign) | min(bits & ~sign, as_uint(0x1p24f)));
}
