#pragma once

#include <cstdlib>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "desktop/playback/tests/PlaybackWorld.h"
#include "desktop/records/DiskRecordList.h"
#include "desktop/vexomodule/PlayModule.h"
#include "testkit/Testkit.h"

struct DiskPage : TestPage {
    // Builds real rows from the files found, where the base only notes their number.
    bool SetDiskRecords(std::span<const _FILE_INFO> videos, std::span<const _FILE_INFO>) override {
        CDiskRecordList found;
        found.SetDiskRecords(videos);
        rows = found.BuildRows();
        return true;
    }
};

// A recorder's disk in front of a controller whose play logic really plays. Tasks of all loops run in the
// test's own thread.
template <typename Page>
class PlayedDisk : public testing::Test {
protected:
    // The members, controller included, exist before this body runs, so the sound setting reaches
    // just code that reads it later.
    PlayedDisk() {
        ::setenv("VAULTINE_SOUND", ("virtual:" + (folder / "heard.wav").string()).c_str(), 1);
        page->controller = controller;
    }

    template <typename Condition>
    void RunUntil(Condition holds) {
        EXPECT_TRUE(testkit::waitFor([&] {
            loops.RunAll();
            return holds();
        }));
    }

    // What the tool for images says: "add", an image, and the rest.
    static std::vector<std::uint8_t> Ask(const char* what, const std::string& image,
                                         const std::string& more) {
        return testkit::outputOf(testkit::quoted(QZFS_IMAGE) + ' ' + what + ' ' + testkit::quoted(image) +
                                 ' ' + more);
    }
    // Lists its records.
    void Attach(const std::string& image, std::size_t records) {
        ::setenv("VAULTINE_DISKS", image.c_str(), 1);
        // Old rows could satisfy the wait below too early.
        page->rows.clear();
        controller->GetDisks().GetExternDiskNum(CRecorderDisks::COUNT_FOR_BROWSER);
        controller->GetDisks().SearchDiskRecord(0);
        RunUntil([&] { return page->rows.size() == records; });
    }

    // Declared first, so it is destroyed after the controller.
    const testkit::TempFolder folder;
    CStandInLoops loops;
    CAppConfig settings;
    const std::shared_ptr<Page> page = std::make_shared<Page>();
    // Must stay behind page and settings, which its initialiser uses.
    const std::shared_ptr<CPlayManagerUILogic> controller =
        CPlayManagerUILogic::CreateInstance(page, CreatePlayLogic(VEXO_MODULE::CreatePlayModule()), settings);
};
