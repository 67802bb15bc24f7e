#include "streamparser/Src/FileAnalzyer/MP4/Mp4Walk.h"

#include <algorithm>
#include <tuple>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"
#include "streamparser/Src/StreamAnalzyer/LogicData.h"
#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

CMp4Walk::CMp4Walk(const Mp4Track& track, IFileManipulate& file)
    : track_(track), fileLength_(file.GetLength()), samples_(track.tables, track.block, fileLength_) {
    GoOn();
    DescribeTrack(file);
}

void CMp4Walk::DescribeTrack(IFileManipulate& file) {
    const auto readFirst = [&] {
        constexpr std::int64_t kEnough = 64 * 1024;
        return hasFrame_ && IsThere() ? ReadAt(file, sample_.position,
                                               std::min(static_cast<std::int64_t>(sample_.length), kEnough))
                                      : std::vector<std::uint8_t>();
    };
    frame_.streamType = StreamType::MP4;
    frame_.type = track_.type;
    frame_.encodeType = track_.encodeType;
    frame_.sampleRate = track_.sampleRate;
    frame_.channels = track_.channels;
    frame_.bitsPerSample = track_.bitsPerSample;
    TellSoundTrack(frame_, track_.channelIndex, track_.channelCount);
    if (track_.encodeType == AudioCodec::MP2 && track_.type == FrameType::Audio) {
        constexpr int kLayer3 = 1;
        const auto first = readFirst();
        if (first.size() > 1 && (first[1] >> 1 & 3) == kLayer3) frame_.encodeType = AudioCodec::MP3;
    }
    if (track_.type != FrameType::Video) return;
    frame_.width = track_.width;
    frame_.height = track_.height;
    frame_.rotation = track_.rotation;
    frame_.interlace = ScanMode::Progressive;
    frame_.bitDepth = 8;
    auto format = FindVideoFormat(track_.encodeType, track_.codecData);
    if (!format) {
        auto first = readFirst();
        if (IsInMp4Units(track_.encodeType)) AvccToAnnexB(first);
        format = FindVideoFormat(track_.encodeType, first);
    }
    if (!format) return;
    const int rate = frame_.frameRate;  // the tables know better
    FillFormat(*format, frame_);
    frame_.frameRate = rate;
}

bool CMp4Walk::IsThere() const {
    return sample_.length > 0 && sample_.length <= kLargestFrame && sample_.position >= 0 &&
           sample_.position <= fileLength_ - static_cast<std::int64_t>(sample_.length);
}

SP_FRAME_INFO CMp4Walk::Frame() const {
    SP_FRAME_INFO frame = frame_;
    frame.number = number_;
    frame.timeStamp = static_cast<std::uint32_t>(Time());
    frame.framePosition = frame.payloadPosition = sample_.position;
    frame.frameLength = frame.payloadLength = static_cast<int>(sample_.length);
    return frame;
}

void CMp4Walk::GoOn() {
    hasFrame_ = samples_.Next(sample_);
    ++number_;
    if (hasFrame_ && track_.type == FrameType::Video) DescribePicture();
}

void CMp4Walk::DescribePicture() {
    const bool isEarlier = sample_.display < latest_;
    latest_ = std::max(latest_, sample_.display);
    if (track_.encodeType == VideoCodec::MJPEG)
        frame_.subType = VideoSubType::KeyJpeg;
    else
        frame_.subType = sample_.isKey ? VideoSubType::Key
                         : isEarlier   ? VideoSubType::Bidirectional
                                       : VideoSubType::Predicted;
    if (sample_.isKey && sample_.number >= paceEnd_) SetPace();
}

// What is counted by the rate must come out where the time stamps are.
void CMp4Walk::SetPace() {
    const auto [units, pictures] = samples_.PaceFromHere();
    paceEnd_ = sample_.number + pictures;
    VideoFormat pace{.rate = pictures * track_.timeScale, .per = units};
    if (pace.FrameRate() == 0) pace = {.rate = 25};
    frame_.frameRate = pace.FrameRate();
    std::tie(frame_.rateNumerator, frame_.rateDenominator) = FitFraction(pace.rate, pace.per);
}

}  // namespace Quzon::StreamParser
