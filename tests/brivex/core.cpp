/*
 * Runs a two-frame burst at a given verbosity and checks the text on stdout, which is nothing at
 * 0, values at 1 and a tree of times at 2, and that a null parameter block ends the process.
 */
#include "brivex/core.h"

#include <gtest/gtest.h>

#include "shots.h"

namespace {
std::string printed_by_a_run(int verbose) {
    Shots shots({.count = 2, .size = {340, 340}});
    shots.md.verbose = verbose;
    shots.md.stepmask = step_fusion | step_ai_denoise | step_tone;
    shots.md.idxref = 1;
    testing::internal::CaptureStdout();
    EXPECT_EQ(qm_brivex_run(&shots.md), 0);
    return testing::internal::GetCapturedStdout();
}

// Each search starts where the last piece began, not behind it, so neighbouring pieces may
// overlap, but a piece given twice would match the same place.
testing::AssertionResult in_this_order(const std::string& text, std::initializer_list<const char*> pieces) {
    size_t at = 0;
    for (const char* piece : pieces)
        if ((at = text.find(piece, at)) == text.npos) return testing::AssertionFailure() << piece << " in\n" << text;
    return testing::AssertionSuccess();
}
}

TEST(BrivexLog, TellsItsValuesOrItsTimesOnRequest) {
    EXPECT_EQ(printed_by_a_run(0), "");

    const std::string values = printed_by_a_run(1);
    EXPECT_TRUE(in_this_order(values, {"         verbose = 1\n", "        input[0] = 340x340, step 680, paf ",
                                       "ispgain = 1.000000\n", "croprect: 336×336+3+3\n", "idxref = 1\n", "dgain = "}));
    EXPECT_EQ(values.find("├─"), values.npos);

    const std::string times = printed_by_a_run(2);
    EXPECT_TRUE(in_this_order(times, {"├─0", "brivex camera\n│ ├─0", "prepare\n│ ├─1", "│ ├─8", "normalize\n├─1",
                                      "brivex implement\n├─2", "ai denoise\n│ ├─0", "scale\n├─4", "├─5", "clip\n"}));
    EXPECT_EQ(times.find(" = "), times.npos);
}

TEST(BrivexLog, ABrokenInvariantEndsTheProcessWithItsLine) {
    // The call runs in a child process, whose stderr is matched. The points in the pattern stand
    // for any character and so cover the brackets.
    EXPECT_DEATH(qm_brivex_run(nullptr), "Error Assertion failed .-215.: .QM_Assert failed: md. in , file , line -1");
}
