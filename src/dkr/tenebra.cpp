/*
 * Wraps the stages of the night pipeline in a life cycle: a state is allocated and, in the AI
 * modes, the denoising engine is set up, then runs borrow that state, and at the end both are
 * released. A run first puts its settings into process-wide globals, because the stages read them
 * there, then reshapes a tripod burst and hands over to Tenebra_Run_Main. Tenebra_Init may rewrite
 * ai_workmode in the caller's setup, so runs need the setup that it has seen.
 */
#include "dkr/tenebra.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "common/check.h"
#include "common/log.h"
#include "common/settings.h"
#include "dkr/camera_mode.h"
#include "dkr/exposure_levels.h"
#include "dkr/tenebra_run_main.h"

namespace {
int init_ai(TenebraState& state, const TenebraInitParam& setup) {
    AIDenoise_GetDefaultParam(&state.ai_param);
    state.ai_param.height = setup.height;
    state.ai_param.width = setup.width;
    state.ai_param.iAdd_noise = 1;
    // A negative index means no network. The engine's default model then stays entered only in
    // camera modes with keeps_default_model; in the others 11 takes its place.
    state.skipAID = setup.ai_model_index[0] < 0;
    if (!state.skipAID) state.ai_param.iModelindex = setup.ai_model_index[0];
    else if (!camera_mode(setup.cameramode).keeps_default_model) state.ai_param.iModelindex = 11;
    state.ai_param.iUse_hta = setup.use_hta;
    const LibVersion* const version = AIDenoise_GetVersion();
    log_at(2, "ai_denoise version: %s date:%s ", version->version, version->build_date);
    log_at(1, "iModelindex=%d,iUse_hta=%d,iAdd_noise=%d", state.ai_param.iModelindex, state.ai_param.iUse_hta,
           state.ai_param.iAdd_noise);

    if (state.skipAID) return ok;   // the model isn't one: without a network every AI call leaves the frame alone

    const int status = AIDenoise_Init(&state.ai, &state.ai_param);
    if (status != ok) log_at(1, "AIDenoise_Init failed and error code =%d", status);
    else log_at(1, "AIDenoise_Init succeed");
    return status;
}

// Sets what the stages read (common/settings.h), whatever the log level.
void log_global_settings(TenebraState& state, const std::vector<_tag_RAWImage>& frames, const TenebraInitParam& setup) {
    // Not by the caller's EVs, which are whole numbers here: a middle frame may have that of the brightest ones. Of
    // these the merge takes the lowest digital gain.
    const float most = exposure(*std::ranges::max_element(frames, {}, exposure));
    // Orders frames first by whether they lie within same_exposure stops of the highest exposure,
    // then by negated ispGain. Two frames at the top with gains of 2 and 1.5 compare as (true, -2)
    // and (true, -1.5), so the maximum is the one with 1.5.
    const auto order = [&](const _tag_RAWImage& frame) {
        return std::pair(std::log2(exposure(frame) / most) >= -same_exposure, -frame.ispGain);
    };
    // Of equal frames the first is taken. The iterators are read below, so frames mustn't be
    // empty; Tenebra_Run returns early for an empty burst.
    const auto brightest = std::ranges::max_element(frames, {}, order);
    const auto darkest = std::ranges::min_element(frames, {}, exposure);
    GlobalCameraMode = setup.cameramode;
    GlobalCamerastate = setup.camerastate;
    GlobalLuxIndex = brightest->luxIndex;
    GlobalTotalGain = brightest->totalGain;
    GlobalIspGain = brightest->ispGain;
    GlobalRotation = frames.back().rotation;
    GlobalDumpPath = setup.dumppath;
    GlobalSceneMode = setup.scenemode;
    log_at(2, "GlobalCameraMode %d", GlobalCameraMode);
    log_at(2, "GlobalCamerastate %d", GlobalCamerastate);
    log_at(2, "MaxEVIndex %d,MinEVIndex %d", int(brightest - frames.begin()), int(darkest - frames.begin()));
    log_at(2, "GlobalLuxIndex %d", GlobalLuxIndex);
    log_at(2, "GlobalTotalGain %f", double(GlobalTotalGain));
    log_at(2, "GlobalIspGain %f", double(GlobalIspGain));
    log_at(2, "GlobalRotation %d", GlobalRotation);
    log_at(2, "GlobalRnharamVoid %p", static_cast<const void*>(&setup));
    log_at(2, "GlobalhandleVoid %p", static_cast<void*>(&state));
    log_at(2, "GlobalDumpPath %s", GlobalDumpPath);
    log_at(2, "GlobalSceneMode %d", GlobalSceneMode);
}
}

const LibVersion* Tenebra_GetVersion() {
    static constexpr LibVersion version =
        {6, 0, 125233050, 144, "Norvale_TENEBRA_6.0.125233050.144", "Jun 19 2024, 11:07:18", "Norvale Vesperine"};
    return &version;
}

int Tenebra_Init(MemMgrHandle memory, TenebraState** state, TenebraInitParam* setup) {
    set_log_level(setup->loglevel);
    GlobalDumpPath = setup->dumppath;
    PerfTimer timer("Tenebra_Init -|");
    log_at(1, "Calvera Version:%s, BuildDate:%s", Tenebra_GetVersion()->version, Tenebra_GetVersion()->build_date);
    log_at(1, "dumppath %s", setup->dumppath);
    log_at(1, "function %s in", __func__);
    log_at(1, "loglevel=%d,workBuffer=%p,handle=%p,width=%d,height=%d,platform=%d,cameramode=%d,camerastate=%d,"
              "enable_hvx=%d",
           setup->loglevel, static_cast<void*>(memory), static_cast<void*>(*state), setup->width, setup->height,
           setup->platform, setup->cameramode, setup->camerastate, int(setup->enable_hvx));
    log_at(1, "ai_workmode=%d,ai_model_index[0]=%d", setup->ai_workmode, setup->ai_model_index[0]);
    log_at(1, "enable_bpc=%d,enable_inputgic=%d", int(setup->enable_bpc), int(setup->enable_inputgic));

    // This return leaves *state as it was: a pointer that the caller set to null stays null, and
    // Tenebra_Uninit then merely answers no_memory.
    if (setup->width < 4 || setup->height < 4)         // comes from the caller, unlike the other two
        return keep_reason(bad_argument, "frames must have 4 x 4 px or more");
    const int ai_workmode = setup->ai_workmode, loglevel = setup->loglevel;
    INVARIANT(ai_workmode >= 0 && ai_workmode <= 2);
    INVARIANT(loglevel >= 0 && loglevel <= 4);
    // A tripod burst gets no AI. The change lands in the caller's setup, where Tenebra_Run_Main
    // reads it, and below in the state, from which Tenebra_Uninit learns whether to close the
    // engine.
    if (setup->camerastate == state_tripod) setup->ai_workmode = 0;

    *state = new TenebraState;
    (*state)->ai_workmode = setup->ai_workmode;
    (*state)->enable_hvx = setup->enable_hvx;
    // *state is set by now, so when init_ai fails the caller holds the allocation and has to free
    // it through Tenebra_Uninit.
    if (setup->ai_workmode >= 1)
        if (const int status = init_ai(**state, *setup)) return status;
    log_at(1, "function %s out", __func__);
    perf_timer_step(&timer, "Tenebra_Init");
    return ok;
}

int Tenebra_Uninit(TenebraState* state) {
    log_at(1, "function %s in", __func__);
    PerfTimer timer("Tenebra_Uninit -|");
    if (!state) return no_memory;
    // Takes ownership back, so the state is deleted on return, after AIDenoise_Uninit has used it.
    const std::unique_ptr<TenebraState> owned(state);
    const int status = state->ai_workmode >= 1 ? AIDenoise_Uninit(state->ai, &state->ai_param) : ok;
    log_at(1, "function %s out", __func__);
    perf_timer_step(&timer, "Tenebra_Uninit");
    return status;
}

int Tenebra_Run(MemMgrHandle memory, TenebraState* state, const std::vector<_tag_RAWImage>& frames,
                TenebraInitParam* setup, KVIMOFFSCREEN* output, const Cancel& cancel) {
    if (frames.empty()) return nothing_to_do;
    log_at(1, "function %s in", __func__);
    log_global_settings(*state, frames, *setup);
    PerfTimer timer("Tenebra_Run -|");

    // Copies the records, not the pixels: both vectors point to the same samples. The tripod case
    // needs two vectors, as it reads one while it fills the other.
    std::vector<_tag_RAWImage> working = frames;
    if (setup->camerastate == state_tripod)
        if (const int status = tripodInput2Hand(frames, working)) return status;
    state->ai_model_index_cur = setup->ai_model_index[0];

    log_at(1, "Tenebra_Run_Main begin");
    const int status = Tenebra_Run_Main(memory, *state, frames, working, *setup, *output, cancel);
    log_at(1, "Tenebra_Run_Main end and return %d", status);
    perf_timer_step(&timer, "Tenebra_Run_Main");
    log_at(1, "function %s out", __func__);
    return status;
}

int tripodInput2Hand(const std::vector<_tag_RAWImage>& frames, std::vector<_tag_RAWImage>& hand) {
    // Takes the burst as three groups of step + 1 frames, the last of which may be one short, and
    // keeps the first frame of two groups and the whole third. With 8 frames step is 2 and normal
    // 7, so frames 0, 3, 6 and 7 remain. With 7 frames normal is 7 as well, past the end, hence
    // bad_argument.
    const size_t count = frames.size(), step = (count - 1) / 3, normal = 3 * step + 1;
    if (count == 0 || normal >= count) return bad_argument;
    hand = {frames[0], frames[step + 1]};
    for (size_t i = 2 * step + 2; i < count; ++i) {
        _tag_RAWImage frame = frames[i];
        // The third group ends up with the exposure and pixels of the normal frame. The record is
        // a copy but its samples aren't, so copy_samples overwrites those of the caller's frame i.
        copy_exposure(frames[normal], frame);
        if (i != normal) copy_samples(frames[normal], frame);
        hand.push_back(frame);
    }
    for (size_t i = 0; i < hand.size(); ++i)
        log_at(2, "tripod[%d]:ev %5.1f,sensorgain %.2f,digital_gain %.1f,totalgain %.2f,adrc_gain %.1f,shutter %.1f",
               int(i), double(hand[i].ev), double(hand[i].sensorGain), double(hand[i].ispGain),
               double(hand[i].totalGain), double(hand[i].adrcGain), double(hand[i].shutter));
    return ok;
}
