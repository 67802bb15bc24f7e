#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"

namespace Quzon::StreamPackage {

class RiffWriter;

namespace AviStream {
enum : int { Video = 0, Audio = 1, Count = 2 };
// The names of their chunks.
inline constexpr const char* kChunks[Count] = {"00dc", "01wb"};
}  // namespace AviStream

// The header list of an AVI file: what the streams are, how long they are, and where the indexes of its
// segments stand. It always takes the same room, so that it can be written again while the file grows.
class CAviHdrlList {
public:
    static constexpr std::int64_t kPosition = 12;  // in the file
    static constexpr std::size_t kSize = 4104;

    // Described by one of their frames. A later description takes the place of an earlier one.
    void SetVideo(const SGFrameInfo& picture);
    // Pictures a second, exactly: first/second.
    void SetRate(const std::pair<std::uint64_t, std::uint64_t>& pictures);
    // `aacConfig`: the AudioSpecificConfig that decoders of AAC want.
    void SetAudio(const SGFrameInfo& sound, std::uint16_t aacConfig = 0);

    void CountChunk(int stream, std::uint32_t length);
    // The index of a segment that was closed. It covers all that was counted since the last one.
    void AddIndex(int stream, std::int64_t position, std::uint32_t length);

    std::vector<std::uint8_t> Build() const;

private:
    struct Index {
        std::int64_t position;
        std::uint32_t length, duration;
    };
    struct Track {
        std::optional<SGFrameInfo> format;   // without a payload
        std::uint32_t rate = 25, scale = 1;  // rate/scale of its units a second
        std::uint32_t unit = 0;              // their size in bytes; 0: each chunk is one
        std::uint32_t chunks = 0, largest = 0;
        std::uint64_t bytes = 0;
        std::uint32_t indexed = 0;  // units
        std::vector<Index> indexes;

        std::uint32_t Length() const;  // in units
    };

    void PutMainHeader(RiffWriter& out) const;
    void PutVideo(RiffWriter& out) const;
    void PutAudio(RiffWriter& out) const;
    void PutStreamHeader(RiffWriter& out, const Track& track, const char* kind, std::uint32_t handler) const;
    void PutIndexes(RiffWriter& out, int stream) const;

    std::array<Track, AviStream::Count> tracks_;
    std::uint16_t aacConfig_ = 0;
    bool isFull_ = false;  // there are more indexes than have room
};

}  // namespace Quzon::StreamPackage
