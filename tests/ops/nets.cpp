// Runs the table of operators (cases/): one test for each back end, element type and family.
#include <cstdlib>
#include <cstring>
#include <optional>

#include "back_ends.h"
#include "cases/case.h"
#include "common/check.h"
#include "open_net.h"
#include "ops/elements/elements.h"
#include "ops/frame/image.h"
#include "support/opencl.h"
#include "support/property.h"
#include "support/test_gpu.h"

namespace {
bool is_420(TarnLayout layout) {
    const std::optional<ImageFormat> format = image_format(layout);
    return format == ImageFormat::semi_planar || format == ImageFormat::planar_420;
}

// On Vulkan, 4:2:0 images follow one another without a gap.
bool has_no_gaps(const BackEnd& back_end, TarnLayout layout) {
    return back_end.id == Backend::vulkan && is_420(layout);
}

// What a caller hands in or gets: floats for a real tensor, else its own type.
Constant buffer_for(const BackEnd& back_end, const Net& net, const Value& value, Quantisation q) {
    // The values start as floats and are converted only if the tensor isn't f16. Half tensors are
    // thus handed over and compared as floats.
    Constant buffer(Role::as_given, value.data, value.shape);
    if (const DataType type = net.b.record(value).type; type != DataType::f16) buffer.store_as(type, q);
    // Closes the gaps between images. Two channels take 2 * w * h bytes an item, but the image
    // fills only 3/2 * w * h. For 4x4, item 1 moves from byte 32 to byte 24. Source and target
    // overlap, hence memmove, and going upwards never overwrites an item that is still to be
    // moved.
    if (has_no_gaps(back_end, net.b.record(value).layout) && value.shape.c == 2) {
        const size_t item = buffer.bytes.size() / size_t(value.shape.n);
        const size_t image = size_t(value.shape.w) * size_t(value.shape.h + value.shape.h / 2);
        for (size_t i = 1; i < size_t(value.shape.n); ++i)
            std::memmove(&buffer.bytes[i * image], &buffer.bytes[i * item], image);
    }
    return buffer;
}

// The farthest that any element is from the one wanted; infinite for NaN.
template <class T> double distance(Constant& result, Constant& wanted) {
    double most = 0;
    for (size_t i = 0; i < wanted.shape.elements(); ++i) {
        const double a = result.elements<T>()[i], b = wanted.elements<T>()[i];
        // Equal values are passed over first, because the difference of two equal infinities is
        // NaN and would count as infinitely far. A NaN differs even from itself, so it fails also
        // where NaN was wanted.
        if (a != b) most = std::max(most, std::isnan(a - b) ? INFINITY : std::abs(a - b));
    }
    return most;
}

// Bytes and 16-bit values may be off by net.tolerance steps, and words must be exact. For floats
// the tolerance is scaled by the back end's precision and by the largest wanted magnitude, so
// small elements beside large ones are held to the same absolute bound.
void compare(const BackEnd& back_end, const Net& net, const Value& truth, Constant& result, Constant& wanted) {
    if (wanted.type == DataType::u8) EXPECT_LE(distance<uint8_t>(result, wanted), net.tolerance);
    else if (wanted.type == DataType::i16) EXPECT_LE(distance<uint16_t>(result, wanted), net.tolerance);
    else if (wanted.type == DataType::i32) EXPECT_EQ(distance<int32_t>(result, wanted), 0);
    else {
        float largest = 0;
        // Infinities are left out, as they would make the bound infinite and let everything pass.
        // If all wanted values are 0, the bound is 0 too and the result must be exact.
        for (const float v : truth.data) largest = std::isfinite(v) ? std::max(largest, std::abs(v)) : largest;
        // Asked of the tensor's record, since the buffers of half tensors hold floats and can't
        // tell.
        const bool half = net.b.record(truth).type == DataType::f16;
        EXPECT_LE(distance<float>(result, wanted),
                  net.tolerance * (half ? back_end.half_tolerance : back_end.single_tolerance) * largest);
    }
}

// Makes all that a run has to write far from right. A 4:2:0 image leaves the last quarter of each item alone.
void spoil(std::vector<std::byte>& bytes, int items, TarnLayout layout) {
    // Flipping bits changes each byte for certain, whatever it held. As result buffers begin as
    // copies of the wanted values, the untouched quarter still compares equal, while an element
    // that the run forgets to write shows up. Bytes of a 4x4 image: 32 an item, of which 24 are
    // spoiled.
    const size_t item = bytes.size() / size_t(items);
    const size_t written = is_420(layout) ? item / 4 * 3 : item;
    for (size_t i = 0; i < bytes.size(); ++i)
        if (i % item < written) bytes[i] ^= std::byte{0x55};
}

// Twice on one opened net: a run must not lean on what the one before has left. Returns the first status that isn't 0.
// Results are compared if they are worked out for the net's type.
int run(const BackEnd& back_end, const Net& net, Blobs model, bool has_truth = true) {
    if (back_end.adapt) back_end.adapt(model);
    OpenNet opened(model);
    if (opened.status) return opened.status;
    TarnNet* const n = opened.net;
    // A deque doesn't move its elements as it grows, and the net keeps pointers to their bytes
    // through both turns.
    std::deque<Constant> inputs;
    for (uint32_t i = 0; i < net.inputs.size(); ++i) {
        const Quantisation q = {Tarn_Net_GetInputScale(n, i), int32_t(Tarn_Net_GetInputZeroPoint(n, i))};
        Tarn_Net_SetInputData(n, i, inputs.emplace_back(buffer_for(back_end, net, net.inputs[i], q)).bytes.data());
    }
    // A copy to compare with at the end, since a run must not write into its inputs.
    const std::deque<Constant> untouched = inputs;
    for (int turn = 0; turn < 2; ++turn) {
        // Each turn gets new output buffers, so the second can't pass on what the first has
        // written.
        std::deque<Constant> wanted, results;
        for (uint32_t i = 0; i < net.results.size(); ++i) {
            const Quantisation q = {Tarn_Net_GetOutputScale(n, i), int32_t(Tarn_Net_GetOutputZeroPoint(n, i))};
            std::vector<std::byte>& bytes =
                results.emplace_back(wanted.emplace_back(buffer_for(back_end, net, net.results[i], q))).bytes;
            const TarnLayout layout = net.b.record(net.results[i]).layout;
            // Images without gaps are spoiled as one item: two of 4x4 lie packed in the first 48
            // of 64 bytes, which is three quarters of the whole buffer. Split by item, the pattern
            // would miss parts of them.
            spoil(bytes, has_no_gaps(back_end, layout) ? 1 : net.results[i].shape.n, layout);
            if (image_format(layout)) Tarn_Net_SetOutputLayout(n, i, uint32_t(layout));
            Tarn_Net_SetOutputData(n, i, bytes.data());
        }
        if (back_end.spoil) back_end.spoil(n);
        if (const int status = Tarn_Net_Forward(n, nullptr)) return status;
        for (size_t i = 0; has_truth && i < results.size(); ++i) {
            SCOPED_TRACE("run " + std::to_string(turn) + ", output " + std::to_string(i));
            compare(back_end, net, net.results[i], results[i], wanted[i]);
        }
    }
    for (size_t i = 0; i < inputs.size(); ++i) EXPECT_TRUE(inputs[i].bytes == untouched[i].bytes) << "input " << i;
    return tarn_ok;
}

// One test of the table. It keeps pointers, so the back ends and families have to live as long as
// the registered tests.
struct Row {
    const BackEnd* back_end;
    DataType type;
    const Family* family;

    // On Vulkan a family may ask for its cases to run in every quantised type, beyond those that a
    // case lists, unless the case opts out.
    bool extends(const Case& c) const {
        return back_end->id == Backend::vulkan && family->every_type_on_vulkan && is_quantised(type) &&
               !c.only_as_listed;
    }
    bool lists(const Case& c) const {
        // A family that names no back end is compared with the row's own and so passes.
        if (family->only_on.value_or(back_end->id) != back_end->id) return false;
        return std::ranges::count(c.types, type) > 0 || extends(c);
    }
};

std::string name_of(const Row& row) {
    using enum TarnDataType;
    // The 16-bit type is called u16 because its values are unsigned, as compare() reads them.
    const char* const type =
        row.type == f32 ? "f32" : row.type == f16 ? "f16" : row.type == u8 ? "u8" : row.type == i16 ? "u16" : "i32";
    return std::string(row.back_end->name) + '_' + type + '_' + row.family->name;
}
// GoogleTest finds this by its argument and prints the name in place of the row's raw bytes.
void PrintTo(const Row& row, std::ostream* out) { *out << name_of(row); }

// Makes a row only if it lists at least one case, so that no test passes by having nothing to do.
std::vector<Row> rows() {
    std::vector<Row> all;
    for (const Family& family : families) {
        const Cases cases = family.cases();
        for (const BackEnd& back_end : back_ends())
            for (const DataType type : back_end.types)
                if (const Row row = {&back_end, type, &family};
                    std::ranges::any_of(cases, [&](const Case& c) { return row.lists(c); }))
                    all.push_back(row);
    }
    return all;
}

using Operators = testing::TestWithParam<Row>;
}

TEST_P(Operators, AgreeWithTheDefinitions) {
    const Row& row = GetParam();
    const BackEnd& back_end = *row.back_end;
    // Held to the end of the test, so that what set_up made outlives every net opened below.
    const std::shared_ptr<void> device = back_end.set_up ? back_end.set_up() : nullptr;
    for (const Case& c : row.family->cases()) {
        if (!row.lists(c)) continue;
        SCOPED_TRACE(c.name);
        Net net(row.type, back_end.takes_volumes);
        net.also_check(c.describe(net));
        for (const Value& result : net.results) net.b.output(result);
        const auto has_kernel = [&](const Operator* op) { return back_end.has_kernel(*op, row.type); };
        // A case is skipped if the back end lacks a kernel for even one of its operators. This can
        // be asked only after the case has been described, as that is what adds the operators.
        if (!std::ranges::all_of(net.b.operators(), has_kernel)) continue;
        if (net.leans_on_fusing && back_end.id == Backend::vulkan) net.tolerance = 1;
        if (back_end.id == Backend::opencl) net.tolerance = net.tolerance_on_opencl.value_or(net.tolerance);
        // Success is expected unless the case lists a refusal for this back end. The type must
        // match too, except where the row only extends the case: then a refusal for any type
        // applies.
        int wanted = tarn_ok;
        for (const Case::Refusal& refusal : c.refusals)
            if (refusal.backend == back_end.id && (refusal.type == row.type || row.extends(c)))
                wanted = refusal.status;
        int status = tarn_ok;
        // A refusal may come as a Fault from the builder or as a status from run(), and both end
        // up in the same comparison. Only Vulkan may refuse as late as the run; elsewhere the
        // builder has to do it.
        try {
            Blobs model = net.b.finish(back_end.id);
            // A refusal that the case itself lists takes precedence over a device that is too
            // small.
            if (back_end.is_too_small_for && back_end.is_too_small_for(model) && !wanted) wanted = tarn_no_backend;
            status = run(back_end, net, model);
            EXPECT_TRUE(!status || back_end.id == Backend::vulkan) << "the builder has let it pass";
        } catch (const Fault& fault) {
            status = fault.status;
        }
        EXPECT_EQ(status, wanted);
    }
}
INSTANTIATE_TEST_SUITE_P(Table, Operators, testing::ValuesIn(rows()),
                         [](const auto& info) { return name_of(info.param); });

// Made before all other objects of the program, and so the last to go.
[[gnu::init_priority(101)]] std::optional<OpenNet> last_object;

TEST(Nets, MayBeClosedWhileTheProcessEnds) {
    NEEDS_OPENCL();
    NEEDS_VULKAN();
    const Property cold("POCL_KERNEL_CACHE", "0");        // a driver that ends has no compiler any more
    const TestGpu gpu({.validates = false});              // nor has Vulkan its validation layer
    GTEST_FLAG_SET(death_test_style, "threadsafe");       // a fork can't use what its parent has opened
    for (const Backend back_end : {Backend::opencl, Backend::vulkan}) {
        // Runs in the child process of the death test. std::exit destroys static objects in the
        // reverse order of their making, so last_object closes its net after the others are gone.
        // The exit code is the status of opening, and a crash while closing fails the test as
        // well.
        const auto leave_it_open = [&] {
            NetBuilder b;
            b.output(scale(b, b.input({}), std::vector<float>{2}));
            std::exit(last_object.emplace(b.finish(back_end)).status);
        };
        EXPECT_EXIT(leave_it_open(), testing::ExitedWithCode(0), "") << "back end " << int(back_end);
    }
}

// Shapes may change between runs; factors can't. Those of channels serve fewer, except on OpenCL, where no layer does;
// those of elements serve fewer items on the CPU.
TEST(Scale, TakesOnlyWhatItsFactorsWereMadeFor) {
    // There are 240 factors, one for each element of 2x4x5x6. All are 1, as only the status
    // matters here.
    const std::vector<float> factors(2 * 4 * 5 * 6, 1), input = factors;
    for (const BackEnd& back_end : back_ends()) {
        if (back_end.types.empty()) continue;
        SCOPED_TRACE(back_end.name);
        const std::shared_ptr<void> device = back_end.set_up ? back_end.set_up() : nullptr;
        // Four factors serve one channel each, 240 one element each.
        for (const size_t count : {size_t{4}, factors.size()}) {
            NetBuilder b;
            b.output(scale(b, b.input({2, 4, 5, 6}), Floats(factors).first(count)));
            OpenNet opened(b.finish(back_end.id));
            // Works on the same opened net each time, so a shape that was refused must not spoil
            // the next one. No shape asked for is larger than the first, so the 240 input values
            // are enough for all.
            const auto status_at = [&](const Shape& shape) {
                int32_t dims[dimensions];
                write_shape(shape, dims);
                Tarn_Net_SetInputShape(opened.net, 0, dims);
                opened.run({input});
                return opened.status;
            };
            EXPECT_EQ(status_at({2, 4, 5, 6}), tarn_ok);
            const bool by_channel = count == 4, serves_fewer = by_channel && back_end.id != Backend::opencl;
            // The 3 channels use the first 3 of 4 factors. Factors of elements are refused here,
            // as rows and channels fix which factor belongs to which element; a single item just
            // uses the first 120 of 240.
            EXPECT_EQ(status_at({2, 3, 5, 6}), serves_fewer ? tarn_ok : tarn_bad_argument);
            EXPECT_EQ(status_at({2, 4, 3, 6}), by_channel ? tarn_ok : tarn_bad_argument);
            EXPECT_EQ(status_at({1, 4, 5, 6}),
                      by_channel || back_end.id == Backend::cpu ? tarn_ok : tarn_bad_argument);
        }
    }
}

// In types that no row lists, the cases are a sweep through layers that nobody has thought of.
TEST(Builder, WhatItLetsPassRunsOnTheCpu) {
    const BackEnd& cpu = *std::ranges::find(back_ends(), Backend::cpu, &BackEnd::id);
    for (const Family& family : families)
        for (const Case& c : family.cases())
            for (const DataType type : cpu.types) {
                // Listed types are covered by the table of operators, results included.
                if (Row{&cpu, type, &family}.lists(c)) continue;
                Net net(type);
                // A refusal while the net is described or built is a fine outcome. Once finish()
                // returns, though, opening and running the model must succeed. Results aren't
                // compared, for the cases don't work them out for these types.
                try {
                    net.also_check(c.describe(net));
                    for (const Value& result : net.results) net.b.output(result);
                    const Blobs model = net.b.finish(cpu.id);
                    EXPECT_EQ(run(cpu, net, model, false), 0) << c.name << ", type " << uint32_t(type);
                } catch (const std::exception&) {      // refused
                }
            }
}
