// What OpenCL's movers do beyond the table of operators.
#include "../open_net.h"
#include "../plain.h"
#include "../test_net.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/operators.h"
#include "pool.h"
#include "runs.h"
#include "support/opencl.h"

// The sums come between the last reading of x under its own name, and that under the other.
TEST(OpenClMoves, AReshapeThatKeepsPlanesSharesItsInputsMemory) {
    NEEDS_OPENCL();
    const ClReference runtime;
    constexpr Shape odd = {2, 4, 6, 6};
    NetBuilder b;
    const Tensor x = b.input(odd), other = b.input({1, 8, 6, 6}), renamed = reshape(b, x, {1, 8, 6, 6});
    // If the plan overlooked that both names mean one piece of memory, it could take x as finished
    // and give its buffer to one of these sums. The last layer would then add a sum where it wants
    // x.
    const Tensor twice = eltwise(b, {other, other}, Combine::sum), thrice = eltwise(b, {twice, other}, Combine::sum);
    b.output(eltwise(b, {renamed, thrice}, Combine::sum));
    OpenNet opened(b.finish(Backend::opencl));
    ASSERT_EQ(opened.status, 0);
    // The batch of 2 × 4 planes becomes 1 × 8 planes in the same order, so no element has to move
    // and a new name is enough.
    EXPECT_EQ(tensor_at(opened.net, renamed.place).slot, tensor_at(opened.net, x.place).slot);
    const std::vector<float> first = whole_numbers(odd.elements(), 1), second = whole_numbers(odd.elements(), 2);
    std::vector<float> wanted = first;
    // The chain adds the second input three times. Whole numbers keep the sums exact, so no
    // tolerance is needed.
    for (size_t i = 0; i < wanted.size(); ++i) wanted[i] += 3 * second[i];
    EXPECT_EQ(opened.run({first, second}), wanted);
}

TEST(OpenClMoves, SliceCutsEveryAxisOfAVolumeAndCopiesASinglePiece) {
    NEEDS_OPENCL();
    const ClReference runtime;
    for (const Dimension axis : {dim_n, dim_c, dim_d, dim_h, dim_w})
        for (const int pieces : {1, 10}) {
            Shape shape = {2, 3, 2, 5, 3};
            // Ten pieces are then one element thick each, while a single piece is the whole axis.
            shape[axis] = 10;
            Plain values(shape);
            values.data = whole_numbers(values.shape.elements(), 1);
            NetBuilder b;
            const std::vector<Tensor> all = split(b, b.input(values.shape), axis, pieces);
            const Tensor last = all.back();
            b.output(last);
            const Plain wanted = Plain(b.shape(last)).fill([&](int n, int c, int y, int x, int z) {
                Shape at = {n, c, y, x, z};
                // Where the last piece begins: at 9 with ten pieces of one element, and at 0 with
                // a single piece.
                at[axis] += pieces - 1;
                return values(at.n, at.c, at.h, at.w, at.d);
            });
            EXPECT_EQ(OpenNet(b.finish(Backend::opencl)).run({values.data}), wanted.data) << axis << ' ' << pieces;
        }
}

// The builder takes that record for a crop. It reads the first two axes, here 3 and none, as a corner.
TEST(OpenClMoves, AStridedSliceMayNameTheRecordOfACrop) {
    NEEDS_OPENCL();
    NetBuilder b;
    b.output(strided_slice(b, b.input({1, 1, 2, 6}), {{dim_w, 0, 2}}));
    Blobs model = b.finish(Backend::opencl);
    // As a slice from 0 to 2 the net would give 0, 1, 10 and 11. Under the crop's record the same
    // parameters mean a corner at column 3, while the output keeps its width of 2: 3 and 4, then
    // 13 and 14.
    state_word(*graph_of(model), 0, 0) = named_by_id | op_crop.opencl[0]->record.id;
    EXPECT_EQ(OpenNet(model).run({{0, 1, 2, 3, 4, 5, 10, 11, 12, 13, 14, 15}}), (std::vector<float>{3, 4, 13, 14}));
}

// Our builder writes 1, and others the default.
TEST(OpenClMoves, AShuffleMayBeStoredWithAnyDivisor) {
    NEEDS_OPENCL();
    for (const uint32_t divisor : {0, 1, 2}) {
        NetBuilder b;
        b.output(shuffle_channel(b, b.input({1, 4}), 2));
        Blobs model = b.finish(Backend::opencl);
        // The order 1, 3, 2, 4 comes from the two groups alone, so the stored divisor must make no
        // difference, not even as 0.
        parameter(*graph_of(model), 0, 48) = divisor;
        EXPECT_EQ(OpenNet(model).run({{1, 2, 3, 4}}), (std::vector<float>{1, 3, 2, 4})) << divisor;
    }
}

// Pitches stay those of the plan, so they no longer follow from the shape.
TEST(OpenClMoves, ASmallerInputGivesWhatANetOfItsSizeDoes) {
    NEEDS_OPENCL();
    const ClReference runtime;
    // Lambdas without captures turn into plain function pointers, so one table can hold them all.
    // The second reshape has fixed sides and leaves the channels to be worked out: 720 elements
    // give 6 of them, and the small input's 240 give 2.
    Tensor (*const layers[])(NetBuilder&, Tensor) = {
        [](auto& b, auto x) { return reshape(b, x, {1, -1, 0, 0}); },
        [](auto& b, auto x) { return reshape(b, x, {1, -1, 6, 20}); },
        // Its rows shrink to one element.
        [](auto& b, auto x) { return squeeze(b, unsqueeze(b, strided_slice(b, x, {{dim_w, 0, 20, 10}}), 0), 0); },
        [](auto& b, auto x) { return flatten(b, x); },
        [](auto& b, auto x) { return split(b, x, dim_w, 2)[1]; },
        [](auto& b, auto x) { return tile(b, x, {1, 2, 2, 3}); },
        [](auto& b, auto x) { return permute(b, x, {dim_n, dim_w, dim_c, dim_h}); },
        [](auto& b, auto x) { return transpose(b, x, {0, 1, 3, 2}); },
        [](auto& b, auto x) { return pad(b, x, {.pad = 1, .mode = BorderMode::reflect}); },
        [](auto& b, auto x) { return interleave(b, {x, x, x}); },
        [](auto& b, auto x) { return space_to_batch(b, x, 2); },
        [](auto& b, auto x) { return upsample(b, x, 2); },
    };
    constexpr Shape large = {2, 3, 6, 20}, small = {2, 3, 4, 10};
    for (const auto& layer : layers) {
        // Both nets run at the small shape and differ only in the shape they were planned for. The
        // one planned large keeps wider pitches, so a mover that derives them from the current
        // shape would read from the wrong places.
        const auto result_if_planned_for = [&](const Shape& planned) {
            NetBuilder b;
            b.output(layer(b, b.input(planned)));
            OpenNet opened(b.finish(Backend::opencl));
            // Gaps and unused rows then hold NaN. As NaN equals nothing, not even itself, the
            // comparison below fails even if both nets pick it up in the same place.
            fill_pool_with_nan(opened.net);
            const std::vector<float> result = run_at(opened, small);
            EXPECT_EQ(opened.status, 0) << &layer - layers;
            return result;
        };
        EXPECT_EQ(result_if_planned_for(large), result_if_planned_for(small)) << &layer - layers;
    }
}
