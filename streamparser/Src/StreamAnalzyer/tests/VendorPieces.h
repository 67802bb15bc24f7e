/*
 * Turns a format's clip into the pieces that its builder wraps: the clip is parsed into frames,
 * and each of the first pictures becomes a piece, followed by 320 bytes of the tone while the tone
 * lasts.
 */
#pragma once

#include <algorithm>
#include <string_view>

#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawMPEGStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"
#include "testkit/Testkit.h"

namespace VendorStreams {

// The first pictures of the format's clip, with sound between them where it has some.
inline std::vector<Piece> piecesFor(const Format& format, std::size_t pictures = 100) {
    using namespace Quzon::StreamParser;
    const Stream clip = testkit::readFile(testkit::clip(format.clip));
    std::vector<SeenFrame> frames;
    // Compared as text, since clip is a plain char pointer; other clips are parsed as H.264.
    if (std::string_view(format.clip) == "plain.m4v") {
        CRawMPEG4Stream raw;
        frames = parseInPieces(raw, clip, 0);
    } else {
        CRawH264Stream raw;
        frames = parseInPieces(raw, clip, 0);
    }
    const Stream tone = format.hasSound ? testkit::readFile(testkit::clip("tone.alaw")) : Stream{};
    constexpr std::size_t kSound = 320;
    std::vector<Piece> pieces;
    for (std::size_t i = 0; i < std::min(frames.size(), pictures); ++i) {
        pieces.push_back({FrameType::Video, isKeyFrame(frames[i].info), frames[i].payload});
        const std::size_t end = (i + 1) * kSound;
        // A tone of 1000 bytes gives sound to the first three pictures (960 bytes); an empty one
        // gives none.
        if (end <= tone.size())
            pieces.push_back({FrameType::Audio, false, {&tone[end - kSound], &tone[end - kSound] + kSound}});
    }
    return pieces;
}

}  // namespace VendorStreams
