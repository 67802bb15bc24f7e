// The stream front under damaged input. The first byte chooses how the rest becomes a stream, the second one
// in which pieces it comes.

#include <algorithm>
#include <cstdlib>
#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"

namespace {

using Stream = std::vector<std::uint8_t>;
using Quzon::StreamParser::Bytes;

// Whole frames with any content: damage that checksums would keep out.
Stream wrapped(Bytes data) {
    Quzon::Infra::ByteReader reader(data);
    Stream stream;
    // Each round takes a kind, a subkind, an extension with a length of one byte and a payload
    // with a length of two. The numbers rise by one, so frames differ from a true recording only
    // in what they hold.
    for (std::uint32_t number = 0; reader.left() > 0; ++number) {
        QzavBuilder frame{.kind = reader.u8(), .subKind = reader.u8(), .number = number};
        // A length beyond the data is cut to what is left, so the last frame is shorter but still
        // whole.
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

// Packets of a program or transport stream, tags of FLV, and chunks of AVI with several pictures of MPEG-4: a
// byte chooses what each one is, the data also tells lengths.
class Packets {
public:
    // An object is good for one stream: its method uses up the reader and moves the result out.
    explicit Packets(Bytes data) : reader_(data) {}

    Stream program() {
        put({0, 0, 1, 0xBA, 0x44, 0, 4, 0, 4, 1, 0, 3, 3, 0xF8});
        while (reader_.left() > 0) {
            const std::uint8_t kind = reader_.u8();
            // Pictures stand here twice, so they come most often. The others are sound, a stream
            // map, private data, a pack header, a system header and a second picture stream.
            const std::uint8_t ids[] = {0xE0, 0xE0, 0xC0, 0xBC, 0xBD, 0xBA, 0xBB, 0xE1};
            const std::size_t length = kind & 0x80 ? reader_.le<std::uint16_t>() : reader_.u8();
            put({0, 0, 1, ids[kind % 8]});
            // Now and then the length is wrong.
            const std::size_t told = length + (kind & 0x40 ? 0 : 8);
            // A pack header has no length field: after its start code the input's bytes follow at
            // once.
            if (kind % 8 != 5) put({static_cast<std::uint8_t>(told >> 8), static_cast<std::uint8_t>(told)});
            if (kind % 8 != 3 && kind % 8 != 5) putHeader();
            take(length);
        }
        return std::move(stream_);
    }
    Stream transport() {
        // The program table names one program, whose map has the PID 0x10. The map in turn names
        // H.264 at 0x100 and AAC at 0x101. Both begin with a pointer byte and end with four zeros
        // in place of the checksum.
        constexpr std::uint8_t kList[] = {0, 0, 0xB0, 13, 0, 1, 0xC1, 0, 0, 0, 1, 0xE0, 0x10, 0, 0, 0, 0};
        constexpr std::uint8_t kMap[] = {0,    2, 0xB0, 23, 0,    1,    0xC1, 0,    0, 0xE1, 0, 0xF0, 0, 0x1B,
                                         0xE1, 0, 0xF0, 0,  0x0F, 0xE1, 1,    0xF0, 0, 0,    0, 0,    0};
        // The tables go first, since they are what gives the later PIDs a meaning. 0x4000 sets the
        // flag that a unit starts in the packet.
        packet(0x4000, kList);
        packet(0x4010, kMap);
        while (reader_.left() > 0) {
            const std::uint8_t kind = reader_.u8();
            // The last PID is the map's own, so the input can also replace the map in the middle
            // of the stream.
            constexpr unsigned kPids[] = {0x100, 0x100, 0x101, 0x10};
            packet(kPids[kind % 4] | (kind & 4 ? 0x4000u : 0), {}, (kind & 0x38) == 0);
        }
        return std::move(stream_);
    }
    Stream tags() {
        // The file header of 9 bytes, which announces pictures and sound, and the size of the tag
        // before the first one, which is zero.
        put({'F', 'L', 'V', 1, 5, 0, 0, 0, 9, 0, 0, 0, 0});
        while (reader_.left() > 0) {
            constexpr std::uint8_t kTypes[] = {9, 9, 8, 18};
            const std::uint8_t kind = reader_.u8();
            const std::size_t length = kind & 0x80 ? reader_.le<std::uint16_t>() : reader_.u8();
            // With bit 0x40 the tag claims 8 bytes more than it has, which reach into its trailer
            // and the next tag.
            const std::size_t there = std::min(length, reader_.left()), told = there + (kind & 0x40 ? 8 : 0);
            const auto high = static_cast<std::uint8_t>(told >> 8), low = static_cast<std::uint8_t>(told);
            put({kTypes[kind % 4], 0, high, low, 0, 0, kind, 0, 0, 0, 0});
            take(length);
            // The trailer counts the true content and the 11 bytes of the tag's header, so it
            // contradicts a wrong length in front.
            const std::size_t end = there + 11;
            put({0, 0, static_cast<std::uint8_t>(end >> 8), static_cast<std::uint8_t>(end)});
        }
        return std::move(stream_);
    }

    Stream chunks() {
        stream_.assign(kAviStart.begin(), kAviStart.end());
        constexpr std::string_view kBefore("H264"), kCodec("XVID");
        // The codec's name is overwritten in place by one of the same size, so the lengths of the
        // lists around it stay right.
        std::ranges::copy(kCodec,
                          std::search(stream_.begin(), stream_.end(), kBefore.begin(), kBefore.end()));
        while (reader_.left() > 0) {
            const std::uint8_t kind = reader_.u8();
            const std::size_t begin = stream_.size() + 8;
            put({'0', '0', 'd', 'c', 0, 0, 0, 0});
            if (kind & 1) put({0, 0, 1, 0xB2, 'D', 'i', 'v', 'X', '5', 'p', 0});
            // Two bits of the kind give 0 to 3 pictures in one chunk. None and several are the
            // cases where a chunk isn't simply a picture.
            for (int pictures = kind >> 1 & 3; pictures > 0; --pictures) {
                put({0, 0, 1, 0xB6, reader_.u8()});
                take(reader_.u8() % 32);
            }
            // The length is known only now and is written back into its place. One byte is enough:
            // at most 11 + 3 * (5 + 31) = 119 bytes are in a chunk.
            stream_[begin - 4] = static_cast<std::uint8_t>(stream_.size() - begin);
            // Chunks begin at even positions. The filler comes after the length was set, so it
            // isn't counted.
            if (stream_.size() % 2 != begin % 2) put({0});
        }
        return std::move(stream_);
    }

private:
    void put(std::initializer_list<std::uint8_t> bytes) { stream_.insert(stream_.end(), bytes); }
    // The optional header of a PES packet with a time stamp only: two bytes of flags, the length 5
    // and the five bytes of the time, two of them from the input. The lengths in program() rely on
    // these being 8 bytes.
    void putHeader() { put({0x80, 0x80, 5, 0x21, reader_.u8(), 1, reader_.u8(), 1}); }
    void take(std::size_t length) {
        const Bytes bytes = reader_.take(std::min(length, reader_.left()));
        stream_.insert(stream_.end(), bytes.begin(), bytes.end());
    }
    // Writes one transport packet, either with the given table or, if the content is empty, with
    // bytes of the input. The counter in the fourth byte stays 0 throughout.
    void packet(unsigned pid, Bytes content, bool isShort = false) {
        const std::size_t end = stream_.size() + 188;
        put({0x47, static_cast<std::uint8_t>(pid >> 8), static_cast<std::uint8_t>(pid), 0x10});
        stream_.insert(stream_.end(), content.begin(), content.end());
        if (content.empty()) {
            // Where a unit starts, a PES header for pictures comes first, on the sound's PID too.
            // Header and start take 18 of the 188 bytes, so the rest to fill is never negative.
            if (pid & 0x4000) {
                put({0, 0, 1, 0xE0, 0, reader_.u8()});
                putHeader();
            }
            take(end - stream_.size());
        }
        // Missing bytes are filled with 0xFF. A short packet ends after 179 bytes, so the next
        // sync byte is 9 bytes early and the parser has to find it again.
        stream_.resize(isShort ? end - 9 : end, 0xFF);
    }

    Quzon::Infra::ByteReader reader_;
    Stream stream_;
};

// A stream of another recorder with some bytes changed, which are mostly those of its headers, and any data
// behind it.
Stream recorderStream(std::size_t format, Bytes data) {
    const Stream sets = {0,    0,    0,    1, 0x67, 0x64, 0, 0x0D, 0xAC, 0xB4, 0x0A, 0x0F,
                         0xD8, 8,    0x80, 0, 0,    3,    0, 0x80, 0,    0,    0x19, 7,
                         0x8A, 0x15, 0x50, 0, 0,    0,    1, 0x68, 0xEF, 0x0F, 0xCB};
    const Stream slice = {0, 0, 0, 1, 0x41, 0x9A, 0x26, 0x22, 0x3F, 0xB7};
    // The key picture has its parameter sets in front, as decoding must be able to start there.
    Stream key = sets;
    key.insert(key.end(), {0, 0, 0, 1, 0x65, 0x88, 0x84, 0, 0x3F});
    const std::vector<VendorStreams::Piece> pieces = {
        {FrameType::Video, true, key}, {FrameType::Video, false, slice}, {FrameType::Video, false, slice}};
    Stream stream = VendorStreams::all()[format].build(pieces);
    Quzon::Infra::ByteReader reader(data);
    for (int changes = reader.u8() % 16; changes > 0; --changes) {
        // The position is taken modulo the size, so each change hits the stream, and its length
        // stays as it was.
        const std::size_t at = reader.le<std::uint16_t>() % stream.size();
        stream[at] = reader.u8();
    }
    stream.insert(stream.end(), reader.rest().begin(), reader.rest().end());
    return stream;
}

Stream streamOf(std::uint8_t choice, Bytes data) {
    constexpr std::size_t kOthers = 100;
    // Choices from 100 to 254 go to the other recorders' formats in turn; 255 never arrives, as it
    // means RTP.
    if (choice >= kOthers) return recorderStream((choice - kOthers) % VendorStreams::all().size(), data);
    using namespace std::string_view_literals;
    // The sv suffix keeps the zeros inside: from a plain literal the view would end at the first
    // one. Each start makes the input look like one kind of stream, the empty one leaves that to
    // the data.
    constexpr std::string_view starts[] = {
        "",       "\0\0\0\1\x67"sv, "\0\0\0\1\x40\1"sv, "\0\0\1\xB0"sv, "\0\0\1\xB3"sv, "RIFF\0\0\0\0WAVE"sv,
        kAviStart};
    // Kinds 0 to 6 put a start before the data, 7 to 11 build a stream from it. A choice of 20
    // gives 8, a program stream.
    const std::size_t kind = choice % 12;
    if (kind == 7) return wrapped(data);
    if (kind == 8) return Packets(data).program();
    if (kind == 9) return Packets(data).transport();
    if (kind == 10) return Packets(data).tags();
    if (kind == 11) return Packets(data).chunks();
    Stream stream(starts[kind].begin(), starts[kind].end());
    stream.insert(stream.end(), data.begin(), data.end());
    return stream;
}

// What the frames hold, each byte read: all that a record leads to must be there.
class Digest {
public:
    void add(const SP_FRAME_INFO& frame) {
        // The fields are added one by one, since the structure also holds pointers, which differ
        // between two runs over the same stream.
        for (const int value :
             {frame.type, frame.subType, frame.status, frame.number, frame.width, frame.height})
            add(&value, sizeof(value));
        add(frame.payload, frame.payloadLength);
        add(frame.frame, frame.frameLength);
        add(frame.ext.privateData, frame.ext.privateLength);
        add(frame.ext.dataB0, frame.ext.lengthB0);
        add(frame.ext.dataB1, frame.ext.lengthB1);
        // These two tables are told as offsets from the frame's beginning. An offset that leads
        // outside is read here and so comes to light.
        add(frame.frame + frame.ext.gridTableOffset, frame.ext.gridTableSize);
        add(frame.frame + frame.ext.tableOffsetB4, frame.ext.tableSizeB4);
    }
    std::uint64_t value = 0;

private:
    void add(const void* data, int length) {
        // A negative length is an error in itself and ends the run. Without data nothing is read,
        // whatever the length.
        if (length < 0) std::abort();
        // The order counts: bytes 1 and 2 give 1 * 31 + 2 = 33, the reverse gives 63. Overflow
        // just wraps, as the value is unsigned.
        for (int i = 0; data && i < length; ++i)
            value = value * 31 + static_cast<const std::uint8_t*>(data)[i];
    }
};

void takeFrames(int handle, Digest& digest) {
    SP_FRAME_INFO frame;
    while (SP_GetOneFrame(handle, &frame) == ParserResult::Ok) {
        // The frame is added before ParseRecord gets the same structure, so the digest holds what
        // the parser gave.
        digest.add(frame);
        // As a file would read it back.
        Stream copy(frame.frame, frame.frame + frame.frameLength);
        Quzon::StreamParser::CQZAVStream reader;
        // This digest is thrown away; it is there to read each byte that the second reading points
        // to.
        if (reader.ParseRecord(copy, frame) == ParserResult::Ok) Digest().add(frame);
    }
}

// Gives the digest of all frames when the stream comes in pieces of this size. A piece must be at
// least 1, or the loop would never advance.
std::uint64_t parse(const Stream& stream, std::size_t piece) {
    const int handle = SP_CreateStreamParser(0);
    // The choice depends on the stream's length alone, so it is the same however the stream is
    // cut.
    SP_CheckFrames(handle, stream.size() % 2 != 0);
    const std::uint8_t key[32] = {1};
    SP_StreamEncryptKey(handle, KeyType::Aes, key, 16);
    SP_StreamEncryptKey(handle, KeyType::Stream, key, 32);
    Digest digest;
    for (std::size_t at = 0; at < stream.size(); at += piece) {
        SP_InputData(handle, &stream[at], static_cast<int>(std::min(piece, stream.size() - at)));
        // After some inputs the frames are left waiting, so several must queue up. With pieces of
        // 10 that happens at 0, 30, 60 and so on.
        if (at % 3) takeFrames(handle, digest);
    }
    // The end of a stream may be held back for bytes that could follow. The flush releases it, so
    // frames are fetched once more.
    SP_FlushBuffer(handle);
    takeFrames(handle, digest);
    SP_Destroy(handle);
    return digest.value;
}

// Packets of RTP, one with each input: a byte chooses the medium, another one the length.
void parsePackets(Bytes data) {
    constexpr int kPictures[] = {VideoCodec::H264, VideoCodec::H265, VideoCodec::MPEG2},
                  kSounds[] = {AudioCodec::AAC, AudioCodec::MP2, AudioCodec::PCM16Other, AudioCodec::AMR};
    // One byte sets all options: 200 gives MPEG-2 (200 % 3 = 2), PCM (66 % 4 = 2) and the discard
    // flag (200 >> 7 = 1). It must be there, which the caller's check of the size ensures.
    const SP_RTP_PARAM options{.encodeType = kPictures[data[0] % 3],
                               .payloadType = 96,
                               .audioSampleRate = 8000,
                               .audioChannels = 1,
                               .discardFlag = data[0] >> 7,
                               .audioPayloadType = 97,
                               .audioEncodeType = kSounds[data[0] / 3 % 4]};
    const int handle = SP_CreateStreamParser(0);
    SP_SetParam(handle, 0, &options, sizeof(options));
    Quzon::Infra::ByteReader reader(data.subspan(1));
    Digest digest;
    for (std::uint8_t number = 0; reader.left() > 0; ++number) {
        const std::uint8_t kind = reader.u8();
        // The lowest bit of the kind chooses between type 96, pictures, and 97, sound; the highest
        // one is the marker. With bit 0x40 the time follows the packet's number, otherwise it is
        // 0.
        Stream packet{0x80,
                      static_cast<std::uint8_t>(96 + kind % 2 + (kind & 0x80)),
                      0,
                      number,
                      0,
                      0,
                      static_cast<std::uint8_t>(kind & 0x40 ? number : 0),
                      0,
                      0,
                      0,
                      0,
                      0};
        const Bytes payload = reader.take(std::min<std::size_t>(reader.u8(), reader.left()));
        packet.insert(packet.end(), payload.begin(), payload.end());
        // The first byte tells the version and which optional parts the header has, so any value
        // here makes the parser look for parts that may not exist.
        if (kind & 0x20) packet[0] = reader.u8();
        // Skipping a number looks like a lost packet. The number has one byte here, so it falls
        // from 255 back to 0.
        if (kind & 0x10) ++number;
        SP_InputData(handle, packet.data(), static_cast<int>(packet.size()));
        takeFrames(handle, digest);
    }
    SP_Destroy(handle);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Two bytes are for the choices, so at least one is left as data.
    if (size < 3) return 0;
    if (data[0] == 0xFF) {
        parsePackets(Bytes(data + 2, size - 2));
        return 0;
    }
    const Stream stream = streamOf(data[0], Bytes(data + 2, size - 2));
    // The frames must not depend on how the stream was cut.
    const std::uint64_t whole = parse(stream, std::max<std::size_t>(stream.size(), 1));
    // A second byte of 0 skips the comparison, any other is the size of the pieces, from 1 to 255.
    // A different digest aborts, which the fuzzer reports as a crash.
    if (data[1] && parse(stream, data[1]) != whole) std::abort();
    return 0;
}
