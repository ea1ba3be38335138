// What a wide window costs the guided filter at 12 megapixels, against a narrow one.
#include "burst/guided_filter.h"

#include "bench.h"
#include "burst/byte_channels.h"

int main() {
    cv::Mat1b guide(3000, 4000), input(guide.size()), output(guide.size());
    cv::randu(guide, 0, 256);
    cv::randu(input, 0, 128);
    const auto filter = [&](int radius) {
        QHDRP_GuidedFilter(nullptr, gray_image(In8(guide)), gray_image(In8(input)), radius, nullptr,
                           gray_image(Out8(output)), 1e-6);
    };
    compare("guided filter, radius 90", [&] { filter(90); }, "radius 4", [&] { filter(4); });
}
