#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Movie.h"
#include "streamparser/Src/Tools/FileManipulate.h"

namespace Quzon::StreamParser {

// Goes from frame to frame of one track. What it tells of them comes from the tables of the file alone; where
// these don't say what the track holds, the first frame does.
class CMp4Walk {
public:
    // The track, and the box that it was read from, must stay as long as this does.
    CMp4Walk(const Mp4Track& track, IFileManipulate& file);

    bool HasFrame() const { return hasFrame_; }
    std::uint64_t Time() const { return track_.Milliseconds(sample_.time); }
    // Whether the frame lies in the file, and isn't longer than any can be.
    bool IsThere() const;
    // Without its bytes.
    SP_FRAME_INFO Frame() const;
    void GoOn();

    std::uint64_t Count() const { return samples_.Count(); }

private:
    void DescribeTrack(IFileManipulate& file);
    void DescribePicture();
    void SetPace();

    const Mp4Track& track_;
    const std::int64_t fileLength_;
    SP_FRAME_INFO frame_;  // what doesn't change with each
    CMp4Samples samples_;
    Mp4Sample sample_;
    bool hasFrame_ = false;
    int number_ = 0;                   // from 1 on
    std::int64_t latest_ = INT64_MIN;  // of the pictures so far, in the order of display
    std::uint64_t paceEnd_ = 0;        // the picture up to which the rate holds
};

}  // namespace Quzon::StreamParser
