// Stands in for Android's own half of ION: handles and descriptors.
#include "ion_driver.h"

IonDriver* ion_driver() {
    static IonDriver* const driver = new IonDriver;            // stays for those who close at the process's end
    return driver;
}

StandIn* stand_in() { return &ion_driver()->control; }

int ion_close(int) { return 0; }

int ion_share(int, int handle, int* descriptor) {
    return ion_driver()->serve("ion_share", [&] {
        IonBuffer* const buffer = ion_driver()->by_handle(handle);
        *descriptor = handle + IonDriver::first_descriptor;
        return buffer && (buffer->shared = true);
    });
}

int ion_import(int, int descriptor, int* handle) {
    return ion_driver()->serve("ion_import", [&] {
        IonBuffer* const buffer = ion_driver()->by_descriptor(descriptor);
        *handle = descriptor - IonDriver::first_descriptor;
        return buffer && ++buffer->references;
    });
}

int ion_free(int, int handle) {
    return ion_driver()->serve("ion_free", [&] {
        IonBuffer* const buffer = ion_driver()->by_handle(handle);
        return buffer && buffer->references--;
    });
}
