/*
 * Keeps pthread threads and mutexes in heap memory, so that a handle is a plain pointer and null
 * can stand for a failed creation.
 */
#include "common/thread.h"

#include <cstdlib>

ThreadHandle createThread(ThreadRoutine routine, void* argument) {
    if (!routine) return nullptr;
    auto* const thread = static_cast<ThreadHandle>(std::malloc(sizeof(pthread_t)));
    if (thread && pthread_create(thread, nullptr, routine, argument) != 0) {
        std::free(thread);
        return nullptr;
    }
    return thread;
}

int joinThread(ThreadHandle thread, int) { return thread ? pthread_join(*thread, nullptr) : 0; }

// Frees just the handle and neither stops nor joins the thread. joinThread reads the handle, so it
// has to come first.
int releaseThread(ThreadHandle thread) {
    std::free(thread);
    return 0;
}

MutexHandle QHDRP_CreateMutex() {
    auto* const mutex = static_cast<MutexHandle>(std::malloc(sizeof(pthread_mutex_t)));
    if (mutex && pthread_mutex_init(mutex, nullptr) != 0) {
        std::free(mutex);
        return nullptr;
    }
    return mutex;
}

int QHDRP_FreeMutex(MutexHandle mutex) {
    // Destroying needs the mutex's memory, so it comes before the free, which accepts null by
    // itself.
    if (mutex) pthread_mutex_destroy(mutex);
    std::free(mutex);
    return 0;
}

int QHDRP_LockMutex(MutexHandle mutex) { return mutex ? pthread_mutex_lock(mutex) : 0; }
int QHDRP_UnlockMutex(MutexHandle mutex) { return mutex ? pthread_mutex_unlock(mutex) : 0; }
