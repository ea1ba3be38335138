// Eltwise on the CPU: one pass over the output, which takes a little of every operand at a time.
#include <algorithm>
#include <array>
#include <optional>

#include "ops/elements/elements.h"
#include "ops/elements/eltwise_layer.h"
#include "ops/frame/activation.h"
#include "ops/frame/copy.h"
#include "ops/frame/map.h"
#include "ops/frame/requantise.h"
#include "ops/frame/saturating.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
// The size of the arrays for operands, row pointers and splatted values. `add_inputs` refuses more
// before it fills anything.
constexpr uint32_t most_operands = 20;
constexpr uint32_t other_product = 3;                     // a second code for it
constexpr uint32_t last_build_with_float_sums = 282;      // of the engine that wrote the model

// Joins both product codes, so that later tests need to name only one. Other codes pass through
// unchecked, and the callers must refuse those they can't handle.
Combine operation_of(const EltwiseLayer& l) {
    return l.operation == other_product ? Combine::product : Combine(l.operation);
}

// What lets an input differ from the output.
struct Broadcasts {
    bool singles;                     // one sample for a channel
    bool fewer_channels;              // each serves several neighbours
};

template <class T> class Operands {
public:
    struct Operand {
        ViewOf<T> x;
        int repeat = 1;               // each channel serves so many of the output's
        bool single = false;
    };

    explicit Operands(const TensorView& out) : out(out) {}

    bool add_inputs(TarnNet* net, uint32_t layer, Broadcasts may) {
        if (input_count(net, layer) > most_operands) return false;
        for (uint32_t i = 0; i < input_count(net, layer); ++i) {
            // An operand that shares the output's memory may have to be copied, and this must
            // happen before the pass writes its first result. No data means that there was no room
            // for the copy.
            const TensorView x = apart(net, view(input(net, layer, i)));
            if (!x.data) return false;
            // With 8 output channels and 2 of x, each channel of x serves 4. If the division
            // leaves a remainder, as 8 / 3 does, `served` has 6 channels and the shape test below
            // refuses it. An x with more channels than the output gets 0 and fails likewise.
            const int repeat = may.fewer_channels && x.shape.c > 0 ? out.shape.c / x.shape.c : 1;
            // If the output too has just one sample in each plane, nothing needs spreading, and x
            // is treated as an ordinary operand.
            const bool single = may.singles && x.samples() == 1 && out.samples() != 1;
            Shape served = x.shape;
            served.c *= repeat;
            if (single) served.h = out.shape.h, served.w = out.shape.w;
            // `served` is the shape x covers once stretched. It must match on every axis, so a
            // batch or depth of 1 isn't spread.
            if (served != out.shape) return false;
            all[count++] = {x, repeat, single};
        }
        return true;
    }
    // The same for every item.
    void add_by_channel(const T* values) {
        // The first step is 0 and the second 1, so all items share the values while the channels
        // move along them. The cast only satisfies the view's type: operands are read, not
        // written. The caller must leave a free place in `all`.
        all[count++] = {TensorView{const_cast<T*>(values), out.type, {}, {0, 1}}, 1, true};
    }

    // The second half in turns with the first, and an odd operand last.
    void take_halves_in_turns() {
        const auto given = all;
        const size_t half = count / 2;
        // Five operands a b c d e become c a d b e: half is 2, even places take from the second
        // half and odd places from the first, and e isn't touched.
        for (size_t k = 0; k < 2 * half; ++k) all[k] = given[k % 2 ? k / 2 : half + k / 2];
    }

    // Calls visit(from, to, count) for each run of the output, with its beginning in each operand.
    template <class Visit> void each_run(Visit&& visit) const {
        // Runs are laid out for the output and one operand whose rows have gaps, if there is one,
        // so that a run doesn't read across a gap. Single operands don't matter here, since they
        // supply one value to the whole run.
        const TensorView* sparsest = &out;
        for (size_t k = 0; k < count; ++k)
            if (!all[k].single && !all[k].x.has_dense_rows()) sparsest = &all[k].x;
        ops::each_run([&](int n, int c, int y, int z, int elements) {
            const T* from[most_operands];
            // The division leads neighbouring output channels back to the channel that serves
            // them: with a repeat of 4, channels 4 to 7 read channel 1. A single operand stays at
            // row 0.
            for (size_t k = 0; k < count; ++k) from[k] = all[k].x.at(n, c / all[k].repeat, all[k].single ? 0 : y, 0, z);
            visit(from, out.at(n, c, y, 0, z), elements);
        }, out, *sparsest);
    }

    const ViewOf<T> out;
    std::array<Operand, most_operands> all;
    size_t count = 0;

private:
    // A plan may lay the result over an operand of its shape. One that has become smaller since is read more than once.
    TensorView apart(TarnNet* net, const TensorView& x) {
        // An operand of the output's own shape can share its memory, because each element is read
        // before its place is overwritten. One that is spread is needed again later, when the
        // first results would already have replaced it.
        if (x.data != out.data || x.shape == out.shape) return x;
        TensorView copied = x.dense();
        if (moved) {                  // it comes twice
            copied.data = moved->data;
            return copied;
        }
        // The copy has dense rows, whatever gaps x has. If the scratch gives no memory, the null
        // data is returned and makes `add_inputs` fail.
        copied.data = moved.emplace(net, 0, 0, used_bytes(copied)).data;
        if (copied.data) copy(x, copied);
        return copied;
    }
    // Holds the copy that views in `all` may point to, so this object must live until the pass has
    // ended.
    std::optional<Scratch> moved;
};

// Floats and halves. Partial results stay floats.
template <class T, class With> void combine(const Operands<T>& operands, With with) {
    // With two operands that are both read element by element, the general loop below and its
    // questions for each operand can be skipped.
    const bool two_whole = operands.count == 2 && !operands.all[0].single && !operands.all[1].single;
    operands.each_run([&](const T* const* from, T* to, int count) {
        if (two_whole) return map_run(to, count, with, from[0], from[1]);      // the usual case, without a question
        // Filled just for the single operands. The other entries stay unset, and `operand` doesn't
        // read them.
        Lanes singles[most_operands];
        for (size_t k = 0; k < operands.count; ++k)
            if (operands.all[k].single) singles[k] = splat(float(*from[k]));
        // `load` is passed in so that full steps and the shorter rest share one formula. Operands
        // are joined from left to right, (a ∘ b) ∘ c. The first two are read without a test, so
        // the caller must supply at least two.
        const auto combined = [&](auto load) {
            const auto operand = [&](size_t k) { return operands.all[k].single ? singles[k] : load(from[k]); };
            Lanes result = with(operand(0), operand(1));
            for (size_t k = 2; k < operands.count; ++k) result = with(result, operand(k));
            return result;
        };
        int i = 0;
        for (; i + lanes<float> <= count; i += lanes<float>)
            store_floats(combined([i](const T* row) { return load_floats(row + i); }), to + i);
        // The elements left over when the count isn't a multiple of the lanes: with 8 lanes, a run
        // of 19 leaves 3. Passing `rest` keeps loads and stores from going beyond the run.
        if (const int rest = count - i)
            store_floats(combined([=](const T* row) { return load_floats(row + i, rest); }), to + i, rest);
    });
}

template <class T> int run_real(TarnNet* net, uint32_t layer, const ViewOf<T>& out, bool is_volume) {
    using enum Combine;
    const EltwiseLayer& l = *at<EltwiseLayer>(net, layer);
    const Combine operation = operation_of(l);
    const uint32_t inputs = input_count(net, layer);
    // Quotients are taken only for two float inputs; for halves the code is turned down as
    // unsupported.
    const bool divides = operation == quotient && inputs == 2 && out.type == DataType::f32;
    if (operation != product && operation != sum && operation != max && !divides) return tarn_unsupported;

    Operands<T> operands(out);
    // Volumes may spread nothing. Elsewhere single samples are allowed, but fewer channels only
    // for a product or quotient of two inputs.
    if (!operands.add_inputs(net, layer, {!is_volume, inputs == 2 && (operation == product || divides)}))
        return tarn_bad_argument;
    if (is_volume) operands.take_halves_in_turns();           // sums in another order round otherwise
    if (inputs == 1) {
        const T* const constants = constant_data<T>(net, layer, 0, out.shape.c);
        // A lone input can be multiplied by its constants or have them added, but there is no
        // maximum with them. A quotient can't get here, as it needs two inputs.
        if (!constants || operation == max) return tarn_bad_argument;
        operands.add_by_channel(constants);
    }
    // The maximum keeps a when the comparison fails, so a NaN in b is dropped and one in a stays.
    // A single divisor is inverted and multiplied, which can round differently from the division
    // used for whole operands.
    if (operation == product) combine(operands, std::multiplies());
    else if (operation == sum) combine(operands, std::plus());
    else if (operation == max) combine(operands, [](Lanes a, Lanes b) { return a < b ? b : a; });
    else if (operands.all[1].single) combine(operands, [](Lanes a, Lanes b) { return a * (1 / b); });
    else combine(operands, std::divides());
    // The activation works on the finished output, after all operands have been combined.
    return activate(net, layer, out, l.activation);
}

// Bytes. Each output begins as `start`, becomes step(k)(so far, byte − zero point) for each operand k in turn,
// and leaves through `last`.
template <class Sum, class Step, class Last>
void accumulate(const Operands<uint8_t>& operands, Sum start, Step step, Last last) {
    operands.each_run([&](const uint8_t* const* from, uint8_t* to, int count) {
        // Sums are kept for 256 elements at a time, which bounds the stack they need. A run of 600
        // is done as 256, 256 and 88. Within a block each operand is finished before the next, so
        // its step and zero point are fetched once.
        constexpr int at_once = 256;
        Sum sums[at_once];
        for (int done = 0; done < count; done += at_once) {
            const int some = std::min(at_once, count - done);
            std::fill_n(sums, some, start);
            for (size_t k = 0; k < operands.count; ++k) {
                const Sum zero = Sum(operands.all[k].x.zero_point);
                const auto with = step(k);
                const uint8_t* const x = from[k];
                // A single operand reads the same byte throughout, so its pointer must not advance
                // with `done`.
                if (operands.all[k].single)
                    for (int i = 0; i < some; ++i) sums[i] = with(sums[i], Sum(*x) - zero);
                else
                    for (int i = 0; i < some; ++i) sums[i] = with(sums[i], Sum(x[done + i]) - zero);
            }
            std::transform(sums, sums + some, to + done, last);
        }
    });
}

// As with the multipliers that the builder gives two inputs. Such sums are several times as quick.
bool sum_fits_32_bits(const EltwiseLayer& l, const Operands<uint8_t>& operands) {
    const auto is_byte = [](int32_t value) { return value >= 0 && value <= UINT8_MAX; };
    // The shift has to allow 1 << (shift − 1) in 32 bits. Zero points within a byte ensure that
    // byte − zero stays within ±255, on which the bound below rests.
    if (l.shift < 1 || l.shift > 30 || !is_byte(operands.out.zero_point)) return false;
    // The bound starts with the rounding half and adds the largest size of each term, so partial
    // sums stay within it as well. At shift 22, two multipliers of 4194304 reach 2141192192, just
    // below INT32_MAX; a third would exceed it.
    int64_t most = int64_t{1} << (l.shift - 1);
    for (size_t k = 0; k < operands.count; ++k) {
        if (!is_byte(operands.all[k].x.zero_point)) return false;
        most += UINT8_MAX * std::abs(int64_t{l.coefficients[k]});
    }
    return most <= INT32_MAX;
}

void combine_in_integers(const EltwiseLayer& l, const Operands<uint8_t>& operands) {
    const int shift = l.shift, zero = operands.out.zero_point;
    const auto to_byte = [=](int64_t sum) { return requantise(sum, shift, zero); };
    if (operation_of(l) == Combine::product) {
        // The step is the same for every k, because the one multiplier is already the starting
        // value. Saturation matters as up to 20 operands may be multiplied.
        const auto multiply = [](size_t) { return [](int64_t a, int64_t x) { return saturated_product(a, x); }; };
        accumulate<int64_t>(operands, l.coefficients[0], multiply, to_byte);
    } else if (sum_fits_32_bits(l, operands)) {
        const auto add = [&](size_t k) {
            // The unary plus makes a plain value of the packed field, and the step keeps that
            // copy.
            return [by = +l.coefficients[k]](int32_t sum, int32_t x) { return sum + x * by; };
        };
        // The sum starts at half of what the shift divides by, so the shift rounds to nearest. At
        // shift 2, a sum of 6 gives (6 + 2) >> 2 = 2, and −6 gives −1. The 64-bit way starts at 0,
        // and leaves this to `requantise`.
        accumulate<int32_t>(operands, 1 << (shift - 1), add,
                            [=](int32_t sum) { return uint8_t(std::clamp((sum >> shift) + zero, 0, UINT8_MAX)); });
    } else {
        const auto add = [&](size_t k) {
            return [by = +l.coefficients[k]](int64_t sum, int64_t x) { return saturated_sum(sum, x * by); };
        };
        accumulate<int64_t>(operands, 0, add, to_byte);
    }
}

void combine_in_floats(const EltwiseLayer& l, const Operands<uint8_t>& operands) {
    // Turns an integer multiplier back into its factor: 2097152 at shift 22 is 0.5.
    const auto factor = [&](size_t k) { return std::ldexp(float(l.coefficients[k]), -l.shift); };
    const auto add = [&](size_t k) {
        return [by = factor(k)](float sum, float x) { return __builtin_fmaf(by, x, sum); };
    };
    // The zero point and the rounding half are joined, so each result needs one addition.
    const float rounded_zero = float(operands.out.zero_point) + 0.5f;
    const auto to_byte = [=](float sum) { return to_int<uint8_t>(sum + rounded_zero); };
    if (operation_of(l) == Combine::sum) accumulate<float>(operands, 0, add, to_byte);
    else accumulate<float>(operands, factor(0), [](size_t) { return std::multiplies<float>(); }, to_byte);
}

// Applies no activation itself: `finish` has required that the output's range already implies it.
int cpu_eltwise_run_q8(TarnNet* net, uint32_t layer, const TensorView& out, bool in_floats) {
    const EltwiseLayer& l = *at<EltwiseLayer>(net, layer);
    const Combine operation = operation_of(l);
    const uint32_t inputs = input_count(net, layer);
    if (operation == Combine::max) return tarn_unsupported;
    // Codes above 3 are refused, and so is a single input, since the form with a constant exists
    // only for floats and halves.
    if (l.operation > other_product || inputs < 2 || !is_shift(l.shift)) return tarn_bad_argument;
    // A sum uses a multiplier for each input, and the layer stores 8. A product uses just the
    // first, so it may have as many inputs as `Operands` can hold.
    if (operation == Combine::sum && inputs > std::size(l.coefficients)) return tarn_bad_argument;
    Operands<uint8_t> operands(out);
    if (!operands.add_inputs(net, layer, {operation == Combine::product, false})) return tarn_bad_argument;
    (in_floats ? combine_in_floats : combine_in_integers)(l, operands);
    return tarn_ok;
}

int cpu_eltwise_run(TarnNet* net, uint32_t, uint32_t layer) {
    // Both conditions must hold. Two inputs are always combined in integers; three or more are
    // summed or multiplied in floats for models from the older builds, whose results would
    // otherwise round differently.
    const bool in_floats = input_count(net, layer) > 2 && net->version[3] <= last_build_with_float_sums;
    return run_as<float, Half, uint8_t>(net, layer, {}, [&]<class T>(const ViewOf<T>&, const ViewOf<T>& out) {
        if constexpr (is_byte<T>) return cpu_eltwise_run_q8(net, layer, out, in_floats);
        else return run_real(net, layer, out, false);
    });
}

// Volumes have only sums of equal shapes, and no activation but ReLU.
int run_5d(TarnNet* net, uint32_t, uint32_t layer) {
    const EltwiseLayer& l = *at<EltwiseLayer>(net, layer);
    if (operation_of(l) != Combine::sum) return tarn_unsupported;
    // Equal shapes are enforced by `add_inputs`: for volumes it's given no leave to spread
    // operands, nor is it for sums of bytes.
    const auto body = [&]<class T>(const ViewOf<T>&, const ViewOf<T>& out) -> int {
        if constexpr (is_byte<T>) return cpu_eltwise_run_q8(net, layer, out, false);
        else if (input_count(net, layer) < 2 || Act(l.activation) > Act::relu) return tarn_bad_argument;
        else return run_real(net, layer, out, true);
    };
    return run_as<float, uint8_t>(net, layer, {.takes_depth = true}, body);
}
}

using TarnEltwiseState = KernelState<10>;
static_assert(sizeof(TarnEltwiseState) == 40);

constexpr TarnKernelRecord cpu_kernel_eltwise = cpu_kernel<TarnEltwiseState, 0x83>(cpu_eltwise_run);
constexpr TarnKernelRecord cpu_kernel_eltwise_5d = cpu_kernel<TarnEltwiseState, 0x366>(run_5d);
}
