// One fusion of mf_fusion.h from inside: its stages in their order, with what they leave for one another.
//
// "Half size" is one pixel for each 2 x 2 samples of the working size. Cells (common/cells.h) lie on that.
#pragma once
#include "raw_mf/mf_fusion.h"

// What the names of its dumps begin with.
constexpr const char* mf_dump_prefix = "F:/Tmp/RAWMF";

struct MF_Impl final : RAW_MF {
    MF_Impl(const std::vector<_tag_RAWImage>& rawinputs, int fnum, const _tag_NOR_LenshadingTable* lscTable,
            const cv::Mat& lscGain);

    void setStrength(float value) override { strength = value; }
    void setTileSize(int value) override { tileSize = value; }
    void setIntParam(int value) override { intParam = value; }
    void setToneSegments(int value) override { toneSegments = value; }
    void run() override;
    __tag_rect getValidRect() const override;
    void collectGarbage() override;

    void prepare();
    void Luminary();
    void get_homo_martix();
    class Matcher;                            // patchMatch.h
    void WeighLumi();
    void WeighColor();
    void Summary();                           // into cnPlanes[0]
    void cn2bayer();                          // from there into frame 0

    _tag_RAWImage reference = {};             // frame 0 as it was delivered
    int frameCount;
    const _tag_NOR_LenshadingTable* lscTable;
    cv::Mat lscGain;
    float strength = 0;
    int tileSize = 0, intParam = 0, toneSegments = 10;

    cv::Size size, halfSize;                  // the working size: multiples of 16
    float threshold = 0;                      // of the luminance's range: cells up to it are dark
    float noiseA = 0, noiseB = 0;             // variance = noiseA × luminance + noiseB
    std::vector<uint8_t> lut;                 // from luminance to gray

    // One for each frame.
    std::vector<cv::Mat> rawFrames;           // the caller's samples
    std::vector<cv::Mat> cnPlanes;            // half size, a channel for each site: corrected samples, also below 0
    std::vector<cv::Mat> linearGray;          // half size, luminance of 10 bits
    std::vector<cv::Mat> gray, quarterGray;   // 8 bits, as the eye sees it: half size, and half of that
    std::vector<cv::Matx33d> homographies;    // from the reference to the frame, half size; (2, 2) is 0 without one
    std::vector<cv::Mat> fields;              // each cell's shift; from WeighLumi on, and in frame 0, its place
    std::vector<cv::Mat> weights;             // of each cell: up to 2 after WeighLumi, up to 1 after WeighColor
};
