/*
 * Lets tests compare what analysers hand out: a callback copies each frame while its bytes hold,
 * and a feeder cuts a stream into pieces, parses after each one and flushes at the end.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"

// What an analyser handed out, with the bytes copied while they hold.
struct SeenFrame {
    SP_FRAME_INFO info;
    std::vector<std::uint8_t> payload;
    std::vector<std::uint8_t> frame;

    // The pointers kept in info may be stale by now, so the copied bytes are compared in their
    // place, with a selection of the fields.
    bool operator==(const SeenFrame& other) const {
        const auto key = [](const SP_FRAME_INFO& i) {
            return std::tuple(i.type, i.subType, i.encodeType, i.streamType, i.status, i.number, i.timeStamp,
                              i.width, i.height, i.frameRate, i.framePosition, i.payloadPosition);
        };
        return key(info) == key(other.info) && payload == other.payload && frame == other.frame;
    }
};

class FrameList : public Quzon::StreamParser::IFrameCallBack {
public:
    int OnFrame(SP_FRAME_INFO& frame) override {
        SeenFrame& seen = frames.emplace_back();
        seen.info = frame;
        if (frame.payload) seen.payload.assign(frame.payload, frame.payload + frame.payloadLength);
        if (frame.frame) seen.frame.assign(frame.frame, frame.frame + frame.frameLength);
        return 0;
    }
    std::vector<SeenFrame> frames;
};

// Feeds a whole stream in pieces of one size (0: all at once) and ends it.
inline std::vector<SeenFrame> parseInPieces(Quzon::StreamParser::IStreamAnalzyer& analyser,
                                            const std::vector<std::uint8_t>& stream, std::size_t piece) {
    Quzon::StreamParser::CLogicData input;
    FrameList list;
    // At least 1, so that the step of the loop isn't zero.
    if (piece == 0) piece = std::max<std::size_t>(stream.size(), 1);
    for (std::size_t at = 0; at < stream.size(); at += piece) {
        input.InputData(&stream[at], std::min(piece, stream.size() - at));
        analyser.ParseData(input, list);
    }
    // The end is declared before the flush, which then brings out what still waited for more
    // input.
    input.SetEnded(true);
    analyser.FlushRemainder(input, list);
    return std::move(list.frames);
}
