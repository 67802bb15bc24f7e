#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "infra/Records/FrameRecord.h"

// Streams of recorders whose formats no program at hand writes: put together byte by byte from the frames of
// a clip.
namespace VendorStreams {

using Stream = std::vector<std::uint8_t>;

// What a recorder wraps: a picture, or 40 ms of sound.
struct Piece {
    int type = FrameType::Video;
    bool isKey = false;
    Stream bytes;
};

struct Format {
    const char* name;
    int type;  // the number by which callers know it
    Stream (*build)(std::span<const Piece> pieces);
    const char* clip = "plain.h264";
    bool hasSound = false;
    bool hasFiles = true;
    // Whether the stream is known when it begins within a frame.
    bool isKnownInside = true;
};

std::span<const Format> all();
// The pictures of the format's clip, with sound between them where it has some.
std::vector<Piece> piecesFor(const Format& format);

}  // namespace VendorStreams
