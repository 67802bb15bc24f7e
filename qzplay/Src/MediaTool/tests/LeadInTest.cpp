/*
 * Builds records, has FindLeadIn look at what stands before a chosen key frame, and checks which
 * frames it puts in front of a part that begins there. FindBefore writes the record to a file and
 * turns the number of a key frame into its byte position; PayloadOf strips a found frame down to a
 * bare stream that can be decoded. The callback counts its calls in asked_ and says no once
 * mostAsked_ is passed.
 */
#include "qzplay/Src/MediaTool/LeadIn.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <span>
#include <utility>

#include "qzplay/Src/FileSource/KWStreamParser.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/HeadersOnce.h"
#include "testkit/Testkit.h"

namespace qzplay {
namespace {

namespace Qzav = Quzon::Qzav;
using Bytes = std::vector<std::uint8_t>;

class LeadInTest : public testing::Test {
protected:
    static void SetUpTestSuite() { ASSERT_EQ(CKWStreamParser::Startup(), 1); }
    // Before the key frame with this number, counted from 0.
    LeadIn FindBefore(int key, const Bytes& record) {
        testkit::writeFile(folder_ / "record.zav", record);
        std::size_t at = 0;
        // The key count goes down at key frames alone, so 0 stops at the first one. The record
        // must hold more than that many key frames, since nothing else ends the walk.
        while (record[at + Qzav::At::Kind] != Qzav::Kind::Key || key-- > 0)
            at += Quzon::Infra::getLe<std::uint32_t>(&record[at + Qzav::At::TotalLength]);
        asked_ = 0;
        return FindLeadIn((folder_ / "record.zav").c_str(), static_cast<std::int64_t>(at),
                          [this] { return ++asked_ <= mostAsked_; });
    }

    // As a bare stream.
    std::filesystem::path PayloadOf(const Bytes& frame) const {
        // The payload is taken to reach up to the trailer at the very end, so the bytes must be
        // those of a single frame.
        const std::size_t begin = Qzav::kHeaderSize + frame[Qzav::At::ExtensionLength];
        const auto payload = std::span(frame).subspan(begin, frame.size() - begin - Qzav::kTrailerSize);
        testkit::writeFile(folder_ / "payload", payload);
        return folder_ / "payload";
    }

    testkit::TempFolder folder_;
    int asked_ = 0;
    int mostAsked_ = INT32_MAX;
};

TEST_F(LeadInTest, HasWhatThePartLacks) {
    for (const auto& [clip, video] : {std::pair{"plain.zav", "plain.h264"}, {"h265.zav", "plain.h265"}}) {
        SCOPED_TRACE(clip);
        const Bytes record = testkit::readFile(testkit::clip(clip)), once = testkit::withHeadersOnce(record);
        EXPECT_TRUE(FindBefore(2, record).frames.empty());
        // Here each key frame has its headers, and one call of the callback is enough to find that
        // out.
        EXPECT_EQ(asked_, 1) << "most records aren't read for it";
        EXPECT_TRUE(FindBefore(0, once).frames.empty());
        const LeadIn found = FindBefore(2, once);
        EXPECT_TRUE(found.isWhole);
        const auto pictures = testkit::pictureSums(PayloadOf(found.frames));
        ASSERT_EQ(pictures.size(), 1u) << "players that need headers and pictures together show it";
        EXPECT_EQ(pictures[0], testkit::pictureSums(testkit::clip(video))[50]);

        // The second call is now refused, and a search that was broken off must give nothing
        // rather than a part of the lead-in.
        mostAsked_ = 1;
        EXPECT_TRUE(FindBefore(2, once).frames.empty());
        mostAsked_ = INT32_MAX;
    }
}

// Of encrypted pictures it can only be told whether they begin as the first one does.
TEST_F(LeadInTest, SaysWhatItCannotKnow) {
    const Bytes headers(40, 1), slice(40, 2);
    const auto picture = [&](std::initializer_list<Bytes> parts) {
        Bytes payload;
        for (const Bytes& part : parts) payload.insert(payload.end(), part.begin(), part.end());
        return QzavBuilder{.extension = {0x95, 0, 0, 0, 30, 0, 0, 0}, .payload = payload}.bytes();
    };
    Bytes record = picture({headers, slice});
    // Key frame 1 begins with the same 40 bytes as the first one, key frame 2 with the slice at
    // once.
    for (const Bytes& next : {picture({headers, slice, slice}), picture({slice})})
        record.insert(record.end(), next.begin(), next.end());
    EXPECT_TRUE(FindBefore(1, record).isWhole);
    EXPECT_FALSE(FindBefore(2, record).isWhole);
}

// The keys of a stream stand in it now and then. Players remember ten.
TEST_F(LeadInTest, HasTheLastKeys) {
    Bytes record, last;
    for (std::uint8_t i = 1; i <= 12; ++i) {
        const Bytes keys = QzavBuilder{.kind = Qzav::Kind::Data, .subKind = 22, .payload = {3, i}}.bytes();
        record.insert(record.end(), keys.begin(), keys.end());
        // Of the twelve only 3 to 12 are expected, which makes ten.
        if (i > 2) last.insert(last.end(), keys.begin(), keys.end());
    }
    Bytes protection(43);
    std::ranges::copy(Bytes{0xB5, 43, 1, 0, 0, 0, 100}, protection.begin());
    const Bytes picture = QzavBuilder{.extension = protection, .payload = Bytes(100, 7)}.bytes();
    // The two pictures are equal, so the second lacks nothing that the first one has, and the keys
    // alone make up the lead-in.
    for (int i = 0; i < 2; ++i) record.insert(record.end(), picture.begin(), picture.end());
    EXPECT_EQ(FindBefore(1, record).frames, last);
}

}  // namespace
}  // namespace qzplay
