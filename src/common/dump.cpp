/*
 * Writes memory and images to raw files for debugging, and marks points in an image. The variadic
 * functions format a name and hand it to DumpDataAsRaw, which reduces it to its last part and puts
 * that into the given folder. The log level is checked by its callers, not by DumpDataAsRaw
 * itself, which looks only at its flags.
 */
#include "common/dump.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <string>

#include "common/log.h"
#include "common/settings.h"
#include "platform/files.h"

namespace {
std::string formatted(const char* format, va_list arguments) {
    char text[256];
    // Cuts a longer name off at 255 characters and still ends it with a zero.
    std::vsnprintf(text, sizeof text, format, arguments);
    return text;
}

void save(const cv::Mat& image, const char* format, va_list arguments) {
    // Checked before the name is formatted, so that a dump costs next to nothing at lower levels.
    if (g_loglevel < 4) return;
    // Whole rows, also of a part of a larger image: the last one may end where that image does.
    const size_t bytes = std::min(size_t(image.rows) * image.step[0], size_t(image.datalimit - image.data));
    DumpDataAsRaw(1, GlobalDumpPath, formatted(format, arguments).c_str(), image.data, int32_t(bytes));
}
}

int DumpDataAsRaw(uint32_t flags, const char* folder, const char* name, const void* data, int32_t bytes) {
    if (!(flags & 1)) return 1;
    if (!name || !*name) {
        log_at(2, "file name is empty");
        return 0;
    }
    std::string file = name;
    // Without a slash rfind gives npos, and npos + 1 is 0: nothing is erased.
    // "F:/Tmp/RAWHDR/gray_0.jpg" becomes "gray_0.jpg", and the next line makes it "gray_0.raw".
    file.erase(0, file.rfind('/') + 1);
    if (const size_t at = file.find("jpg"); at != file.npos) file.replace(at, 3, "raw");
    const std::string path = std::string(folder) + "/" + file;
    log_at(2, "file name is %s", path.c_str());

    std::FILE* const out = std::fopen(platform_path(path).c_str(), "wb");
    if (!out) {
        log_at(2, "failed to open file %s", path.c_str());
        return 0;
    }
    const bool written = std::fwrite(data, 1, size_t(bytes), out) == size_t(bytes);
    // fclose comes first in the condition so that the file is closed after a short write too. It
    // can also fail itself, when buffered bytes don't reach the file.
    if (std::fclose(out) != 0 || !written) return 0;
    log_at(2, "DumpDataAsRaw is done");
    return 1;
}

int SaveData(const void* data, int32_t bytes, const char* format, ...) {
    // Levels 2 and 3 only log that the call was reached; the file needs level 4.
    if (g_loglevel < 2) return 1;
    log_info("SaveData check");
    if (g_loglevel < 4) return 1;
    log_info("SaveData begin");
    va_list arguments;
    va_start(arguments, format);
    DumpDataAsRaw(1, GlobalDumpPath, formatted(format, arguments).c_str(), data, bytes);
    va_end(arguments);
    return 1;
}

void save_mat_dump(const cv::Mat& image, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    save(image, format, arguments);
    va_end(arguments);
}

void save_mat_dump_scaled(const cv::Mat& image, float, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    save(image, format, arguments);
    va_end(arguments);
}

void draw_feature_points(uint8_t* image, int width, int height, int pitch, const float* x, const float* y, int count) {
    if (g_loglevel >= 4) QHDRP_MarkPoints(image, width, height, pitch, x, y, count);
}

void QHDRP_MarkPoints(uint8_t* image, int width, int height, int pitch, const float* x, const float* y, int count) {
    // Adding 0.5 before the cut rounds to the nearest pixel: y = 10.6 gives 11, so rows 10 to 12
    // are drawn. Pixels outside the image are skipped one by one, which leaves part of a square at
    // the border.
    for (int i = 0; i < count; ++i)
        for (int row = int(y[i] + 0.5f) - 1; row <= int(y[i] + 0.5f) + 1; ++row)
            for (int column = int(x[i] + 0.5f) - 1; column <= int(x[i] + 0.5f) + 1; ++column)
                if (row >= 0 && row < height && column >= 0 && column < width)
                    image[ptrdiff_t(row) * pitch + column] = 255;
}
