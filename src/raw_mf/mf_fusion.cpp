/*
 * Drives a fusion from set-up to result. createRAWMF() builds an MF_Impl with usable settings, and
 * run() takes it through its stages, which hand their images on through members, not arguments.
 * prepare() has to come first: it checks the input and derives the sizes, noise and gains that
 * later stages read. The caller's samples are written by cn2bayer() alone, as the last step, so
 * whatever an earlier stage throws leaves them untouched.
 */
#include "raw_mf/mf_fusion.h"

#include <cmath>

#include "common/bayer.h"
#include "common/dump.h"
#include "common/gamma_curve.h"
#include "common/log.h"
#include "common/precondition.h"
#include "common/sensor_noise.h"
#include "mf/lens_shading.h"
#include "raw_mf/luminary.h"
#include "raw_mf/mf_impl.h"
#include "raw_mf/patchMatch.h"

namespace {
// Clearing the low four bits rounds down: 3000 becomes 2992. Half of that is still a multiple of
// 8, which calcLuminary() and the runs of Summary() need.
cv::Size working_size(const _tag_RAWImage& frame) { return {frame.width & ~15, frame.height & ~15}; }

int kd_min(int a, int b) { return std::min(a, b); }   // by the name that the log gives it

// In dim scenes more of the picture is too noisy to match.
float dark_threshold(int lux_index) {
    constexpr int dim = 420;
    // Up to 420 this is 0.05, about 51 of 1023 levels in WeighLumi(); an index of 920 gives 0.55.
    return float(std::max(lux_index, dim) - dim) / 1000 + 0.05f;
}
}

std::shared_ptr<RAW_MF> createRAWMF(const std::vector<_tag_RAWImage>& rawinputs, int fnum,
                                    const _tag_NOR_LenshadingTable* lscTable, const cv::Mat& lscGain) {
    const auto fusion = std::make_shared<MF_Impl>(rawinputs, fnum, lscTable, lscGain);
    // Strength is 0 in a new object, which prepare() refuses.
    fusion->setStrength(4);
    fusion->setTileSize(64);
    fusion->setIntParam(0);
    return fusion;
}

MF_Impl::MF_Impl(const std::vector<_tag_RAWImage>& rawinputs, int fnum, const _tag_NOR_LenshadingTable* lscTable,
                 const cv::Mat& lscGain)
    : frameCount(fnum), lscTable(lscTable), lscGain(lscGain) {
    // Guards the indexing below. A count of 0 or less passes here and leaves rawFrames empty,
    // which prepare() refuses.
    PRECONDITION(fnum <= static_cast<int>(rawinputs.size()));
    if (!rawinputs.empty()) reference = rawinputs[0];
    for (int i = 0; i < fnum; ++i) rawFrames.push_back(samples(rawinputs[size_t(i)]));
}

void MF_Impl::run() {
    PerfTimer timer("MF_Impl");
    prepare();
    perf_timer_step(&timer, "prepare");
    Luminary();
    perf_timer_step(&timer, "Luminary");
    get_homo_martix();
    perf_timer_step(&timer, "get_homo_martix");
    // Leaves shifts in `fields`. WeighLumi() turns them into places, which WeighColor() and
    // Summary() rely on, so the order is fixed.
    Matcher(*this).calc();
    perf_timer_step(&timer, "Matcher");
    WeighLumi();
    perf_timer_step(&timer, "WeighLumi");
    WeighColor();
    perf_timer_step(&timer, "WeighColor");
    Summary();
    perf_timer_step(&timer, "Summary");
    cn2bayer();
    perf_timer_step(&timer, "cn2bayer");
}

__tag_rect MF_Impl::getValidRect() const {
    constexpr int border = 8;   // px
    const cv::Size used = working_size(reference);
    return {border, border, used.width, used.height};
}

void MF_Impl::collectGarbage() {
    for (auto* images : {&rawFrames, &cnPlanes, &linearGray, &gray, &weights, &fields, &quarterGray}) images->clear();
    // Assigning an empty vector lets go of the memory, which clear() would keep.
    lut = std::vector<uint8_t>();
}

void MF_Impl::prepare() {
    if (tileSize != 16 && tileSize != 32) tileSize = 64;
    const cv::Size szraw(reference.width, reference.height);
    const int tilesize = tileSize, fnum = int(rawFrames.size());
    PRECONDITION((szraw.width | szraw.height) % 2 == 0);
    PRECONDITION(kd_min(szraw.width, szraw.height) > 4 * tilesize);
    PRECONDITION(0 < fnum);
    for (const cv::Mat& frame : rawFrames) PRECONDITION(frame.size() == szraw);
    PRECONDITION(is_bayer_pattern(reference.bayer));
    PRECONDITION(strength > 0 && std::isfinite(strength));

    size = working_size(reference);
    halfSize = size / 2;
    threshold = dark_threshold(reference.luxIndex);
    const double iso = reference.sensorGain * reference.ispGain * 100;
    noiseA = noise_by_light(iso);
    noiseB = raised_noise_at_black(iso);
    lut = gray_table(luminance_white);

    // A map from the caller is used as it is; the table is needed only without one.
    if (lscGain.empty()) {
        PRECONDITION(lscTable != nullptr);
        lscGain.create(szraw, CV_16UC1);
        lsc_resize(*lscTable, lscGain, reference.bayer, reference.awbGain);
    }
    PRECONDITION(lscGain.type() == CV_16UC1 && lscGain.cols >= size.width && lscGain.rows >= size.height);

    for (auto* images : {&cnPlanes, &linearGray, &gray}) images->resize(size_t(frameCount));
    homographies.assign(size_t(frameCount), cv::Matx33d::eye());
}

void MF_Impl::Luminary() {
    const SampleCorrection correction(reference);
    for (size_t i = 0; i < rawFrames.size(); ++i) {
        linearGray[i].create(halfSize, CV_16SC1);
        gray[i].create(halfSize, CV_8UC1);
        cnPlanes[i].create(halfSize, CV_16SC4);
        calcLuminary(rawFrames[i], linearGray[i], gray[i], cnPlanes[i], lscGain, correction, lut);
        save_mat_dump(gray[i], "%s/gray_%02d.jpg", mf_dump_prefix, int(i));
        save_mat_dump_scaled(linearGray[i], 0.25f, "%s/linear_gray_%02d.jpg", mf_dump_prefix, int(i));
    }
}

void MF_Impl::cn2bayer() {
    const InSites fused = cnPlanes[0];
    const OutS16 raw = rawFrames[0];
    parallel_rows(size.height, [&](int y) {
        // Even rows take sites 0 and 1, odd rows 2 and 3. For y = 5, pixel 3 of fused row 2 gives
        // its channels 2 and 3 to columns 6 and 7.
        const int first_site = 2 * (y & 1);
        const cv::Vec4s* const from = &fused(y / 2, 0);
        int16_t* const to = &raw(y, 0);
        for (int x = 0; x < fused.cols; ++x) std::copy_n(from[x].val + first_site, 2, to + 2 * x);
    });
}
