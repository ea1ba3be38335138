// Detection output: the best boxes that a detector found, one to a row, without those that overlap a better one.
//
// The inputs are each prior box's offsets, its confidence for each class, and the prior boxes.
#include <algorithm>
#include <cmath>
#include <tuple>

#include "ops/detection/detection.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr int row_length = 7;                 // item, class, confidence, four edges

#pragma pack(push, 1)
struct DetectionLayer {
    TarnLayer head;
    int32_t classes = 0;
    uint32_t reserved[2] = {1, 0};
    int32_t background = 0;                   // the class that isn't looked for
    float nms_threshold = 0.3f;               // of two boxes that overlap by more, the worse goes
    int32_t candidates = 1;                   // of each class, before that
    float reserved2 = 1;
    uint32_t reserved3[2] = {1, 0};
    int32_t keep = -1;                        // rows of the output: a model has to set it
    float confidence_threshold = 0;
    uint32_t reserved4[10] = {};
};
#pragma pack(pop)
static_assert(sizeof(DetectionLayer) == 116 && offsetof(DetectionLayer, keep) == 68);

int shape(DetectionLayer& l, const Dims&, TarnTensor& out) { return set_shape(out, 1, 1, l.keep, row_length); }

struct Box {
    float left, top, right, bottom;

    float area() const { return (right - left) * (bottom - top); }
};

// A prior's box, as an object of one class.
struct Found {
    float confidence;
    int32_t label, prior;

    // The better first; equal ones by class, then by prior.
    bool operator<(const Found& other) const {
        return std::tie(other.confidence, label, prior) < std::tie(confidence, other.label, other.prior);
    }
};

int prior_count(TarnNet* net, uint32_t offset) { return input(net, offset, 2).dims[dim_h] / box_edges; }

// The boxes, what every class may keep, and the candidates of one.
uint64_t scratch(TarnNet* net, uint32_t offset) {
    const DetectionLayer& l = *at<DetectionLayer>(net, offset);
    const int priors = std::max(prior_count(net, offset), 0);
    const uint64_t kept = uint64_t(times(l.classes, std::min(int{l.candidates}, priors)));
    return sizeof(Box) * uint64_t(priors) + sizeof(Found) * (kept + uint64_t(priors));
}

Box decode(const ViewOf<float>& offsets, const ViewOf<float>& priors, int prior) {
    const int first = prior * box_edges;
    const float *const edges = priors.at(0, 0) + first, *const variances = priors.at(0, 1) + first;
    const auto offset = [&](int i) { return *offsets.at(0, first + i) * variances[i]; };
    const auto along = [&](int axis) {
        const float low = edges[axis], high = edges[axis + 2], length = high - low;
        const float centre = __builtin_fmaf(offset(axis), length, (low + high) / 2);
        const float half = float(std::exp(double{offset(axis + 2)}) * length) / 2;
        return std::pair{centre - half, centre + half};
    };
    const auto [left, right] = along(0);
    const auto [top, bottom] = along(1);
    return {left, top, right, bottom};
}

// Their intersection over their union.
float overlap(const Box& a, const Box& b) {
    if (a.left > b.right || a.right < b.left || a.top > b.bottom || a.bottom < b.top) return 0;
    const float both = Box{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                           std::min(a.bottom, b.bottom)}.area();
    return both / (a.area() - both + b.area());
}

// Writes the objects of one class from `first` on, and returns their end.
Found* find_class(const DetectionLayer& l, int label, const ViewOf<float>& confidences, std::span<const Box> boxes,
                  Found* first) {
    Found* last = first;
    for (int prior = 0; prior < std::ssize(boxes); ++prior)
        if (const float confidence = *confidences.at(0, prior * l.classes + label); confidence > l.confidence_threshold)
            *last++ = {confidence, label, prior};
    std::sort(first, last);
    Found* kept = first;
    for (const Found candidate : std::span(first, size_t(std::clamp<ptrdiff_t>(l.candidates, 0, last - first)))) {
        const auto hides = [&](const Found& better) {
            return overlap(boxes[size_t(candidate.prior)], boxes[size_t(better.prior)]) > l.nms_threshold;
        };
        if (std::none_of(first, kept, hides)) *kept++ = candidate;
    }
    return kept;
}

int check(TarnNet* net, uint32_t offset) {
    const DetectionLayer& l = *at<DetectionLayer>(net, offset);
    const auto is_fraction = [](float v) { return v > 0 && v < 1; };
    if (output(net, offset).type != DataType::f32 || !is_fraction(l.nms_threshold) ||
        !is_fraction(l.confidence_threshold))
        return tarn_bad_argument;
    if (const int status = check_floats(net, offset)) return status == tarn_no_data ? tarn_bad_argument : status;
    const int64_t priors = prior_count(net, offset);
    const int64_t channels[] = {priors * box_edges, priors * l.classes, 2};
    for (size_t i = 0; i < std::size(channels); ++i) {
        if (input(net, offset, i).dims[dim_n] > 1) return tarn_unsupported;      // the output has one item
        if (input(net, offset, i).dims[dim_c] < channels[i]) return tarn_bad_argument;
    }
    return tarn_ok;
}

using State = KernelState<11>;

int run(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    if (const int status = check(net, offset)) return status;
    const DetectionLayer& l = *at<DetectionLayer>(net, offset);
    const State& state = *at<State>(net, state_offset);
    const Scratch memory(net, state.scratch, state.scratch_size, scratch(net, offset));
    if (!memory.data) return tarn_no_room;
    if (is_outline(output(net, offset).host)) return tarn_ok;
    const ViewOf<float> offsets = view(input(net, offset)), confidences = view(input(net, offset, 1));
    const ViewOf<float> priors = view(input(net, offset, 2)), out = view(output(net, offset));

    const std::span<Box> boxes(reinterpret_cast<Box*>(memory.data), size_t(prior_count(net, offset)));
    for (size_t i = 0; i < boxes.size(); ++i) boxes[i] = decode(offsets, priors, int(i));
    Found* const found = reinterpret_cast<Found*>(memory.data + boxes.size_bytes());
    Found* end = found;
    for (int label = 0; label < l.classes && !boxes.empty(); ++label)
        if (label != l.background) end = find_class(l, label, confidences, boxes, end);
    std::sort(found, end);

    std::fill_n(out.at(0, 0), out.samples(), 0.0f);
    for (int y = 0; y < std::min<ptrdiff_t>(out.shape.h, end - found); ++y) {
        const Box& box = boxes[size_t(found[y].prior)];
        const float row[row_length] = {0, float(found[y].label), found[y].confidence,
                                       box.left, box.top, box.right, box.bottom};
        std::ranges::copy(row, out.at(0, 0, y));
    }
    return tarn_ok;
}
}

const TarnOpTypeDescriptor op_desc_detection_output =
    op_type<DetectionLayer, 0x155>(51, with_tensors<{3}, {1}, first_to_first<shape>>);
const TarnKernelRecord cpu_kernel_detection_output = cpu_kernel<State, 0x17b>(run, scratch);
const Operator op_detection_output = {"DetectionOutput", &op_desc_detection_output, {&cpu_kernel_detection_output}};

Tensor detection_output(NetBuilder& b, Tensor offsets, Tensor confidences, Tensor priors, const DetectionOptions& o) {
    return b.add<DetectionLayer>(op_detection_output, {{offsets, confidences, priors}}, [&](DetectionLayer& l) {
        l.classes = o.classes, l.background = o.background;
        l.candidates = o.candidates, l.keep = o.keep;
        l.confidence_threshold = o.confidence_threshold, l.nms_threshold = o.nms_threshold;
    });
}
}
