// What goes wrong, and who is told.
//
// A caller's mistake is a status: code inside throws it with require(), guarded() hands it out at the C border.
//     require(image, bad_argument);
// A broken invariant is our own mistake. It ends the process, with a line in the log:
//     INVARIANT(width >= 4 && height >= 4);
#pragma once
#include <exception>

enum Status : int {
    ok = 0,
    nothing_to_do = 1,
    bad_argument = 2,
    unsupported_format = 3,
    no_memory = 4,
    not_set_up = 5,
    cancelled = 6,
    no_thread = 8193,
};

struct Fault : std::exception {
    explicit Fault(int status) : status(status) {}
    const char* what() const noexcept override { return "refused with a status"; }
    int status;
};

template <class Condition> void require(const Condition& holds, int status) {
    if (!holds) throw Fault(status);
}

// Runs the body of a function whose caller may be C, or a thread: nothing thrown gets out. What isn't a Fault comes
// from below, mostly for want of memory.
template <class Body> int guarded(Body&& body) noexcept {
    try {
        return body();
    } catch (const Fault& fault) {
        return fault.status;
    } catch (...) {
        return no_memory;
    }
}

// The lines that the night pipeline writes before it ends the process ...
[[noreturn]] void assert_occurs(const char* expression, const char* function, const char* file, int line);
[[noreturn]] void error_occurs(const char* text, const char* function, const char* file, int line, const char* message);
// ... and the second one alone, where it goes on.
void report_error(const char* text, const char* function, const char* file, int line, const char* message);

#define INVARIANT(...) \
    do { \
        if (!(__VA_ARGS__)) [[unlikely]] \
            assert_occurs(#__VA_ARGS__, __func__, __FILE__, __LINE__); \
    } while (false)
