/*
 * Reads two layouts: the objects of an ASF header, each a 16-byte name, an 8-byte length and its
 * content, and the packets behind them. ReadAsfHeader walks the objects and collects the streams,
 * the packet length and the preroll. An AsfPacketReader is then built over one packet: its
 * constructor reads what holds for the whole packet and sets the state from which Next takes part
 * after part. A part tells its position and length in the packet and holds no bytes, so the caller
 * needs the packet to cut the data out.
 */
#include "streamparser/Src/FileAnalzyer/ASF/AsfPackets.h"

#include <algorithm>
#include <array>
#include <utility>

#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

namespace {

using Guid = std::array<std::uint8_t, 16>;
constexpr Guid kHeader{0x30, 0x26, 0xB2, 0x75, 0x8E, 0x66, 0xCF, 0x11,
                       0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C};
constexpr Guid kData{0x36, 0x26, 0xB2, 0x75, 0x8E, 0x66, 0xCF, 0x11,
                     0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C};
constexpr Guid kFile{0xA1, 0xDC, 0xAB, 0x8C, 0x47, 0xA9, 0xCF, 0x11,
                     0x8E, 0xE4, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65};
constexpr Guid kStream{0x91, 0x07, 0xDC, 0xB7, 0xB7, 0xA9, 0xCF, 0x11,
                       0x8E, 0xE6, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65};
constexpr Guid kVideo{0xC0, 0xEF, 0x19, 0xBC, 0x4D, 0x5B, 0xCF, 0x11,
                      0xA8, 0xFD, 0x00, 0x80, 0x5F, 0x5C, 0x44, 0x2B};
constexpr Guid kAudio{0x40, 0x9E, 0x69, 0xF8, 0x4D, 0x5B, 0xCF, 0x11,
                      0xA8, 0xFD, 0x00, 0x80, 0x5F, 0x5C, 0x44, 0x2B};

bool Is(Bytes name, const Guid& guid) { return std::ranges::equal(name, guid); }

// Takes the content of a stream object, behind its head of 24 bytes. The format follows 54 bytes
// of fixed fields. A stream of another kind, or with too short a format, is left out of the list.
void ReadStream(Bytes object, std::vector<AsfStream>& streams) {
    Infra::ByteReader reader(object);
    const Bytes kind = reader.take(16);
    reader.skip(16 + 8);
    const std::uint32_t length = reader.le<std::uint32_t>();
    reader.skip(4);
    AsfStream stream;
    // Next masks the stream byte of a part with the same 7 bits, so the two numbers can be
    // compared.
    stream.number = reader.le<std::uint16_t>() & 0x7F;
    reader.skip(4);
    // The length is only what the file claims, so it is cut to what the object still has.
    const Bytes format = reader.take(std::min<std::size_t>(length, reader.left()));
    constexpr std::size_t kBeforeBitmap = 11, kLeastBitmap = 40, kLeastWave = 18;
    if (Is(kind, kVideo) && format.size() >= kBeforeBitmap + kLeastBitmap) {
        stream.type = FrameType::Video;
        // Eleven bytes stand before the bitmap header, the last two being its length. A told
        // length of 20 is raised to 40, and one of 5000 in a format of 100 bytes is cut to 89. The
        // size check above keeps the upper bound of the clamp from falling below the lower one.
        const std::size_t bitmap = Infra::getLe<std::uint16_t>(&format[9]);
        ReadVideoFormat(
            format.subspan(kBeforeBitmap, std::clamp(bitmap, kLeastBitmap, format.size() - kBeforeBitmap)),
            stream);
    } else if (Is(kind, kAudio) && format.size() >= kLeastWave) {
        stream.type = FrameType::Audio;
        ReadAudioFormat(format, stream);
    } else {
        return;
    }
    streams.push_back(std::move(stream));
}

}  // namespace

std::uint64_t AsfHeaderLength(Bytes head) {
    return head.size() >= kAsfObjectHead && Is(head.first(16), kHeader)
               ? Infra::getLe<std::uint64_t>(&head[16])
               : 0;
}

bool IsAsfData(Bytes head) { return head.size() >= kAsfObjectHead && Is(head.first(16), kData); }

AsfHeader ReadAsfHeader(Bytes objects) {
    AsfHeader header;
    while (objects.size() >= kAsfObjectHead) {
        // The length counts the head too. One below 24 ends the walk: with 0 the loop would stay
        // at the same object forever.
        const std::uint64_t told = Infra::getLe<std::uint64_t>(&objects[16]);
        if (told < kAsfObjectHead) break;
        // An object that claims more than there is gets the rest, and is then the last one.
        const auto length = static_cast<std::size_t>(std::min<std::uint64_t>(told, objects.size()));
        const Bytes name = objects.first(16),
                    content = objects.subspan(kAsfObjectHead, length - kAsfObjectHead);
        constexpr std::size_t kFileContent = 80;
        if (Is(name, kFile) && content.size() >= kFileContent) {
            header.preroll = Infra::getLe<std::uint32_t>(&content[56]);
            header.packetLength = Infra::getLe<std::uint32_t>(&content[68]);
        }
        if (Is(name, kStream)) ReadStream(content, header.streams);
        objects = objects.subspan(length);
    }
    return header;
}

// Where this returns early, left_ is still 0, so that Next hands out nothing.
AsfPacketReader::AsfPacketReader(Bytes packet) : reader_(packet), size_(packet.size()), end_(packet.size()) {
    std::uint8_t flags = reader_.u8();
    // With the top bit set, error correction data comes first and the low four bits tell its
    // length: 0x82 skips two bytes, and the real flags follow.
    if (flags & 0x80) {
        const int correction = flags & 15;
        if (flags & 0x60 || correction == 0) return;
        reader_.skip(static_cast<std::size_t>(correction));
        flags = reader_.u8();
    }
    fields_ = reader_.u8();
    // These numbers must be read in this order: packet length, sequence, padding. The sequence is
    // read only to get past it.
    const std::size_t told = Number(flags >> 5);
    Number(flags >> 1);
    // A packet that tells less than its size is padded by the difference as well: of 3200 bytes,
    // with 3000 told and a padding of 50, the last 250 are no data.
    const std::size_t padding = Number(flags >> 3) + (told > 0 && told < size_ ? size_ - told : 0);
    reader_.skip(6);  // when it was sent, and for how long it lasts
    end_ -= std::min(padding, end_);
    left_ = 1;
    // Without this bit there is one part, which goes on to the end. With it, the low six bits
    // count the parts and the upper two tell how their lengths are stored.
    if (flags & 1) {
        const std::uint8_t count = reader_.u8();
        left_ = count & 63;
        lengthKind_ = count >> 6;
    }
}

// Looks at the two lowest bits alone, so callers shift the flags without masking them. Kind 0
// takes no bytes and gives 0.
std::uint32_t AsfPacketReader::Number(int kind) {
    switch (kind & 3) {
        case 1:
            return reader_.u8();
        case 2:
            return reader_.le<std::uint16_t>();
        case 3:
            return reader_.le<std::uint32_t>();
        default:
            return 0;
    }
}

// Each stands behind its length in a byte, and is whole.
std::optional<AsfPart> AsfPacketReader::NextSmall() {
    // The length byte counts as well: with 10 bytes left a length of 9 just fits, and 10 is
    // refused. A refusal ends the whole packet, not just this part.
    small_.length = small_.objectLength = reader_.u8();
    small_.position = size_ - reader_.left();
    if (!reader_.ok() || small_.length == 0 || small_.length >= smallLeft_) {
        smallLeft_ = 0;
        left_ = 0;
        return std::nullopt;
    }
    smallLeft_ -= 1 + small_.length;
    reader_.skip(small_.length);
    const AsfPart part = small_;
    // The next one has no number or time of its own: both are counted on from those of the part.
    ++small_.object;
    small_.time += smallStep_;
    return part;
}

std::optional<AsfPart> AsfPacketReader::Next() {
    if (smallLeft_ > 0) return NextSmall();
    if (left_-- <= 0) return std::nullopt;
    AsfPart part;
    const std::uint8_t stream = reader_.u8();
    part.stream = stream & 0x7F;
    part.isKey = stream & 0x80;
    // Two bits for each number: 0x5D means one byte for the object, four for the offset and one
    // for the length of what follows.
    part.object = Number(fields_ >> 4);
    part.offset = Number(fields_ >> 2);
    const std::size_t more = Number(fields_);
    // A length of 1 marks a part with several small objects. The offset field then holds their
    // time, and the single byte the step between them.
    const bool areSmall = more == 1;
    if (areSmall) {
        part.time = std::exchange(part.offset, 0);
        smallStep_ = reader_.u8();
    } else if (more >= 8) {
        part.objectLength = reader_.le<std::uint32_t>();
        part.time = reader_.le<std::uint32_t>();
    }
    // The first 8 bytes were read above: of 10, two are left to skip. Between 2 and 7, all are
    // skipped and object length and time stay 0.
    if (!areSmall) reader_.skip(more >= 8 ? more - 8 : more);
    const std::size_t told = lengthKind_ ? Number(lengthKind_) : SIZE_MAX;
    part.position = size_ - reader_.left();
    // The inner minimum keeps the difference from wrapping where the fields already reach into the
    // padding. The length is then 0, which ends the packet.
    part.length = std::min(told, end_ - std::min(part.position, end_));
    if (!reader_.ok() || part.length == 0) {
        left_ = 0;
        return std::nullopt;
    }
    if (areSmall) {
        // The reader stays at the first length byte, and NextSmall goes on from there. Stream and
        // key flag are carried over to each small object.
        small_ = part;
        smallLeft_ = part.length;
        return NextSmall();
    }
    reader_.skip(part.length);
    return part;
}

}  // namespace Quzon::StreamParser
