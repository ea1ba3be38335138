// Fuses a burst of one exposure into its frame 0, aligned block by block.
//
//     const std::shared_ptr<RAW_MF> fusion = createRAWMF(frames, 5, &lsc, {});
//     fusion->setStrength(1.25f);
//     fusion->run();
//     narrow(crop, fusion->getValidRect());
//
// The result has 14 bits, whatever came in. Its black level is gone; lens shading, white balance and the ISP gain are
// applied. It covers the frame's size cut down to multiples of 16: the rest of frame 0 keeps its input.
//
// What can't be fused is logged and thrown as Fault(bad_argument). Whatever is thrown, frame 0 is as it was.
#pragma once
#include <memory>
#include <vector>

#include "common/records.h"

class RAW_MF {
public:
    virtual ~RAW_MF() = default;

    // How much noise is expected, as a multiple of the model's variance: more merges more. Above 0; 4 at first.
    virtual void setStrength(float strength) = 0;
    // Of the finest matching: 16 or 32, else 64. The frames' sides must be even, and longer than four tiles.
    virtual void setTileSize(int tile_size) = 0;
    // Has no effect.
    virtual void setIntParam(int value) = 0;
    // In how many pieces a frame's brightness is fitted to the reference's for tracking; 10 at first.
    virtual void setToneSegments(int segments) = 0;

    // Once only: it overwrites frame 0.
    virtual void run() = 0;
    virtual __tag_rect getValidRect() const = 0;
    // Frees the working images.
    virtual void collectGarbage() = 0;
};

// Over the first fnum frames, all of one size; levels and gains are those of frame 0. lscGain holds a 16-bit gain in
// Q10 for each sample; an empty one is made from the table. Samples and table are borrowed until the run is over.
std::shared_ptr<RAW_MF> createRAWMF(const std::vector<_tag_RAWImage>& rawinputs, int fnum,
                                    const _tag_NOR_LenshadingTable* lscTable, const cv::Mat& lscGain);
