#include "qzplay/Src/MediaTool/PreRecord.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <vector>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace qzplay {
namespace {

TEST(PreRecord, HoldsWhatWasBeforeItsStart) {
    constexpr int kGroup = 5;
    const testkit::TempFolder folder;
    CPreRecord record(7);
    const auto write = [&](int from, int to) {
        for (int number = from; number < to; ++number) {
            const std::vector<std::uint8_t> bytes(100, static_cast<std::uint8_t>(number));
            SP_FRAME_INFO frame;
            frame.type = FrameType::Video;
            frame.subType = number % kGroup == 0 ? VideoSubType::Key : VideoSubType::Predicted;
            frame.frame = bytes.data();
            frame.frameLength = static_cast<int>(bytes.size());
            record.Write(frame);
        }
    };
    EXPECT_EQ(record.End(), 0) << "nothing had begun";
    const auto path = folder / "record.zav";
    const struct {
        const char* name;
        int before, after;  // pictures, the first of which is number 3
        int first;          // in the file
    } cases[] = {{"ring is not full", 12, 20, 5}, {"ring went round", 48, 60, 35}, {"none before", 3, 20, 5}};
    for (const auto& [name, before, after, first] : cases) {
        SCOPED_TRACE(name);
        ASSERT_EQ(record.Keep(5, (folder / "ring").string()), 1);  // three groups
        write(3, before);
        ASSERT_EQ(record.Begin(path.string()), 1);
        write(before, after);
        EXPECT_EQ(record.End(), 1);
        const auto bytes = testkit::readFile(path);
        ASSERT_EQ(bytes.size(), static_cast<std::size_t>(after - first) * 100);
        for (std::size_t i = 0; i < bytes.size(); i += 100)
            EXPECT_EQ(bytes[i], static_cast<std::size_t>(first) + i / 100);
        EXPECT_TRUE(std::filesystem::is_empty(folder / "ring"));
    }
    ASSERT_EQ(record.Begin(path.string()), 1);
    EXPECT_EQ(record.End(), 0);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_NO_FRAME);
}

}  // namespace
}  // namespace qzplay
