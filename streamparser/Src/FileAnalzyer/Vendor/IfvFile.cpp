/*
 * Indexes a file by its own index blocks instead of searching its data. FindFrames first passes
 * the header objects, which may name the codec, then goes from block to block and hands each entry
 * to Add. Add turns an entry into a frame and reads the picture itself while the listener wants
 * bytes. Codec, size and rate learned on the way stay in the object and fill in later frames.
 */
#include "streamparser/Src/FileAnalzyer/Vendor/IfvFile.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

namespace Quzon::StreamParser {

namespace {

using Guid = std::array<std::uint8_t, 16>;
constexpr Guid kFile{0x11, 0xD2, 0xD3, 0xAB, 0xBA, 0xA9, 0xCF, 0x11,
                     0x8E, 0xE6, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65};
constexpr Guid kStream{0xE3, 0xCB, 0x1A, 0x4B, 0x0B, 0x10, 0xD0, 0x11,
                       0xA3, 0x9B, 0x00, 0xA0, 0xC9, 0x03, 0x48, 0xF6};
constexpr Guid kData{0x20, 0xDB, 0xFE, 0x4C, 0xF6, 0x75, 0xCF, 0x11,
                     0x9C, 0x0F, 0x00, 0xA0, 0xC9, 0x03, 0x49, 0xCB};
constexpr Guid kIndex{0x74, 0xD4, 0x06, 0x18, 0xDF, 0xCA, 0x09, 0x45,
                      0xA4, 0xBA, 0x9A, 0xAB, 0xCB, 0x96, 0xAA, 0xE8};

constexpr std::size_t kSizeAt = 16;
// A block is a head of 48 bytes with the entry count at 28, then entries of 28 bytes: offset at 0,
// length at 4, kind at 24.
constexpr std::size_t kIndexHead = 48, kCountAt = 28, kEntry = 28;
constexpr std::size_t kLongestObject = 64 * 1024;

bool Is(Bytes object, const Guid& guid) {
    return object.size() >= guid.size() && std::equal(guid.begin(), guid.end(), object.begin());
}

// As much as there is, up to `length`.
std::vector<std::uint8_t> ReadAt(IFileManipulate& file, std::int64_t at, std::size_t length) {
    std::vector<std::uint8_t> data(length);
    const std::int64_t read = file.Seek(at, 0) ? file.Read(data) : 0;
    data.resize(static_cast<std::size_t>(std::max<std::int64_t>(read, 0)));
    return data;
}

}  // namespace

std::size_t CIfvFile::Detect(Bytes data) { return Is(data, kFile) ? kFile.size() : 0; }

// Expects four objects in this order and leaves `at` behind the last one, where the first index
// block must begin.
int CIfvFile::ReadHeaders(IFileManipulate& file, std::int64_t& at) {
    struct Object {
        const Guid* guid;  // null: any
        std::size_t length;
    };
    constexpr Object kObjects[] = {{&kFile, 68}, {nullptr, 20}, {&kStream, 48}, {&kData, 28}};
    for (const Object& object : kObjects) {
        const auto head = ReadAt(file, at, object.length);
        if (head.size() < object.length || (object.guid && !Is(head, *object.guid)))
            return ParserResult::WrongFormat;
        // The stated size counts from the object's start. The lower bound keeps `at` moving: a
        // size of 0 in the second object still leads 20 bytes on.
        const std::size_t length = std::max<std::size_t>(CHeaderFields(head).le32(kSizeAt), object.length);
        if (object.guid == &kStream) ReadCodec(ReadAt(file, at, std::min(length, kLongestObject)));
        at += static_cast<std::int64_t>(length);
    }
    return ParserResult::Ok;
}

// Where in the object the codec stands differs; its letters don't.
void CIfvFile::ReadCodec(Bytes streamObject) {
    struct Codec {
        std::string_view tag;
        int encodeType;
    };
    constexpr Codec kCodecs[] = {{"X264", VideoCodec::H264High},
                                 {"H264", VideoCodec::H264High},
                                 {"MP4S", VideoCodec::MPEG4},
                                 {"m4s2", VideoCodec::MPEG4},
                                 {"M4S2", VideoCodec::MPEG4}};
    // There is no break, so the last matching row wins. Without a match the type stays as it was,
    // and while it is 0, Add looks for it in the pictures.
    for (const Codec& codec : kCodecs)
        if (std::search(streamObject.begin(), streamObject.end(), codec.tag.begin(), codec.tag.end()) !=
            streamObject.end())
            encodeType_ = codec.encodeType;
    parser_ = CreateESParser(encodeType_);
}

int CIfvFile::FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) {
    const std::int64_t length = file.GetLength();
    end = std::min(end, length);
    std::int64_t at = start;
    if (const int result = ReadHeaders(file, at)) return result;
    while (at < end && !IsStopped()) {
        const auto head = ReadAt(file, at, kIndexHead);
        if (head.size() < kIndexHead) return ParserResult::ShortRead;
        if (!Is(head, kIndex)) return ParserResult::WrongFormat;
        const CHeaderFields fields(head);
        const std::int64_t first = at + static_cast<std::int64_t>(kIndexHead);
        const std::int64_t wanted = std::int64_t{fields.le32(kCountAt)} * kEntry;
        // The count comes from the file, so the buffer is held to what is left of the file. A
        // count of a million in a file with 280 bytes left reads 280 bytes, ten entries.
        const auto entries = ReadAt(
            file, first, static_cast<std::size_t>(std::clamp<std::int64_t>(length - first, 0, wanted)));
        for (Bytes rest = entries; rest.size() >= kEntry && !IsStopped(); rest = rest.subspan(kEntry)) {
            Add(file, rest.first(kEntry), length);
            SetProgress(at, end);
        }
        // The whole entries that were there have been added by now, so a cut file keeps them in
        // its index.
        if (std::ssize(entries) < wanted) return ParserResult::ShortRead;
        // The next block begins behind the entries even if the stated size is smaller. With two
        // entries and a size of 80 it goes on 48 + 56 = 104 bytes, and by no less than 48 in any
        // case, so the loop ends.
        at = std::max(first + wanted, at + std::int64_t{fields.le32(kSizeAt)});
    }
    return ParserResult::Ok;
}

void CIfvFile::Add(IFileManipulate& file, Bytes entry, std::int64_t fileLength) {
    constexpr std::uint32_t kKey = 3;
    const CHeaderFields fields(entry);
    const std::int64_t offset = fields.le32(0), length = fields.le32(4);
    // Such an entry is left out before pictures_ counts it, so numbers and times run on without a
    // gap.
    if (length == 0 || length > std::int64_t{kLargestFrame} || offset + length > fileLength) return;
    SP_FRAME_INFO frame;
    frame.type = FrameType::Video;
    frame.subType = fields.le32(24) == kKey ? VideoSubType::Key : VideoSubType::Predicted;
    frame.streamType = StreamType::IFV;
    if (needsBytes_) {
        picture_ = ReadAt(file, offset, static_cast<std::size_t>(length));
        if (encodeType_ == 0) {
            encodeType_ = FindEncodeType(picture_);
            parser_ = CreateESParser(encodeType_);
        }
        SP_FRAME_INFO told;
        // Size and rate change only when the picture tells a width. Others keep the last known
        // values, and a rate of 0 never gets in, as the time below divides by it.
        if (parser_ && parser_->ParseFrameInfo(picture_, told) == 0 && told.width) {
            width_ = told.width;
            height_ = told.height;
            if (told.frameRate) frameRate_ = told.frameRate;
        }
        // Points into picture_, which the next entry's read replaces.
        frame.frame = frame.payload = picture_.data();
    }
    frame.frameLength = frame.payloadLength = static_cast<int>(length);
    frame.framePosition = frame.payloadPosition = offset;
    frame.encodeType = encodeType_;
    frame.width = width_;
    frame.height = height_;
    frame.frameRate = frameRate_;
    frame.interlace = ScanMode::Progressive;
    // Taken before the count goes up, so the first picture is at 0. The third, at 25 a second,
    // gets 2 * 1000 / 25 = 80 ms and number 3.
    frame.timeStamp = static_cast<std::uint32_t>(std::int64_t{pictures_} * 1000 / frameRate_);
    frame.number = ++pictures_;
    // A negative answer stops the reading of pictures, not the index.
    if (OnFrame(frame) < 0) needsBytes_ = false;
}

}  // namespace Quzon::StreamParser
