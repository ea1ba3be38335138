#include "brivex/brivex.h"

#include <cerrno>
#include <cfloat>
#include <climits>
#include <cmath>

#include "brivex/core.h"
#include "brivex/lens_shading.h"
#include "brivex/scale.h"
#include "brivex/tone.h"
#include "brivex/work.h"
#include "common/bayer.h"
#include "common/check.h"
#include "common/raw_format.h"

namespace {
constexpr const char* indent = "│ │";

// The library's own numbers of the Bayer patterns.
enum Pattern { Raw_Patt_RGGB, Raw_Patt_BGGR, Raw_Patt_GRBG, Raw_Patt_GBRG, Raw_Patt_Impl };

// What a caller may get wrong is checked before any frame is touched: a line in the log, and status 2.
#define BRIVEX_CHECK(...) \
    do { \
        if (!(__VA_ARGS__)) refuse("brivex_check failed : " #__VA_ARGS__ "\n"); \
    } while (false)

[[noreturn]] void refuse(const char* line) {
    qm::printf(0, "%s", line);
    errno = EINVAL;
    throw Fault(bad_argument);
}

void* brivex_mem_alloc(void* handle, size_t size) { return MMemAlloc(static_cast<MemMgrHandle>(handle), size); }
int brivex_mem_free(void* handle, void* block) {
    MMemFree(static_cast<MemMgrHandle>(handle), block);
    return 0;
}

void brivex_decode_raw_format(uint32_t code, int* pattern, int* depth) {
    constexpr Pattern own[] = {Raw_Patt_RGGB, Raw_Patt_GRBG, Raw_Patt_GBRG, Raw_Patt_BGGR};
    int32_t theirs = -1;
    parse_raw_format(code, depth, &theirs);
    if (is_bayer_pattern(theirs)) *pattern = own[theirs];
    else qm::printf(0, "unsupport KVIM_PAF_RAW type %u\n", code);
}

cv::Mat whole(const KVIMOFFSCREEN& image) {
    const size_t step = image.i32Pitch[0] ? size_t(image.i32Pitch[0]) : size_t(cv::Mat::AUTO_STEP);
    return {image.i32Height, image.i32Width, CV_16SC1, image.pu8Plane[0], step};
}

cv::Mat brivex_frame_view(const KVIMOFFSCREEN& image, const __tag_rect& crop) {
    return whole(image)({crop.top, crop.bottom}, {crop.left, crop.right});
}

// The largest part whose sides are multiples of 16, and whose first cell is blue, green / green, red.
__tag_rect crop_of(const KVIMOFFSCREEN& image, int pattern) {
    const int cols = (image.i32Width - 2) & ~15, rows = (image.i32Height - 2) & ~15;
    const int left = ((image.i32Width - cols) / 2 & ~1) + (pattern == Raw_Patt_RGGB || pattern == Raw_Patt_GBRG);
    const int top = ((image.i32Height - rows) / 2 & ~1) + (pattern == Raw_Patt_RGGB || pattern == Raw_Patt_GRBG);
    return {left, top, left + cols, top + rows};
}

void print_parameters(const qm_brivex_param& md) {
    const auto number = [](const char* name, int value) { qm::printf(0, "%16s = %d\n", name, value); };
    const auto real = [](const char* name, float value) { qm::printf(0, "%16s = %f\n", name, double(value)); };
    const auto image = [](const char* name, const KVIMOFFSCREEN& i) {
        qm::printf(0, "%16s = %dx%d, step %d, paf %u\n", name, i.i32Width, i.i32Height, i.i32Pitch[0], i.u32PixelArrayFormat);
    };
    number("verbose", md.verbose);
    number("spatial", md.spatial);
    number("tilesize", md.tilesize);
    number("stepmask", md.stepmask);
    real("csvar", md.csvar);
    real("bdlarge", md.bdlarge);
    number("blacklevel[0]", md.blacklevel[0]);
    number("whitelevel[0]", md.whitelevel[0]);
    qm::printf(0, "%16s = %f, %f, %f\n", "wbbgr", double(md.wbbgr[0]), double(md.wbbgr[1]), double(md.wbbgr[2]));
    real("ispgain", md.ispgain);
    real("sensorgain", md.sensorgain);
    real("adrcgain", md.adrcgain);
    real("shutter", md.shutter);
    real("luxindex", md.luxindex);
    number("scenemode", md.scenemode);
    number("camerastate", md.camerastate);
    number("cameramode", md.cameramode);
    number("facecnt", md.facecnt);
    number("count", md.count);
    number("idxref", md.idxref);
    number("chktime", md.chktime);
    number("chkcount", md.chkcount);
    image("input[0]", md.input[0]);
    image("lsctable", md.lsctable);
}

// In the light that some camera modes are made for, frames are darker than their gains tell.
void apply_camera_mode(qm_brivex_param* md) {
    double factor = 1;
    if (md->luxindex < 100) return;
    if ((md->cameramode & ~0xff) == 0x1000) {
        if (md->luxindex > 480) factor = 1 + (double(md->luxindex) - 400) / 100;
        if (md->cameramode == 4224) md->sensorgain /= 100;
    } else if (md->cameramode == 1164 && md->luxindex > 400) {
        factor = 1 + (double(md->luxindex) - 400) / 100;
    }
    md->ispgain *= float(factor);
    if (md->verbose & 1) qm::printf(0, "%-40sispgain = %f\n", indent, double(md->ispgain));
}

void check_gains(const qm_brivex_param* md) {
    const float rawiso = md->ispgain * 100 * md->sensorgain;
    BRIVEX_CHECK(FLT_EPSILON < md->csvar && 1.F <= rawiso && rawiso < FLT_MAX);
    for (const float wbgain : md->wbbgr) BRIVEX_CHECK(FLT_EPSILON < wbgain && wbgain * md->ispgain < FLT_MAX);
}

bool wants_lens_shading(const qm_brivex_param& md) {
    return md.stepmask & step_lens_shading && md.lsctable.i32Width >= 3 && md.lsctable.i32Height >= 3;
}

// Returns the part of the frames that is worked on.
__tag_rect check(qm_brivex_param* md) {
    BRIVEX_CHECK((0 < md->count) && (md->count <= QM_BRIVEX_MaxInput));
    int patt = -1, depth = 0;
    brivex_decode_raw_format(md->input[0].u32PixelArrayFormat, &patt, &depth);
    BRIVEX_CHECK(static_cast<unsigned>(patt) < Raw_Patt_Impl);
    BRIVEX_CHECK(9 <= depth && depth <= 14);
    BRIVEX_CHECK((md->tilesize & (md->tilesize - 1)) == 0);
    BRIVEX_CHECK(16 <= md->tilesize && md->tilesize <= 64);
    for (int cn = 0; cn < 4; ++cn) {
        if (md->whitelevel[cn] <= md->blacklevel[cn]) md->whitelevel[cn] = (1 << depth) - 1;
        BRIVEX_CHECK(0 <= md->blacklevel[cn]);
        BRIVEX_CHECK(md->blacklevel[cn] < md->whitelevel[cn]);
        BRIVEX_CHECK(md->whitelevel[cn] <= SHRT_MAX);
    }

    for (int i = 0; i < md->count; ++i) {
        const KVIMOFFSCREEN& input = md->input[i];
        BRIVEX_CHECK(input.i32Width == md->input[0].i32Width && input.i32Height == md->input[0].i32Height);
        BRIVEX_CHECK(input.pu8Plane[0] != NULL);
        BRIVEX_CHECK(input.i32Pitch[0] == 0 || (input.i32Pitch[0] % 2 == 0 && input.i32Pitch[0] / 2 >= input.i32Width));
    }
    const int smallest = md->stepmask & step_fusion ? 4 * md->tilesize : 0;
    BRIVEX_CHECK(md->input[0].i32Width >= 18 && md->input[0].i32Height >= 18);
    const __tag_rect crop = crop_of(md->input[0], patt);
    const int brows = crop.bottom - crop.top, bcols = crop.right - crop.left;
    BRIVEX_CHECK(brows > smallest && bcols > smallest);
    if (wants_lens_shading(*md)) {
        BRIVEX_CHECK(md->lsctable.i32Height <= brows / 2 && md->lsctable.i32Width <= bcols / 2);
        for (int cn = 0; cn < 4; ++cn) {
            const int step = md->lsctable.i32Pitch[cn];
            BRIVEX_CHECK(md->lsctable.pu8Plane[cn] != NULL);
            BRIVEX_CHECK(step == 0 || (step % 4 == 0 && step / 4 >= md->lsctable.i32Width));
        }
    }
    return crop;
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
    work.chkcount = md.chkcount;
    for (int i = 0; i < md.count; ++i) work.input.push_back(brivex_frame_view(md.input[i], crop));
    return work;
}

// White balance is taken out again, the ISP gain stays.
brivex_clamp_body to_raw_scale(const qm_brivex_param& md) {
    const double scale = double(working_white) / (md.whitelevel[0] - md.blacklevel[0]);
    return {md.blacklevel[0], {md.wbbgr[0] * scale, md.wbbgr[1] * scale, md.wbbgr[2] * scale}, 0, md.whitelevel[0], true};
}

LensGrid lens_grid(const KVIMOFFSCREEN& table) {
    LensGrid grid;
    for (size_t k = 0; k < 4; ++k) {   // the cells are blue, green / green, red
        const size_t plane = 3 - k;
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
    if (md->verbose & 1) print_parameters(*md);
    const __tag_rect crop = check(md);
    apply_camera_mode(md);
    check_gains(md);
    finish_step(*md, false, "brivex camera");

    md->spatial = md->spatial != 0;
    if (md->verbose & 1)
        qm::printf(0, "%-40scroprect: %d×%d+%d+%d\n", indent, crop.right - crop.left, crop.bottom - crop.top, crop.left, crop.top);
    const brivex_clamp_body clip = to_raw_scale(*md);   // before frame 0 changes: it may find no memory
    const cv::Mat frame = brivex_frame_view(md->input[0], crop);
    {
        qm_brivex_work work = work_of(*md, crop);
        if (md->stepmask & step_fusion) {
            brivex_stage_driver(work);
            md->count = work.count;
            md->idxref = work.idxref;
        } else {
            to_working_scale(work)(frame);
            md->idxref = 0;
        }
    }
    finish_step(*md, false, "brivex implement");

    if (wants_lens_shading(*md)) brivex_lsc_apply(frame, lens_grid(md->lsctable));
    finish_step(*md, false, "lens shading");

    if (md->count >= 2) {
        const cv::Mat copy = whole(md->input[1]);
        whole(md->input[0]).copyTo(copy);
    }
    uint8_t* const scratch = md->count >= 3 ? md->input[md->count - 1].pu8Plane[0] : nullptr;
    if (md->stepmask & step_ai_denoise) {
        const cv::Rect inside(crop.left, crop.top, crop.right - crop.left, crop.bottom - crop.top);
        *md->aiden = {md->verbose, -1, md->ispgain * md->sensorgain, whole(md->input[0]), inside, scratch};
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

    if (md->count >= 2) clip(brivex_frame_view(md->input[1], crop));
    clip(frame);
    finish_step(*md, false, "clip");
    md->croprect = {(crop.left + 3) & ~1, (crop.top + 3) & ~1, (crop.right - 2) & ~1, (crop.bottom - 2) & ~1};
}
}

int qm_brivex_initialize(qm_brivex_param* md) {
    QM_ASSERT(md);
    return guarded([&] {
        const MemMgrHandle memhandle = md->memhandle;
        *md = {};
        md->memhandle = memhandle;
        if (memhandle) qm_set_alloc_hooks(brivex_mem_alloc, brivex_mem_free, memhandle);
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
    qm_set_alloc_hooks(nullptr, nullptr, nullptr);
    return ok;
}

LibVersion qm_brivex_get_version() {
    return {1, 0, 125235111, 33, "Norvale_Brivex_1.0.125235111.33", "Aug 20 2020, 18:20:24", "Norvale Vesperine"};
}
