/*
 * Indexes an AVI file and gives each frame that is read back the codec data of its stream.
 * AddFrame collects that data on the indexing thread, and RestoreFrame looks it up on the reading
 * thread under the same mutex, then makes the payload anew from the chunk where it was not stored
 * as it is handed out.
 */
#include "streamparser/Src/FileAnalzyer/AVI/AVIFile.h"

#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/StreamAnalzyer/AVI/AVIStream.h"

namespace Quzon::StreamParser {

CAVIFile::CAVIFile() : CMultiplexFile(std::make_unique<CAVIStream>(), Times::counted) {}

int CAVIFile::AddFrame(SP_FRAME_INFO& frame) {
    if (frame.codecDataLength > 0) {
        const std::lock_guard lock(codecs_.mutex);
        auto& data = codecs_.data[{frame.type, frame.channelIndex}];
        // Only the first data is taken. RestoreFrame hands out pointers into it that outlive the
        // lock, so a later change would leave them dangling.
        if (data.empty()) data.assign(frame.codecData, frame.codecData + frame.codecDataLength);
    }
    return CMultiplexFile::AddFrame(frame);
}

int CAVIFile::RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    constexpr std::size_t kChunkHead = 8;
    if (frame.encodeType == VideoCodec::MPEG4 && isKeyFrame(frame))
        if (const auto mark = FindPackedMark(bytes)) bytes[*mark] = 0;  // as the stream analyser does
    {
        const std::lock_guard lock(codecs_.mutex);
        const auto found = codecs_.data.find({frame.type, frame.channelIndex});
        if (found == codecs_.data.end()) return ParserResult::Ok;
        frame.codecData = found->second.data();
        frame.codecDataLength = static_cast<int>(found->second.size());
    }
    // A payload that stands in the file as it is has a place of its own, or shares a chunk with others.
    if (index.payloadOffset != index.frameOffset || frame.encodeType == VideoCodec::MPEG4)
        return ParserResult::Ok;
    // The payload begins behind the chunk's head; a chunk shorter than that gives an empty body.
    const Bytes body = bytes.subspan(std::min(bytes.size(), kChunkHead));
    const Bytes codecData(frame.codecData, static_cast<std::size_t>(frame.codecDataLength));
    restored_ = frame.type == FrameType::Audio ? WithAdtsHeader(codecData, body) : WithStartCodes(body);
    // Points into restored_, so it holds only until the next frame is restored.
    frame.payload = restored_.data();
    frame.payloadLength = static_cast<int>(restored_.size());
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
