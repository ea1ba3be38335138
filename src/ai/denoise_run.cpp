/*
 * Takes one frame through the denoise network. AIDenoise_Process checks what the caller hands
 * over, and AIDenoise_Run chooses the order of colours and the gains, enlarges a frame that is
 * smaller than the grid and sends it down the GPU or the NPU road. The workers on that road share
 * the run's status: goes_on asks before each tile whether to continue, fail records why not, and
 * the status is what the caller gets back.
 */
#include "ai/denoise_run.h"

#include <algorithm>

#include "common/parallel.h"
#include "platform/log.h"

bool DenoiseRun::goes_on() {
    // Held during the callback too, so that the workers enter it one at a time. The status is
    // tested first: once a run has ended, the callback isn't asked again.
    const std::lock_guard lock(asking);
    if (status == ok && cancel_callback && cancel_callback(0, nullptr, cancel_user_data) == cancelled) {
        log_as(ai_denoise_tag, "QAD POINT MERR_USER_CANCEL==True\n");
        status = cancelled;
    }
    return status == ok;
}

void DenoiseRun::fail(int failure) {
    int none = ok;
    // Only ok is replaced, so a later failure is dropped. The exchange writes the status it found
    // into none, which is why that is a variable.
    status.compare_exchange_strong(none, failure);
}

// Orders 0 to 3 are plain and 4 to 7 quad; between the two kinds nothing is reversed. Reversing an
// even side swaps the two rows or columns of a cell. From order 3 to 1, red goes from row 1 to row
// 0 and stays in column 0: only the rows are reversed.
BayerFlip::BayerFlip(int order, int target) {
    constexpr int red_row[] = {1, 0, 0, 1}, red_column[] = {1, 0, 1, 0};   // of each AIDenoiseBayer
    const bool same_kind = order / 4 == target / 4;
    rows = same_kind && red_row[order % 4] != red_row[target % 4];
    columns = same_kind && red_column[order % 4] != red_column[target % 4];
}

// The two images must not overlap: with reversed rows, the lower half would be read after it had
// been overwritten.
void AIDenoise_FlipBayer(In16 source, Out16 destination, int order, int target) {
    const BayerFlip flip(order, target);
    for (int y = 0; y < source.rows; ++y) {
        const auto from = source.row(flip.rows ? source.rows - 1 - y : y);
        const auto to = destination.row(y).begin();
        if (flip.columns) std::reverse_copy(from.begin(), from.end(), to);
        else std::copy(from.begin(), from.end(), to);
    }
}

namespace {
// Continues a frame to the right and downwards by its mirror image. Whole cells are mirrored: their colours stay in
// place. A small frame is mirrored back and forth.
void extend(In16 frame, Out16 larger, int cell) {
    // With side 6 and cell 2 there are 3 cells: position 7 lies in cell 3, which mirrors to cell
    // 2, and becomes 2 * 2 + 1 = 5. Position 12 starts over at 0. The side must hold at least one
    // cell, since their number is a divisor.
    const auto mirrored = [&](int at, int side) {
        const int cells = side / cell, i = at / cell % (2 * cells);
        return (i < cells ? i : 2 * cells - 1 - i) * cell + at % cell;
    };
    for (int y = 0; y < larger.rows; ++y)
        for (int x = 0; x < larger.cols; ++x) larger(y, x) = frame(mirrored(y, frame.rows), mirrored(x, frame.cols));
}

int AIDenoise_Run(AIDenoiseHandle& handle, const AIDenoiseParam& param, Out16 frame, VrlCancelCallback cancel_callback,
                  void* cancel_user_data) {
    const DenoiseGrid& grid = handle.burst->grid;
    const bool green_first = sees_green_first(handle.model);
    // A model that sees green first gets plain GRBG even for a quad sensor. The gains below follow
    // the same choice, one for each sample of the cell.
    const AIDenoiseBayer family = green_first ? ai_grbg : param.bayer > ai_gbrg ? ai_quad_rggb : ai_rggb;

    Buffer<uint16_t> extended;
    Out16 working = frame;
    if (frame.rows < grid.height() || frame.cols < grid.width()) {
        extended = {nullptr, grid.samples()};
        // Only a view: extended owns the samples and has to live until they are copied back.
        working = Out16(extended.data(), grid.height(), grid.width());
        extend(frame, working, family == ai_quad_rggb ? 4 : 2);
    }

    const float r = param.red_gain, g = param.green_gain, b = param.blue_gain;
    DenoiseRun run{.handle = handle, .burst = *handle.burst, .param = param, .working = working, .family = family,
                   .gains = green_first ? std::array{g, r, b, g} : std::array{r, g, g, b},
                   .cancel_callback = cancel_callback, .cancel_user_data = cancel_user_data};
    if (handle.work_mode == handle.on_gpu) denoise_on_gpu(run);
    else denoise_on_npu(run);
    // Only the top left part is the caller's frame. After a failure it isn't copied, so the frame
    // stays as it came.
    if (extended && run.status == ok) copy_rows(working.part({{}, frame.size()}), frame);
    return run.status;
}
}

int AIDenoise_Process(AIDenoiseHandle* handle, const AIDenoiseParam* param, uint16_t* frame,
                      VrlCancelCallback cancel_callback, void* cancel_user_data) {
    return guarded([&] {
        // Without a handle there is nothing to do, which counts as success. The braces make it an
        // int, as both returns of the lambda need one type.
        if (!handle) return int{ok};
        require(handle->burst, not_set_up);
        // Depth 0 would make the white level 0, by which the tone tables divide. Depth 16 gives
        // 65535, the last entry of a table.
        const auto possible = [](uint32_t depth) { return depth >= 1 && depth <= 16; };
        require(frame && possible(param->input_depth) && possible(param->output_depth), bad_argument);
        // The grid was laid out for the size given at set-up, so another size needs another
        // set-up.
        require(param->height == handle->burst->height && param->width == handle->burst->width, bad_argument);
        require(param->bayer >= ai_bggr && param->bayer <= ai_quad_gbrg, bad_argument);
        // A quad order repeats every 4 samples, so both sides must consist of whole groups of 4.
        require(param->bayer <= ai_gbrg || (param->height % 4 == 0 && param->width % 4 == 0), bad_argument);
        require(param->strength_map || !takes_strength_map(handle->model), bad_argument);
        const Out16 samples(frame, param->height, param->width);
        return AIDenoise_Run(*handle, *param, samples, cancel_callback, cancel_user_data);
    });
}
