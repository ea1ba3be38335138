#include "engine/vpu/library.h"

#include <dlfcn.h>
#include <unistd.h>

#include <utility>

namespace {
// None of these has a constructor to wait for: loading is the work of another file's initialiser.
constinit VpuLibrary library;
constinit void *vpu = nullptr, *ion_mtk = nullptr, *ion = nullptr;
constinit int stream_client = -1;

struct Place {
    const char *in_vendor_folder, *name;

    bool is_there() const { return access(in_vendor_folder, R_OK) == 0 || access(name, R_OK) == 0; }
    void* open() const {
        void* const found = dlopen(in_vendor_folder, RTLD_NOW);
        return found ? found : dlopen(name, RTLD_NOW);
    }
};
constexpr Place vpu_place = {"/vendor/lib64/libvpu.so", "libvpu.so"};
constexpr Place ion_mtk_place = {"/vendor/lib64/libion_mtk.so", "libion_mtk.so"};

template <class Function> bool resolve(void* handle, const char* name, Function*& function) {
    function = reinterpret_cast<Function*>(dlsym(handle, name));
    return function;
}

bool resolve_all(uint32_t flags) {
    return resolve(vpu, vpu_create_instance_symbol, library.createInstance) &&
           (!(flags & vpu_with_version) || resolve(vpu, vpu_version_symbol, library.getVPUVersion))
#define IN_ION(name, type) && resolve(ion, #name, library.name)
#define IN_ION_MTK(name, type) && resolve(ion_mtk, #name, library.name)
           ION_ENTRY_POINTS(IN_ION) ION_MTK_ENTRY_POINTS(IN_ION_MTK);
}
}

const VpuLibrary& vpu_library() { return library; }

int32_t tarn_vpu_library_load(uint32_t flags) {
    if (vpu) return 0;
    if (!vpu_place.is_there() || !ion_mtk_place.is_there()) return -1;
    const bool loaded = (vpu = vpu_place.open()) && (ion_mtk = ion_mtk_place.open()) &&
                        (ion = dlopen("libion.so", RTLD_NOW)) && resolve_all(flags);
    if (loaded) tarn_vpu_stream_open();
    else tarn_vpu_library_unload();
    dlerror();                                 // so that its next caller doesn't get ours
    return loaded ? 0 : -1;
}

int tarn_vpu_library_unload() {
    tarn_vpu_stream_close();
    library = {};
    for (void** const handle : {&vpu, &ion_mtk, &ion})
        if (*handle) dlclose(std::exchange(*handle, nullptr));
    return 0;
}

void tarn_vpu_stream_open() {
    if (!library.mt_ion_open || stream_client >= 1) return;
    stream_client = library.mt_ion_open("nor_rpc");
    if (stream_client >= 1) library.stream = library.createInstance();
}

void tarn_vpu_stream_close() {
    if (VpuStream* const stream = std::exchange(library.stream, nullptr)) stream->slots->destroy(stream);
    if (const int client = std::exchange(stream_client, -1); client >= 1) library.ion_close(client);
}
