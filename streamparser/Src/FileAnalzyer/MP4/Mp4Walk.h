#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Movie.h"
#include "streamparser/Src/Tools/FileManipulate.h"

namespace Quzon::StreamParser {

// Goes from frame to frame of one track. What it tells of them comes from the tables of the file; where these
// don't say what the track holds, or in which order its pictures are shown, the frames do. Pictures that
// share a sample come one by one.
class CMp4Walk {
public:
    // The file, the track and the box that it was read from must stay as long as this does.
    CMp4Walk(const Mp4Track& track, IFileManipulate& file);

    bool HasFrame() const { return hasFrame_; }
    // At which the frame is decoded, in ms.
    std::uint64_t Time() const { return track_.Milliseconds(sample_.time); }
    // Whether the frame lies in the file, and isn't longer than any can be.
    bool IsThere() const { return IsThere(sample_); }
    // The frame without its bytes, but with the headers that its track keeps. Its time stamp is that of
    // display.
    SP_FRAME_INFO Frame() const;
    void GoOn();

    std::uint64_t Count() const { return samples_.Count(); }

private:
    static void PutHeaders(const Mp4Track& track, SP_FRAME_INFO& frame);
    void DescribeTrack();
    void DescribePicture();
    bool NextInOrder();
    void TakePictureApart(Mp4Sample& sample);
    std::vector<std::uint8_t> Read(const Mp4Sample& sample, std::int64_t most) const;
    bool IsThere(const Mp4Sample& sample) const;
    bool SaysPacked() const;
    bool HasHiddenOrder() const;
    std::unique_ptr<CESParser> CreateParser() const;
    std::optional<DisplayPlace> FindPlace(CESParser& parser, const Mp4Sample& sample) const;

    IFileManipulate& file_;
    const Mp4Track& track_;
    const std::int64_t fileLength_;
    SP_FRAME_INFO frame_;                // what doesn't change with each
    std::vector<SP_FRAME_INFO> others_;  // the same in the track's other formats
    CMp4Samples samples_;
    Mp4Sample sample_;
    bool hasFrame_ = false;
    int number_ = 0;                   // from 1 on
    std::int64_t latest_ = INT64_MIN;  // of the pictures so far, in the order of display
    std::int64_t firstDisplay_ = 0;    // when the first of all pictures is shown, in units of the track
    // Where only the pictures tell that order: those before and behind the current one.
    struct Picture {
        Mp4Sample sample;
        DisplayPlace place;
    };
    std::unique_ptr<CESParser> parser_;
    std::deque<Picture> around_;
    std::size_t current_ = 0;
    bool packsPictures_ = false;
    // The picture that came with the one before its own sample.
    struct {
        std::int64_t position = 0;
        std::uint64_t length = 0;
    } packed_;
};

}  // namespace Quzon::StreamParser
