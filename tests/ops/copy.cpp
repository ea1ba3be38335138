/*
 * Checks the conversion between halves and floats, then copies between tensor views stepped in
 * many ways. The conversion tests take their values from the bit patterns of a half and compare
 * the array functions with conversions of single values. The copy test fills a source with small
 * whole numbers, copies a permuted view of it to a dense target and compares the two place by
 * place.
 */
#include "ops/frame/copy.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

using namespace ops;

TEST(Halves, WidenAndNarrowToThemselves) {
    std::vector<Half> all(65536), back(all.size());
    for (size_t i = 0; i < all.size(); ++i) all[i].bits = uint16_t(i);
    std::vector<float> wide(all.size());
    widen(all.data(), wide.data(), 65533);                      // with a rest
    widen(&all[65533], &wide[65533], 3);
    narrow(wide.data(), back.data(), 65536);
    // NaNs only have to stay NaNs, as they equal nothing, not even themselves; infinities and both
    // zeros must keep their bits.
    for (size_t i = 0; i < all.size(); ++i)
        if ((i & 0x7fff) > 0x7c00)
            ASSERT_TRUE(std::isnan(wide[i]) && std::isnan(float(all[i])) && std::isnan(float(back[i])));
        else ASSERT_TRUE(back[i].bits == i && wide[i] == float(all[i])) << i;
}

TEST(Halves, RoundAlikeOnBothSidesOfEveryTie) {
    std::vector<float> values;
    for (uint16_t bits = 0; bits < 0x7c00; ++bits) {
        // The pattern after 0x7bff is infinity, which gives no midpoint, so 65536 takes its place:
        // the last tie is (65504 + 65536) / 2 = 65520.
        const float next = bits == 0x7bff ? 65536 : half_to_float(uint16_t(bits + 1));
        const float tie = (half_to_float(bits) + next) / 2;
        for (const float v : {std::nextafter(tie, 0.0f), tie, std::nextafter(tie, INFINITY)})
            values.insert(values.end(), {v, -v});
    }
    std::vector<Half> narrowed(values.size());
    narrow(values.data(), narrowed.data(), std::ssize(values));
    for (size_t i = 0; i < values.size(); ++i) ASSERT_EQ(narrowed[i].bits, tarn_float_to_half(values[i])) << values[i];
}

namespace {
template <class From, class To> void expect_every_order(const Shape& shape) {
    std::vector<From> source(shape.elements());
    // Values end at 250, so bytes and halves hold them exactly; 13 and 251 share no factor, so 251
    // elements in a row all differ.
    for (size_t i = 0; i < source.size(); ++i) source[i] = From(float(i * 13 % 251));
    const TensorView whole = TensorView{source.data(), type_of<From>, shape}.dense();
    std::array order = {dim_n, dim_c, dim_h, dim_w, dim_d};
    int turn = 0;
    do {
        // Turns 1, 4, 7 and so on are copied; continue still runs the loop's condition, which
        // moves on to the next order. Turn 4 goes backwards, turn 10 repeats a row.
        if (++turn % 3 != 1) continue;
        // Now and then backwards, or repeating one place.
        const TensorView stepped = turn % 4 == 0   ? whole.part(dim_w, shape.w - 1, shape.w, -1)
                                   : turn % 5 == 0 ? whole.part(dim_h, 1, shape.h, 0)
                                                   : whole;
        const ViewOf<From> from = stepped.permuted(order);
        std::vector<To> target(source.size());
        const ViewOf<To> to = TensorView{target.data(), type_of<To>, from.shape}.dense();
        copy(from, to);
        // Mismatches are counted because an ASSERT inside the lambda would only leave the lambda.
        int wrong = 0;
        each_run([&](int n, int c, int y, int z, int) {
            for (int x = 0; x < to.shape.w; ++x)
                wrong += float(*to.at(n, c, y, x, z)) != float(*from.at(n, c, y, x, z));
        }, to, TensorView{});                                   // row by row
        ASSERT_EQ(wrong, 0) << "turn " << turn;
    } while (std::ranges::next_permutation(order).found);
}
}

TEST(Copy, FollowsAnySteps) {
    for (const Shape& shape : {Shape{2, 20, 4, 68, 1}, Shape{2, 3, 5, 19, 3}}) {      // tiles with a rest; all odd
        expect_every_order<float, float>(shape);
        expect_every_order<Half, Half>(shape);
        expect_every_order<uint8_t, uint8_t>(shape);
        expect_every_order<float, uint8_t>(shape);
        expect_every_order<uint8_t, Half>(shape);
    }
}
