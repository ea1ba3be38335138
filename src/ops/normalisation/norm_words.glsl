// The words of all passes of the norms. A shader defines OF_GROUPS for the group norm, OF_LAYER for the layer norm.
struct Quantisation {
    int zero_point;
    float scale;
};
layout(push_constant) uniform Words {
    int in_w, in_h, in_blocks, in_plane;
    int w, h, blocks, plane;
#ifdef OF_LAYER
    float epsilon;
    int items;
    float share;
#else
    int items;
    float share, epsilon;                                 // share: of one element in a mean
#endif
#ifdef OF_GROUPS
    int groups;
#endif
    int channels, depth;
    Quantisation of_in, of_out, of_times, of_plus;
};
#ifdef OF_LAYER
layout(constant_id = 3) const bool whole_item = false;
#endif
