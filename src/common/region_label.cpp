/*
 * Finds connected regions in two passes over runs, the unbroken stretches of foreground in a row.
 * The first pass gives a run a provisional label from the row above or begins a new one, and joins
 * labels that turn out to touch. The second replaces them with final numbers without gaps while it
 * sums up areas and boxes. QHDRP_FilterRegions works on that result and relies on labels and
 * indices agreeing.
 */
#include "common/region_label.h"

#include <algorithm>
#include <climits>

#include "common/check.h"

namespace {
// Regions while it isn't known yet which of them join further down. Each leads to the first one that it has met.
class Beginnings {
public:
    explicit Beginnings(int most) : most_(size_t(most)) {}

    // Labels count from 1; 0 when there are too many.
    int begin() {
        if (first_.size() == most_) return 0;
        first_.push_back(int(first_.size()) + 1);
        return first_.back();
    }
    int root(int label) const {
        while (first_[label - 1] != label) label = first_[label - 1];
        return label;
    }
    // The smaller root wins, so a label never leads to a larger one. numbers() counts on that: a
    // root has its number before the labels that lead to it.
    int join(int a, int b) {
        const int to = std::min(root(a), root(b));
        return first_[root(a) - 1] = first_[root(b) - 1] = to;
    }
    // The region of each label, without gaps.
    std::vector<int> numbers() const {
        // The entry for label 0 also gives region_label a maximum to take when nothing was found.
        // With first_ = {1, 2, 1} the result is {0, 1, 2, 1}.
        std::vector<int> numbers = {0};
        int regions = 0;
        for (int label = 1; label <= int(first_.size()); ++label)
            numbers.push_back(root(label) == label ? ++regions : numbers[root(label)]);
        return numbers;
    }

private:
    size_t most_;
    std::vector<int> first_;
};

struct Run {
    int y, start, end;   // the end lies just outside
    int label;
};

void add(const Run& run, _tag_RegionInfo& region) {
    region.area += run.end - run.start;
    region.xmin = std::min(region.xmin, run.start);
    region.ymin = std::min(region.ymin, run.y);
    region.xmax = std::max(region.xmax, run.end - 1);
    region.ymax = std::max(region.ymax, run.y);
}
}

_tag_RegionLabels region_label(const cv::Mat1b& mask, int connectivity, uint8_t foreground, int capacity) {
    // Labels are stored as int16_t, so the largest, capacity − 1, must fit.
    INVARIANT(capacity >= 1 && capacity - 1 <= INT16_MAX);
    const int reach = connectivity == 4 ? 0 : 1;
    _tag_RegionLabels found = {.regions = {}, .labels = cv::Mat1s::zeros(mask.size())};
    const auto paint = [&](const Run& run, int label) {
        std::fill_n(&found.labels(run.y, run.start), run.end - run.start, int16_t(label));
    };

    Beginnings beginnings(capacity - 1);
    std::vector<Run> runs;
    for (int y = 0; y < mask.rows; ++y)
        for (int end = mask.cols; end > 0;) {
            if (mask(y, end - 1) != foreground) {
                --end;
                continue;
            }
            int start = end - 1;
            while (start > 0 && mask(y, start - 1) == foreground) --start;
            int label = 0;
            // With a reach of 1, a run over columns 5 to 7 looks at 4 to 8 above; with 0, at 5 to
            // 7.
            for (int x = std::max(start - reach, 0); y > 0 && x < std::min(end + reach, mask.cols); ++x)
                if (const int above = found.labels(y - 1, x))
                    label = label ? beginnings.join(label, above) : beginnings.root(above);
            if (!label) label = beginnings.begin();
            // Painted at once, since the next row reads these labels. A run without a label isn't
            // recorded, so the second pass never meets label 0.
            if (label) paint(runs.emplace_back(Run{y, start, end, label}), label);
            end = start;
        }

    const std::vector<int> numbers = beginnings.numbers();
    for (int index = 0, count = std::ranges::max(numbers); index < count; ++index)
        found.regions.push_back({.area = 0, .index = index, .xmin = INT_MAX, .ymin = INT_MAX, .xmax = 0, .ymax = 0});
    for (const Run& run : runs) {
        _tag_RegionInfo& region = found.regions[size_t(numbers[size_t(run.label)] - 1)];
        add(run, region);
        paint(run, region.label());
    }
    return found;
}

void QHDRP_FilterRegions(_tag_RegionLabels& found, const RegionLimits& limits) {
    std::vector<int16_t> new_label(found.regions.size() + 1);
    std::erase_if(found.regions, [&](const _tag_RegionInfo& region) {
        const cv::Size box = region.box().size();
        return region.area < limits.minArea || region.area > limits.maxArea ||
               std::min(box.width, box.height) <= limits.minSide || std::max(box.width, box.height) > limits.maxSide;
    });
    // label() still gives the old number here, so it must be read before the index changes. If the
    // second of three regions went, new_label is {0, 1, 0, 2} and that region's pixels become 0.
    for (int index = 0; _tag_RegionInfo& region : found.regions) {
        new_label[size_t(region.label())] = int16_t(index + 1);
        region.index = index++;
    }
    for (int16_t& label : found.labels) label = new_label[size_t(label)];
}
