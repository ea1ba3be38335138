/*
 * Keeps an AI denoise going beside the caller, on a frame's own samples. The constructor sets the
 * network up, start() fills the argument in the shared state and hands it to a worker, and wait()
 * joins the worker and takes its status out of that argument. One state has room for one worker
 * and one argument, so a wait() belongs between two starts.
 */
#include "dkr/ai_run.h"

#include <utility>

#include "common/bayer.h"
#include "dkr/stage.h"

AiRun::AiRun(MemMgrHandle memory, TenebraState& state, const Cancel& cancel, const _tag_RAWImage& frame)
    : memory_(memory), state_(state), cancel_(cancel) {
    state.worker_argument = {};   // a run without a thread leaves its status there, when nobody waits for it
    describe(frame);
    const int status = AIDenoise_GPUPrePostInit(memory, state.ai, &state.ai_param);
    ready_ = status == ok;
    if (!ready_) log_at(1, "AIDenoise_GPUPrePostInit failed and error code =%d", status);
    tell(keeps_noise, status);
}

void AiRun::describe(const _tag_RAWImage& frame) {
    static constexpr AIDenoiseBayer codes[] = {ai_rggb, ai_grbg, ai_gbrg, ai_bggr};
    AIDenoiseParam& param = state_.ai_param;
    param.input_depth = param.output_depth = uint32_t(frame.bitDepth);
    param.total_gain = frame.totalGain;
    param.red_gain = param.green_gain = param.blue_gain = 1;
    param.height = frame.height;
    param.width = frame.width;
    // The pattern serves as an index into codes, so it is checked first; any other number is
    // treated as RGGB.
    param.bayer = is_bayer_pattern(frame.bayer) ? codes[frame.bayer] : ai_rggb;
}

void AiRun::start(const _tag_RAWImage& frame) {
    if (!ready_) return;
    describe(frame);
    // Complete before the thread exists, which reads it by address. The status starts as ok, and a
    // skipped denoise leaves it so.
    state_.worker_argument = {state_.ai, &state_.ai_param, frame.data, cancel_, ok, state_.skipAID};
    state_.worker = createThread(Run_AIDenoiseThread, &state_.worker_argument);
    // Without a thread the denoise runs right here, and wait() finds its status in the same place.
    if (!state_.worker) Run_AIDenoiseThread(&state_.worker_argument);
}

int AiRun::wait() {
    const int status = waitAIThread(state_);
    if (status != ok) log_at(1, "AIDenoise_Process failed and error code =%d", status);
    tell(keeps_noise, status);
    return status;
}

int AiRun::release() {
    // The worker uses the handle and parameters that are given up next.
    if (state_.worker) waitAIThread(state_);
    // Clearing held_ lets the destructor follow an explicit release() without a second uninit. A
    // set-up that failed is given up too.
    return std::exchange(held_, false) ? AIDenoise_GPUPrePostUninit(memory_, state_.ai, &state_.ai_param) : ok;
}

void* Run_AIDenoiseThread(void* argument) {
    AIThreadArg& pass = *static_cast<AIThreadArg*>(argument);
    log_at(2, "Run_AIDenoiseThread in");
    const Cancel& cancel = pass.cancel;
    if (pass.skip) log_at(2, "Skip AI denoise, scence skipAID is True!");
    else pass.result = AIDenoise_Process(pass.handle, pass.param, pass.samples, cancel.callback, cancel.user_data);
    log_at(2, "Run_AIDenoiseThread out,ret =%d", pass.result);
    return nullptr;
}

int waitAIThread(TenebraState& state) {
    PerfTimer timer("waitAIThread");
    joinThread(state.worker);
    // With the handle cleared, a later release() doesn't join again.
    releaseThread(std::exchange(state.worker, nullptr));
    perf_timer_step(&timer, "waitAIThread");
    // Taking the status resets it, so a second wait reports ok.
    return std::exchange(state.worker_argument.result, ok);
}
