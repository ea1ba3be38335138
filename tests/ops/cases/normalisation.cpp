#include "ops/normalisation/normalisation.h"

#include "case.h"

namespace {
// Values lie far apart, and far from 0: without their largest taken off, the exponentials overflow.
Case soft_maximum(std::string name, Dimension axis, int width = 9) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 5, 7, width}, {.range = Range{60, 100}});
        return n.made(softmax(n.b, x, axis), [&](int item, int c, int h, int w) {
            double sum = 0;
            for (int i = 0; i < x.shape[axis]; ++i)
                sum += std::exp(double(x(item, axis == dim_c ? i : c, axis == dim_h ? i : h, axis == dim_w ? i : w)));
            return std::exp(double(x(item, c, h, w))) / sum;
        });
    }, {no_halves_on_cpu}};
}
}

Cases normalisation_cases() {
    return {
        soft_maximum("softmax of channels", dim_c),
        soft_maximum("softmax of rows", dim_h),
        soft_maximum("softmax of columns", dim_w),
        soft_maximum("softmax of many columns", dim_w, 133),
    };
}
