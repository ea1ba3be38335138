// What libFuzzer calls. Its own changes insert and erase bytes, which no record survives: ours replace words.
#include <algorithm>
#include <bit>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>

#include "fuzzer.h"

namespace {
// A number that records often hold, one at which arithmetic breaks, or one close to `word` or to `other`.
uint32_t changed(uint32_t word, uint32_t other, std::minstd_rand& random) {
    constexpr float floats[] = {0.001f, 0.5f, 1, -1, 3, 127, 1e4f, 1e30f, -1e30f, 1e-30f, INFINITY, NAN};
    const auto below = [&](size_t end) { return uint32_t(random() % end); };
    switch (below(12)) {
    case 0: case 1: case 2: return below(9);
    case 3: return below(140);
    case 4: return -1 - below(8);
    case 5: case 6: return word + below(9) - 4;
    case 7: return (1u << below(32)) - below(2);
    case 8: return word ^ 1u << below(32);
    case 9: return std::bit_cast<uint32_t>(floats[below(std::size(floats))]);
    case 10: return std::bit_cast<uint32_t>(std::ldexp(std::bit_cast<float>(word), int(below(17)) - 8));
    default: return other;
    }
}
}

extern "C" {
int LLVMFuzzerInitialize(int*, char***) {
    std::filesystem::create_directories(CORPUS);
    size_t number = 0;
    for (const StartingCase& c : starting_cases())
        std::ofstream(CORPUS "/start_" + std::to_string(number++), std::ios::binary)
            .write(reinterpret_cast<const char*>(c.input.data()), std::streamsize(c.input.size()));
    return 0;
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    return try_input(std::as_bytes(std::span(data, size))) == not_tried ? -1 : 0;      // -1: not kept
}

size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t, unsigned seed) {
    std::minstd_rand random(seed);
    const size_t records = std::min(size, record_bytes(std::as_bytes(std::span(data, size))));
    const size_t words = (random() % 16 ? records : size) / sizeof(uint32_t);
    if (!words) return size;
    const auto read = [&](size_t i) { return record_at_start<uint32_t>(std::as_bytes(std::span(data + 4 * i, 4))); };
    do {                                      // most words are of no consequence alone
        const size_t place = random() % words;
        const uint32_t word = changed(read(place), read(random() % words), random);
        std::memcpy(data + 4 * place, &word, sizeof word);
    } while (random() % 4);
    return size;
}
}
