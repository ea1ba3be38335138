#include "dkr/merge/run_raw_mf.h"

#include "common/bayer_planes.h"
#include "common/log.h"
#include "common/precondition.h"
#include "common/settings.h"
#include "dkr/camera_mode.h"
#include "raw_mf/luminary.h"
#include "raw_mf/mf_fusion.h"

namespace {
// The darker the scene, the more is merged, and by larger tiles.
void tune(RAW_MF& fusion, const _tag_RAWImage& frame) {
    constexpr float high_gain = 64;
    constexpr int dark_lux_index = 451;
    fusion.setStrength(std::max((frame.totalGain - high_gain) / 100, 0.0f) + 1.25f);
    fusion.setIntParam(0);
    fusion.setTileSize(frame.luxIndex >= dark_lux_index ? 64 : 32);
    fusion.setToneSegments(camera_mode(GlobalCameraMode).tone_segments);
}
}

int run_raw_mf(std::vector<_tag_RAWImage>& MFArray, const _tag_NOR_LenshadingTable& lsc, const cv::Mat& mosaic,
               TenebraInitParam& setup, KVIMOFFSCREEN& output) {
    return guarded([&] {
        PerfTimer timer("run_raw_mf");
        PRECONDITION(!MFArray.empty());
        const _tag_RAWImage& frame = MFArray[0];
        // More than the fusion asks for. That it refuses odd sides is left to it.
        PRECONDITION(mosaic.cols >= (frame.width & ~1) && mosaic.rows >= (frame.height & ~1));
        const std::shared_ptr<RAW_MF> fusion = createRAWMF(MFArray, int(MFArray.size()), &lsc, mosaic);
        tune(*fusion, frame);
        perf_timer_step(&timer, "createRAWMF");
        fusion->run();
        perf_timer_step(&timer, "run");

        // What the fusion leaves out lies outside the crop, but later stages blur across its edge.
        const __tag_rect valid = fusion->getValidRect();
        correct_beyond({valid.right, valid.bottom}, frame, mosaic);
        const _tag_RAWImage merged = in_output(frame, output);
        copy_samples(frame, merged);
        narrow_to_inside(setup.croprect, valid);
        fusion->collectGarbage();
        perf_timer_step(&timer, "collectGarbage");
        return int{ok};
    });
}

cv::Mat gain_mosaic(const GainPlanes& shading) {
    cv::Mat1w mosaic(2 * shading[0].rows, 2 * shading[0].cols);
    parallel_rows(mosaic.rows, [&](int y) {
        const size_t site = size_t(2 * (y & 1));
        join_row(shading[site].row(y / 2), shading[site + 1].row(y / 2), mosaic[y]);
    });
    return mosaic;
}
