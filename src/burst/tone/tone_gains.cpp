/*
 * Finds for each Bayer cell how much brighter or darker it should get. The cell's green, corrected
 * for lens shading, is rendered as two 8-bit images of different exposure; a smoothed weight made
 * from the dark one steers their fusion, faces may be brightened in the result, and a look turns
 * it into 10-bit tones. Each tone is then taken back to a linear green, whose ratio to the
 * measured green is the gain.
 */
#include "burst/tone/tone_gains.h"

#include "burst/plane_buffer.h"
#include "burst/tone/exposure_fusion.h"
#include "burst/tone/face_correction.h"
#include "burst/tone/shading_grid.h"
#include "burst/tone/tone_map_luma.h"
#include "common/box_mean.h"
#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
constexpr int most_light = 8191;      // of two greens
constexpr int weight_radius = 5;      // cells
constexpr int contrast = 20;

// The green, at 12 bits, that an 8-bit tone stands for.
constexpr uint16_t QHDRP_InverseToneTable[256] = {
    0, 4, 7, 11, 14, 18, 21, 25, 28, 32, 35, 39, 42, 46, 49, 52,
    56, 59, 62, 65, 69, 72, 75, 78, 82, 85, 88, 91, 95, 98, 102, 105,
    109, 113, 116, 120, 124, 127, 131, 133, 136, 140, 143, 146, 149, 153, 156, 160,
    163, 167, 171, 175, 179, 183, 187, 191, 195, 200, 204, 209, 214, 218, 223, 227,
    232, 237, 242, 247, 251, 256, 261, 265, 269, 273, 277, 282, 286, 290, 295, 299,
    303, 308, 313, 317, 322, 326, 331, 335, 340, 345, 350, 355, 359, 364, 369, 374,
    379, 385, 390, 395, 400, 405, 410, 415, 421, 427, 432, 438, 443, 450, 455, 462,
    467, 474, 479, 486, 492, 499, 506, 513, 518, 524, 530, 536, 543, 550, 555, 562,
    568, 575, 582, 590, 596, 603, 611, 618, 626, 634, 641, 647, 654, 662, 668, 675,
    683, 690, 698, 706, 712, 720, 727, 735, 743, 752, 760, 770, 779, 788, 799, 808,
    819, 830, 840, 851, 863, 874, 886, 898, 907, 919, 930, 942, 952, 964, 976, 988,
    1000, 1012, 1026, 1040, 1055, 1071, 1087, 1103, 1119, 1136, 1154, 1168, 1184, 1199, 1215, 1231,
    1247, 1264, 1283, 1299, 1316, 1335, 1352, 1371, 1391, 1410, 1427, 1444, 1463, 1482, 1499, 1519,
    1539, 1563, 1587, 1612, 1639, 1667, 1691, 1716, 1743, 1767, 1795, 1819, 1844, 1871, 1895, 1923,
    1963, 2003, 2044, 2075, 2100, 2127, 2151, 2179, 2243, 2307, 2348, 2391, 2435, 2476, 2519, 2563,
    2604, 2647, 2691, 2755, 2819, 2883, 2947, 3011, 3075, 3139, 3203, 3267, 3331, 3395, 3460, 3566,
};

// The bright exposure has 8, 4 or 2 times the light of the dark one: the less, the more the ISP gain has added.
void expose(const MergedFrame& frame, const DisplayCurve& curve, Out8 dark, Out8 bright) {
    const double isp_gain = frame.params.ispGain;   // so 1.2f counts as more than 1.2
    // 1.8f lies just below 1.8, so it still gets the middle shift. A light of 100 becomes level 13
    // in the dark exposure and, at shift 1, level 50 in the bright one.
    const int dark_shift = 3, bright_shift = isp_gain <= 1.2 ? 0 : isp_gain <= 1.8 ? 1 : 2;
    const auto shown = [&](int light, int shift) {
        // Half the divisor is added to round, which is 0 at shift 0. Rounding can lift the top:
        // 8191 at shift 3 gives 1024. The limit keeps such a level inside the curve.
        const size_t level = size_t(light + (1 << shift >> 1)) >> shift;
        return uint8_t(curve[std::min(level, curve.size() - 1)] >> display_fraction);
    };
    parallel_bands(dark.rows, [&](int from, int to) {
        // One buffer for each band, since bands may run at the same time and each row overwrites
        // it.
        std::vector<int32_t> shading_q10(static_cast<size_t>(dark.cols));
        for (int y = from; y < to; ++y) {
            shading_gains(y, dark.size(), shading_q10);
            for (int x = 0; x < dark.cols; ++x) {
                const int light = std::clamp(mul_q<10>(frame.green_sum(y, x), shading_q10[size_t(x)]), 0, most_light);
                dark(y, x) = shown(light, dark_shift);
                bright(y, x) = shown(light, bright_shift);
            }
        }
    });
}

// The dark exposure counts the more, the brighter it is itself. From 128 on its weight exceeds 1.
void weigh(In8 dark, Out8 weight) {
    parallel_rows(dark.rows, [&](int y) {
        for (int x = 0; x < dark.cols; ++x) {
            const int level = dark(y, x);
            // The slopes are 1, 2 and 1/2, and the pieces meet: 64 gives 64, 128 gives 192, and
            // 255 gives 255, which still fits a byte.
            weight(y, x) = uint8_t(level <= 64 ? level : level <= 128 ? 2 * level - 64 : 192 + (level - 128) / 2);
        }
    });
}

// The gains may take the place of the tones.
void gains_for(const MergedFrame& frame, In16 tones, Out16 gains) {
    parallel_rows(gains.rows, [&](int y) {
        for (int x = 0; x < gains.cols; ++x) {
            // Measured without the shading gains that went into the tone, so the gain carries that
            // correction as well.
            const int green = (std::clamp(frame.green_sum(y, x), 0, most_light) + 1) >> 1;
            // A tone of 400 picks entry 100, a green of 400; where 200 was measured, the gain is
            // 128, or twice. A green of 0 has no ratio and gets the neutral gain.
            const int gain = green ? QHDRP_InverseToneTable[tones(y, x) >> 2] * unit_gain / green : unit_gain;
            gains(y, x) = uint16_t(std::clamp(gain, unit_gain / 2, 8 * unit_gain));
        }
    });
}
}

void TonemappingBayerResultWithGuided(MemMgrHandle memory, const MergedFrame& frame, const DisplayCurve& curve,
                                      QHDRP_RunParams& run, Out16 gains) {
    const cv::Size size = frame.cells();
    const PlaneBuffer<uint8_t> dark(memory, size), bright(memory, size), weight(memory, size);
    const PlaneBuffer<int16_t> fused(memory, size);
    expose(frame, curve, dark, bright);
    weigh(dark, weight);
    QHDRP_BoxMeanU8(memory, weight, weight_radius);
    // Must be set before QHDRP_ToneMapLuma, which reads it from the record.
    run.toneContrast = contrast;

    fuse_two_exposures(memory, dark, bright, weight, fused);
    if (run.faceList && run.faceList->faceCount != 0) brighten_faces(memory, frame, *run.faceList, bright, fused);
    // The tones need no plane of their own: gains_for reads a cell's tone before it writes that
    // cell's gain.
    const Out16 tones = gains;
    QHDRP_ToneMapLuma(tones, fused, &run);
    gains_for(frame, tones, gains);
}
