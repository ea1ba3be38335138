// The road through the GPU: the frame stays there, while kernels and the net take turns on its tiles.
#include <algorithm>

#include "ai/denoise_run.h"
#include "ai/host_tensor.h"
#include "ai/image/planes.h"
#include "platform/log.h"

namespace {
void require_step(const char* step, int status) {
    if (status) log_as(ai_denoise_tag, "%s failed = %d!\n", step, status);
    require_ok(status);
}

// The map is the frame's: each cell is looked up where it lay before the flip. Beyond the frame the strength is 0.
void fill_strength(const DenoiseRun& run, DenoiseTile tile) {
    constexpr double per_cent = 100;
    const BayerFlip flip(run.param.bayer, run.family);
    const int rows = run.burst.grid.down.cells, columns = run.burst.grid.across.cells;
    // The map has the frame's size in cells, but its rows lie as far apart as the grid is wide,
    // which is more for a frame narrower than a tile.
    const In8 map(run.param.strength_map, run.burst.height / 2, run.burst.width / 2, columns);
    const OutF plane(run.burst.strength.data(), tile_side, tile_side);
    for (int y = 0; y < tile_side; ++y)
        for (int x = 0; x < tile_side; ++x) {
            // With a flip, the cells beyond the frame come first. For a grid of 600 rows over a
            // map of 500, row 0 looks up 599 and gets 0, and row 100 looks up 499, the last of the
            // map.
            const int row = flip.rows ? rows - 1 - tile.row - y : tile.row + y;
            const int column = flip.columns ? columns - 1 - tile.column - x : tile.column + x;
            plane(y, x) = row < map.rows && column < map.cols ? float(map(row, column) / per_cent) : 0;
        }
    // The four samples of a cell share one strength, so the first plane is copied to the other
    // three.
    for (size_t k = 1; k < 4; ++k) std::copy_n(plane.data, tile_cells, plane.data + k * tile_cells);
}

Out16 as_image(const OclParam& ocl, uint16_t* samples) { return {samples, ocl.height, ocl.width}; }

// For every run anew: the gains are applied to the image in place.
void upload(const DenoiseRun& run, const OclParam& ocl, uint16_t* on_host) {
    // Shared memory is written directly and must be mapped before the flip touches it; otherwise
    // the flip goes to the host's buffer, which Ocl_WriteInput is then given.
    uint16_t* const image = ocl.svm ? ocl.input_image : on_host;
    if (ocl.svm) require_ok(Ocl_SvmMap(image, ocl));
    AIDenoise_FlipBayer(run.working, as_image(ocl, image), run.param.bayer, run.family);
    require_ok(Ocl_WriteInput(image, ocl));
}

void download(const DenoiseRun& run, const OclParam& ocl, uint16_t* on_host) {
    uint16_t* const image = ocl.svm ? ocl.output_image : on_host;
    require_ok(Ocl_ReadOutput(image, ocl));
    AIDenoise_FlipBayer(as_image(ocl, image), run.working, run.param.bayer, run.family);
    if (ocl.svm) Ocl_SvmUnmap(image, ocl);   // its failure is only logged: the frame is written, and right
}
}

int AIDenoise_SetNetIO(TarnNet* net, int tile_height, int tile_width, int model, float* second_input, float* input,
                       float* output) {
    const int32_t shape[] = {1, 4, tile_height, tile_width, 1};
    return guarded([&] {
        set_input(net, 0, {.data = input, .shape = shape});
        if (takes_strength_map(model)) set_input(net, 1, {.data = second_input, .shape = shape});
        set_output(net, 0, {.data = output, .shape = shape});
        return ok;
    });
}

int run_gpu_net(TarnNet* net) {
    const int status = Tarn_Net_Forward(net, nullptr);
    if (status) log_as(ai_denoise_tag, "Run NorTarn forward failed = %d!\n", status);
    return status;
}

void denoise_on_gpu(DenoiseRun& run) {
    TarnNet* const net = run.handle.gpu_net.net();
    float* const strength = run.burst.strength.data();
    OclParam& ocl = *run.burst.ocl;
    // Taken from the run and not from the set-up, so the frames of one burst may differ in depth
    // and gains.
    ocl.input_depth = run.param.input_depth;
    ocl.output_depth = run.param.output_depth;
    ocl.family = run.family;
    ocl.gains = run.gains;

    // Declared outside the guarded part, so that it still exists when Ocl_Finish is called after a
    // failure.
    Buffer<uint16_t> on_host;
    if (!ocl.svm) on_host = {nullptr, run.burst.grid.samples()};
    run.fail(guarded([&] {
        require_ok(AIDenoise_SetNetIO(net, tile_side, tile_side, run.handle.model, strength, nullptr, nullptr));
        upload(run, ocl, on_host.data());
        for (int i = 0; i < ocl.tile_count; ++i) {
            // Asked before each tile, so a cancelled run still completes the tile that it is on.
            require(run.goes_on(), cancelled);
            // Ocl_Pre and Ocl_Pro learn from this field which tile is meant, so it must stay the
            // same until both are done.
            ocl.tile = run.burst.grid.tile(i);
            require_step("Ocl_Pre", Ocl_Pre(ocl));
            // Refills the memory that the net was given as its second input, so it has to happen
            // before the forward run of this tile.
            if (strength) fill_strength(run, ocl.tile);
            require_ok(run_gpu_net(net));
            require_step("Ocl_Pro", Ocl_Pro(ocl));
        }
        // Only here is the result written to run.working, after the last tile; a failed or
        // cancelled loop never gets this far.
        download(run, ocl, on_host.data());
        return ok;
    }));
    if (run.status != ok) Ocl_Finish(ocl);
}
