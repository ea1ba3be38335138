// The table of kernels as a whole.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "../cases/case.h"
#include "../open_net.h"
#include "common/check.h"
#include "engine/opencl/runtime.h"
#include "ops/opencl_kernels.h"
#include "pool.h"
#include "support/opencl.h"

// A phone's compiler may lack doubles, and knows no more than the standard.
TEST(OpenClKernels, AreStandardOpenClC) {
    NEEDS_OPENCL();
    std::string folder = testing::TempDir() + "kernels_XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    for (const std::string& name : cl_kernel_names()) {
        TarnClSource source;
        ASSERT_TRUE(tarn_cl_source(name.c_str(), &source));
        std::ofstream(folder + '/' + name + ".cl") << source.text;
    }
    const std::string check = "clang-19 -x cl -cl-std=CL1.2 -target spir -Werror -fsyntax-only "
                              "-Xclang -cl-ext=-cl_khr_fp64,-cl_khr_fp16 " + folder + "/*.cl ";
    for (const char* const precision : {"-DMAD=mad", "-DMAD=fma -DUSE_HALF_IO"})
        EXPECT_EQ(std::system((check + precision).c_str()), 0);
    std::filesystem::remove_all(folder);
}

TEST(OpenClKernels, EachIsAskedForByACase) {
    NEEDS_OPENCL();
    const ClReference runtime;
    for (const Family& family : families)
        for (const Case& c : family.cases()) {
            if (!std::ranges::count(c.types, DataType::f16)) continue;
            Net net(DataType::f16);
            net.b.output(c.describe(net));
            guarded([&] { return OpenNet(net.b.finish(Backend::opencl)).status; });
        }
    std::vector<std::string> unused;
    for (const std::string& name : cl_kernel_names())
        if (!tarn_cl_runtime().programs.contains(name + "_buffer_half")) unused.push_back(name);
    // No record asks for the first two; the others depend on a caller's type: edges.cpp runs them all.
    EXPECT_EQ(unused, (std::vector<std::string>{"input", "output", "float2half", "half2float", "uchar2dt", "ushort2dt",
                                                "dt2uchar", "dt2ushort"}));
}
