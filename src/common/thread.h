// One extra thread, and a mutex, for code that hands them around as plain pointers.
//
//     ThreadHandle worker = createThread(run, &argument);     // null: none could be started
//     joinThread(worker);                                     // once, then
//     releaseThread(worker);                                  // once; null is fine for both
//
// What a start routine throws would end the process: it keeps its faults to itself (guarded, in check.h).
#pragma once
#include <pthread.h>

using ThreadHandle = pthread_t*;
using ThreadRoutine = void* (*)(void*);

ThreadHandle createThread(ThreadRoutine routine, void* argument);
int joinThread(ThreadHandle thread, int unused = 0);
int releaseThread(ThreadHandle thread);

// The burst merge library's names.
inline ThreadHandle QHDRP_CreateThread(ThreadRoutine routine, void* argument) {
    return createThread(routine, argument);
}
inline int QHDRP_JoinThread(ThreadHandle thread, int unused = 0) { return joinThread(thread, unused); }
inline int QHDRP_ReleaseThread(ThreadHandle thread) { return releaseThread(thread); }

using MutexHandle = pthread_mutex_t*;

MutexHandle QHDRP_CreateMutex();
int QHDRP_FreeMutex(MutexHandle mutex);     // unlocked, and no longer in use
int QHDRP_LockMutex(MutexHandle mutex);     // null: nothing to lock
int QHDRP_UnlockMutex(MutexHandle mutex);
