// Calls the engine's program on the DSP, through one handle for the whole process.
//
//     DspNetCall call = {net};
//     const int status = dsp_call(dsp_set_external_flag, {buffer_of(call)});
//
// A result below 0 is the transport's, one above it the program's status. Any thread may call.
#pragma once
#include <initializer_list>
#include <span>

#include "engine/dsp/protocol.h"
#include "platform/fastrpc.h"

bool tarn_dsp_reachable();                     // the library is loaded, and has all that the back end calls
int tarn_dsp_get_handle(uint64_t* handle);     // opens it when it has to, as every call does
int tarn_dsp_close_handle();
int tarn_dsp_last_error();                     // −1 after a failure of the transport, 0 after a success

template <class Record> RemoteBuffer buffer_of(Record& record) { return {&record, sizeof record}; }

// The buffer of the status comes before `outputs`.
int dsp_call(DspMethod method, std::initializer_list<RemoteBuffer> inputs,
             std::initializer_list<RemoteBuffer> outputs = {});
int dsp_call_create(RemoteBuffer block, RemoteBuffer weights, uint32_t workspace_size, uint64_t* net);
// At most as many buffers as the method has room for.
int dsp_call_forward(const DspForwardMethod& method, uint64_t net, std::span<DspRecord> records,
                     std::span<const RemoteBuffer> inputs, std::span<const RemoteBuffer> outputs);
