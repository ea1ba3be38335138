// The process-wide settings of a run, while it lives. What it doesn't take may be set beside it: it all ends together.
//
//     const RunSettings settings(515);
//     GlobalTotalGain = 40;
#pragma once
#include "common/settings.h"

struct RunSettings {
    explicit RunSettings(int camera_mode = 0, float isp_gain = 1) {
        GlobalCameraMode = camera_mode;
        GlobalIspGain = isp_gain;
    }
    ~RunSettings() {
        GlobalCameraMode = GlobalCamerastate = GlobalLuxIndex = GlobalSceneMode = 0;
        GlobalTotalGain = 0;
        GlobalIspGain = 1;
    }
};
