// FastRPC, the remote calls to the compute DSP: what the engine expects of "libcdsprpc.so".
//
// A call names a method and hands over buffers, those that the far side reads first. Failures are below 0.
#pragma once
#include <cstdint>

// One entry of the array that the invoke calls take. No length goes with that array: the counts in
// the call's scalars tell how many entries are inputs and how many outputs.
struct RemoteBuffer {
    void* data;
    uint64_t size;
};

// The word that describes a call.
struct RemoteScalars {
    // Each has one byte in the word, so none may exceed 255.
    uint32_t method, inputs, outputs;

    // 0x02030100 gives method 2 with 3 inputs and 1 output. The lowest byte is dropped, so a word
    // that uses it doesn't come back the same from word().
    static constexpr RemoteScalars of(uint32_t word) { return {word >> 24, word >> 16 & 0xff, word >> 8 & 0xff}; }
    // Nothing is masked: 256 inputs would reach into the method's byte and set its lowest bit.
    constexpr uint32_t word() const { return method << 24 | inputs << 16 | outputs << 8; }
};

// Entry point, its type, its logging wrapper, and what that prints behind its own name.
#define FASTRPC_LOGGED_ENTRY_POINTS(X) \
    X(remote_handle_open, int(const char*, uint32_t*), vndk_remote_handle_open, "name = %s,ph = 0x%x,res = %d") \
    X(remote_handle64_open, int(const char*, uint64_t*), t_vndk_remote_handle64_open, "name = %s,ph = 0x%x,res = %d") \
    X(remote_handle_invoke, int(uint32_t, uint32_t, RemoteBuffer*), vndk_remote_handle_invoke, \
      "h = 0x%x,dwScalars = %d,pra = 0x%x,res = %d") \
    X(remote_handle64_invoke, int(uint64_t, uint32_t, RemoteBuffer*), vndk_remote_handle64_invoke, \
      "h = 0x%x,dwScalars = %d,pra = 0x%x,res = %d") \
    X(remote_handle_close, int(uint32_t), vndk_remote_handle_close, "h = 0x%x,res = %d") \
    X(remote_handle64_close, int(uint64_t), vndk_remote_handle64_close, "h = 0x%x,res = %d") \
    X(remote_handle_control, int(uint32_t, void*, uint32_t), t_vndk_remote_handle_control, \
      "req = %d,data = 0x%x,datalen = %d,res = %d") \
    X(remote_handle64_control, int(uint64_t, uint32_t, void*, uint32_t), vndk_remote_handle64_control, \
      "h = 0x%x,req = %d,data = 0x%x,datalen = %d,res = %d") \
    X(remote_session_control, int(uint32_t, void*, uint32_t), vndk_remote_session_control, \
      "req = %d,data = 0x%x,datalen = %d,res = %d") \
    X(remote_mmap, int(int, uint32_t, uint32_t, int, uint32_t*), vndk_remote_mmap, \
      "fd = %d,flags = %d,vaddrin = %d,size = %d,vaddrout = 0x%x,res = %d") \
    X(remote_munmap, int(uint32_t, int), vndk_remote_munmap, "vaddrout = %d,size = %d,res = %d") \
    X(remote_register_buf, void(void*, int, int), vndk_remote_register_buf, "buf = 0x%x,size = %d,fd = %d") \
    X(remote_register_buf_attr, void(void*, int, int, int), vndk_remote_register_buf_attr, \
      "buf = 0x%x,size = %d,fd = %d,attr = %d") \
    X(remote_register_dma_handle, int(int, uint32_t), vndk_remote_register_dma_handle, "fd = %d,len = %d,res = %d") \
    X(remote_register_dma_handle_attr, int(int, uint32_t, uint32_t), vndk_remote_register_dma_handle_attr, \
      "fd = %d,len = %d,attr = %d,res = %d") \
    X(remote_set_mode, int(uint32_t), vndk_remote_set_mode, "mode = %d,res = %d") \
    X(remote_register_fd, void*(int, int), vndk_remote_register_fd, "fd = %d,size = %d,ptr = 0x%x")

// All entry points, the logged ones first. X gets four arguments each time, but the last two are
// empty for the rpcmem functions, which have no wrapper and no format. An X that uses these two
// must therefore take the logged list alone. The commas inside a signature don't split it, as they
// stand in parentheses.
#define FASTRPC_ENTRY_POINTS(X) \
    FASTRPC_LOGGED_ENTRY_POINTS(X) \
    X(rpcmem_alloc, void*(int heap, uint32_t flags, int size), , ) \
    X(rpcmem_free, void(void*), , ) \
    X(rpcmem_to_fd, int(void*), , )
