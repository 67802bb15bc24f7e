#pragma once

#include <gtest/gtest.h>

#include <cstdlib>

namespace testkit {

// Runs a part of a test in a process that ends with it. Libraries for desktops stay loaded, keep their screen
// open and remember settings; no other test shall meet them. The test begins anew there: what comes before
// this part runs in both processes.
template <typename Part>
void inOwnProcess(Part part) {
    const std::string style = GTEST_FLAG_GET(death_test_style);
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [&part] {
        part();
        std::_Exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
    GTEST_FLAG_SET(death_test_style, style);
}

}  // namespace testkit
