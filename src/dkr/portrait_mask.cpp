#include "dkr/portrait_mask.h"

#include <algorithm>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "ai/image/rotate.h"
#include "common/dump.h"
#include "common/mapping.h"
#include "dkr/stage.h"
#include "mf/thumbnails.h"

namespace {
constexpr int32_t portrait_model_id = 5070;
constexpr size_t segmentation_bytes = 30 << 20;

// A handle of the segmentation, and the memory that it lives in.
struct Segmentation {
    Segmentation() { require(manager, no_memory); }
    ~Segmentation() {
        QSEG_Uninit(&handle);
        MMemMgrDestroy(manager);
    }

    const Mapping block{segmentation_bytes};       // the heap would keep as much for the next one
    const MemMgrHandle manager = MMemMgrCreate(block.data(), block.size());
    QSegHandle* handle = nullptr;
};

int32_t in_degrees(int32_t rotation) {
    switch (rotation) {
    case 1: return 0;
    case 2: return 90;
    case 4: return 180;
    case 8: return 270;
    default: return rotation;
    }
}

// Brings a dark scene to an ordinary brightness: the network has learned from daylight pictures. A bright one has 1.
// Nine tenths of the picture decide, so that a lamp or a lit window doesn't; but a face that is lit itself isn't burnt.
float gain_to_daylight(const _tag_RAWImage& frame, cv::Size thumbnail, const __tag_rect& face) {
    constexpr float ordinary = 0.25f, most = 256;             // ordinary: of the full scale, linear
    constexpr int of_a_block = 16;                            // samples
    cv::Mat1i light(thumbnail);
    each_block<Green::sum>(InS16(samples(frame)), thumbnail, _tag_NOR_BAYER_PATITEMN(frame.bayer),
                           [&](int y, int x, const BlockSums& sums) {
        light(y, x) = sums.r + sums.g + sums.b;
    });
    const auto exceeded_by = [](const cv::Mat1i& part, double share) {
        std::vector<int32_t> sorted(part.begin(), part.end());
        const auto place = sorted.begin() + ptrdiff_t(double(sorted.size()) * (1 - share));
        std::ranges::nth_element(sorted, place);
        return *place;
    };
    int32_t bright = exceeded_by(light, 0.1);
    const cv::Rect inside = cv::Rect(cv::Point(face.left, face.top) / 4, cv::Point(face.right, face.bottom) / 4) &
                            cv::Rect({}, thumbnail);
    if (!inside.empty()) bright = std::max(bright, exceeded_by(light(inside), 0.5));
    return std::clamp(ordinary * float(of_a_block << frame.bitDepth) / float(std::max(bright, 1)), 1.0f, most);
}

// As the network sees it: turned, and of its size.
cv::Mat1b upright_mask(Stages& stage, const cv::Mat& bgr, int32_t angle, uint8_t resize_mode) {
    Segmentation seg;
    log_at(2, "USE QSEG_MODEL_GM_N_PT430001_191205_HALF_NETGPU");
    // No burst waits for a compiler: the processor has its mask before a GPU has its programs.
    require_ok(stage("QSEG_Init", [&] {
        return QSEG_Init(seg.manager, portrait_model_id, &seg.handle, QSegUnit::processor);
    }));
    int32_t width = 0, height = 0, channels = 0;
    require_ok(stage("QSEG_GetSegWHC", [&] { return QSEG_GetSegWHC(seg.handle, &width, &height, &channels); }));

    const cv::Mat3b picture(height, width);
    const cv::Mat1b mask(height, width);
    const KVIMOFFSCREEN image = {format_bgr, bgr.cols, bgr.rows, {bgr.data}, {int32_t(bgr.step)}};
    require_ok(stage("QSEG_PreProcess", [&] {
        return QSEG_PreProcess(seg.handle, &image, nullptr, uint32_t(angle), picture.data, resize_mode);
    }));
    require_ok(stage("QSEG_DoSegment_SoftMaskOut", [&] {
        return QSEG_DoSegment_SoftMaskOut(seg.handle, picture.data, mask.data);
    }));
    QSEG_Uninit(&seg.handle);
    stage.step("QSEG_Uninit");
    return mask;
}
}

int getportraitmask(const _tag_RAWImage& frame, cv::Mat& mask, faceInfo& faces) {
    if (faces.count == 0) return ok;
    cv::Mat gained(frame.height / 4, frame.width / 4, CV_8UC3), plain(gained.size(), CV_8UC3);
    const float gain = gain_to_daylight(frame, plain.size(), faces.rects[0]);
    const float gains[] = {gain, gain, gain};  // not the digital gain: that one comes after the rounding to 10 bits
    spit_raw_bgr_down4(retyped(samples(frame), CV_16SC1), gained, plain, gains, _tag_NOR_BAYER_PATITEMN(frame.bayer),
                       1.0f, 0, frame.bitDepth, false);
    std::transform(faces.rotation, faces.rotation + faces.count, faces.rotation, in_degrees);
    // Means of whole areas have less noise, of which a gain makes a lot.
    return get_portrait_mask(plain, mask, faces, gain > 1 ? qseg_shrink : qseg_bilinear);
}

int get_portrait_mask(const cv::Mat& src_bgr, cv::Mat& mask, const faceInfo& faces, uint8_t resize_mode) {
    Stages stage("get_portrait_mask");
    QSegVersion version;
    QSEG_GetVersion(&version);
    log_at(2, "Segmodel version: %s date: %s", version.version, version.build_date);
    INVARIANT(src_bgr.type() == ((0) | ((3 - 1) << 3)));
    return guarded([&] {
        const int32_t angle = faces.count > 0 ? faces.rotation[0] : 0;
        const cv::Mat1b small = upright_mask(stage, src_bgr, angle, resize_mode);
        save_mat_dump(small, "%s/seg_portrait_mask.jpg", dump_prefix);
        rotate_image_u8(small.data, small.cols, small.rows, angle);
        save_mat_dump(small, "%s/seg_portrait_rotate.jpg", dump_prefix);
        cv::resize(small, mask, src_bgr.size(), 0, 0, cv::INTER_LINEAR);
        save_mat_dump(mask, "%s/seg_portrait_resize.jpg", dump_prefix);
        return ok;
    });
}

void rotate_image_u8(uint8_t* pixels, int width, int height, int angle) {
    if (!is_a_turn(angle)) return;
    const cv::Size size(width, height);
    const std::vector<uint8_t> turned(pixels, pixels + size.area());
    rotate_plane_u8(360 - angle, packed_rows(turned.data(), turned_size(size, angle)), packed_rows(pixels, size));
}
