/*
 * Turns failures into exceptions, status codes and log lines. One reason, shared by the whole
 * process under a mutex, waits beside the status codes: keep_reason stores the first, and tell by
 * status logs and clears it. A Fault carries its own reason, so telling one leaves the shared text
 * alone. Broken invariants are logged and abort the process.
 */
#include "common/check.h"

#include <cstdlib>
#include <iterator>
#include <mutex>
#include <string_view>

#include "common/log.h"
#include "common/precondition.h"
#include "platform/log.h"

namespace {
void report_assert(const char* expression, const char* function, const char* file, int line) {
    __android_log_print(log_priority_error, log_tag, "Assert occurs: %s, at %s:%s:%d: ", expression, function, file,
                        line);
}

std::mutex reason_mutex;       // workers fail too
std::string kept_reason;       // with its place; empty: none

// The compiler's names of functions have their types.
std::string plain_name(std::string_view function) {
    // "int Foo::bar(int)" is cut to "int Foo::bar", then to "bar". Without a space or colon, npos
    // + 1 is 0 and the whole name stays.
    function = function.substr(0, function.find('('));
    return std::string(function.substr(function.find_last_of(" :") + 1));
}

std::string with_place(const char* reason, const std::source_location& place) {
    const std::string line = std::to_string(place.line());
    return plain_name(place.function_name()) + ':' + place.file_name() + ':' + line + ": " + reason;
}

void write_line(const char* consequence, int status, const std::string& reason) {
    static constexpr const char* names[] = {"", "Nothing to do", "Bad argument", "Unsupported format", "No memory",
                                            "Not set up"};
    // The cast makes a negative status huge, so it reads "Failure", as do those past the end of
    // the table, such as 8193.
    __android_log_print(log_priority_error, log_tag, "Error occurs (%s) at %s (%s, status %d)",
                        size_t(status) < std::size(names) ? names[status] : "Failure", reason.c_str(), consequence,
                        status);
}
}

void refuse(int status, const char* reason, std::source_location place) { throw Fault(status, reason, place); }

// The handler covers the whole body: if there is no memory for the text, the reason is lost but
// the caller still gets its status.
int keep_reason(int status, const char* reason, std::source_location place) noexcept try {
    const std::lock_guard lock(reason_mutex);
    // with_place puts colons into even an empty reason, so an empty string can stand for none.
    if (status != ok && status != cancelled && kept_reason.empty()) kept_reason = with_place(reason, place);
    return status;
} catch (const std::bad_alloc&) {
    return status;
}

void forget_reason() {
    const std::lock_guard lock(reason_mutex);
    kept_reason.clear();
}

void tell(const char* consequence, int status, std::source_location place) {
    if (status == ok || status == cancelled) return;
    // Stores this place only if no earlier reason is waiting. It has to come before the lock
    // below, since keep_reason takes the same mutex, which isn't recursive.
    keep_reason(status, "", place);
    const std::lock_guard lock(reason_mutex);
    write_line(consequence, status, std::exchange(kept_reason, {}));
}

int tell(const char* consequence, const Fault& fault) try {
    write_line(consequence, fault.status, with_place(fault.what(), fault.place));
    return fault.status;
} catch (const std::bad_alloc&) {
    return fault.status;
}

void assert_occurs(const char* expression, const char* function, const char* file, int line) {
    report_assert(expression, function, file, line);
    std::abort();
}

void precondition_fails(const char* expression, const char* function, const char* file, int line) {
    report_assert(expression, function, file, line);
    // Unlike assert_occurs this throws, so guarded() can turn it into a status and the process
    // goes on.
    throw Fault(bad_argument, expression);
}

void report_error(const char* text, const char* function, const char* file, int line, const char* message) {
    __android_log_print(log_priority_error, log_tag, "Error occurs (%s) at %s:%s:%d: %s", text, function, file, line,
                        message);
}

void error_occurs(const char* text, const char* function, const char* file, int line, const char* message) {
    report_error(text, function, file, line, message);
    std::abort();
}
