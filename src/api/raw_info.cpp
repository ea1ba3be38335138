/*
 * Writes the settings of a burst to a text file, but only while a property names this version of
 * the library. dump_raw_info opens the file through Text and returns quietly when that fails. Then
 * it writes a block for each frame, with the same faces in each, and at the end the lens-shading
 * tables of the first frame. NOR_VRL_Process calls it before the burst is checked, so the values
 * may be ones that are refused afterwards.
 */
#include "api/raw_info.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <memory>

#include "common/bayer.h"
#include "common/raw_format.h"
#include "platform/files.h"
#include "platform/properties.h"

namespace {
class Text {
public:
    // A file that can't be opened leaves null, which has to be tested before the first write:
    // vfprintf needs a stream.
    explicit Text(const char* path) : file_(std::fopen(platform_path(path).c_str(), "wb"), std::fclose) {}
    explicit operator bool() const { return file_ != nullptr; }
    __attribute__((format(printf, 2, 3))) void operator()(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        std::vfprintf(file_.get(), format, arguments);
        va_end(arguments);
    }

private:
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_;
};

bool switched_on() {
    const LibVersion& version = *NOR_VRL_GetVersion();
    char name[property_value_max];
    std::snprintf(name, sizeof name, "v%d.%d", int(version.product), int(version.minor));
    // For product 5 and minor 2 the property has to be exactly v5.2.
    return property("persist.vendor.norvale.vrl.dumprawinfo") == name;
}

void write_faces(Text& text, const VrlFaceInput* faces) {
    // Not limited to 4 as in a run: a count of 6 writes 6, and rects has to hold that many.
    const int count = faces && faces->rects ? std::max(faces->count, 0) : 0;
    text("face_cnt:%d\r\n", count);
    for (int i = 0; i < count; ++i) {
        const __tag_rect& face = faces->rects[i];
        text("left:%d\r\ntop:%d\r\nright:%d\r\nbottom:%d\r\nrotation:%d\r\n", face.left, face.top, face.right,
             face.bottom, faces->rotation);
    }
}

void write_lens_shading(Text& text, const VrlInputInfo& info) {
    static constexpr const char* channels[] = {"R", "Gr", "Gb", "B"};
    text("\r\nbEnableLSC:%ld\r\nnLscChannelLength:%d\r\ni32LSCWidth:17\r\ni32LSCHeight:17\r\n",
         long(info.bEnableLSC), info.nLscChannelLength[0]);
    for (int c = 0; c < 4; ++c) {
        text(" =======LSC Table %s=======\r\n", channels[c]);
        // The length comes from the caller: a negative one writes nothing, and one beyond the
        // table stops at its end.
        const int length = std::clamp(info.nLscChannelLength[c], 0, int(VRL_LSC_CELLS));
        for (int i = 0; i < length; ++i) {
            text("%f", double(info.flscTable[c][i]));
            // A line ends after 17 gains, at i = 16, 33 and so on; the last gain has no comma
            // after it.
            if (i + 1 < length) text(i % 17 == 16 ? ", \r\n" : ", ");
        }
        text("\r\n\r\n");
    }
}
}

void dump_raw_info(const VrlContext& context, const VrlFaceInput* faces, int32_t scene_mode) {
    if (!switched_on()) return;
    // Counts over all handles, so two dumps within one second get different names.
    static std::atomic<int> dumps{0};
    const VrlInputImages& burst = context.input_images;
    const std::time_t now = std::time(nullptr);
    std::tm local = {};
    localtime_r(&now, &local);
    char path[1024];
    std::snprintf(path, sizeof path, "/data/vendor/camera/%d%02d%02d%02d%02d%02d%04d_%dx%d.txt", local.tm_year + 1900,
                  local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, ++dumps,
                  burst.images[0].i32Width, burst.images[0].i32Height);
    Text text(path);
    if (!text) return;

    text("Norvale Vesperine Algorithm\r\n");
    const uint32_t format = burst.images[0].u32PixelArrayFormat;
    const int pattern = RawFormat(format).pattern;
    for (int i = 0; i < burst.frame_count; ++i) {
        const VrlInputInfo& info = context.frame_infos[i];
        if (i) text("\r\n");
        text("[InputFrameIndex:%d]\r\n", i);
        text("redGain:%f\r\nblueGain:%f\r\n", double(info.channelGain[site_of(pattern, channel_r)]),
             double(info.channelGain[site_of(pattern, channel_b)]));
        text("sensorGain:%f\r\nispGain:%f\r\nadrc_gain:%f\r\n", double(info.sensorGain), double(info.ispGain),
             double(info.adrc_gain));
        text("EV[%d]:%f\r\nbFlashUsed:0\r\nCCM:", i, double(burst.ev[i]));
        for (int j = 0; j < 9; ++j) text(j < 8 ? "%f, " : "%f\r\n", 1.0);
        text("shutter:%f\r\nluxIndex:%d\r\nexpIndex:%d\r\n", double(info.shutter), info.luxIndex, info.expIndex);
        for (int j = 0; j < 4; ++j) text("blackLevel[%d]:%d\r\n", j, info.blackLevel[j]);
        text("scene_mode:%d\r\ncamera_state:%d\r\ncamera_mode:%d\r\nraw_format:%d\r\n", scene_mode,
             int(burst.camera_state), context.camera_mode, int(format));
        write_faces(text, faces);
    }
    if (context.initialized) write_lens_shading(text, context.frame_infos[0]);
}
