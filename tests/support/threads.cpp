// The linker sends the library's calls of pthread_create and pthread_join here: --wrap, in tests/CMakeLists.txt.
#include "support/threads.h"

#include <pthread.h>

#include <atomic>
#include <cerrno>

namespace {
// Atomic, since threads may be started and joined concurrently. At 0, failing matches no start, as
// asked is incremented before the comparison.
std::atomic<int> not_joined, asked, failing;
}

int threads_not_joined() { return not_joined; }

int fail_thread(int n) {
    failing = n;
    return asked.exchange(0);
}

extern "C" {
decltype(pthread_create) __real_pthread_create;
decltype(pthread_join) __real_pthread_join;

int __wrap_pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*routine)(void*),
                          void* argument) {
    // After fail_thread(3), starts 1 and 2 go through, 3 gets EAGAIN without creating a thread,
    // and 4 has already passed the mark.
    if (++asked == failing) return EAGAIN;
    const int error = __real_pthread_create(thread, attributes, routine, argument);
    if (!error) ++not_joined;
    return error;
}

int __wrap_pthread_join(pthread_t thread, void** result) {
    const int error = __real_pthread_join(thread, result);
    if (!error) --not_joined;
    return error;
}
}
