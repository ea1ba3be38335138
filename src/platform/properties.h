// System properties. On a host they are environment variables of the same name:
//
//     env vendor.norvale.vrl_cameramode=515 bin/night_burst        # a shell like dash in between drops such names
#pragma once
#include <string>

constexpr int property_value_max = 92;   // bytes, the closing zero included

// Writes the value, empty when there is none, and returns its length.
extern "C" int __system_property_get(const char* name, char* value);

inline std::string property(const char* name) {
    char value[property_value_max] = "";
    __system_property_get(name, value);
    return value;
}

// The value as a decimal number; 0 when it is missing or none.
int property_number(const char* name);
