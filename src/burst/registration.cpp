// Finds how the frames of a burst lie against the reference, on small gray images, and what all of them cover.
#include <algorithm>
#include <functional>
#include <vector>

#include "burst/bin_raw.h"
#include "burst/frames.h"
#include "burst/handle.h"
#include "burst/sharpest.h"
#include "burst/working_image.h"
#include "common/buffer.h"
#include "common/log.h"
#include "common/records.h"
#include "common/task_pool.h"

namespace {
struct WorkingSize {
    int factor;
    cv::Size size;             // even

    // The product is taken in 64 bits, as an int could overflow on very large frames. 4000 x 3000
    // is 12 million and gives factor 4, 8000 x 6000 is 48 million and gives 8.
    explicit WorkingSize(const KVIMOFFSCREEN& frame)
        : factor(int64_t{frame.i32Width} * frame.i32Height < 20'000'000 ? 4 : 8),
          size(working_size(frame_size(frame), factor)) {}
};

// Fewer points often lie close together, and tell little of how the rest of a frame lies.
constexpr int enough_points = 25;

// One way to make gray images and to judge what is found on them. `shrink` serves the reference
// and the other frames alike, so that they can be compared; `align` stays empty until align_by has
// the reference's image.
struct Attempt {
    std::function<void(const KVIMOFFSCREEN&, Out8 gray)> shrink;
    int least_points;
    AlignGray align = {};
};

Attempt as_displayed(const QHDRP_Params& params, int factor) {
    return {[&params, factor](const KVIMOFFSCREEN& frame, Out8 gray) {
                QHDRP_ConvertDownscale(frame, {gray}, nullptr, factor, &params);
            }, 0};
}

// Finds texture that a display hardly shows. Where there is none, a few points of the noise may seem to agree.
Attempt in_even_tones(const KVIMOFFSCREEN& reference, const QHDRP_Params& params, int factor) {
    const RawFormat format(reference.u32PixelArrayFormat);
    // The tones are worked out once, from the reference, and kept in the closure, so each frame
    // goes through the same ones. `params` is held by reference and must outlive the attempt.
    return {[&params, factor, format, tones = even_tones(samples(reference), format, params, factor)](
                const KVIMOFFSCREEN& frame, Out8 gray) {
                bin_raw_to_tones(samples(frame), format, params, factor, tones, gray);
            }, enough_points};
}

// Between submit and wait a task belongs to its thread, which writes `gray`, `found` and `status`.
// The pool holds its address, so the vector mustn't grow meanwhile.
struct QHDRP_RegisterTask {
    const KVIMOFFSCREEN* frame;
    int index;
    Out8 gray;
    GrayAlignment found;           // at first the frame as it lies

    const Attempt* attempt = nullptr;
    int status = ok;
    int32_t id = -1;               // in the pool
};

void* QHDRP_RegisterFrameTask(void* argument) {
    QHDRP_RegisterTask& task = *static_cast<QHDRP_RegisterTask*>(argument);
    task.status = guarded([&] {
        task.attempt->shrink(*task.frame, task.gray);
        const auto found = task.attempt->align(task.gray, task.index);
        // A result with too few points leaves `found` as it was. If the first attempt gave 12
        // points and the second gives 20, under its least of 25, the one with 12 stays.
        if (found && found->points >= task.attempt->least_points) task.found = *found;
        return ok;
    });
    return nullptr;
}

// Each task on the pool, or right here when there is none or it is full.
void run_tasks(MemMgrHandle memory, std::span<QHDRP_RegisterTask> tasks, const Attempt& attempt) {
    TaskPool* const pool = TaskPool_Create(memory, uint32_t(std::min<size_t>(tasks.size() + 1, 8)));
    for (QHDRP_RegisterTask& task : tasks) {
        task.attempt = &attempt;
        task.id = pool ? TaskPool_Submit(pool, QHDRP_RegisterFrameTask, &task) : -1;
        if (task.id < 0) QHDRP_RegisterFrameTask(&task);
    }
    // The waits come before the statuses are checked: `require` may throw, and running tasks still
    // use gray images and an attempt that belong to the caller.
    for (const QHDRP_RegisterTask& task : tasks)
        if (task.id >= 0) TaskPool_Wait(pool, task.id);
    TaskPool_Destroy(pool);
    for (const QHDRP_RegisterTask& task : tasks) require(task.status == ok, task.status);
}
}

int QHDRP_ProcessFrames_MT(HDRPHandle* handle, std::span<const KVIMOFFSCREEN> frames, const QHDRP_Reference& choice,
                           const AlignGrayTo& align_to) {
    const int count = int(frames.size());
    const bool is_a_frame = choice.given >= 0 && choice.given < count;
    // Set before anything can fail, so that after an error the handle still describes the frames
    // as they lie.
    handle->transform.fill(QHDRP_Transform::eye());
    handle->refIndex = is_a_frame ? choice.given : 0;
    handle->validRect = count ? __tag_rect{0, 0, frames[0].i32Width, frames[0].i32Height} : __tag_rect{};
    return guarded([&] {
        require(count <= 16 && is_a_frame, bad_argument);
        require_burst(frames);
        if (choice.sharpest) {
            // The candidates start at frame 0, so the index found among them holds for the whole
            // burst. A count of 0 is taken as 1.
            const auto candidates = frames.first(size_t(std::clamp(choice.candidates, 1, count)));
            handle->refIndex = QHDRP_ChooseSharpest(handle->memory, candidates, handle->params);
        }
        const int reference = handle->refIndex;
        const WorkingSize working(frames[0]);
        const size_t pixels = size_t(working.size.area());
        if (!pixels) return int{ok};               // nothing to see
        const Buffer<uint8_t> memory(handle->memory, pixels * size_t(count));
        const auto gray = [&](int i) {
            return Out8(memory.data() + pixels * size_t(i), working.size.height, working.size.width);
        };
        std::vector<QHDRP_RegisterTask> tasks;
        for (int i = 0; i < count; ++i)
            if (i != reference)
                tasks.push_back({.frame = &frames[size_t(i)], .index = i, .gray = gray(i),
                                 .found = {{}, {0, 0, working.size.width, working.size.height}, 0}});
        const auto align_by = [&](std::span<QHDRP_RegisterTask> unaligned, Attempt attempt) {
            // The reference's image comes first, since align_to works from it. A second attempt
            // draws over the images of the first.
            attempt.shrink(frames[size_t(reference)], gray(reference));
            attempt.align = align_to(gray(reference), count);
            require(attempt.align, no_memory);
            run_tasks(handle->memory, unaligned, attempt);
        };
        align_by(tasks, as_displayed(handle->params, working.factor));
        const auto has_enough = [](const QHDRP_RegisterTask& task) { return task.found.points >= enough_points; };
        // Moves the frames that lack points to the end, where they form one span. Tasks change
        // places here, so `index`, not the position, tells which frame one is for.
        const auto unaligned = std::ranges::partition(tasks, has_enough);
        // The status only goes to `tell`, so a failed second attempt doesn't fail the
        // registration; what was found by then stands.
        if (!unaligned.empty() && is_raw_frame(frames[0]))
            tell("faint texture isn't looked at", guarded([&] {
                align_by(unaligned, in_even_tones(frames[size_t(reference)], handle->params, working.factor));
                return ok;
            }));

        int aligned = 0;
        for (const QHDRP_RegisterTask& task : tasks) {
            const int f = working.factor;
            const __tag_rect& valid = task.found.valid;
            // A working pixel is f pixels of the frame. The rectangle is scaled by f, to pixels,
            // but the transform by f / 2, to steps of two pixels. Frames without a match take part
            // too, with their starting values.
            handle->transform[size_t(task.index)] = task.found.transform.scaled(f / 2).matrix();
            narrow(handle->validRect, {f * valid.left, f * valid.top, f * valid.right, f * valid.bottom});
            aligned += task.found.points > 0;
        }
        log_at(2, "%d of %d frames aligned", aligned, int(tasks.size()));
        return int{ok};
    });
}
