/*
 * Looks up OpenCL's functions by name in the device's library and keeps their addresses in one
 * table, which the wrappers read by slot at each call. Loading fills the table. Unloading empties
 * it before the library closes, so that no slot points into code that is gone. The special
 * wrappers choose between two entry points, or fill a slot that loading left empty.
 */
#include "engine/opencl/entry_points.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/vendor_library.h"

namespace {
#define NAME(name) #name,
// Made from the same list as ClSlot, so names[int(slot)] is the name that belongs to the slot.
constexpr const char* names[] = {TARN_CL_ENTRY_POINTS(NAME, NAME)};
#undef NAME

struct TarnClFunctions {
    void* slots[std::size(names)] = {};
    VendorLibrary library;
};

// Read without a lock: whoever calls OpenCL holds a reference to the runtime, which keeps it.
constinit TarnClFunctions functions;
}

int tarn_cl_library_load() {
    if (functions.library) return 1;
    if (!functions.library.open("libOpenCL.so", VendorLibrary::by_support_library)) return 0;
    for (size_t slot = 0; slot < std::size(names); ++slot) functions.library.find(names[slot], functions.slots[slot]);
    return 1;
}

int tarn_cl_library_unload() {
    std::ranges::fill(functions.slots, nullptr);
    functions.library.close();
    return 1;
}

void* tarn_cl_entry_point(ClSlot slot) { return functions.slots[int(slot)]; }

cl_program tarn_clCreateProgramWithIL(cl_context context, const void* il, size_t length, cl_int* error) {
    if (bare_clCreateProgramWithIL.exists()) return bare_clCreateProgramWithIL(context, il, length, error);
    return tarn_clCreateProgramWithILKHR(context, il, length, error);
}

cl_int tarn_clQueryImageInfoQCOM(cl_device_id device, cl_mem_flags flags, const cl_image_format* format,
                                 const cl_image_desc* description, cl_uint name, size_t size, void* value,
                                 size_t* size_returned) {
    if (bare_clQueryImageInfoQCOM.exists())
        return bare_clQueryImageInfoQCOM(device, flags, format, description, name, size, value, size_returned);
    // The older query takes the width and height by value, so there has to be a description to
    // read them from.
    if (!description) return CL_INVALID_VALUE;
    return tarn_clGetDeviceImageInfoQCOM(device, description->image_width, description->image_height, format, name,
                                         size, value, size_returned);
}

void* tarn_clGetExtensionFunctionAddressForPlatform(cl_platform_id platform, const char* name) {
    void* const address = bare_clGetExtensionFunctionAddressForPlatform(platform, name);
    constexpr int import = int(ClSlot::clImportMemoryARM);
    // An address that the library exports itself is kept; the caller gets the platform's address
    // either way.
    if (address && std::strcmp(name, names[import]) == 0 && !functions.slots[import]) functions.slots[import] = address;
    return address;
}
