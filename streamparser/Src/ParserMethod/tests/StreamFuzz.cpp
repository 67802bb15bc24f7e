// The stream front under damaged input. The first byte chooses how the rest becomes a stream, the second one
// in which pieces it comes.

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"

namespace {

using Stream = std::vector<std::uint8_t>;
using Quzon::StreamParser::Bytes;

// Whole frames with any content: damage that checksums would keep out.
Stream wrapped(Bytes data) {
    Quzon::Infra::ByteReader reader(data);
    Stream stream;
    for (std::uint32_t number = 0; reader.left() > 0; ++number) {
        QzavBuilder frame{.kind = reader.u8(), .subKind = reader.u8(), .number = number};
        const auto take = [&reader](std::size_t length) {
            const Bytes bytes = reader.take(std::min(length, reader.left()));
            return Stream(bytes.begin(), bytes.end());
        };
        frame.extension = take(reader.u8());
        frame.payload = take(reader.le<std::uint16_t>());
        const Stream bytes = frame.bytes();
        stream.insert(stream.end(), bytes.begin(), bytes.end());
    }
    return stream;
}

// Pictures in H.264 and sound in AAC.
constexpr std::string_view kAviStart{
    "RIFF\0\0\0\0AVI LIST\x6C\0\0\0hdrl"
    "LIST\x2C\0\0\0strlstrh\4\0\0\0vidsstrf\x14\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0H264"
    "LIST\x2C\0\0\0strlstrh\4\0\0\0audsstrf\x14\0\0\0\xFF\0\1\0\x80\xBB\0\0\0\0\0\0\0\3\x10\0\2\0\x11\x88",
    128};

Stream streamOf(std::uint8_t choice, Bytes data) {
    using namespace std::string_view_literals;
    constexpr std::string_view starts[] = {
        "",       "\0\0\0\1\x67"sv, "\0\0\0\1\x40\1"sv, "\0\0\1\xB0"sv, "\0\0\1\xB3"sv, "RIFF\0\0\0\0WAVE"sv,
        kAviStart};
    if (choice % 8 >= std::size(starts)) return wrapped(data);
    Stream stream(starts[choice % 8].begin(), starts[choice % 8].end());
    stream.insert(stream.end(), data.begin(), data.end());
    return stream;
}

// What the frames hold, each byte read: all that a record leads to must be there.
class Digest {
public:
    void add(const SP_FRAME_INFO& frame) {
        for (const int value :
             {frame.type, frame.subType, frame.status, frame.number, frame.width, frame.height})
            add(&value, sizeof(value));
        add(frame.payload, frame.payloadLength);
        add(frame.frame, frame.frameLength);
        add(frame.ext.privateData, frame.ext.privateLength);
        add(frame.ext.dataB0, frame.ext.lengthB0);
        add(frame.ext.dataB1, frame.ext.lengthB1);
        add(frame.frame + frame.ext.gridTableOffset, frame.ext.gridTableSize);
        add(frame.frame + frame.ext.tableOffsetB4, frame.ext.tableSizeB4);
    }
    std::uint64_t value = 0;

private:
    void add(const void* data, int length) {
        if (length < 0) std::abort();
        for (int i = 0; data && i < length; ++i)
            value = value * 31 + static_cast<const std::uint8_t*>(data)[i];
    }
};

void takeFrames(int handle, Digest& digest) {
    SP_FRAME_INFO frame;
    while (SP_GetOneFrame(handle, &frame) == ParserResult::Ok) {
        digest.add(frame);
        // As a file would read it back.
        Stream copy(frame.frame, frame.frame + frame.frameLength);
        Quzon::StreamParser::CQZAVStream reader;
        if (reader.ParseRecord(copy, frame) == ParserResult::Ok) Digest().add(frame);
    }
}

std::uint64_t parse(const Stream& stream, std::size_t piece) {
    const int handle = SP_CreateStreamParser(0);
    SP_CheckFrames(handle, stream.size() % 2 != 0);
    const std::uint8_t key[32] = {1};
    SP_StreamEncryptKey(handle, KeyType::Aes, key, 16);
    SP_StreamEncryptKey(handle, KeyType::Stream, key, 32);
    Digest digest;
    for (std::size_t at = 0; at < stream.size(); at += piece) {
        SP_InputData(handle, &stream[at], static_cast<int>(std::min(piece, stream.size() - at)));
        if (at % 3) takeFrames(handle, digest);
    }
    SP_FlushBuffer(handle);
    takeFrames(handle, digest);
    SP_Destroy(handle);
    return digest.value;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 3) return 0;
    const Stream stream = streamOf(data[0], Bytes(data + 2, size - 2));
    // The frames must not depend on how the stream was cut.
    const std::uint64_t whole = parse(stream, std::max<std::size_t>(stream.size(), 1));
    if (data[1] && parse(stream, data[1]) != whole) std::abort();
    return 0;
}
