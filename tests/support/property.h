// Sets a system property, which on a host is an environment variable, while it lives. Also a stand-in's orders.
//
//     const Property hard_copy("vendor.norvale.vrl_isHardCopy", "1");
#pragma once
#include <cstdlib>
#include <optional>
#include <string>

struct Property {
    Property(const char* name, const char* value) : name(name) {
        if (const char* const found = std::getenv(name)) before = found;
        setenv(name, value, 1);
    }
    ~Property() { before ? setenv(name, before->c_str(), 1) : unsetenv(name); }
    Property(const Property&) = delete;

    const char* const name;
    std::optional<std::string> before;
};
