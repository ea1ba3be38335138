/*
 * Turns a caller's parameters into ones the run can work with, or throws. They are printed first,
 * as given, so that the log shows them even when they are refused. Sizes, levels, pointers and
 * pitches are checked next, which also yields the crop. Then the gains are changed for the camera
 * mode, and checked last because it is the changed ones that count. The structure is edited in
 * place: white levels and gains may differ afterwards.
 */
#include "brivex/parameters.h"

#include <cerrno>
#include <cfloat>
#include <climits>

#include "brivex/core.h"
#include "common/bayer.h"
#include "common/check.h"
#include "common/raw_format.h"

namespace {
// The library's own numbers of the Bayer patterns.
enum Pattern { Raw_Patt_RGGB, Raw_Patt_BGGR, Raw_Patt_GRBG, Raw_Patt_GBRG, Raw_Patt_Impl };

// The arguments are variadic so that a condition may hold commas. The source location is taken
// here, in the macro, to name the failing check and not refuse_call.
#define BRIVEX_CHECK(...) \
    do { \
        if (!(__VA_ARGS__)) refuse_call("brivex_check failed : " #__VA_ARGS__, std::source_location::current()); \
    } while (false)

[[noreturn]] void refuse_call(const char* line, std::source_location place) {
    qm::printf(0, "%s\n", line);
    errno = EINVAL;
    throw Fault(bad_argument, line, place);
}

// An unknown pattern leaves *pattern as it was. The caller starts with -1, which as unsigned is
// larger than Raw_Patt_Impl and so fails its check.
void brivex_decode_raw_format(uint32_t code, int* pattern, int* depth) {
    constexpr Pattern own[] = {Raw_Patt_RGGB, Raw_Patt_GRBG, Raw_Patt_GBRG, Raw_Patt_BGGR};
    int32_t theirs = -1;
    parse_raw_format(code, depth, &theirs);
    if (is_bayer_pattern(theirs)) *pattern = own[theirs];
    else qm::printf(0, "unsupport KVIM_PAF_RAW type %u\n", code);
}

// Sides are rounded down to multiples of 16 after setting 2 samples aside, which leaves room to
// move the corner by one onto a blue sample. A width of 4000 gives 3984 columns; the even margin
// is 8, and RGGB, with blue in the odd column, starts at 9.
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
        qm::printf(0, "%16s = %dx%d, step %d, paf %u\n", name, i.i32Width, i.i32Height, i.i32Pitch[0],
                   i.u32PixelArrayFormat);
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

// Some camera modes brighten dark scenes: the higher the lux index, the less light there is.
void apply_camera_mode(qm_brivex_param* md) {
    // Modes 4096 to 4351, so 4224 gets both this gain and the division below.
    const bool night_series = (md->cameramode & ~0xff) == 0x1000;
    const bool brightens = night_series ? md->luxindex > 480 : md->cameramode == 1164 && md->luxindex > 400;
    // A lux index of 500 doubles the gain. The night series starts above 480, thus at once with
    // about 1.8, while mode 1164 grows from 1.
    if (brightens) md->ispgain *= float(1 + (double(md->luxindex) - 400) / 100);
    if (md->cameramode == 4224 && md->luxindex >= 100) md->sensorgain /= 100;
    if (md->verbose & 1) qm::printf(0, "%-40sispgain = %f\n", "│ │", double(md->ispgain));
}

// Runs after apply_camera_mode, as both products use the changed ispgain. A NaN is refused too,
// since comparisons with it are false.
void check_gains(const qm_brivex_param* md) {
    const float rawiso = md->ispgain * 100 * md->sensorgain;
    BRIVEX_CHECK(FLT_EPSILON < md->csvar && 1.F <= rawiso && rawiso < FLT_MAX);
    for (const float wbgain : md->wbbgr) BRIVEX_CHECK(FLT_EPSILON < wbgain && wbgain * md->ispgain < FLT_MAX);
}

// Returns the part of the frames that is worked on.
__tag_rect check(qm_brivex_param* md) {
    // Comes first, because the loop over the inputs below relies on the count.
    BRIVEX_CHECK((0 < md->count) && (md->count <= QM_BRIVEX_MaxInput));
    int patt = -1, depth = 0;
    brivex_decode_raw_format(md->input[0].u32PixelArrayFormat, &patt, &depth);
    BRIVEX_CHECK(static_cast<unsigned>(patt) < Raw_Patt_Impl);
    BRIVEX_CHECK(9 <= depth && depth <= 14);
    // Zero passes this test for a power of two; the range on the next line shuts it out and leaves
    // 16, 32 and 64.
    BRIVEX_CHECK((md->tilesize & (md->tilesize - 1)) == 0);
    BRIVEX_CHECK(16 <= md->tilesize && md->tilesize <= 64);
    for (int cn = 0; cn < 4; ++cn) {
        // A white level not above black is replaced by the full range of the depth, 1023 for 10
        // bits, before the pair is checked.
        if (md->whitelevel[cn] <= md->blacklevel[cn]) md->whitelevel[cn] = (1 << depth) - 1;
        BRIVEX_CHECK(0 <= md->blacklevel[cn]);
        BRIVEX_CHECK(md->blacklevel[cn] < md->whitelevel[cn]);
        BRIVEX_CHECK(md->whitelevel[cn] <= SHRT_MAX);
    }

    for (int i = 0; i < md->count; ++i) {
        const KVIMOFFSCREEN& input = md->input[i];
        BRIVEX_CHECK(input.i32Width == md->input[0].i32Width && input.i32Height == md->input[0].i32Height);
        BRIVEX_CHECK(input.pu8Plane[0] != NULL);
        // Pitches are in bytes, two to a sample. Zero is let through as a pitch not given.
        BRIVEX_CHECK(input.i32Pitch[0] == 0 || (input.i32Pitch[0] % 2 == 0 && input.i32Pitch[0] / 2 >= input.i32Width));
    }
    // With fusion each side of the crop must exceed four tiles: more than 128 for tiles of 32.
    const int smallest = md->stepmask & step_fusion ? 4 * md->tilesize : 0;
    // 18 is the least that leaves a crop of 16.
    BRIVEX_CHECK(md->input[0].i32Width >= 18 && md->input[0].i32Height >= 18);
    const __tag_rect crop = crop_of(md->input[0], patt);
    const int brows = crop.bottom - crop.top, bcols = crop.right - crop.left;
    BRIVEX_CHECK(brows > smallest && bcols > smallest);
    if (wants_lens_shading(*md)) {
        // The upper bound that brivex_lsc_apply asserts, refused here as a bad argument.
        BRIVEX_CHECK(md->lsctable.i32Height <= brows / 2 && md->lsctable.i32Width <= bcols / 2);
        for (int cn = 0; cn < 4; ++cn) {
            const int step = md->lsctable.i32Pitch[cn];
            BRIVEX_CHECK(md->lsctable.pu8Plane[cn] != NULL);
            BRIVEX_CHECK(step == 0 || (step % 4 == 0 && step / 4 >= md->lsctable.i32Width));
        }
    }
    return crop;
}
}

__tag_rect brivex_check(qm_brivex_param* md) {
    if (md->verbose & 1) print_parameters(*md);
    const __tag_rect crop = check(md);
    apply_camera_mode(md);
    check_gains(md);
    return crop;
}
