#include <gtest/gtest.h>

// The main function of all tests.
int main(int argc, char** argv) {
    // Death tests run in a process of their own, begun anew: in a mere copy of this one, the threads that
    // other tests have begun are missing, and what they held stays held for ever.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
