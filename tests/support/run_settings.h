// The process-wide settings of a run, while it lives.
#pragma once
#include "common/records.h"
#include "common/settings.h"

struct RunSettings {
    explicit RunSettings(int camera_mode = 0) {
        GlobalCameraMode = camera_mode;
        GlobalRnharamVoid = &set_up;
    }
    ~RunSettings() {
        GlobalCameraMode = GlobalCamerastate = GlobalLuxIndex = GlobalSceneMode = 0;
        GlobalRnharamVoid = nullptr;
    }
    TenebraInitParam set_up = {};
};
