// The three requests to the VPU. Each answers 0, and tells through its record how it went.
//
// One that wasn't completed, or whose buffers couldn't be brought in step with the device, leaves the record's status
// as it was. A buffer that isn't a block of the shared pool is left out.
#pragma once
#include "engine/vpu/protocol.h"

int tarn_vpu_request_load(VpuLoadRecord* record);              // sets the status to 0
int tarn_vpu_request_forward(VpuForwardRecord* record);
int tarn_vpu_request_getinfo(VpuInfoRecord* record);
