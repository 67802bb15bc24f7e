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
    bool hasStreams = true;
    // Pictures come out unit for unit, not byte for byte: start codes differ, and some units are left out.
    bool isRewritten = false;
    // What its frames are called, where that is another maker's name.
    int frameType = 0;
    // Whether the stream is known when it begins within a frame.
    bool isKnownInside = true;
};

// One picture as encoders of other makers leave it, which some recorders put into their own files.
Stream programPack(const Piece& piece);
Stream hikGroup(const Piece& piece);
// What stands before the picture in such a group.
Stream hikHeader(bool isSound, int width, int height, int bPictures = 0);
Stream shortN264(const Piece& piece);
// A QZAV frame as ZUVE has it.
Stream asZuve(Stream frame);

std::span<const Format> all();

}  // namespace VendorStreams
