#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "streampackage/Src/Package.h"
#include "streampackage/Src/mp4packet/Mp4Track.h"
#include "streampackage/Src/tool/MuxClock.h"

namespace Quzon::StreamPackage {

// Writes an MP4 or QuickTime file with one track of pictures and up to two of sound. The file begins with the
// first key frame; frames are kept in the order in which they come, and pictures are shown in theirs. Nothing
// can play it before Finish: what tells where the frames lie stands behind them, or in the space that was
// reserved before them.
class CMp4Packet : public CPackage {
public:
    // `type`: the SGContainer that chooses the layout.
    CMp4Packet(const SGCallbacks& callbacks, int type);

    int WriteHeader(const SGHeaderInfo* header) override;
    int InputData(const SGFrameInfo& frame) override;
    int Finish() override;
    int Release() override;

    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override;
    std::span<const int> AudioTypes() const override;

private:
    using Bytes = std::span<const std::uint8_t>;

    struct Sound {
        std::optional<CMp4Track> track;
        double last = 0, end = 0;           // ms of sound before the last frame, and with it
        std::vector<std::uint8_t> unheard;  // the sample that stands before the next one
    };

    int PutPicture(const SGFrameInfo& frame);
    void BeginPictures(const SGFrameInfo& key);
    int PutSound(SGFrameInfo frame);
    void BeginSound(Sound& sound, const SGFrameInfo& frame, std::uint16_t aacConfig);
    int PutUnheard(Sound& sound, const SampleTime& next);
    std::int64_t TimeOfSound(Sound& sound, const SGFrameInfo& frame);
    int PutSample(CMp4Track& track, Bytes sample, const SampleTime& time, bool isKey);

    // False when the caller didn't take everything.
    bool Write(Bytes data, std::int64_t position);
    bool Append(Bytes data);
    std::vector<std::uint8_t> BuildMovie() const;

    const bool isQuickTime_;
    const bool isWide_;   // has 64 bits for every position from the beginning
    const bool isSplit_;  // each frame has an "mdat" of its own

    CMuxClock clock_;
    std::optional<CMp4Track> pictures_;
    int encodeType_ = 0;
    bool isDescribed_ = false;  // the pictures' format is complete
    std::array<Sound, 2> sounds_;
    std::int64_t moved_ = 0;  // µs by which sound comes later than its length tells
    std::int64_t created_ = 0;

    std::int64_t free_ = 0;    // where the reserved space begins
    std::int64_t frames_ = 0;  // and the first frame
    std::int64_t end_ = 0;     // of the file; 0: nothing can be written
    std::vector<std::uint8_t> units_;
};

}  // namespace Quzon::StreamPackage
