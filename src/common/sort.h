// Sorts a vector so that equal elements keep their order. std::stable_sort does the same, but the C++ library of the
// cross build makes it call a function that C++17 has deprecated.
//
//     sort_keeping_order(corners, [](const Corner& a, const Corner& b) { return a.response > b.response; });
#pragma once
#include <algorithm>
#include <numeric>
#include <vector>

template <class T, class Before> void sort_keeping_order(std::vector<T>& values, Before before) {
    std::vector<size_t> order(values.size());
    std::iota(order.begin(), order.end(), size_t{0});
    std::ranges::sort(order, [&](size_t a, size_t b) {
        return a < b ? !before(values[b], values[a]) : before(values[a], values[b]);
    });
    std::vector<T> sorted;
    sorted.reserve(values.size());
    for (const size_t i : order) sorted.push_back(std::move(values[i]));
    std::ranges::move(sorted, values.begin());
}
