#include "dkr/deghost/mask_regions.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

namespace {
constexpr size_t most_beginnings = 255;

const cv::Mat& cross() {
    static const cv::Mat element = cv::getStructuringElement(cv::MORPH_CROSS, {3, 3});
    return element;
}

// Regions while it isn't known yet which of them join further down. Each leads to the first one that it has met.
class Beginnings {
public:
    // Labels count from 1; 0 when there are too many.
    int begin() {
        if (first_.size() == most_beginnings) return 0;
        first_.push_back(int(first_.size()) + 1);
        return first_.back();
    }
    int root(int label) const {
        while (first_[label - 1] != label) label = first_[label - 1];
        return label;
    }
    int join(int a, int b) {
        const int to = std::min(root(a), root(b));
        return first_[root(a) - 1] = first_[root(b) - 1] = to;
    }
    // The region of each label, without gaps.
    std::vector<int> numbers() const {
        std::vector<int> numbers = {0};
        int regions = 0;
        for (int label = 1; label <= int(first_.size()); ++label) numbers.push_back(root(label) == label ? ++regions : numbers[root(label)]);
        return numbers;
    }

private:
    std::vector<int> first_;
};

template <class Choice> void paint(cv::Mat1b& mask, uint8_t level, const _tag_RegionLabels& regions, Choice&& chosen) {
    for (int y = 0; y < mask.rows; ++y)
        for (int x = 0; x < mask.cols; ++x)
            if (const int label = regions.labels(y, x); label && chosen(label)) mask(y, x) = level;
}
}

void mask_erode(cv::Mat1b& mask, int passes) { cv::erode(mask, mask, cross(), {-1, -1}, passes); }
void mask_dilate(cv::Mat1b& mask, int passes) { cv::dilate(mask, mask, cross(), {-1, -1}, passes); }

_tag_RegionLabels region_label(const cv::Mat1b& mask, int connectivity) {
    const int reach = connectivity == 4 ? 0 : 1;
    _tag_RegionLabels found = {.labels = cv::Mat1s::zeros(mask.size()), .areas = {}};
    Beginnings beginnings;
    for (int y = 0; y < mask.rows; ++y)
        for (int end = mask.cols; end > 0;) {        // runs of set pixels, from right to left
            if (mask(y, end - 1) != 255) {
                --end;
                continue;
            }
            int start = end - 1;
            while (start > 0 && mask(y, start - 1) == 255) --start;
            int label = 0;
            if (y > 0)
                for (int x = std::max(start - reach, 0); x < std::min(end + reach, mask.cols); ++x)
                    if (const int above = found.labels(y - 1, x)) label = label ? beginnings.join(label, above) : beginnings.root(above);
            if (!label) label = beginnings.begin();
            std::fill(&found.labels(y, start), &found.labels(y, start) + (end - start), int16_t(label));
            end = start;
        }

    const std::vector<int> numbers = beginnings.numbers();
    found.areas.resize(size_t(std::ranges::max(numbers)) + 1);
    for (int16_t& label : found.labels) {
        label = int16_t(numbers[label]);
        ++found.areas[label];
    }
    return found;
}

void region_remove_small(const _tag_RegionLabels& regions, cv::Mat1b& mask, int least_area) {
    paint(mask, 0, regions, [&](int label) { return regions.areas[label] < least_area; });
}

void region_grow_overlap(const _tag_RegionLabels& regions, cv::Mat1b& mask, const _tag_RegionLabels& others, int least_area) {
    std::vector<bool> meets(others.areas.size());
    for (int y = 0; y < mask.rows; ++y)
        for (int x = 0; x < mask.cols; ++x)
            if (const int label = regions.labels(y, x); label && regions.areas[label] >= least_area) meets[others.labels(y, x)] = true;

    cv::Mat1b grown = cv::Mat1b::zeros(mask.size());
    paint(grown, 255, others, [&](int label) { return meets[label]; });
    mask_dilate(grown, 2);
    grown.row(mask.rows - 1) = uint8_t(0);
    mask |= grown;
}

void region_fill_holes(cv::Mat1b& mask, int largest_area) {
    const _tag_RegionLabels holes = region_label(mask == 0, 4);
    paint(mask, 255, holes, [&](int label) { return holes.areas[label] <= largest_area; });
}
