// Follows the corners of a reference image into the other frames of a burst.
//
//     const auto tracker = initTracker(nullptr, reference, 6);      // for slots 0 … 5
//     trackFrame(*tracker, 3, gray);                                // then read tracker->frames[3]
//
// Images are 8-bit gray, all of one size. Different slots may be tracked at the same time.
#pragma once
#include <bitset>
#include <memory>
#include <vector>

#include "common/buffer.h"
#include "common/view.h"

using Descriptor = std::bitset<256>;

// Eight pixels may be read from any of its pixels on, the last one too.
template <class T> struct FlowImage : View<T> {
    FlowImage(MemMgrHandle memory, cv::Size size)
        : View<T>(nullptr, size.height, size.width, (size.width + 3) & ~3),
          pixels(memory, size_t(this->pitch) * size_t(size.height) + 8) {
        this->data = pixels.data();
    }
    Buffer<T> pixels;
};

// Level 0 is the image, each further one half as wide and high.
using Pyramid = std::vector<FlowImage<uint8_t>>;
using Gradients = std::vector<FlowImage<int8_t>>;

struct TrackerContext {
    int levels;              // 3 or 4
    Pyramid reference;
    Gradients gradient_x, gradient_y;
    std::vector<float> refX, refY;
    std::vector<Descriptor> refDesc;

    struct Frame {
        Pyramid pyramid;
        std::vector<float> frameX, frameY;    // where the reference's points are; a lost one stays where it was
        std::vector<int32_t> frameDist;       // differing bits of the descriptors, −1: lost
        std::vector<Descriptor> frameDesc;
    };
    std::vector<Frame> frames;

    int pointCount() const { return int(refX.size()); }
};

// Null: no memory, or not 1 … 16 frames. The larger of the two counts of grid cells goes along the longer side; each
// cell gives at most pointsPerCell points, and all together at most maxPoints.
std::unique_ptr<TrackerContext> initTracker(MemMgrHandle memory, In8 reference, int frame_count, int count_a = 5,
                                            int count_b = 4, int pointsPerCell = 5, int maxPoints = 128);

// Returns the number of points that weren't lost; 0 when there is no such slot. With a single slot, `update` makes the
// frame the reference of the next one.
int trackFrame(TrackerContext& tracker, int slot, In8 frame, bool update = false);

// A quarter of the pixels, each the mean of its surroundings, cut off.
void downsample2x(In8 from, Out8 to);
// Steps from left to right and from top to bottom, an eighth of Sobel's.
void calcGradientImages(In8 gray, View<int8_t> gradient_x, View<int8_t> gradient_y);
