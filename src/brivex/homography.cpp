#include "brivex/work.h"

// No frame has a transform yet: dark blocks keep what the matching found.
void brivex_homography(qm_brivex_work& work) {
    work.homography.assign(size_t(work.count), cv::Matx33d(1, 0, 0, 0, 1, 0, 0, 0, -1));
}
