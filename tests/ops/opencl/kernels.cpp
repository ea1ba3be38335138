// The table of kernels as a whole.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>

#include "../cases/case.h"
#include "../open_net.h"
#include "engine/opencl/runtime.h"
#include "ops/opencl_kernels.h"
#include "pool.h"
#include "support/opencl.h"

namespace {
// Cases that OpenCL refuses, or that lack one of the two float types, can't be opened as halves
// below.
bool runs_in_both_precisions(const Case& c) {
    const auto on_opencl = [](const Case::Refusal& refusal) { return refusal.backend == Backend::opencl; };
    return std::ranges::count(c.types, DataType::f32) && std::ranges::count(c.types, DataType::f16) &&
           std::ranges::none_of(c.refusals, on_opencl);
}

// Opening builds the kernels.
void open_and_note_records(const Case& c, std::set<uint32_t>& named) {
    Net net(DataType::f16);
    net.b.output(c.describe(net));
    // A case is passed over as soon as one of its operators has no record for OpenCL.
    if (!std::ranges::all_of(net.b.operators(), [](const Operator* op) { return op->opencl[0] != nullptr; })) return;
    const OpenNet opened(net.b.finish(Backend::opencl));
    ASSERT_EQ(opened.status, 0) << c.name;
    TarnNet* const n = opened.net;
    // Inputs and outputs have kernels of their own, so their records are noted along with those of
    // the layers.
    for (auto* list : {&n->inputs, &n->layers, &n->outputs})
        for (const uint32_t layer : entries(n, *list))
            named.insert(tarn_kernel_record(n, at<TarnLayer>(n, layer)->state)->record.id);
}

std::string build_log(cl_program program) {
    // Zeroed, and one byte is held back from the call, so the text always ends. A log too long for
    // it makes the query fail, and the test with it.
    char log[1 << 14] = {};
    EXPECT_EQ(tarn_clGetProgramBuildInfo(program, tarn_cl_runtime().device, CL_PROGRAM_BUILD_LOG, sizeof log - 1, log,
                                         nullptr), CL_SUCCESS);
    return log;
}
}

// A phone's compiler may lack doubles, and knows no more than the standard.
TEST(OpenClKernels, AreStandardOpenClC) {
    NEEDS_OPENCL();
    // mkdtemp writes the real name over the six X in place, so the string holds the final path
    // afterwards.
    std::string folder = testing::TempDir() + "kernels_XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    TarnClSource source;
    // Variants are numbered from 0 without gaps; the first number that has no source ends the
    // loop.
    for (const std::string& name : cl_kernel_names())
        for (uint32_t variant = 0; tarn_cl_source(name.c_str(), variant, &source); ++variant)
            std::ofstream(folder + '/' + name + '_' + std::to_string(variant) + ".cl") << source.text;
    const std::string check = "clang-19 -x cl -cl-std=CL1.2 -target spir -Werror -fsyntax-only "
                              "-Xclang -cl-ext=-cl_khr_fp64,-cl_khr_fp16 " + folder + "/*.cl ";
    // The sources must compile with either definition of MAD. A missing compiler fails the check
    // too, as the shell then returns something other than 0.
    for (const char* const precision : {"-DMAD=mad", "-DMAD=fma -DUSE_HALF_IO"})
        EXPECT_EQ(std::system((check + precision).c_str()), 0);
    std::filesystem::remove_all(folder);
}

// And each record. The device's compiler has no warning for any.
TEST(OpenClKernels, EachIsAskedForByACase) {
    NEEDS_OPENCL();
    // Held for the whole test, because the programs are looked at after the nets that had them
    // built are closed.
    const ClReference runtime;
    std::set<uint32_t> named;
    for (const Family& family : families)
        for (const Case& c : family.cases())
            if (family.only_on != Backend::vulkan && runs_in_both_precisions(c)) open_and_note_records(c, named);

    std::vector<std::string> unused;
    // The nets above are all of halves, so a kernel counts as used if its first variant was built
    // for that precision.
    for (const std::string& name : cl_kernel_names())
        if (!tarn_cl_runtime().programs.contains({name + "_buffer_half", 0})) unused.push_back(name);
    // No record asks for the first two; the others depend on a caller's type: edges.cpp runs them all.
    EXPECT_EQ(unused, (std::vector<std::string>{"input", "output", "float2half", "half2float", "uchar2dt", "ushort2dt",
                                                "dt2uchar", "dt2ushort"}));
    for (const auto& [name, entry] : tarn_cl_runtime().programs)
        EXPECT_EQ(build_log(entry.program).find("warning"), std::string::npos)
            << name.first << build_log(entry.program);
    // Used kernels don't prove that each record is: several records may share a kernel. So the ids
    // noted from the opened nets are held against the registry, whose empty places are skipped.
    for (const Operator* op : tarn_op_registry()->operators) {
        if (!op) continue;
        for (const Operator::Kernel record : op->opencl)
            EXPECT_TRUE(!record || named.contains(record->record.id))
                << op->name << ", record 0x" << std::hex << record->record.id;
    }
}
