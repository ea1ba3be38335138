// How much each block of each frame counts: 1 where it agrees with the reference, less the more the difference stands
// out from the noise that the sensor's model expects there.
#include "brivex/core.h"
#include "brivex/work.h"
#include "common/cells.h"
#include "common/view.h"

namespace {
struct brivex_weight_body {
    explicit brivex_weight_body(qm_brivex_work& work);
    void brivex_block_means() const;
    void brivex_weight_frame(size_t i) const;

    qm_brivex_work& work;
    InS16 reference;
    View<cv::Point> places;
    float cy, cx, radial;     // centre of the image; what the squared distance from it adds to the variance
    float a, b;               // variance = a × mean + b, on the luminance's scale
};

brivex_weight_body::brivex_weight_body(qm_brivex_work& work)
    : work(work), reference(work.luma[0]), places(work.matchgrid[0]) {
    cy = float(reference.rows - 1) * 0.5f;
    cx = float(reference.cols - 1) * 0.5f;
    radial = work.bdlarge / (cy * cy + cx * cx);
    const float to_luma = float(work.lutmax) / 1023, scale = work.csvar * (to_luma * to_luma);
    a = work.noise_a * scale;
    b = work.noise_b * scale;
    work.weightmap.resize(size_t(work.count));
    for (cv::Mat& weights : work.weightmap) weights = qm::matrix(places.rows, places.cols, CV_32FC1);
}

void brivex_weight_body::brivex_block_means() const {
    const OutF means = work.weightmap[0];
    each_in_turn(0, means.rows, [&](int r) {
        for (int c = 0; c < means.cols; ++c) means(r, c) = cell_mean(reference, places(r, c));
    });
}

// Leaves the block's place in the frame where its shift was.
void brivex_weight_body::brivex_weight_frame(size_t i) const {
    const InS16 frame = work.luma[i];
    const cv::Matx33d& h = work.homography[i];
    const InF means = work.weightmap[0];
    const OutF weights = work.weightmap[i];
    const View<cv::Point> shifts = work.matchgrid[i];
    const bool transformed = h(2, 2) > 0.5;
    const double dark = work.lutmax * 0.02;

    for (int r = 0; r < shifts.rows; ++r)
        for (int c = 0; c < shifts.cols; ++c) {
            const cv::Point place = places(r, c);
            const float mean = means(r, c);
            cv::Point there = place + shifts(r, c);
            double difference = cell_distance(reference, place, frame, there);
            // Noise misleads the matching here: the frame's transform is the better guess.
            if (transformed && mean <= dark) {
                if (const auto predicted = predicted_place(h, place, frame.size())) {
                    const double other = cell_distance(reference, place, frame, *predicted);
                    if (other < 1.5 * difference) {
                        difference = other;
                        there = *predicted;
                    }
                }
            }
            const float y = float(place.y) - cy, x = float(place.x) - cx;
            const float variance = (mean * a + b) * ((y * y + x * x) * radial + 1);
            weights(r, c) = variance / (variance + float(difference / 256));
            shifts(r, c) = there;
        }
}
}

void brivex_weight(qm_brivex_work& work) {
    const brivex_weight_body body(work);
    body.brivex_block_means();
    work.count = each_in_turn(1, work.count, [&](int i) { body.brivex_weight_frame(size_t(i)); }, work.deadline);
}
