/*
 * Finds the vendor libraries, resolves their functions into one table for the process and keeps
 * one stream open for later requests. A load opens the three files, fills the table, then opens an
 * ION client and creates the stream. An unload goes the other way round, because closing the
 * stream still calls through the table and into the files.
 */
#include "engine/vpu/library.h"

#include <unistd.h>

#include <utility>

#include "platform/vendor_library.h"

namespace {
// None of these has a constructor to wait for: loading is the work of another file's initialiser.
constinit VpuLibrary library;
constinit VendorLibrary vpu, ion_mtk, ion;
constinit int stream_client = -1;

struct Place {
    const char *in_vendor_folder, *name;

    bool is_there() const { return access(in_vendor_folder, R_OK) == 0 || access(name, R_OK) == 0; }
    bool open(VendorLibrary& file) const { return file.open(in_vendor_folder) || file.open(name); }
};
constexpr Place vpu_place = {"/vendor/lib64/libvpu.so", "libvpu.so"};
constexpr Place ion_mtk_place = {"/vendor/lib64/libion_mtk.so", "libion_mtk.so"};

// One chain of && in which the name of an ION entry point is both the symbol looked up and the
// member filled. It stops at the first missing symbol and leaves the table half filled; the unload
// in tarn_vpu_library_load then clears it.
bool resolve_all(uint32_t flags) {
    return vpu.find(vpu_create_instance_symbol, library.createInstance) &&
           (!(flags & vpu_with_version) || vpu.find(vpu_version_symbol, library.getVPUVersion))
#define IN_ION(name, type) && ion.find(#name, library.name)
#define IN_ION_MTK(name, type) && ion_mtk.find(#name, library.name)
           ION_ENTRY_POINTS(IN_ION) ION_MTK_ENTRY_POINTS(IN_ION_MTK);
}
}

const VpuLibrary& vpu_library() { return library; }

int32_t tarn_vpu_library_load(uint32_t flags) {
    if (vpu) return 0;
    if (!vpu_place.is_there() || !ion_mtk_place.is_there()) return -1;
    const bool loaded =
        vpu_place.open(vpu) && ion_mtk_place.open(ion_mtk) && ion.open("libion.so") && resolve_all(flags);
    if (loaded) tarn_vpu_stream_open();
    else tarn_vpu_library_unload();
    return loaded ? 0 : -1;
}

int tarn_vpu_library_unload() {
    tarn_vpu_stream_close();
    library = {};
    for (VendorLibrary* const file : {&vpu, &ion_mtk, &ion}) file->close();
    return 0;
}

// Without a client no stream is made. The load still answers 0 then, and requests meet a null
// stream.
void tarn_vpu_stream_open() {
    if (!library.mt_ion_open || stream_client >= 1) return;
    stream_client = library.mt_ion_open("nor_rpc");
    if (stream_client >= 1) library.stream = library.createInstance();
}

void tarn_vpu_stream_close() {
    // The exchange empties each holder first, so a second close does nothing.
    if (VpuStream* const stream = std::exchange(library.stream, nullptr)) stream->slots->destroy(stream);
    if (const int client = std::exchange(stream_client, -1); client >= 1) library.ion_close(client);
}
