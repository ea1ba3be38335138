// What the host and the engine's program on the DSP say to each other.
//
// The first buffer of a call holds its numbers, with natural alignment and zeros between them; the first one that comes
// back holds a status. Buffers that are updated in place are handed over twice.
#pragma once
#include <optional>

#include "engine/net_block.h"

constexpr const char* dsp_skeleton_uri =
    "file:///libtarn_1_1_skel.so?tarn_1_2_skel_handle_invoke&_modver=1.0&_dom=cdsp";

enum DspMethod : uint32_t {
    dsp_three_words = 2, dsp_create = 3, dsp_release = 7, dsp_reshape = 8, dsp_attach_external = 9,
    dsp_run_external = 10, dsp_set_external_flag = 11, dsp_set_scalar = 12, dsp_two_words = 13,
};

// The methods that run a net differ in how many buffers they have room for.
struct DspForwardMethod {
    uint32_t number, inputs, outputs;

    uint32_t call_bytes() const { return round_up(12 + 4 * (inputs + outputs), 8); }      // of DspForwardCall
};
inline constexpr DspForwardMethod dsp_forward_methods[] = {
    {4, 1, 1}, {5, 4, 4}, {6, 8, 8}, {17, 4, 12},         // the host chooses among these, from the first on
    {14, 1, 2}, {15, 4, 5}, {16, 8, 9},
};
constexpr uint32_t dsp_most_buffers = 17;

struct DspCreateCall {
    uint32_t block_size, weights_size, workspace_size;
};
struct DspCreateAnswer {
    uint64_t net;
    uint32_t status, padding;
};
struct DspForwardCall {
    uint64_t net;
    uint32_t records;
    uint32_t sizes[dsp_most_buffers];          // of the method's inputs, then of its outputs
};
struct DspNetCall {                            // of all others but the next; a release sends the net alone
    uint64_t net;
    uint32_t first = 0, second = 0;
};
struct DspScalarCall {
    uint64_t net;
    uint32_t id, padding;
    uint64_t value, type;
};

// An input or an output, as its caller describes it.
struct DspRecord {
    void* data;                                // on the host: nothing that the DSP could follow
    int32_t dims[dimensions];
    uint32_t align[4];
    TarnDataType type;
    TarnLayout layout;
    float scale;
    int32_t zero_point;
    uint32_t reserved;

    // Elements of one item, and bytes of all; 0 for an unknown layout.
    // None: an alignment of 0, or more than 32 bits hold.
    std::optional<uint32_t> item_elements() const, buffer_size() const;
};
static_assert(sizeof(DspRecord) == 64 && offsetof(DspRecord, type) == 44);

// Its first dimension is rounded up, like the rows of external objects, to `dsp_row_alignment`.
constexpr TarnLayout dsp_row_layout{22};
constexpr uint32_t dsp_row_alignment = 128;
