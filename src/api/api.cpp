// The functions of norvale_vrl.h: what each asks for first, and a run from the caller's frames to his output.
#include <algorithm>
#include <memory>
#include <mutex>

#include "api/burst.h"
#include "api/raw_info.h"
#include "common/check.h"
#include "common/fixed_point.h"
#include "dkr/correct_image.h"
#include "dkr/tuning.h"
#include "platform/properties.h"

namespace {
// The pipeline's settings are those of the whole process: while one handle is at work, others wait.
std::mutex at_work;

constexpr const char* null_argument = "an argument is null";

// The exported functions: the log says why they fail.
template <class Body> int one_at_a_time(Body&& body, const char* function = __builtin_FUNCTION()) {
    // Held until the return, so a long NOR_VRL_Process on one handle keeps the calls for others
    // waiting. A body must not call an exported function that comes through here too: the mutex
    // isn't recursive, and the thread would wait for itself.
    const std::lock_guard lock(at_work);
    forget_reason();                           // of what went wrong in an earlier call, and did no harm
    const int status = guarded(body);
    tell(function, status);
    return status;
}

// What the one at work keeps of its own failures isn't touched.
template <class Body> int at_any_time(Body&& body, const char* function = __builtin_FUNCTION()) {
    // Takes no lock, so a frame can be added to one handle while another is being processed. The
    // handle itself isn't guarded here: a caller must not add to the one that is at work.
    try {
        body();
        return ok;
    } catch (const Fault& fault) {
        return tell(function, fault);
    } catch (...) {
        return tell(function, Fault(no_memory));
    }
}

size_t work_buffer_size(int64_t pixels) {
    constexpr size_t mib = 1 << 20;
    const auto wanted = [](const char* name, size_t usual) {
        const int number = property_number(name);
        return (number >= 1 && number < 4096 ? size_t(number) : usual) * mib;
    };
    constexpr int64_t eight_megapixels = 8081920, twelve_megapixels = 12192768;   // at most
    if (pixels <= eight_megapixels) return wanted("vendor.norvale.vrl_8MBWorkingbuffer", 350);
    if (pixels <= twelve_megapixels) return 350 * mib;
    // The shading gains and the frame that is denoised lie in it together.
    const size_t two_frames = (4 * size_t(pixels) >> 20) + 2;
    return wanted("vendor.norvale.vrl_16MBWorkingbuffer", std::max(size_t{250}, two_frames));
}

TenebraInitParam setup_for(const VrlContext& context) {
    TenebraInitParam setup = {};
    setup.ai_workmode = 1;
    setup.ai_model_index[0] = setup.ai_model_index[1] = 3814;
    setup.use_hta = 2;
    setup.camerastate = context.camera_state;
    setup.cameramode = context.camera_mode;
    setup.width = context.width;
    setup.height = context.height;
    setup.platform = context.platform;
    setup.dumppath = "/data/local/tmp/vesperine_console/output/";
    setup.ref_idx = -1;
    return setup;
}

// Holds what the returned faceInfo points to, so it has to live until Tenebra_Run is through.
struct Faces {
    __tag_rect rects[4];
    int32_t rotation[4];

    // A face may reach into the rows that the picture leaves out.
    faceInfo take(const VrlFaceInput* faces, int32_t frame_height, int32_t height) {
        const int count = faces && faces->rects ? std::clamp(faces->count, 0, 4) : 0;
        for (int i = 0; i < count; ++i) {
            rects[i] = faces->rects[i];
            // With 3008 rows handed over and 3000 in the picture, a bottom of 3005 becomes 3000.
            // One of 3020 lies outside the frame as well and stays as it is.
            if (rects[i].bottom <= frame_height) rects[i].bottom = std::min(rects[i].bottom, height);
            rotation[i] = faces->rotation;
        }
        return {count, rects, rotation};
    }
};

// Alignment leaves a rim that isn't quite right.
__tag_rect reported_crop(const __tag_rect& valid, const __tag_rect& full) {
    constexpr int rim = 16;
    // A valid area of 4000 x 3000 from 0, 0 gives 16, 16, 3984, 2984. One that is 32 wide or less
    // has nothing left, and neither has an empty one: the full rectangle is reported then.
    const __tag_rect crop = {valid.left + rim, valid.top + rim, valid.right - rim, valid.bottom - rim};
    return crop.left < crop.right && crop.top < crop.bottom ? crop : full;
}

int run(VrlContext& context, const VrlFaceInput* face_input, KVIMOFFSCREEN image, const VrlTuningBlock* tuning,
        __tag_rect* crop, const Cancel& cancel) {
    // Throws for an empty burst, which max_element below relies on: it would have no frame to
    // point to.
    check_burst(context, image);
    const std::vector<_tag_RAWImage> frames = raw_frames(context);
    const auto brightness = [](const _tag_RAWImage& frame) { return std::pair(exposure(frame), frame.totalGain); };
    const _tag_RAWImage& brightest = *std::ranges::max_element(frames, {}, brightness);
    TenebraInitParam& setup = context.init_param;
    Faces faces;
    select_tuning(&setup.tuning, tuning, brightest.totalGain * brightest.adrcGain * 100);
    setup.faces = faces.take(face_input, image.i32Height, context.height);
    setup.lsc = lens_shading(context.frame_infos[0]);
    std::ranges::copy(context.input_images.frame_flag, setup.frame_flag);
    // init_param outlives the burst: an earlier crop must not pass for this one's.
    setup.croprect = {};

    // Only after the faces, which are compared with the uncut height.
    image.i32Height = picture_height(image.i32Width, image.i32Height);
    Buffer<uint16_t> copy;
    const VrlInputImages& burst = context.input_images;
    // Written in place, an output that overlaps a frame could overwrite samples that are still to
    // be read.
    const bool onto_a_frame = std::any_of(burst.images, burst.images + burst.frame_count,
                                          [&](const KVIMOFFSCREEN& frame) { return share_memory(frame, image); });
    KVIMOFFSCREEN output = packed(image, copy, context.hard_copy || onto_a_frame);
    const int status =
        guarded([&] { return Tenebra_Run(context.mem_mgr, context.pipeline, frames, &setup, &output, cancel); });
    // Runs after a failure too. The copy began as the output's own samples, so rows that the
    // pipeline hasn't reached go back unchanged.
    spread(copy, image, image.i32Height);
    if (status == ok) *crop = reported_crop(setup.croprect, *crop);
    return status;
}
}

int NOR_VRL_Init(VrlContext** handle, int32_t camera_mode, int32_t width, int32_t height) {
    return at_any_time([&] {
        require(handle, bad_argument, null_argument);
        *handle = nullptr;
        // Until release() the context belongs to this pointer: if the buffer can't be had and that
        // throws, it is freed and the caller's handle stays null.
        auto context = std::make_unique<VrlContext>();
        const bool has_size = width > 0 && height > 0;
        if (has_size) {
            const int mode = property_number("vendor.norvale.vrl_cameramode");
            context->camera_mode = mode ? mode : camera_mode;
            context->hard_copy = property_number("vendor.norvale.vrl_isHardCopy") == 1;
            context->width = width;
            context->height = picture_height(width, height);
            if (context->camera_mode >= 1)
                context->work_buffer = Mapping(work_buffer_size(int64_t{width} * context->height));
        }
        *handle = context.release();
        // Comes after the handle is given out: a size of 0 x 0 returns bad_argument and still
        // leaves a handle, which NOR_VRL_Uninit frees. Its width stays 0, by which
        // NOR_VRL_PreProcess knows it.
        require(has_size, bad_argument, "width and height must be positive");
    });
}

int NOR_VRL_PreProcess(VrlContext* context) {
    return one_at_a_time([&] {
        require(context, bad_argument, null_argument);
        require(context->width, not_set_up, "NOR_VRL_Init has refused this handle's size");
        require(context->work_buffer.data(), not_set_up, "the camera mode has to be 1 or above");
        if (context->pipeline) return int{ok};
        // Caught here and not by one_at_a_time, so that a throw halfway still reaches the release
        // below.
        const int status = guarded([&] {
            context->mem_mgr = MMemMgrCreate(context->work_buffer.data(), context->work_buffer.size());
            require(context->mem_mgr, no_memory, "the working buffer can't be managed");
            context->platform = 4;
            // Isn't set back when the pipeline goes: NOR_VRL_CorrectImage keeps filling in black
            // levels after NOR_VRL_PostProcess.
            context->initialized = true;
            context->init_param = setup_for(*context);
            return Tenebra_Init(context->mem_mgr, &context->pipeline, &context->init_param);
        });
        if (status != ok) context->release_pipeline();
        return status;
    });
}

int NOR_VRL_AddOneInputInfo(VrlContext* context, const VrlInputInfo* info, const VrlInputImages* images) {
    return at_any_time([&] {
        require(context && info && images, bad_argument, null_argument);
        require(context->pipeline, not_set_up, "NOR_VRL_PreProcess comes first");
        const int32_t i = images->frame_index, count = images->frame_count;
        require(count >= 1 && count <= VRL_MAX_FRAMES && i >= 0 && i < count, bad_argument,
                "frame_index or frame_count is out of range");

        KVIMOFFSCREEN image = images->images[i];
        image.i32Height = picture_height(image.i32Width, image.i32Height);
        // Without hard_copy only the description is kept, and the caller's samples have to stay
        // until NOR_VRL_Process returns. With it, a bad image throws here, before the burst has
        // changed.
        if (context->hard_copy) image = packed(image, context->copies[i], true);
        VrlInputImages& burst = context->input_images;
        burst.camera_state = images->camera_state;
        burst.frame_index = i;
        burst.frame_count = count;
        burst.images[i] = image;
        burst.ev[i] = images->ev[i];
        burst.frame_flag[i] = images->frame_flag[i];
        context->frame_infos[i] = *info;
        default_black_levels(context->frame_infos[i], image.u32PixelArrayFormat);
        context->added[i] = true;
    });
}

int NOR_VRL_Process(VrlContext* context, const VrlFaceInput* faces, VrlInputImages* output,
                    const VrlTuningBlock* tuning, int32_t scene_mode, __tag_rect* crop,
                    VrlCancelCallback cancel_callback, void* cancel_user_data) {
    return one_at_a_time([&] {
        require(context, bad_argument, null_argument);
        // Failures become a status here, so end_burst below runs for them too, and the next burst
        // starts with no frames.
        const int status = guarded([&] {
            require(output && crop, bad_argument, null_argument);
            const KVIMOFFSCREEN& image = output->images[0];
            *crop = {0, 0, image.i32Width, image.i32Height};
            require(context->pipeline, not_set_up, "NOR_VRL_PreProcess comes first");
            // Before the checks in run, so a refused burst can be looked at as well.
            dump_raw_info(*context, faces, scene_mode);
            return run(*context, faces, image, tuning, crop, {cancel_callback, cancel_user_data});
        });
        context->end_burst();
        return status;
    });
}

int NOR_VRL_CorrectImage(VrlContext* context, const VrlInputInfo* info, VrlInputImages* images) {
    return one_at_a_time([&] {
        require(info && images, bad_argument, null_argument);
        require(context, not_set_up, null_argument);
        const KVIMOFFSCREEN& image = images->images[0];
        VrlInputInfo taken = *info;
        if (context->initialized) default_black_levels(taken, image.u32PixelArrayFormat);
        check_single(image, taken);

        Buffer<uint16_t> copy;
        // Rows without gaps are corrected where the caller has them; others are corrected in a
        // copy, which spread brings back. All rows count here, also the 8 that a picture leaves
        // out.
        const KVIMOFFSCREEN rows = packed(image, copy, false);
        _tag_RAWImage raw;
        make_raw_image(&rows, to_int(images->ev[0]), rows.u32PixelArrayFormat, &taken, &raw);
        _tag_NOR_LenshadingTable lsc = lens_shading(taken);
        correct_raw_image(raw, lsc, shading_strength(context->camera_mode, raw.ispGain));
        spread(copy, image, image.i32Height);
        return ok;
    });
}

int NOR_VRL_PostProcess(VrlContext* context) {
    return one_at_a_time([&] {
        require(context, bad_argument, null_argument);
        // Ahead of the test, so the frames are forgotten even on a handle without a pipeline.
        context->end_burst();
        require(context->pipeline, nothing_to_do, "the handle isn't set up");
        return context->release_pipeline();
    });
}

int NOR_VRL_Uninit(VrlContext** handle) {
    return one_at_a_time([&] {
        require(handle, bad_argument, null_argument);
        delete std::exchange(*handle, nullptr);
        return ok;
    });
}
