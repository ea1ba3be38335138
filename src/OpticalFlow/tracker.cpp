/*
 * Prepares a reference image and then finds its points in later images. initTracker builds the
 * reference's pyramid, gradients, corners and descriptors, and a slot of the same shape for each
 * frame; trackFrame fills one slot and looks for each point there. Point i has the same index in
 * the arrays of the reference and of the slots. With a single slot, the frame just tracked can
 * become the next reference.
 */
#include "OpticalFlow/tracker.h"

#include <algorithm>

#include "OpticalFlow/corners.h"
#include "OpticalFlow/descriptor.h"
#include "OpticalFlow/lucas_kanade.h"
#include "common/parallel.h"

namespace {
constexpr int most_frames = 16;
constexpr int border = 10;                          // px, without corners
constexpr int radius = 10;                          // px, of the window that is compared
constexpr int64_t pixels_for_3_levels = 1280 * 720;

template <class T> std::vector<FlowImage<T>> make_levels(MemMgrHandle memory, cv::Size size, int levels) {
    std::vector<FlowImage<T>> images;
    // Sizes round down: 1920 x 1080 is followed by 960 x 540, 480 x 270 and 240 x 135.
    for (int level = 0; level < levels; ++level)
        images.emplace_back(memory, cv::Size(size.width >> level, size.height >> level));
    return images;
}

void extractGrayData(In8 image, Out8 level) {
    // Level 0 has the size of the first reference, so each later image must have it too.
    if (image.size() != level.size())
        assert_occurs("pImgYUV->width == pImgU8->width && pImgYUV->height == pImgU8->height", __func__, __FILE__,
                      __LINE__);
    copy_rows(image, level);
}

void fill_pyramid(In8 image, Pyramid& pyramid) {
    extractGrayData(image, pyramid[0]);
    for (size_t level = 1; level < pyramid.size(); ++level) downsample2x(pyramid[level - 1], pyramid[level]);
}

void find_gradients(TrackerContext& tracker) {
    // Must run again whenever tracker.reference changes, since points are followed along these
    // gradients.
    for (int level = 0; level < tracker.levels; ++level)
        calcGradientImages(tracker.reference[level], tracker.gradient_x[level], tracker.gradient_y[level]);
}

CornerGrid grid_over(cv::Size size, int count_a, int count_b, int pointsPerCell, int maxPoints) {
    // The larger count goes along the longer side: 8 and 6 on 720 x 1280 become 6 columns and 8
    // rows.
    const bool swapped = (count_a > count_b && size.width < size.height) ||
                         (count_a < count_b && size.width > size.height);
    CornerGrid grid;
    // A side of 20 px or less leaves an empty area, hence no corners.
    grid.area = {border, border, std::max(size.width - 2 * border, 0), std::max(size.height - 2 * border, 0)};
    grid.columns = swapped ? count_b : count_a;
    grid.rows = swapped ? count_a : count_b;
    const int longer = std::max(grid.columns, grid.rows);
    // About a quarter of a cell: 1280 / 8 / 4 = 40 px.
    grid.distance = longer > 0 ? std::max(size.width, size.height) / longer / 4 : 0;
    grid.pointsPerCell = pointsPerCell;
    grid.maxPoints = maxPoints;
    return grid;
}
}

std::unique_ptr<TrackerContext> initTracker(MemMgrHandle memory, In8 reference, int frame_count, int count_a,
                                            int count_b, int pointsPerCell, int maxPoints) {
    if (!reference.data || frame_count < 1 || frame_count > most_frames) return nullptr;
    std::unique_ptr<TrackerContext> tracker;
    const int status = guarded([&] {
        const cv::Size size = reference.size();
        // The limit is 921600 pixels: 1920 x 1080 has 2073600 and gets 4 levels. In 64 bits the
        // product can't overflow.
        const int levels = int64_t{size.width} * size.height <= pixels_for_3_levels ? 3 : 4;
        tracker.reset(new TrackerContext{.levels = levels,
                                         .reference = make_levels<uint8_t>(memory, size, levels),
                                         .gradient_x = make_levels<int8_t>(memory, size, levels),
                                         .gradient_y = make_levels<int8_t>(memory, size, levels),
                                         .refX = {}, .refY = {}, .refDesc = {}, .frames = {}});
        fill_pyramid(reference, tracker->reference);
        find_gradients(*tracker);

        const CornerGrid grid = grid_over(size, count_a, count_b, pointsPerCell, maxPoints);
        const auto corners = detectHarrisFeatures(memory, tracker->gradient_x[0], tracker->gradient_y[0], grid);
        for (const cv::Point corner : corners) {
            tracker->refX.push_back(float(corner.x));
            tracker->refY.push_back(float(corner.y));
            tracker->refDesc.push_back(calcBinaryDescriptor(reference, corner));
        }
        const size_t points = tracker->refX.size();
        // Until trackFrame has filled it, a slot holds the reference's points, marked as lost by
        // -1.
        for (int i = 0; i < frame_count; ++i)
            tracker->frames.push_back({.pyramid = make_levels<uint8_t>(memory, size, levels),
                                       .frameX = tracker->refX, .frameY = tracker->refY,
                                       .frameDist = std::vector<int32_t>(points, -1), .frameDesc = tracker->refDesc});
        return ok;
    });
    // Drops a tracker that was only partly built, so the caller gets nullptr.
    if (status != ok) tracker.reset();
    return tracker;
}

int trackFrame(TrackerContext& tracker, int slot, In8 image, bool update) {
    if (!image.data || slot < 0 || slot >= int(tracker.frames.size())) return 0;
    TrackerContext::Frame& frame = tracker.frames[slot];
    fill_pyramid(image, frame.pyramid);

    int found = 0;
    for (int i = 0; i < tracker.pointCount(); ++i) {
        // The search starts from the reference, not from the slot's previous result. A lost point
        // comes back with its reference position and descriptor, so nothing stale remains in the
        // slot.
        const TrackedPoint point = calcOnePointOffsetXY(tracker, frame.pyramid, radius,
                                                        {tracker.refX[i], tracker.refY[i]}, tracker.refDesc[i]);
        frame.frameX[i] = point.at.x;
        frame.frameY[i] = point.at.y;
        frame.frameDist[i] = point.distance;
        frame.frameDesc[i] = point.descriptor;
        found += point.distance >= 0;
    }
    // With several slots `update` has no effect.
    if (update && tracker.frames.size() == 1) {
        // The old reference becomes the slot's pyramid and is overwritten by the next call. The
        // gradients still belong to it, so they must be computed anew after the swap.
        std::swap(tracker.reference, frame.pyramid);
        find_gradients(tracker);
        // Lost points stay, with their old position and descriptor: indices remain valid, and they
        // are tried again in the next frame.
        tracker.refX = frame.frameX;
        tracker.refY = frame.frameY;
        tracker.refDesc = frame.frameDesc;
    }
    return found;
}

void downsample2x(In8 from, Out8 to) {
    // The loops read source rows and columns up to twice the target's size less one, so only the
    // upper and left edges need padding.
    INVARIANT(from.cols >= 2 * to.cols && from.rows >= 2 * to.rows);
    // Otherwise column would have a single element, and column[1] is read below.
    if (to.cols == 0) return;
    std::vector<uint16_t> column(size_t(2 * to.cols) + 1);   // sums of three rows, the first one twice
    for (int y = 0; y < to.rows; ++y) {
        const uint8_t* const above = &from(std::max(2 * y - 1, 0), 0);
        const uint8_t* const middle = &from(2 * y, 0);
        const uint8_t* const below = &from(2 * y + 1, 0);
        for (int x = 0; x < 2 * to.cols; ++x) column[x + 1] = uint16_t(above[x] + 2 * middle[x] + below[x]);
        column[0] = column[1];
        // The weights 1 2 1 each way add up to 16, hence the shift: an even 200 gives 3200 >> 4 =
        // 200. column[2 * x + 1] holds source column 2 * x, so positions halve from level to
        // level.
        for (int x = 0; x < to.cols; ++x)
            to(y, x) = uint8_t((column[2 * x] + 2 * column[2 * x + 1] + column[2 * x + 2]) >> 4);
    }
}

void calcGradientImages(In8 gray, View<int8_t> gradient_x, View<int8_t> gradient_y) {
    const int width = gray.cols;
    std::vector<int16_t> smooth(size_t(width) + 2), step(size_t(width) + 2);   // down the columns, the outer ones twice
    for (int y = 0; y < gray.rows; ++y) {
        const uint8_t* const above = &gray(std::max(y - 1, 0), 0);
        const uint8_t* const middle = &gray(y, 0);
        const uint8_t* const below = &gray(std::min(y + 1, gray.rows - 1), 0);
        for (int x = 0; x < width; ++x) {
            smooth[x + 1] = int16_t(above[x] + 2 * middle[x] + below[x]);
            step[x + 1] = int16_t(below[x] - above[x]);
        }
        for (std::vector<int16_t>* const row : {&smooth, &step}) {
            row->front() = (*row)[1];
            row->back() = (*row)[width];
        }
        for (int x = 0; x < width; ++x) {
            // The difference reaches 1020 either way; shifted by 3 that is 127 or -128, which just
            // fits int8_t.
            gradient_x(y, x) = int8_t((smooth[x + 2] - smooth[x]) >> 3);
            gradient_y(y, x) = int8_t((step[x] + 2 * step[x + 1] + step[x + 2]) >> 3);
        }
    }
}
