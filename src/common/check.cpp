#include "common/check.h"

#include <cstdlib>

#include "common/log.h"
#include "common/precondition.h"
#include "platform/log.h"

namespace {
void report_assert(const char* expression, const char* function, const char* file, int line) {
    __android_log_print(log_priority_error, log_tag, "Assert occurs: %s, at %s:%s:%d: ", expression, function, file,
                        line);
}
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
