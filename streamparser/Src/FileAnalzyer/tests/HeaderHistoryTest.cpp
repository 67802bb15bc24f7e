/*
 * Runs one CHeaderHistory from two threads at once: the indexing thread keeps reading pictures
 * with new headers and bare key pictures into it, while the test's own thread lets it complete
 * bare key frames. Headers that come back must stem from a single round, so a mixture of two
 * rounds fails.
 */
#include "streamparser/Src/FileAnalzyer/HeaderHistory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

using namespace Quzon::StreamParser;

namespace {

// The frame only points into `payload`, so the vector must outlive it and keep its size.
SP_FRAME_INFO picture(int subType, std::vector<std::uint8_t>& payload) {
    SP_FRAME_INFO frame;
    frame.type = FrameType::Video;
    frame.subType = subType;
    frame.encodeType = VideoCodec::MPEG2;
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    return frame;
}

}  // namespace

// A file may have many key frames at one place, each with other headers: all of them are noted there, while
// the first one is read back.
TEST(HeaderHistory, ReplacesHeadersWhileFramesAreReadBack) {
    constexpr int kLength = 300;
    CHeaderHistory history;
    std::atomic<bool> isIndexed = false;
    std::jthread indexing([&] {
        for (int i = 0; i < 20'000; ++i) {
            // The fill byte runs from 1 to 255 and begins again: round 254 gives 255, round 255
            // gives 1. It is never 0, so no further start code arises within the headers.
            std::vector<std::uint8_t> headers(kLength, static_cast<std::uint8_t>(1 + i % 255)),
                bare = {0, 0, 1, 0, 0};
            std::ranges::copy(std::initializer_list<std::uint8_t>{0, 0, 1, 0xB3}, headers.begin());
            history.Read(picture(VideoSubType::Predicted, headers));
            history.Read(picture(VideoSubType::Key, bare));
        }
        isIndexed = true;
    });
    std::size_t completed = 0;
    for (bool isLast = false; !isLast;) {
        // The flag is read before Complete, so the last pass begins after all headers have been
        // read. Otherwise a fast indexing thread could leave `completed` at 0.
        isLast = isIndexed;
        std::vector<std::uint8_t> bare = {0, 0, 1, 0, 0};
        SP_FRAME_INFO frame = picture(VideoSubType::Key, bare);
        history.Complete(frame);
        if (!frame.lacksHeaders) continue;
        ++completed;
        const std::span payload(frame.payload, static_cast<std::size_t>(frame.payloadLength));
        const auto headers = payload.first(payload.size() - bare.size());
        ASSERT_GE(headers.size(), std::size_t{kLength});
        ASSERT_EQ(std::ranges::count(headers.last(kLength - 4), headers.back()), kLength - 4);
    }
    EXPECT_GT(completed, 0u);
}
