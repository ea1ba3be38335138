// Pulls faces towards the bright exposure. Their rectangles become a small mask whose edges follow the picture's
// colours, so that no box shows.
//
//     brighten_faces(memory, frame, faces, bright, fused);
#pragma once
#include "burst/tone/merged_frame.h"

// The exposure, 8 bits, and the fused luminance, 12 bits, have a pixel for each Bayer cell. Throws 4.
void brighten_faces(MemMgrHandle memory, const MergedFrame& frame, const QHDRP_FaceList& faces, In8 bright,
                    OutS16 fused);
