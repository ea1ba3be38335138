// What the night pipeline keeps from one burst to the next, and how a run asks whether it shall go on.
#pragma once
#include "ai/ai.h"
#include "common/thread.h"

struct Cancel {
    VrlCancelCallback callback = nullptr;
    void* user_data = nullptr;

    int operator()() const { return callback ? callback(0, nullptr, user_data) : 0; }   // 6: no
};

// One pass of the AI denoise, for the thread that runs it.
struct AIThreadArg {
    AIDenoiseHandle* handle;
    const AIDenoiseParam* param;
    uint16_t* samples;         // denoised in place
    Cancel cancel;
    int32_t result;            // the thread's status, once it has ended
    bool skip;                 // leave the frame as it is
};

struct TenebraState {
    AIDenoiseHandle* ai = nullptr;
    AIDenoiseParam ai_param = {};
    ThreadHandle worker = nullptr;
    AIThreadArg worker_argument = {};
    int32_t ai_workmode = 0;
    int64_t enable_hvx = 0;
    bool skipAID = false;      // there is no model
    int32_t ai_model_index_cur = 0;
};
