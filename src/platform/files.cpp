/*
 * Returns paths unchanged, except that a host puts those under /data/ below a folder that can be
 * set.
 */
#include "platform/files.h"

#ifdef NORVALE_ON_PHONE
std::string platform_path(const std::string& path) { return path; }
#else
namespace {
std::string data_folder;
}

std::string platform_path(const std::string& path) {
    return path.starts_with("/data/") ? data_folder + path : path;
}

void host::set_data_folder(const std::string& folder) { data_folder = folder; }
#endif
