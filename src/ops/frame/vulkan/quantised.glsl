// For shaders that serve real and whole types alike (quantised.h).

// Push words.
#define QUANTISATION int in_zero_point, zero_point; float in_scale, scale

// Keeps the bits where both sides are quantised alike.
#ifdef REAL
#define REQUANTISED(value) (value)
#define REAL_INPUT(slot, name) INPUT(slot, name)
#else
#define REQUANTISED(value) \
    (in_zero_point == zero_point && in_scale == scale \
         ? (value) : stored(real(value, in_zero_point, in_scale), zero_point, scale))
#define REAL_INPUT(slot, name) INPUT_AS(f32, slot, name)
#endif
