/*
 * Runs both ways between a one-tensor semi-planar image and colour planes as OpenCL passes. Each
 * way shapes its output after its input, checks the shapes and binds both tensors with the numbers
 * from `sizes`; the records at the end tie each function to its ID.
 */
#include "ops/camera/colour_opencl.h"

#include "ops/camera/layers.h"

namespace ops {
namespace {
using State = ClState<204>;

// The image is the input on one way and the output on the other, so the caller passes its layout.
Int8 sizes(const ClLayer& l, const ClTensor& in, const ClTensor& out, TarnLayout image) {
    require(is_semi_planar(image), tarn_bad_argument);
    const bool red_first = l.parameters<ColourLayer>().order == ChannelOrder::rgb;
    return {in.h, in.pitch, in.plane, out.h, out.pitch, out.plane, red_first, image == TarnLayout::nv21};
}

// The image is one tensor, with its chroma in a second channel.
void to_colours(ClLayer& l) {
    if (const ClPass pass = l.pass(l.state<State>().kernel, "nv21_to_rgb")) {
        const ClTensor in = l.in(), out = l.out_like({in.n, 3, in.h, in.w});
        require(l.head.inputs.count == 1 && in.c == 2 && in.d == 1, tarn_bad_argument);
        pass.bind({out.n, 1, out.h, out.w}, {in, out, sizes(l, in, out, l.record_in().layout)});
    }
}

void to_image(ClLayer& l) {
    if (const ClPass pass = l.pass(l.state<State>().kernel, "rgb_to_nv21")) {
        const ClTensor in = l.in(), out = l.out_like({in.n, 2, in.h, in.w});
        // In 4:2:0 a row of chroma serves two of luma, so an odd height is refused.
        require(in.c >= 3 && in.d == 1 && in.h % 2 == 0, tarn_bad_argument);
        pass.bind({in.n, 1, in.h, in.w}, {in, out, sizes(l, in, out, l.record_out().layout), Int2{in.w, in.c}});
    }
}
}

const ClRecord cl_kernel_nv21_to_rgb = cl_record<State, 0x261>(to_colours);
const ClRecord cl_kernel_rgb_to_nv21 = cl_record<State, 0x262>(to_image);
}
