/*
 * Writes an AVI file as a row of RIFF segments, each with its own list of chunks. WriteHeader has
 * to come first: it opens the first segment and moves `end_` off 0, without which InputData and
 * Finish fail. Pictures and sound meet in PutChunk, which appends the data, notes it in the
 * indexes and the header list, and closes a segment that has grown too large. Sizes and the header
 * list are written over in place when a segment closes, so Finish only has to close the last one.
 */
#include "streampackage/Src/avipacket/AviPacket.h"

#include <algorithm>
#include <utility>

#include "streampackage/Src/avipacket/RiffWriter.h"
#include "streampackage/Src/tool/AudioTool.h"
#include "streamparser/Src/ESParse/AudioFrame.h"

namespace Quzon::StreamPackage {

namespace {

constexpr std::int64_t kChunkHead = 8;
// The order matters: VideoTypes gives out the first four and AudioTypes the first five of the list
// below. The rest are accepted by IsFrameSupported without being listed.
constexpr int kVideo[] = {VideoCodec::MPEG4, VideoCodec::H264,     VideoCodec::MJPEG,
                          VideoCodec::H265,  VideoCodec::H264High, VideoCodec::H264Other};
constexpr int kAudio[] = {AudioCodec::G711a,      AudioCodec::G711uOther, AudioCodec::AAC,
                          AudioCodec::PCM16Other, AudioCodec::G711u,      AudioCodec::PCM8};

bool Has(std::span<const int> list, int encodeType) { return std::ranges::count(list, encodeType) > 0; }

}  // namespace

std::span<const int> CAviPacket::VideoTypes() const { return std::span(kVideo).first(4); }
std::span<const int> CAviPacket::AudioTypes() const { return std::span(kAudio).first(5); }

bool CAviPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    return (frame.type == FrameType::Video && Has(kVideo, frame.encodeType)) ||
           (frame.type == FrameType::Audio && Has(kAudio, frame.encodeType));
}

// The streams described here are provisional: the first key frame and the first sound written
// replace them. Without a header the file begins with a list that names no streams.
int CAviPacket::WriteHeader(const SGHeaderInfo* header) {
    if (!Callbacks().output) return SGResult::NullArgument;
    if (header && header->videoEncodeType != 0) {
        SGFrameInfo picture;
        picture.encodeType = header->videoEncodeType;
        picture.width = header->width;
        picture.height = header->height;
        picture.frameRate = header->frameRate;
        list_.SetVideo(picture);
    }
    if (header && Has(kAudio, header->audioEncodeType)) {
        SGFrameInfo sound;
        sound.encodeType = header->audioEncodeType;
        sound.sampleRate = header->sampleRate;
        sound.bitsPerSample = header->bitsPerSample;
        sound.channels = header->channels;
        list_.SetAudio(sound);
    }
    return BeginSegment() ? SGResult::Ok : SGResult::Failure;
}

int CAviPacket::InputData(const SGFrameInfo& frame) {
    if (end_ == 0) return SGResult::Failure;
    // A video frame without data stands for a missing picture. It passes although CheckFrame
    // refuses it, and becomes an empty chunk: time in AVI follows from the number of chunks, so
    // leaving it out would make all later pictures early.
    const bool isGap = frame.type == FrameType::Video && frame.payloadLength == 0;
    const int refused = CheckFrame(frame);
    if (refused == SGResult::Unsupported || (refused != SGResult::Ok && !isGap)) return refused;
    return frame.type == FrameType::Video ? PutPicture(frame) : PutSound(frame);
}

int CAviPacket::PutPicture(const SGFrameInfo& frame) {
    const bool isGap = frame.payloadLength == 0;
    const bool isKey = !isGap && (isKeySubType(frame.subType) || frame.encodeType == VideoCodec::MJPEG);
    if (!hasPicture_) {
        if (!isKey) return SGResult::Ok;  // nothing could decode it
        // The list on disk is written over at once, so a file that is never finished still
        // describes its pictures.
        list_.SetVideo(frame);
        hasPicture_ = true;
        if (!WriteHeaderList()) return SGResult::Failure;
    } else if (frame.rateOfFile.first > 0) {
        // A frame may bring a better rate for the whole file, which then replaces the one found at
        // the first key frame.
        list_.SetRate(frame.rateOfFile);
        if (!WriteHeaderList()) return SGResult::Failure;
    }
    return PutChunk(AviStream::Video, payloadOf(frame), isKey);
}

int CAviPacket::PutSound(const SGFrameInfo& frame) {
    if (!hasPicture_) return SGResult::Ok;
    if (frame.sampleRate <= 0 || frame.channels <= 0) return SGResult::Failure;
    if (frame.encodeType == AudioCodec::AAC) return PutAac(frame);
    if (!BeginSound(frame, 0)) return SGResult::Failure;
    return PutChunk(AviStream::Audio, payloadOf(frame), true);
}

bool CAviPacket::BeginSound(const SGFrameInfo& frame, std::uint16_t aacConfig) {
    // Only the first call describes the sound; later frames can't change the format.
    if (std::exchange(hasSound_, true)) return true;
    list_.SetAudio(frame, aacConfig);
    return WriteHeaderList();
}

// Players count a chunk as one frame, without its header.
int CAviPacket::PutAac(const SGFrameInfo& frame) {
    using StreamParser::kAdtsHeaderSize;
    // 0xF1 marks an ADTS header without a checksum. One with a checksum is longer, and cutting off
    // kAdtsHeaderSize bytes would leave part of it in front of the data.
    const auto beginsFrame = [](Bytes data) {
        return data.size() > kAdtsHeaderSize && data[0] == 0xFF && data[1] == 0xF1;
    };
    Bytes rest = payloadOf(frame);
    // A payload that doesn't begin with such a header is passed over without an error.
    if (!beginsFrame(rest)) return SGResult::Ok;
    for (Bytes one; StreamParser::TakeAudioFrame(rest, AudioCodec::AAC, one);) {
        if (!beginsFrame(one)) continue;
        if (!BeginSound(frame, AacConfigOf(one))) return SGResult::Failure;
        const int result = PutChunk(AviStream::Audio, one.subspan(kAdtsHeaderSize), true);
        if (result != SGResult::Ok) return result;
    }
    return SGResult::Ok;
}

int CAviPacket::PutChunk(int stream, Bytes data, bool isKey) {
    // The next segment is opened only when there is a chunk for it, so a file that ends just as
    // one fills up gets no empty segment.
    if (!segment_.isOpen && !BeginSegment()) return SGResult::Failure;
    // The two indexes mark opposite things: the old one sets a bit for key frames, the new one
    // sets a bit for all others.
    constexpr std::uint32_t kOldKey = 0x10, kNoKey = 1u << 31;
    const std::uint32_t name = CodeOf(AviStream::kChunks[stream]);
    const auto length = static_cast<std::uint32_t>(data.size());
    const std::int64_t position = end_;
    const std::uint8_t pad[1] = {};
    // Chunks begin at even positions. The pad byte isn't part of the length in the head or in the
    // indexes.
    if (!Append(LongsOf({name, length})) || !Append(data) || (length % 2 != 0 && !Append(pad))) {
        end_ = position;  // the next chunk takes its place
        return SGResult::Failure;
    }

    // Counted from the name "movi". In the first segment that stands at 12 + 4104 + 8 = 4124 and
    // the first chunk at 4128, so the old index gets 4, the head of the chunk, and the new one 4 +
    // 8 = 12, its data.
    const auto offset = static_cast<std::uint32_t>(position - segment_.movi);
    const auto entry =
        LongsOf({offset + static_cast<std::uint32_t>(kChunkHead), length | (isKey ? 0 : kNoKey)});
    std::vector<std::uint8_t>& index = segment_.indexes[static_cast<std::size_t>(stream)];
    index.insert(index.end(), entry.begin(), entry.end());
    // The old index covers only the first segment.
    if (segment_.start == 0) {
        const auto old = LongsOf({name, isKey ? kOldKey : 0, offset, length});
        oldIndex_.insert(oldIndex_.end(), old.begin(), old.end());
    }
    list_.CountChunk(stream, length);
    // Checked after the chunk was written, so a segment exceeds the limit by its last chunk.
    const bool isFull = end_ - segment_.start - kChunkHead > segmentSize_;
    return !isFull || EndSegment(false) ? SGResult::Ok : SGResult::Failure;
}

bool CAviPacket::Write(Bytes data, std::int64_t position) {
    return Deliver(data, SGSeek::FromStart, position) == data.size();
}

// Moves `end_` even when the write fails, so that later parts keep their places. PutChunk takes
// the step back itself.
bool CAviPacket::Append(Bytes data) {
    const bool isWritten = Write(data, end_);
    end_ += static_cast<std::int64_t>(data.size());
    return isWritten;
}

bool CAviPacket::WriteHeaderList() { return Write(list_.Build(), CAviHdrlList::kPosition); }

bool CAviPacket::BeginSegment() {
    // Has to be read before the first Append, which moves `end_`.
    const bool isFirst = end_ == 0;
    segment_.start = end_;
    for (auto& index : segment_.indexes) index.clear();
    segment_.isOpen = true;
    RiffWriter head;
    head.Begin("RIFF");
    head.Name(isFirst ? "AVI " : "AVIX");
    bool isWritten = Append(head.Bytes());
    if (isFirst) isWritten = Append(list_.Build()) && isWritten;
    RiffWriter chunks;
    // Closed at once as an empty list, which gives it a valid size until EndSegment writes the
    // real one.
    chunks.End(chunks.BeginList("movi"));
    isWritten = Append(chunks.Bytes()) && isWritten;
    // The position of the name "movi", the last four bytes written. Offsets in both indexes count
    // from here, and the size of the list stands right before it.
    segment_.movi = end_ - 4;
    return isWritten;
}

// A file of a single segment has no indexes but the old one.
bool CAviPacket::EndSegment(bool isLast) {
    const bool isFirst = segment_.start == 0;
    bool isWritten = true;
    for (int stream = 0; stream < AviStream::Count && !(isFirst && isLast); ++stream)
        isWritten = AppendIndex(stream) && isWritten;
    // The indexes of the streams lie inside the chunk list and count towards its size; the old
    // index comes behind it and counts only towards the segment.
    const std::int64_t chunksEnd = end_;
    if (isFirst) isWritten = AppendOldIndex() && isWritten;
    // A size stands in the four bytes before what it measures: for the first segment at 4120 for
    // the list and at 4 for the whole.
    const auto writeSize = [&](std::int64_t begin, std::int64_t end) {
        isWritten = Write(LongsOf({static_cast<std::uint32_t>(end - begin)}), begin - 4) && isWritten;
    };
    writeSize(segment_.movi, chunksEnd);
    writeSize(segment_.start + kChunkHead, end_);
    segment_.isOpen = false;
    // Written last, since AppendIndex has just added entries to the list, and written even if
    // something before it failed.
    return WriteHeaderList() && isWritten;
}

bool CAviPacket::AppendIndex(int stream) {
    const Bytes index = segment_.indexes[static_cast<std::size_t>(stream)];
    if (index.empty()) return true;
    constexpr std::size_t kEntry = 8;
    RiffWriter out;
    const std::size_t begin = out.Begin(stream == AviStream::Video ? "ix00" : "ix01");
    out.Put<std::uint16_t>({2, 0x100});  // longs an entry; an index of chunks
    out.Put({static_cast<std::uint32_t>(index.size() / kEntry)});
    out.Name(AviStream::kChunks[stream]);
    // The base that the 32-bit offsets of the entries are added to, which lets them reach chunks
    // far into a large file.
    out.Put({static_cast<std::uint64_t>(segment_.movi)});
    out.Put({0u});
    out.Add(index);
    out.End(begin);
    // Has to come before Append, while `end_` is still the position where this index will begin.
    list_.AddIndex(stream, end_, static_cast<std::uint32_t>(out.Length()));
    return Append(out.Bytes());
}

bool CAviPacket::AppendOldIndex() {
    RiffWriter out;
    const std::size_t begin = out.Begin("idx1");
    out.Add(oldIndex_);
    out.End(begin);
    oldIndex_ = {};
    return Append(out.Bytes());
}

// If the last chunk filled its segment, that is closed already and only the header list is left to
// write.
int CAviPacket::Finish() {
    if (end_ == 0) return SGResult::Failure;
    const bool isWritten = segment_.isOpen ? EndSegment(true) : WriteHeaderList();
    return isWritten ? SGResult::Ok : SGResult::Failure;
}

}  // namespace Quzon::StreamPackage
