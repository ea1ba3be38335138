#include "engine/dsp/fastrpc.h"

#include "platform/vendor_library.h"

namespace {
// Neither has a constructor or destructor to wait for: loading is the work of another file's initialiser.
constinit VendorLibrary library;
constinit FastRpc entry_points;
}

const FastRpc& fastrpc() { return entry_points; }

int tarn_fastrpc_load() {
    if (library) return 0;
    if (!library.open("libcdsprpc.so", VendorLibrary::by_any_way)) return -1;
#define RESOLVE(name, ...) library.find(#name, entry_points.name);
    FASTRPC_ENTRY_POINTS(RESOLVE)
#undef RESOLVE
    if (entry_points.remote_handle_open && entry_points.rpcmem_alloc) return 0;
    tarn_fastrpc_unload();
    return -1;
}

void tarn_fastrpc_unload() {
    entry_points = {};
    library.close();
}
