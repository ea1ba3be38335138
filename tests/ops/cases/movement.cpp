#include "ops/movement/movement.h"

#include "case.h"

namespace {
// Bytes come in different ranges and leave in a third, which may clip.
Case joined(std::string name, Dimension axis, int more, std::optional<Range> range = {}) {
    return {name, real_and_bytes, [=](Net& n) {
        Shape second = {2, 5, 4, 7};
        const Value x = n.input(second);
        second[axis] = more;
        const Value y = n.input(second);
        n.tolerance = is_quantised(n.type);
        return n.made(concat(n.b, {x, y}, axis), [&](int i, int c, int h, int w) {
            Shape place = {i, c, h, w};
            const bool beyond = place[axis] >= x.shape[axis];
            if (beyond) place[axis] -= x.shape[axis];
            return (beyond ? y : x)(place.n, place.c, place.h, place.w);
        }, range);
    }};
}

Case spread(std::string name, int block, DepthOrder order) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 5 * block * block, 3, 5});
        return n.moved(depth_to_space(n.b, x, block, order), [&](int i, int c, int h, int w) {
            const int place = h % block * block + w % block;
            return x(i, order == DepthOrder::blocks_first ? place * 5 + c : c * block * block + place, h / block, w / block);
        });
    }};
}
}

Cases movement_cases() {
    return {
        joined("joined channels", dim_c, 2),
        joined("joined rows", dim_h, 3),
        joined("joined columns", dim_w, 33),
        joined("joined into a range that clips", dim_c, 3, Range{-0.2f, 0.4f}),
        {"joined with a constant", real_types, [](Net& n) {
             const Value x = n.input({2, 2, 3, 3});
             const Floats added = n.numbers(18), slopes = n.numbers(4);
             const ConcatOptions o = {.constant = added, .constant_shape = {1, 2, 3, 3}, .act = Act::prelu, .slopes = slopes};
             return n.made(concat(n.b, {x}, dim_c, o), [&](int i, int c, int y, int w) {
                 return activated(c < 2 ? x(i, c, y, w) : added[size_t(9 * (c - 2) + 3 * y + w)], Act::prelu, slopes[size_t(c)]);
             });
         }},
        {"three joined across two seams", real_types, [](Net& n) {
             const Value x = n.input({2, 2, 3, 6}), y = n.input({2, 2, 3, 5}), z = n.input({2, 2, 3, 6});
             const Floats slopes = n.numbers(2);
             return n.made(concat(n.b, {x, y, z}, dim_w, {.act = Act::prelu, .slopes = slopes}), [&](int i, int c, int h, int w) {
                 return activated(w < 6 ? x(i, c, h, w) : w < 11 ? y(i, c, h, w - 6) : z(i, c, h, w - 11), Act::prelu, slopes[size_t(c)]);
             });
         }},
        {"shuffled", real_and_bytes, [](Net& n) {
             const Value x = n.input({2, 12, 3, 5});
             return n.moved(shuffle_channel(n.b, x, 4), [&](int i, int c, int h, int w) { return x(i, c % 4 * 3 + c / 4, h, w); });
         }},
        spread("channels to blocks of 2", 2, DepthOrder::blocks_first),
        spread("channels to blocks of 3", 3, DepthOrder::channels_first),
    };
}
