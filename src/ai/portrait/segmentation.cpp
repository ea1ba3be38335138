/*
 * Runs the life of a handle: it is set up from a model's description, prepares pictures, segments
 * them and is released. Inside, failures are thrown; guarded turns them into the statuses that
 * callers see. When set-up or segmentation fails on the GPU, the handle is set up again for the
 * processor and the work is tried once more. Segmentation needs a handle that is set up, and
 * smoothing over time comes after the mask is complete.
 */
#include "ai/portrait/segmentation.h"

#include "ai/portrait/buffers.h"
#include "ai/portrait/input.h"
#include "ai/portrait/model_description.h"
#include "ai/portrait/run_net.h"
#include "ai/portrait/soft_mask.h"
#include "ai/portrait/tarn_net.h"
#include "ai/portrait/temporal_smooth.h"
#include "ai/portrait/two_stage.h"

namespace {
// Each net is handed over with a move, so a description serves for one handle only.
void take_model(QSegHandle& handle, QSegModelDesc& model) {
    handle.on_gpu = !model.on_processor;
    handle.model_kind = model.kind;
    handle.work_height = model.work_height;
    handle.work_width = model.work_width;
    handle.out_height = model.out_height;
    handle.out_width = model.out_width;
    handle.out_channels = model.out_channels;
    for (QSegNetDesc& net : model.nets)
        handle.nets.push_back(std::make_unique<QSegTarnNet>(std::move(net), handle.mem));
}

// Also a handle that was set up before.
int set_up(QSegHandle& handle, bool on_processor) {
    // Old buffers and networks go first, so that a second set-up doesn't hold both at once. The
    // new buffers come last, when the handle has its kind and sizes.
    QSEG_ReleaseBuffers(handle);
    handle.nets.clear();
    handle.first_frame = true;
    QSegModelDesc model;
    model.on_processor = on_processor;
    // QSEG_BuildNone gives null, and the handle then takes no network.
    if (handle.traits().builder(&model)) take_model(handle, model);
    QSEG_InitBuffers(handle);
    return ok;
}

// Either the id or the kind can ask for it: 8303 does by its row, two_stage by its kind.
bool resizes_by_area(const QSegHandle& handle) {
    const ModelKind kind = handle.model_kind;
    return handle.traits().resizes_by_area || kind == ModelKind::two_stage || kind == ModelKind::two_stage_recurrent ||
           kind == ModelKind::refined_edge || kind == ModelKind::two_sizes;
}
}

void QSEG_GetVersion(QSegVersion* version) {
    if (!version) return;
    *version = {3, 1, 125231001, 3, "Norvale_SegModel_3.1.125231001.3 (Apr 28 2021 11:11:23)", "04/28/2021",
                "Norvale Vesperine; the file NOTICE has the licence of the network"};
}

int QSEG_Init(MemMgrHandle mem, int32_t model_id, QSegHandle** handle, QSegUnit unit) {
    return guarded([&] {
        const ModelTraits* const traits = model_traits(model_id);
        // *handle must be null, or the new handle would overwrite the pointer to a live one.
        require(handle && !*handle && traits, bad_argument);
        *handle = new QSegHandle(mem, model_id);
        // Guarded on its own within the outer guard: a throw would leave QSEG_Init before the
        // second try, while a status can be looked at here.
        const int status = guarded([&] { return set_up(**handle, unit == QSegUnit::processor); });
        // A handle that is on the processor already has nothing to fall back on.
        if (status == ok || !(*handle)->on_gpu) return status;
        forget_reason();
        return set_up(**handle, true);         // a phone's driver may refuse a kernel that others build
    });
}

void QSEG_Uninit(QSegHandle** handle) {
    if (!handle || !*handle) return;
    QSEG_ReleaseBuffers(**handle);
    // The exchange makes the caller's pointer null, so a second call returns at once.
    delete std::exchange(*handle, nullptr);
}

int QSEG_GetSegWHC(const QSegHandle* handle, int32_t* width, int32_t* height, int32_t* channels) {
    if (!handle || !width || !height || !channels) return bad_argument;
    *width = handle->out_width;
    *height = handle->out_height;
    *channels = handle->out_channels;
    return ok;
}

int QSEG_PreProcess(QSegHandle* handle, const KVIMOFFSCREEN* image, const QSegRect* crop, uint32_t rotation,
                    uint8_t* picture, uint8_t mode) {
    return guarded([&] {
        require(handle && handle->is_set_up() && image && picture, bad_argument);
        const bool by_area = resizes_by_area(*handle);
        // A model that resizes by area ignores the mode, so any value passes. For the rest it must
        // be 0 or 1; asking for qseg_area gives bad_argument.
        require(by_area || mode == qseg_bilinear || mode == qseg_shrink, bad_argument);
        QSEG_PrepareInput(*handle, *image, crop, int32_t(rotation), picture, by_area ? qseg_area : QSegResize(mode));
        return ok;
    });
}

int QSEG_DoSegment_SoftMaskOut(QSegHandle* handle, const uint8_t* picture, uint8_t* mask) {
    return guarded([&] {
        require(handle && handle->is_set_up() && picture && mask, bad_argument);
        // Kept as a lambda because it may run twice, the second time with other networks in the
        // same handle.
        const auto segment = [&] {
            if (writes_its_own_mask(handle->model_kind)) {
                QSEG_RunTwoStage(*handle, picture, mask);
            } else {
                const Buffer<float> raw(handle->mem, handle->raw_values());
                QSEG_RunNet(*handle, picture, raw.data());
                write_soft_mask(*handle, raw.data(), mask);
            }
            return int{ok};
        };
        if (const int status = guarded(segment)) {
            // Any status but ok comes this far, whatever its cause. On the processor it is thrown
            // on unchanged.
            require(handle->on_gpu, status);
            forget_reason();
            // This also makes first_frame true again. The handle stays on the processor for later
            // pictures, so a refusal costs one failed run, not one for each picture.
            set_up(*handle, true);             // a driver may also refuse to run what it has built
            // Starts from the picture again. It has no guard of its own, so a second failure goes
            // to the outer one and becomes the result.
            segment();
        }
        if (handle->temporal_enable) QSEG_TemporalSmooth(*handle, mask);   // when that fails, the mask is good as it is
        return ok;
    });
}
