// The models that there are, as networks on the GPU or in a neural runtime.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "ai/denoise_handle.h"
#include "ai/denoise_network.h"
#include "platform/log.h"

namespace {
// Stands for the failures of the engine, the runtime and the pools alike; the kept reason tells
// them apart.
constexpr int networks_failed = 1001;
constexpr const char* no_workers = "a network's workers can't be started";
constexpr int32_t gpu_model = 33617;     // the only one that has a network for the GPU
constexpr int32_t asks_for_split = 1;    // as iUse_hta

constexpr LibVersion version = {2, 1, 125233050, 299, "Norvale_ZuvazivEV_2.1.125233050.299_#20865-1-B2798",
                                "04/26/2024", "Norvale Vesperine"};

// A selector is a position in this table, so the order matters, and the numbers that occur twice
// (3531 and 3459) have to stay. Neither 3814 nor 33617 is in it: callers give those two directly.
constexpr int32_t models[] = {
    3391, 3361, 3364, 3367, 3434, 3452, 3482, 3451, 3435, 3456, 3471, 3368, 3492, 3485, 3436, 3459, 3486,
    3501, 3511, 3494, 3531, 3532, 3437, 3369, 33611, 3512, 3514, 34510, 34511, 34515, 34513, 34516, 34517, 34919,
    34519, 34819, 34523, 34525, 33614, 3493, 3516, 34531, 34930, 34532, 34524, 3517, 34935, 34534, 34535, 34936, 3594,
    34937, 34823, 3365, 35914, 3603, 3531, 3632, 3459, 35920, 35921, 3588, 3664, 3589, 35925};
static_assert(std::size(models) == 65);

// The file that the setting DENOISE_UNIT_NETWORK names: compiled for a neural unit, with or without its container.
constexpr std::initializer_list<uint8_t> unit_network = {
#include "unit_network.inc"
};

// Tiles at a time. On the processor, the third one has strips for cores that the other two leave idle.
constexpr uint32_t usual_instances = unit_network.size() ? 2 : 3;

// A network in the container that the client knows.
std::vector<std::byte> container(const std::vector<std::byte>& network) {
    // The network starts at byte 216. The head fills the first 16 bytes, and the vector leaves the
    // rest up to there zero. A network of 1000 bytes becomes 1216.
    constexpr uint32_t offset = 216;
    const struct { char tag[8]; uint32_t offset, size; } head = {"NorNPU", offset, uint32_t(network.size())};
    std::vector<std::byte> bytes(offset + network.size());
    std::memcpy(bytes.data(), &head, sizeof head);
    std::ranges::copy(network, bytes.begin() + offset);
    return bytes;
}

// The compiled file serves model 3814 only and is passed on as it is. Otherwise the network is
// built here, for the same output_scale by which AIDenoise_NpuPostTile later multiplies its words:
// the two must change together.
std::vector<std::byte> npu_blob(int model) {
    const auto compiled = std::as_bytes(std::span(unit_network));
    if (model == 3814 && !compiled.empty()) return {compiled.begin(), compiled.end()};
    return container(denoise_network(tile_side, tile_side, 1 / (word_of_one * output_scale(model))));
}

// Makes one network and one pool per instance, then the pool that runs the instances. On a
// failure, what has been made stays in the handle for its destructor.
int AIDenoise_CreateNpuNets(AIDenoiseHandle& handle) {
    handle.work_mode = handle.on_npu;
    if (handle.model != 3814 && handle.model != gpu_model) {
        log_as(ai_denoise_tag, "Not support this model = %d!(MTK NPU)\n", handle.model);
        return keep_reason(bad_argument, "there is no such denoise network");
    }
    const std::vector<std::byte> bytes = npu_blob(handle.model);
    const NpuModelArray model = {int32_t(bytes.size()), bytes.data()};
    for (uint32_t i = 0; i < handle.instance_count; ++i) {
        auto& [network, pool] = handle.instances[i];
        // The last argument is still null for the first instance; the others are given the first
        // one's network, so that has to be made before them.
        network = mcMorlinetMTK_NPUCreateFromArray(1, &model, handle.instances[0].network);
        if (!network) {
            log_as(ai_denoise_tag, "mcMorlinetMTK_NPUCreateFromArray failed! \n");
            return keep_reason(networks_failed, "the neural runtime refuses the denoise network");
        }
        // Two, because one_after_another hands over two pieces of work beside each inference:
        // preparing the next tile and finishing the last.
        pool = TaskPool_Create(nullptr, 2);
        if (!pool) return keep_reason(networks_failed, no_workers);
    }
    // One worker per instance, as share_out_tiles submits one long task for each. The GPU's share
    // needs none: the calling thread does it.
    handle.pool = TaskPool_Create(nullptr, handle.instance_count);
    return handle.pool ? ok : keep_reason(networks_failed, no_workers);
}

int create_gpu_net(AIDenoiseHandle& handle) {
    if (handle.model != gpu_model) {
        log_as(ai_denoise_tag, "Not support this model = %d!(GPU)\n", handle.model);
        return keep_reason(bad_argument, "there is no such denoise network");
    }
    // Errors have to end here as a status, since try_split_mode carries on without the GPU.
    return guarded([&] {
        // At the size of a tile: its input is filled before a first run could reshape it.
        const ops::Blobs model = denoise_model(ops::DataType::f16, ops::Backend::opencl, tile_side, tile_side);
        return AIDenoise_CreateGpuNet(model.graph, model.weights, handle.gpu_net);
    });
}

// Where the GPU can't help, the instances work alone.
void try_split_mode(AIDenoiseHandle& handle) {
    // The set-up still succeeds, so the reason for this failure must not remain for the caller to
    // find.
    if (create_gpu_net(handle) != ok) return forget_reason();
    handle.split_pool = TaskPool_Create(nullptr, 2);
    // The mode changes only when both the net and its pool exist. Until then it is on_npu, which
    // works without either.
    if (handle.split_pool) handle.work_mode = handle.split;
    else handle.gpu_net.release();
}
}

// Positions 0 to 64 are looked up, so 1 gives 3361. Whatever lies outside, negative numbers
// included, is taken for a model number itself: 33617 stays 33617.
int32_t AIDenoise_GetModelId(int32_t selector) {
    return selector >= 0 && size_t(selector) < std::size(models) ? models[selector] : selector;
}

int AIDenoise_CreateGpuNet(EngineModel::Bytes graph, EngineModel::Bytes weights, EngineModel& net) {
    if (const int status = net.load(nullptr, graph, weights)) return status;
    const int status = net.create();
    if (status)
        log_as(ai_denoise_tag, "Tarn_Net_Create = %d, Create net failed! Please check the params again.\n", status);
    return status;
}

int AIDenoise_InitNet(AIDenoiseHandle** handle, const AIDenoiseParam* param, uint32_t instances) {
    return guarded([&] {
        *handle = nullptr;
        // The caller's pointer is set before anything else can fail. After a failed set-up it
        // therefore still holds a handle, which has to go to AIDenoise_Uninit.
        AIDenoiseHandle& made = *(*handle = new AIDenoiseHandle);
        require(instances >= 1 && instances <= made.instances.size(), bad_argument);
        made.instance_count = instances;
        made.model = AIDenoise_GetModelId(param->iModelindex);
        made.add_noise = param->iAdd_noise != 0;
        // Zero means the GPU alone, and the number of instances then has no effect. Other values
        // mean the neural runtime, and 1 also asks for the GPU beside it.
        if (!param->iUse_hta) return create_gpu_net(made);
        const int status = AIDenoise_CreateNpuNets(made);
        if (status == ok && param->iUse_hta == asks_for_split && made.model == gpu_model) try_split_mode(made);
        return status;
    });
}

// What one step of the network's signed 16-bit output is worth in the gamma domain. For model
// 33617, 32767 steps make about 1.175; by default they make 1.
float output_scale(int model) {
    if (model == 33617) return 3.58600046e-05f;
    if (model == 3603) return 4.08850210e-05f;
    return 3.05185094e-05f;   // 1/32767
}

// Also runs for a handle whose set-up stopped halfway, hence the tests and the walk over all
// instances, not just instance_count.
AIDenoiseHandle::~AIDenoiseHandle() {
    AIDenoise_GPUPrePostUninit(nullptr, this, nullptr);
    for (const Instance& instance : instances) {
        if (instance.network) mcMorlinetMTK_NPURelease(1, instance.network);
        if (instance.pool) TaskPool_Destroy(instance.pool);
    }
    if (pool) TaskPool_Destroy(pool);
    if (split_pool) TaskPool_Destroy(split_pool);
}

const LibVersion* AIDenoise_GetVersion() { return &version; }

// strength_map is read from the caller's struct and kept, so it must hold a value before the call.
// The default model has no network here: callers choose one before AIDenoise_Init.
void AIDenoise_GetDefaultParam(AIDenoiseParam* param) {
    *param = {.input_depth = 14, .output_depth = 14, .total_gain = 0, .red_gain = 1, .green_gain = 1, .blue_gain = 1,
              .reserved = {}, .height = 3000, .width = 4000, .iModelindex = 3361, .iUse_hta = 0, .bayer = ai_rggb,
              .iAdd_noise = 0, .strength_map = param->strength_map};
}

int AIDenoise_Init(AIDenoiseHandle** handle, const AIDenoiseParam* param) {
    // The engine's own numbers would mean other things to the caller.
    switch (const int status = AIDenoise_InitNet(handle, param, usual_instances)) {
    case ok:
    case bad_argument:
    case no_memory: return status;
    // Lack of room in the engine is reported as lack of memory; its other numbers become
    // networks_failed.
    case tarn_no_room: return no_memory;
    default: return keep_reason(networks_failed, "the engine refuses the denoise network");
    }
}

int AIDenoise_Uninit(AIDenoiseHandle* handle, const AIDenoiseParam*) {
    delete handle;
    return ok;
}
