// Sums over a square window around each pixel, of several terms at once, row by row from the top. The cost is the same
// for every radius, and only the rows of one window are kept.
//
//     WindowSums<Terms<uint32_t, 2>, uint8_t> windows(memory, radius, area, image);
//     for (int y = area.y; y < area.br().y; ++y) {
//         windows.next_row(load_row, [](uint8_t v) { return Terms<uint32_t, 2>{v, uint32_t(v * v)}; });
//         ... windows[x] ...
//     }
#pragma once
#include <array>

#include "burst/plane_buffer.h"
#include "common/box_mean.h"

// Unsigned, so that running sums may wrap around.
template <class Sum, size_t count> struct Terms : std::array<Sum, count> {
    Terms& operator+=(const Terms& other) {
        for (size_t i = 0; i < count; ++i) (*this)[i] += other[i];
        return *this;
    }
    friend Terms operator-(Terms from, const Terms& other) {
        for (size_t i = 0; i < count; ++i) from[i] -= other[i];
        return from;
    }
};

template <class Sums, class Pixel> class WindowSums {
public:
    // For the pixels of the area, which lies within the bounds. Beyond the bounds the pixels at them repeat.
    WindowSums(MemMgrHandle memory, int radius, cv::Rect area, cv::Rect bounds)
        : radius_(radius), area_(area),
          read_((area - cv::Point(radius, radius) + cv::Size(2 * radius, 2 * radius)) & bounds),
          y_(area.y), loaded_(read_.y),
          ring_(memory, {read_.width, std::min(2 * radius + 2, read_.height)}),
          columns_(memory, size_t(read_.width)), running_(memory, size_t(area.width + 2 * radius + 1)) {
        std::ranges::fill(columns_, Sums{});
        running_[0] = {};
    }

    // load(y, left, pixels) fills a row from column `left` on. It is asked for each row once, in order, and at most a
    // radius ahead. terms(pixel) is what a pixel adds.
    template <class Load, class TermsOf> void next_row(Load&& load, TermsOf&& terms) {
        for (; loaded_ <= nearest(y_ + radius_); ++loaded_) load(loaded_, read_.x, row(loaded_));
        const std::span<Sums> columns(columns_.data(), columns_.size());
        if (y_ == area_.y) {
            for (int y = y_ - radius_; y <= y_ + radius_; ++y) {
                const std::span<Pixel> entering = row(y);
                for (size_t x = 0; x < columns.size(); ++x) columns[x] += terms(entering[x]);
            }
        } else {
            const std::span<Pixel> entering = row(y_ + radius_), leaving = row(y_ - radius_ - 1);
            for (size_t x = 0; x < columns.size(); ++x) columns[x] += terms(entering[x]) - terms(leaving[x]);
        }
        const int before = radius_ - (area_.x - read_.x), behind = radius_ - (read_.br().x - area_.br().x);
        running_sums<Sums>(columns, before, behind, [&](size_t at, const Sums& sums) { running_[at] = sums; });
        ++y_;
    }

    // x counts from the area's left.
    Sums operator[](int x) const { return running_[size_t(x + 2 * radius_ + 1)] - running_[size_t(x)]; }

private:
    int nearest(int y) const { return std::clamp(y, read_.y, read_.br().y - 1); }
    std::span<Pixel> row(int y) const { return ring_.row(nearest(y) % ring_.rows); }

    int radius_;
    cv::Rect area_, read_;
    int y_, loaded_;              // the next row to sum, and the next one to load
    PlaneBuffer<Pixel> ring_;
    Buffer<Sums> columns_;        // over the rows of the window
    Buffer<Sums> running_;        // of those, from the left
};
