/*
 * Loads a companion library and checks that it is found by its bare name only after an address
 * inside it has told the loader which folder to look in. That address comes from the library
 * itself, so it is first loaded by its full path.
 */
#include "infra/Utils/ModuleLoader.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

namespace {

using namespace qzplay;

TEST(ModuleLoader, LooksBesideThePlayLibrary) {
    const std::string folder = std::filesystem::path(COMPANION).parent_path() / "";
    void* library = LoadDll((folder + "Companion.dll").c_str());
    ASSERT_TRUE(library);
    void* answer = DllGetProcAddress(library, "companionAnswer");
    ASSERT_TRUE(answer);

    // The companion plays the play library's part: it stands in another folder than this program.
    EXPECT_EQ(LoadModuleLibrary("Companion.dll"), nullptr);
    EXPECT_EQ(LoadDllFromModuleDir("Companion.dll"), nullptr);
    EXPECT_EQ(SetModuleInstance(answer), 1);
    EXPECT_TRUE(SetDllModuleHandle(answer));
    EXPECT_EQ(LoadModuleLibrary("Companion.dll"), library);
    EXPECT_EQ(LoadDllFromModuleDir("Companion.dll"), library);

    for (const char* name :
         {"Missing.dll", "Companion.DLL", "libCompanion.so", "", static_cast<const char*>(nullptr)}) {
        EXPECT_EQ(LoadModuleLibrary(name), nullptr);
    }
    EXPECT_EQ(DllGetProcAddress(library, "missing"), nullptr);
    // Three loads succeeded above, one by path and two by name, and each is matched by its own
    // DllFree.
    for (int loaded = 0; loaded < 3; ++loaded) EXPECT_TRUE(DllFree(library));
    EXPECT_FALSE(DllFree(nullptr));
    // The setting outlives this test, so it is taken back.
    SetModuleInstance(nullptr);
    SetDllModuleHandle(nullptr);
}

}  // namespace
