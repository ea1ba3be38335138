/*
 * Takes a burst through its steps in place: the fusion, or a plain rescale, leaves working-scale
 * samples in frame 0's crop, later steps alter these, and the last one clips them back to raw
 * levels. The caller's record carries the settings in and the results out. Initialize must come
 * before a run and release after it, since they set and clear allocator hooks that the whole
 * process shares.
 */
#include "brivex/brivex.h"

#include "brivex/core.h"
#include "brivex/lens_shading.h"
#include "brivex/parameters.h"
#include "brivex/scale.h"
#include "brivex/tone.h"
#include "brivex/work.h"
#include "common/check.h"
#include "common/raw_format.h"

namespace {
void* brivex_mem_alloc(void* handle, size_t size) { return MMemAlloc(static_cast<MemMgrHandle>(handle), size); }
int brivex_mem_free(void* handle, void* block) {
    MMemFree(static_cast<MemMgrHandle>(handle), block);
    return 0;
}

cv::Mat whole(const KVIMOFFSCREEN& image) { return retyped(samples(image), CV_16SC1); }

cv::Mat brivex_frame_view(const KVIMOFFSCREEN& image, const __tag_rect& crop) {
    return whole(image)(as_rect(crop));
}

qm_brivex_work work_of(const qm_brivex_param& md, const __tag_rect& crop) {
    qm_brivex_work work;
    work.verbose = md.verbose;
    work.spatial = md.spatial;
    work.tilesize = md.tilesize;
    work.csvar = md.csvar;
    work.bdlarge = md.bdlarge;
    work.rawiso = md.ispgain * 100 * md.sensorgain;
    work.blacklevel = md.blacklevel[0];
    work.whitelevel = md.whitelevel[0];
    for (int c = 0; c < 3; ++c) work.wbgain[c] = md.wbbgr[c] * md.ispgain;
    work.count = md.count;
    work.idxref = md.idxref;
    work.chktime = md.chktime;
    for (int i = 0; i < md.count; ++i) work.input.push_back(brivex_frame_view(md.input[i], crop));
    return work;
}

// White balance is taken out again, the ISP gain stays.
brivex_clamp_body to_raw_scale(const qm_brivex_param& md) {
    // How many working steps make one raw step: with levels 64 and 1023 it is working_white / 959.
    const double scale = double(working_white) / (md.whitelevel[0] - md.blacklevel[0]);
    const double gains[] = {md.wbbgr[0] * scale, md.wbbgr[1] * scale, md.wbbgr[2] * scale};
    return {md.blacklevel[0], gains, 0, md.whitelevel[0], true};
}

LensGrid lens_grid(const KVIMOFFSCREEN& table) {
    LensGrid grid;
    for (size_t k = 0; k < 4; ++k) {   // the cells are blue, green / green, red
        const size_t plane = 3 - k;
        // The pitch is in bytes and the grid counts floats, so 68 becomes 17. A pitch of 0 means
        // that the rows follow one another without a gap.
        const ptrdiff_t pitch = table.i32Pitch[plane] ? table.i32Pitch[plane] / 4 : table.i32Width;
        grid[k] = {reinterpret_cast<const float*>(table.pu8Plane[plane]), table.i32Height, table.i32Width, pitch};
    }
    return grid;
}

// There is none in this library: whoever has one finds all that it needs in the record.
void brivex_aiden_process(qm_brivex_aiden_state*) {}

void run(qm_brivex_param* md) {
    md->stageidx = 0;
    md->tick_total = 0;
    md->tick_last = cv::getTickCount();
    const __tag_rect crop = brivex_check(md);
    finish_step(*md, false, "brivex camera");

    md->spatial = md->spatial != 0;
    if (md->verbose & 1)
        qm::printf(0, "%-40scroprect: %d×%d+%d+%d\n", "│ │", crop.right - crop.left, crop.bottom - crop.top, crop.left,
                   crop.top);
    const brivex_clamp_body clip = to_raw_scale(*md);   // before frame 0 changes: it may find no memory
    const cv::Mat frame = brivex_frame_view(md->input[0], crop);
    {
        // The inner block ends the life of work, so the buffers it still holds are given back
        // before the later steps run.
        qm_brivex_work work = work_of(*md, crop);
        if (md->stepmask & step_fusion) {
            brivex_stage_driver(work);
            md->count = work.count;
            md->idxref = work.idxref;
        } else {
            // Without the fusion, frame 0 still has to reach the working scale, because the final
            // clip divides that scale out again.
            to_working_scale(work)(frame);
            md->idxref = 0;
        }
    }
    finish_step(*md, false, "brivex implement");

    if (wants_lens_shading(*md)) brivex_lsc_apply(frame, lens_grid(md->lsctable));
    finish_step(*md, false, "lens shading");

    if (md->count >= 2) {
        // Taken after lens shading but before the AI denoise and tone mapping, so frame 1 keeps
        // the picture without those two. The whole frame is copied, which gives both the same
        // border around the crop.
        const cv::Mat copy = whole(md->input[1]);
        whole(md->input[0]).copyTo(copy);
    }
    // The last counted frame serves as scratch only from three frames on: of 5 it is input[4].
    // With two it would be input[1], which has just received the copy.
    uint8_t* const scratch = md->count >= 3 ? md->input[md->count - 1].pu8Plane[0] : nullptr;
    if (md->stepmask & step_ai_denoise) {
        *md->aiden = {md->verbose, -1, md->ispgain * md->sensorgain, whole(md->input[0]), as_rect(crop), scratch};
        brivex_aiden_process(md->aiden);
    }
    finish_step(*md, false, "ai denoise");

    if (md->stepmask & step_tone) {
        brivex_tone_state tone;
        tone.verbose = md->verbose;
        tone.image = frame;
        tone.scratch = scratch;
        brivex_tone_pipeline(tone);
    }
    finish_step(*md, false, "tone mapping");

    // The copy is in working scale too, so it needs the same way back. Only the crop is converted:
    // the border was copied from raw samples that never left their scale.
    if (md->count >= 2) clip(brivex_frame_view(md->input[1], crop));
    clip(frame);
    finish_step(*md, false, "clip");
    // Each edge moves inwards by 2 or 3 px to an even number, which keeps whole colour cells: left
    // 0 becomes 2 and left 1 becomes 4, right 4000 becomes 3998 and right 3999 becomes 3996.
    md->croprect = {(crop.left + 3) & ~1, (crop.top + 3) & ~1, (crop.right - 2) & ~1, (crop.bottom - 2) & ~1};
}
}

int qm_brivex_initialize(qm_brivex_param* md) {
    QM_ASSERT(md);
    return guarded([&] {
        // Saved first because the reset below clears it. It is the one field a caller sets before
        // this call; others set earlier are lost.
        const MemMgrHandle memhandle = md->memhandle;
        *md = {};
        md->memhandle = memhandle;
        if (memhandle) qm_set_alloc_hooks(brivex_mem_alloc, brivex_mem_free, memhandle);
        else qm_set_alloc_hooks(nullptr, nullptr, nullptr);
        md->aiden = new qm_brivex_aiden_state;
        return ok;
    });
}

int qm_brivex_run(qm_brivex_param* md) {
    QM_ASSERT(md);
    return guarded([&] {
        run(md);
        return ok;
    });
}

int qm_brivex_release(qm_brivex_param* md) {
    QM_ASSERT(md);
    delete md->aiden;
    md->aiden = nullptr;
    // The hooks belong to no single record, so blocks of other records must have been freed by now
    // as well.
    qm_set_alloc_hooks(nullptr, nullptr, nullptr);
    return ok;
}

LibVersion qm_brivex_get_version() {
    return {1, 0, 125235111, 33, "Norvale_Brivex_1.0.125235111.33", "Aug 20 2020, 18:20:24", "Norvale Vesperine"};
}
