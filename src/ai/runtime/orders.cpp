/*
 * Lets the environment variable neuron_orders change what a runtime does: refuse to start, copy
 * its input to its output, clear a channel or fail a run. Each instance reads the words once, when
 * it is made. Runs are counted over all instances together, and the count starts anew when one is
 * made while no other is alive.
 */
#include "ai/runtime/orders.h"

#ifndef NORVALE_ON_PHONE
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <sstream>

namespace {
std::atomic<int> instances{0}, runs{0};
}

Orders::Orders() {
    const char* const orders = std::getenv("neuron_orders");
    std::istringstream words(orders ? orders : "");
    for (std::string word; words >> word;) {
        const int number = std::atoi(word.c_str() + std::min(word.find('=') + 1, word.size()));
        require(word != "refuse", tarn_unsupported);
        if (word == "identity") identity_ = true;
        if (word.starts_with("clear=")) cleared_channel_ = number;
        if (word.starts_with("fail=")) failing_run_ = number;
    }
    // Counted last, since a refusal throws above and no destructor would then count it back.
    if (instances++ == 0) runs = 0;
}

Orders::~Orders() { --instances; }

int Orders::run(Strips& strips, const int16_t* in, int16_t* out) const {
    if (++runs == failing_run_) return tarn_no_data;
    if (identity_) std::copy_n(in, strips.tile_words(), out);
    else if (const int status = strips.run(in, out)) return status;
    // With clear=1, words 1, 5, 9 and so on become 0.
    if (cleared_channel_ >= 0)
        for (size_t i = size_t(cleared_channel_); i < strips.tile_words(); i += tile_channels) out[i] = 0;
    return tarn_ok;
}
#endif
