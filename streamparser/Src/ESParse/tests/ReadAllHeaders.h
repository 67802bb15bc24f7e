/*
 * Feeds one buffer to the video, packed-stream and audio header readers in turn and drops their
 * results, so a run shows crashes and hangs rather than wrong values. Nothing is expected of the
 * bytes, and one reader's failure doesn't keep the next from running.
 */
#pragma once

#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"

// Every reader of elementary-stream headers on the same bytes, whatever they are: for fuzzing and for
// damaged clips.
inline void readAllHeaders(Quzon::StreamParser::Bytes data) {
    using namespace Quzon::StreamParser;
    DetectVideoCodec(data);
    for (const int encodeType : {VideoCodec::MPEG4, VideoCodec::H264, VideoCodec::MJPEG, VideoCodec::MPEG2,
                                 VideoCodec::H265, VideoCodec::SVAC}) {
        FindVideoFormat(encodeType, data);
        const auto parser = CreateESParser(encodeType);
        if (!parser) continue;
        SP_FRAME_INFO frame;
        // The same parser reads the data twice, since what it keeps from the first pass can lead
        // the second one down other paths.
        parser->ParseFrameInfo(data, frame);
        parser->ParseFrameInfo(data, frame);  // with the parameter sets known
        parser->GetFrameType(data);
        parser->GetDisplayPlace(data);
        FindParameterSets(encodeType, data);
        parser->HasPicture(data);
        parser->IsFrameStart(data);
    }
    FindPackedMark(data);
    for (const bool waits : {false, true}) FindPackedPicture(data, waits);
    std::vector<std::uint8_t> units;
    AppendWithLengths(data, units);
    SP_FRAME_INFO sound;
    ParseAdtsHeader(data, sound);
    sound.payload = data.data();
    sound.payloadLength = static_cast<int>(data.size());
    // Goes through numbers whether or not a codec has them, with the payload still pointing into
    // data.
    for (sound.encodeType = 0; sound.encodeType < 40; ++sound.encodeType) AudioFrameDurationMs(sound);
    MpegAudioInfo info;
    // Ends only if ParseMpegAudioHeader uses up at least one byte, and it must not report more
    // than rest holds.
    for (Bytes rest = data; !rest.empty();) rest = rest.subspan(ParseMpegAudioHeader(rest, info));
}
