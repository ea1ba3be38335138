// Finds how the frames of a burst lie against the reference, on small gray images, and what all of them cover.
#include <algorithm>
#include <vector>

#include "burst/frames.h"
#include "burst/handle.h"
#include "burst/sharpest.h"
#include "burst/working_image.h"
#include "common/buffer.h"
#include "common/records.h"
#include "common/task_pool.h"

namespace {
struct WorkingSize {
    int factor;
    cv::Size size;             // even

    explicit WorkingSize(const KVIMOFFSCREEN& frame)
        : factor(int64_t{frame.i32Width} * frame.i32Height < 20'000'000 ? 4 : 8),
          size(working_size(frame_size(frame), factor)) {}
};

struct QHDRP_RegisterTask {
    const HDRPHandle& handle;
    const KVIMOFFSCREEN& frame;
    const WorkingSize& working;
    const AlignGray& align;
    int index;
    Out8 gray;

    int status = ok;
    Homography transform = {};     // of gray images
    __tag_rect valid = {0, 0, working.size.width, working.size.height};
    int32_t id = -1;               // in the pool
};

void* QHDRP_RegisterFrameTask(void* argument) {
    QHDRP_RegisterTask& task = *static_cast<QHDRP_RegisterTask*>(argument);
    task.status = guarded([&] {
        QHDRP_ConvertDownscale(task.frame, {task.gray}, nullptr, task.working.factor, &task.handle.params);
        if (const auto found = task.align(task.gray, task.index)) {
            task.transform = found->transform;
            task.valid = found->valid;
        }
        return ok;
    });
    return nullptr;
}

// Each task on the pool, or right here when there is none or it is full.
void run_tasks(MemMgrHandle memory, std::span<QHDRP_RegisterTask> tasks) {
    TaskPool* const pool = TaskPool_Create(memory, uint32_t(std::min<size_t>(tasks.size() + 1, 8)));
    for (QHDRP_RegisterTask& task : tasks) {
        if (pool) task.id = TaskPool_Submit(pool, QHDRP_RegisterFrameTask, &task);
        if (task.id < 0) QHDRP_RegisterFrameTask(&task);
    }
    for (const QHDRP_RegisterTask& task : tasks)
        if (task.id >= 0) TaskPool_Wait(pool, task.id);
    TaskPool_Destroy(pool);
}
}

int QHDRP_ProcessFrames_MT(HDRPHandle* handle, std::span<const KVIMOFFSCREEN> frames, const QHDRP_Reference& choice,
                           const AlignGrayTo& align_to) {
    const int count = int(frames.size());
    const bool is_a_frame = choice.given >= 0 && choice.given < count;
    handle->transform.fill(QHDRP_Transform::eye());
    handle->refIndex = is_a_frame ? choice.given : 0;
    handle->validRect = count ? __tag_rect{0, 0, frames[0].i32Width, frames[0].i32Height} : __tag_rect{};
    return guarded([&] {
        require(count <= 16 && is_a_frame, bad_argument);
        require_burst(frames);
        if (choice.sharpest) {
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
        QHDRP_ConvertDownscale(frames[size_t(reference)], {gray(reference)}, nullptr, working.factor, &handle->params);
        const AlignGray align = align_to(gray(reference), count);
        require(align, no_memory);

        std::vector<QHDRP_RegisterTask> tasks;
        for (int i = 0; i < count; ++i)
            if (i != reference)
                tasks.push_back({.handle = *handle, .frame = frames[size_t(i)], .working = working, .align = align,
                                 .index = i, .gray = gray(i)});
        run_tasks(handle->memory, tasks);
        for (const QHDRP_RegisterTask& task : tasks) require(task.status == ok, task.status);

        for (const QHDRP_RegisterTask& task : tasks) {
            const int f = working.factor;
            handle->transform[size_t(task.index)] = task.transform.scaled(f / 2).matrix();
            narrow(handle->validRect,
                   {f * task.valid.left, f * task.valid.top, f * task.valid.right, f * task.valid.bottom});
        }
        return int{ok};
    });
}
