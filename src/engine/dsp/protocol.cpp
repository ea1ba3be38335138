#include "engine/dsp/protocol.h"

#include <algorithm>

namespace {
// A size that stays too large once it has been.
struct Size {
    static constexpr uint64_t too_large = uint64_t{1} << 40;
    Size(uint64_t n) : n(std::min(n, too_large)) {}

    Size operator*(Size other) const { return other.n && n > too_large / other.n ? too_large : n * other.n; }
    Size operator+(Size other) const { return n + other.n; }
    Size half() const { return n == too_large ? n : n / 2; }
    Size up(uint32_t step) const { return step ? (n + step - 1) / step * step : too_large; }
    std::optional<uint32_t> in_32_bits() const { return n <= UINT32_MAX ? std::optional(uint32_t(n)) : std::nullopt; }

    uint64_t n;
};

Size item(const DspRecord& r) {
    const Size c = uint32_t(r.dims[dim_c]), h = uint32_t(r.dims[dim_h]);
    const Size w = uint32_t(r.dims[dim_w]), d = uint32_t(r.dims[dim_d]);
    const auto [a0, a1, a2, a3] = r.align;
    const Size row = w.up(a0), plane = (h * row).up(a1), half_row = w.half().up(a0);
    const Size pixels = (h * (w * c.up(a0)).up(a1)).up(a2);
    using enum TarnLayout;
    switch (r.layout) {
    case nchw: case yuyv: case uyvy: case y_plane: case u_plane: case v_plane: case uv_plane: case vu_plane:
        return (c * plane).up(a2);
    case nhwc: return pixels;
    case ndhwc: return (d * pixels).up(a3);
    case ncdhw: return (c * (d * plane).up(a2)).up(a3);
    case nv21: case nv12: return (plane * 3).half().up(a2);
    case yv12: case i420: return (h * row + h.half() * half_row * 2).up(a2);
    case i422: return (h * (row + half_row * 2)).up(a2);
    default: return r.layout == dsp_row_layout ? c * h * w : 0;
    }
}
}

std::optional<uint32_t> DspRecord::item_elements() const { return item(*this).in_32_bits(); }

std::optional<uint32_t> DspRecord::buffer_size() const {
    const Size items = Size(uint32_t(dims[dim_n])).up(layout == dsp_row_layout ? dsp_row_alignment : 1);
    return item_elements() ? (items * item(*this) * element_size(type)).in_32_bits() : std::nullopt;
}
