/*
 * Runs one layer's kernel on tensors made by hand and compares what it writes with listed values.
 * The two functions at the end build a Running for each run: its constructor fills the inputs and
 * constants, and run() applies the shape rule, chooses a kernel, gives the output its memory and
 * calls the kernel. That order matters, because the output's size isn't known before the shape
 * rule has run; result() may be asked for only after that. Blocks for inputs and outputs are
 * filled with one byte beforehand, guards included, so that stray writes show.
 */
#include "lone_run.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "engine/backend.h"
#include "lone_layer.h"
#include "ops/frame/layer.h"

using namespace ops;

namespace {
constexpr ptrdiff_t guard = 256;
constexpr std::byte filler{0xa5};

// Calls visit(element, the value that is listed for it).
template <class T> void each_as(const ViewOf<T>& tensor, const std::vector<double>& values, auto&& visit) {
    // k goes on from one run of elements to the next, so the values wrap across them: two values
    // for five elements give a, b, a, b, a. The list must not be empty, as the index is taken
    // modulo its size.
    size_t k = 0;
    each_run([&](int n, int c, int y, int z, int count) {
        for (int x = 0; x < count; ++x) visit(*tensor.at(n, c, y, x, z), values[k++ % values.size()]);
    }, tensor);
}

void each_element(const TensorView& tensor, const std::vector<double>& values, auto&& visit) {
    if (tensor.type == DataType::f32) each_as<float>(tensor, values, visit);
    if (tensor.type == DataType::f16) each_as<Half>(tensor, values, visit);
    if (tensor.type == DataType::u8) each_as<uint8_t>(tensor, values, visit);
    if (tensor.type == DataType::i32) each_as<int32_t>(tensor, values, visit);
}

void describe(TarnTensor& tensor, const LoneTensor& given) {
    tensor.type = given.type;
    tensor.zero_point = given.zero_point;
    tensor.scale = given.scale;
}

void write(const TensorView& tensor, const LoneTensor& given) {
    each_element(tensor, given.values, []<class T>(T& element, double value) {
        if constexpr (std::is_same_v<T, Half>) element = Half(float(value));
        else element = T(value);
    });
}

// As the layer that writes it would.
void align(TarnTensor& tensor) {
    const bool bytes = tensor.type == DataType::u8;
    // An f32 tensor gets align[1] = 4, an f16 one align[3] = 4 and a u8 one align[3] = 8; in ncdhw
    // the entry is align[4] instead.
    const int rounded = tensor.layout == TarnLayout::ncdhw ? 4 : element_size(tensor.type) < 4 ? 3 : 1;
    tensor.align[rounded] = bytes ? 8 : 4;
}

class Running {
public:
    explicit Running(const LoneRun& run)
        : layer(run.op, shapes_of(run), 1, run.fields), shares_block(run.shares_block) {
        net->version[3] = run.build;
        // Inputs and constants are numbered apart, as in LoneLayer: a list of input, constant,
        // constant fills input 0 and constants 0 and 1.
        size_t inputs = 0, constants = 0;
        for (const LoneTensor& given : run.tensors)
            if (given.shape[0] == '=') add_constant(*constant(net, layer.offset, constants++), given);
            else add_input(input(net, layer.offset, inputs++), given);
        // Set last, because adding a constant may move the vector. Offsets count from 8 bytes
        // before the blob, which is why add_constant stores place + 8.
        net->weights = reinterpret_cast<uint64_t>(weights.data()) - 8;
        net->weights_size = uint32_t(weights.size());

        describe(out, run.output);
        // Replaces the 977 of LoneLayer, so that a rule that leaves D alone yields a depth of 1.
        out.dims[dim_d] = 1;
        if (!run.output.shape.empty()) out.layout = TarnLayout(std::stoi(run.output.shape.substr(1)));
    }

    // −1: the layer doesn't get as far as its kernel.
    int run() {
        if (layer.shape() || cpu_device_table.choose_kernel(nullptr, net, layer.offset)) return -1;
        // Taken before the output has a block, so the comparison below covers the inputs alone.
        // With a shared block the kernel works on a copy of the first input, whose own block has
        // to stay as it was.
        const std::deque<std::vector<std::byte>> inputs = memory;
        const std::vector<std::byte>& result = shares_block ? share_memory(input(net, layer.offset)) : give_memory(out);
        const uint32_t state = at<TarnLayer>(net, layer.offset)->state;
        const int status = tarn_kernel_record(net, state)->run(net, state, layer.offset);
        EXPECT_TRUE(std::equal(inputs.begin(), inputs.end(), memory.begin())) << "an input has changed";
        EXPECT_EQ(std::count(result.begin(), result.begin() + guard, filler), guard);
        EXPECT_EQ(std::count(result.end() - guard, result.end(), filler), guard);
        return status;
    }

    TensorView result() const { return view(out); }

private:
    static std::string shapes_of(const LoneRun& run) {
        std::string all;
        for (const LoneTensor& tensor : run.tensors) all += tensor.shape + ' ';
        return all;
    }

    const std::vector<std::byte>& give_memory(TarnTensor& tensor, uint64_t least = 0) {
        tensor.host = memory.emplace_back(std::max(storage_bytes(tensor), least) + 2 * guard, filler).data() + guard;
        return memory.back();
    }

    // The input moves into the output's block.
    const std::vector<std::byte>& share_memory(TarnTensor& in) {
        // The block has to hold the larger of the two tensors, since the input is copied in before
        // the kernel writes its output.
        const std::vector<std::byte>& block = give_memory(out, storage_bytes(in));
        in.host = std::memcpy(out.host, in.host, storage_bytes(in));
        return block;
    }

    void add_input(TarnTensor& tensor, const LoneTensor& given) {
        describe(tensor, given);
        align(tensor);
        give_memory(tensor);
        write(view(tensor), given);
    }

    void add_constant(TarnTensor& tensor, const LoneTensor& given) {
        describe(tensor, given);
        const size_t place = weights.size();
        tensor.data = uint32_t(place + 8);
        weights.resize(place + size_t(aligned(ptrdiff_t(storage_bytes(tensor)), 4)));
        TensorView stored = planar_view(tensor);
        stored.data = &weights[place];
        write(stored, given);
    }

    LoneLayer layer;
    const bool shares_block;
    TarnNet* const net = layer.net;
    TarnTensor& out = output(net, layer.offset);
    std::vector<std::byte> weights = std::vector<std::byte>(sizeof(TarnWeights));
    std::deque<std::vector<std::byte>> memory;
};
}

void expect_results(const std::vector<LoneRun>& runs) {
    for (const LoneRun& run : runs) {
        SCOPED_TRACE(run.what);
        Running running(run);
        const int status = running.run();
        EXPECT_EQ(status, tarn_ok);
        if (status) continue;
        EXPECT_EQ(running.result().shape.elements(), run.output.values.size());
        int place = 0;
        each_element(running.result(), run.output.values, [&]<class T>(T element, double wanted) {
            const double got = double(std::conditional_t<std::is_same_v<T, Half>, float, T>(element));
            // NaN matches any NaN, and the sign bit tells −0 from 0, which compare as equal.
            const bool same =
                std::isnan(wanted) ? std::isnan(got) : got == wanted && std::signbit(got) == std::signbit(wanted);
            EXPECT_TRUE(wanted == unwritten || same) << "element " << place << " is " << got << ", not " << wanted;
            ++place;
        });
    }
}

void expect_refusals(int status, const std::vector<LoneRun>& runs) {
    for (const LoneRun& run : runs) {
        SCOPED_TRACE(run.what);
        EXPECT_EQ(Running(run).run(), status);
    }
}
