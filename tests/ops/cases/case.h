// A case of the operators' table: a few calls of the builder, and what they come to in real numbers.
//
//     {"doubled", real_types, [](Net& n) {
//          const Value x = n.input({2, 5, 3, 7});
//          return n.made(eltwise(n.b, {x, x}, Combine::sum),
//                        [&](int i, int c, int y, int w) { return 2 * x(i, c, y, w); });
//      }},
//
// It knows no back end: nets.cpp runs it on each one that has kernels for its operators. Rounding adds up along a
// chain, so a case is one layer, or a few that only move.
#pragma once
#include <deque>
#include <string>

#include "../plain.h"

// A tensor of the net, and what it should hold.
struct Value : Plain {
    Tensor tensor;
    operator Tensor() const { return tensor; }
};

// Describes a net and works out its results at the same time. Whatever goes into it is rounded to its type first.
class Net {
public:
    // Where the back end's inputs take no volumes, these come in flat and are reshaped.
    explicit Net(DataType type, bool takes_volumes = true) : type(type), b(type), takes_volumes(takes_volumes) {}

    // Without a range in the format: fractions, each input in a range of its own, with a zero point off the middle.
    Value input(Shape shape, Format format = {});
    Value input(Plain values, Format format = {});
    // Constants, which live as long as the net. Whole types round them to bytes, as the builder does weights.
    Floats numbers(size_t count, Range range = {-1, 1});
    Floats numbers(std::vector<float> values);

    // What value(n, c, y, x[, z]) says of each place of an output. A whole tensor gets the range of these values, or
    // the one given, which then clips them.
    template <class Function> Value made(Tensor y, Function&& value, std::optional<Range> range = {}) {
        return made(y, std::move(Plain(b.shape(y)).fill(value)), range);
    }
    Value made(Tensor y, Plain&& values, std::optional<Range> range = {});
    // The same for a layer that only moves elements: it keeps their range, and has no tolerance.
    template <class Function> Value moved(Tensor y, Function&& value) {
        tolerance = 0;
        return {Plain(b.shape(y)).fill(value), y};
    }
    // Halves may be rounded after each of so many terms. OpenCL sums floats, but rounds Winograd's weights to halves.
    void allow_for_terms(size_t terms, bool winograd_on_opencl = false);
    void also_check(const Value& result) { results.push_back(result); }      // beside the one that the case returns

    const DataType type;
    NetBuilder b;
    float tolerance = 1;              // times that of the back end and type
    std::optional<float> tolerance_on_opencl;         // in its place
    bool leans_on_fusing = false;     // exact only where a product and a sum round once, which Vulkan doesn't promise
    std::vector<Value> inputs, results;

private:
    std::vector<float> draw(size_t count, Range range);

    std::deque<std::vector<float>> constants;
    unsigned seed = 1;
    bool takes_volumes;
};

struct Case {
    struct Refusal {
        Backend backend;
        DataType type;
        int status;
    };

    std::string name;
    std::vector<DataType> types;
    std::function<Value(Net&)> describe;
    std::vector<Refusal> refusals = {};       // any other status than 0 fails the case
    bool only_as_listed = false;              // not in further types, though its family says so
};
using Cases = std::vector<Case>;

inline const std::vector<DataType> real_types = {DataType::f32, DataType::f16};
inline const std::vector<DataType> real_and_bytes = {DataType::f32, DataType::f16, DataType::u8};
inline constexpr Case::Refusal no_halves_on_cpu = {Backend::cpu, DataType::f16, tarn_unsupported};
inline constexpr Case::Refusal no_floats_on_vulkan = {Backend::vulkan, DataType::f32, tarn_unsupported},
                               no_halves_on_vulkan = {Backend::vulkan, DataType::f16, tarn_unsupported};
inline Case refused_by(Backend backend, int status, Case c) {       // in all its types
    for (const DataType type : c.types) c.refusals.push_back({backend, type, status});
    return c;
}
inline Case only_as_listed(Case c) {
    c.only_as_listed = true;
    return c;
}
inline Case without_opencl_kernel(Case c) { return refused_by(Backend::opencl, tarn_no_backend, std::move(c)); }

inline bool has_cpu_kernel(const Operator& op, DataType type) {
    return (is_quantised(type) ? op.cpu.quantised : op.cpu.real) || op.cpu.volume;
}

// Each in the file of its name.
Cases camera_cases(), convolution_cases(), detection_cases(), edges_cases(), elements_cases(), matrix_cases(),
    movement_cases(), normalisation_cases(), sampling_cases(), volumes_cases(), windows_cases();
// In window_sizes.cpp.
Cases convolution_sizes_cases(), grouped_sizes_cases(), deconvolution_sizes_cases(), pooling_sizes_cases();
Cases depth_on_opencl_cases(), vulkan_only_cases(), whole_sums_cases();

// Each is a test of its own, for each back end and type.
struct Family {
    const char* name;
    Cases (*cases)();
    bool every_type_on_vulkan = false;        // its cases also run in 8 and 16 bits there, with the same refusals
    std::optional<Backend> only_on = {};
};
inline constexpr Family families[] = {
    {"camera", camera_cases},     {"convolution", convolution_cases},     {"detection", detection_cases},
    {"edges", edges_cases},       {"elements", elements_cases, true},     {"matrix", matrix_cases},
    {"movement", movement_cases, true}, {"normalisation", normalisation_cases}, {"windows", windows_cases, true},
    {"convolution_sizes", convolution_sizes_cases},     {"grouped_sizes", grouped_sizes_cases},
    {"deconvolution_sizes", deconvolution_sizes_cases}, {"pooling_sizes", pooling_sizes_cases},
    {"volumes", volumes_cases},
    {"vulkan_only", vulkan_only_cases, true, Backend::vulkan},
    {.name = "whole_sums", .cases = whole_sums_cases, .only_on = Backend::vulkan},
    {.name = "depth", .cases = depth_on_opencl_cases, .only_on = Backend::opencl},
    {"sampling", sampling_cases, true},
};
