#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "streampackage/Src/Package.h"
#include "streampackage/Src/tool/MuxClock.h"
#include "streampackage/Src/tool/SoundFrames.h"
#include "streampackage/Src/tool/Writer.h"

namespace Quzon::StreamPackage {

// Writes a Matroska file: one track of pictures and one of sound, in clusters of a second. It begins with the
// first key frame. What was written plays up to its last byte although the end never came; what players seek
// by comes last.
class CMkvPacket final : public CPackage {
public:
    using CPackage::CPackage;

    int InputData(const SGFrameInfo& frame) override;
    int Finish() override;

    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override;
    std::span<const int> AudioTypes() const override;

private:
    using Bytes = std::span<const std::uint8_t>;

    // A key frame, for those who seek.
    struct Cue {
        std::uint32_t time;  // ms
        std::int64_t cluster;
        std::uint32_t inCluster;
    };

    int PutPicture(const SGFrameInfo& frame);
    void BeginPictures(const SGFrameInfo& key);
    int PutSound(SGFrameInfo frame);
    bool BeginSound(const SGFrameInfo& frame, std::uint16_t aacConfig);
    // `time`: ms. `second`: the one that the frame begins, where it begins one.
    int PutBlock(std::uint32_t track, Bytes data, std::int64_t time, bool isKey,
                 std::optional<std::int64_t> second = std::nullopt);
    void BeginCluster(std::int64_t time);

    // All that stands before the first cluster, as far as it is known. Its length stays the same.
    std::vector<std::uint8_t> BuildFront(std::int64_t cues) const;
    bool EndCluster();
    std::vector<std::uint8_t> BuildCues() const;
    bool Write(Bytes data, std::int64_t position);

    CMuxClock clock_;
    std::int64_t start_ = 0;     // µs at which the first picture is decoded
    std::int64_t second_ = -1;   // since then, of the last picture
    std::int64_t duration_ = 0;  // µs

    bool isMpeg4_ = false;
    std::vector<std::uint8_t> config_;  // of the pictures
    std::vector<std::uint8_t> pictureTrack_, soundTrack_;
    CFirstTrack recorderTrack_;

    std::int64_t front_ = 0;        // its length
    std::int64_t cluster_ = 0;      // where the last one begins; 0: none has
    std::int64_t clusterTime_ = 0;  // ms
    std::int64_t end_ = 0;          // of the file; 0: nothing was written
    std::vector<Cue> cues_;
    BeWriter out_;  // of the frame being written
    std::vector<std::uint8_t> units_;
};

}  // namespace Quzon::StreamPackage
