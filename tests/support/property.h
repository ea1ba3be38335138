// Sets a system property, which on a host is an environment variable, while it lives. Also a stand-in's orders.
//
//     const Property hard_copy("vendor.norvale.vrl_isHardCopy", "1");
#pragma once
#include <cstdlib>

struct Property {
    Property(const char* name, const char* value) : name(name) { setenv(name, value, 1); }
    ~Property() { unsetenv(name); }
    Property(const Property&) = delete;

    const char* const name;
};
