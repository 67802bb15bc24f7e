/*
 * Indexes a program stream in two passes: a separate analyser looks at the beginning and learns
 * the rate, which the real one gets before it starts. Frames are read back by joining the payloads
 * of their packets.
 */
#include "streamparser/Src/FileAnalzyer/PS/PSFile.h"

#include "streamparser/Src/StreamAnalzyer/MPEG-2/PSStream.h"

namespace Quzon::StreamParser {

CPSFile::CPSFile() : CMultiplexFile(std::make_unique<CPSStream>(FrameBytes::Stretch)) {}

int CPSFile::FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) {
    CPSStream ahead;
    // The cast holds because the constructor hands over a CPSStream.
    auto& stream = static_cast<CPSStream&>(Analyser());
    LookAhead(file, start, end, ahead);
    stream.SetUsualRate(ahead.LearnedRate());
    return CMultiplexFile::FindFrames(file, start, end);
}

int CPSFile::RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    const PacketInput input(bytes, index.frameOffset);
    joiner_.Begin(index, frame);
    CPSPackets packets;
    std::size_t at = 0;
    // Stops at a whole frame, or when no further packet is found.
    for (PSPacket packet; !joiner_.IsWhole() && packets.Next(input, at, packet);) {
        PesHeader header;
        StreamPacket payload;
        if (ReadPayload(packet, input, header, payload)) joiner_.Add(packet.id, payload);
    }
    joiner_.End(frame);
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
