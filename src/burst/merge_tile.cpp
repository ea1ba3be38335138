/*
 * Builds a weighted mean of a burst's frames for one tile, worked out on a copy with margins. The
 * reference enters the sums first with a fixed weight. Each other frame is then warped, brought to
 * the same levels, turned into a guide and compared; the resulting map sets its weight in the sums
 * and its support at half the scale. After the last frame the sums are divided, the inside of the
 * tile is written out, and places with little support are overwritten with a mix of their
 * surroundings. The buffers are reused from tile to tile, so a workspace serves one thread at a
 * time.
 */
#include "burst/merge_tile.h"

#include <algorithm>
#include <cstdlib>

#include "burst/plane_buffer.h"
#include "burst/structure_map.h"
#include "common/bayer_planes.h"
#include "common/box_mean.h"
#include "common/fixed_point.h"

namespace {
constexpr int margin = 8;               // quads: as far as smoothing and weighing look beyond a tile
constexpr int reference_weight = 255;   // as for a frame that agrees fully
constexpr uint32_t most_weight = 256;   // of a frame that is sharper too

// With its margins, and sides that are multiples of 4. What that takes lies outside the picture or, for the last
// tiles, on their near side.
cv::Rect with_margins(cv::Rect tile) {
    // Width 110 at x = 96 needs 2 more: the padded tile begins at 86 and is 128 wide. Support is
    // kept for 4 x 4 quads, which is why the sides must divide by 4.
    const int wider = -tile.width & 3, higher = -tile.height & 3;
    return {tile.x - margin - (tile.x ? wider : 0), tile.y - margin - (tile.y ? higher : 0),
            tile.width + 2 * margin + wider, tile.height + 2 * margin + higher};
}

template <class T> View<T> cut(const Buffer<T>& buffer, int rows, int cols) {
    INVARIANT(size_t(rows) * size_t(cols) <= buffer.size());
    return {buffer.data(), rows, cols};
}

// To 14 bits, with the gain about the black level.
void QHDRP_NormalizeTiles(const MergeWorkRecord& merge, Out16 tile) {
    const int up = 14 - merge.depth;
    // Q10, and holds the shift to 14 bits as well as the gain. For 10 bits, black 64 and gain 2 it
    // is 32768 and the offset 1024, so sample 100 becomes (3276800 − 1048576) >> 10 = 2176, which
    // is 1024 + 2 · (1600 − 1024).
    const int64_t factor = to_int(float(1 << up) * merge.gain * 1024);
    for (int site = 0; site < 4; ++site) {
        const float black = float(merge.black[size_t(site)] << up);
        const int64_t offset = to_int((merge.gain - 1) * black);   // below 0 where it darkens
        // Beyond these, all is black or white. Between them the difference fits into 32 bits, if not the products.
        const auto sample_at = [&](int64_t level) {
            return int(std::clamp<int64_t>(quotient(level << 10, factor), 0, 65534));
        };
        // In the same example sample 32 gives 0 and 544 gives 16384, so the limits are 32 and 545;
        // the last clamp turns what lies above into 16383.
        const int black_until = sample_at(offset), white_from = sample_at(offset + 16384) + 1;
        const uint32_t gain = uint32_t(factor), subtracted = uint32_t(offset << 10);
        const Out16 plane = plane_of(tile, site);
        for (int y = 0; y < plane.rows; ++y)
            for (uint16_t& sample : plane.row(y)) {
                const uint32_t light = uint32_t(std::clamp<int>(sample, black_until, white_from));
                sample = uint16_t(std::clamp(int32_t(light * gain - subtracted) >> 10, 0, 16383));
            }
    }
}

// Undoes the halving in compare_guides. The map stays within 15 of 128, so this is at most 30, and
// a sum over 5 x 5 at most 750.
int difference(int level) { return 2 * std::abs(level - 128); }

// Adds a frame to the sums, weighed by how much it differs around each place, and by its ratio of structure.
void QHDRP_MergeBase(const MergeWorkRecord& merge, In16 frame, In8 map, In8 structure, Out8 differences,
                     View<uint32_t> sums, Out16 weights, uint32_t* scratch) {
    for (int y = 0; y < differences.rows; ++y)
        for (int x = 0; x < differences.cols; ++x) differences(y, x) = uint8_t(difference(map(2 * y, 2 * x)));
    // box_sums still uses the front of the scratch while its callback fills these weights, so they
    // have to lie behind that part.
    uint32_t* const quad_weights = scratch + box_scratch(differences.cols, 2);     // there is room for twice the width
    box_sums(differences, 2, scratch, [&](int y, auto sum) {
        for (int x = 0; x < differences.cols; ++x) {
            const int agreement = merge.weight_lut[std::min<uint32_t>(sum(x), weight_lut_size - 1)];
            // Structure is Q7: 128 leaves an agreement of 255 as it is, and a sharper frame ends
            // at 256. With this cap 16 bits hold the weights of the reference and 255 other
            // frames: 255 + 255 · 256 = 65535.
            const uint32_t weight = std::min(uint32_t(mul_q<7>(agreement, structure(y, x))), most_weight);
            weights(y, x) = uint16_t(weights(y, x) + weight);
            quad_weights[2 * x] = quad_weights[2 * x + 1] = weight;
        }
        for (int site = 0; site < 4; ++site)
            for (int row = 2 * y; row < 2 * y + 2; ++row) {
                const uint16_t* const from = &plane_of(frame, site)(row, 0);
                uint32_t* const to = &plane_of(sums, site)(row, 0);
                for (int x = 0; x < sums.cols; ++x) to[x] += quad_weights[x] * from[x];
            }
    });
}

// Adds a frame's support at half the scale, where noise counts less.
void QHDRP_MergeLevel(const MergeWorkRecord& merge, In8 map, Out8 differences, Out16 support, uint32_t* scratch) {
    for (int y = 0; y < differences.rows; ++y)
        for (int x = 0; x < differences.cols; ++x) {
            // Weights 1, 2, 1 each way, 16 in all. At the near edge −1 is mirrored to 1; the far
            // edge needs nothing, since the sides are multiples of 4 and 4 · x + 1 stays inside.
            const auto row = [&](int at) {
                return map(at, std::abs(4 * x - 1)) + 2 * map(at, 4 * x) + map(at, 4 * x + 1);
            };
            // Smoothed before the sign is dropped, so that 126 beside 130 cancels instead of
            // adding up.
            const int smoothed = (row(std::abs(4 * y - 1)) + 2 * row(4 * y) + row(4 * y + 1) + 8) >> 4;
            differences(y, x) = uint8_t(difference(smoothed));
        }
    box_sums(differences, 2, scratch, [&](int y, auto sum) {
        for (int x = 0; x < differences.cols; ++x) {
            const int score = to_int(float(sum(x)) * merge.strength + 0.5f);
            support(y, x) = uint16_t(support(y, x) + merge.weight_lut[std::min(score, weight_lut_size - 1)]);
        }
    });
}

// The samples of 2 x 2 quads, added up with their weights.
struct QuadSums {
    uint32_t weight = 0;
    uint32_t samples[16] = {};   // site by site

    void add(In16 tile, cv::Point quad, uint32_t by) {
        weight += by;
        // Sample 6 is site 1, second row, first column. QHDRP_RefillBase unpacks the means in the
        // same order.
        for (int i = 0; i < 16; ++i) samples[i] += by * plane_of(tile, i / 4)(quad.y + i / 2 % 2, quad.x + i % 2);
    }
    void limit(uint32_t most) {
        if (weight <= most) return;
        // Weight and samples shrink together, so the mean stays but counts for less once more is
        // added: weight 1000 limited to 100 turns 2000000 into 200000, still a mean of 2000.
        const double factor = double(most) / weight;
        for (uint32_t& sample : samples) sample = uint32_t(sample * factor + 0.5);
        weight = most;
    }
    uint16_t mean(int i) const { return uint16_t((samples[i] + weight / 2) / weight); }
};

// What lies around 2 x 2 quads, weighed by how well the greens match.
QuadSums neighbourhood(const MergeWorkRecord& merge, In16 merged, In8 green, cv::Point quad) {
    QuadSums around;
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) {
            int d = 0;
            for (int y = quad.y; y < quad.y + 2; ++y)
                for (int x = quad.x; x < quad.x + 2; ++x) d += std::abs(green(y + dy, x + dx) - green(y, x));
            // Greens that differ by 1 at each of the 4 places give d = 4. Doubled as in
            // difference() and carried to 25 places that is 50, and 0.8 of it is 40.
            const int score = (8 * ((25 * d + 1) / 2) + 5) / 10;   // 0.8 of the same difference over 5 x 5 places
            around.add(merged, quad + cv::Point(dx, dy), merge.weight_lut[std::min(score, weight_lut_size - 1)]);
        }
    return around;
}

void divide(View<const uint32_t> sums, In16 weights, Out16 merged) {
    for (int site = 0; site < 4; ++site) {
        const View<const uint32_t> from = plane_of(sums, site);
        const Out16 to = plane_of(merged, site);
        for (int y = 0; y < to.rows; ++y)
            for (int x = 0; x < to.cols; ++x) {
                // At least 255, as the weights begin with the reference, so this never divides by
                // 0.
                const uint32_t weight = weights(y / 2, x / 2);
                to(y, x) = uint16_t((from(y, x) + weight / 2) / weight);
            }
    }
}

void write_inside(In16 tile, cv::Rect inside, Out16 out) {
    for (int site = 0; site < 4; site += 2) {
        const In16 left = plane_of(tile, site).part(inside), right = plane_of(tile, site + 1).part(inside);
        for (int y = 0; y < left.rows; ++y) join_row(left.row(y), right.row(y), &out(2 * y + row_of(site), 0));
    }
}

// Where the other frames gave little support, places take a share of what lies around them.
void QHDRP_RefillBase(const MergeWorkRecord& merge, In16 merged, In8 green, In16 support, cv::Rect inside, Out16 out) {
    // Small bursts are judged as if there were 4 other frames: a support of 32 makes 128 for 2 to
    // 5 frames and 256 for 9.
    const int wanted = merge.levels.support * std::max(int(merge.frames.size()) - 1, 4);
    for (int y = 0; y < green.rows; y += 2)
        for (int x = 0; x < green.cols; x += 2) {
            const int found = support(y / 4, x / 4);
            if (found >= wanted || (cv::Rect(x, y, 2, 2) & inside).empty()) continue;
            // Reads merged and writes out, so a refilled place never feeds its neighbours and the
            // order of places doesn't matter.
            QuadSums sums = neighbourhood(merge, merged, green, {x, y});
            // With 256 wanted and 200 found, the surroundings weigh at most 56 against 455 for the
            // place itself. A gap below 16 still lets them weigh up to 16.
            sums.limit(uint32_t(std::max(wanted - found, 16)));
            sums.add(merged, {x, y}, uint32_t(reference_weight + found));
            for (int i = 0; i < 16; ++i) {
                const cv::Point quad(x + i % 2, y + i / 2 % 2);
                if (!inside.contains(quad)) continue;   // the tile begins or ends within the 2 x 2
                out(2 * (quad.y - inside.y) + row_of(i / 4), 2 * (quad.x - inside.x) + column_of(i / 4)) = sums.mean(i);
            }
        }
}
}

TileWorkspace::TileWorkspace(MemMgrHandle memory, cv::Size largest) : capacity(with_margins({{0, 0}, largest}).size()) {
    const size_t quads = size_t(capacity.area());
    reference = {memory, 4 * quads};
    frame = {memory, 4 * quads};
    reference_guide = {memory, 4 * quads};
    guide = {memory, 4 * quads};
    green = {memory, quads};
    map = {memory, quads};
    differences = {memory, quads / 4};
    sums = {memory, 4 * quads};
    weights = {memory, quads / 4};
    support = {memory, quads / 16};
    reference_structure = {memory, quads / 4};
    structure = {memory, quads / 4};
    structure_planes = {memory, 2 * quads};
    scratch = {memory, box_scratch(capacity.width, 2)};
}

int QHDRP_MergeTile(const MergeWorkRecord& merge, cv::Rect tile, TileWorkspace& work) {
    const cv::Rect padded = with_margins(tile), inside(tile.tl() - padded.tl(), tile.size());
    const int rows = padded.height, cols = padded.width, radius = merge.levels.guide_radius;
    if (cols > work.capacity.width || rows > work.capacity.height) return no_memory;
    const Out16 reference = cut(work.reference, 4 * rows, cols), frame = cut(work.frame, 4 * rows, cols);
    const Out8 reference_guide = cut(work.reference_guide, 4 * rows, cols), guide = cut(work.guide, 4 * rows, cols);
    const Out8 green = cut(work.green, rows, cols), map = cut(work.map, rows, cols);
    const View<uint32_t> sums = cut(work.sums, 4 * rows, cols);
    const Out16 weights = cut(work.weights, rows / 2, cols / 2), support = cut(work.support, rows / 4, cols / 4);
    const Out8 reference_structure = cut(work.reference_structure, rows / 2, cols / 2);
    const Out8 structure = cut(work.structure, rows / 2, cols / 2);
    uint32_t* const scratch = work.scratch.data();
    const auto find_structure = [&](In16 of, Out8 found) {
        const Out8 planes = cut(work.structure_planes, 2 * rows, cols);
        QHDRP_StructureMap(of, merge.pattern, *merge.guide_tone, planes, scratch, found);
    };

    QHDRP_CopyTileClamped(merge.frames[size_t(merge.reference)], reference, padded.tl());
    QHDRP_NormalizeTiles(merge, reference);
    make_guide(reference, reference_guide, radius, *merge.guide_tone, scratch);
    // Made now, because the reference's buffer later receives the merged tile. The refill compares
    // places by these greens.
    QHDRP_GreenGuide(reference, green, merge.pattern, merge.tone_lut);
    box_mean_u8(green, green, scratch, 3);
    for (int y = 0; y < sums.rows; ++y)
        for (int x = 0; x < cols; ++x) sums(y, x) = uint32_t(reference_weight * reference(y, x));
    fill(weights, reference_weight);
    fill(support, 0);
    // Without structure the neutral values are filled in once, and the loop below leaves them
    // alone.
    if (merge.by_structure) find_structure(reference, reference_structure);
    else fill(structure, neutral_structure);

    for (int i = 0; i < int(merge.frames.size()); ++i) {
        if (i == merge.reference) continue;
        QHDRP_WarpTile(merge.frames[size_t(i)], frame, QHDRP_TileHomography(merge.transforms[size_t(i)], padded.tl()));
        QHDRP_NormalizeTiles(merge, frame);
        make_guide(frame, guide, radius, *merge.guide_tone, scratch);
        // The threshold applies to box guides; median guides, radius 0, are compared without one.
        compare_guides(guide, reference_guide, merge.pattern, radius ? merge.DiffTor : 0, map);
        if (merge.by_structure) {
            find_structure(frame, structure);
            structure_ratio(structure, reference_structure);
        }
        QHDRP_MergeBase(merge, frame, map, structure, cut(work.differences, rows / 2, cols / 2), sums, weights,
                        scratch);
        QHDRP_MergeLevel(merge, map, cut(work.differences, rows / 4, cols / 4), support, scratch);
    }

    const Out16 merged = reference, out = merge.out.part({2 * tile.x, 2 * tile.y, 2 * tile.width, 2 * tile.height});
    divide(sums, weights, merged);
    write_inside(merged, inside, out);
    // Comes after write_inside, because it replaces part of what that wrote. A lone reference has
    // no support anywhere, so each of its places would be mixed with its surroundings.
    if (merge.frames.size() > 1) QHDRP_RefillBase(merge, merged, green, support, inside, out);

    const cv::Rect places(inside.tl() / 2, inside.size() / 2);
    for (int y = 0; merge.weight_sums.data && y < places.height; ++y)
        for (int x = 0; x < places.width; ++x)
            merge.weight_sums(tile.y / 2 + y, tile.x / 2 + x) =
                uint16_t(weights(places.y + y, places.x + x) - reference_weight);
    return ok;
}
