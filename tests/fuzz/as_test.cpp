// Keeps a fuzzer alive between its runs: a starting case that is refused early would lead it nowhere.
#include <gtest/gtest.h>

#include "fuzzer.h"

TEST(Fuzzer, StartingCasesRunToTheirEnd) {
    const std::vector<StartingCase> cases = starting_cases();
    EXPECT_FALSE(cases.empty());
    for (const StartingCase& c : cases) EXPECT_EQ(try_input(c.input), 0) << c.name;
}
