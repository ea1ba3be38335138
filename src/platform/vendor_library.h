// A library of the phone's maker, opened the way Android wants it.
//
//     VendorLibrary opencl("libOpenCL.so");
//     if (opencl) finish = opencl.symbol("clFinish");
#pragma once

class VendorLibrary {
public:
    enum Way {
        by_support_library,                    // where the system has "libvndksupport.so"; elsewhere by dlopen
        by_any_way,                            // its functions may be in the process already, and dlopen follows a failure
    };
    explicit VendorLibrary(const char* name, Way way = by_support_library);
    ~VendorLibrary();
    VendorLibrary(const VendorLibrary&) = delete;
    VendorLibrary& operator=(const VendorLibrary&) = delete;

    explicit operator bool() const { return library != nullptr; }
    void* symbol(const char* name) const;      // null: it has none, or isn't open

private:
    void* support = nullptr;
    int (*unload)(void*) = nullptr;            // of the support library; null: dlopen has opened it
    void* library = nullptr;
};
