/*
 * Ties each camera kernel's ID on the CPU to what it does, as a table settled at compile time. A
 * Route names how the source is stored, the geometry that walks it, the sink that takes the rows
 * and, where needed, the errors for what it refuses; a WayBack names the image to write and what
 * odd sizes get. Both are template arguments of camera_kernel, so an entry picks the code that is
 * built, not a value looked up in a run. The warps to colours, for example, share geometry and
 * sink and differ in storage.
 */
#include "ops/camera/cpu_kernels.h"

#include "ops/camera/route.h"

namespace ops {
namespace {
using enum Storage;
using enum Geometry;
using enum Sink;
// The error for a refusal depends on the kernel: floats get tarn_bad_argument from type73, while
// yuyv_to_rgb answers unsuitable types with tarn_unsupported. A member left out here keeps its
// default from Refusals.
constexpr Refusals types_unsupported = {.other_types = tarn_unsupported}, types_bad = {.floats = tarn_bad_argument},
                   modes_bad = {.other_modes = tarn_bad_argument},
                   types_unsupported_modes_bad = {.other_types = tarn_unsupported, .other_modes = tarn_bad_argument};
// Of the ways back, only the one to NV21 takes floats too. It also lets an odd width through with
// tarn_ok, while an odd height such as 1079 gets tarn_unsupported.
constexpr bool with_floats = true;
}

// ID, the bytes of the state, and what it does.
const TarnKernelRecord
    // Colour planes of the same size.
    cpu_kernel_nv21_to_rgb =
        camera_kernel<0x285, 36, Route{semi_planar_stacked, same_size, colours_or_floats, types_unsupported}>,
    cpu_kernel_I420_to_rgb = camera_kernel<0x2ad, 36, Route{i420, same_size, colours}>,
    cpu_kernel_yuv420p_to_rgb = camera_kernel<0x288, 36, Route{yv12_by_layout, same_size, colours, types_unsupported}>,
    cpu_kernel_yuv422p_to_rgb = camera_kernel<0x2ae, 36, Route{i422, same_size, colours}>,
    cpu_kernel_yuyv_to_rgb = camera_kernel<0x2b1, 36, Route{yuyv, same_size, colours, types_unsupported}>,
    // A window, scaled.
    cpu_kernel_type89 = camera_kernel<0x2df, 40, Route{semi_planar, resize, colours, modes_bad}>,
    cpu_kernel_I420_resize_to_rgb = camera_kernel<0x2b5, 40, Route{i420, resize, colours}>,
    cpu_kernel_type73 = camera_kernel<0x28d, 40, Route{yv12, resize, colours, types_bad}>,
    cpu_kernel_type91 = camera_kernel<0x2e2, 40, Route{i422, resize, colours}>,
    cpu_kernel_type93 = camera_kernel<0x2e4, 40, Route{yuyv, resize_halving_sums, colours}>,
    cpu_kernel_type74 = camera_kernel<0x2a9, 40, Route{three_planes, resize, planes}>,
    cpu_kernel_type119 =
        camera_kernel<0x3e0, 40, Route{semi_planar, nearest_resize, planes, types_unsupported_modes_bad}>,
    cpu_kernel_type121 = camera_kernel<0x3df, 40, Route{uyvy, nearest_resize, planes, types_bad}>,
    // A window, turned and scaled.
    cpu_kernel_nv_warp_to_rgb = camera_kernel<0x2e0, 40, Route{semi_planar, warp, colours}>,
    cpu_kernel_type101 = camera_kernel<0x2e6, 36, Route{i420, warp, colours}>,
    cpu_kernel_yuv420p_affine_to_rgb = camera_kernel<0x2e1, 40, Route{yv12, warp, colours}>,
    cpu_kernel_type92 = camera_kernel<0x2e3, 36, Route{i422, warp, colours}>,
    cpu_kernel_yuyv_warp_to_rgb = camera_kernel<0x2e5, 36, Route{yuyv, warp, colours}>,
    cpu_kernel_rotate_crop = camera_kernel<0x2bc, 36, Route{one_or_three_planes, warp_rounding_grey, planes}>,
    cpu_kernel_rgb_affine_to_gray = camera_kernel<0x2e7, 36, Route{first_three_planes, warp, grey}>,
    cpu_kernel_rotate_crop_gray = camera_kernel<0x2e8, 36, Route{first_plane, warp, planes}>,
    cpu_kernel_type100 = camera_kernel<0x2e9, 36, Route{yuyv_luma, warp, planes}>,
    // The way back, with what an odd height and an odd width get.
    cpu_kernel_rgb_to_nv21 = camera_kernel<0x2af, 36, WayBack{nv21, tarn_unsupported, tarn_ok, with_floats}>,
    cpu_kernel_rgb_to_I420 = camera_kernel<0x2ab, 36, WayBack{i420, tarn_bad_argument, tarn_bad_argument}>,
    cpu_kernel_rgb_to_yv12 = camera_kernel<0x2aa, 36, WayBack{yv12, tarn_bad_argument, tarn_bad_argument}>,
    cpu_kernel_rgb_to_yuv422p = camera_kernel<0x2ac, 36, WayBack{i422, tarn_bad_argument, tarn_bad_argument}>,
    cpu_kernel_type81 = camera_kernel<0x2b0, 36, WayBack{yuyv}>;
}
