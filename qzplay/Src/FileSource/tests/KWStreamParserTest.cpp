/*
 * Tests a stream parser against in-memory versions of the library's C functions. Fed bytes become
 * frames queued per handle in `streams`; the parser takes them out one by one and passes them to
 * `Receiver`, which turns them back into text. The fixture empties `streams` and `calls` before
 * each test, so handle numbers begin at 1 again and the expected lines can name them.
 */
#include "qzplay/Src/FileSource/KWStreamParser.h"

#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "streamparser/Src/ParserMethod/StreamParser.h"

// The demux library is played by the test: each fed byte is a frame, 'N' one that carries a stream of its own
// behind a header of one byte, and every call leaves a line.

namespace {

struct Stream {
    std::deque<SP_FRAME_INFO> frames;
};
// By handle. SP_Destroy leaves the entry in place, so the next handle, size plus one, is a new
// number throughout a test.
std::map<int, Stream> streams;
std::vector<std::string> calls;   // of one test
std::vector<std::string> starts;  // of all: a process starts the library once, whichever test comes first
// When false, SP_CreateStreamParser answers 0, which the parser has to treat as a failure.
bool hasHandles = true;
// With a header of one byte, 'h', the stream inside is "xy".
const std::uint8_t kInner[] = {'h', 'x', 'y'};

void note(const std::string& call) { calls.push_back(call); }

}  // namespace

const char* SP_GetVersion() { return "test"; }
int SP_Startup(const SP_STARTUP* startup) {
    starts.push_back(startup->module ? "start" : "start without module");
    return 0;
}
int SP_CreateStreamParser(int) {
    if (!hasHandles) return 0;
    const int handle = static_cast<int>(streams.size()) + 1;
    streams[handle] = {};
    return handle;
}
int SP_Destroy(int handle) {
    note("destroy " + std::to_string(handle));
    return 0;
}
// The 8 comes back from GetParam once the parser is open; before that it is 0.
int SP_GetStreamType(int, unsigned* type) {
    *type = 8;
    return 0;
}
int SP_CheckFrames(int, bool) { return 0; }
// The byte's value becomes the frame's number, so the receiver can spell out which frames came and
// in which order.
int SP_InputData(int handle, const void* data, int length) {
    for (int i = 0; i < length; ++i) {
        const auto* byte = static_cast<const std::uint8_t*>(data) + i;
        SP_FRAME_INFO frame;
        frame.type = FrameType::Video;
        frame.number = *byte;
        frame.payload = byte;
        frame.payloadLength = 1;
        // 'E' claims to carry a stream too, but its payload is empty, not even a header.
        if (*byte == 'N' || *byte == 'E') {
            frame.nested = true;
            frame.nestedHeader = 1;
            frame.payload = kInner;
            frame.payloadLength = *byte == 'N' ? 3 : 0;
        }
        streams[handle].frames.push_back(frame);
    }
    return 0;
}
int SP_GetOneFrame(int handle, SP_FRAME_INFO* frame) {
    auto& frames = streams[handle].frames;
    if (frames.empty()) return ParserResult::Empty;
    *frame = frames.front();
    frames.pop_front();
    return 0;
}
// Adds a frame '!' of its own, so that a flush shows in the received text.
int SP_FlushBuffer(int handle) {
    const std::uint8_t last[] = {'!'};
    return SP_InputData(handle, last, 1);
}
int SP_ClearBuffer(int handle) {
    streams[handle].frames.clear();
    note("clear " + std::to_string(handle));
    return 0;
}
int SP_StreamEncryptKey(int, int type, const void* key, int length) {
    note("key " + std::to_string(type) + " " +
         std::string(static_cast<const char*>(key), static_cast<std::size_t>(length)));
    return 0;
}
// Reads the block as a key whatever the type, and marks in the line whether a public key came with
// it.
int SP_SetParam(int, int type, const void* block, unsigned) {
    const auto& key = *static_cast<const SP_KEY_BLOCK*>(block);
    note("parameter " + std::to_string(type) + " " +
         std::string(reinterpret_cast<const char*>(key.key), static_cast<std::size_t>(key.keyLength)) +
         (key.publicKey ? " public" : ""));
    return 0;
}
int SP_FileEncryptKey(int, int, const void*, int) { return 0; }

namespace qzplay {
namespace {

// Adds a frame to `text` before deciding whether to refuse it, so the refused one is seen as well.
// The '|' after each piece of raw data shows where one call ended.
class Receiver : public IKWParserCallback {
public:
    int OnFrame(std::intptr_t user, SP_FRAME_INFO& frame) override {
        EXPECT_EQ(user, 5);
        text += static_cast<char>(frame.number);
        return frame.number == stopAt ? -1 : 0;
    }
    int OnRawData(const std::uint8_t* data, int length) override {
        raw.append(reinterpret_cast<const char*>(data), static_cast<std::size_t>(length));
        raw += '|';
        return 0;
    }
    std::string text, raw;
    // The number of the frame to refuse. 0 matches none, as `input` stops at the first zero byte.
    int stopAt = 0;
};

class StreamParser : public testing::Test {
protected:
    StreamParser() {
        streams.clear();
        calls.clear();
        hasHandles = true;
    }
    int input(const char* text) { return parser.InputData(0, text, static_cast<int>(std::strlen(text))); }

    Receiver receiver;
    CKWStreamParser parser;
};

TEST_F(StreamParser, HandsOutFrames) {
    // Input before Open is dropped: nothing of "early" turns up in the text below.
    EXPECT_EQ(input("early"), 0);
    EXPECT_EQ(parser.GetParam(), 0);
    ASSERT_EQ(parser.Open(5, &receiver), 0);
    EXPECT_EQ(parser.Open(6, nullptr), 0);  // changes nothing
    EXPECT_EQ(parser.GetParam(), 8);
    EXPECT_EQ(input(""), 0);
    EXPECT_EQ(input("abc"), 3);
    EXPECT_EQ(parser.Flush(), 1);
    EXPECT_EQ(receiver.text, "abc!");
    EXPECT_EQ(receiver.raw, "abc|");
    receiver.stopAt = 'e';
    EXPECT_EQ(input("def"), -1);
    EXPECT_EQ(receiver.text, "abc!de");
    // 'f' was still queued when 'e' was refused. Clearing the handle removes it, so the next input
    // gives 'g' alone.
    EXPECT_EQ(calls.back(), "clear 1");
    EXPECT_EQ(input("g"), 1);
    EXPECT_EQ(receiver.text, "abc!deg");
}

TEST_F(StreamParser, LooksIntoFramesThatCarryAStream) {
    ASSERT_EQ(parser.Open(5, &receiver), 0);
    // The counts are of outer frames: 'a', 'N' and 'E' make 3, though the receiver gets 'a', 'h',
    // 'x' and 'y'. The second 'N' is fed without its header, which gives "xy" and then 'b'. Raw
    // data here is what was inside, not the outer bytes.
    EXPECT_EQ(input("aNE"), 3);  // the first one is fed with its header
    EXPECT_EQ(input("Nb"), 2);
    EXPECT_EQ(receiver.text, "ahxyxyb");
    EXPECT_EQ(receiver.raw, "hxy|xy|");
    receiver.stopAt = 'x';
    // A refusal inside the carried stream ends the outer call too, so 'b' isn't handed out.
    EXPECT_EQ(input("Nb"), -1);
    parser.Close();
    // Handle 1 is the outer stream, 2 the one inside, which is destroyed last.
    EXPECT_EQ(calls.back(), "destroy 2");
    ASSERT_EQ(parser.Open(5, &receiver), 0);
    // The outer handle exists by now; it is the one for the carried stream that can't be had.
    hasHandles = false;
    EXPECT_EQ(input("N"), -1);
    parser.Close();
    EXPECT_EQ(parser.Open(5, &receiver), -1);
}

TEST_F(StreamParser, GivesItsKeysToEveryHandle) {
    const std::uint8_t key[64] = {'k'};
    SP_KEY_BLOCK record;
    record.key = key;
    record.keyLength = 1;
    record.publicKey = key;
    EXPECT_EQ(parser.SetDecryptKey("secret", 6), 1);
    // Has to be refused by its length before the key is read, as the array holds just 64 bytes.
    EXPECT_EQ(parser.SetDecryptKey(key, 513), 0);
    // 44 is the size a record must be given with; sizeof(record) is refused below. Types 3 and 5
    // are taken, 8 isn't.
    EXPECT_EQ(parser.SetKeyRecord(3, &record, 44), 1);
    EXPECT_EQ(parser.SetKeyRecord(5, &record, 44), 1);
    EXPECT_EQ(parser.SetKeyRecord(3, &record, sizeof(record)), 0);
    EXPECT_EQ(parser.SetKeyRecord(8, &record, 44), 0);
    record.keyLength = 0;
    EXPECT_EQ(parser.SetKeyRecord(3, &record, 44), 0);
    // Without a handle the keys are only kept. Open passes them on, and both records hold a public
    // key but just parameter 8 gets it.
    EXPECT_TRUE(calls.empty());
    parser.Open(5, &receiver);
    const std::vector<std::string> all = {"key 8 secret", "parameter 4 k", "parameter 8 k public"};
    EXPECT_EQ(calls, all);
    calls.clear();
    // With a handle open, a new key goes to it at once, and the records aren't sent again.
    parser.SetDecryptKey("new", 3);
    EXPECT_EQ(calls, std::vector<std::string>{"key 8 new"});
}

TEST_F(StreamParser, StartsTheLibraryOnce) {
    EXPECT_EQ(CKWStreamParser::Startup(), 1);
    EXPECT_EQ(CKWStreamParser::Startup(), 1);
    EXPECT_EQ(starts, std::vector<std::string>{"start"});
}

// Each call works on what the one before left. A checksum status stays while the method is 0 and
// becomes Ok with method 8; a frame marked as decrypted has its method set back to 0.
TEST(FrameRecord, IsMadeReadyForTheEngine) {
    SP_FRAME_INFO frame;
    frame.type = FrameType::Audio;
    frame.status = FrameStatus::PayloadChecksum;
    ConvertFrameRecord(frame);
    EXPECT_EQ(frame.channelCount, 1);
    EXPECT_EQ(frame.status, FrameStatus::PayloadChecksum);
    frame.encryption.method = 8;
    ConvertFrameRecord(frame);
    EXPECT_EQ(frame.status, FrameStatus::Ok);
    EXPECT_EQ(frame.encryption.method, 8);
    frame.encryption.decrypted = true;
    ConvertFrameRecord(frame);
    EXPECT_EQ(frame.encryption.method, 0);
}

}  // namespace
}  // namespace qzplay
