/*
 * Moves elements between two strided views in three ways. The first wants equal shapes and leaves
 * the work to copy(). The second pairs elements by their position in counting order, and goes from
 * run to run of evenly spaced elements. The third cuts D, H and W in turn into stretches until
 * plain copies are left.
 */
#include "ops/movement/rearrange.h"

#include <cstring>
#include <span>

namespace ops {
namespace {
// A view's elements in their order, as runs within which they lie equally far apart.
class Walk {
public:
    // Joins axes from the inside out while each one carries on the spacing of those before. Dense
    // rows of 5 in planes of 4 rows join into 20; rows of 5 that lie 8 apart stay runs of 5. An
    // axis of length 1 is skipped, as its step is never taken.
    explicit Walk(const TensorView& view) : view(view) {
        for (const Dimension axis : inner_first) {
            if (view.shape[axis] == 1) continue;
            if (run == 1) step = view.step[axis];
            if (view.step[axis] != run * step) break;
            run *= view.shape[axis];
        }
    }

    ptrdiff_t rest_of_run(ptrdiff_t element) const { return run - element % run; }
    // Takes the element's number apart, innermost axis first: in rows of 5, element 7 is column 2
    // of row 1.
    template <class T> T* at(ptrdiff_t element) const {
        T* place = static_cast<T*>(view.data);
        for (const Dimension axis : inner_first) {
            place += element % view.shape[axis] * view.step[axis];
            element /= view.shape[axis];
        }
        return place;
    }

    ptrdiff_t step = 1;

private:
    static constexpr Dimension inner_first[] = {dim_w, dim_h, dim_d, dim_c, dim_n};

    // Only a reference, so the view must outlive the walk.
    const TensorView& view;
    ptrdiff_t run = 1;
};

template <size_t size> void walk_in_step(const Walk& from, const Walk& to, ptrdiff_t elements) {
    using Element = std::array<std::byte, size>;
    for (ptrdiff_t done = 0, count; done < elements; done += count) {
        // Stops at whichever run ends first. Runs of 5 against runs of 3 give counts of 3, 2, 1,
        // 3, 1 and so on.
        count = std::min(from.rest_of_run(done), to.rest_of_run(done));
        const Element* const source = from.at<Element>(done);
        Element* const target = to.at<Element>(done);
        const ptrdiff_t from_step = from.step, to_step = to.step;
        if (from_step == 1 && to_step == 1) std::copy_n(source, count, target);
        else
            for (ptrdiff_t i = 0; i < count; ++i) target[i * to_step] = source[i * from_step];
    }
}

struct ShiftedAxis {
    Dimension axis;
    int64_t before;
};

// Cuts the first axis into stretches that run forward, run backward, repeat one place, or hold the constant.
void fill_stretches(const TensorView& from, const TensorView& to, std::span<const ShiftedAxis> axes, const Border& b) {
    if (axes.empty()) return copy(from, to);
    const Dimension axis = axes[0].axis;
    // The input's index for place i of the target; below 0 the constant belongs there. The offset
    // has 64 bits, hence the clamp before the cast.
    const auto source = [&](int i) {
        const int64_t place = std::clamp<int64_t>(i - axes[0].before, INT32_MIN, INT32_MAX);
        return border_index(b.mode, int(place), from.shape[axis]);
    };
    for (int begin = 0, count; begin < to.shape[axis]; begin += count) {
        // Replicating 3 elements into 7 with 2 before reads 0 0 0 1 2 2 2, which makes stretches
        // of 3, 2 and 2 with steps 0, 1 and 0.
        const int first = source(begin), step = source(begin + 1) - first;
        // The test for 0 or more is needed: where a constant place follows, first + step equals
        // its negative index and would seem to go on.
        const auto goes_on = [&](int i) {
            return first < 0 ? source(begin + i) < 0 : source(begin + i) >= 0 && source(begin + i) == first + i * step;
        };
        for (count = 1; begin + count < to.shape[axis] && goes_on(count);) ++count;
        const TensorView stretch = to.part(axis, begin, count);
        if (first < 0) copy({const_cast<void*>(b.value), to.type, stretch.shape}, stretch);
        else fill_stretches(from.part(axis, first, count, step), stretch, axes.subspan(1), b);
    }
}
}

int copy_exactly(const TensorView& from, const TensorView& to) {
    if (from.shape != to.shape) return tarn_bad_argument;
    copy(from, to);
    return tarn_ok;
}

int copy_in_order(const TensorView& from, const TensorView& to) {
    if (from.shape.elements() != to.shape.elements()) return tarn_bad_argument;
    if (is_outline(to.data)) return tarn_ok;
    const uint32_t size = element_size(to.type);
    // Elements move as bytes of their width, without conversion. Any width but 4 and 2 is taken as
    // 1.
    const auto walk = size == 4 ? walk_in_step<4> : size == 2 ? walk_in_step<2> : walk_in_step<1>;
    walk(Walk(from), Walk(to), ptrdiff_t(to.shape.elements()));
    return tarn_ok;
}

void copy_with_border(const TensorView& from, const TensorView& to, const Border& border) {
    const ShiftedAxis axes[] = {{dim_d, border.front}, {dim_h, border.top}, {dim_w, border.left}};
    fill_stretches(from, to, axes, border);
}
}
