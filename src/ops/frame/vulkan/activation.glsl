// The activations that layers apply to their own results (ops/frame/act.h). The shader has a binding named `slopes`.
const int act_relu = 1, act_relu6 = 2, act_prelu = 3;

vec4 activated(int activation, vec4 value, int block) {
    if (activation == act_relu) return max(value, 0);
    if (activation == act_relu6) return clamp(value, 0, 6);
    if (activation != act_prelu) return value;
    return mix(value, value * BY_CHANNEL(slopes, block), lessThanEqual(value, vec4(0)));
}
