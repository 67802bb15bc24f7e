#pragma once

#include <cstddef>
#include <memory>

#include "streamparser/Src/FileAnalzyer/IFileAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"

namespace Quzon::StreamParser {

// A format is its analyser and one row in Formats.cpp. To add one:
//
// 1. StreamType in infra/Records/FrameRecord.h has its number.
// 2. Its stream analyser, derived from CStreamParseBase, goes into a folder below StreamAnalzyer/, whose
//    CMakeLists.txt lists it. Codec headers are read with ESParse/, small things with Tools/ParseTools.h.
//    Frames behind headers with a marker take no class, but a row in StreamAnalzyer/Vendor/HeaderFormats.cpp.
// 3. For files FileOf<…> is enough where frames stand in the file as they are handed out. Else a class below
//    FileAnalzyer/, derived from CFileParseBase, does the rest.
// 4. The row. Public formats are known by Marks.h, those of recorders by a Detect of their own.
//
// Tests feed it with StreamAnalzyer/tests/FrameList.h in pieces of all sizes: the frames must be the same.
// tests/StreamFuzz.cpp reaches it through the row, once it knows how such a stream begins.
struct Format {
    int type;  // StreamType

    // How many bytes of the data it takes to be certain of the format: the end of the mark that proves it,
    // wherever it stands, for a recording may begin in the middle of a frame. 0 while nothing proves it. More
    // data never changes the answer. Null: the format is never found, only asked for by its type.
    std::size_t (*detect)(Bytes data);

    // Null where the format cannot be had that way.
    std::unique_ptr<IStreamAnalzyer> (*stream)();
    std::unique_ptr<IFileAnalzyer> (*file)();

    // The marks of a bare elementary stream stand inside containers, too: unless the data begins with one,
    // a container gets its chance first.
    bool bare = false;
    // Of a bare stream: where so many of its pictures have begun, 0 when there are fewer. With it a stream
    // that was joined within a picture is known soon.
    std::size_t (*countPictures)(Bytes data, int count) = nullptr;
};

// Null for a type that nothing can read yet.
const Format* FindFormat(int type);
// The format that is certain first; null while none is. `ended`: there is no more data to wait for. `isLive`:
// somebody waits for pictures, and the beginning isn't damaged as that of a file may be.
const Format* DetectFormat(Bytes data, bool ended, bool isLive = false);

}  // namespace Quzon::StreamParser
