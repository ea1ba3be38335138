/*
 * Returns a net's input as its result with no layer between, so that the way in and out must keep
 * each type exactly.
 */
#include "case.h"

namespace {
Case passed_through(std::string name, std::vector<DataType> types, Shape shape) {
    return {name, types, [=](Net& n) {
        const Value x = n.input(shape);
        return n.moved(x, [&](int i, int c, int h, int w, int z) { return x(i, c, h, w, z); });
    }};
}
}

Cases edges_cases() {
    return {
        passed_through("in and out", {DataType::f32, DataType::f16, DataType::u8, DataType::i16}, {2, 5, 3, 7}),
    };
}
