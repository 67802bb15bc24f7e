#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "streampackage/Src/Package.h"
#include "streampackage/Src/avipacket/AviHdrlList.h"

namespace Quzon::StreamPackage {

// Writes an AVI file with one video stream and one of sound, in segments as OpenDML has them. AVI has no time
// stamps: the place of a chunk is its time. A video frame without a payload lets the last picture stay for
// one interval more.
//
// The file begins with the first key frame. What was written of it plays, even if Finish never comes.
class CAviPacket : public CPackage {
public:
    static constexpr std::int64_t kSegmentSize = 1 << 30;
    // A segment ends behind the frame with which it becomes larger than that.
    explicit CAviPacket(const SGCallbacks& callbacks, std::int64_t segmentSize = kSegmentSize)
        : CPackage(callbacks), segmentSize_(segmentSize) {}

    int WriteHeader(const SGHeaderInfo* header) override;
    int InputData(const SGFrameInfo& frame) override;
    int Finish() override;

    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override;
    std::span<const int> AudioTypes() const override;

private:
    using Bytes = std::span<const std::uint8_t>;

    // One RIFF of the file. Positions are those in the file.
    struct Segment {
        std::int64_t start = 0;
        std::int64_t movi = 0;  // the word that begins its chunks; indexes count from there
        std::array<std::vector<std::uint8_t>, AviStream::Count> indexes;
        bool isOpen = false;
    };

    int PutPicture(const SGFrameInfo& frame);
    int PutSound(const SGFrameInfo& frame);
    int PutAac(const SGFrameInfo& frame);
    bool BeginSound(const SGFrameInfo& frame, std::uint16_t aacConfig);
    int PutChunk(int stream, Bytes data, bool isKey);

    // All that return bool: false when the caller didn't take everything.
    bool Write(Bytes data, std::int64_t position);
    bool Append(Bytes data);
    bool WriteHeaderList();
    bool BeginSegment();
    bool EndSegment(bool isLast);
    bool AppendIndex(int stream);
    bool AppendOldIndex();

    const std::int64_t segmentSize_;
    CAviHdrlList list_;
    Segment segment_;
    std::vector<std::uint8_t> oldIndex_;  // "idx1", which covers the first segment
    std::int64_t end_ = 0;                // of the file
    bool hasPicture_ = false, hasSound_ = false;
};

}  // namespace Quzon::StreamPackage
