/*
 * Checks which owner the router hands a property id to, for setting and getting numbers and for
 * setting callbacks. Stub owners stand behind the router; whichever is reached leaves its name in
 * one shared static and returns 1. The test makes one call, then takes that name, which also
 * resets it, so a row can't see what the row before it left. A second test covers a value that the
 * router writes itself, without an owner.
 */
#include "qzplay/Src/PlayGraph/PropertyRouter.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

namespace {

using namespace qzplay;

class Owner : public Property {
public:
    explicit Owner(const char* name) : name_(name) {}
    int SetInt32(int, int) override { return reached(); }
    int SetDouble(int, double) override { return reached(); }
    int SetCallBack(int, AnyFunction, std::intptr_t) override { return reached(); }
    int GetInt32(int, int*) override { return reached(); }
    int GetDouble(int, double*) override { return reached(); }

    static std::string takeLast() { return std::exchange(last_, "none"); }

private:
    int reached() {
        last_ = name_;
        return 1;
    }
    // Only the pointer is kept, so the name must outlive the owner; the test passes literals.
    const char* const name_;
    static inline std::string last_ = "none";
};

TEST(PropertyRouter, SettingsReachTheirOwners) {
    Owner pushed("pushed"), decoder("decoder"), render("render"), recorder("recorder"), calls("calls"),
        audio("audio");
    // The owners are matched by position. All six have the same type, so two swapped ones would
    // still compile and only the rows below would tell.
    PropertyRouter router({&pushed, &decoder, &render, &recorder, &calls, &audio});
    int number = 0;
    double value = 0;
    const auto set = [&](int id) { return router.SetInt32(id, 3); };
    const auto get = [&](int id) { return router.GetInt32(id, &number); };
    const auto setDouble = [&](int id) { return router.SetDouble(id, 3); };
    const auto getDouble = [&](int id) { return router.GetDouble(id, &value); };
    const auto setCall = [&](int id) { return router.SetCallBack(id, nullptr, 0); };

    // An owner of "none" means that the call must reach nobody and return 0. Some rows fix which
    // owner goes first: 8359 is 0x20A7 and leads to calls, yet 0x2200, which shares the bit
    // 0x2000, leads to pushed. Others show that reading and writing differ: 2049 can be read from
    // render as a double but not set.
    const struct {
        const char* name;
        std::function<int(int)> call;
        int id;
        const char* owner;
    } cases[] = {
        {"SetInt32", set, 641, "pushed"},         {"SetInt32", set, 1154, "decoder"},
        {"SetInt32", set, 2177, "render"},        {"SetInt32", set, 0x8001, "recorder"},
        {"SetInt32", set, 8359, "calls"},         {"SetInt32", set, 0x2200, "pushed"},
        {"SetInt32", set, 0xA000, "recorder"},    {"SetInt32", set, 0x1001, "none"},
        {"SetInt32", set, 0x101, "none"},         {"GetInt32", get, 641, "pushed"},
        {"GetInt32", get, 1158, "none"},          {"SetDouble", setDouble, 16385, "audio"},
        {"SetDouble", setDouble, 2049, "none"},   {"GetDouble", getDouble, 16385, "audio"},
        {"GetDouble", getDouble, 2049, "render"}, {"GetDouble", getDouble, 1, "none"},
        {"SetCallBack", setCall, 8322, "calls"},  {"SetCallBack", setCall, 1157, "none"},
    };
    for (const auto& [name, call, id, owner] : cases) {
        const int result = call(id);
        const std::string reached = Owner::takeLast();
        EXPECT_EQ(reached, owner) << name << ' ' << id;
        EXPECT_EQ(result, reached != "none") << name << ' ' << id;
    }
}

TEST(PropertyRouter, SetsWhatTheGraphKeepsItself) {
    std::atomic<int> factor = 1;
    // No owner is given, so the setting has to succeed through the pointer alone. The factor
    // starts at 1 so that the 0 read back proves the write.
    PropertyRouter router({.intervalFactor = &factor});
    EXPECT_EQ(router.SetInt32(PropertyId::IntervalFactor, 0), 1);
    EXPECT_EQ(factor, 0);
}

}  // namespace
