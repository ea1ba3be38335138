// A work item moves four elements of a row to their new channel.
typedef struct {
    int in_pitch, in_plane, out_pitch, out_plane, channels, groups, spare[2];
} Sizes;

kernel void ENTRY(global const Bits* in, global Bits* out, Sizes s) {
    const int c = ITEM_PLANE % s.channels;
    const int source = ITEM_PLANE - c + c % s.groups * (s.channels / s.groups) + c / s.groups;
    vstore4(vload4(0, in + source * s.in_plane + ITEM_Y * s.in_pitch + ITEM_X), 0,
            out + ITEM_PLANE * s.out_plane + ITEM_Y * s.out_pitch + ITEM_X);
}
