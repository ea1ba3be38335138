// Settings of the run in progress, which stages read wherever they are. The driver writes them before any stage
// runs; there is one run at a time in a process.
#pragma once
#include <cstdint>

inline int32_t GlobalCameraMode = 0;
inline int32_t GlobalCamerastate = 0;
inline int32_t GlobalLuxIndex = 0;      // this and the gains: of the brightest frame with the least ISP gain
inline float GlobalTotalGain = 0;
inline float GlobalIspGain = 1;
inline int32_t GlobalRotation = 0;
inline const char* GlobalDumpPath = "F:/Tmp/RAWHDR";
inline int32_t GlobalSceneMode = 0;
