// A check of what comes from outside that tells the log what was wrong: the line of a broken invariant, but then
// Fault(bad_argument) is thrown and the process lives on.
//
//     PRECONDITION(0 < fnum);
#pragma once

[[noreturn]] void precondition_fails(const char* expression, const char* function, const char* file, int line);

#define PRECONDITION(...) ((__VA_ARGS__) ? void() : precondition_fails(#__VA_ARGS__, __func__, __FILE__, __LINE__))
