// Two recorders with the same channels and times: what is taken along of one never costs anything of the
// other. The controller works with the play logic that really plays; tasks of all loops run in the test's own
// thread.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <map>

#include "desktop/playback/tests/PlayedDisk.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

struct SavingPage : DiskPage {
    void SetExportPercent(int, int value) override { result = value; }
    void SetExportName(int, const std::wstring& path) override { name = Utf8(path); }

    int result = 0;
    std::string name;
};

class TwoRecorders : public PlayedDisk<SavingPage> {
protected:
    TwoRecorders() {
        std::filesystem::create_directory(folder / "saved");
        page->folder = testkit::wide(folder / "saved/");
    }

    // The disk of a recorder with this clip at nine o'clock. Gives what the disk says that the record is.
    Bytes AttachClip(const char* clip) {
        const std::string image = folder / clip;
        Ask("format", image, "--size 3G");
        Ask("add", image,
            testkit::quoted(testkit::clip(clip)) +
                " --channel 1 --type 0 --start 2024-03-15T09:00:00 --end 2024-03-15T10:00:00");
        Attach(image, 1);
        return Ask("cat", image, "0/" + std::to_string(page->rows.at(0).firstCluster));
    }

    // Gives the file that came of it, which the user was told.
    std::string Save(int format) {
        settings.VideoFormat = format;
        controller->GetTakeAlong().DownloadRecord(page->folder, page->rows);
        return WaitForFile();
    }
    // The second and the third second.
    std::string Cut() {
        const std::uint32_t nine = KW_SOFT_BASE::CKWDateTime::MakeTime(2024, 3, 15, 9, 0, 0);
        settings.VideoFormat = 0;
        controller->PlaySelectedRecords(0, ChooseRecords(page->rows, {0}), 0, 0);
        RunUntil([&] { return controller->IsWindowPlaying(0) && page->times.contains(0); });
        controller->GetTakeAlong().SelectCutTimeRange();
        controller->GetTakeAlong().SetCutMark(nine + 1, 0);
        controller->GetTakeAlong().SetCutMark(nine + 2, 1);
        controller->GetTakeAlong().CutRecord(0);
        controller->CloseAllChannel();
        return WaitForFile();
    }
    std::string WaitForFile() {
        RunUntil([&] { return controller->IsAtRest(); });
        EXPECT_EQ(std::exchange(page->result, 0), VEXO_MODULE::DOWNLOAD_DONE);
        return std::exchange(page->name, "");
    }
};

TEST_F(TwoRecorders, AreTakenAlongIntoOneFolder) {
    std::map<std::string, Bytes> records, cuts;
    std::map<std::string, std::vector<std::string>> films;
    for (const auto& [clip, pictures] :
         {std::pair{"plain.zav", "plain.h264"}, {"camera1.zav", "camera.h264"}}) {
        const Bytes record = AttachClip(clip);
        for (int time = 0; time < 2; ++time) {
            records[Save(0)] = record;
            films[Save(1)] = testkit::pictureSums(testkit::clip(pictures));
            cuts[Cut()] = record;
        }
    }
    EXPECT_EQ(records.size(), 4u);
    EXPECT_EQ(films.size(), 4u);
    EXPECT_EQ(cuts.size(), 4u);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "saved"), {}), 12);
    for (const auto& [file, record] : records) EXPECT_TRUE(testkit::readFile(file) == record) << file;
    for (const auto& [file, pictures] : films) EXPECT_EQ(testkit::pictureSums(file), pictures) << file;
    for (const auto& [file, record] : cuts) {
        const Bytes cut = testkit::readFile(file);
        EXPECT_TRUE(!cut.empty() && !std::ranges::search(record, cut).empty()) << file;
    }
}

// What is cut out of a record in the target folder doesn't take its place, either.
TEST_F(TwoRecorders, KeepTheRecordThatIsCut) {
    const std::string source = folder / "saved/Cut0_20240315090001_20240315090002.zav";
    const Bytes record = testkit::readFile(testkit::clip("plain.zav"));
    testkit::writeFile(source, record);
    page->rows.resize(1);
    page->rows[0].location = std::make_shared<std::wstring>(KW_SOFT_BASE::FromUtf8(source));
    EXPECT_EQ(Cut(), folder / "saved/Cut0_20240315090001_20240315090002[1].zav");
    EXPECT_TRUE(testkit::readFile(source) == record);
}

}  // namespace
