// Stages that are still to come. Each reports success and leaves the frames as they are; whoever brings the real one
// deletes it here.
#pragma once
#include "common/records.h"

inline int getportraitmask(const _tag_RAWImage&, cv::Mat& /*mask*/, faceInfo&) { return ok; }
