// The lines that the denoise's OpenCL stages write into the phone's log.
#pragma once
#include "platform/log.h"

#define ocl_log(...) __android_log_print(log_priority_error, "AIDenoiseOCL", __VA_ARGS__)

// Hands a call's status on.
inline int ocl_logged(const char* call, int status) {
    if (status) ocl_log("%s failed! error_code = %d.\n", call, status);
    return status;
}
