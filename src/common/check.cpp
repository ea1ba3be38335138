#include "common/check.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>

#include "common/log.h"
#include "common/precondition.h"
#include "platform/log.h"

namespace {
void report_assert(const char* expression, const char* function, const char* file, int line) {
    __android_log_print(log_priority_error, log_tag, "Assert occurs: %s, at %s:%s:%d: ", expression, function, file,
                        line);
}

std::mutex reason_mutex;       // workers fail too
char kept_reason[512];         // with its place; empty: none
}

void refuse(int status, const char* reason, std::source_location place) { throw Fault(status, reason, place); }

int keep_reason(int status, const char* reason, std::source_location place) noexcept {
    const std::lock_guard lock(reason_mutex);
    if (status != ok && status != cancelled && !kept_reason[0])
        std::snprintf(kept_reason, sizeof kept_reason, "%s:%d: %s", place.file_name(), int(place.line()), reason);
    return status;
}

void forget_reason() {
    const std::lock_guard lock(reason_mutex);
    kept_reason[0] = 0;
}

void tell(const char* consequence, int status, std::source_location place) {
    if (status == ok || status == cancelled) return;
    keep_reason(status, "", place);
    const std::lock_guard lock(reason_mutex);
    __android_log_print(log_priority_error, log_tag, "Error occurs (%s, status %d) at %s", consequence, status,
                        kept_reason);
    kept_reason[0] = 0;
}

void assert_occurs(const char* expression, const char* function, const char* file, int line) {
    report_assert(expression, function, file, line);
    std::abort();
}

void precondition_fails(const char* expression, const char* function, const char* file, int line) {
    report_assert(expression, function, file, line);
    throw Fault(bad_argument);
}

void report_error(const char* text, const char* function, const char* file, int line, const char* message) {
    __android_log_print(log_priority_error, log_tag, "Error occurs (%s) at %s:%s:%d: %s", text, function, file, line,
                        message);
}

void error_occurs(const char* text, const char* function, const char* file, int line, const char* message) {
    report_error(text, function, file, line, message);
    std::abort();
}
