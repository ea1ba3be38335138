// A net's inputs and outputs on OpenCL: the caller's layout changes on the host, his type on the GPU.
//
// Without a buffer of the caller's they move nothing: he may work on the tensor's memory himself.
#include <cstdlib>

#include "ops/edges/edge.h"
#include "ops/frame/copy.h"
#include "ops/frame/opencl/record.h"

namespace ops {
namespace {
using enum TarnDataType;

#pragma pack(push, 1)
struct ClEdgeState {
    Word tag;
    TarnClKernelSlot conversion;
    ClOwnTensor converted;                     // in the caller's type; its shape is the largest that the edge takes
    void* staging;                             // channels first, for a caller who has them last
    int32_t staging_capacity;                  // bytes
    uint32_t converts;
    uint8_t reserved[120];

    void each_part(const ClEmptying& empty) {
        end_conversion(empty);
        if (empty.releases) std::free(staging);
        staging = nullptr;
        staging_capacity = 0;
    }
    void end_conversion(const ClEmptying& empty) { empty(conversion), empty(converted), converts = 0; }
};
#pragma pack(pop)
static_assert(sizeof(ClEdgeState) == 324 && offsetof(ClEdgeState, staging) == 188);

enum class Way { in, out };

bool has_channels_last(const TarnEdgeLayer& host) {
    return host.layout == TarnLayout::nhwc || host.layout == TarnLayout::ndhwc;
}

// Here a layout of four dimensions is rounded up like that of five.
TensorView host_as(TarnEdgeLayer host, TarnLayout layout, void* data) {
    host.layout = layout;
    host.data = data;
    return *host_view(host);
}

const char* conversion_name(DataType from, DataType to) {
    if (from == u8) return "uchar2dt";
    if (from == i16) return "ushort2dt";
    if (to == u8) return "dt2uchar";
    if (to == i16) return "dt2ushort";
    return to == f16 ? "float2half" : "half2float";
}

bool is_convertible(DataType host) { return is_real(host) || is_quantised(host); }
bool passes_through(DataType host) { return host == i32 || uint32_t(host) == 98 || uint32_t(host) == 116; }

class Edge {
public:
    Edge(ClLayer& layer, Way way) : layer(layer), way(way) {}

    void bind() {
        const TarnTensor& record = way == Way::in ? layer.record_out() : layer.record_in();
        require(!is_semi_planar(record.layout) || host.layout == record.layout, tarn_bad_argument);
        const ClTensor own = tensor();
        if (way == Way::in && !host.data) return;
        require(!is_semi_planar(host.layout) || (own.c == 2 && own.d == 1), tarn_bad_argument);
        if (has_channels_last(host)) grow_staging();
        choose_conversion();
        if (!state.converts) return;

        const ClTensor other = converted(own), from = way == Way::in ? other : own, to = way == Way::in ? own : other;
        const ClPass pass = {true, &state.conversion};
        pass.bind(own, {from, to, Int4{from.pitch, from.plane, to.pitch, to.plane}});
    }

    void run() {
        if (!host.data) return;
        const bool staged = has_channels_last(host);
        require(!staged || is_convertible(host.type), tarn_bad_argument);
        const TensorView planar = host_as(host, TarnLayout::ncdhw, staged ? +state.staging : host.data);
        const TensorView interleaved = host_as(host, TarnLayout::ndhwc, host.data);
        if (way == Way::in) {
            if (staged) copy(interleaved, planar);
            require(!transfer(planar) && !tarn_cl_kernel_run(&state.conversion), tarn_no_data);
        } else {
            require(!tarn_cl_kernel_run(&state.conversion) && !transfer(planar), tarn_no_data);
            if (staged) copy(planar, interleaved);
        }
    }

private:
    ClTensor tensor() const { return way == Way::in ? layer.out() : layer.in(); }

    ClTensor converted(const Shape& shape) const {
        TarnTensor present = state.converted;
        write_shape(shape, present.dims);
        return layer.own(present);
    }

    void grow_staging() {
        const TensorView planar = host_as(host, TarnLayout::ncdhw, nullptr);
        const ptrdiff_t bytes = times(times(planar.step[dim_n], planar.shape.n), element_size(host.type));
        if (bytes <= state.staging_capacity) return;
        std::free(state.staging);
        state.staging = bytes <= INT32_MAX ? std::calloc(size_t(bytes), 1) : nullptr;
        state.staging_capacity = state.staging ? int32_t(bytes) : 0;
        require(state.staging != nullptr, tarn_no_room);
    }

    void choose_conversion() {
        if (state.converts && state.converted.type == host.type) return;
        state.end_conversion({true});
        require(is_convertible(host.type) || (way == Way::out && passes_through(host.type)), tarn_bad_argument);
        if (host.type == layer.type) return;
        require(is_convertible(host.type) && is_real(layer.type), tarn_bad_argument);

        const char* const name =
            way == Way::in ? conversion_name(host.type, layer.type) : conversion_name(layer.type, host.type);
        tarn_cl_kernel_create(&state.conversion, name, layer.type);
        require(state.conversion.kernel != nullptr, tarn_no_backend);
        const Shape most = shape_of(state.converted);
        const uint64_t planes = bounded_product({uint32_t(most.n), uint32_t(most.c), uint32_t(most.d)});
        const auto create = is_real(host.type) ? tarn_cl_mem_create_image3d : tarn_cl_mem_create_buffer;
        if (planes <= INT32_MAX)
            state.converted.device = create(host.type, uint32_t(most.w), uint32_t(most.h), uint32_t(planes), {4, 4, 1});
        require(state.converted.device != nullptr, tarn_no_room);
        state.converted.type = host.type;
        state.converts = 1;
    }

    // Between planes on the host and memory of the same type.
    int transfer(const TensorView& planar) const {
        const ClTensor device = state.converts ? converted(tensor()) : tensor();
        const auto count = [](ptrdiff_t n) { return uint32_t(n); };
        const auto step = [&](Dimension axis) { return uint64_t(planar.step[axis]); };
        const ClCopyShape shape = {element_size(host.type), count(device.w), count(device.h),
                                   count(device.d),         count(device.c), count(device.n)};
        const ClPitches on_host = {step(dim_h), step(dim_d), step(dim_c), step(dim_n)};
        const ClPitches on_device = {count(device.pitch), count(device.plane), count(device.plane * device.d)};
        const bool yuv = is_semi_planar(host.layout);
        const auto write = yuv ? tarn_cl_mem_write_yuv420sp : tarn_cl_mem_write;
        const auto read = yuv ? tarn_cl_mem_read_yuv420sp : tarn_cl_mem_read;
        return way == Way::in ? write(shape, planar.data, on_host, device.memory, on_device)
                              : read(shape, device.memory, on_device, planar.data, on_host);
    }

    ClLayer& layer;
    const Way way;
    const TarnEdgeLayer& host = layer.parameters<TarnEdgeLayer>();
    ClEdgeState& state = layer.state<ClEdgeState>();
};

void check_input_shape(ClLayer& l) {
    constexpr int shapes_differ = 4;
    const TarnTensor &tensor = l.record_out(), &limit = l.state<ClEdgeState>().converted;
    require(std::memcmp(l.parameters<TarnEdgeLayer>().dims, tensor.dims, sizeof tensor.dims) == 0, shapes_differ);
    for (int axis = 0; axis < dimensions; ++axis)
        if (!limit.dims[axis]) return;         // the model names no limit
    for (int axis = 0; axis < dimensions; ++axis) require(tensor.dims[axis] <= limit.dims[axis], tarn_bad_argument);
    require(tensor.dims[dim_c] == limit.dims[dim_c], tarn_bad_argument);
}

// The conversion is chosen when the caller's type is known: there is nothing to plan or to prepare.
template <Way way> void passes(ClLayer& l) {
    if (l.step == ClLayer::Step::run) Edge(l, way).run();
    if (l.step != ClLayer::Step::bind) return;
    if (way == Way::in) check_input_shape(l);
    Edge(l, way).bind();
}

template <Way way> void describe(Finishing& f) {
    const TarnTensor& tensor = way == Way::in ? f.out() : f.in();
    TarnTensor& converted = f.state<ClEdgeState>().converted;
    converted.type = tensor.type;
    write_shape(shape_of(tensor), converted.dims);
    set_extents(converted, shape_of(tensor));
}
}

const ClRecord cl_kernel_input = cl_record<ClEdgeState, 0x7c>(passes<Way::in>, describe<Way::in>);
const ClRecord cl_kernel_output = cl_record<ClEdgeState, 0x7d>(passes<Way::out>, describe<Way::out>);
}
