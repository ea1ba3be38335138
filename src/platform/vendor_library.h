// A library that only some phones have, opened at run time.
//
//     VendorLibrary opencl;
//     if (opencl.open("libOpenCL.so", VendorLibrary::by_support_library)) opencl.find("clFinish", finish);
//     opencl.close();
//
// It has no destructor, and no constructor to wait for: some are opened by initialisers, and closed at exit.
#pragma once

class VendorLibrary {
public:
    enum Way {
        directly,
        or_its_stand_in,       // a host looks last beside our own file, where stand-ins for closed runtimes lie
        by_support_library,    // where the system has "libvndksupport.so"; elsewhere directly
        by_any_way,            // its functions may be in the process already; directly also when they fail
    };

    constexpr VendorLibrary() = default;
    VendorLibrary(const VendorLibrary&) = delete;
    VendorLibrary& operator=(const VendorLibrary&) = delete;

    // True also when it is open already. A failure leaves nothing, not even an error for the next caller of dlerror.
    bool open(const char* name, Way way = directly);
    void close();
    explicit operator bool() const { return library != nullptr; }

    // False, and null: it has no such function, or isn't open.
    template <class Function> bool find(const char* name, Function*& function) const {
        function = reinterpret_cast<Function*>(symbol(name));
        return function != nullptr;
    }

private:
    void open_by_support(const char* name, Way way);
    void* symbol(const char* name) const;

    void* library = nullptr;
    void* support = nullptr;
    int (*unload)(void*) = nullptr;            // of the support library; null: dlopen has opened it
};
