/*
 * Reads the extension of a QZAV frame, a row of records that each begin with a tag, into the
 * fields of SP_FRAME_INFO. ReadQZAVExtension finds the reader for each tag in kTags and runs them
 * in the order of the records, so where two write the same field the later one wins. Some readers
 * use payloadLength and number of the frame, which the caller must have set before. Pointers put
 * into the frame lead into the extension, so they hold only as long as its bytes do.
 */
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVExtension.h"

#include <algorithm>
#include <iterator>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamParser {

namespace {

// One whole record from its tag on. Bytes behind its end read as zeros: some records come in short forms.
struct Record {
    Bytes bytes;
    std::size_t offset;  // of the tag in the frame

    std::uint8_t u8(std::size_t at) const { return at < bytes.size() ? bytes[at] : std::uint8_t{0}; }
    // Low byte first: the bytes 0x80 0x07 are 0x0780 = 1920.
    std::uint16_t u16(std::size_t at) const { return static_cast<std::uint16_t>(u8(at) | u8(at + 1) << 8); }
    std::uint32_t u32(std::size_t at) const { return u16(at) | std::uint32_t{u16(at + 2)} << 16; }
    std::uint32_t u24(std::size_t at) const { return u32(at) & 0xFFFFFF; }
    // The size of `to` decides how many bytes are taken, and whatever the record lacks is
    // overwritten with zeros.
    void copy(std::size_t at, std::span<std::uint8_t> to) const {
        for (std::uint8_t& byte : to) byte = u8(at++);
    }
    // Null when the record doesn't hold them.
    const std::uint8_t* data(std::size_t at, std::size_t length) const {
        // A length of zero gives null as well, so a pointer from here has at least one byte behind
        // it.
        return length > 0 && at + length <= bytes.size() ? &bytes[at] : nullptr;
    }
};

// 0 and values above 2 count as progressive.
int ScanModeOf(std::uint8_t structure) {
    if (structure == 1) return ScanMode::InterlacedOther;
    return structure == 2 ? ScanMode::Interlaced : ScanMode::Progressive;
}

int VideoCodecOf(std::uint8_t code) {
    // Codes behind the end of the table become 0, no codec.
    return code < Qzav::kVideoCodecs.size() ? Qzav::kVideoCodecs[code] : 0;
}

void ReadSound(std::uint8_t channels, std::uint8_t codec, std::uint8_t rate, SP_FRAME_INFO& frame) {
    frame.channels = channels;
    // Both numbers of G.711 u-law leave here as G711uOther; other codecs keep the number from the
    // record.
    frame.encodeType = codec == AudioCodec::G711u ? int{AudioCodec::G711uOther} : codec;
    frame.bitsPerSample = codec == AudioCodec::PCM8 || codec == AudioCodec::Talk ? 8 : 16;
    // An index outside the table falls back to its first rate.
    frame.sampleRate = static_cast<int>(Qzav::kSampleRates[rate < Qzav::kSampleRates.size() ? rate : 0]);
}

// The short sound record leaves the bit rate to the codec.
int BitRateOf(std::uint8_t codec) {
    // These are the numbers as the record has them, before ReadSound changes any. For others the
    // rate stays 0.
    switch (codec) {
        case 36:
            return 48000;
        case 27:
            return 40000;
        case 28:
        case 34:
        case 44:
            return 32000;
        case 29:
        case 42:
        case 43:
            return 24000;
        case 30:
        case 41:
            return 16000;
        default:
            return 0;
    }
}

// The frame has room for one encryption, so a later record replaces these four values.
// recordOffset leads back to the record within the frame.
void SetEncryption(const Record& record, int method, std::uint32_t offset, std::uint32_t length,
                   SP_FRAME_INFO& frame) {
    frame.encryption.method = method;
    frame.encryption.offset = offset;
    frame.encryption.length = length;
    frame.encryption.recordOffset = static_cast<std::uint32_t>(record.offset);
}

int RingMethodOf(std::uint8_t code) {
    // The order isn't rising: code 2 gives 12 but code 3 gives 11. Codes from 5 on give 0.
    constexpr int kMethods[] = {0, 10, 12, 11, 13};
    return code < std::size(kMethods) ? kMethods[code] : 0;
}

void ReadGrid(const Record& r, SP_FRAME_INFO& frame) {
    frame.ext.gridColumns = r.u8(2);
    frame.ext.gridRows = r.u8(3);
    frame.ext.gridWidth = r.u16(4);
    frame.ext.gridHeight = r.u16(6);
    // The table itself isn't copied, just its place in the frame: for a record at 40 it begins at
    // 48.
    frame.ext.gridTableOffset = static_cast<std::uint32_t>(r.offset + 8);
    frame.ext.gridTableSize = static_cast<std::uint16_t>(r.bytes.size() - 8);
}

void ReadPrivateData(const Record& r, SP_FRAME_INFO& frame) {
    // The bits are added to those already there, so several such records join theirs.
    frame.ext.word9C |= r.u24(1);
    frame.ext.privateLength = r.u16(4);
    frame.ext.privateData = r.data(8, frame.ext.privateLength);
    // privateLength is set by now even if the record is too short for it; the pointer tells
    // whether the data is there.
    if (!frame.ext.privateData) return;
    if (r.u8(6) == 0) frame.ext.byte6Of9C = 1;
    if (r.u8(7) == 0) frame.ext.byte7Of9C = 1;
}

void ReadTableB4(const Record& r, SP_FRAME_INFO& frame) {
    const std::size_t size = std::size_t{r.u8(2)} * r.u8(3) * 8;
    // The table has 8 bytes for each cell: 4 columns and 3 rows need 96 bytes behind the first 4.
    // If they aren't all there, or one count is 0, the frame stays as it was.
    if (!r.data(4, size)) return;
    frame.ext.columnsB4 = r.u8(2);
    frame.ext.rowsB4 = r.u8(3);
    frame.ext.tableOffsetB4 = static_cast<std::uint32_t>(r.offset + 4);
    frame.ext.tableSizeB4 = static_cast<std::uint16_t>(size);
}

void ReadRingKey(const Record& r, SP_FRAME_INFO& frame) {
    // The method and the algorithm below go through the same table of codes.
    SetEncryption(r, RingMethodOf(r.u8(2)), r.u24(3), r.u24(6), frame);
    r.copy(27, frame.encryption.vector);
    frame.encryption.algorithm = RingMethodOf(r.u8(43));
    r.copy(44, frame.encryption.keyId);
    r.copy(64, frame.encryption.key);
}

// Lambdas without captures turn into plain function pointers, so they can stand beside named
// functions in a constexpr table.
struct TagReader {
    std::uint8_t tag;
    void (*read)(const Record&, SP_FRAME_INFO&);
};

// clang-format off
// Where each byte goes. Tags that aren't here are stepped over; 0x84 says nothing to a reader, and the check value
// only to one that checks.
constexpr TagReader kTags[] = {
    {Qzav::Tag::SmallSize, [](const Record& r, SP_FRAME_INFO& f) {
        f.interlace = ScanModeOf(r.u8(1));
        // Counted in steps of 8: 240 is 1920 pixels, and more than 255 * 8 = 2040 can't be said
        // here.
        f.width = r.u8(2) * 8;
        f.height = r.u8(3) * 8;
    }},
    {Qzav::Tag::Codec, [](const Record& r, SP_FRAME_INFO& f) {
        f.encodeType = VideoCodecOf(r.u8(2));
        f.frameRate = r.u8(3);
    }},
    {Qzav::Tag::Size, [](const Record& r, SP_FRAME_INFO& f) {
        f.interlace = ScanModeOf(r.u8(1));
        f.width = r.u16(4);
        f.height = r.u16(6);
    }},
    {Qzav::Tag::Sound, [](const Record& r, SP_FRAME_INFO& f) {
        ReadSound(r.u8(1), r.u8(2), r.u8(3), f);
        f.audioBitRate = BitRateOf(r.u8(2));
    }},
    {Qzav::Tag::Marks85, [](const Record& r, SP_FRAME_INFO& f) { r.copy(1, f.ext.bytes85); }},
    {Qzav::Tag::WholeEncryption, [](const Record& r, SP_FRAME_INFO& f) {
        // Codes 0 to 2 become methods 1 to 3, others 0. The range is the whole payload, so
        // payloadLength must be known already.
        SetEncryption(r, r.u8(1) <= 2 ? r.u8(1) + 1 : 0, 0, static_cast<std::uint32_t>(f.payloadLength), f);
    }},
    {Qzav::Tag::CodedSize, [](const Record& r, SP_FRAME_INFO& f) {
        f.encodeType = VideoCodecOf(r.u8(2));
        // Width and height of the frame stay as they are; this size has fields of its own.
        f.codedWidth = r.u16(4);
        f.codedHeight = r.u16(6);
    }},
    {Qzav::Tag::Mark8B, [](const Record& r, SP_FRAME_INFO& f) { f.byte8B = r.u8(1); }},
    {Qzav::Tag::SoundWithRate, [](const Record& r, SP_FRAME_INFO& f) {
        ReadSound(r.u8(2), r.u8(3), r.u8(4), f);
        f.audioBitRate = r.u8(5) < Qzav::kBitRates.size() ? static_cast<int>(Qzav::kBitRates[r.u8(5)]) : 0;
    }},
    {Qzav::Tag::Fisheye, [](const Record& r, SP_FRAME_INFO& f) {
        r.copy(1, f.ext.bytes91);
        // The fisheye values are shared with the FisheyeLens record, which writes from index 3 on.
        std::ranges::copy(f.ext.bytes91, f.fisheye.begin());
    }},
    {Qzav::Tag::ExactRate, [](const Record& r, SP_FRAME_INFO& f) {
        f.rateNumerator = r.u16(2);
        f.rateDenominator = r.u16(4);
    }},
    {Qzav::Tag::Marks93, [](const Record& r, SP_FRAME_INFO& f) {
        f.ext.has93 = 1;
        f.ext.values93 = {r.u8(1), r.u8(2), r.u8(3), r.u8(4)};
    }},
    {Qzav::Tag::Group, [](const Record& r, SP_FRAME_INFO& f) {
        // The mere presence of this record makes the stream a variant, whatever its bytes say.
        f.streamType = StreamType::QZAVVariant;
        r.copy(1, f.bytes94);
    }},
    {Qzav::Tag::Encryption, [](const Record& r, SP_FRAME_INFO& f) {
        SetEncryption(r, r.u8(1) <= 6 ? r.u8(1) + 1 : 0, r.u16(2), r.u32(4), f);
    }},
    {Qzav::Tag::SoundTrack, [](const Record& r, SP_FRAME_INFO& f) { r.copy(1, f.bytes96); }},
    {Qzav::Tag::Regions, ReadGrid},
    {Qzav::Tag::FisheyeLens, [](const Record& r, SP_FRAME_INFO& f) {
        f.ext.byte9A = r.u8(1);
        f.ext.words9A = {r.u16(2), r.u16(4), r.u16(6)};
        f.fisheye[3] = f.ext.byte9A;
        std::ranges::copy(f.ext.words9A, f.fisheye.begin() + 4);
    }},
    {Qzav::Tag::Marks9B, [](const Record& r, SP_FRAME_INFO& f) { r.copy(1, f.ext.bytes9B); }},
    {Qzav::Tag::PrivateData, ReadPrivateData},
    {Qzav::Tag::MarkA0, [](const Record& r, SP_FRAME_INFO& f) { f.wordA0 = r.u16(2); }},
    {Qzav::Tag::MarkA1, [](const Record& r, SP_FRAME_INFO& f) { f.byteA1 = r.u8(1) & 0x80; }},
    {Qzav::Tag::DataB0, [](const Record& r, SP_FRAME_INFO& f) {
        f.ext.dataB0 = r.data(8, r.u8(7));
        // The length goes to 0 when the record is too short, so it always fits the pointer.
        f.ext.lengthB0 = f.ext.dataB0 ? r.u8(7) : std::uint8_t{0};
        f.ext.wordB0 = r.u16(2);
    }},
    {Qzav::Tag::UserData, [](const Record& r, SP_FRAME_INFO& f) {
        f.ext.dataB1 = r.data(2, r.bytes.size() - 2);
        f.ext.lengthB1 = static_cast<std::uint8_t>(r.bytes.size() - 2);
    }},
    {Qzav::Tag::Reference, [](const Record& r, SP_FRAME_INFO& f) { f.ext.referenceNumber = static_cast<int>(static_cast<std::uint32_t>(f.number) - r.u16(2)); }},
    {Qzav::Tag::KeyCheck, [](const Record& r, SP_FRAME_INFO& f) {
        f.encryption.hasKeyCheck = true;
        // The two halves of the value lie around the salt: the low one at 2, the high one at 6.
        f.encryption.keyCheck = r.u16(2) | std::uint32_t{r.u16(6)} << 16;
        r.copy(4, f.encryption.keySalt);
    }},
    {Qzav::Tag::TableB4, ReadTableB4},
    {Qzav::Tag::StreamKey, [](const Record& r, SP_FRAME_INFO& f) {
        const int method = r.u8(2) == 1 ? 8 : r.u8(2) == 2 ? 13 : 0;
        SetEncryption(r, method, r.u16(3), r.u24(6), f);
        // Just the first 16 bytes of keyId are written; RingKey fills all of it.
        r.copy(9, std::span(f.encryption.keyId).first(16));
        f.encryption.checkValue = r.u16(25);
        r.copy(27, f.encryption.vector);
    }},
    {Qzav::Tag::RingKey, ReadRingKey},
    {Qzav::Tag::LeadIn, [](const Record& r, SP_FRAME_INFO& f) {
        // The tag alone isn't enough: the whole record must equal the known one.
        f.isLeadIn = std::ranges::equal(r.bytes, Qzav::kLeadInRecord);
    }},
};
// clang-format on

const TagReader* Find(std::uint8_t tag) {
    // Null for a tag without a reader, which the caller then steps over.
    const TagReader* found =
        std::find_if(std::begin(kTags), std::end(kTags), [tag](const TagReader& t) { return t.tag == tag; });
    return found == std::end(kTags) ? nullptr : found;
}

}  // namespace

void ReadQZAVExtension(Bytes extension, SP_FRAME_INFO& frame) {
    Qzav::forEachRecord(extension, [&](Bytes bytes) {
        const auto offset = static_cast<std::size_t>(bytes.data() - extension.data());
        // Offsets count from the start of the frame, so the header before the extension is added.
        const Record record{bytes, Qzav::kHeaderSize + offset};
        const std::uint8_t tag = record.u8(0);
        // A length of 2 covers just the tag and the length itself. Such a record is skipped, or
        // its zeros would overwrite what others have said. Reference is read whatever its second
        // byte is.
        const bool isEmpty =
            tag >= Qzav::kFirstWithLength && tag != Qzav::Tag::Reference && record.u8(1) <= 2;
        const TagReader* known = isEmpty ? nullptr : Find(tag);
        if (known) known->read(record, frame);
    });
    // This waits for the end, since codec and scan mode can come from different records in either
    // order.
    if (frame.encodeType == VideoCodec::MPEG4 || frame.encodeType == VideoCodec::H264)
        frame.interlace = ScanMode::Progressive;
}

std::optional<QZAVPayloadCheck> FindQZAVPayloadCheck(Bytes extension) {
    std::optional<QZAVPayloadCheck> found;
    Qzav::forEachRecord(extension, [&found](Bytes bytes) {
        const Record record{bytes, 0};
        // With several check records the last one counts; with none the result stays empty.
        if (record.u8(0) == Qzav::Tag::Check) found = QZAVPayloadCheck{record.u8(7), record.u32(1)};
    });
    return found;
}

}  // namespace Quzon::StreamParser
