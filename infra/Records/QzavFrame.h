#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// The QZAV frame, in which recorders store and send everything: what its bytes mean, once for reader and
// writer. All numbers are little-endian.
//
//   header     24  "QZAV", kind, sub kind, 1, 0, frame number (4), total length (4),
//                  date and time (4, packed), time stamp in ms (2), length of the extension,
//                  sum of the 23 bytes before
//   extension      0 to 255 bytes of records; each begins with its tag
//   payload
//   trailer     8  "qzav", total length (4)

namespace Quzon::Qzav {

constexpr std::array<std::uint8_t, 4> kHeaderMagic = {'Q', 'Z', 'A', 'V'};
constexpr std::array<std::uint8_t, 4> kTrailerMagic = {'q', 'z', 'a', 'v'};
constexpr std::size_t kHeaderSize = 24;
constexpr std::size_t kTrailerSize = 8;
constexpr std::size_t kMaxExtension = 255;
constexpr std::uint32_t kMaxFrameLength = 20'971'519;

namespace At {
enum : std::size_t {
    Kind = 4,
    SubKind = 5,
    Number = 8,
    TotalLength = 12,
    DateTime = 16,
    TimeStamp = 20,
    ExtensionLength = 22,
    HeaderSum = 23,
};
}

constexpr std::uint8_t headerSum(const std::uint8_t* header) {
    std::uint8_t sum = 0;
    for (std::size_t i = 0; i < At::HeaderSum; ++i) sum = static_cast<std::uint8_t>(sum + header[i]);
    return sum;
}

namespace Kind {
enum : std::uint8_t {
    PrivateData = 0x55,  // the sub kind is the sub type; 0 stands for 256
    Audio = 0xF0,
    Data = 0xF1,
    DataToo = 0xF2,
    Picture = 0xFB,    // stands alone: JPEG, or video of nothing but key frames
    Predicted = 0xFC,  // sub kind 1: from the key frame alone
    Key = 0xFD,        // sub kinds 1 and 2: the "smart" ones
    Bidirectional = 0xFE,
};
}

// Data frames: sub kind to sub type. Sub kind 6 is an attachment and names its sub type in its payload.
constexpr std::uint8_t kAttachmentSubKind = 6;
constexpr std::array<std::uint8_t, 26> kDataSubTypes = {15, 0,  0, 0, 0,  7,  0,  0, 13, 12, 10, 9,  17,
                                                        14, 11, 0, 0, 22, 21, 23, 0, 24, 25, 26, 27, 28};

// An attachment begins with its tag, the CRC-32 of its data and their length (4 bytes each).
constexpr std::size_t kAttachmentHead = 12;
struct AttachmentTag {
    std::uint8_t subType;
    std::array<std::uint8_t, 4> tag;
};
constexpr std::array<AttachmentTag, 3> kAttachmentTags = {
    {{4, {'T', 'E', 'X', 'T'}}, {5, {'J', 'P', 'E', 'G'}}, {6, {'B', 'M', 'P', ' '}}}};

// Each extension record begins with its tag, which tells what it holds. Of those that are called after their
// number nobody here knows more.
namespace Tag {
enum : std::uint8_t {
    SmallSize = 0x80,  // in units of 8
    Codec = 0x81,      // and rate, of pictures
    Size = 0x82,
    Sound = 0x83,
    Marks85 = 0x85,
    Check = 0x88,            // of the payload
    WholeEncryption = 0x89,  // of all of the payload
    CodedSize = 0x8A,        // where pictures are coded in another one
    Mark8B = 0x8B,
    SoundWithRate = 0x8C,  // with its bit rate
    Fisheye = 0x91,
    ExactRate = 0x92,
    Marks93 = 0x93,
    Group = 0x94,  // of frames that belong together
    Encryption = 0x95,
    SoundTrack = 0x96,  // of several
    Regions = 0x99,     // of the picture, as a table
    FisheyeLens = 0x9A,
    Marks9B = 0x9B,
    PrivateData = 0x9C,
    MarkA0 = 0xA0,
    MarkA1 = 0xA1,
    DataB0 = 0xB0,
    UserData = 0xB1,
    Reference = 0xB2,  // the frame that this one is predicted from
    KeyCheck = 0xB3,   // to try a key
    TableB4 = 0xB4,
    StreamKey = 0xB5,  // keys stand in the stream
    RingKey = 0xB6,
    LeadIn = 0xF7,
};
}

// From this tag on records tell their length themselves.
constexpr std::uint8_t kFirstWithLength = 0xB0;

// The length of the extension record at the start of these bytes, with its tag. It may be more than there is.
constexpr std::size_t recordLength(std::span<const std::uint8_t> from) {
    constexpr std::array<std::uint8_t, 10> kEight = {
        Tag::Size,      Tag::Check,   Tag::CodedSize,  Tag::SoundWithRate, Tag::Fisheye,
        Tag::ExactRate, Tag::Marks93, Tag::Encryption, Tag::FisheyeLens,   Tag::Marks9B};
    const auto byte = [from](std::size_t at) { return at < from.size() ? std::size_t{from[at]} : 0; };
    const std::size_t tag = byte(0), told = byte(1);
    if (tag == Tag::Regions) return 8 + 16 * byte(2) * byte(3);
    if (tag == Tag::PrivateData) return 8 + (byte(4) | byte(5) << 8);
    if (tag < kFirstWithLength) return std::ranges::count(kEight, tag) > 0 ? 8 : 4;
    // Of those that are known, one without any content has four bytes.
    const bool isEmpty = told == 0 || (told <= 2 && tag <= Tag::RingKey && tag != Tag::Reference);
    return isEmpty ? 4 : told;
}

// Calls take(record) for each record of an extension, from its tag on. One that claims more than there is
// ends the walk: what stands before it counts.
template <typename Take>
constexpr void forEachRecord(std::span<const std::uint8_t> extension, Take take) {
    while (!extension.empty()) {
        const std::size_t length = recordLength(extension);
        if (length > extension.size()) return;
        take(extension.first(length));
        extension = extension.subspan(length);
    }
}

// An extension record that no recorder writes: the frame stands before a part that was cut out of a
// recording. It brings the first picture of that with headers that the recorder told only earlier. Readers
// that don't know it show that picture twice.
constexpr std::array<std::uint8_t, 8> kLeadInRecord = {Tag::LeadIn, 8, 'L', 'E', 'A', 'D', 'I', 'N'};

// Codes of the extension records, each by its position. Code 0 says nothing: a sample rate is then 8000.
constexpr std::array<std::uint8_t, 16> kVideoCodecs = {0, 1, 2, 1, 0, 3, 0, 0, 4, 9, 10, 11, 12, 35, 129, 13};
constexpr std::array<std::uint32_t, 14> kSampleRates = {8000,  4000,  8000,  11025, 16000,  20000,  22050,
                                                        32000, 44100, 48000, 96000, 128000, 192000, 64000};
constexpr std::array<std::uint32_t, 22> kBitRates = {
    0,     16000, 32000,  5300,   6300,   8000,   24000,  40000,  48000,  56000,  64000,
    80000, 96000, 112000, 128000, 144000, 160000, 192000, 224000, 256000, 320000, 384000};

// The code to write for a value; 0 when the format has none.
template <typename T, std::size_t N>
constexpr std::uint8_t codeOf(const std::array<T, N>& table, std::uint32_t value) {
    for (std::size_t code = 1; code < N; ++code)
        if (table[code] == value) return static_cast<std::uint8_t>(code);
    return 0;
}

}  // namespace Quzon::Qzav
