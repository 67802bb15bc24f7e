/*
 * Puts a shell script named xdg-open first in PATH and checks what ShellOpen hands to it. The
 * result is 1 once the program has begun, even if it then fails, which the callback tells later.
 * It is 0 for an empty path or when there is no program to start.
 */
#include "desktop/base/KWSystem.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

namespace {

using KW_SOFT_BASE::CKWSystem;

// Runs with an `xdg-open` of its own, which writes down what it was given.
using KWSystem = testkit::QtTest;

TEST_F(KWSystem, OpensAPathOrTellsThatItCannot) {
    namespace fs = std::filesystem;
    const testkit::TempFolder folder;
    const std::string program = folder / "xdg-open";
    // The words go to a .tmp file that is then renamed, so the loop below can't read half of them.
    // $FOR_THIS_PROGRAM has no quotes: if the variable got through, "alone" would be one more
    // line.
    std::ofstream(program)
        << "#!/bin/sh\nfor word in \"$@\" $FOR_THIS_PROGRAM; do echo \"$word\"; done >\"$0.tmp\"\n"
           "mv \"$0.tmp\" \"$0.words\"\n";
    fs::permissions(program, fs::perms::owner_all);
    const std::string pathBefore = std::getenv("PATH");
    ::setenv("PATH", (folder.path().string() + ":" + pathBefore).c_str(), 1);
    ::setenv("FOR_THIS_PROGRAM", "alone", 1);  // as it does with some of Qt's variables

    EXPECT_EQ(CKWSystem::ShellOpen("/records/Operation Manual\"; touch $(id) & .pdf"), 1);
    std::string words;
    // While the file is missing, words stays empty and the loop goes on. With '\0' as delimiter,
    // getline takes the whole file, line ends included.
    while (words.empty()) {
        CKWSystem::Sleep(10);
        std::getline(std::ifstream(program + ".words"), words, '\0');
    }
    EXPECT_EQ(words, "/records/Operation Manual\"; touch $(id) & .pdf\n");
    // It begins, and finds no program for the file.
    std::ofstream(program) << "#!/bin/sh\nexit 3\n";
    bool isRefused = false;
    EXPECT_EQ(CKWSystem::ShellOpen("/records", [&] { isRefused = true; }), 1);
    runUntil([&] { return isRefused; });
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    ::setenv("PATH", folder.path().c_str(), 1);
    fs::remove(program);
    // PATH now names only the folder from which the script has just been removed.
    EXPECT_EQ(CKWSystem::ShellOpen("/records"), 0);
    ::setenv("PATH", pathBefore.c_str(), 1);
    EXPECT_EQ(CKWSystem::ShellOpen(""), 0);
}

}  // namespace
