// A folder of the phone's under /data/, in an empty place of its own, while it lives.
//
//     const DataFolder dumps("/data/dumps");
//     std::filesystem::exists(dumps.path / "gray_0.raw");
#pragma once
#include <cstdlib>
#include <filesystem>

#include "platform/files.h"

class DataFolder {
    char root[22] = "/tmp/phone_dataXXXXXX";

public:
    explicit DataFolder(const char* folder) : path(std::string(mkdtemp(root)) + folder) {
        std::filesystem::create_directories(path);
        host::set_data_folder(root);
    }
    ~DataFolder() {
        host::set_data_folder("");
        std::filesystem::remove_all(root);
    }
    DataFolder(const DataFolder&) = delete;

    const std::filesystem::path path;
};
