/*
 * Tests the thin layer over POSIX threads and mutexes. A second thread tries a mutex while the
 * first one holds it and again after its release, and null handles are passed to each function.
 */
#include "common/thread.h"

#include <cerrno>

#include <gtest/gtest.h>

namespace {
struct Attempt {
    MutexHandle mutex;
    // Neither 0 nor EBUSY, so a thread that never ran cannot pass for a result.
    int status = -1;
};

void* try_to_lock(void* argument) {
    Attempt& attempt = *static_cast<Attempt*>(argument);
    attempt.status = pthread_mutex_trylock(attempt.mutex);
    if (attempt.status == 0) QHDRP_UnlockMutex(attempt.mutex);
    return nullptr;
}

// The attempt needs a second thread, because a recursive mutex would let its owner in again.
// Trying instead of locking means that a held mutex gives EBUSY and not a hang.
int another_thread_tries(MutexHandle mutex) {
    Attempt attempt = {mutex};
    const ThreadHandle thread = createThread(try_to_lock, &attempt);
    // The thread writes to attempt on this stack, so it must have ended before status is read.
    EXPECT_EQ(joinThread(thread), 0);
    releaseThread(thread);
    return attempt.status;
}
}

TEST(Thread, ALockedMutexKeepsAnotherOneOut) {
    const MutexHandle mutex = QHDRP_CreateMutex();
    ASSERT_EQ(QHDRP_LockMutex(mutex), 0);
    EXPECT_EQ(another_thread_tries(mutex), EBUSY);
    ASSERT_EQ(QHDRP_UnlockMutex(mutex), 0);
    EXPECT_EQ(another_thread_tries(mutex), 0);
    QHDRP_FreeMutex(mutex);
}

TEST(Thread, NullStandsForNone) {
    EXPECT_EQ(createThread(nullptr, nullptr), nullptr);
    for (const int status : {joinThread(nullptr), releaseThread(nullptr), QHDRP_LockMutex(nullptr),
                             QHDRP_UnlockMutex(nullptr), QHDRP_FreeMutex(nullptr)})
        EXPECT_EQ(status, 0);
}
