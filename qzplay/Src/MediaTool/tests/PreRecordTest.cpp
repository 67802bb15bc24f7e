/*
 * Lets a CPreRecord keep the last 5 s of pictures, begins a file later and checks that the file
 * starts at a key frame from before Begin and goes on without a gap. Keep comes first, then
 * pictures, Begin, more pictures and End; one object and one path serve all cases in turn.
 */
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
    CPreRecord record;
    int interval = 0;
    const auto write = [&](int from, int to) {
        for (int number = from; number < to; ++number) {
            const std::vector<std::uint8_t> bytes(100, static_cast<std::uint8_t>(number));
            SP_FRAME_INFO frame;
            frame.type = FrameType::Video;
            frame.subType = number % kGroup == 0 ? VideoSubType::Key : VideoSubType::Predicted;
            frame.timeStamp = static_cast<std::uint32_t>(number * interval);
            frame.frame = bytes.data();
            frame.frameLength = static_cast<int>(bytes.size());
            record.Write(frame);
        }
    };
    EXPECT_EQ(record.End(), 0) << "nothing had begun";
    const auto path = folder / "record.zav";
    // Every fifth picture is a key frame. With 400 ms, picture 47 is the last before Begin, at
    // 18,800; key frame 30, at 12,000, is the latest that is 5 s older, as 35 is at 14,000. Where
    // stamps stand still, 145 pictures are held, as many as with 40 ms, so the store stays bounded
    // without a clock.
    const struct {
        const char* name;
        int interval;       // ms
        int before, after;  // pictures, the first of which is number 3
        int first;          // in the file
    } cases[] = {{"less than was asked for", 400, 12, 20, 5},
                 {"groups of 2 s", 400, 48, 60, 30},
                 {"short groups", 40, 200, 210, 55},
                 {"stamps that stand still", 0, 200, 210, 55},
                 {"none before", 400, 3, 20, 5}};
    for (const auto& [name, time, before, after, first] : cases) {
        SCOPED_TRACE(name);
        interval = time;
        ASSERT_EQ(record.Keep(5, (folder / "ring").string()), 1);
        write(3, before);
        EXPECT_TRUE(std::filesystem::is_empty(folder / "ring")) << "nobody sees what is kept";
        ASSERT_EQ(record.Begin(path.string()), 1);
        write(before, after);
        EXPECT_EQ(record.End(), 1);
        const auto bytes = testkit::readFile(path);
        ASSERT_EQ(bytes.size(), static_cast<std::size_t>(after - first) * 100);
        // Each picture is 100 bytes of its own number, at most 209, so one byte tells it.
        for (std::size_t i = 0; i < bytes.size(); i += 100)
            EXPECT_EQ(bytes[i], static_cast<std::size_t>(first) + i / 100);
        EXPECT_TRUE(std::filesystem::is_empty(folder / "ring"));
    }
    // Nothing is left from the last case, so a file without pictures is reported as a failure.
    ASSERT_EQ(record.Begin(path.string()), 1);
    EXPECT_EQ(record.End(), 0);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_NO_FRAME);
}

}  // namespace
}  // namespace qzplay
