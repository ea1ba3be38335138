// The camera operators: they make colour or grey planes of a camera's image, of a window of it, or go the way back.
//
// NV21 stands for both orders of interleaved chroma, YUV422 for three planes with chroma in every row. The width of a
// packed image (YUYV, UYVY) counts bytes, two for each pixel.
#include <algorithm>

#include "ops/camera/colour_opencl.h"
#include "ops/camera/colour_vulkan.h"
#include "ops/camera/cpu_kernels.h"
#include "ops/camera/layers.h"
#include "ops/camera/plane_set.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
using enum PlaneSet;
constexpr int kept = 0;                       // as many channels as the input has
// How `shape` derives the output's height and width from the first input. A value without a branch
// there acts like same_size.
enum SizeRule {
    same_size,
    luma_size,                                // a single plane may hold its chroma in a last third of its rows
    // Turns the bytes of a packed row into pixels: 1280 become 640.
    half_width,
    // The reverse, from pixels to the bytes of a packed row: 640 become 1280.
    double_width,
    window_size,                              // the layer's window, but no more than the image
    given_size,                               // by the layer
};

// Works out an operator's output from its first input and its layer. Everything that varies
// between the types is a template argument, so types with equal arguments share one function. An
// offset of 0 means there is nothing to do and succeeds.
template <class Layer, PlaneSet source, int channels, SizeRule size> int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    // The inputs are checked before their dimensions are used, and a refusal leaves the output
    // untouched.
    if (output_count(net, offset) != 1 || !takes_planes(net, offset, source)) return tarn_bad_argument;
    const Layer& l = *at<Layer>(net, offset);
    // A local value, which the rules below adjust before it goes to the output.
    Dims image = dims_of(input(net, offset));
    // Branches that don't apply are dropped at compile time, so only layers used with window_size
    // need a `window`, and only those used with given_size need out_h and out_w.
    if constexpr (size == luma_size) {
        // With luma and chroma in one plane, 1620 rows mean an image of 1080. A separate chroma
        // input leaves the height as it is.
        if (input_count(net, offset) == 1 && image.c == 1) image.h = 2 * image.h / 3;
    } else if constexpr (size == half_width) {
        image.w /= 2;
    } else if constexpr (size == double_width) {
        image.w *= 2;
    } else if constexpr (size == window_size) {
        // Only the size of the window matters here, not where it lies.
        image.h = std::min(image.h, int64_t{l.window.height});
        image.w = std::min(image.w, int64_t{l.window.width});
    } else if constexpr (size == given_size) {
        image.h = l.out_h, image.w = l.out_w;
    }
    // With `kept` the channel count of the first input goes on to the output.
    if (channels != kept) image.c = channels;
    return set_four(output(net, offset), image);
}

// Makes one row of the table below. The number of bytes belongs to the type and not to the layer's
// struct: ColourLayer serves types with 64, 68 and 72 bytes, while `shape` reads the plain struct
// for all of them.
template <uint32_t number, uint32_t id, class Layer, size_t bytes, PlaneSet source, int channels, SizeRule size>
constexpr TarnOpTypeDescriptor row =
    op_type<PaddedLayer<Layer, bytes>, id>(number, shape<Layer, source, channels, size>);

// The kernel is chosen whatever the output holds, and refuses for itself.
constexpr Operator::Cpu any_type(const TarnKernelRecord& kernel) { return {&kernel, &kernel}; }
}

// Op type, ID, the layer and its bytes, the inputs, the output's channels and size.
const TarnOpTypeDescriptor
    // Colour planes of the same size.
    op_desc_nv21_to_rgb = row<38,  0xef,  ColourLayer,       72,  semi_planar, 3,    luma_size>,
    op_desc_I420_to_rgb = row<76,  0x292, ColourLayer,       68,  planar_uv,   3,    same_size>,
    op_desc_type71      = row<71,  0x286, ColourLayer,       68,  planar_vu,   3,    same_size>,
    op_desc_type78      = row<78,  0x296, ColourLayer,       68,  planar_uv,   3,    same_size>,
    op_desc_type80      = row<80,  0x29a, ColourLayer,       68,  one_tensor,  3,    half_width>,
    // A window, scaled.
    op_desc_type89      = row<89,  0x2c3, ColourResizeLayer, 96,  semi_planar, 3,    given_size>,
    op_desc_type91      = row<91,  0x2c7, ColourResizeLayer, 96,  planar_uv,   3,    given_size>,
    op_desc_type73      = row<73,  0x28b, ColourResizeLayer, 96,  planar_vu,   3,    given_size>,
    op_desc_type83      = row<83,  0x2a7, ColourResizeLayer, 96,  planar_uv,   3,    given_size>,
    op_desc_type93      = row<93,  0x2cb, ColourResizeLayer, 96,  one_tensor,  3,    given_size>,
    op_desc_type74      = row<74,  0x28e, PlaneResizeLayer,  92,  one_tensor,  kept, given_size>,
    op_desc_type119     = row<119, 0x3d8, PlaneResizeLayer,  92,  semi_planar, 3,    given_size>,
    op_desc_type121     = row<121, 0x3dc, PlaneResizeLayer,  92,  one_tensor,  3,    given_size>,
    // A window, turned and scaled.
    op_desc_type90      = row<90,  0x2c5, WarpLayer,         120, semi_planar, 3,    given_size>,
    op_desc_type101     = row<101, 0x2d8, WarpLayer,         120, planar_uv,   3,    given_size>,
    op_desc_type88      = row<88,  0x2c1, WarpLayer,         120, planar_vu,   3,    given_size>,
    op_desc_type92      = row<92,  0x2c9, WarpLayer,         120, planar_uv,   3,    given_size>,
    op_desc_type94      = row<94,  0x2cd, WarpLayer,         120, one_tensor,  3,    given_size>,
    op_desc_type85      = row<85,  0x2b3, WarpLayer,         116, one_tensor,  kept, given_size>,
    op_desc_type98      = row<98,  0x2d2, WarpLayer,         120, one_tensor,  1,    given_size>,
    op_desc_type99      = row<99,  0x2d4, WarpLayer,         116, one_tensor,  1,    given_size>,
    op_desc_type100     = row<100, 0x2d6, WarpLayer,         116, one_tensor,  1,    given_size>,
    // The way back.
    op_desc_rgb_to_nv21 = row<42,  0x10f, ColourLayer,       72,  one_tensor,  2,    same_size>,
    op_desc_rgb_to_I420 = row<77,  0x294, ColourLayer,       68,  one_tensor,  2,    same_size>,
    op_desc_type75      = row<75,  0x290, ColourLayer,       68,  one_tensor,  2,    same_size>,
    op_desc_type79      = row<79,  0x298, ColourLayer,       68,  one_tensor,  2,    same_size>,
    op_desc_type81      = row<81,  0x29c, ColourLayer,       68,  one_tensor,  1,    double_width>,
    // Models may name these, but no back end runs them.
    op_desc_type84      = row<84,  0x2b2, SizedImageLayer,   100, one_tensor,  kept, given_size>,
    op_desc_type95      = row<95,  0x2cf, ColourLayer,       68,  one_tensor,  1,    same_size>,
    op_desc_type96      = row<96,  0x2d0, ColourLayer,       64,  one_tensor,  1,    same_size>,
    op_desc_type97      = row<97,  0x2d1, ColourLayer,       64,  one_tensor,  1,    half_width>,
    op_desc_type117     = row<117, 0x3d2, ColourLayer,       64,  semi_planar, 3,    luma_size>,
    op_desc_type118     = row<118, 0x3d4, WindowLayer,       80,  semi_planar, 3,    window_size>,
    op_desc_type120     = row<120, 0x3db, ColourLayer,       64,  one_tensor,  3,    half_width>,
    op_desc_type122     = row<122, 0x3e1, ColourLayer,       64,  one_tensor,  1,    half_width>,
    op_desc_type123     = row<123, 0x3e2, WarpLayer,         116, one_tensor,  1,    given_size>,
    op_desc_type124     = row<124, 0x3e8, ColourLayer,       68,  one_tensor,  3,    half_width>,
    op_desc_type125     = row<125, 0x3e9, ColourResizeLayer, 96,  one_tensor,  3,    given_size>,
    op_desc_type126     = row<126, 0x3ea, WarpLayer,         120, one_tensor,  3,    given_size>;

// After the name and the descriptor come the kernels for the CPU, OpenCL and Vulkan, by position.
// The same CPU kernel fills both of its places, whereas Vulkan has a kernel of its own for the
// second.
const Operator op_nv21_to_rgb = {
    "NV21->RGB", &op_desc_nv21_to_rgb, any_type(cpu_kernel_nv21_to_rgb), {&cl_kernel_nv21_to_rgb},
    {&vk_kernel_nv21_to_rgb, &vk_kernel_nv21_to_rgb_quant}};
// The empty braces hold the place of OpenCL; without them the Vulkan kernels would be taken for
// OpenCL ones. Here one Vulkan kernel fills both places.
const Operator op_i420_to_rgb = {
    "I420->RGB", &op_desc_I420_to_rgb, any_type(cpu_kernel_I420_to_rgb), {},
    {&vk_kernel_I420_to_rgb, &vk_kernel_I420_to_rgb}};
// Initialisers left out at the end take their defaults, so from here on an operator that names
// just a CPU kernel has none for OpenCL or Vulkan.
const Operator op_yv12_to_rgb = {"YV12->RGB", &op_desc_type71, any_type(cpu_kernel_yuv420p_to_rgb)};
// Has the same shape function as I420, so the shape check can't tell the two apart; the type and
// the kernel do.
const Operator op_yuv422_to_rgb = {"YUV422->RGB", &op_desc_type78, any_type(cpu_kernel_yuv422p_to_rgb)};
// Input width is in bytes, so the output is half as wide.
const Operator op_yuyv_to_rgb = {"YUYV->RGB", &op_desc_type80, any_type(cpu_kernel_yuyv_to_rgb)};
// For the resizing operators the output's height and width come from the layer alone; the input's
// have no say in them.
const Operator op_nv21_resize_to_rgb = {"ResizeNV21->RGB", &op_desc_type89, any_type(cpu_kernel_type89)};
// Types 83 and 91 differ only in number and ID. Swapping their descriptors between I420 and YUV422
// would still compile and give the right shapes, but pair each with the wrong kernel.
const Operator op_i420_resize_to_rgb = {"ResizeI420->RGB", &op_desc_type83, any_type(cpu_kernel_I420_resize_to_rgb)};
const Operator op_yv12_resize_to_rgb = {"ResizeYV12->RGB", &op_desc_type73, any_type(cpu_kernel_type73)};
const Operator op_yuv422_resize_to_rgb = {"ResizeYUV422->RGB", &op_desc_type91, any_type(cpu_kernel_type91)};
const Operator op_yuyv_resize_to_rgb = {"ResizeYUYV->RGB", &op_desc_type93, any_type(cpu_kernel_type93)};
// The output has as many channels as the input, unlike the other resizing operators, which give
// three.
const Operator op_planes_resize = {"ResizePlanes", &op_desc_type74, any_type(cpu_kernel_type74)};
const Operator op_nv21_resize_to_planes = {"ResizeNV21->Planes", &op_desc_type119, any_type(cpu_kernel_type119)};
// Shares its layer and its single input with ResizePlanes, but always gives three channels.
const Operator op_uyvy_resize_to_planes = {"ResizeUYVY->Planes", &op_desc_type121, any_type(cpu_kernel_type121)};
// Warps take their output size from the layer just as the resizing operators do; the turn doesn't
// enter into the shape.
const Operator op_nv21_warp_to_rgb = {"WarpNV21->RGB", &op_desc_type90, any_type(cpu_kernel_nv_warp_to_rgb)};
// As with resizing, the rows of types 101 and 92 are alike but for number and ID, so nothing but
// this pairing keeps I420 and YUV422 apart.
const Operator op_i420_warp_to_rgb = {"WarpI420->RGB", &op_desc_type101, any_type(cpu_kernel_type101)};
const Operator op_yv12_warp_to_rgb = {"WarpYV12->RGB", &op_desc_type88, any_type(cpu_kernel_yuv420p_affine_to_rgb)};
const Operator op_yuv422_warp_to_rgb = {"WarpYUV422->RGB", &op_desc_type92, any_type(cpu_kernel_type92)};
const Operator op_yuyv_warp_to_rgb = {"WarpYUYV->RGB", &op_desc_type94, any_type(cpu_kernel_yuyv_warp_to_rgb)};
// Its layer is 116 bytes long, against the 120 of the warps to RGB, and the channel count follows
// the input.
const Operator op_planes_warp = {"WarpPlanes", &op_desc_type85, any_type(cpu_kernel_rotate_crop)};
const Operator op_rgb_warp_to_grey = {"WarpRGB->Grey", &op_desc_type98, any_type(cpu_kernel_rgb_affine_to_gray)};
// Types 99 and 100 have equal rows as well: whether the input is luma or YUYV is known only to the
// kernel.
const Operator op_luma_warp_to_grey = {"WarpLuma->Grey", &op_desc_type99, any_type(cpu_kernel_rotate_crop_gray)};
const Operator op_yuyv_warp_to_grey = {"WarpYUYV->Grey", &op_desc_type100, any_type(cpu_kernel_type100)};
// The output keeps the height and width of the input and has two channels. I420, YV12 and YUV422
// below get the very same shape, so it doesn't show which format the planes hold.
const Operator op_rgb_to_nv21 = {
    "RGB->NV21", &op_desc_rgb_to_nv21, any_type(cpu_kernel_rgb_to_nv21), {&cl_kernel_rgb_to_nv21},
    {&vk_kernel_rgb_to_nv21, &vk_kernel_rgb_to_nv21_quant}};
// Only the first Vulkan place is filled; the second keeps its default, unlike in I420->RGB.
const Operator op_rgb_to_i420 = {
    "RGB->I420", &op_desc_rgb_to_I420, any_type(cpu_kernel_rgb_to_I420), {}, {&vk_kernel_rgb_to_I420}};
const Operator op_rgb_to_yv12 = {"RGB->YV12", &op_desc_type75, any_type(cpu_kernel_rgb_to_yv12)};
const Operator op_rgb_to_yuv422 = {"RGB->YUV422", &op_desc_type79, any_type(cpu_kernel_rgb_to_yuv422p)};
// The only way back with one channel: pixels become bytes, so the output is twice as wide.
const Operator op_rgb_to_yuyv = {"RGB->YUYV", &op_desc_type81, any_type(cpu_kernel_type81)};
// From here on there is a name and a descriptor but no kernel. The descriptor still brings a shape
// function, so output sizes can be worked out for these types too.
const Operator op_type84 = {"Type84", &op_desc_type84};
const Operator op_type95 = {"Type95", &op_desc_type95};
const Operator op_type96 = {"Type96", &op_desc_type96};
const Operator op_type97 = {"Type97", &op_desc_type97};
// Shapes its output exactly as NV21->RGB does, including the chroma in the last third of a single
// plane, but with a layer of 64 bytes instead of 72.
const Operator op_type117 = {"Type117", &op_desc_type117};
// The one type sized by window_size: a window larger than the image is cut to the image, so 800
// columns of a 640 wide image give 640.
const Operator op_type118 = {"Type118", &op_desc_type118};
const Operator op_type120 = {"Type120", &op_desc_type120};
const Operator op_type122 = {"Type122", &op_desc_type122};
const Operator op_type123 = {"Type123", &op_desc_type123};
// Same inputs, layer size and output shape as YUYV->RGB.
const Operator op_type124 = {"Type124", &op_desc_type124};
// This row matches that of ResizeYUYV->RGB in all but number and ID, as the next one matches that
// of WarpYUYV->RGB.
const Operator op_type125 = {"Type125", &op_desc_type125};
const Operator op_type126 = {"Type126", &op_desc_type126};
}
