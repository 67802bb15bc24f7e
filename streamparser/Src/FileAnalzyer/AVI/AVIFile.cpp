#include "streamparser/Src/FileAnalzyer/AVI/AVIFile.h"

#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/StreamAnalzyer/AVI/AVIStream.h"

namespace Quzon::StreamParser {

CAVIFile::CAVIFile() : CFileParseBase(std::make_unique<CAVIStream>()) {}

int CAVIFile::OnFrame(SP_FRAME_INFO& frame) {
    if (frame.codecDataLength > 0) {
        const std::lock_guard lock(codecs_.mutex);
        auto& data = codecs_.data[{frame.type, frame.channelIndex}];
        if (data.empty()) data.assign(frame.codecData, frame.codecData + frame.codecDataLength);
    }
    return CFileParseBase::OnFrame(frame);
}

int CAVIFile::RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    constexpr std::size_t kChunkHead = 8;
    {
        const std::lock_guard lock(codecs_.mutex);
        const auto found = codecs_.data.find({frame.type, frame.channelIndex});
        if (found == codecs_.data.end()) return ParserResult::Ok;
        frame.codecData = found->second.data();
        frame.codecDataLength = static_cast<int>(found->second.size());
    }
    // A payload that stands in the file as it is has a place of its own.
    if (frame.type != FrameType::Audio || index.payloadOffset != index.frameOffset) return ParserResult::Ok;
    sound_ = WithAdtsHeader({frame.codecData, static_cast<std::size_t>(frame.codecDataLength)},
                            bytes.subspan(std::min(bytes.size(), kChunkHead)));
    frame.payload = sound_.data();
    frame.payloadLength = static_cast<int>(sound_.size());
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
