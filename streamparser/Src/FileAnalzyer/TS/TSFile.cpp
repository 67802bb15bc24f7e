/*
 * Finds the frames of a transport stream with an analyser that takes its starting state from a
 * look ahead, and gathers a frame's payload from its packets again when it is read back.
 * RestoreFrame walks the packets from the frame's start until the joiner has it whole or the bytes
 * run out.
 */
#include "streamparser/Src/FileAnalzyer/TS/TSFile.h"

#include "streamparser/Src/StreamAnalzyer/MPEG-2/TSStream.h"

namespace Quzon::StreamParser {

CTSFile::CTSFile() : CMultiplexFile(std::make_unique<CTSStream>(FrameBytes::Stretch)) {}

int CTSFile::FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) {
    CTSStream ahead;
    auto& stream = static_cast<CTSStream&>(Analyser());
    // This fills `ahead`, so it must come before the rate and the state are taken from it.
    LookAhead(file, start, end, ahead);
    stream.SetUsualRate(ahead.LearnedRate());
    stream.BeginAs(ahead);
    return CMultiplexFile::FindFrames(file, start, end);
}

int CTSFile::RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    const PacketInput input(bytes, index.frameOffset);
    // Sound takes no tables along where there are pictures that do.
    const bool takesTables = frame.type == FrameType::Video || (!hasPictures_ && frame.channelIndex == 0);
    joiner_.Begin(index, frame);
    CTSTables tables;
    std::size_t at = 0;
    for (TSPacket packet; !joiner_.IsWhole() && NextTSPacket(input, at, packet);) {
        PesHeader header;
        StreamPacket payload;
        if (packet.payload.empty() || tables.Add(packet) || !ReadPayload(packet, header, payload)) continue;
        if (takesTables && packet.begins) tables.GoWith(payload);
        // Once a beginning is taken, the tables are dropped, lest a later payload carry them
        // again.
        if (joiner_.Add(packet.pid, payload) && packet.begins) tables.Clear();
    }
    joiner_.End(frame);
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
