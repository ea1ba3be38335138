/*
 * Denoises tiles in strips and compares the words bit for bit with a run whose model covers the
 * whole tile. The row count given to planned_for sets the height of a strip, while the one given
 * to Strips sets the tile, so equal numbers mean a single piece. Further tests send several tiles
 * through one Strips at once, make a thread fail to start, drive the output past its range and
 * offer models that don't fit.
 */
#include "ai/runtime/strips.h"

#include <gtest/gtest.h>

#include <future>
#include <random>

#include "ai/denoise_network.h"
#include "support/threads.h"

namespace {
constexpr int columns = 20;           // strips get the kernels of a whole tile, which small planes would not

ops::Blobs planned_for(int rows, float scale = 1) {
    return denoise_model(ops::DataType::f32, ops::Backend::cpu, rows, columns, scale);
}

// Of a noisy tile around the level of the words.
std::vector<int16_t> denoised(Strips& strips, int level) {
    std::vector<int16_t> in(strips.tile_words()), out(in.size(), -1);
    // The fixed seed gives tiles of the same size and level the same noise, without which two runs
    // could not be compared.
    std::mt19937 random(5);
    for (int16_t& word : in) word = int16_t(level + int(random() % 4000));
    EXPECT_EQ(strips.run(in.data(), out.data()), 0);
    return out;
}

std::vector<int16_t> denoised(int tile_rows, const ops::Blobs& model, int level = 8000) {
    Strips strips({own_mark, tile_rows, columns, model.graph, model.weights});
    return denoised(strips, level);
}
}

TEST(Strips, GiveTheBitsOfTheWholeTile) {
    const struct { int tile, strip; } cases[] = {
        {544, strip_rows},
        {72, 64},    // the last strip is all but the first
        {120, 48},   // more strips than a tile usually has
    };
    for (const auto [tile, strip] : cases)
        EXPECT_TRUE(denoised(tile, planned_for(strip)) == denoised(tile, planned_for(tile))) << tile << ' ' << strip;
}

TEST(Strips, TilesThatShareTheQueueKeepTheirBits) {
    const ops::Blobs model = planned_for(40);
    Strips strips({own_mark, 64, columns, model.graph, model.weights});
    constexpr int levels[] = {2000, 8000, 14000, 20000};
    std::vector<std::vector<int16_t>> alone;
    // One tile at a time, as the reference for the rounds below.
    for (const int level : levels) alone.push_back(denoised(strips, level));
    for (int round = 0; round < 20; ++round) {
        strips.rest();
        std::vector<std::future<std::vector<int16_t>>> tiles;
        for (const int level : levels)
            tiles.push_back(std::async(std::launch::async, [&strips, level] { return denoised(strips, level); }));
        for (size_t i = 0; i < tiles.size(); ++i) EXPECT_TRUE(tiles[i].get() == alone[i]) << round << ' ' << levels[i];
    }
}

TEST(Strips, AThreadThatCannotStartIsDoneWithout) {
    const ops::Blobs model = planned_for(40);
    const int running = threads_not_joined();
    fail_thread(2);
    // The temporary ends with the statement, so the threads that did start must have been joined
    // before the count below.
    EXPECT_NO_THROW(Strips({own_mark, 64, columns, model.graph, model.weights}));
    fail_thread(0);
    EXPECT_EQ(threads_not_joined(), running);
}

TEST(Strips, WhatExceedsWhiteStaysWhite) {
    // Input from 25000 up with a scale of 2 goes past 32767; the words have to stop there and not
    // wrap to negative ones.
    for (const int16_t word : denoised(8, planned_for(8, 2), 25000)) ASSERT_EQ(word, INT16_MAX);
}

TEST(Strips, RefuseAModelThatDoesNotFitTheTile) {
    const struct { int strip, tile_rows, tile_columns; } cases[] = {
        {40, 64, columns + 4}, {40, 64, -columns}, {40, 32, columns}, {40, 1 << 30, columns},
        {32, 64, columns},                       // nothing but spare rows
        {44, 64, columns}, {40, 60, columns},    // strips that don't begin at multiples of 8
    };
    for (const auto [strip, tile_rows, tile_columns] : cases) {
        const ops::Blobs model = planned_for(strip);
        EXPECT_THROW(Strips({own_mark, tile_rows, tile_columns, model.graph, model.weights}), Fault)
            << strip << ' ' << tile_rows << ' ' << tile_columns;
    }
}
