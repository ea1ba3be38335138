// Every pixel where it is, with the chroma of its pair or block.
#include "ops/camera/geometry.h"

namespace ops {
namespace {
// With a step that the compiler knows, the loops become vector code.
template <int step> void spread(const uint8_t* from, bool twice, ptrdiff_t samples, uint8_t* __restrict to) {
    if (twice)
        for (ptrdiff_t i = 0; i < samples; ++i) to[2 * i] = to[2 * i + 1] = from[i * step];
    else
        for (ptrdiff_t i = 0; i < samples; ++i) to[i] = from[i * step];
}
}

void spread_row(const Component& component, const uint8_t* row, int first, int count, uint8_t* to) {
    const int shift = component.shift_x;
    const auto sample = [&](int x) { return row + component.column((first + x) >> shift); };
    int x = 0;
    if (first & shift) to[x++] = *sample(0);              // the second of a pair
    const int samples = std::max(0, std::min((count - x) >> shift, component.columns - ((first + x) >> shift)));
    const auto whole_samples = component.step == 1 ? spread<1> : component.step == 2 ? spread<2> : spread<4>;
    whole_samples(sample(x), shift != 0, samples, to + x);
    for (x += samples << shift; x < count; ++x) to[x] = *sample(x);
}

void at_same_size(const Picture& picture, const RowSink& sink) {
    ComponentRows spread_from = {};                       // two rows of a 4:2:0 image share their chroma
    for (int n = 0; n < picture.items; ++n)
        for (int y = 0; y < picture.height; ++y) {
            ComponentRows rows = sink.rows(n, y);
            for (size_t c = 0; c < rows.size(); ++c) {
                const Component& component = picture.components[c];
                uint8_t* const source = component.row(n, y >> component.shift_y);
                if (component.step == 1 && component.shift_x == 0) rows[c] = source;
                else if (source != spread_from[c]) spread_row(component, source, 0, picture.width, rows[c]);
                spread_from[c] = source;
            }
            sink.convert(n, y, rows);
        }
}
}
