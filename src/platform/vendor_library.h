// A library of the phone's maker, opened the way Android wants it.
//
// Where the system has "libvndksupport.so", that is the only way in; elsewhere it is dlopen.
//
//     VendorLibrary opencl("libOpenCL.so");
//     if (opencl) finish = opencl.symbol("clFinish");
#pragma once

class VendorLibrary {
public:
    explicit VendorLibrary(const char* name);
    ~VendorLibrary();
    VendorLibrary(const VendorLibrary&) = delete;
    VendorLibrary& operator=(const VendorLibrary&) = delete;

    explicit operator bool() const { return library != nullptr; }
    void* symbol(const char* name) const;      // null: it has none, or isn't open

private:
    void* support = nullptr;
    int (*unload)(void*) = nullptr;            // of the support library
    void* library = nullptr;
};
