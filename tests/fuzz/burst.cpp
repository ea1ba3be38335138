// Takes a small burst through the eight functions. An input is a Plan: all that a camera service says of a burst.
//
// The caller is careful with memory alone: each image has the bytes that its own record claims, and no more.
#include <algorithm>

#include "api/context.h"
#include "dkr/camera_mode.h"
#include "fuzzer.h"
#include "support/night_burst.h"
#include "support/property.h"
#include "support/without_opencl.h"

namespace {
constexpr int most_frames = 7, most_faces = 5;
constexpr int largest_side = 384, largest_pitch = 4 * largest_side;
constexpr int shading_cells = 17 * 17;

enum class Samples : int32_t { scene, black, white, above_white, noise };

struct Picture {
    int32_t wider, higher, other_format;      // than the burst
    int32_t pitch;
};

struct Frame {
    Picture picture;
    Samples samples;
    float ev;
    int32_t black_level[4];
    float channel_gain[4];
    float shutter, sensor_gain, isp_gain, adrc_gain;
    int32_t lux_index;
};

struct Plan {
    int32_t camera_mode, camera_state;
    uint32_t listed_mode;                     // 1 and on: that row of the table, in place of camera_mode
    int32_t width, height, format, frame_count;
    int32_t shading_enabled;
    float shading, odd_shading;               // all gains of the table, and that of one cell
    uint32_t odd_cell;
    Picture output;
    int32_t face_count, rotation;
    __tag_rect faces[most_faces];
    VrlTuningBlock tuning;
    Frame frames[most_frames];
};

const NightBurst& scene() {
    static const NightBurst burst = shoot({.size = {largest_side, largest_side}, .ev = {-4, -4, -2, -2, 0, 0, 0},
                                           .shift = 2, .shading = false});
    return burst;
}

struct Image {
    KVIMOFFSCREEN record = {};
    std::vector<uint16_t> samples;            // none where the record claims too many, or less than none

    Image(const Plan& plan, const Picture& picture) {
        const auto sum = [](int32_t a, int32_t b) { return int32_t(uint32_t(a) + uint32_t(b)); };
        const int width = sum(plan.width, picture.wider), height = sum(plan.height, picture.higher);
        record = {uint32_t(sum(plan.format, picture.other_format)), width, height, {}, {picture.pitch}};
        const bool fits = std::max(width, height) <= largest_side && picture.pitch <= largest_pitch;
        if (!fits || std::min(width, height) < 1) return;
        pitch = std::max(width, (picture.pitch + 1) / 2);
        samples.resize(size_t(pitch * (height - 1) + width));
        record.pu8Plane[0] = reinterpret_cast<uint8_t*>(samples.data());
    }

    void fill(Samples kind, const cv::Mat1w& shot) {
        if (samples.empty()) return;
        cv::Mat1w all(record.i32Height, record.i32Width, samples.data(), size_t(2 * pitch));
        if (kind == Samples::noise) cv::RNG().fill(all, cv::RNG::UNIFORM, 0, 1 << 16);
        else if (kind == Samples::above_white) all = 0xffff;
        else if (kind == Samples::white) all = 0x3fff;
        else if (kind != Samples::black) shot(cv::Rect({}, all.size())).copyTo(all);
    }

private:
    int pitch = 0;
};

VrlInputInfo info_of(const Plan& plan, const Frame& frame) {
    VrlInputInfo info = {};
    std::ranges::copy(frame.black_level, info.blackLevel);
    std::ranges::copy(frame.channel_gain, info.channelGain);
    info.shutter = frame.shutter;
    info.sensorGain = frame.sensor_gain;
    info.ispGain = frame.isp_gain;
    info.adrc_gain = frame.adrc_gain;
    info.luxIndex = frame.lux_index;
    info.bEnableLSC = plan.shading_enabled;
    for (float* const table : info.flscTable) std::fill_n(table, shading_cells, plan.shading);
    info.flscTable[plan.odd_cell / shading_cells % 4][plan.odd_cell % shading_cells] = plan.odd_shading;
    return info;
}

int take_burst(VrlContext* handle, Plan plan) {
    std::vector<Image> frames;
    frames.reserve(most_frames);
    VrlInputImages images = {};
    images.frame_count = plan.frame_count;
    int status = ok;
    for (int i = 0; i < std::min(plan.frame_count, most_frames) && status == ok; ++i) {
        const Frame& frame = plan.frames[i];
        frames.emplace_back(plan, frame.picture).fill(frame.samples, scene().frames[size_t(i)]);
        images.images[i] = frames.back().record;
        images.ev[i] = frame.ev;
        images.frame_index = i;
        const VrlInputInfo info = info_of(plan, frame);
        status = NOR_VRL_AddOneInputInfo(handle, &info, &images);
    }
    const Image output(plan, plan.output);
    images.images[0] = output.record;
    const VrlFaceInput faces = {std::min(plan.face_count, most_faces), plan.faces, plan.rotation};
    __tag_rect crop;
    const int processed = NOR_VRL_Process(handle, &faces, &images, &plan.tuning, 0, &crop, nullptr, nullptr);
    return status ? status : processed;
}

int correct_first_frame(VrlContext* handle, const Plan& plan) {
    Image frame(plan, plan.frames[0].picture);
    frame.fill(plan.frames[0].samples, scene().frames[0]);
    VrlInputImages images = {};
    images.frame_count = 1;
    images.images[0] = frame.record;
    const VrlInputInfo info = info_of(plan, plan.frames[0]);
    return NOR_VRL_CorrectImage(handle, &info, &images);
}

Plan plan_for(int camera_mode, int camera_state, cv::Size size) {
    NightBurst burst = scene();
    Plan plan = {};
    plan.camera_mode = camera_mode;
    plan.camera_state = camera_state;
    plan.width = size.width;
    plan.height = size.height;
    plan.format = int32_t(burst.images().images[0].u32PixelArrayFormat);
    plan.frame_count = most_frames;
    plan.shading_enabled = 1;
    plan.shading = plan.odd_shading = 1.25f;
    for (size_t i = 0; i < most_frames; ++i) {
        const VrlInputInfo& info = burst.info[i];
        Frame& frame = plan.frames[i];
        frame = {{}, Samples::scene, burst.options.ev[i], {}, {}, info.shutter, info.sensorGain, info.ispGain,
                 info.adrc_gain, info.luxIndex};
        std::ranges::copy(info.blackLevel, frame.black_level);
        std::ranges::copy(info.channelGain, frame.channel_gain);
    }
    return plan;
}
}

std::vector<StartingCase> starting_cases() {
    enum { tripod = 1, hand_held = 2, linear_fusion = 3 };
    const cv::Size size(288, 272);              // about the least that all merge modules take
    Plan steady = plan_for(1, tripod, size);
    steady.frame_count = 6;                   // two of each exposure
    Plan portrait = plan_for(1, hand_held, size);
    portrait.face_count = 1;
    portrait.faces[0] = {40, 30, 100, 90};
    Plan tuned = plan_for(1, hand_held, size);
    tuned.tuning = {VRL_TUNING_MAGIC, {}, 10, 10, 10, 10, 10, 50, 9, 80, 60, 50, 0, 30};
    tuned.output.pitch = tuned.frames[1].picture.pitch = 2 * size.width + 16;
    return {
        {"by hand", bytes_of(plan_for(1, hand_held, size))},
        {"on a tripod", bytes_of(steady)},
        {"linear fusion", bytes_of(plan_for(1, linear_fusion, size))},
        {"mode 2312", bytes_of(plan_for(2312, hand_held, size))},
        {"with a face", bytes_of(portrait)},
        {"tuned, with padded rows", bytes_of(tuned)},
    };
}

size_t record_bytes(Input) { return sizeof(Plan); }

int try_input(Input input) {
    const Plan plan = record_at_start<Plan>(input);
    if (std::max(plan.width, plan.height) > largest_side) return not_tried;
    const Property no_network("neuron_orders", "identity");
    const WithoutOpenCl on_the_processor;

    const bool is_listed = plan.listed_mode - 1 < std::size(camera_modes);
    const int mode = is_listed ? camera_modes[plan.listed_mode - 1].mode : plan.camera_mode;
    VrlContext* handle = nullptr;
    int status = NOR_VRL_Init(&handle, mode, plan.width, plan.height);
    if (status == ok) {
        handle->camera_state = plan.camera_state;         // which no caller can
        status = NOR_VRL_PreProcess(handle);
    }
    if (status == ok) {
        const int corrected = correct_first_frame(handle, plan), taken = take_burst(handle, plan);
        status = corrected ? corrected : taken;
    }
    NOR_VRL_PostProcess(handle);
    NOR_VRL_Uninit(&handle);
    return status;
}
