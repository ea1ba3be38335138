// The trained network, from the converter's numbers to the masks of a photograph.
#include "ai/portrait/network.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "ai/image/bytes.h"
#include "ai/portrait/input.h"
#include "ai/portrait/segmentation.h"
#include "ai/portrait/tarn_net.h"
#include "engine/opencl/opencl.h"
#include "support/photograph.h"
#include "support/sweep.h"
#include "support/without_opencl.h"

namespace {
// Ties a handle to a scope: the constructor opens the model and keeps the outcome in status, and
// the destructor gives the handle back even when a test stops early at an ASSERT.
struct Segmentation {
    explicit Segmentation(int id, MemMgrHandle mem = nullptr) : status(QSEG_Init(mem, id, &handle)) {}
    ~Segmentation() { QSEG_Uninit(&handle); }

    // Prepares the image at the model's work size and then goes through the other overload. A
    // failed preparation leaves its own status and gives an empty mask, so callers check status
    // before they measure the mask.
    cv::Mat1b mask(const KVIMOFFSCREEN& image, int rotation = 0, uint8_t mode = qseg_bilinear) {
        const cv::Mat3b picture(handle->work_size());
        status = QSEG_PreProcess(handle, &image, nullptr, uint32_t(rotation), picture.data, mode);
        return status == ok ? mask(picture) : cv::Mat1b();
    }
    // The matrix comes back whatever the status, and its pixels are not initialized beforehand, so
    // they mean something only after ok.
    cv::Mat1b mask(const cv::Mat3b& picture) {
        const cv::Mat1b levels(handle->out_size());
        status = QSEG_DoSegment_SoftMaskOut(handle, picture.data, levels.data);
        return levels;
    }

    // Must stay above status. Members are initialized in the order of declaration, and the
    // initializer of status has QSEG_Init write into handle; the other way round, nullptr would
    // overwrite the new handle.
    QSegHandle* handle = nullptr;
    int status;
};

KVIMOFFSCREEN image_of(const cv::Mat3b& bgr) { return packed_image(format_bgr, bgr.data, bgr.size()); }

// Intersection over union.
double overlap(const cv::Mat1b& mask, cv::Mat1b other) {
    // other is a matrix header of its own, so giving it a resized buffer leaves the caller's mask
    // at its size. Masks of models with different output sizes can be compared this way.
    cv::resize(other, other, mask.size());
    // The cast comes before the division, which would otherwise be one of integers. Two masks
    // without a pixel above 127 give 0/0, a NaN, and that fails an EXPECT_GE.
    return double(cv::countNonZero((mask > 127) & (other > 127))) / cv::countNonZero((mask > 127) | (other > 127));
}

void expect_the_person(const cv::Mat1b& mask) {
    // The places follow the size of the mask, so the same check serves models of different output
    // sizes. The limits of 240 and 15 are for averages, which leaves room for a few soft pixels.
    const PhotographPlaces places(mask.size());
    for (const cv::Rect& person : {places.face, places.chest}) EXPECT_GT(cv::mean(mask(person))[0], 240);
    for (const cv::Rect& wall : {places.left_of_head, places.right_of_head}) EXPECT_LT(cv::mean(mask(wall))[0], 15);
}

constexpr int side = 320;

// The graph is built for 320 whatever is asked; described_side changes only the layer
// descriptions. A different value thus makes a network whose description contradicts its graph.
QSegTarnNet net_on(TarnBackendId backend, int described_side = side) {
    ops::Blobs blobs = portrait_model({side}, backend);
    const QSegLayerDesc in = {described_side, described_side, 3, {0, 0, 0}, {255, 255, 255}};
    return {{std::move(blobs.graph), std::move(blobs.weights), {in}, {{described_side, described_side, 2}}}, nullptr};
}

// The scores come from another program's evaluation of the trained file.
void expect_the_known_scores(TarnBackendId backend, QSegLayout layout) {
    QSegTarnNet net = net_on(backend);
    ASSERT_EQ(net.create(), ok);
    // The three channels differ and none is symmetric to another, so swapped axes or channels
    // change the input. The product is taken before the shift: at row 50, column 200 the third
    // channel is 10000 >> 6 = 156.
    const auto level = [](int c, int y, int x) { return c == 0 ? x : c == 1 ? y : x * y >> 6; };
    const Bytes picture = layout == qseg_planar
        ? drawn({side, 3 * side}, 1, 0, [&](int y, int x) { return level(y / side, y % side, x); })
        : drawn({side, side}, 3, 0, [&](int y, int x) { return level(x % 3, y, x / 3); });
    // Starts at 1 so that the zeros expected of the first plane must have been written by forward.
    // The second plane begins at row 320.
    const cv::Mat1f scores(2 * side, side, 1.0f);
    float* const results[] = {const_cast<float*>(scores[0])};
    const int32_t whole[] = {1, 3, side, side, 1}, too_large[] = {1, 3, side, side + 16, 1};
    // Both refused calls come before the good one, which shows that a refusal leaves the network
    // usable.
    EXPECT_EQ(net.forward(&picture.data, results, 2, nullptr), bad_argument);
    EXPECT_EQ(net.forward(&picture.data, results, layout, too_large), bad_argument);
    // The planar run states its shape and the interleaved one passes null, so both ways of calling
    // are covered.
    ASSERT_EQ(net.forward(&picture.data, results, layout, layout == qseg_planar ? whole : nullptr), ok);
    EXPECT_EQ(cv::countNonZero(scores.rowRange(0, side)), 0);
    const struct { int y, x; float score; } known[] = {
        {0, 0, -48.80f}, {50, 200, -53.86f}, {255, 101, -213.90f}, {319, 319, -1.50f}};
    for (const auto [y, x, score] : known) EXPECT_NEAR(scores(side + y, x), score, 0.05) << y << ' ' << x;
    EXPECT_EQ(net.release(), ok);
}

// Full range, with gaps between the rows.
struct Yuv {
    Yuv(const cv::Mat3b& bgr, uint32_t format) : luma(bgr.size(), 1, 24), chroma(bgr.size() / 2, 2, 40) {
        cv::Mat3b y_cr_cb;
        cv::cvtColor(bgr, y_cr_cb, cv::COLOR_BGR2YCrCb);
        // Four pixels share a chroma pair. Both rows of a block write the same place and the lower
        // one stays, while Cr and Cb come from neighbouring columns. The picture needs even sides,
        // or the last row or column would fall outside chroma.
        for (int y = 0; y < bgr.rows; ++y)
            for (int x = 0; x < bgr.cols; ++x) {
                luma(y, x) = y_cr_cb(y, x)[0];
                // Index 1 is Cr and 2 is Cb. NV21 puts Cr into the even bytes, NV12 puts Cb there.
                chroma(y / 2, x) = y_cr_cb(y, x)[(x % 2 == 0) == (format == format_nv21) ? 1 : 2];
            }
        image = yuv_image(format, luma, chroma);
    }
    Bytes luma, chroma;
    KVIMOFFSCREEN image;
};
}

TEST(PortraitNetwork, GivesTheKnownScoresOnTheCpu) {
    expect_the_known_scores(TarnBackendId::cpu, qseg_interleaved);
    expect_the_known_scores(TarnBackendId::cpu, qseg_planar);
    EXPECT_EQ(net_on(TarnBackendId::cpu, side - 16).create(), bad_argument);
}

TEST(PortraitNetwork, GivesTheKnownScoresOnOpenCl) {
    NEEDS_OPENCL();
    expect_the_known_scores(TarnBackendId::opencl, qseg_interleaved);
    // The network is local to the helper, so by now its OpenCL objects must be gone.
    EXPECT_EQ(test_opencl::objects(), 0);
}

TEST(Segmentation, TakesTheCpuWhereOpenClHasNoKernels) {
    // Reads the choice from the graph that was built, without creating a network.
    const auto backend = [] {
        QSegModelDesc model;
        return TarnBackendId(Tarn_Net_GetInfo(QSEG_BuildModel5070(&model)->nets[0].graph.data(), info_backend));
    };
    EXPECT_EQ(backend(), opencl_expected ? TarnBackendId::opencl : TarnBackendId::cpu);
    for (const char* const vendor : {"Somebody", "QUALCOMM"}) {        // no runtime; tensors in images
        const test_opencl::Disguise disguise({vendor, "", "Adreno(TM) 650"});
        EXPECT_EQ(backend(), TarnBackendId::cpu) << vendor;
    }
}

TEST(Segmentation, TakesTheCpuWhereADriverFails) {
    NEEDS_OPENCL();
    const cv::Mat3b picture = photograph();
    test_opencl::fail_call(0);
    EXPECT_EQ(Segmentation(5070).status, ok);
    // The first fail_call(0) starts a count and this one returns it: the calls that one
    // undisturbed start makes. A quarter and a half of it put the failure at different stages of
    // the start.
    const int calls = test_opencl::fail_call(0);
    for (const int n : {calls / 4, calls / 2}) {
        test_opencl::fail_call(n, calls);      // from there on: some calls are tried again, or may fail
        Segmentation model(5070);
        // Ends the failures before the mask is made. The absence of OpenCL objects then shows that
        // the model had already settled on the processor while it was being opened.
        test_opencl::fail_call(0);
        ASSERT_EQ(model.status, ok);
        EXPECT_EQ(test_opencl::objects(), 0);
        expect_the_person(model.mask(image_of(picture)));
    }
}

TEST(Segmentation, GoesOnOnTheCpuWhereADriverFailsToRun) {
    NEEDS_OPENCL();
    const cv::Mat3b picture = photograph();
    const auto find_the_person = [&](int failing) {
        Segmentation model(5070);
        // Set only once the model is open, so the failure hits preparation or segmentation and not
        // the start.
        test_opencl::fail_call(failing);
        const cv::Mat1b mask = model.mask(image_of(picture));
        const int calls = test_opencl::fail_call(0);
        EXPECT_EQ(model.status, ok) << failing;
        expect_the_person(mask);
        return calls;
    };
    // The run with 0 fails nothing and counts the calls; the next runs fail the first, the middle
    // and the last of them.
    const int calls = find_the_person(0);
    for (const int n : {1, calls / 2, calls}) find_the_person(n);
}

TEST(Segmentation, KnowsItsModelsByTheirIds) {
    const std::pair<int, int> rows[] = {{3, 12},   {4, 2},    {10000, 2}, {0, 2},     {-5, 2},
                                        {5083, 12}, {5084, 2}, {9000, 12}, {9999, 2}, {5070, ok}};
    for (const auto& [id, status] : rows) {
        Segmentation model(id);
        EXPECT_EQ(model.status, status) << id;
        // Some models are refused and still leave a handle, which has to be closed and reports
        // sizes of zero.
        ASSERT_EQ(model.handle != nullptr, status != bad_argument);
        if (!model.handle) continue;
        // A handle that is already set is refused, and it must survive that, since the next call
        // uses it.
        EXPECT_EQ(QSEG_Init(nullptr, id, &model.handle), bad_argument);
        cv::Vec3i sizes;
        EXPECT_EQ(QSEG_GetSegWHC(model.handle, &sizes[0], &sizes[1], &sizes[2]), ok);
        EXPECT_EQ(sizes, status == ok ? cv::Vec3i(320, 320, 2) : cv::Vec3i());
    }
    int registered = 0;
    // Counts the ids the table knows; adding or removing a model means changing the number below.
    for (int id = 0; id <= 10000; ++id) registered += model_traits(id) != nullptr;
    EXPECT_EQ(registered, 283);
}

TEST(Segmentation, EveryModelFindsThePerson) {
    const cv::Mat3b picture = photograph();
    const auto with_every_model = [&] {
        // The temporary model is closed at the end of the statement; the mask owns its pixels and
        // outlives it.
        const cv::Mat1b mask = Segmentation(5070).mask(image_of(picture));
        expect_the_person(mask);
        for (const int id : {23, 97}) EXPECT_GE(overlap(mask, Segmentation(id).mask(image_of(picture))), 0.9) << id;
    };
    if (opencl_expected) with_every_model();
    // Lasts to the end of the test, so the run with OpenCL has to come first.
    const WithoutOpenCl cpu;
    with_every_model();
}

TEST(Segmentation, EveryFormatModeAndRotationGivesTheSameMask) {
    SWEEP();
    const WithoutOpenCl cpu;
    Segmentation model(5070);
    cv::Mat3b picture = photograph();
    const cv::Mat1b upright = model.mask(image_of(picture));
    // The picture is turned a further quarter counterclockwise after each round, so in each round
    // the rotation passed on is the one that sets it upright. All 36 combinations are therefore
    // compared with the same mask.
    for (const int rotation : {0, 90, 180, 270}) {
        const Yuv nv12(picture, format_nv12), nv21(picture, format_nv21);
        for (const KVIMOFFSCREEN& image : {image_of(picture), nv12.image, nv21.image})
            for (const QSegResize mode : {qseg_bilinear, qseg_shrink, qseg_area}) {
                const cv::Mat3b prepared(side, side);
                QSEG_PrepareInput(*model.handle, image, nullptr, rotation, prepared.data, mode);
                EXPECT_GE(overlap(upright, model.mask(prepared)), 0.9)
                    << rotation << ' ' << image.u32PixelArrayFormat << ' ' << int(mode);
            }
        // The source is a clone because the destination takes another shape and must not share its
        // pixels.
        cv::rotate(picture.clone(), picture, cv::ROTATE_90_COUNTERCLOCKWISE);
    }
}

TEST(Segmentation, AnyAllocationMayFail) {
    SWEEP();
    const cv::Mat3b picture = photograph();
    const Yuv yuv(picture, format_nv21);
    const ClReference runtime;                             // keeps the compiled programs from handle to handle
    EXPECT_EQ(Segmentation(5070).status, ok);              // compiles the programs
    // Taken after a complete start, so that what stays loaded between models is not mistaken for a
    // leak.
    const int held = host::blocks_held(), objects = test_opencl::objects();
    // asked is the number of allocations the last run made. The loop goes one past it, to a run in
    // which nothing fails, and that run has to end with ok.
    for (int n = 1, asked = 1; n <= asked + 1; ++n) {
        host::fail_allocation(n);
        int status;
        {
            // The inner block closes the model before the blocks and objects are counted; status
            // is copied out first.
            Segmentation model(5070);
            if (model.status == ok) model.mask(yuv.image, 90, qseg_shrink);
            status = model.status;
        }
        asked = host::fail_allocation(0);
        // What fails on the GPU may do on the processor.
        EXPECT_TRUE(status == ok || (n <= asked && (status == tarn_no_room || status == no_memory)))
            << n << ' ' << status;
        EXPECT_EQ(host::blocks_held(), held) << n;
        EXPECT_EQ(test_opencl::objects(), objects) << n;
    }
}
