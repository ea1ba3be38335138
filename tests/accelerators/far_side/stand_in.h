// What tests may ask of the stand-ins for an accelerator's libraries. "libcdsprpc.so" and "libion.so" each export one.
//
//     stand_in->fail_call(3);                  // the third one from now on, once
//     EXPECT_EQ(stand_in->open, before);
#pragma once
#include <atomic>
#include <cstddef>
#include <functional>
#include <span>
#include <string_view>

#define EXPORTED __attribute__((visibility("default")))

struct StandIn {
    void fail_call(int n) {
        failed = nullptr;
        until_failure = n;
    }
    bool by_status = false;                    // a remote call that fails gets through, and brings back status 7
    std::atomic<const char*> failed = nullptr; // the call that was made to; null: it hasn't come to that
    std::atomic<int> open = 0;                 // blocks, nets, streams and requests

    // Sees what is sent, piece by piece, on the caller's thread.
    std::function<void(std::string_view what, std::span<const std::byte>)> watch;

    // For the stand-ins themselves.
    bool fails(const char* call) {
        if (until_failure <= 0 || --until_failure != 0) return false;
        failed = call;
        return true;
    }
    void show(std::string_view what, const void* data, size_t size) const {
        if (watch) watch(what, {static_cast<const std::byte*>(data), size});
    }

private:
    std::atomic<int> until_failure = 0;
};

extern "C" EXPORTED StandIn* stand_in();
