#include "ops/frame/host_layout.h"

namespace ops {
namespace {
ptrdiff_t up(ptrdiff_t n, uint32_t step) { return step > 1 ? (n + step - 1) / step * step : n; }
}

HostLayout::HostLayout(const TarnEdgeLayer& host) {
    const ptrdiff_t c = host.dims[dim_c], h = host.dims[dim_h], w = host.dims[dim_w], d = host.dims[dim_d];
    const uint32_t (&a)[5] = host.align;
    Strides& s = strides;
    switch (host.layout) {
    case TarnLayout::nchw:
        s.w = 1, s.h = up(w, a[0]), s.c = up(s.h * h, a[1]), s.n = up(s.c * c, a[2]);
        break;
    case TarnLayout::nhwc:
        s.c = 1, s.w = up(c, a[0]), s.h = up(s.w * w, a[1]), s.n = up(s.h * h, a[2]);
        break;
    case TarnLayout::ncdhw:
        s.w = 1, s.h = up(w, a[0]), s.d = up(s.h * h, a[1]), s.c = up(s.d * d, a[2]), s.n = up(s.c * c, a[3]);
        break;
    case TarnLayout::ndhwc:
        s.c = 1, s.w = up(c, a[0]), s.h = up(s.w * w, a[1]), s.d = up(s.h * h, a[2]), s.n = up(s.d * d, a[3]);
        break;
    default:
        known = false;
    }
}

Strides tensor_strides(const TarnTensor& t) {
    const ptrdiff_t c = t.dims[dim_c], h = t.dims[dim_h], w = t.dims[dim_w], d = t.dims[dim_d];
    if (t.layout == TarnLayout::ncdhw) {
        const ptrdiff_t row = up(w, t.align[4]);
        return {c * d * h * row, d * h * row, h * row, row, 1};
    }
    const ptrdiff_t plane = up(h * w, t.align[1]);
    return {c * plane, plane, 0, w, 1};
}
}
