#include "ops/frame/opencl/record.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstdio>

#include "engine/opencl/programs.h"

namespace ops {
namespace {
using enum ClLayer::Step;

bool is_real(DataType type) { return type == DataType::f32 || type == DataType::f16; }
uint64_t in_fours(int32_t extent) { return (uint64_t(extent) + 3) / 4 * 4; }
uint64_t plane_count(const Shape& shape) {
    return bounded_product({uint64_t(shape.n), uint64_t(shape.c), uint64_t(shape.d)});
}

DataType main_type(TarnNet* net, TarnLayer& head) {
    const uint32_t tensor = first(net, head.outputs.count ? head.outputs : head.inputs);
    require(tensor, tarn_bad_argument);
    return tensor_at(net, tensor).type;
}

// Bytes and 16-bit values may pass a net's edges, but no kernel computes with them.
void refuse_quantised(TarnNet* net, uint32_t layer) {
    if (is_op_type(net, layer, 0) || is_op_type(net, layer, 1)) return;
    for (TarnIndexList* list : {&at<TarnLayer>(net, layer)->inputs, &at<TarnLayer>(net, layer)->outputs})
        for (const uint32_t tensor : entries(net, *list))
            require(!is_quantised(tensor_at(net, tensor).type), tarn_unsupported);
}

void set_group(TarnClKernelHandle* kernel, uint32_t size) {
    kernel->local_x = size, kernel->local_y = kernel->local_z = 1;
}
}

void ClPass::bind(const Shape& work, std::initializer_list<ClArgument> arguments) const {
    if (!kernel) return;
    int failed = 0;
    for (const ClArgument& argument : arguments) failed |= argument.set(kernel);
    kernel->next_argument = 0;
    failed |= tarn_cl_kernel_set_work_size(kernel, uint32_t(work.w), uint32_t(work.h), uint32_t(work.d),
                                           uint32_t(work.c), uint32_t(work.n));
    require(!failed, tarn_bad_argument);
}

int32_t ClPass::group_for(int64_t elements, int32_t least, int32_t most) const {
    if (!kernel) return 1;
    const uint32_t wanted = std::bit_floor(uint32_t(std::clamp<int64_t>(elements / 4, least, most)));
    set_group(kernel, std::min(wanted, tarn_cl_kernel_max_work_group(kernel)));
    return int32_t(kernel->local_x);
}

int32_t ClPass::group_for_row(int32_t elements) const {
    return kernel ? int32_t(tarn_cl_set_local_size_1d(uint32_t(elements), kernel)) : 1;
}

ClLayer::ClLayer(Step step, TarnNet* net, uint32_t offset, ClPoolPlan* pool)
    : step(step), net(net), offset(offset), head(*at<TarnLayer>(net, offset)), type(main_type(net, head)), pool(pool) {}

ClLayer::~ClLayer() {
    for (const uint32_t buffer : temporaries) pool->release(buffer);
}

ClPass ClLayer::pass(TarnClKernelHandle& kernel, const std::string& name, DataType precision) {
    if (precision == DataType::none) precision = type;
    require(is_real(precision), tarn_unsupported);
    switch (step) {
    case plan: require(tarn_cl_source(name.c_str(), 0, nullptr), tarn_no_backend); return {true};
    case prepare:
        tarn_cl_kernel_create(&kernel, name.c_str(), precision);
        require(kernel.kernel != nullptr, tarn_no_backend);
        return {};
    case bind:
        require(tarn_cl_kernel_is(&kernel, name), tarn_bad_argument);
        return {true, &kernel};
    case run: run_failed |= tarn_cl_kernel_run(&kernel) != 0;
    }
    return {};
}

bool ClLayer::chose(const TarnClKernelHandle& kernel, const std::string& name, bool fits) const {
    return kernel.kernel ? tarn_cl_kernel_is(&kernel, name) : fits;
}

void ClLayer::convert_constants() const {
    if (step == prepare && type == DataType::f16) require(!tarn_cl_tensors_to_fp16(net, &head.constants), tarn_no_room);
}

// Kernels take rows in fours, and as many as four rows at once.
ClTensor ClLayer::placed(const TarnTensor& tensor, DataType stored, int misfit) const {
    const Shape shape = shape_of(tensor);
    require(std::min({shape.n, shape.c, shape.h, shape.w}) > 0, tarn_bad_argument);
    const uint32_t pitch = tensor.extent[0], rows = tensor.extent[1];
    const uint64_t bytes = bounded_product({element_size(stored), pitch, rows, plane_count(shape)});
    GpuMemory* const memory = tarn_cl_tensor_memory(tensor);
    require(pitch % 4 == 0 && in_fours(shape.w) <= pitch && in_fours(shape.h) <= rows, misfit);
    require(bytes && bytes <= (step == plan ? INT32_MAX : tarn_cl_mem_size(memory)), misfit);
    return {shape, memory, int32_t(pitch), int32_t(pitch * rows)};
}

const TarnTensor& ClLayer::record_in(size_t i) const {
    require(i < head.inputs.count, tarn_bad_argument);
    return input(net, offset, i);
}

const TarnTensor& ClLayer::record_out(size_t i) const {
    require(i < head.outputs.count, tarn_bad_argument);
    return output(net, offset, i);
}

ClTensor ClLayer::in(size_t i, DataType of) const {
    require(record_in(i).type == (of == DataType::none ? type : of), tarn_bad_argument);
    return own(record_in(i));
}

ClTensor ClLayer::out(size_t i, DataType of) const {
    require(record_out(i).type == (of == DataType::none ? type : of), tarn_bad_argument);
    return own(record_out(i));
}

ClTensor ClLayer::out_like(const Shape& shape) const {
    const ClTensor result = out();
    require(result.shape() == shape, tarn_bad_argument);
    return result;
}

ClTensor ClLayer::temporary(TarnTensor& record, ClBufferNumber& buffer, const Shape& shape, DataType of) {
    record.type = of == DataType::none ? type : of;
    write_shape(shape, record.dims);
    set_extents(record, shape);
    if (step == plan) buffer.value = int32_t(temporaries.emplace_back(pool->acquire(record)));
    else record.device = tarn_tensor_backend_mem(net, buffer.value);
    return own(record);
}

const TarnTensor& ClLayer::constant_at(size_t i) const {
    const TarnTensor* const found = constant(net, offset, i);
    require(found, tarn_bad_argument);
    const bool converted = type == DataType::f16 && (found->type == DataType::u8 || found->type == DataType::i32);
    require(found->type == type || converted, tarn_bad_argument);
    return *found;
}

// A constant of which kernels read so many blocks, a plane apart.
ClTensor ClLayer::reaching(const TarnTensor& constant, int32_t blocks) const {
    const Shape shape = shape_of(constant);
    require(shape.n >= blocks, tarn_bad_argument);
    if (step == plan) return {shape, nullptr, 1, 1};
    const uint32_t pitch = tarn_cl_tensor_row_pitch(&constant), plane = tarn_cl_tensor_plane_size(&constant);
    const uint64_t bytes = bounded_product({element_size(type), plane, uint64_t(blocks)});
    require(bytes && bytes <= tarn_cl_tensor_mem_size(&constant), tarn_bad_argument);
    return {shape, tarn_cl_tensor_memory(constant), int32_t(pitch), int32_t(plane)};
}

ClTensor ClLayer::vector(size_t i, int32_t count) const {
    const ClTensor found = reaching(constant_at(i), count);
    require(found.shape() == Shape{found.n}, tarn_bad_argument);
    return found;
}

ClTensor ClLayer::slopes(size_t i, int32_t count, uint32_t activation) const {
    require(Act(activation) <= Act::prelu, tarn_bad_argument);
    return Act(activation) == Act::prelu || i < head.constants.count ? vector(i, count) : ClTensor{};
}

ClTensor ClLayer::weights(size_t i, int32_t outputs, int32_t inputs, int64_t taps) const {
    const ClTensor found = reaching(constant_at(i), outputs);
    require(found.c == inputs && int64_t{found.h} * found.w * found.d == taps, tarn_bad_argument);
    require(step == plan || (found.pitch == taps && found.plane == inputs * taps), tarn_bad_argument);
    return found;
}

ClTensor ClLayer::stored_tensor(size_t i) const {
    const TarnTensor& found = constant_at(i);
    require(tarn_cl_storage(found.layout) == ClStorage::planes, tarn_bad_argument);
    return placed(found, type, tarn_bad_argument);
}

std::string kernel_name(const char* format, ...) {
    char name[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(name, sizeof name, format, arguments);
    va_end(arguments);
    return name;
}

void set_extents(TarnTensor& tensor, const Shape& shape) {
    require(plane_count(shape) <= INT32_MAX, tarn_no_room);
    tensor.extent[0] = uint32_t(in_fours(shape.w));
    tensor.extent[1] = uint32_t(in_fours(shape.h));
    tensor.extent[2] = uint32_t(plane_count(shape));
    tensor.extent[3] = tensor.extent[4] = 1;
}

void ClEmptying::operator()(TarnClKernelHandle& kernel) const {
    if (releases) tarn_cl_kernel_release(&kernel);
    kernel.kernel = nullptr;
    kernel.next_argument = 0;
}

void ClEmptying::operator()(ClOwnTensor& tensor) const {
    if (releases) tarn_cl_mem_destroy(tarn_cl_tensor_memory(tensor));
    tensor.device = nullptr;
}

void ClEmptying::operator()(const ClBufferNumber& buffer) const {
    require(releases || buffer.value == buffer.none || uint32_t(buffer.value) < tarn_cl_pool_size(net), tarn_mismatch);
}

void store_vector(Finishing& f, size_t i, bool present) {
    if (!present) {
        Constant zeros = by_channel(Role::like_data, std::vector<float>(size_t(f.out().dims[dim_c])));
        zeros.store_as(f.out().type);
        f.constants.insert(f.constants.begin() + ptrdiff_t(std::min(i, f.constants.size())), std::move(zeros));
    }
    require(i < f.constants.size(), tarn_bad_argument);
    f.constants[i].shape = {int32_t(f.constants[i].shape.elements())};
    f.constants[i].layout = TarnLayout::plain;
}

int list_passes(ClLayer::Step step, TarnNet* net, uint32_t layer, ClPoolPlan* pool) try {
    const auto& record = static_cast<const ClRecord&>(*tarn_kernel_record(net, at<TarnLayer>(net, layer)->state));
    if (!record.passes) return tarn_ok;
    if (step == plan || step == prepare) refuse_quantised(net, layer);
    ClLayer listed(step, net, layer, pool);
    record.passes(listed);
    return listed.run_failed ? tarn_no_data : tarn_ok;
} catch (const Fault& fault) {
    return fault.status;
} catch (const std::bad_alloc&) {
    return tarn_no_room;
}

namespace {
struct NoState : KernelState<1> {
    void each_part(auto&) {}
};

template <uint32_t id> constexpr ClRecord no_op() {
    ClRecord record = cl_record<NoState, id>(nullptr);
    record.serves_any_layer = true;
    return record;
}
}

const ClRecord cl_no_op_records[3] = {no_op<0x113>(), no_op<0x116>(), no_op<0x12e>()};
}
