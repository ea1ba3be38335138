/*
 * Turns the texts that a driver reports of a GPU into a key, and holds the table in which a key
 * finds its OpenCL source. A key is "arm64", then a suffix for the device and, for a Mali, one for
 * the driver. The vendor decides which matcher reads the texts. An unknown device is logged, not
 * refused: its key may simply be missing from the table, and whoever looks it up decides what
 * follows.
 */
#include "ai/ocl/programs.h"

#include "ai/ocl/log.h"
#include "engine/opencl/gpu_kind.h"

namespace {
constexpr const char* stages =
#include "ai/ocl/stages.cl.inc"
    ;

OclBinaryMap Ocl_ProgramBinariesInit() {
    OclBinaryMap programs;
    for (const char* const key :
         {"arm64_xclipse_530", "arm64_xclipse_920", "arm64_xclipse_940", "arm64_mali_turse_r38p1",
          "arm64_mali_g76_r19p0", "arm64_mali_g76_r26p0", "arm64_mali_g76_r32p1", "arm64_mali_g76_r38p1",
          "arm64_mali_g77_r26p0", "arm64_mali_g77_r32p1", "arm64_mali_g77_r38p1", "arm64_mali_g77_r44p1",
          "arm64_adreno_640", "arm64_adreno_730", "arm64_pvr_bxm8256", ocl_other_key})
        programs[key] = stages;
    return programs;
}

std::string unsupported(const std::string& device, const char* suffix = "") {
    ocl_log("Unsupported device = %s.\n", device.c_str());
    return suffix;
}

// The engine's own list of a vendor's devices; empty: not among them.
std::string engine_family(const char* vendor, const std::string& name) {
    return tarn_cl_gpu_kind({.vendor = vendor, .name = name}).family;
}

// The family goes directly behind "arm64", so it has to bring its own underscore to match a key
// such as "arm64_xclipse_920".
std::string xclipse_suffix(const char* vendor, const std::string& name) {
    const std::string family = engine_family(vendor, name);
    return family.empty() ? unsupported(name, "_amd") : family;
}

// Neither Intel suffix leads to an entry of the table, so such a device depends on the fallback of
// whoever looks the key up.
std::string intel_suffix(const std::string& name) {
    if (mentions(name, {"Intel(R) HD Graphics 4600"})) return "_intel_4600";
    return mentions(name, {"Intel(R) UHD Graphics 630"}) ? "_intel_630" : unsupported(name);
}

// The engine takes any other Adreno for one of these; here it has no program.
std::string adreno_suffix(const std::string& version) {
    // An Adreno is told by its version text, and by series: "Adreno(TM) 740" becomes
    // "_adreno_730".
    if (mentions(version, {"Adreno(TM) C500", "Adreno(TM) 7"})) return "_adreno_730";
    return mentions(version, {"Adreno(TM) 6"}) ? "_adreno_640" : unsupported(version);
}

// The order counts: "Mali-G71" and "Mali-G72" begin the names of later models too.
std::string mali_suffix(const std::string& name) {
    // "Mali-G710" has to be caught here: the later test for "Mali-G71" would make it "_mali_g76".
    if (mentions(name, {"Mali-TTIX", "Mali-G720", "Mali-G78", "Mali-G77", "Mali-G710", "Mali-G610"}))
        return "_mali_g77";
    if (mentions(name, {"Mali-TTUX_B", "Mali-G715-Immortalis"})) return "_mali_turse";
    if (mentions(name, {"Mali-G76", "Mali-G72", "Mali-G71", "Mali-G52"})) return "_mali_g76";
    if (mentions(name, {"Mali-G68", "Mali-G57", "Mali-G615"})) return "_mali_g77";
    return mentions(name, {"Mali-G31", "Mali-TDVX"}) ? "_mali_g31" : unsupported(name);
}

// The revision brings its underscore: "_mali_g77" and "_r44p1" follow each other directly in the
// key. One that is accepted here may still lack a program, as "arm64_mali_g76_r44p1" does.
std::string mali_driver_suffix(const std::string& version) {
    const std::string revision = mali_revision(version);
    if (mentions(revision, {"r44p1", "r44p0", "r38p1", "r32p1", "r26p0", "r19p0"})) return revision;
    ocl_log("Unsupported device_version = %s.\n", version.c_str());
    return "";
}

// The family decides just whether a line is logged; the key is the same either way.
std::string powervr_suffix(const std::string& name) {
    if (!engine_family("Imagination", name).ends_with("_bxm8256"))
        ocl_log("Info: unsupported device = %s.\n", name.c_str());
    return "_pvr_bxm8256";
}
}

// Filled during static initialisation, so the initialisers of globals in other files can't count
// on it.
const OclBinaryMap Ocl_ProgramBinaries = Ocl_ProgramBinariesInit();

std::string ocl_device_key(const std::string& vendor, const std::string& name, const std::string& version) {
    const std::string arm64 = "arm64";
    if (mentions(vendor, {"Intel", "INTEL"})) return arm64 + intel_suffix(name);
    if (mentions(vendor, {"AMD", "Advanced Micro Devices"}))
        return arm64 + xclipse_suffix("Advanced Micro Devices", name) + "_3213";
    if (mentions(vendor, {"Qualcomm", "QUALCOMM"})) return arm64 + adreno_suffix(version);
    if (mentions(vendor, {"ARM"})) {
        const std::string device = mali_suffix(name);
        return arm64 + device + mali_driver_suffix(version);
    }
    if (mentions(vendor, {"Samsung", "SAMSUNG"})) return arm64 + xclipse_suffix("Samsung", name);
    if (mentions(vendor, {"Imagination", "IMAGINATION"})) return arm64 + powervr_suffix(name);
    ocl_log("Unknown vendor name = %s.\n", vendor.c_str());
    return {};
}
