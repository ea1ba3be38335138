// What the way to an accelerator costs: ten 3 x 3 convolutions through each stand-in, against the CPU's own forward.
//
// A process has one allocator, so this one starts itself in each folder of stand-ins.
#include <cstring>
#include <filesystem>
#include <vector>

#include "bench.h"
#include "engine/engine.h"
#include "engine/vpu/shared_memory.h"
#include "ops/convolution/convolution.h"

using namespace ops;

namespace {
constexpr Shape shape = {1, 16, 128, 128};

// Copies the bytes into memory from dsp_malloc and returns the copy, as memcpy returns its
// destination. Nothing here gives it back: it lasts as long as the process.
void* shared(std::span<const std::byte> bytes) {
    return std::memcpy(dsp_malloc(uint32_t(bytes.size())), bytes.data(), bytes.size());
}

TarnNet* open(DataType type, Backend backend) {
    NetBuilder b(type);
    const Format format = {.range = Range{-1, 1}};
    Tensor x = b.input(shape, format);
    // Kernel 3 with pad 1 keeps 128 x 128, and 16 x 16 x 9 weights lead from 16 channels to 16, so
    // the layers can be chained and the output is as large as the input.
    for (int i = 0; i < 10; ++i)
        x = b.fix(conv(b, x, {.kernel = 3, .pad = 1}, std::vector<float>(16 * 16 * 9, 0.005f)), format);
    b.output(x);
    const Blobs model = b.finish(backend);
    const uint32_t workspace =
        backend == Backend::hexagon ? 0 : uint32_t(Tarn_Net_GetInfo(model.graph.data(), info_workspace_size));
    TarnNet* net;
    Tarn_Net_Create(&net, shared(model.graph), uint32_t(model.graph.size()), shared(model.weights),
                    uint32_t(model.weights.size()), workspace ? dsp_malloc(workspace) : nullptr, workspace, nullptr);
    // Serves for input and output, which each get a shared copy of their own; the vector may go at
    // the return. For floats that is 16 x 128 x 128 x 4 = 1048576 bytes.
    const std::vector<std::byte> zeros(shape.elements() * element_size(type));
    Tarn_Net_SetInputData(net, 0, shared(zeros));
    Tarn_Net_SetOutputData(net, 0, shared(zeros));
    return net;
}
}

int main(int count, char** arguments) {
    if (count < 2) {
        // Made absolute before the working directory changes, since arguments[0] may be relative
        // to the old one.
        const std::filesystem::path self = std::filesystem::canonical(arguments[0]);
        for (const std::string folder : {"dsp", "vpu"}) {
            std::filesystem::current_path(self.parent_path().parent_path() / folder);
            // The dot in LD_LIBRARY_PATH is the folder just entered, so the child loads the
            // libraries there. The folder's name as argument sends it past this branch.
            if (std::system(("LD_LIBRARY_PATH=. '" + self.string() + "' " + folder).c_str())) return 1;
        }
        return 0;
    }
    const bool dsp = arguments[1] == std::string("dsp");
    const DataType type = dsp ? DataType::u8 : DataType::f32;
    // Both nets have the same data type, so the ratio tells of the way and not of bytes against
    // floats.
    TarnNet *const device = open(type, dsp ? Backend::hexagon : Backend::vpu), *const cpu = open(type, Backend::cpu);
    int status = 0;
    compare(dsp ? "bytes, by way of the DSP" : "floats, by way of the VPU",
            [&] { status |= Tarn_Net_Forward(device, nullptr); },
            "the CPU", [&] { status |= Tarn_Net_Forward(cpu, nullptr); }, 20);
    return status != 0;
}
