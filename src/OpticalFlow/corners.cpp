/*
 * Picks corners from two gradient images, one row of grid cells at a time. A shared buffer
 * receives the corner strength of that row's pixels, then each cell repeatedly offers its
 * strongest pixel to the list gathered so far. The list adds it, puts it in the place of a weaker
 * corner or refuses it, and responses around it or in the whole cell are cleared before the next
 * pick. The buffer is overwritten for the next row of cells, so only the list connects them.
 */
#include "OpticalFlow/corners.h"

#include "common/buffer.h"

namespace {
// Both limits ask the same, as weaker_direction gives twice the smaller eigenvalue: 306 = 2 * 153.
// That eigenvalue can't exceed a or c.
constexpr int least_energy = 153, least_strength = 306;
// Gradients reach -128, so nine products add up to 147456 at most, and the doubled mixed sum to
// 294912.
static_assert(2 * 9 * 128 * 128 < (1u << 31) / (217 + 145));   // 3 x 3 products don't overflow weaker_direction

// How strong a corner each pixel of some rows is; 0: none. Row `top` of the image comes first.
void calcHarrisMinEigenValue3x3(View<const int8_t> gradient_x, View<const int8_t> gradient_y, int top,
                                View<uint32_t> response) {
    const int width = gradient_x.cols, height = gradient_x.rows;
    INVARIANT(width > 2 && height > 2);
    std::vector<int32_t> xx(size_t(width) + 2), xy(xx), yy(xx);   // sums of three rows, the outer columns twice
    for (int y = top; y < top + response.rows; ++y) {
        // At the image's edge the outermost row counts twice: y = 0 uses rows 0, 0 and 1.
        // Elsewhere rows outside the response are read too, so rows of cells join without a seam.
        const int rows[] = {std::max(y - 1, 0), y, std::min(y + 1, height - 1)};
        const int8_t* const dx[] = {&gradient_x(rows[0], 0), &gradient_x(rows[1], 0), &gradient_x(rows[2], 0)};
        const int8_t* const dy[] = {&gradient_y(rows[0], 0), &gradient_y(rows[1], 0), &gradient_y(rows[2], 0)};
        for (int x = 0; x < width; ++x) {
            xx[x + 1] = dx[0][x] * dx[0][x] + dx[1][x] * dx[1][x] + dx[2][x] * dx[2][x];
            xy[x + 1] = dx[0][x] * dy[0][x] + dx[1][x] * dy[1][x] + dx[2][x] * dy[2][x];
            yy[x + 1] = dy[0][x] * dy[0][x] + dy[1][x] * dy[1][x] + dy[2][x] * dy[2][x];
        }
        for (std::vector<int32_t>* const sums : {&xx, &xy, &yy}) {
            sums->front() = (*sums)[1];
            sums->back() = (*sums)[width];
        }
        for (int x = 0; x < width; ++x) {
            const int a = xx[x] + xx[x + 1] + xx[x + 2];
            const int b = xy[x] + xy[x + 1] + xy[x + 2];
            const int c = yy[x] + yy[x + 1] + yy[x + 2];
            const int strength = weaker_direction(a, b, c);
            const bool weak = a < least_energy || c < least_energy || strength < least_strength;
            // With a = 400, b = 0, c = 300 the strength is 700 - 100 = 600 and the response 300,
            // the smaller eigenvalue.
            response(y - top, x) = weak ? 0 : uint32_t(strength) >> 1;
        }
    }
}

struct Corner {
    cv::Point at;
    uint32_t response;
};

// One cell of the grid. What is cleared in it won't be picked any more.
struct Cell {
    cv::Rect area;
    View<uint32_t> responses;   // of its rows, over the whole width of the image

    // Takes an image row and is indexed by image column: only the rows are relative to the cell.
    uint32_t* row(int y) const { return &responses(y - area.y, 0); }

    // The first one where several are equal. A response of 0: nothing is left.
    Corner strongest() const {
        Corner best = {area.tl(), 0};
        for (int y = area.y; y < area.br().y; ++y) {
            const uint32_t *const from = row(y) + area.x, *const to = from + area.width;
            uint32_t most = 0;
            for (const uint32_t* response = from; response != to; ++response) most = std::max(most, *response);
            // The place is searched only in a row that beats the best so far; the strict
            // comparison keeps the topmost, std::find the leftmost.
            if (most > best.response) best = {{area.x + int(std::find(from, to, most) - from), y}, most};
        }
        return best;
    }

    void clear_disc(cv::Point centre, int radius) const {
        // Neighbouring cells keep their responses; addFeaturePoint settles conflicts with them
        // once they are picked.
        const cv::Rect disc = area & cv::Rect(centre.x - radius, centre.y - radius, 2 * radius + 1, 2 * radius + 1);
        for (int y = disc.y; y < disc.br().y; ++y) {
            const int dy = y - centre.y, rest = radius * radius - dy * dy;
            uint32_t* const response = row(y);
            // Strictly inside the circle, like the test in addFeaturePoint: with radius 3 a pixel
            // 2 away goes (4 < 9), one 3 away stays.
            for (int x = disc.x; x < disc.br().x; ++x)
                response[x] = (x - centre.x) * (x - centre.x) < rest ? 0 : response[x];
        }
    }

    void clear() const {
        for (int y = area.y; y < area.br().y; ++y) std::fill_n(row(y) + area.x, area.width, 0);
    }
};

void addFeaturePoint(std::vector<Corner>& corners, const Corner& found, const Cell& cell, const CornerGrid& grid) {
    auto place = std::ranges::find_if(corners, [&](const Corner& other) {
        const cv::Point apart = found.at - other.at;
        return apart.dot(apart) < grid.distance * grid.distance;
    });
    if (place != corners.end()) {
        // The kept corner is nearer than the distance, so the disc around it covers the refused
        // pixel and the next pick differs.
        if (place->response >= found.response) return cell.clear_disc(place->at, grid.distance);
    } else if (int(corners.size()) < grid.maxPoints) {
        place = corners.insert(place, found);
    } else {
        // The list is full, so a newcomer can only replace the weakest. It is empty here only when
        // maxPoints is 0 or less.
        place = std::ranges::min_element(corners, {}, &Corner::response);
        // When it finds no place, the others of its cell are weaker still.
        if (place == corners.end() || place->response >= found.response) return cell.clear();
    }
    *place = found;
    cell.clear_disc(found.at, grid.distance);
}
}

std::vector<cv::Point> detectHarrisFeatures(MemMgrHandle memory, View<const int8_t> gradient_x,
                                            View<const int8_t> gradient_y, const CornerGrid& grid) {
    const cv::Rect area = grid.area;
    if (area.empty() || grid.rows < 1 || grid.columns < 1) return {};
    // Where cell i begins: the first ones are larger by a pixel when the division leaves a rest.
    const auto start = [](int length, int cells, int i) { return i * (length / cells) + std::min(i, length % cells); };
    // Ten pixels in three cells begin at 0, 4 and 7. No cell is higher than the first, so its
    // height suffices for the buffer.
    const int width = gradient_x.cols, highest = start(area.height, grid.rows, 1);
    const Buffer<uint32_t> responses(memory, size_t(width) * size_t(highest));   // of one row of cells

    std::vector<Corner> corners;
    for (int row = 0; row < grid.rows; ++row) {
        const int top = area.y + start(area.height, grid.rows, row);
        const int bottom = area.y + start(area.height, grid.rows, row + 1);
        const View<uint32_t> response(responses.data(), bottom - top, width);
        calcHarrisMinEigenValue3x3(gradient_x, gradient_y, top, response);
        for (int column = 0; column < grid.columns; ++column) {
            const int left = area.x + start(area.width, grid.columns, column);
            const int right = area.x + start(area.width, grid.columns, column + 1);
            const Cell cell = {{left, top, right - left, bottom - top}, response};
            // Counts picks, not corners gained: a refused one uses up a turn too.
            for (int pick = 0; pick < grid.pointsPerCell; ++pick) {
                const Corner found = cell.strongest();
                if (!found.response) break;
                addFeaturePoint(corners, found, cell, grid);
            }
        }
    }
    std::vector<cv::Point> points;
    for (const Corner& corner : corners) points.push_back(corner.at);
    return points;
}
