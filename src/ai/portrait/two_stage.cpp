/*
 * Makes the mask along one of three paths. Two ask a single network: run_refined_edge joins its
 * coarse scores with its edge scores, and run_two_sizes feeds it the picture at two sizes. In the
 * third, coarse_mask runs the first network, a trimap of its result gives the box to look at,
 * fine_mask runs the second network on that box, and blend_region writes the outcome into the
 * mask.
 */
#include "ai/portrait/two_stage.h"

#include <algorithm>
#include <climits>

#include "ai/image/shrink.h"
#include "ai/portrait/area_resize.h"
#include "ai/portrait/guides.h"
#include "ai/portrait/probability.h"
#include "ai/portrait/trimap.h"
#include "common/fixed_point.h"

namespace {
// A picture in the handle's memory, without gaps.
struct Plane : Out8 {
    // The view is set in the body, because the base is built before the bytes that it has to point
    // to.
    Plane(const QSegHandle& handle, cv::Size size, int channels = 1)
        : bytes(handle.mem, size_t(size.area() * channels)) {
        Out8::operator=(packed_rows(bytes.data(), size, channels));
    }
    Buffer<uint8_t> bytes;
};

// The guide lies at the work size, so it is first brought to the size of the picture that it is
// joined to.
Buffer<uint8_t> with_resized_guide(const QSegHandle& handle, const Plane& picture, const Buffer<uint8_t>& guide) {
    const Plane resized(handle, size_in_pixels(picture, bgr_bytes));
    QSEG_ResizeGray(handle.mem, packed_rows(guide.data(), handle.work_size()), resized);
    return with_guides(handle.mem, picture.data, {resized.data}, resized.bytes.size());
}

// The mask has the network's size, and lies at the start of the caller's.
void run_refined_edge(const QSegHandle& handle, const uint8_t* picture, uint8_t* mask) {
    QSegNet& net = *handle.nets[0];
    const cv::Size size = size_of(net.inputs[0]);
    const size_t pixels = net.inputs[0].pixels();
    const Plane small(handle, size, bgr_bytes), coarse(handle, size), trimap(handle, size);
    const Buffer<float> scores(handle.mem, 2 * pixels), edge(handle.mem, pixels);
    QSEG_AreaResizeBgr(picture, handle.out_size(), small.data, size);
    run_forward(net, {small.data}, {scores.data(), edge.data()});
    QSEG_SoftmaxChannels(scores.data(), pixels, 2);
    // Of the two planes, the first is the person's here.
    write_as_bytes(scores.data(), pixels, coarse.data);
    QSEG_Trimap(handle.mem, coarse, trimap, {});
    // Clears the whole of the caller's mask, as the network's pixels may fill only its start.
    std::fill_n(mask, handle.out_pixels(), 0);
    // The edge scores count only in the band; elsewhere the verdict is itself the final byte, 255
    // or 0.
    std::ranges::transform(trimap.bytes, edge, mask, [](uint8_t verdict, float score) {
        return verdict == trimap_unsure ? sigmoid_as_byte(score) : verdict;
    });
}

void run_two_sizes(const QSegHandle& handle, const uint8_t* picture, uint8_t* mask) {
    QSegNet& net = *handle.nets[0];
    const cv::Size size = size_of(net.inputs[1]);
    const Plane small(handle, size, bgr_bytes);
    QSEG_AreaResizeBgr(picture, handle.out_size(), small.data, size);
    // Input 1 takes the small picture and input 0 the full one, both with the same guide, which
    // only the small one needs resized.
    const Buffer<uint8_t> low = with_resized_guide(handle, small, handle.guide_a);
    const Buffer<uint8_t> full = with_guides(handle.mem, picture, {handle.guide_a.data()}, handle.work_pixels());
    const Buffer<float> probabilities(handle.mem, handle.out_pixels());
    run_forward(net, {full.data(), low.data()}, {probabilities.data()});
    write_as_bytes(probabilities.data(), probabilities.size(), mask);
}

// The probability of a person, as bytes, at the size of the first network.
Plane coarse_mask(QSegHandle& handle, const uint8_t* picture) {
    QSegNet& net = *handle.nets[0];
    const cv::Size size = size_of(net.inputs[0]);
    const size_t pixels = net.inputs[0].pixels();
    const Plane small(handle, size, bgr_bytes);
    const KVIMOFFSCREEN from = packed_image(format_bgr, const_cast<uint8_t*>(picture), handle.out_size());
    const KVIMOFFSCREEN to = packed_image(format_bgr, small.data, size);
    require_ok(resize_area_bgr(&from, &to));

    const Buffer<float> scores(handle.mem, 2 * pixels);
    const Buffer<uint8_t>& guide = handle.guide_a ? handle.guide_a : handle.guide_b;   // no kind here has both
    // The form of the network decides how the guide goes in: not at all, as an input of its own at
    // the work size, or joined to the small picture.
    if (handle.model_kind == ModelKind::two_stage) run_forward(net, {small.data}, {scores.data()});
    else if (net.inputs.size() == 2) run_forward(net, {small.data, guide.data()}, {scores.data()});
    else run_forward(net, {with_resized_guide(handle, small, guide).data()}, {scores.data()});
    // Has to come before the softmax, which overwrites the scores: the guide gets what the network
    // itself gave.
    update_guide(handle, scores.data(), pixels);

    if (!net.outputs[0].activated) QSEG_SoftmaxChannels(scores.data(), pixels, 2);
    Plane coarse(handle, size);
    write_as_bytes(scores.data() + size_t(handle.traits().person_channel) * pixels, pixels, coarse.data);
    return coarse;
}

// The band gets narrower for a person who fills little of the picture. A box as wide and high as
// the picture gives 5 erosions and 6 dilations; one that takes up a third of the width and more of
// the height gives 2 and 2.
TrimapNumbers trimap_numbers(const QSegHandle& handle, In8 coarse) {
    if (handle.model_kind != ModelKind::two_stage_guided || handle.traits().keeps_its_trimap)
        return handle.traits().trimap;
    QSegRect box;
    // The answer can go unread: when nothing is found, the lower limit of 2 still holds.
    QSEG_MaskBoundingBox(coarse, box);
    const float share = std::min(float(box.width()) / float(coarse.cols), float(box.height()) / float(coarse.rows));
    const auto band = [&](float of_a_whole_picture) { return std::max(2, to_int(of_a_whole_picture * share)); };
    return {.strong = 247, .weak = 55, .erosions = band(5), .dilations = band(6)};
}

// What the second network makes of the box, at the size of the box. It has its say only in the band of the trimap.
Plane fine_mask(const QSegHandle& handle, const uint8_t* picture, In8 trimap, const QSegRect& box) {
    QSegNet& net = *handle.nets[1];
    const cv::Size size = size_of(net.inputs[0]);
    const size_t pixels = net.inputs[0].pixels();
    const Plane verdicts(handle, size), colours(handle, size, bgr_bytes);
    QSEG_CropResizeGray(handle.mem, trimap, verdicts, &box);
    QSEG_CropAreaResizeBgr(picture, handle.out_size(), colours.data, size, box);

    const Buffer<float> scores(handle.mem, pixels);
    // A network with one input gets the trimap joined to the colours; with two, the traits tell
    // which comes first.
    if (net.inputs.size() == 1)
        run_forward(net, {with_guides(handle.mem, colours.data, {verdicts.data}, pixels).data()}, {scores.data()});
    else if (handle.traits().picture_before_trimap) run_forward(net, {colours.data, verdicts.data}, {scores.data()});
    else run_forward(net, {verdicts.data, colours.data}, {scores.data()});

    if (!net.outputs[0].activated) {
        // Stretches the scores over 0 to 1: if they run from -2 to 6, a 2 becomes 0.5. Equal
        // scores have a range of width 0 and all become 0, which avoids dividing by it.
        const ValueRange range(scores);
        for (float& score : scores) score = range.width > 0 ? (score - range.low) / range.width : 0;
    }
    constexpr int least_unsure = 100, most_unsure = 200;       // the resize has blurred the three levels
    // Overwrites the verdicts with the mask of the box: 230 becomes 255, 60 becomes 0, and 127
    // gives way to the network's probability.
    std::ranges::transform(verdicts.bytes, scores, verdicts.data, [](uint8_t verdict, float probability) {
        if (verdict > most_unsure) return trimap_person;
        return verdict < least_unsure ? trimap_background : as_byte(probability);
    });
    Plane fine(handle, {box.width(), box.height()});
    QSEG_ResizeGray(handle.mem, verdicts, fine);
    return fine;
}

// Grown to take in hair and shoulders; none of them reaches beyond the box.
std::vector<QSegRect> regions_in(const QSegRect& box, const QSegHandle& handle) {
    std::vector<QSegRect> regions = QSEG_ExpandRects(handle.region_list, box, {0.55f, 0.65f, 0.55f, 0.3f});
    std::erase_if(regions, [](const QSegRect& region) { return region.empty(); });
    regions = QSEG_MergeRects(regions);
    QSEG_NormalizeRects(handle.out_height, handle.out_width, regions);
    // blend_region reads fine by offsets from the corner of the box, so a region that reached
    // beyond it would index outside that plane.
    for (QSegRect& region : regions) region = shared_part(region, box);
    return regions;
}

// Fades in from those edges of the region that aren't the box's too.
void blend_region(In8 fine, const QSegRect& box, const QSegRect& region, Out8 mask) {
    constexpr double ramp_share = 0.05;
    // A region 200 wide and 300 high has a ramp of 10. At 3 pixels from an inner edge the weight
    // is 0.3, so 100 in the mask and 200 in fine give 130.
    const int ramp = to_int(ramp_share * std::min(region.width(), region.height()));
    for (int y = region.top; y <= region.bottom; ++y)
        for (int x = region.left; x <= region.right; ++x) {
            const int distance = std::min({region.left > box.left ? x - region.left : INT_MAX,
                                           region.right < box.right ? region.right - x : INT_MAX,
                                           region.top > box.top ? y - region.top : INT_MAX,
                                           region.bottom < box.bottom ? region.bottom - y : INT_MAX});
            // A ramp of 0 always takes the first case, so nothing is divided by 0. If the region
            // is the box itself, each distance is INT_MAX and fine is copied unblended.
            const float weight = distance >= ramp ? 1 : float(distance) / float(ramp);
            mask(y, x) = to_int<uint8_t>((1 - weight) * mask(y, x) + weight * fine(y - box.top, x - box.left));
        }
}

void run_two_networks(QSegHandle& handle, const uint8_t* picture, Out8 mask) {
    const Plane coarse = coarse_mask(handle, picture);
    const Plane small_trimap(handle, coarse.size()), trimap(handle, mask.size());
    QSEG_Trimap(handle.mem, coarse, small_trimap, trimap_numbers(handle, coarse));
    QSEG_ResizeGray(handle.mem, small_trimap, trimap);

    // With regions, the coarse mask remains wherever no region lies; without them, all outside the
    // box is 0.
    const bool has_regions = handle.model_kind == ModelKind::two_stage_regions;
    if (has_regions) QSEG_ResizeGray(handle.mem, coarse, mask);
    else std::fill_n(mask.data, handle.out_pixels(), 0);
    QSegRect box;
    // With neither person nor band the mask stays as just filled, and the second network doesn't
    // run.
    if (!QSEG_MaskBoundingBox(trimap, box)) return;
    if (has_regions) QSEG_NormalizeRect(mask.rows, mask.cols, box);

    const Plane fine = fine_mask(handle, picture, trimap, box);
    for (const QSegRect& region : has_regions ? regions_in(box, handle) : std::vector{box})
        blend_region(fine, box, region, mask);
}
}

void QSEG_RunTwoStage(QSegHandle& handle, const uint8_t* picture, uint8_t* mask) {
    require(picture && mask && writes_its_own_mask(handle.model_kind), bad_argument);
    if (handle.model_kind == ModelKind::refined_edge) run_refined_edge(handle, picture, mask);
    else if (handle.model_kind == ModelKind::two_sizes) run_two_sizes(handle, picture, mask);
    else run_two_networks(handle, picture, packed_rows(mask, handle.out_size()));
}
