/*
 * Reads a property as a number, and on a host takes properties from the environment, cut to 91
 * bytes.
 */
#include "platform/properties.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>

int property_number(const char* name) {
    // Parsing stops at the first non-digit: "12ab" gives 12. 3000000000 is clamped to 2147483647.
    return int(std::clamp(std::strtol(property(name).c_str(), nullptr, 10), long{INT_MIN}, long{INT_MAX}));
}

#ifndef NORVALE_ON_PHONE
int __system_property_get(const char* name, char* value) {
    const char* const found = std::getenv(name);
    const size_t length = found ? std::min(std::strlen(found), size_t{property_value_max - 1}) : 0;
    if (length) std::memcpy(value, found, length);
    value[length] = 0;
    return int(length);
}
#endif
