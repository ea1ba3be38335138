/*
 * Keeps one process-wide map from key to program binary; the launch records are copied in, the
 * bytes are only pointed to.
 */
#include "engine/opencl/programs.h"

#include <map>

namespace {
using TarnClBinaryRegistry = std::map<std::string, std::shared_ptr<const TarnClBinary>>;

TarnClBinaryRegistry& binaries() {
    // Made at the first call, so registrars that run during static initialisation find it ready.
    static TarnClBinaryRegistry registry;
    return registry;
}
}

void tarn_cl_binary_register(const std::string& key, const void* binary, size_t size,
                             const std::vector<TarnClLaunchRecord>& launch_records) {
    const TarnClBinary stored = {static_cast<const unsigned char*>(binary), size, launch_records};
    binaries().try_emplace(key, std::make_shared<const TarnClBinary>(stored));
}

std::shared_ptr<const TarnClBinary> tarn_cl_binary_find(const std::string& key) {
    const auto found = binaries().find(key);
    return found == binaries().end() ? nullptr : found->second;
}
