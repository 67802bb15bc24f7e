/*
 * Turns the map packet of a program stream into stream types by id, plus what the recorders' own
 * descriptors tell of date, picture and sound. ReadProgramMap splits the packet into descriptors
 * of the whole program and a list of streams, each with descriptors of its own. Both kinds go
 * through ReadDescriptors, which picks the reader and fills the same ProgramMap, so a later
 * descriptor replaces what an earlier one told. Damage ends the reading, but what was found before
 * it is kept.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PSMap.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PESParser.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

constexpr const char* kSource = ".\\Src\\StreamAnalzyer\\MPEG-2\\PSStream";

// The tags run from 0x40 to 0x44 without a gap; ReadHik uses their distance from the first as an
// index.
enum : int { kHikStream = 0x40, kHikDevice, kHikVideo, kHikAudio, kHikClip };
constexpr std::size_t kQzesLength = 20;

bool IsQzes(Bytes descriptor) {
    return descriptor.size() >= 4 && Infra::getBe<std::uint32_t>(&descriptor[0]) == 0x515A4553;
}

// Size and rate stand in the pictures, sound tells its own format: the date alone is needed.
void ReadQzes(Bytes descriptor, int id, ProgramMap& map) {
    constexpr std::size_t kDate = 16;
    map.flavour = StreamType::QZPS;
    // The date takes bytes 16 to 19, hence the full 20. Descriptors of the whole program come with
    // id 0, which is no video id, so they set the flavour alone.
    if (PsCode::IsVideo(id) && descriptor.size() >= kQzesLength)
        map.time = Infra::unpackTime(Infra::getLe<std::uint32_t>(&descriptor[kDate]));
}

// Reads 45 bits from byte 6 on, which end within byte 11: the 12 bytes that ReadHik asks for are
// just enough. The year counts from 2000, so 24 is 2024.
SP_TIME ReadHikTime(Bytes descriptor) {
    CBitReader bits(descriptor.subspan(6));
    SP_TIME time;
    time.year = 2000 + static_cast<int>(bits.GetBits(8));
    time.month = static_cast<int>(bits.GetBits(4));
    time.day = static_cast<int>(bits.GetBits(5));
    time.hour = static_cast<int>(bits.GetBits(5));
    time.minute = static_cast<int>(bits.GetBits(6));
    time.second = static_cast<int>(bits.GetBits(6));
    bits.GetBit();
    time.millisecond = static_cast<int>(bits.GetBits(10));
    return time;
}

// Takes 79 bits from byte 6 on, so a descriptor needs 16 bytes.
HikVideo ReadHikVideo(Bytes descriptor) {
    CBitReader bits(descriptor.subspan(6));
    HikVideo video;
    video.width = static_cast<int>(bits.GetBits(16));
    video.height = static_cast<int>(bits.GetBits(16));
    video.isInterlaced = bits.GetBit();
    video.bPictures = static_cast<int>(bits.GetBits(2));
    bits.SkipBits(5 + 16);
    video.frameInterval = static_cast<int>(bits.GetBits(23));
    return video;
}

// Begins a byte earlier than the others: 46 bits from byte 5 on need 11 bytes.
HikAudio ReadHikAudio(Bytes descriptor) {
    CBitReader bits(descriptor.subspan(5));
    HikAudio audio;
    audio.bitRate = static_cast<int>(bits.GetBits(22));
    bits.SkipBits(2);
    audio.sampleRate = static_cast<int>(bits.GetBits(22));
    return audio;
}

bool HasMark(Bytes descriptor) {
    if (descriptor[2] == 'H' && descriptor[3] == 'K') return true;
    PARSER_LOG(kSource, Infra::LogLevel::Warn, "Wrong compony mark, need:'HK', actual:'%c%c'.\n",
               descriptor[2], descriptor[3]);
    return false;
}

void ReadHik(Bytes descriptor, ProgramMap& map) {
    struct Kind {
        const char* name;
        std::size_t least;
    };
    // In the order of the tags. The sizes include tag and length byte and cover all that the
    // readers take, as those don't check for themselves.
    constexpr Kind kKinds[] = {
        {"Stream", 12}, {"Device", 20}, {"Video", 16}, {"Audio", 11}, {"Video Clip", 10}};
    // Set before the size is checked: even a descriptor that is too short shows whose stream this
    // is.
    map.flavour = StreamType::HikPS;
    const int tag = descriptor[0];
    const Kind& kind = kKinds[tag - kHikStream];
    if (descriptor.size() < kind.least) {
        PARSER_LOG(kSource, Infra::LogLevel::Warn,
                   "Descriptor len is too small, MAYBE not HIK %s descriptor.\n", kind.name);
        return;
    }
    // Of the kinds read here, the stream descriptor alone is tested for the mark.
    if (tag == kHikStream && HasMark(descriptor)) map.time = ReadHikTime(descriptor);
    if (tag == kHikVideo) map.video = ReadHikVideo(descriptor);
    if (tag == kHikAudio) map.audio = ReadHikAudio(descriptor);
}

void ReadDescriptors(Bytes rest, int id, ProgramMap& map) {
    while (rest.size() >= 2) {
        // The length byte counts neither itself nor the tag.
        std::size_t length = std::size_t{rest[1]} + 2;
        if (IsQzes(rest)) {
            ReadQzes(rest, id, map);
            // Here the second byte belongs to the signature and is no length: 0x5A would skip 92
            // bytes instead of 20.
            length = kQzesLength;
        } else if (rest[0] >= kHikStream && rest[0] <= kHikClip) {
            if (length > rest.size()) return;
            ReadHik(rest.first(length), map);
        }
        // A length beyond the end leaves nothing, which ends the loop.
        rest = rest.subspan(std::min(length, rest.size()));
    }
}

}  // namespace

int VideoCodecOf(int streamType) {
    switch (streamType) {
        case 0x02:
            return VideoCodec::MPEG2;
        case 0x10:
            return VideoCodec::MPEG4;
        case 0x1B:
            return VideoCodec::H264High;
        case 0x24:
            return VideoCodec::H265;
        // From 0x80 on, the MPEG-2 standard leaves the types to private use.
        case 0x80:
            return VideoCodec::SVAC;
        case 0xB0:
            return VideoCodec::H26L;
        case 0xB1:
            return VideoCodec::MJPEG;
        default:
            return 0;
    }
}

int AudioCodecOf(int streamType) {
    switch (streamType) {
        case 0x03:
        case 0x04:
            return AudioCodec::MP2;
        case 0x0F:
            return AudioCodec::AAC;
        case 0x90:
            return AudioCodec::G711a;
        case 0x91:
            return AudioCodec::G711uOther;
        case 0x92:
            return AudioCodec::G722_1;
        case 0x93:
            return AudioCodec::G723_1;
        case 0x96:
            return AudioCodec::G726_32;
        case 0x99:
            return AudioCodec::G729;
        case 0x9C:
            return AudioCodec::PCM8;
        default:
            return 0;
    }
}

ProgramMap ReadProgramMap(Bytes packet) {
    constexpr std::size_t kHead = 12, kChecksum = 4, kEntry = 4;
    ProgramMap map;
    if (packet.size() < kHead + kChecksum) {
        PARSER_LOG(kSource, Infra::LogLevel::Warn, "PS MAP must more than %d bytes, actual:%d.\n",
                   static_cast<int>(kHead + kChecksum), static_cast<int>(packet.size()));
        return map;
    }
    const std::size_t info = Infra::getBe<std::uint16_t>(&packet[8]);
    // From the program's descriptors up to the checksum: 26 bytes of a packet of 40. If info is
    // 12, the list's length field takes 2 more and 12 are left for streams.
    Bytes rest = packet.subspan(10, packet.size() - 10 - kChecksum);
    // The 2 are the length field of the stream list, which is skipped below and so has to be there
    // as well.
    if (info + 2 > rest.size()) {
        PARSER_LOG(kSource, Infra::LogLevel::Warn,
                   "Program_stream_info_length(%d) is too large, PS MAP len(%d).\n", static_cast<int>(info),
                   static_cast<int>(packet.size()));
        return map;
    }
    ReadDescriptors(rest.first(info), 0, map);
    // The list of streams runs up to the checksum, whatever length some recorders write before it.
    rest = rest.subspan(info + 2);
    while (rest.size() >= kEntry) {
        const int type = rest[0], id = rest[1];
        const std::size_t length = Infra::getBe<std::uint16_t>(&rest[2]);
        rest = rest.subspan(kEntry);
        if (length > rest.size()) {
            PARSER_LOG(kSource, Infra::LogLevel::Warn, "Wrong stream info len in PS MAP.\n");
            break;
        }
        // An id that comes twice keeps its last type.
        map.streams[id] = type;
        ReadDescriptors(rest.first(length), id, map);
        rest = rest.subspan(length);
    }
    return map;
}

}  // namespace Quzon::StreamParser
