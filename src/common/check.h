// What goes wrong, and who is told.
//
// A caller's mistake is a status: code inside throws it with require(), guarded() hands it out at the C border.
//     require(image, bad_argument);
//     require(width % 2 == 0, bad_argument, "the width is odd");
// A status can't say why. The reason is kept beside it, until whoever doesn't pass the status on tells the log.
//     tell("a dark frame keeps its noise", NLMRawDenoise(...));
// A broken invariant is our own mistake. It ends the process, with a line in the log:
//     INVARIANT(width >= 4 && height >= 4);
#pragma once
#include <exception>
#include <source_location>
#include <string>
#include <utility>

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
    explicit Fault(int status, std::string reason = {},
                   std::source_location place = std::source_location::current())
        : status(status), reason(std::move(reason)), place(place) {}
    const char* what() const noexcept override { return reason.c_str(); }

    int status;
    std::string reason;            // where the place alone doesn't explain it
    std::source_location place;
};

[[noreturn]] void refuse(int status, const char* reason, std::source_location place);

template <class Condition>
void require(const Condition& holds, int status, const char* reason = "",
             std::source_location place = std::source_location::current()) {
    if (!holds) [[unlikely]] refuse(status, reason, place);
}

// Keeps the reason of a failure, unless there is one already: what comes after it only follows from it.
// Returns the status.
int keep_reason(int status, const char* reason,
                std::source_location place = std::source_location::current()) noexcept;
void forget_reason();
// A line at error priority, unless the status is 0 or 6: the reason, which is forgotten then, and what it has led to.
void tell(const char* consequence, int status, std::source_location place = std::source_location::current());
// The same for a fault that nobody has passed on as a status. Returns that.
int tell(const char* consequence, const Fault& fault);

// Runs the body of a function whose caller may be C, or a thread: nothing thrown gets out. What isn't a Fault comes
// from below, mostly for want of memory.
template <class Body>
int guarded(Body&& body, std::source_location place = std::source_location::current()) noexcept {
    try {
        return body();
    } catch (const Fault& fault) {
        return keep_reason(fault.status, fault.what(), fault.place);
    } catch (const std::exception& failure) {
        return keep_reason(no_memory, failure.what(), place);
    } catch (...) {
        return keep_reason(no_memory, "", place);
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
