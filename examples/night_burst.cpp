// Turns a burst of a dark scene into one clean picture, as a camera service does it.
//
//     night_burst FOLDER          # with a burst; leaves before.png and after.png there
//
// burst.txt names width, height and pixel format, an evenly lit place, and the frames with their EV. A frame is a file
// with its samples, and one with its VrlInputInfo.
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "norvale_vrl.h"
#include "png.h"

namespace {
struct Frame {
    std::vector<uint16_t> samples;
    VrlInputInfo info;
    float ev;
};

struct Burst {
    int width = 0, height = 0;
    uint32_t format = 0;
    __tag_rect wall = {};
    std::vector<Frame> frames;
};

void check(bool done, const char* what) {
    if (done) return;
    std::fprintf(stderr, "night_burst: %s\n", what);
    std::exit(1);
}

Burst read_burst(const std::string& folder) {
    Burst burst;
    std::ifstream text(folder + "/burst.txt");
    int x, y, width, height;
    text >> burst.width >> burst.height >> burst.format >> x >> y >> width >> height;
    check(text.good(), "there is no burst in this folder");
    burst.wall = {x, y, x + width, y + height};
    std::string name;
    for (float ev; text >> ev >> name;) {
        Frame frame = {std::vector<uint16_t>(size_t(burst.width) * size_t(burst.height)), {}, ev};
        std::ifstream(folder + "/" + name + ".raw", std::ios::binary)
            .read(reinterpret_cast<char*>(frame.samples.data()), std::streamsize(2 * frame.samples.size()));
        std::ifstream(folder + "/" + name + ".info", std::ios::binary)
            .read(reinterpret_cast<char*>(&frame.info), sizeof frame.info);
        burst.frames.push_back(std::move(frame));
    }
    return burst;
}

KVIMOFFSCREEN describe(const Burst& burst, std::vector<uint16_t>& samples) {
    KVIMOFFSCREEN image = {};
    image.u32PixelArrayFormat = burst.format;
    image.i32Width = burst.width;
    image.i32Height = burst.height;
    image.pu8Plane[0] = reinterpret_cast<uint8_t*>(samples.data());
    return image;
}

// How far the light on the wall stands out from its noise, in dB. Samples two columns apart have the same colour.
double clarity(const Burst& burst, const std::vector<uint16_t>& samples) {
    double light = 0, noise = 0;
    for (int y = burst.wall.top; y < burst.wall.bottom; ++y)
        for (int x = burst.wall.left; x < burst.wall.right; ++x) {
            const uint16_t* const at = &samples[size_t(y) * size_t(burst.width) + size_t(x)];
            const double step = double(at[2]) - at[0];
            light += at[0];
            noise += step * step / 2;
        }
    const double count = double(burst.wall.right - burst.wall.left) * (burst.wall.bottom - burst.wall.top);
    return 20 * std::log10(light / count / std::sqrt(noise / count));
}

// A pixel for each 2 x 2 cell of an RGGB frame, for a display.
void write_picture(const std::string& path, const Burst& burst, const std::vector<uint16_t>& samples) {
    const float* const balance = burst.frames[0].info.channelGain;
    std::vector<uint8_t> pixels;
    const auto show = [&](double light) {
        pixels.push_back(uint8_t(255 * std::pow(std::min(2.5 * light / 16383, 1.0), 1 / 2.2)));
    };
    for (int y = 0; y < burst.height; y += 2)
        for (int x = 0; x < burst.width; x += 2) {
            const uint16_t* const upper = &samples[size_t(y) * size_t(burst.width) + size_t(x)];
            const uint16_t* const lower = upper + burst.width;
            show(balance[0] * upper[0]);
            show((upper[1] + lower[0]) / 2.0);
            show(balance[3] * lower[1]);
        }
    check(write_png(path, burst.width / 2, burst.height / 2, pixels), "can't write the picture");
}
}

int main(int count, char** arguments) {
    check(count == 2, "say in which folder the burst is");
    const std::string folder = arguments[1];
    Burst burst = read_burst(folder);

    VrlContext* camera = nullptr;
    check(NOR_VRL_Init(&camera, 1, burst.width, burst.height) == 0, "no camera");
    check(NOR_VRL_PreProcess(camera) == 0, "the camera can't be set up");

    // One frame alone: only lens shading and black level are taken out.
    std::vector<uint16_t> before = burst.frames[0].samples;
    VrlInputImages images = {};
    images.images[0] = describe(burst, before);
    check(NOR_VRL_CorrectImage(camera, &burst.frames[0].info, &images) == 0, "the frame can't be corrected");

    images.frame_count = int32_t(burst.frames.size());
    for (int32_t i = 0; i < images.frame_count; ++i) {
        Frame& frame = burst.frames[size_t(i)];
        images.frame_index = i;
        images.images[i] = describe(burst, frame.samples);
        images.ev[i] = frame.ev;
        check(NOR_VRL_AddOneInputInfo(camera, &frame.info, &images) == 0, "a frame is refused");
    }
    std::vector<uint16_t> after(before.size());
    VrlInputImages output = {};
    output.images[0] = describe(burst, after);
    __tag_rect valid;
    const auto start = std::chrono::steady_clock::now();
    check(NOR_VRL_Process(camera, nullptr, &output, nullptr, 0, &valid, nullptr, nullptr) == 0, "the burst is refused");
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    NOR_VRL_PostProcess(camera);
    NOR_VRL_Uninit(&camera);

    write_picture(folder + "/before.png", burst, before);
    write_picture(folder + "/after.png", burst, after);
    std::printf("%d frames of %d x %d became one in %.2f s\n",
                int(images.frame_count), burst.width, burst.height, seconds);
    std::printf("noise on an evenly lit wall: %.1f dB less\n", clarity(burst, after) - clarity(burst, before));
    std::printf("pictures: %s/before.png and %s/after.png\n", folder.c_str(), folder.c_str());
}
