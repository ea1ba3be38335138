// Watches the threads that the library starts itself; those of OpenCV's pool and of std::thread aren't seen.
//
//     EXPECT_EQ(threads_not_joined(), before);
//     fail_thread(3);                             // the third one from now on can't be started
//
// The system's list of threads is no measure: a thread that has been joined can stay on it a moment longer.
#pragma once

int threads_not_joined();

// The n-th start from now on fails, once; 0: none. Returns how many were asked for since the last call.
int fail_thread(int n);
