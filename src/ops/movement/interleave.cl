// A work item moves four elements of a row to their channel of the output, and activates them. The two operands take
// turns; then comes the rest of the longer one.
typedef struct {
    int first_pitch, first_plane, second_pitch, second_plane, out_pitch, out_plane, slopes_plane, activation;
} Sizes;

typedef struct {
    int first_c, second_c, depth, spare;
} Extents;

kernel void ENTRY(global const Stored* first, global const Stored* second, global Stored* out,
                  global const Stored* slopes, float bound, Sizes s, Extents e) {
    const int pairs = min(e.first_c, e.second_c), channels = e.first_c + e.second_c;
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, e.depth, channels);
    const bool paired = at.c < 2 * pairs, of_first = paired ? at.c % 2 == 0 : e.first_c > pairs;
    const Place from = {at.x, at.y, at.z, paired ? at.c / 2 : at.c - pairs, at.n};
    const float4 values =
        load4(of_first ? first + offset_of(from, e.depth, e.first_c, s.first_pitch, s.first_plane)
                       : second + offset_of(from, e.depth, e.second_c, s.second_pitch, s.second_plane));
    store4(activated(values, s.activation, bound, slopes, at.c * s.slopes_plane),
           out + offset_of(at, e.depth, channels, s.out_pitch, s.out_plane));
}
