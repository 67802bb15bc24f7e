/*
 * Checks that GetLangText follows the language set in CAppConfig, falls back to English or to the
 * key itself, and returns pointers that stay good after the language or the caller's buffer has
 * changed.
 */
#include "desktop/base/LangText.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "desktop/base/AppConfig.h"

namespace {

class LangText : public testing::Test {
protected:
    // The configuration is shared by all tests, so each leaves it at language 0.
    ~LangText() override { CAppConfig::GetInstance()->Language = 0; }
};

TEST_F(LangText, FollowsTheLanguage) {
    const wchar_t* const english = GetLangText(L"Cancel");
    CAppConfig::GetInstance()->Language = 1;
    EXPECT_STREQ(GetLangText(L"Cancel"), L"取消");
    EXPECT_STREQ(english, L"Cancel");
    CAppConfig::GetInstance()->Language = 7;  // there is no such table
    EXPECT_STREQ(GetLangText(L"Cancel"), L"Cancel");
    EXPECT_STREQ(GetLangText(nullptr), L"");
}

TEST_F(LangText, MissingTextIsTheKeyAndStays) {
    std::wstring key(2000, L'k');
    const wchar_t* const text = GetLangText(key.c_str());
    // The key is overwritten in place below, so a result that merely pointed into it would turn
    // into x's.
    const std::wstring before = key;
    key.assign(key.size(), L'x');
    EXPECT_EQ(text, before);
}

TEST_F(LangText, AnyThreadMayAsk) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        // All threads ask for the same missing keys, so they compete to add them. The vector's
        // destructor joins them.
        threads.emplace_back([] {
            for (int n = 0; n < 100; ++n) {
                EXPECT_STREQ(GetLangText(L"OK"), L"OK");
                const std::wstring missing = L"missing " + std::to_wstring(n);
                EXPECT_EQ(GetLangText(missing.c_str()), missing);
            }
        });
    }
}

}  // namespace
