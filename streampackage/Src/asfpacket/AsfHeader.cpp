/*
 * Builds the front of an ASF file and the index for its end as plain bytes; writing them is left
 * to the caller. SetVideo and, if there is sound, SetAudio come before Build, which also reads
 * fileLength, packets and duration. Build ends with the head of the data object, so the packets
 * follow directly. Padding keeps its result at 818 bytes with or without sound, so a head written
 * early can be replaced by one with the final figures.
 */
#include "streampackage/Src/asfpacket/AsfHeader.h"

#include <algorithm>
#include <utility>

#include "streampackage/Src/tool/MuxServices.h"
#include "streampackage/Src/tool/WaveFormat.h"
#include "streampackage/Src/tool/Writer.h"

namespace Quzon::StreamPackage {

namespace {

// As it stands in a file: three numbers, then bytes.
struct Guid {
    std::uint32_t first;
    std::uint16_t second, third;
    std::uint8_t rest[8];
};
constexpr Guid kHeader{0x75B22630, 0x668E, 0x11CF, {0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C}};
constexpr Guid kData{0x75B22636, 0x668E, 0x11CF, {0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C}};
constexpr Guid kSimpleIndex{0x33000890, 0xE5B1, 0x11CF, {0x89, 0xF4, 0x00, 0xA0, 0xC9, 0x03, 0x49, 0xCB}};
constexpr Guid kFileProperties{0x8CABDCA1, 0xA947, 0x11CF, {0x8E, 0xE4, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr Guid kStreamProperties{
    0xB7DC0791, 0xA9B7, 0x11CF, {0x8E, 0xE6, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr Guid kExtension{0x5FBF03B5, 0xA92E, 0x11CF, {0x8E, 0xE3, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr Guid kReserved1{0xABD3D211, 0xA9BA, 0x11CF, {0x8E, 0xE6, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65}};
constexpr Guid kLanguages{0x7C4346A9, 0xEFE0, 0x4BFC, {0xB2, 0x29, 0x39, 0x3E, 0xDE, 0x41, 0x5C, 0x85}};
constexpr Guid kExtendedStream{0x14E6A5CB, 0xC672, 0x4332, {0x83, 0x99, 0xA9, 0x69, 0x52, 0x06, 0x5B, 0x5A}};
constexpr Guid kPadding{0x1806D474, 0xCADF, 0x4509, {0xA4, 0xBA, 0x9A, 0xAB, 0xCB, 0x96, 0xAA, 0xE8}};
constexpr Guid kAudioMedia{0xF8699E40, 0x5B4D, 0x11CF, {0xA8, 0xFD, 0x00, 0x80, 0x5F, 0x5C, 0x44, 0x2B}};
constexpr Guid kVideoMedia{0xBC19EFC0, 0x5B4D, 0x11CF, {0xA8, 0xFD, 0x00, 0x80, 0x5F, 0x5C, 0x44, 0x2B}};
constexpr Guid kNoCorrection{0x20FB5700, 0x5B55, 0x11CF, {0xA8, 0xFD, 0x00, 0x80, 0x5F, 0x5C, 0x44, 0x2B}};
constexpr Guid kAudioSpread{0xBFC3CD50, 0x618F, 0x11CF, {0x8B, 0xB2, 0x00, 0xAA, 0x00, 0xB4, 0xE2, 0x20}};
// Of each file that is written here.
constexpr Guid kFileId{0xDF608C92, 0x71EA, 0x43FE, {0x81, 0x04, 0x22, 0x51, 0xD3, 0x94, 0xF3, 0x9D}};

// The video number stands in two objects, the extended stream and the stream properties, and has
// to be the same in both for a player to join them.
constexpr std::uint16_t kVideoNumber = 1, kAudioNumber = 2;

// Adds GUIDs and nested objects to the little-endian writer. Begin leaves the length at 0 and
// returns where the object starts; End fills it in once the content is there. Inner objects have
// to be ended before the outer one, or its length would leave out what comes later.
class AsfWriter : public LeWriter {
public:
    // The three numbers are turned to little-endian and the rest stays in order: 0x75B22630
    // becomes 30 26 B2 75.
    void PutGuid(const Guid& guid) {
        Put32(guid.first);
        Put16(guid.second);
        Put16(guid.third);
        Add(guid.rest);
    }
    // An object has its name and its length in front.
    std::size_t Begin(const Guid& name) {
        PutGuid(name);
        Put64(0);
        // Back over the 16 bytes of the name and 8 of the length.
        return Length() - 24;
    }
    // The length counts the 24 bytes of its own head: an object with 8 bytes of content says 32.
    void End(std::size_t begin) { Change<std::uint64_t>(begin + 16, Length() - begin); }
};

const char* FourLetters(int encodeType) {
    switch (encodeType) {
        case VideoCodec::MPEG4:
            return "M4S2";
        case VideoCodec::MJPEG:
            return "MJPG";
        case VideoCodec::H265:
            return "H265";
        default:
            return "H264";
    }
}

// From the seconds since 1970 to the units of 100 ns since 1601.
std::uint64_t ToFileTime(std::int64_t seconds) {
    // 11,644,473,600 seconds lie between the two starting points; ten million units make a second.
    return static_cast<std::uint64_t>(seconds + 11'644'473'600) * 10'000'000;
}

}  // namespace

void CAsfHeader::SetVideo(const SGFrameInfo& key, std::vector<std::uint8_t> codecData,
                          std::uint64_t interval) {
    video_ = key;
    codecData_ = std::move(codecData);
    interval_ = interval;
    // Taken here and not in Build, so that a repeated Build tells the same creation time.
    created_ = ToFileTime(CurrentTime());
}

void CAsfHeader::SetAudio(const SGFrameInfo& frame, std::uint16_t aacConfig) {
    audio_ = frame;
    aacConfig_ = aacConfig;
}

std::vector<std::uint8_t> CAsfHeader::Build() const {
    constexpr std::size_t kWithoutData = 768;
    // Of a file that breaks off players would play no more than its header tells: without figures they go on.
    const std::uint64_t count = fileLength > 0 ? packets : 0, length = fileLength > 0 ? duration : 0;
    AsfWriter out;
    const std::size_t header = out.Begin(kHeader);
    // Counts the objects directly inside: file properties, extension, video and perhaps audio.
    // Those within the extension don't count.
    out.Put32(HasAudio() ? 4 : 3);
    out.Put8(1);
    out.Put8(2);

    const std::size_t file = out.Begin(kFileProperties);
    out.PutGuid(kFileId);
    // Nobody knows how long a broadcast will be.
    const auto once = [this](std::uint64_t value) { return isBroadcast_ ? std::uint64_t{1} : value; };
    out.Put({once(fileLength), once(created_), once(count), once(length), once(length)});
    out.Put64(0);  // preroll
    // Bit 0 marks a broadcast, bit 1 a file that can be sought.
    out.Put32(isBroadcast_ ? 3 : 2);
    // Smallest and largest packet are the same: with one fixed length, a packet's place follows
    // from its number.
    out.Put({kPacketLength, kPacketLength, 1'511'712u});
    out.End(file);

    // The lengths of the two stream objects written further down, needed here because the padding
    // comes first. A field added to or taken from them has to change 116 or 129 too.
    const std::size_t audioLength = HasAudio() ? 116 : 0, videoLength = 129 + codecData_.size();
    const std::size_t extension = out.Begin(kExtension);
    out.PutGuid(kReserved1);
    out.Put16(6);
    // Filled in below, when the nested objects are complete.
    out.Put32(0);
    const std::size_t inside = out.Length();
    const std::size_t languages = out.Begin(kLanguages);
    out.Put16(1);
    // Bytes, not letters: five letters and the final zero, two bytes each.
    out.Put8(12);
    for (const char letter : {'z', 'h', '-', 'c', 'n', '\0'}) out.Put16(static_cast<std::uint16_t>(letter));
    out.End(languages);
    const std::size_t stream = out.Begin(kExtendedStream);
    out.Zeros(44);  // times, rates and sizes that aren't known
    out.Put32(2);   // can be sought
    out.Put16(kVideoNumber);
    out.Put16(0);
    // Time per picture in units of 100 ns; 25 pictures a second make 400,000.
    out.Put64(interval_);
    out.Put32(0);  // neither names nor extensions
    out.End(stream);
    const std::size_t padding = out.Begin(kPadding);
    // Fills the header object up to 768 bytes. With sound and 40 bytes of codec data, 331 are
    // written by now, this object's head included, so 768 - 116 - 169 - 331 = 152 zeros follow.
    // Codec data draws on the same room, which is 192 bytes with sound and 308 without.
    out.Zeros(kWithoutData - audioLength - videoLength - out.Length());
    out.End(padding);
    // This second, 32-bit length counts only the nested objects; the one that End writes covers
    // the whole extension.
    out.Change(inside - 4, static_cast<std::uint32_t>(out.Length() - inside));
    out.End(extension);

    const auto width = static_cast<std::uint32_t>(video_.width),
               height = static_cast<std::uint32_t>(video_.height);
    const std::size_t video = out.Begin(kStreamProperties);
    out.PutGuid(kVideoMedia);
    out.PutGuid(kNoCorrection);
    // The bitmap header of 40 bytes and the codec data behind it count as one format.
    const auto formatLength = static_cast<std::uint32_t>(40 + codecData_.size());
    out.Put64(0);
    // 11 bytes stand before the format: width, height, one byte and the 16-bit length. With 40
    // bytes of codec data that makes 91.
    out.Put32(11 + formatLength);
    out.Put32(0);
    out.Put16(kVideoNumber);
    out.Put32(0);
    out.Put({width, height});
    out.Put8(2);
    out.Put16(static_cast<std::uint16_t>(formatLength));
    out.Put({formatLength, width, height});
    out.Put<std::uint16_t>({1, 24});
    out.Name(FourLetters(video_.encodeType));
    out.Zeros(20);
    out.Add(codecData_);
    out.End(video);

    if (HasAudio()) {
        const std::size_t audio = out.Begin(kStreamProperties);
        out.PutGuid(kAudioMedia);
        out.PutGuid(kAudioSpread);
        out.Put64(0);
        // Lengths of the two parts below: 30 from the wave format to the ten zeros, 8 for the
        // spread data after them.
        out.Put({30u, 8u});
        out.Put16(kAudioNumber);
        out.Put32(0);
        WaveFormat(audio_).Write(out.Zeros(WaveFormat::kSize));
        out.Put16(2);
        // High byte first, unlike the numbers around it, as AAC decoders read this as a string of
        // bits: 0x1210 goes out as 12 10.
        out.Put<std::uint8_t>(
            {static_cast<std::uint8_t>(aacConfig_ >> 8), static_cast<std::uint8_t>(aacConfig_)});
        out.Zeros(10);
        out.Put8(1);
        out.Put<std::uint16_t>({2048, 2048, 1});
        out.Put8(0);
        out.End(audio);
    }
    out.End(header);

    out.PutGuid(kData);
    // 50 is the head of the data object itself, which ends with the 0x0101 below.
    out.Put64(50 + count * kPacketLength);
    out.PutGuid(kFileId);
    out.Put64(count);
    out.Put16(0x0101);
    return out.Bytes();
}

std::vector<std::uint8_t> CAsfHeader::BuildIndex(const std::vector<IndexEntry>& entries) {
    AsfWriter out;
    const std::size_t index = out.Begin(kSimpleIndex);
    out.PutGuid(kFileId);
    // One entry a second, in units of 100 ns, so an entry's position in the list is its second.
    out.Put64(10'000'000);
    out.Put32(41'960);
    // Six bytes an entry follow a head of 56: a minute of 60 entries takes 416 bytes, an empty
    // list just 56.
    out.Put32(static_cast<std::uint32_t>(entries.size()));
    for (const IndexEntry& entry : entries) {
        out.Put32(entry.packet);
        out.Put16(entry.count);
    }
    out.End(index);
    return out.Bytes();
}

}  // namespace Quzon::StreamPackage
