// The AI denoise of one run: works on one frame at a time, beside the stages of the driver.
//
//     AiRun ai(memory, state, cancel, frame);    // sets it up for frames like this one
//     ai.start(frame);                           // nobody else touches its samples
//     ...
//     int status = ai.wait();                    // 6: the caller has cancelled the run
//
// Whatever way the run ends, the worker is joined and the set-up released. A set-up that fails is logged: frames
// stay as they are then.
#pragma once
#include "common/records.h"
#include "dkr/state.h"

class AiRun {
public:
    AiRun(MemMgrHandle memory, TenebraState& state, const Cancel& cancel, const _tag_RAWImage& frame);
    ~AiRun() { release(); }
    AiRun(const AiRun&) = delete;

    void start(const _tag_RAWImage& frame);
    int wait();
    int release();   // the status of giving up the set-up; 0 from the second time on

private:
    void describe(const _tag_RAWImage& frame);

    MemMgrHandle memory_;
    TenebraState& state_;
    Cancel cancel_;
    bool ready_ = false, held_ = true;
};

// The body of the worker thread, for an AIThreadArg.
void* Run_AIDenoiseThread(void* argument);

// Returns the worker's status; 0 when there is none.
int waitAIThread(TenebraState& state);
