/*
 * Answers from the capability bits that Linux gives a process on 64-bit Arm, and with constants
 * elsewhere.
 */
#include "platform/processor.h"

#ifdef __aarch64__
#include <asm/hwcap.h>
#include <sys/auxv.h>

static bool has_all(unsigned long features) { return (getauxval(AT_HWCAP) & features) == features; }

bool has_half_arithmetic() { return has_all(HWCAP_FPHP | HWCAP_ASIMDHP); }
bool has_dot_product() { return has_all(HWCAP_ASIMDDP); }
#else
bool has_half_arithmetic() { return true; }
bool has_dot_product() { return false; }
#endif
