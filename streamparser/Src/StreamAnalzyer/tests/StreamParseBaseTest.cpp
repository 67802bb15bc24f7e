/*
 * Tests the frame cutting of CStreamParseBase with a toy format simple enough to write by hand.
 * ToyStream tells the base which four bytes start a frame and how to read its header; ToyTrain
 * adds a second stage that joins several such packets into one frame. The tests feed streams in
 * pieces through parseInPieces and check the frames, their positions and the amount of searching.
 * They cover junk, wrong or absent lengths, cut ends and frames beyond the size limit.
 */
#include "streamparser/Src/StreamAnalzyer/StreamParseBase.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"

using namespace Quzon::StreamParser;
using Stream = std::vector<std::uint8_t>;

namespace {

// "TOY!", the payload's length in four bytes, the payload. The next "TOY!" or "END!" must follow it; the
// length 0 says that it is to be found that way.
class ToyStream : public CStreamParseBase {
public:
    int GetStreamType() const override { return 1; }
    // Counts the calls of IsNextStartCode, so that a test can tell whether bytes are searched
    // again.
    std::size_t windowsTested = 0;

protected:
    // The letters of "TOY!" and "END!" as one number, the first letter in the highest byte.
    static constexpr std::uint32_t kToy = 0x544F5921, kEnd = 0x454E4421;
    bool IsStartCode(std::uint32_t window) override { return window == kToy; }
    // Accepts "END!" too, which ends a frame but cannot start one.
    bool IsNextStartCode(std::uint32_t window) override {
        ++windowsTested;
        return window == kToy || window == kEnd;
    }
    // False means that no frame could be made from what is there. With the length 0 the frame is
    // marked damaged and still accepted, which leaves its end to be found by the next code.
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override {
        const Bytes header = input.GetData(start, 8);
        if (header.empty()) return false;
        const auto length = Quzon::Infra::getLe<std::uint32_t>(&header[4]);
        if (length == 0)
            frame.status = FrameStatus::Damaged;
        else if (!TakeFrame(input, start, 8, length, frame))
            return false;
        // Counts only after the refusals above, so an attempt that fails uses up no number.
        frame.number = ++number_;
        return true;
    }
    int number_ = 0;
};

Stream bytes(const std::string& text) { return {text.begin(), text.end()}; }
// claimed is written as the length whatever the payload's real size, which lets a test tell a lie;
// the four dots only keep its place.
Stream toy(const std::string& payload, std::uint32_t claimed) {
    Stream frame = bytes("TOY!....");
    Quzon::Infra::putLe(&frame[4], claimed);
    frame.insert(frame.end(), payload.begin(), payload.end());
    return frame;
}
Stream toy(const std::string& payload) { return toy(payload, static_cast<std::uint32_t>(payload.size())); }
Stream join(std::initializer_list<Stream> parts) {
    Stream all;
    for (const Stream& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

}  // namespace

TEST(StreamParseBase, CutsTheSameFramesHoweverTheInputIsCut) {
    struct Case {
        const char* name;
        Stream stream;
        std::vector<std::string> frames;  // what each one holds; "!" before a damaged one
    };
    // The size is given because the text contains zero bytes, at the first of which it would
    // otherwise end.
    const std::string toyStart("TOY!\0\0\0\0", 8);
    // A frame of known length stays whole with junk behind it. Without a length it reaches to the
    // next code or the end of input. If 1000 bytes are claimed but not there, just "TOY!" is
    // handed out as damaged and the search goes on behind it, which finds "in" and "side".
    for (const Case& c : {
             Case{"whole frames", join({toy("one"), toy("three")}), {"one", "three"}},
             Case{"junk before and between",
                  join({bytes("TOTOY"), toy("one"), bytes("xTOY"), toy("two")}),
                  {"one", "two"}},
             Case{"measured by the next code",
                  join({toy("seven..", 0), toy("two"), toy("six", 0), bytes("END!")}),
                  {"!" + toyStart + "seven..", "two", "!" + toyStart + "six"}},
             Case{"measured by the end", toy("last", 0), {"!" + toyStart + "last"}},
             Case{"a length that no frame has",
                  join({toy("", 0xFFFFFFFF), toy("two")}),
                  {"!TOY!\xFF\xFF\xFF\xFF", "two"}},
             Case{"cut short: the frames inside are found",
                  join({toy("x", 1000), toy("in"), toy("side")}),
                  {"!TOY!", "in", "side"}},
             Case{"header cut short", join({toy("one"), bytes("TOY!\1")}), {"one", "!TOY!"}},
             Case{"nothing", {}, {}},
         }) {
        for (const std::size_t piece : {0u, 1u, 7u, 4096u}) {
            SCOPED_TRACE(c.name + std::string(" in pieces of ") + std::to_string(piece));
            ToyStream analyser;
            std::vector<std::string> got;
            for (const SeenFrame& frame : parseInPieces(analyser, c.stream, piece)) {
                const bool damaged = frame.info.status == FrameStatus::Damaged;
                // A damaged frame is judged by all its bytes, header included, a whole one by its
                // payload.
                const Stream& held = damaged ? frame.frame : frame.payload;
                got.push_back((damaged ? "!" : "") + std::string(held.begin(), held.end()));
                // framePosition counts from the start of the stream, not of the piece, so it can
                // index the stream directly.
                const auto at = c.stream.begin() + frame.info.framePosition;
                EXPECT_TRUE(std::equal(frame.frame.begin(), frame.frame.end(), at));
                if (!damaged) {
                    EXPECT_EQ(frame.info.payloadPosition, frame.info.framePosition + 8);
                }
            }
            EXPECT_EQ(got, c.frames);
        }
    }
}

// Toys that belong together: a '+' at the start of one says that the next goes on.
class ToyTrain : public ToyStream {
protected:
    // Collects payloads without their first character until one comes that does not begin with
    // '+', then hands out the train. heldFrom_ is the base's and marks where the train began.
    int DeliverFrame(SP_FRAME_INFO& packet) override {
        if (!heldFrom_) {
            heldFrom_ = packet.framePosition;
            // A train can be dropped without being handed out; its text must not get into the next
            // one.
            joined_.clear();
        }
        joined_.insert(joined_.end(), packet.payload + 1, packet.payload + packet.payloadLength);
        const std::int64_t before = packet.framePosition - *heldFrom_;
        // Reaches back from this packet to the train's first byte, so the bytes between must still
        // lie in one block. For a train at 0 whose last packet is 13 bytes long at 27, this gives
        // 40 bytes, junk included.
        if (packet.payload[0] != '+') HandOut(packet.frame - before, before + packet.frameLength);
        return 0;
    }
    // At the end of input no closing packet can come, so an open train is handed out as it is, up
    // to the last byte. Subtracting Offset(0) turns the stream position into an index into the
    // bytes still kept.
    void EndParse(const CLogicData& input) override {
        if (!input.Ended() || !heldFrom_) return;
        const Bytes rest = input.All().subspan(static_cast<std::size_t>(*heldFrom_ - input.Offset(0)));
        HandOut(rest.data(), static_cast<std::int64_t>(rest.size()));
    }

private:
    void HandOut(const std::uint8_t* from, std::int64_t length) {
        SP_FRAME_INFO frame;
        frame.frame = from;
        frame.frameLength = static_cast<int>(length);
        frame.framePosition = frame.payloadPosition = *heldFrom_;
        // The joined text exists nowhere in the input, so it moves into buffers_ and the payload
        // points there. joined_ is left empty for the next train.
        const auto own = buffers_.Push(std::exchange(joined_, {}));
        frame.payload = own.data();
        frame.payloadLength = static_cast<int>(own.size());
        heldFrom_.reset();
        // Names the class on purpose: the override above would take the joined frame for another
        // packet.
        ToyStream::DeliverFrame(frame);
    }

    Stream joined_;
};

TEST(StreamParseBase, JoinsFramesThatComeInPackets) {
    const Stream stream = join(
        {toy("+one"), toy("+ and"), bytes("xx"), toy("  two"), toy(" three"), toy("+cut"), toy("+ off")});
    for (const std::size_t piece : {0u, 1u, 7u, 4096u}) {
        ToyTrain analyser;
        const auto frames = parseInPieces(analyser, stream, piece);
        ASSERT_EQ(frames.size(), 3u) << "pieces of " << piece;
        EXPECT_EQ(frames[0].payload, bytes("one and two"));
        // 12 + 13 bytes of packets, 2 of junk and 13 more make 40. The next train has 14 bytes and
        // ends at 54.
        EXPECT_EQ(frames[0].frame, Stream(stream.begin(), stream.begin() + 40));
        EXPECT_EQ(frames[1].payload, bytes("three"));
        EXPECT_EQ(frames[1].info.framePosition, 40);
        EXPECT_EQ(frames[2].payload, bytes("cut off"));
        EXPECT_EQ(frames[2].frame, Stream(stream.begin() + 54, stream.end()));
    }
}

// Twelve open packets of 2 MiB each are more than may be held, so the start of the train has to be
// let go.
TEST(StreamParseBase, HoldsNoMoreThanTheLargestFrame) {
    ToyTrain analyser;
    Stream stream;
    for (int i = 0; i < 12; ++i) stream = join({stream, toy("+" + std::string(2 << 20, 'x'))});
    const auto frames = parseInPieces(analyser, join({stream, toy(" end"), toy(" next")}), 1 << 20);
    ASSERT_EQ(frames.size(), 2u);
    EXPECT_LE(frames[0].frame.size(), kLargestFrame);
    // The payload leaves out headers and signs, so it must be smaller than the frame; text left
    // from a dropped part would make it larger.
    EXPECT_LT(frames[0].payload.size(), frames[0].frame.size());
    EXPECT_EQ(frames[1].payload, bytes("next"));
}

TEST(StreamParseBase, BuildsEachFrameOnceAlthoughItsEndComesLater) {
    ToyStream analyser;
    const auto frames = parseInPieces(analyser, join({toy("first", 0), toy("second", 0), toy("third")}), 1);
    ASSERT_EQ(frames.size(), 3u);
    // Fed byte by byte, a frame waits long for its end. Building it again meanwhile would raise
    // the number above 3.
    EXPECT_EQ(frames[2].info.number, 3);
}

TEST(StreamParseBase, SearchesTheEndOfALongFrameOnce) {
    ToyStream analyser;
    const Stream stream = join({toy(std::string(3 << 20, 'x'), 0), toy("next")});
    EXPECT_EQ(parseInPieces(analyser, stream, 100).size(), 2u);
    // Allows about one test per byte of the stream, with 100 to spare.
    EXPECT_LE(analyser.windowsTested, stream.size() + 100);
}

TEST(StreamParseBase, DoesNotWaitForMoreThanTheLargestFrame) {
    ToyStream analyser;
    const Stream stream = join({toy("no end in sight", 0), Stream(kLargestFrame + 100, 'x'), toy("next")});
    const auto frames = parseInPieces(analyser, stream, 1 << 20);
    ASSERT_EQ(frames.size(), 2u);
    // Only the start code is given out for the frame without an end; the search then goes on
    // behind it and still finds "next".
    EXPECT_EQ(frames[0].info.frameLength, 4);
    EXPECT_EQ(frames[1].payload, bytes("next"));
}
