// Finds the people in a picture: a soft mask of one byte for each pixel, 255 for a person and 0 for the background.
//
//     QSegHandle* handle = nullptr;
//     QSEG_Init(manager, 5070, &handle);                                // release it even after a failure
//     QSEG_GetSegWHC(handle, &width, &height, &channels);
//     QSEG_PreProcess(handle, &image, nullptr, 90, picture, 0);         // width x height x 3 bytes
//     QSEG_DoSegment_SoftMaskOut(handle, picture, mask);                // width x height bytes
//     QSEG_Uninit(&handle);
//
// A handle serves one thread at a time, and takes its buffers from the manager. 2: a bad argument; 4: no memory; the
// engine's statuses and those of the image kernels pass through.
#pragma once
#include <cstdint>

#include "ai/portrait/rect.h"
#include "norvale_vrl.h"
#include "platform/memory.h"

struct QSegHandle;

// Like LibVersion, with shorter numbers.
struct QSegVersion {
    int32_t product, major, minor, build;
    const char *version, *build_date, *notice;
};
void QSEG_GetVersion(QSegVersion* version);

// The GPU is quicker for many pictures, where there is one; for the first it has to compile some thirty programs.
enum class QSegUnit { gpu, processor };

// Models 23 and 5070 work at 320 x 320, model 97 at 288 x 288. *handle is null before.
// 2: an id that nobody knows, and no handle; 12: a model that this library doesn't bring; 1: no room for its net.
constexpr int qseg_no_model = 12;
int QSEG_Init(MemMgrHandle mem, int32_t model_id, QSegHandle** handle, QSegUnit unit = QSegUnit::gpu);
void QSEG_Uninit(QSegHandle** handle);

// Of the network's output. Its first channel is the background: the mask has a plane for each of the others.
int QSEG_GetSegWHC(const QSegHandle* handle, int32_t* width, int32_t* height, int32_t* channels);

// Only the first two can be asked for: some models choose the third themselves.
enum QSegResize : uint8_t { qseg_bilinear, qseg_shrink, qseg_area };

// Crops an image (BGR, gray, NV12 or NV21; all of it without a rectangle), resizes it and turns it clockwise, by 0, 90,
// 180, 270 or 360 degrees. The picture is B, G, R without gaps, or gray from a gray image.
int QSEG_PreProcess(QSegHandle* handle, const KVIMOFFSCREEN* image, const QSegRect* crop, uint32_t rotation,
                    uint8_t* picture, uint8_t mode);
int QSEG_DoSegment_SoftMaskOut(QSegHandle* handle, const uint8_t* picture, uint8_t* mask);
