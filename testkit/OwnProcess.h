#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>
#include <string>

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
        // Googletest shows what such a process writes to its standard error, and no failures.
        const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result.total_part_count(); ++i) {
            const testing::TestPartResult& each = result.GetTestPartResult(i);
            if (each.failed())
                std::cerr << each.file_name() << ':' << each.line_number() << ": " << each.message() << '\n';
        }
        std::_Exit(result.Failed());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
    GTEST_FLAG_SET(death_test_style, style);
}

}  // namespace testkit
