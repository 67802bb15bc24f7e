// What ZUVE tells that QZAV doesn't: each fault by its name, and frames whose key comes later.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ParserMethod/Formats.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"
#include "streamparser/Src/Tools/FileManipulate.h"
#include "testkit/Testkit.h"

using namespace Quzon::StreamParser;

namespace {

using Data = std::vector<std::uint8_t>;

constexpr std::uint8_t kPredicted = Quzon::Qzav::Kind::Predicted;

// Joins the frames into one stream with 48 zero bytes behind the last. Entries of type None are
// left out, so that the expected lists hold just the frames and the gaps.
std::vector<std::pair<int, int>> numbersAndStatuses(const std::vector<Data>& frames) {
    Data stream;
    for (const Data& frame : frames) stream.insert(stream.end(), frame.begin(), frame.end());
    stream.resize(stream.size() + 48);
    std::vector<std::pair<int, int>> found;
    for (const SeenFrame& frame : parseInPieces(*FindFormat(StreamType::ZUVE)->stream(), stream, 0))
        if (frame.info.type != FrameType::None) found.emplace_back(frame.info.number, frame.info.status);
    return found;
}

Data zuve(const QzavBuilder& frame) { return VendorStreams::asZuve(frame.bytes()); }

}  // namespace

TEST(Zuve, TellsWhatIsWrongWithAFrame) {
    using Found = std::vector<std::pair<int, int>>;
    const Data payload = {'a', 'b', 'c'};
    const auto frame = [&](std::uint32_t number) {
        return zuve({.kind = kPredicted, .number = number, .payload = payload});
    };
    // From 6 to 9 two frames are lost, yet one entry stands for both: it has the number of the
    // last of them, 8, and comes ahead of frame 9, whose own status stays 0.
    EXPECT_EQ(numbersAndStatuses({frame(5), frame(6), frame(9)}),
              (Found{{5, 0}, {6, 0}, {8, FrameStatus::NumberGap}, {9, 0}}));

    Data shorter = frame(1);
    // One less in the fourth byte from the end is enough for Incomplete; the number is still told.
    --shorter[shorter.size() - 4];
    EXPECT_EQ(numbersAndStatuses({shorter}), (Found{{1, FrameStatus::Incomplete}}));

    // The extension holds the payload's own bytes and zeros as the expected value, and its last
    // byte picks the way to check. This payload passes in both ways, and 0x60 in place of 0x61
    // fails in both.
    for (const int kind : {0, 1}) {
        const auto checked = [&](std::uint8_t last) {
            const std::uint8_t way = static_cast<std::uint8_t>(kind);
            return zuve({.kind = kPredicted,
                         .extension = {0x88, last, 0x62, 0x63, 0, 0, 0, way},
                         .payload = payload});
        };
        EXPECT_EQ(numbersAndStatuses({checked(0x61)}), (Found{{1, 0}}));
        EXPECT_EQ(numbersAndStatuses({checked(0x60)}), (Found{{1, FrameStatus::PayloadChecksum}}));
    }
}

TEST(Zuve, DecryptsWithAKeyThatComesLate) {
    const testkit::TempFolder folder;
    const Data clear(64, 'x');
    testkit::writeFile(folder / "clear", clear);
    // Without padding the input has to be a multiple of 16 bytes; 64 make four blocks, so secret
    // is as long as clear. The hex digits after -K spell the characters of key below.
    const Data secret =
        testkit::outputOf("openssl enc -aes-128-ecb -nopad -K 30313233343536373839616263646566 -in " +
                          testkit::quoted(folder / "clear"));
    const Data frame = zuve({.extension = {0x89, 0, 0, 0}, .payload = secret});
    const std::string_view key = "0123456789abcdef";

    const auto stream = FindFormat(StreamType::ZUVE)->stream();
    EXPECT_EQ(stream->SetDecryptKey(2, key.data(), 16), ParserResult::BadArgument);
    EXPECT_EQ(parseInPieces(*stream, frame, 0).at(0).payload, secret);
    EXPECT_EQ(stream->SetDecryptKey(KeyType::Aes, key.data(), 16), ParserResult::Ok);
    EXPECT_EQ(parseInPieces(*stream, frame, 0).at(0).payload, clear);

    testkit::writeFile(folder / "record", frame);
    const auto file = FindFormat(StreamType::ZUVE)->file();
    ASSERT_EQ(file->ParseFile(OpenFileManipulate(folder / "record", FileMode::Read), nullptr),
              ParserResult::Ok);
    // The file is parsed once, before it has a key, so the change from secret to clear shows that
    // a key set later works on frames already indexed.
    const auto payload = [&file] {
        SP_INDEX_INFO index;
        SP_FRAME_INFO record;
        EXPECT_EQ(file->GetFrameByIndex(0, index, record), ParserResult::Ok);
        return Data(record.payload, record.payload + record.payloadLength);
    };
    EXPECT_EQ(payload(), secret);
    EXPECT_EQ(file->SetDecryptKey(KeyType::Aes, key.data(), 16), ParserResult::Ok);
    EXPECT_EQ(payload(), clear);

    // A region that reaches beyond the payload is refused.
    const Data beyond = zuve({.extension = {0x95, 0, 0, 0, 80, 0, 0, 0}, .payload = secret});
    // The extension asks for 80 bytes and the payload has 64. The stream still holds the key from
    // above, so the failure isn't for want of one.
    EXPECT_EQ(parseInPieces(*stream, beyond, 0).at(0).info.status, FrameStatus::DecryptionFailed);
}
