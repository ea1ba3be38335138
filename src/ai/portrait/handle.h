// What the segmentation keeps from one picture to the next.
#pragma once
#include <memory>
#include <vector>

#include "ai/image/planes.h"
#include "ai/portrait/model_traits.h"
#include "ai/portrait/rect.h"
#include "common/buffer.h"

struct QSegHandle {
    QSegHandle(MemMgrHandle mem, int32_t model_id) : model_id(model_id), mem(mem) { INVARIANT(model_traits(model_id)); }

    std::vector<std::unique_ptr<QSegNet>> nets;
    bool on_gpu = false;               // its networks; when that fails, the processor takes over
    ModelKind model_kind = ModelKind::none;
    int32_t work_height = 0, work_width = 0;
    int32_t out_height = 0, out_width = 0, out_channels = 0;
    const int32_t model_id;
    const MemMgrHandle mem;

    // Planes of the work size. The kind says which of them there are; they begin as zeros.
    Buffer<uint8_t> guide_a, guide_b, guide_c, guide_image_plane;
    KVIMOFFSCREEN guide_image = {};

    bool temporal_enable = false;      // masks are smoothed against the one before
    bool first_frame = true;
    Buffer<uint8_t> prev_mask;

    std::vector<QSegRect> region_list; // where the fine network counts, for the kind that has regions

    Buffer<float> inst_masks, inst_scores;   // the outputs of an instance network
    int32_t inst_count = 0;            // how many it has found

    const ModelTraits& traits() const { return *model_traits(model_id); }
    bool is_set_up() const { return bool(prev_mask); }     // which is allocated last
    cv::Size work_size() const { return {work_width, work_height}; }
    cv::Size out_size() const { return {out_width, out_height}; }
    size_t work_pixels() const { return size_t(work_width) * size_t(work_height); }
    size_t out_pixels() const { return size_t(out_width) * size_t(out_height); }
    size_t raw_values() const { return out_pixels() * size_t(out_channels); }
};

inline cv::Size size_of(const QSegLayerDesc& layer) { return {layer.d1, layer.d0}; }
