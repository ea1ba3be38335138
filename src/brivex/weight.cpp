// How much each block of each frame counts: 1 where it agrees with the reference, less the more the difference stands
// out from the noise that the sensor's model expects there.
#include <cmath>

#include "brivex/core.h"
#include "brivex/work.h"
#include "common/block_distance.h"
#include "common/view.h"

namespace {
struct brivex_weight_body {
    explicit brivex_weight_body(qm_brivex_work& work);
    void brivex_block_means() const;
    void brivex_weight_frame(size_t i) const;

    uint32_t distance(cv::Point place, const InS16& frame, cv::Point there) const {
        return squared_difference<16>(&reference(place.y, place.x), reference.pitch, &frame(there.y, there.x), frame.pitch);
    }

    qm_brivex_work& work;
    InS16 reference;
    View<cv::Point> places;
    float cy, cx, radial;     // centre of the image; what the squared distance from it adds to the variance
    float a, b;               // variance = a × mean + b, on the luminance's scale
};

brivex_weight_body::brivex_weight_body(qm_brivex_work& work) : work(work), reference(work.luma[0]), places(work.matchgrid[0]) {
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
        for (int c = 0; c < means.cols; ++c) {
            const InS16 block = reference.part({places(r, c), cv::Size(16, 16)});
            int sum = 0;
            for (int y = 0; y < 16; ++y)
                for (int x = 0; x < 16; ++x) sum += block(y, x);
            means(r, c) = float(sum) * (1 / 256.0f);
        }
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
            double difference = distance(place, frame, there);
            if (transformed && mean <= dark) {   // noise misleads the matching here: the frame's transform is the better guess
                const double x = place.x + 8, y = place.y + 8, q = 1 / (h(2, 2) + h(2, 0) * x + h(2, 1) * y);
                const double far_x = place.x + std::rint(q * (h(0, 2) + h(0, 0) * x + h(0, 1) * y) - x);
                const double far_y = place.y + std::rint(q * (h(1, 2) + h(1, 0) * x + h(1, 1) * y) - y);
                if (far_x >= 0 && far_x <= frame.cols - 16 && far_y >= 0 && far_y <= frame.rows - 16) {
                    const cv::Point predicted{int(far_x), int(far_y)};
                    const double other = distance(place, frame, predicted);
                    if (other < 1.5 * difference) {
                        difference = other;
                        there = predicted;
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
