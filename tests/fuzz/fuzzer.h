// What a fuzzer consists of. An input is a run of 32-bit words, and keeps its length when it is changed.
//
//     scripts/fuzz.sh model 900       # changes the starting cases at random for 900 s, under the sanitizers
//
// In all other builds the same program is a test, which runs the starting cases as they are.
#pragma once
#include <cstddef>
#include <cstring>
#include <span>
#include <string>
#include <vector>

using Input = std::span<const std::byte>;

struct StartingCase {
    std::string name;
    std::vector<std::byte> input;
};
std::vector<StartingCase> starting_cases();

// Hands the input to the library as a careful caller would. Returns the first status that isn't 0.
int try_input(Input input);
constexpr int not_tried = -1;        // malformed, or it would take too much memory

// So many of its first bytes are records. The rest are plain numbers, and less often worth a change.
size_t record_bytes(Input input);

template <class Record> std::vector<std::byte> bytes_of(const Record& record) {
    const Input bytes = std::as_bytes(std::span(&record, 1));
    return {bytes.begin(), bytes.end()};
}

// Zeros where the input is too short.
template <class Record> Record record_at_start(Input input) {
    Record record = {};
    if (input.size() >= sizeof record) std::memcpy(&record, input.data(), sizeof record);
    return record;
}
