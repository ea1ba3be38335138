// Runs the rows of every parallel loop on this thread, in a shuffled order, while it lives.
#pragma once
#include "common/parallel.h"

struct ShuffledRows {
    ShuffledRows() { shuffled_rows_seed = 7; }
    ~ShuffledRows() { shuffled_rows_seed = 0; }
};
