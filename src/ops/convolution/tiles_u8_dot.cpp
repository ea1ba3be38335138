// The regular tiles of bytes once more, compiled for Arm processors that have the dot product.
#ifdef __aarch64__
#include "ops/convolution/words.h"

namespace ops {
Tiles<uint8_t, uint32_t> word_tiles_with_dot_product() { return tiles_of<Words, orders::plain, in_batches>(); }
}
#endif
