/*
 * Cuts the samples of a WAV file into frames of about 4096 bytes. FindSamples walks over the
 * chunks, keeps the format and stops at the data chunk; ParseData then hands out pieces from there
 * to the end of the chunk. Both keep their place as offsets in the whole stream, so they can stop
 * when bytes are missing and go on with the next input. The format has to come before the data, or
 * nothing is handed out.
 */
#include "streamparser/Src/StreamAnalzyer/Wav/WavStream.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kChunkHead = 8;
constexpr std::uint32_t kFormatChunk = 0x20746D66, kDataChunk = 0x61746164;  // "fmt ", "data"
constexpr std::size_t kLongestFormat = 4096;
constexpr std::int64_t kPiece = 4096;

enum : std::uint16_t { kPcm = 1, kALaw = 6, kMuLaw = 7, kIma = 17, kExtensible = 0xFFFE };

// 0 stands for a codec that isn't known; PCM counts only with 8 or 16 bits.
int EncodeTypeOf(std::uint16_t tag, int bitsPerSample) {
    switch (tag) {
        case kPcm:
            return bitsPerSample == 8 || bitsPerSample == 16 ? AudioCodec::PCM16Other : 0;
        case kALaw:
            return AudioCodec::G711a;
        case kMuLaw:
            return AudioCodec::G711uOther;
        case kIma:
            return AudioCodec::ImaAdpcm;
        default:
            return 0;
    }
}

}  // namespace

std::optional<CWavStream::Format> CWavStream::ReadFormat(Bytes chunk) {
    Infra::ByteReader reader(chunk);
    Format format;
    std::uint16_t tag = reader.le<std::uint16_t>();
    format.channels = reader.le<std::uint16_t>();
    format.sampleRate = static_cast<int>(reader.le<std::uint32_t>());
    reader.skip(4);
    const int blockAlign = reader.le<std::uint16_t>(), bits = reader.le<std::uint16_t>();
    // Only the fields up to here are required. What follows is missing in a short format chunk, so
    // the check comes before it.
    if (!reader.ok() || format.channels == 0 || format.sampleRate <= 0) return std::nullopt;
    // Behind its length: samples a block, or valid bits, speakers and the tag in its longer form.
    reader.skip(2);
    const int first = reader.le<std::uint16_t>();
    if (tag == kExtensible) {
        reader.skip(4);
        tag = reader.le<std::uint16_t>();
    }
    format.bitsPerSample = bits == 8 ? 8 : 16;
    format.encodeType = EncodeTypeOf(tag, bits);
    format.blockBytes = std::max(blockAlign, 1);
    if (tag == kIma) {
        // Each channel begins with a sample in four bytes, then come two a byte.
        const int packed = (blockAlign / format.channels - 4) * 2 + 1;
        // The number given in the chunk goes first. Without it, a block of 256 bytes with one
        // channel has (256 - 4) * 2 + 1 = 505 samples.
        format.blockSamples = std::max(first > 0 ? first : packed, 1);
        format.pieceBytes = format.blockBytes;
    } else {
        // A piece holds whole blocks: with blocks of 6 bytes it has 682 * 6 = 4092 bytes. A block
        // longer than 4096 is a piece by itself.
        format.pieceBytes = std::max<std::int64_t>(kPiece / format.blockBytes, 1) * format.blockBytes;
    }
    return format;
}

bool CWavStream::FindSamples(CLogicData& input) {
    // start_ is negative until the data chunk is found; after that the loop is passed over on each
    // call.
    while (start_ < 0) {
        // What comes between the chunks that count can be long.
        const std::int64_t skipped = nextChunk_ - input.Offset(0);
        // No more is consumed than is there. A long chunk is thus skipped over several calls, with
        // nextChunk_ telling how far it still goes.
        input.Consume(static_cast<std::size_t>(
            std::clamp<std::int64_t>(skipped, 0, static_cast<std::int64_t>(input.Size()))));
        const Bytes head = input.GetData(0, kChunkHead);
        // Reading a head before nextChunk_ is reached would take the content of a chunk for a
        // head.
        if (head.empty() || input.Offset(0) != nextChunk_) return false;
        const std::uint32_t name = Infra::getLe<std::uint32_t>(head.data()),
                            length = Infra::getLe<std::uint32_t>(head.data() + 4);
        const std::int64_t content = nextChunk_ + static_cast<std::int64_t>(kChunkHead);
        if (name == kDataChunk) {
            start_ = content;
            // Who wrote to a pipe couldn't tell the length.
            end_ = length == 0 || length == UINT32_MAX ? INT64_MAX : content + length;
            break;
        }
        if (name == kFormatChunk) {
            const Bytes chunk = input.GetData(kChunkHead, std::min<std::size_t>(length, kLongestFormat));
            // nextChunk_ hasn't moved yet, so the same chunk is read again when more bytes are
            // there.
            if (chunk.empty()) return false;
            format_ = ReadFormat(chunk);
        }
        // Chunks begin at even places: one with 5 bytes of content takes 6 behind its head.
        nextChunk_ = content + length + length % 2;
    }
    return true;
}

int CWavStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    if (!FindSamples(input)) return ParserResult::Ok;
    std::size_t at = 0;
    while (format_) {
        const std::int64_t position = input.Offset(at) - start_;
        // Behind a stretch that was left out the next whole piece begins later.
        const std::int64_t piece =
            (std::max<std::int64_t>(position, 0) + format_->pieceBytes - 1) / format_->pieceBytes;
        // With pieces of 4096 bytes and a position of 5000, the next whole piece is number 2 at
        // 8192, so 3192 bytes are skipped. At 8192 itself nothing is.
        const std::int64_t skipped = piece * format_->pieceBytes - position;
        const std::int64_t left = end_ - input.Offset(at) - skipped;
        if (left <= 0) break;
        const std::size_t begin = at + static_cast<std::size_t>(skipped);
        std::size_t length = static_cast<std::size_t>(std::min(format_->pieceBytes, left));
        // At the end of the input the last piece may be shorter; before that, a piece that isn't
        // complete waits.
        if (input.Ended() && begin < input.Size()) length = std::min(length, input.Size() - begin);
        const Bytes bytes = input.GetData(begin, length);
        if (bytes.empty()) break;

        SP_FRAME_INFO frame;
        frame.type = FrameType::Audio;
        frame.streamType = StreamType::WAV;
        frame.encodeType = format_->encodeType;
        frame.sampleRate = format_->sampleRate;
        frame.channels = format_->channels;
        frame.bitsPerSample = format_->bitsPerSample;
        // The number comes from the place and not from a count, so a stretch left out shows as a
        // gap.
        frame.number = static_cast<int>(piece + 1);
        // Bytes become blocks, then samples, then milliseconds. With blocks of 256 bytes and 505
        // samples, one to a piece, piece 16 begins at sample 8080, which is 1010 ms at 8000 Hz.
        const std::int64_t samples =
            piece * format_->pieceBytes / format_->blockBytes * format_->blockSamples;
        frame.timeStamp = static_cast<std::uint32_t>(samples * 1000 / format_->sampleRate);
        frame.frame = frame.payload = bytes.data();
        frame.frameLength = frame.payloadLength = static_cast<int>(bytes.size());
        input.SetFramePos(frame, begin);
        callback.OnFrame(frame);
        at = begin + bytes.size();
    }
    // Nothing behind the samples is sound.
    const bool isDone = !format_ || input.Offset(at) >= end_;
    // Without a format, or past the end of the data, all input is dropped; otherwise the bytes
    // from the incomplete piece on are kept for the next call.
    input.Consume(isDone ? input.Size() : at);
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
