/*
 * Checks the registry behind findWindow with fake windows: what it finds, what it forgets, and
 * that it keeps no reference to a window that was replaced or unregistered.
 */
#include "platform/window.h"

#include <gtest/gtest.h>

namespace {

class FakeWindow : public platform::Window {
public:
    explicit FakeWindow(bool alive) : alive_(alive) {}
    bool alive() const override { return alive_; }
    bool post(unsigned int, std::uintptr_t, std::intptr_t) override { return alive_; }

private:
    bool alive_;
};

TEST(Window, IsFoundWhileItIsRegisteredAndAlive) {
    const auto first = std::make_shared<FakeWindow>(true);
    EXPECT_EQ(platform::findWindow(7), nullptr);
    platform::registerWindow(7, first);
    EXPECT_EQ(platform::findWindow(7), first);
    EXPECT_EQ(platform::findWindow(8), nullptr);

    // A dead window takes the place of the first one, whose count falls back to the test's own
    // reference.
    platform::registerWindow(7, std::make_shared<FakeWindow>(false));
    EXPECT_EQ(platform::findWindow(7), nullptr);
    EXPECT_EQ(first.use_count(), 1);

    platform::registerWindow(7, first);
    platform::unregisterWindow(7);
    // Unregistering a handle that is no longer there does nothing.
    platform::unregisterWindow(7);
    EXPECT_EQ(platform::findWindow(7), nullptr);
    EXPECT_EQ(first.use_count(), 1);
}

}  // namespace
