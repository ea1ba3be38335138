// Lays the weighted cells of all frames over one another. What weight a frame lacks goes to the reference.
//
// Up to four cells cover a pixel, faded by their windows. They are the same for a run of eight pixels in a row, so the
// work goes run by run. It writes in place: a pixel reads the reference at its own place only.
#include <array>

#include "common/cells.h"
#include "raw_mf/luminary.h"
#include "raw_mf/mf_impl.h"

namespace {
constexpr size_t run_samples = 4 * cell_step;
using Run = std::array<float, run_samples>;

// A cell's part in eight pixels along one axis.
struct Cover {
    int cell;        // its row or column
    int offset;      // px from its edge to the first of the eight
    Run window;      // four times for each of them
};

// For every eight pixels of an axis: two cells that fade into each other, or at either end a single one in full.
std::vector<std::vector<Cover>> covers_along(int cells) {
    Run rising, falling, full;
    for (size_t k = 0; k < run_samples; ++k) {
        rising[k] = float(cell_window(int(k / 4)));
        falling[k] = float(cell_window(cell_step + int(k / 4)));
        full[k] = 1;
    }
    std::vector<std::vector<Cover>> covers = {{{0, 0, full}}};
    for (int i = 1; i < cells; ++i) covers.push_back({{i - 1, cell_step, falling}, {i, 0, rising}});
    covers.push_back({{cells - 1, cell_step, full}});
    return covers;
}

struct Frame {
    InSites planes;
    View<const cv::Point> places;
    InF weights;
};

// All frames' pixels at an offset into a cell, with weights that add up to the number of frames.
Run weighted_sum(std::span<const Frame> others, const Run& reference, cv::Point cell, cv::Point offset) {
    Run sum = {};
    float given = 0;
    for (const Frame& frame : others) {
        const cv::Point at = frame.places(cell.y, cell.x) + offset;
        const float weight = frame.weights(cell.y, cell.x);
        const int16_t* const samples = reinterpret_cast<const int16_t*>(&frame.planes(at.y, at.x));
        for (size_t k = 0; k < run_samples; ++k) sum[k] += weight * samples[k];
        given += weight;
    }
    const float left = float(others.size() + 1) - given;
    for (size_t k = 0; k < run_samples; ++k) sum[k] += left * reference[k];
    return sum;
}

// To the nearest count, and no lower than 0.
void store(const Run& total, float factor, int16_t* out) {
    const auto rounded = [&](size_t k) { return cv::v_round(cv::v_load(&total[k]) * cv::v_setall_f32(factor)); };
    for (size_t k = 0; k < run_samples; k += 8)
        cv::v_store(out + k, cv::v_max(cv::v_pack(rounded(k), rounded(k + 4)), cv::v_setzero_s16()));
}
}

void MF_Impl::Summary() {
    std::vector<Frame> others;
    for (size_t i = 1; i < cnPlanes.size(); ++i) others.push_back({cnPlanes[i], fields[i], weights[i]});
    const auto down = covers_along(fields[0].rows), across = covers_along(fields[0].cols);
    const OutSites fused = cnPlanes[0];
    const float to_mean = 1 / float(frameCount);

    parallel_rows(fused.rows, [&](int y) {
        const int within = y % cell_step;
        int16_t* samples = reinterpret_cast<int16_t*>(&fused(y, 0));
        for (const std::vector<Cover>& columns : across) {
            Run own, total = {};
            std::copy_n(samples, run_samples, own.begin());
            for (const Cover& row : down[size_t(y / cell_step)])
                for (const Cover& column : columns) {
                    const cv::Point cell(column.cell, row.cell), offset(column.offset, row.offset + within);
                    const Run sum = weighted_sum(others, own, cell, offset);
                    const float fade = row.window[size_t(4 * within)];
                    for (size_t k = 0; k < run_samples; ++k) total[k] += fade * column.window[k] * sum[k];
                }
            store(total, to_mean, samples);
            samples += run_samples;
        }
    });
}
