// Where files of the phone's own folders are.
#pragma once
#include <string>

// The path itself on a phone. On a host, paths under /data/ lie below a folder of the caller's choice.
std::string platform_path(const std::string& path);

#ifndef NORVALE_ON_PHONE
namespace host {
// An empty name gives the real path again, as at the start.
void set_data_folder(const std::string& folder);
}
#endif
