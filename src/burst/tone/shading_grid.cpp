/*
 * Gives, one row per call, a gain map that makes up for the light falling off towards the corners
 * of a frame. A coarse table of 17 x 13 nodes is stretched over an image of the given size and
 * interpolated between the four nodes around a pixel, then divided by its middle node so that the
 * centre needs no gain. A call keeps no state, so rows can be asked for in any order and by
 * several threads.
 */
#include "burst/tone/shading_grid.h"

#include "common/fixed_point.h"

namespace {
constexpr int meshes_across = 16, meshes_down = 12;

// Rows run from top to bottom. There is one node more than meshes each way, so the last mesh has
// nodes on both of its sides. The smallest value is the middle one.
constexpr float QHDRP_ShadingGrid[meshes_down + 1][meshes_across + 1] = {
    {2.69278f, 2.345368f, 2.106188f, 1.920711f, 1.775135f, 1.670372f, 1.602723f, 1.566441f, 1.550848f,
     1.571109f, 1.610596f, 1.677459f, 1.781648f, 1.93224f, 2.120649f, 2.346711f, 2.657522f},
    {2.440182f, 2.150723f, 1.940515f, 1.76985f, 1.640725f, 1.540018f, 1.45944f, 1.409931f, 1.395425f,
     1.413385f, 1.464931f, 1.545412f, 1.647914f, 1.774341f, 1.946624f, 2.159053f, 2.42947f},
    {2.273798f, 2.015552f, 1.810482f, 1.657026f, 1.532953f, 1.414806f, 1.322651f, 1.272693f, 1.256202f,
     1.274944f, 1.328355f, 1.418869f, 1.533659f, 1.666416f, 1.811767f, 2.017438f, 2.284968f},
    {2.1455f, 1.890758f, 1.700542f, 1.552202f, 1.415245f, 1.292786f, 1.205522f, 1.15776f, 1.140668f,
     1.158357f, 1.211458f, 1.295008f, 1.415301f, 1.566339f, 1.709146f, 1.892484f, 2.151871f},
    {2.056517f, 1.812939f, 1.631735f, 1.47664f, 1.330433f, 1.212954f, 1.129893f, 1.080971f, 1.063949f,
     1.080192f, 1.132224f, 1.214044f, 1.32551f, 1.486412f, 1.637784f, 1.810238f, 2.067756f},
    {2.011658f, 1.774314f, 1.598828f, 1.435793f, 1.285637f, 1.170301f, 1.088601f, 1.0433f, 1.026319f,
     1.041526f, 1.088608f, 1.168337f, 1.279943f, 1.432096f, 1.599269f, 1.776095f, 2.013839f},
    {1.995802f, 1.756197f, 1.582154f, 1.417227f, 1.26885f, 1.154905f, 1.071943f, 1.028031f, 1.011588f,
     1.02572f, 1.073137f, 1.152454f, 1.266062f, 1.42001f, 1.58889f, 1.76539f, 2.003789f},
    {2.011666f, 1.771203f, 1.59594f, 1.431121f, 1.283015f, 1.169425f, 1.088126f, 1.043862f, 1.025863f,
     1.040988f, 1.086732f, 1.16697f, 1.280467f, 1.433535f, 1.599496f, 1.774613f, 2.013254f},
    {2.083704f, 1.831976f, 1.650382f, 1.491742f, 1.344974f, 1.228173f, 1.146023f, 1.097361f, 1.08106f,
     1.095095f, 1.144094f, 1.224606f, 1.341988f, 1.49482f, 1.652974f, 1.833896f, 2.085834f},
    {2.196484f, 1.93589f, 1.737278f, 1.586513f, 1.447898f, 1.324589f, 1.237542f, 1.186607f, 1.168152f,
     1.183643f, 1.234393f, 1.320176f, 1.442056f, 1.58752f, 1.733984f, 1.929911f, 2.190081f},
    {2.321106f, 2.05799f, 1.846764f, 1.688284f, 1.562129f, 1.442184f, 1.352307f, 1.298681f, 1.282167f,
     1.295564f, 1.350078f, 1.437276f, 1.556682f, 1.686148f, 1.839652f, 2.048703f, 2.315158f},
    {2.501567f, 2.211707f, 1.996117f, 1.815787f, 1.686046f, 1.581101f, 1.498843f, 1.446851f, 1.431306f,
     1.444804f, 1.49599f, 1.57802f, 1.682638f, 1.817086f, 1.990401f, 2.20239f, 2.472803f},
    {2.791609f, 2.449523f, 2.207411f, 2.011202f, 1.853337f, 1.742765f, 1.675056f, 1.6273f, 1.617238f,
     1.629896f, 1.67268f, 1.741554f, 1.8523f, 2.01159f, 2.202693f, 2.429761f, 2.725812f},
};
// Even mesh counts put a node right in the middle. A corner then comes to 2.69278 / 1.011588,
// about 2.66, or 2726 in Q10.
constexpr float at_centre = QHDRP_ShadingGrid[meshes_down / 2][meshes_across / 2];
}

// Where a side is no multiple of the meshes, their lines go on a little beyond the nodes.
void shading_gains(int y, cv::Size size, std::span<int32_t> gains_q10) {
    // Whole pixels: a side below 16 or 12 would give 0 here and a division by zero further down.
    const int wide = size.width / meshes_across, high = size.height / meshes_down;
    const int row = meshes_down * y / size.height, down = y - row * high;
    for (int x = 0; x < size.width; ++x) {
        // As x stays below the width, col is at most 15 and col + 1 is still a node. At a width of
        // 160, x = 25 gives col 2 and across 5, halfway between nodes 2 and 3.
        const int col = meshes_across * x / size.width, across = x - col * wide;
        const auto along = [&](const float* nodes) {
            return nodes[col] * float(wide - across) + nodes[col + 1] * float(across);
        };
        const float upper = along(QHDRP_ShadingGrid[row]), lower = along(QHDRP_ShadingGrid[row + 1]);
        // The weights add up to wide along a row and to high between rows, so one division by
        // their product restores the scale.
        const float gain = (upper * float(high - down) + lower * float(down)) / float(high * wide) / at_centre;
        gains_q10[size_t(x)] = to_int(double(gain * 1024) + 0.5);
    }
}
