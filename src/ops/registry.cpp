// All operators of this engine, by op type: a new one is a new line at the end.
#include "engine/registry.h"

#include <array>
#include <map>

#include "engine/cpu_plan.h"
#include "engine/opencl/net_state.h"
#include "engine/vulkan/pool.h"
#include "ops/frame/opencl/record.h"
#include "ops/operators.h"

namespace ops {
namespace {
// The place in this array is the op type, so op_type24 stands at place 24 and its descriptor is
// made with the number 24. Taking a line out, or putting one in between, would shift every type
// after it. That is why the unused type 22 keeps a null entry. The registry is given this same
// table, so whoever indexes it there meets the null as well.
constexpr const Operator* operators[] = {
    &op_output,                     // 0
    &op_input,                      // 1
    &op_convolution,                // 2
    &op_pooling,                    // 3
    &op_relu,                       // 4
    &op_inner_product,              // 5
    &op_softmax,                    // 6
    &op_permute,                    // 7
    &op_flatten,                    // 8
    &op_concat,                     // 9
    &op_reshape,                    // 10
    &op_sigmoid,                    // 11
    &op_type12,                     // 12
    &op_dequantize,                 // 13
    &op_identity,                   // 14
    &op_eltwise,                    // 15
    &op_prelu,                      // 16
    &op_slice,                      // 17
    &op_shufflechannel,             // 18
    &op_upsample,                   // 19
    &op_prior_box,                  // 20
    &op_deconvolution,              // 21
    nullptr,                        // 22
    &op_resize_bilinear,            // 23
    &op_type24,                     // 24
    &op_scale,                      // 25
    &op_pad3d,                      // 26
    &op_transpose,                  // 27
    &op_depth_to_space,             // 28
    &op_space_to_depth,             // 29
    &op_type30,                     // 30
    &op_type31,                     // 31
    &op_type32,                     // 32
    &op_resize_nearest,             // 33
    &op_relu6,                      // 34
    &op_instance_norm,              // 35
    &op_reduction,                  // 36
    &op_normalize,                  // 37
    &op_nv21_to_rgb,                // 38
    &op_type39,                     // 39
    &op_interleave,                 // 40
    &op_unnormalize,                // 41
    &op_rgb_to_nv21,                // 42
    &op_tanh,                       // 43
    &op_clamp,                      // 44
    &op_unpooling,                  // 45
    &op_math,                       // 46
    &op_group_norm,                 // 47
    &op_tile,                       // 48
    &op_softplus,                   // 49
    &op_channel_scale,              // 50
    &op_detection_output,           // 51
    &op_hardswish,                  // 52
    &op_gman,                       // 53
    &op_bilateral_slice,            // 54
    &op_max_sum_norm,               // 55
    &op_upsample3d,                 // 56
    &op_conv3d,                     // 57
    &op_const_expand,               // 58
    &op_equal_select,               // 59
    &op_max_mask,                   // 60
    &op_strided_slice,              // 61
    &op_type62,                     // 62
    &op_lp_normalize,               // 63
    &op_subnet,                     // 64
    &op_pooling3d,                  // 65
    &op_layout_export,              // 66
    &op_layout_convert,             // 67
    &op_pad,                        // 68
    &op_crop,                       // 69
    &op_cast,                       // 70
    &op_yv12_to_rgb,                // 71
    &op_type72,                     // 72
    &op_yv12_resize_to_rgb,         // 73
    &op_planes_resize,              // 74
    &op_rgb_to_yv12,                // 75
    &op_i420_to_rgb,                // 76
    &op_rgb_to_i420,                // 77
    &op_yuv422_to_rgb,              // 78
    &op_rgb_to_yuv422,              // 79
    &op_yuyv_to_rgb,                // 80
    &op_rgb_to_yuyv,                // 81
    &op_lstm,                       // 82
    &op_i420_resize_to_rgb,         // 83
    &op_type84,                     // 84
    &op_planes_warp,                // 85
    &op_batch_to_space,             // 86
    &op_space_to_batch,             // 87
    &op_yv12_warp_to_rgb,           // 88
    &op_nv21_resize_to_rgb,         // 89
    &op_nv21_warp_to_rgb,           // 90
    &op_yuv422_resize_to_rgb,       // 91
    &op_yuv422_warp_to_rgb,         // 92
    &op_yuyv_resize_to_rgb,         // 93
    &op_yuyv_warp_to_rgb,           // 94
    &op_type95,                     // 95
    &op_type96,                     // 96
    &op_type97,                     // 97
    &op_rgb_warp_to_grey,           // 98
    &op_luma_warp_to_grey,          // 99
    &op_yuyv_warp_to_grey,          // 100
    &op_i420_warp_to_rgb,           // 101
    &op_matmul,                     // 102
    &op_type103,                    // 103
    &op_argmax,                     // 104
    &op_instance_norm_mad,          // 105
    &op_type106,                    // 106
    &op_grid_sample,                // 107
    &op_argmin,                     // 108
    &op_elu,                        // 109
    &op_type110,                    // 110
    &op_gather,                     // 111
    &op_top_k,                      // 112
    &op_cost_volume,                // 113
    &op_type114,                    // 114
    &op_layer_norm,                 // 115
    &op_hard_sigmoid,               // 116
    &op_type117,                    // 117
    &op_type118,                    // 118
    &op_nv21_resize_to_planes,      // 119
    &op_type120,                    // 120
    &op_uyvy_resize_to_planes,      // 121
    &op_type122,                    // 122
    &op_type123,                    // 123
    &op_type124,                    // 124
    &op_type125,                    // 125
    &op_type126,                    // 126
    &op_type127,                    // 127
    &op_compare,                    // 128
    &op_type129,                    // 129
    &op_inverse,                    // 130
    &op_type131,                    // 131
    &op_gelu,                       // 132
    &op_type133,                    // 133
};

// Gathers the records in a map sorted by ID, then copies them into two parallel arrays, where
// places[i] is the record of ids[i] and the IDs ascend. The arrays are static, so a second call
// would write over what the first result points to; tarn_op_registry makes the one call.
TarnOpRegistry fill_registry() {
    TarnOpRegistry registry = {
        .version = {1, 2, 0, 523},
        .identifier = "7d1f0c52a9e84b36b0c7e15f2a83d964",
        .build_date = "12/22/2023",
        .banner = "Norvale_RorER_1.2.0.523_#23002-11-B5683",
        .notice = "Norvale Vesperine inference engine",
        .reserved = {0, 1},
        .ids = {},
        .records = {},
        .operators = operators};
    // Each record has an ID of its own. Of two with the same one the second would be lost: a test finds it.
    std::map<uint32_t, const TarnRecord*> records = {{0, nullptr}};
    // Keeps the address and makes no copy, so a record has to live as long as the registry. ID 0
    // is already taken by the null entry, and emplace never replaces an entry: a record whose ID
    // is 0 would be dropped.
    const auto add = [&](const TarnRecord& record) { records.emplace(record.id, &record); };
    // The generic descriptor and the state records of the back ends belong to no operator, so the
    // loop over the table would not find them.
    add(op_desc_generic.record);
    add(cpu_net_state.record);
    add(tarn_cl_net_state.record);
    // The reference is needed: with a copy as loop variable, add would keep the address of an
    // object that is gone after each pass.
    for (const ClRecord& no_op : cl_no_op_records) add(no_op.record);
    add(vk_net_state.record);
    for (const Operator* op : operators) {
        if (!op) continue;
        // The type is read without a check, so every entry that is not null needs a descriptor,
        // even if it has no kernels.
        add(op->type->record);
        // The back end is ignored, since descriptors and kernels share one range of IDs. The
        // lambda has to take the kernel by reference, because its address is kept.
        op->each_kernel([&](TarnBackendId, const TarnKernelRecord& kernel) { add(kernel.record); });
    }
    // Nothing here is ever destroyed: a program's own statics may close their nets later than ours would go.
    static std::array<uint32_t, 1000> ids;
    // Takes its length from ids, so that the two arrays cannot differ in size.
    static std::array<const TarnRecord*, ids.size()> places;
    size_t count = 0;
    // The comma makes the left side run first, so at() checks the index before the unchecked
    // places[count++] uses it and moves on. The first pass writes ID 0 and a null pointer to place
    // 0. The null entry counts towards the 1000; one entry more and at() throws std::out_of_range.
    for (const auto& [id, record] : records) ids.at(count) = id, places[count++] = record;
    // Cuts off the unused tail. Its zeros would follow the largest ID and break the ascending
    // order.
    registry.ids = std::span(ids).first(count);
    registry.records = std::span(places).first(count);
    return registry;
}
}
}

// Built at the first call. C++ lets one thread run the initialiser while others wait, so the
// static arrays are filled once, and every caller gets the same pointer. If filling throws, the
// next call tries again.
const TarnOpRegistry* tarn_op_registry() {
    static const TarnOpRegistry registry = ops::fill_registry();
    return &registry;
}
