/*
 * Walks a stream of file headers, group headers and blocks and hands on the picture and sound
 * blocks as frames. ReadFile and ReadGroup keep what the headers tell in members, and BuildBlock
 * uses that to limit, count and describe the blocks behind them, so a block means something only
 * while its group is open. A group's header and first block are built in one step, the later
 * blocks one at a time until group_.blocks is used up. A false from BuildFrame or BuildBlock means
 * that bytes are still to come.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/HikPrivateStream.h"

#include <algorithm>
#include <iterator>

#include "infra/Utils/PackedTime.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kFileHeader = 40, kGroupHeader = 48, kBlockHeader = 20;
constexpr std::uint32_t kNewFile = 0x494D4B48, kOldFile = 0x34484B48,
                        kOldFileToo = 0x344D5348;  // "IMKH", "4HKH", "4MSH"
// The bytes 01 00 00 00 as a window shows them, first byte highest; IsGroup reads the same bytes
// as the little-endian number 1.
constexpr std::uint32_t kGroup = 0x01000000;
constexpr int kBase = 0x1000;  // most numbers count from here
constexpr std::uint16_t kSecondHeight = 0x1002;

namespace Block {
enum : int { Sound = 0x1001, SoundToo = 0x1002, Key = 0x1003, Predicted = 0x1004, Bidirectional = 0x1005 };
}

bool IsFile(std::uint32_t window) {
    return window == kNewFile || window == kOldFile || window == kOldFileToo;
}

// 0 for what is no block.
std::size_t LongestBlock(int type) {
    // A length above these limits shows that the bytes only looked like a block. For pictures the
    // limit is 1920 * 1088 * 3 / 2 = 3133440 bytes.
    if (type == Block::Sound || type == Block::SoundToo) return 1024;
    if (type >= Block::Key && type <= Block::Bidirectional) return 1920 * 1088 * 3 / 2;
    return (type >= 0x2001 && type <= 0x2002) || (type >= 0x3001 && type <= 0x3003) ? 5120 : 0;
}

// Codes 2 to 4 pick from the table, so 3 gives MPEG4; any other code falls back to H26L.
int VideoCodecOf(int code) {
    constexpr int kCodecs[] = {VideoCodec::MPEG2, VideoCodec::MPEG4, VideoCodec::MJPEG};
    return code >= 2 && code <= 4 ? kCodecs[code - 2] : int{VideoCodec::H26L};
}

struct Sound {
    int code, codec, bitRate;
};
constexpr Sound kSounds[] = {
    {0x1000, AudioCodec::MsAdpcm, 0},     {0x1001, AudioCodec::MsAdpcm, 0},
    {0x1002, AudioCodec::G729, 0},        {0x7290, AudioCodec::G729, 0},
    {0x1011, AudioCodec::G722_1, 16'000}, {0x1012, AudioCodec::G722_1, 24'000},
    {0x1013, AudioCodec::G722_1, 32'000}, {0x2000, AudioCodec::MP3, 0},
    {0x3000, AudioCodec::AMR, 0},         {0x7110, AudioCodec::G711uOther, 0},
    {0x7111, AudioCodec::G711a, 0},       {0x7231, AudioCodec::G723_1, 0},
};

struct Size {
    int width, height, secondHeight;
};
constexpr Size kSizes[] = {{352, 288, 240}, {176, 144, 128}, {704, 576, 480}, {704, 288, 240},
                           {96, 80, 64},    {320, 240, 240}, {160, 128, 128}, {528, 384, 320}};

// The mark alone is too common in data to prove a group, so the words at 12, 16 and 24 must be in
// range as well. This also bounds the block count that ReadGroup takes from word 16: up to 3 for
// kind 0x1000, up to 6 for 0x1001.
bool IsGroup(const CHeaderFields& h) {
    const auto isIn = [&h](std::size_t at, std::uint32_t first, std::uint32_t last) {
        return h.le32(at) >= first && h.le32(at) <= last;
    };
    const std::uint32_t kind = h.le32(12);
    return h.le32(0) == 1 && (kind == 0x1000 || kind == 0x1001) &&
           isIn(16, 0x1000, kind == 0x1000 ? 0x1003 : 0x1006) &&
           (isIn(24, 0x1001, 0x1007) || isIn(24, 0x2001, 0x3001));
}

}  // namespace

// Closes the open group, so that stray bytes no longer pass as blocks. Codecs, sound format and
// picture size code stay, since the file header that told them may not come again.
void CHikPrivateStream::Reset() {
    CStreamParseBase::Reset();
    group_ = {};
}

bool CHikPrivateStream::IsStartCode(std::uint32_t window) {
    // The type stands in the first two bytes, low byte first: 03 10 gives a window of 0x0310....,
    // and so 0x03 | 0x1000 = 0x1003, a key picture.
    const int type = static_cast<int>((window >> 24) | (window >> 8 & 0xFF00));
    return window == kGroup || IsFile(window) || (group_.blocks > 0 && LongestBlock(type) > 0);
}

bool CHikPrivateStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const CHeaderFields fields(input.All().subspan(start));
    const std::uint32_t mark = fields.be32(0);
    if (IsFile(mark)) {
        if (input.GetData(start, kFileHeader).empty()) return false;
        ReadFile(fields);
        frame.frameLength = kFileHeader;
        return true;
    }
    if (mark != kGroup) return BuildBlock(input, start, 0, frame);
    if (input.GetData(start, kGroupHeader).empty()) return false;
    // When the first block isn't all there, this header is read again later. That does no harm,
    // because ReadGroup sets the whole group anew.
    if (ReadGroup(fields)) return BuildBlock(input, start, kGroupHeader, frame);
    frame.status = FrameStatus::Damaged;
    return true;
}

bool CHikPrivateStream::BuildBlock(const CLogicData& input, std::size_t start, std::size_t before,
                                   SP_FRAME_INFO& frame) {
    if (input.GetData(start + before, kBlockHeader).empty()) return false;
    const CHeaderFields fields(input.All().subspan(start + before));
    const int type = fields.le16(0);
    const std::size_t length = fields.le32(16);
    // An unknown type has a limit of 0, so any length above that is refused. A group that
    // announced no blocks ends here, too.
    if (group_.blocks == 0 || length > LongestBlock(type)) {
        frame.status = FrameStatus::Damaged;
        return true;
    }
    // The block is counted only once it is whole; counting before this return would take it twice
    // when it is tried again.
    if (!TakeFrame(input, start, before + kBlockHeader, length, frame)) return false;
    --group_.blocks;
    if (type >= Block::Key && type <= Block::Bidirectional && length > 0) {
        DescribePicture(type - Block::Key, fields.le32(8), frame);
    } else if (type == Block::Sound || type == Block::SoundToo) {
        frame.type = FrameType::Audio;
        frame.encodeType = sound_.encodeType;
        frame.sampleRate = sound_.sampleRate;
        frame.channels = sound_.channels;
        frame.bitsPerSample = sound_.bitsPerSample;
        frame.audioBitRate = sound_.audioBitRate;
        frame.number = ++sounds_;
    } else {
        // Other blocks, and pictures without data, use up their place in the group but are not
        // delivered: DeliverFrame drops what has no bytes.
        frame.frame = nullptr;
    }
    frame.time = group_.time;
    return true;
}

bool CHikPrivateStream::FindFrameEnd(const CLogicData&, std::size_t, SP_FRAME_INFO& frame) {
    frame.frame = nullptr;
    // A single byte, because a real header may begin at the very next one.
    frame.frameLength = 1;
    return true;
}

int CHikPrivateStream::DeliverFrame(SP_FRAME_INFO& frame) {
    if (!frame.frame) return ParserResult::Ok;
    frame.streamType = GetStreamType();
    return CStreamParseBase::DeliverFrame(frame);
}

void CHikPrivateStream::ReadFile(const CHeaderFields& h) {
    const bool isNew = h.be32(0) == kNewFile;
    // The old header names no video codec, so videoCodec_ keeps its value.
    if (isNew) videoCodec_ = VideoCodecOf(h.le16(10));
    const auto sound = std::ranges::find(kSounds, h.le16(isNew ? 12 : 32), &Sound::code);
    sound_.encodeType = sound == std::end(kSounds) ? 0 : sound->codec;
    sound_.audioBitRate = sound == std::end(kSounds) ? 0 : sound->bitRate;
    // A bit rate given in the header takes precedence over the one from the table.
    if (isNew && h.le32(20) != 0) sound_.audioBitRate = static_cast<int>(h.le32(20));
    // The old header counts channels from kBase: 0x1001 is one channel, and anything below 0x1000
    // becomes 0 instead of negative.
    sound_.channels = isNew ? h.u8(14) : std::max(h.le16(20) - kBase, 0);
    sound_.bitsPerSample = isNew ? h.u8(15) : h.le16(22);
    sound_.sampleRate = static_cast<int>(h.le32(isNew ? 16 : 24));
    norm_ = isNew ? std::uint16_t{0} : h.le16(18);
    sizeCode_ = !isNew && h.le32(8) == 0x20020302 ? h.le32(28) : 0;
}

bool CHikPrivateStream::ReadGroup(const CHeaderFields& h) {
    if (!IsGroup(h)) return false;
    constexpr std::uint32_t kOneB = 0x1004, kTwoB = 0x1005;
    group_ = {};
    // IsGroup has checked the range, so 0x1003 gives 3 and the result can't be negative.
    group_.blocks = static_cast<int>(h.le32(16)) - kBase;
    // Worked out in 64 bits, so that a word below kBase turns negative and is clamped to 0, which
    // DescribePicture takes as not told; 0x1019 gives 25.
    group_.frameRate = static_cast<int>(std::clamp<std::int64_t>(std::int64_t{h.le32(28)} - kBase, 0, 1000));
    group_.bPictures = h.le32(24) == kTwoB ? 2 : h.le32(24) == kOneB ? 1 : 0;
    group_.time = Infra::unpackTime(h.le32(44));
    // Nothing but these words can hold the size.
    const std::uint32_t code = (sizeCode_ ? sizeCode_ : h.le32(32)) - kBase - 1;
    // Codes count from 0x1001, so 0x1003 is entry 2: 704 x 576, or 704 x 480 under kSecondHeight.
    // A smaller code wraps round to a huge unsigned number and fails this test, as one past the
    // table does; then the words at 36 and 38 are the size itself.
    if (code < std::size(kSizes)) {
        group_.width = kSizes[code].width;
        group_.height = norm_ == kSecondHeight ? kSizes[code].secondHeight : kSizes[code].height;
    } else {
        group_.width = h.le16(36);
        group_.height = h.le16(38);
    }
    return true;
}

void CHikPrivateStream::DescribePicture(int subType, std::uint32_t flags, SP_FRAME_INFO& frame) {
    constexpr std::uint32_t kInterlaced = 0x20;
    frame.type = FrameType::Video;
    frame.subType = subType;
    frame.encodeType = videoCodec_;
    frame.width = group_.width;
    frame.height = group_.height;
    const Bytes body = payloadOf(frame);
    if (CHeaderFields(body).HasStartCode(0)) {
        // The units of a picture tell the codec, and know better how the picture is made.
        const int codec = FindEncodeType(body);
        // The parser is made anew only when the codec changes. A picture that doesn't show its
        // codec gives 0 and goes on with the last one found.
        if (codec && codec != unitCodec_) {
            unitCodec_ = codec;
            parser_ = CreateESParser(codec);
        }
        if (unitCodec_) frame.encodeType = unitCodec_;
        if (parser_) parser_->ParseFrameInfo(body, frame);
    } else {
        // The decoder of this codec wants the header, too.
        frame.payload -= kBlockHeader;
        // The start moved back by the header's 20 bytes, so the length grows by as many and the
        // end stays where it was.
        frame.payloadLength += static_cast<int>(kBlockHeader);
    }
    // Comes after the parser, so that the group's rate wins over the one in the units; 25 is used
    // only when neither tells one. The scan mode is likewise taken from the block's flags.
    if (group_.frameRate) frame.frameRate = group_.frameRate;
    if (frame.frameRate == 0) frame.frameRate = 25;
    frame.interlace = flags & kInterlaced ? ScanMode::Interlaced : ScanMode::Progressive;
    frame.bPictures = group_.bPictures;
    frame.number = ++pictures_;
}

std::size_t CHikPrivateStream::Detect(Bytes data) {
    const CHeaderFields file(data);
    const std::uint32_t mark = file.be32(0);
    if (mark == kOldFile || mark == kOldFileToo) return 4;
    // Ten bytes, since the number at 8 has to be seen as well. A new mark without it still gets
    // the search for a group below.
    if (mark == kNewFile && file.le16(8) == 1) return 10;
    // Five words that fit are no accident, wherever they stand.
    constexpr std::size_t kProof = 28;
    // The last word that IsGroup reads begins at 24 and ends at 28, hence kProof. Comparing one
    // byte first spares the full check at most offsets.
    for (std::size_t at = 0; at + kProof <= data.size(); ++at)
        if (data[at] == 1 && IsGroup(CHeaderFields(data.subspan(at)))) return at + kProof;
    return 0;
}

}  // namespace Quzon::StreamParser
