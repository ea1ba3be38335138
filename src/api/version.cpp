/*
 * Hands out a pointer to one constant record, valid for as long as the library is loaded.
 */
#include "norvale_vrl.h"

namespace {
constexpr LibVersion version = {6, 0, 12523, 14401, "Norvale_Vesperine_6.0.125233050.14401_#23127-2-B58548-R174082",
                                "06/19/2024", "Norvale Vesperine"};
}

const LibVersion* NOR_VRL_GetVersion() { return &version; }
