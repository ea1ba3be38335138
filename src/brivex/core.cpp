/*
 * Gives the stages their text output, their memory and their task count. A matrix draws its pixels
 * from fastMalloc, which asks the caller's hook or the heap; when the last header lets go, OpenCV
 * calls the allocator here, and that leads back to fastFree. The hooks are shared by all threads
 * behind one mutex, and must be the same when a block is freed as when it was made.
 */
#include "brivex/core.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <mutex>

#include <opencv2/core/core_c.h>

#include "brivex/brivex.h"
#include "common/check.h"
#include "common/log.h"
#include "platform/log.h"
#include "platform/pages.h"

void qm::printf(uint32_t flags, const char* format, ...) {
    // Longer text is cut to 16383 characters and the closing zero.
    char text[16384];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    if (flags & 1) end_process("qm::error", text);
    std::fputs(text, stdout);
    __android_log_print(log_priority_info, "qm::printf", "%s", text);
}

void qm::error(int code, const char* message, const char* function, const char* file, int line) {
    qm::printf(1, "Error %s (%d): (%s) in %s, file %s, line %d\n", cvErrorStr(code), code, message, function, file,
               line);
    // The function is declared never to return, which printf doesn't promise, so this line keeps
    // that promise by itself.
    std::abort();
}

namespace {
struct Hooks {
    std::mutex mutex;
    AllocateHook allocate = nullptr;
    ReleaseHook release = nullptr;
    void* user = nullptr;
} hooks;

constexpr size_t alignment = 32, room = alignment + sizeof(void*);   // the raw address lies before the block

// Only gives memory back. Both ways to allocate refuse, since buffers are made in qm::matrix
// alone.
struct Allocator : cv::MatAllocator {
    cv::UMatData* allocate(int, const int*, int, void*, size_t*, cv::AccessFlag, cv::UMatUsageFlags) const override {
        return nullptr;
    }
    bool allocate(cv::UMatData*, cv::AccessFlag, cv::UMatUsageFlags) const override { return false; }
    void deallocate(cv::UMatData* data) const override {
        qm::fastFree(data->origdata);
        delete data;
    }
};
}

void qm_set_alloc_hooks(AllocateHook allocate, ReleaseHook release, void* user) {
    const std::lock_guard lock(hooks.mutex);
    hooks.allocate = allocate;
    hooks.release = release;
    hooks.user = user;
}

void* qm::fastMalloc(size_t size) {
    // Keeps size + room below from wrapping round to a small number.
    require(size < SIZE_MAX / 2, no_memory);
    void* raw;
    {
        const std::lock_guard lock(hooks.mutex);
        raw = hooks.allocate ? hooks.allocate(hooks.user, size + room) : std::malloc(size + room);
    }
    if (!raw) {
        qm::printf(0, "Failed to allocate %llu bytes\n", static_cast<unsigned long long>(size));
        throw Fault(no_memory, "no room for " + std::to_string(size) + " bytes");
    }
    // Rounds up to 32 while leaving at least 8 bytes for the raw address: with 8-byte pointers,
    // raw 0x1018 gives 0x1020, and raw 0x1000 gives 0x1020 as well. The shift is at most 39 bytes,
    // within the 40 of room.
    const uintptr_t aligned = (reinterpret_cast<uintptr_t>(raw) + room - 1) & ~uintptr_t{alignment - 1};
    void** const block = reinterpret_cast<void**>(aligned);
    block[-1] = raw;
    return block;
}

void qm::fastFree(void* block) {
    if (!block) return;
    void* const raw = static_cast<void**>(block)[-1];
    const std::lock_guard lock(hooks.mutex);
    if (hooks.release) hooks.release(hooks.user, raw);
    else std::free(raw);
}

// The matrix gets its buffer here: cv::Mat::create would fall back to the heap when the caller's memory is full.
cv::Mat qm::matrix(int rows, int cols, int type) {
    static const Allocator allocator;
    // Held by a unique_ptr until the end, so the record is freed when fastMalloc throws.
    auto owner = std::make_unique<cv::UMatData>(&allocator);
    owner->size = size_t(rows) * size_t(cols) * CV_ELEM_SIZE(type);
    owner->data = owner->origdata = static_cast<uint8_t*>(qm::fastMalloc(owner->size));
    prefer_large_pages(owner->data, owner->size);
    // Counts the one header made below. That header is built over foreign data and owns nothing
    // until it gets u; from then on its copies share the count.
    owner->refcount = 1;
    cv::Mat made(rows, cols, type, owner->data);
    made.u = owner.release();
    return made;
}

namespace {
std::atomic<int> thread_count = -1;
}

void qm_brivex_set_num_threads(int n) { thread_count = n; }
// With 8 processors, −1 gives 8 tasks; 0 still gives 1, as a loop without a task would do nothing.
int brivex_tasks() { return thread_count < 0 ? cv::getNumberOfCPUs() : std::max(thread_count.load(), 1); }
