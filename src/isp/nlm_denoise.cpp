/*
 * Derives the strength of the filter from the gain of the run, prepares the tables and the mask
 * that the tiles share, and hands the tiles to workers with scratch memory of their own. Tiles
 * read the source, with margins that reach into their neighbours, and write separate parts of the
 * destination, so their order doesn't matter. The result therefore goes back into the source only
 * after the whole frame has succeeded.
 */
#include "isp/nlm_denoise.h"

#include "common/log.h"
#include "common/settings.h"
#include "isp/nlm_tile.h"
#include "isp/tiles.h"

namespace {
constexpr int tiles = 20;   // along a side. Where they begin shows in the pixels: the coarse scales begin there too

// Tiles are a multiple of 8 samples long, and the last one takes the rest. Small frames have fewer.
struct Tiling {
    // Rounds a twentieth of the frame to a multiple of 8: 3000 gives 152, so 19 tiles end at 2888
    // and the last has 112. Below 80 the length is 0 and the last tile is the whole frame.
    explicit Tiling(int frame) : frame(frame), length(2 * ((frame / 2 / tiles + 2) & ~3)) {}
    int begin(int i) const { return std::min(i * length, frame); }
    int end(int i) const { return i == tiles - 1 ? frame : begin(i + 1); }
    int longest() const { return std::max(length, frame - begin(tiles - 1)); }

    int frame, length;
};

// The mask with a margin as wide as that of the tiles: its outermost pixels repeat.
cv::Mat1b enlarged(In8 mask, cv::Size frame, Buffer<uint8_t>& pixels, MemMgrHandle memory) {
    // A pixel for 8 samples, with 32 samples more on each side, rounded up to an even count: 4000
    // samples need 508 pixels, 4 of them on either side of a mask of 500.
    const auto side = [](int samples) { return ((samples + 71) / 8 + 1) & ~1; };
    const int rows = side(frame.height), cols = side(frame.width);
    const int top = (rows - mask.rows) / 2, left = (cols - mask.cols) / 2;
    require(mask.rows > 0 && mask.cols > 0 && top >= 0 && left >= 0, bad_argument);
    // The returned Mat only points into `pixels`, so the caller must keep that buffer as long as
    // the mask is in use.
    pixels = {memory, size_t(rows) * size_t(cols)};
    cv::Mat1b out(rows, cols, pixels.data());
    const cv::Mat1b in(mask.rows, mask.cols, const_cast<uint8_t*>(mask.data), size_t(mask.pitch));
    cv::copyMakeBorder(in, out, top, rows - mask.rows - top, left, cols - mask.cols - left, cv::BORDER_REPLICATE);
    return out;
}

NlmNoise noise_of_run(bool darkens_guide) {
    const float gain = GlobalTotalGain;
    NlmNoise noise;
    noise.fNoiseVar = gain < 20 ? 20 : gain < 40 ? gain + 10 : 100;
    // Rises in a straight line from 1 at a gain of 16 to 4 at 72.
    if (darkens_guide && gain >= 16) noise.low_isp_gain = gain < 72 ? gain * 0.0535714291f + 0.14285707f : 4;
    return noise;
}
}

int Multi_Layer_Single_Frame_Denoise_MultiThread(MemMgrHandle memory, In16 source, Out16 destination, int bits,
                                                 In8 mask, const NlmNoise& noise, const uint32_t (&black_level)[4]) {
    return guarded([&] {
        require(source.rows >= 2 && source.cols >= 2 && destination.size() == source.size(), bad_argument);
        const Tiling across(source.cols), down(source.rows);
        const Buffer<NlmTables> tables(memory, 1);
        new (tables.data()) NlmTables(noise, black_level);
        Buffer<uint8_t> mask_pixels;
        const cv::Mat1b mask_with_margin = enlarged(mask, source.size(), mask_pixels, memory);
        const MlnrWorkerArgs args = {source, destination, bits, mask_with_margin, tables[0]};
        const cv::Size largest(across.longest(), down.longest());
        // Made before the first tile starts, so that running out of memory here leaves the
        // destination untouched.
        std::vector<NlmScratch> scratch = scratch_for_workers([&] { return NlmScratch(memory, largest); });
        each_tile(tiles * tiles, scratch, [&](int t, NlmScratch& mine) {
            const int row = t / tiles, col = t % tiles;
            const cv::Rect tile({across.begin(col), down.begin(row)}, cv::Point(across.end(col), down.end(row)));
            if (!tile.empty()) mlnr_tile_worker(args, tile, mine);
        });
        return 0;
    });
}

int NLMRawDenoise(Out16 source, Out16 destination, int bits, bool darkens_guide) {
    INVARIANT(bits == 10 || bits == 12 || bits == 14);
    PerfTimer timer("NLMRawDenoise");
    const NlmNoise noise = noise_of_run(darkens_guide);
    log_at(2, "MLRawDenoise fNoiseVar:%.2f low_isp_gain:%.2f,fScale:%.2f,fScale1:%.2f", double(noise.fNoiseVar),
           double(noise.low_isp_gain), double(noise.fScale), double(noise.fScale1));
    const int status = guarded([&] {
        // A side below 16 makes this mask empty, which `enlarged` rejects. The 255 selects the
        // second table of weights, but with fNoiseVar1 at 0 both are equal.
        const cv::Mat1b mask(source.rows / 16 * 2, source.cols / 16 * 2, uint8_t(255));
        return Multi_Layer_Single_Frame_Denoise_MultiThread(nullptr, source, destination, bits, mask, noise,
                                                            {0, 0, 0, 0});
    });
    if (status == ok) copy_rows(destination, source);
    perf_timer_step(&timer, "Multi_Layer_Single_Frame_Denoise_MultiThread");
    return status;
}
