/*
 * Sorts a device by searching its driver's texts for known parts, with upper and lower case told
 * apart. The vendor text picks a row of the first table, which settles the vendor and the image
 * mode. The vendor then decides which texts give the family: the version for Adreno, name and
 * version for Mali, name and driver for PowerVR, the name alone for the rest. The first match wins
 * throughout, so the order of rows and tests is part of the result.
 */
#include "engine/opencl/gpu_kind.h"

#include <algorithm>

#include "platform/properties.h"

namespace {
using enum ClVendor;

struct VendorName {
    std::string_view name;
    ClVendor vendor;
    bool image_mode;
};
// "QUALCOMM" and "Qualcomm" lead to two different vendors, while "ARM" and "Arm" lead to one.
constexpr VendorName vendor_names[] = {
    {"Intel", intel, true},
    {"NVIDIA", nvidia, true},
    {"Advanced Micro Devices", amd, false},
    {"QUALCOMM", qualcomm, true},
    {"ARM", arm, false},
    {"Imagination", imagination, true},
    {"Vivante", vivante, false},
    {"Samsung", samsung, false},
    {"Qualcomm", qualcomm_laptop, true},
    {"HUAWEI", huawei, false},
    {"Arm", arm, false},
};

// Devices whose name holds both parts. The first row that fits counts.
struct NamedDevice {
    ClVendor vendor;
    std::string_view series, model, family;
};
// An empty series is found in every name, so such rows test the model alone. "UHD Graphics 630"
// has to stand before "HD Graphics 630", which it contains.
constexpr NamedDevice named_devices[] = {
    {intel, "", "HD Graphics 4600", "_hd_4600"},
    {intel, "", "UHD Graphics 630", "_uhd_630"},
    {intel, "", "HD Graphics 630", "_hd_630"},
    {intel, "", "Iris(R) Xe Graphics", "_iris_xe"},
    {nvidia, "Tesla", "V100", "_tesla_v100"},
    {nvidia, "TITAN", "Xp", "_titan_xp"},
    {nvidia, "GeForce", "GTX 1080", "_geforce_gtx1080"},
    {nvidia, "GeForce", "RTX 3060", "_geforce_rtx3060"},
    {nvidia, "GeForce", "RTX 3080", "_geforce_rtx3080"},
    {amd, "", "gfx1040", "_xclipse_920"},
    {imagination, "PowerVR", "GM9446", "_powervr_rogue_gm9446"},
    {imagination, "PowerVR", "GE8300", "_powervr_rogue_ge8300"},
    {imagination, "PowerVR", "GE8320", "_powervr_rogue_ge8320"},
    {imagination, "PowerVR", "GX6650", "_powervr_rogue_gx6650"},
    {imagination, "PowerVR", "BXM-8-256", "_powervr_rogue_bxm8256"},
    {vivante, "Vivante", "GC7000L", "_vivante_gc7000l"},
    {vivante, "Vivante", "GC7000XSVX", "_vivante_gc7000xsvx"},
    {samsung, "Xclipse", "940", "_xclipse_940"},
    {samsung, "Xclipse", "920", "_xclipse_920"},
    {samsung, "Xclipse", "530", "_xclipse_530"},
    {qualcomm_laptop, "", "Adreno(TM) 8cx Gen 3", "_adreno_8cx_gen3"},
    {huawei, "", "Maleoon 910", "_maleoon_910"},
};

std::string named_family(ClVendor vendor, std::string_view name) {
    for (const NamedDevice& row : named_devices)
        if (row.vendor == vendor && mentions(name, {row.series}) && mentions(name, {row.model}))
            return std::string(row.family);
    return "";
}

// A model belongs to the family of its generation, but for two.
std::string adreno_family(std::string_view version) {
    // The digit stands for a whole generation: "Adreno(TM) 740" gives "_qc_adreno_730" too.
    if (mentions(version, {"Adreno(TM) 7", "Adreno(TM) C500"})) return "_qc_adreno_730";
    if (mentions(version, {"Adreno(TM) 6"})) return "_qc_adreno_640";
    // Has to come before the test for 5, which a 506 would pass as well. A 512 goes on to that one
    // and gives "_qc_adreno_509".
    if (mentions(version, {"Adreno(TM) 506"})) return "_qc_adreno_506";
    if (mentions(version, {"Adreno(TM) 5"})) return "_qc_adreno_509";
    // The version names none of these generations, so the phone's chip decides; any but that one
    // counts as a 730.
    return mentions(property("ro.soc.model"), {"SM6225"}) ? "_qc_adreno_640" : "_qc_adreno_730";
}

std::string mali_family(std::string_view name) {
    // The longer numbers come first because the shorter ones are contained in them: "Mali-G710"
    // and "Mali-G715" hold "Mali-G71", and "Mali-G720" holds "Mali-G72". In another order they
    // would come out as Bifrost.
    if (mentions(name, {"Mali-TTUX", "Mali-G715"})) return "_mali_turse";
    if (mentions(name, {"Mali-TTIX", "Mali-G720", "Mali-G710", "Mali-G615", "Mali-G610", "Mali-G78", "Mali-G77",
                        "Mali-G68", "Mali-G57", "Mali-TNAX"}))
        return "_mali_valhall";
    if (mentions(name, {"Mali-G76", "Mali-G72", "Mali-G71", "Mali-G52", "Mali-G51", "Mali-G31", "Mali-TDVX"}))
        return "_mali_bifrost";
    if (mentions(name, {"Mali-T880", "Mali-T860", "Mali-T830", "Mali-T820", "Mali-T760", "Mali-T720", "Mali-T628"}))
        return "_mali_midgard";
    // A Mali that no list names is taken for a Valhall.
    return "_mali_valhall";
}

// One phone's driver differs from others of its revision.
std::string mali_driver(std::string_view version) {
    const std::string revision = mali_revision(version);
    return revision == "_r26p0" && mentions(property("ro.product.device"), {"KM5906"}) ? "_r26p0_km5906" : revision;
}

// For example, a GE8320 whose driver text holds "1.13" becomes "_powervr_rogue_ge8320_113". Other
// drivers add nothing.
std::string powervr_revision(std::string_view driver) {
    if (mentions(driver, {"1.15"})) return "_115";
    if (mentions(driver, {"1.13"})) return "_113";
    return mentions(driver, {"1.11"}) ? "_111" : "";
}

std::string family(ClVendor vendor, const ClDeviceTexts& texts) {
    switch (vendor) {
    case qualcomm: return adreno_family(texts.version);
    case arm: return mali_family(texts.name) + mali_driver(texts.version);
    case imagination: return named_family(vendor, texts.name) + powervr_revision(texts.driver);
    default: return named_family(vendor, texts.name);
    }
}
}

ClGpuKind tarn_cl_gpu_kind(const ClDeviceTexts& texts) {
    // Comes before the table, since the vendor text of such a platform could match a row there and
    // bring its image mode and family.
    if (is_host_platform(texts.platform)) return {vivante};          // the vendor for which nothing is done otherwise
    for (const VendorName& row : vendor_names)
        if (mentions(texts.vendor, {row.name})) return {row.vendor, row.image_mode, family(row.vendor, texts)};
    return {};
}

std::string mali_revision(std::string_view version) {
    // A revision counts only right after "v1.", so "v1.r44p1" gives "_r44p1". r38p0 answers as
    // r38p1, and both share one family.
    for (const std::string revision : {"r44p1", "r44p0", "r41p0", "r40p0", "r38p1", "r38p0", "r34p0", "r32p1", "r32p0",
                                       "r28p0", "r27p0", "r26p0", "r25p1", "r23p0", "r21p0", "r20p0", "r19p0", "r18p0",
                                       "r16p0", "r14p0", "r7p0"})
        if (mentions(version, {"v1." + revision})) return revision == "r38p0" ? "_r38p1" : "_" + revision;
    return "";
}

bool is_host_platform([[maybe_unused]] std::string_view platform) {
#ifdef NORVALE_ON_PHONE
    return false;
#else
    return platform == "Portable Computing Language" || platform == "Oclgrind";
#endif
}

// An empty part occurs in every text, even an empty one; an empty list of parts gives false.
bool mentions(std::string_view text, std::initializer_list<std::string_view> parts) {
    return std::ranges::any_of(parts, [&](std::string_view part) { return text.find(part) != text.npos; });
}
