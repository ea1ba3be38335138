/*
 * Writes what a run is given to the log, after one check: the frames and the output must be as
 * large as the set-up, else it returns bad_argument before any of these lines. The set-up comes
 * first, then the geometry of frames and output, and two further passes over the frames give their
 * gains and their colour data. It changes none of its arguments.
 */
#include "dkr/param_log.h"

#include <algorithm>

#include "common/bayer.h"
#include "common/check.h"
#include "common/log.h"

int param_log(MemMgrHandle memory, const TenebraState& state, const std::vector<_tag_RAWImage>& frames,
              const TenebraInitParam& setup, const KVIMOFFSCREEN& output) {
    // Indexed by frame.bayer, so the order of the names has to follow the values of the pattern
    // codes.
    static constexpr const char* patterns[] = {"QBP_RGGB", "QBP_GRBG", "QBP_GBRG", "QBP_BGGR"};
    // An empty list of frames passes, since all_of holds for no elements; the output is compared
    // even then.
    const auto fits = [&](const auto& image) { return image.width == setup.width && image.height == setup.height; };
    if (!std::ranges::all_of(frames, fits) || output.i32Width != setup.width || output.i32Height != setup.height)
        return keep_reason(bad_argument, "frames and output must have the size of the set-up");

    log_at(1, "function %s in", __func__);
    log_at(1, "input size=%d,fnum=%d", int(frames.size()), int(frames.size()));
    log_at(1, "work_buffer=%p,handle=%p", static_cast<void*>(memory), static_cast<const void*>(&state));
    log_at(1, "log_level=%d,faceNum=%d,enable_lsc=%d", setup.loglevel, setup.faces.count, int(setup.lsc.bEnableLSC));
    const auto first = [&](Channel c) { return double(setup.lsc.flscTable[c][0]); };
    if (setup.lsc.bEnableLSC)
        log_at(1, "lsc_w=%d,lsc_h=%d,table[0~3][0]={%.6f,%.6f,%.6f,%.6f}", setup.lsc.i32LSCWidth,
               setup.lsc.i32LSCHeight, first(channel_r), first(channel_gr), first(channel_gb), first(channel_b));
    // Only the first rectangle is logged, and with a count of 0 it isn't read.
    if (setup.faces.count) {
        const __tag_rect& face = setup.faces.rects[0];
        log_at(1, "face rect=[%d,%d,%d,%d]", face.left, face.top, face.right, face.bottom);
    }
    for (int i = 0; const _tag_RAWImage& frame : frames) {
        // An unknown pattern is reported but doesn't end the run: the name falls back to entry 0,
        // so such a frame is listed as QBP_RGGB.
        if (!is_bayer_pattern(frame.bayer))
            report_error("Bad argument", __func__, __FILE__, __LINE__, "wrong input bayer format");
        log_at(1, "Input[%02d]# width=%d,height=%d,step=%d,ppu8plane[0]=%p,bayer=%s,depth=%d", i++, frame.width,
               frame.height, frame.pitch, static_cast<void*>(frame.data),
               patterns[is_bayer_pattern(frame.bayer) ? frame.bayer : 0], frame.bitDepth);
    }
    log_at(1, "Output   # width=%d,height=%d,step=%d,ppu8plane[0]=%p", output.i32Width, output.i32Height,
           output.i32Pitch[0], static_cast<void*>(output.pu8Plane[0]));
    log_at(1, "%s", "");
    for (int i = 0; const _tag_RAWImage& frame : frames)
        log_at(1, "Input[%02d]# sensorGain=%5.2f,ispGain=%3.1f,totalGain=%5.2f,shutter=%4.1f,ev=%5.1f", i++,
               double(frame.sensorGain), double(frame.ispGain), double(frame.totalGain), double(frame.shutter),
               double(frame.ev));
    log_at(1, "%s", "");
    for (int i = 0; const _tag_RAWImage& frame : frames)
        log_at(1, "Input[%02d]# awb_gain={%.6f,%.6f,%.6f},black_level={%d,%d,%d,%d}", i++, double(frame.awbGain[0]),
               double(frame.awbGain[1]), double(frame.awbGain[2]), frame.blackLevel[0], frame.blackLevel[1],
               frame.blackLevel[2], frame.blackLevel[3]);
    log_at(1, "function %s out", __func__);
    return ok;
}
