/*
 * Gathers the state that the stages of the fusion share: sizes and gains of the burst, a view of
 * each frame's samples, and alignment data that starts as if nothing had moved out of view. Spare
 * buffers are appended behind the frames on request.
 */
#include "dkr/raw_hdr.h"

#include "common/dump.h"
#include "common/view.h"

RAW_HDR::RAW_HDR(const std::vector<_tag_RAWImage>& hdrArray, unsigned _fnum, int ai_workmode, bool demosaic_fusion,
                 const faceInfo* faces, int camerastate, const cv::Mat& portrait_mask, FramePool* pool)
    : ai_workmode(ai_workmode), demosaic_fusion(demosaic_fusion), camerastate(camerastate), faces(faces),
      portrait_mask(portrait_mask), pool(pool) {
    // The list may be longer; _fnum has to be at least 1, as the reference is at _fnum - 1.
    INVARIANT(hdrArray.size() >= _fnum);
    const _tag_RAWImage &first = hdrArray[0], &reference = hdrArray[_fnum - 1];
    bayer = first.bayer;
    bit_depth = first.bitDepth;
    fusion_num = int(_fnum);
    ref_id = fusion_num - 1;
    hdr_num = fusion_num + 1;
    width = first.width;
    height = first.height;
    thumb_width = width / thumb_scale;
    thumb_height = height / thumb_scale;
    total_gain = first.totalGain;
    ref_total_gain = reference.totalGain;

    for (unsigned i = 0; i < _fnum; ++i) {
        const _tag_RAWImage& frame = hdrArray[i];
        raw_mats.push_back(retyped(samples(frame), CV_16SC1));
        evs.push_back(frame.ev);
        SaveData(frame.data, width * height * 2, "%s/hdr_frames_%d.raw", dump_prefix, int(i));
    }
    homo_matrix.resize(_fnum);
    valid_rects.assign(_fnum, {0, 0, thumb_width, thumb_height});
}

// Counts buffers already there: with 3 frames and a count of 2 it fills up to 5, and a second such
// call adds none.
void RAW_HDR::provide_spare_frames(int count) {
    while (int(raw_mats.size()) < fusion_num + count) raw_mats.push_back(plane(CV_16SC1));
}
