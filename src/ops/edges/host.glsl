// A caller's elements in a staging buffer: their types and layouts, by the codes of engine/net_block.h.
const int host_f16 = 34, host_u8 = 49, host_u16 = 82;                 // else four bytes, as the tensor has them
const int nhwc = 4, nv21 = 16, nv12 = 17, i420 = 24;                  // else planes

bool is_camera_image(int order) { return order == nv21 || order == nv12 || order == i420; }

// The three bindings of a staging buffer show it by fours, twos and ones: as whole elements, or the words that hold
// them.
#ifdef REAL
#define Element float
#else
#define Element int
#endif
