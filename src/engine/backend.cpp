/*
 * Joins a net to its back end's device: attach looks up the table, fetches the shared device and
 * runs its `init`, and detach goes through the same table's `teardown`.
 */
#include "engine/backend.h"

const char* tarn_backend_names() { return "Neon\0Ocl\0HVX\0Cadence\0Vulkan"; }

int tarn_device_attach(TarnDevice** device, uint32_t backend) {
    if (!device) return tarn_bad_argument;
    const TarnDeviceTable* const table = tarn_backend_device_table(backend);
    if (!table) return tarn_no_room;
    TarnDevice* const found = table->get(table);
    *device = found;
    if (!found) return tarn_no_room;
    if (found->table != table || found->backend != TarnBackendId(backend))       // nets on other threads share it
        *found = {table, TarnBackendId(backend)};
    const int status = table->init ? table->init(found) : 0;
    // Without a device, a later detach skips `teardown`, which is due only after a successful
    // `init`.
    if (status) *device = nullptr;
    return status;
}

int tarn_device_detach(TarnDevice* device, TarnNet* net) {
    if (device && device->table->teardown) device->table->teardown(device, net);
    return 0;
}
