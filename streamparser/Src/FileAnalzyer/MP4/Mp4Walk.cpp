/*
 * Goes through one track and describes its samples as frames. The constructor decides whether the
 * tables can be believed about display times; if not, a parser reads the pictures and NextInOrder
 * works out their order from a window of neighbours. GoOn fetches the next sample and Frame
 * combines it with the description that DescribeTrack prepared once for the whole track. Frame is
 * meaningful only while hasFrame_ is set.
 */
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Walk.h"

#include <algorithm>
#include <tuple>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"
#include "streamparser/Src/StreamAnalzyer/LogicData.h"
#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

CMp4Walk::CMp4Walk(const Mp4Track& track, IFileManipulate& file)
    : file_(file),
      track_(track),
      fileLength_(file.GetLength()),
      samples_(track.tables, track.block, fileLength_) {
    if (track.type == FrameType::Video) {
        // Has to be settled before the parser is used, because NextInOrder takes packed samples
        // apart first. On the path without a parser, firstDisplay_ is subtracted later so that the
        // picture shown first starts at 0.
        packsPictures_ = track.encodeType == VideoCodec::MPEG4 && SaysPacked();
        // Samples that hold two pictures can't tell when each of them is shown.
        if (packsPictures_ || HasHiddenOrder())
            parser_ = CreateParser();
        else
            firstDisplay_ = samples_.FirstDisplay();
    }
    // Comes before DescribeTrack, which may read the first sample to learn the format.
    GoOn();
    DescribeTrack();
}

// Gives nothing for a sample that lies outside the file or is too large; `most` allows reading
// just its beginning.
std::vector<std::uint8_t> CMp4Walk::Read(const Mp4Sample& sample, std::int64_t most) const {
    return IsThere(sample)
               ? ReadAt(file_, sample.position, std::min(static_cast<std::int64_t>(sample.length), most))
               : std::vector<std::uint8_t>();
}

bool CMp4Walk::SaysPacked() const {
    constexpr std::int64_t kHeaders = 4096;
    CMp4Samples samples = samples_;
    Mp4Sample first;
    // The track's headers are searched first, which saves reading from the file. The copy above
    // leaves the walk at its first sample.
    return FindPackedMark(track_.codecData) || (samples.Next(first) && FindPackedMark(Read(first, kHeaders)));
}

// Whether some pictures are shown earlier than those before them, although the file doesn't say so. That
// shows soon.
bool CMp4Walk::HasHiddenOrder() const {
    constexpr int kSoon = 32;
    const auto parser = samples_.TellsDisplay() ? nullptr : CreateParser();
    if (!parser) return false;
    // Headers that rule out reordering spare reading up to 32 pictures.
    if (const auto format = FindVideoFormat(track_.encodeType, track_.codecData))
        if (format->reordered == 0) return false;
    CMp4Samples samples = samples_;
    Mp4Sample sample;
    DisplayPlace latest;
    for (int i = 0; i < kSoon && samples.Next(sample); ++i) {
        // A picture whose place can't be found takes that of the one before, so it doesn't count
        // as out of order. Comparing neighbours is enough: any sequence that isn't sorted goes
        // down somewhere between two of them.
        const DisplayPlace place = FindPlace(*parser, sample).value_or(latest);
        if (i > 0 && place.IsBefore(latest)) return true;
        latest = place;
    }
    return false;
}

std::unique_ptr<CESParser> CMp4Walk::CreateParser() const {
    auto parser = CreateESParser(track_.encodeType);
    if (parser) parser->GetDisplayPlace(track_.codecData);  // headers that the pictures may lack
    return parser;
}

std::optional<DisplayPlace> CMp4Walk::FindPlace(CESParser& parser, const Mp4Sample& sample) const {
    auto picture = Read(sample, kLargestFrame);
    if (IsInMp4Units(track_.encodeType)) PutStartCodes(picture, track_.unitLengthSize);
    return parser.GetDisplayPlace(picture);
}

// The frame gets a pointer and no copy, so it is valid only as long as the track's codecData stays
// alive and unchanged.
void CMp4Walk::PutHeaders(const Mp4Track& track, SP_FRAME_INFO& frame) {
    frame.codecData = track.codecData.data();
    frame.codecDataLength = static_cast<int>(track.codecData.size());
}

void CMp4Walk::DescribeTrack() {
    constexpr std::int64_t kEnough = 64 * 1024;
    const auto readFirst = [&] { return hasFrame_ ? Read(sample_, kEnough) : std::vector<std::uint8_t>(); };
    frame_.streamType = StreamType::MP4;
    frame_.type = track_.type;
    frame_.encodeType = track_.encodeType;
    frame_.sampleRate = track_.sampleRate;
    frame_.channels = track_.channels;
    frame_.bitsPerSample = track_.bitsPerSample;
    PutHeaders(track_, frame_);
    TellSoundTrack(frame_, track_.channelIndex, track_.channelCount);
    if (track_.encodeType == AudioCodec::MP2 && track_.type == FrameType::Audio) {
        constexpr int kLayer3 = 1;
        const auto first = readFirst();
        // Two bits of the second header byte tell the layer: 0xFB >> 1 & 3 is 1, layer III, while
        // 0xFD gives 2 and stays MP2.
        if (first.size() > 1 && (first[1] >> 1 & 3) == kLayer3) frame_.encodeType = AudioCodec::MP3;
    }
    if (track_.type != FrameType::Video) return;
    frame_.width = track_.width;
    frame_.height = track_.height;
    frame_.rotation = track_.rotation;
    frame_.interlace = ScanMode::Progressive;
    frame_.bitDepth = 8;
    const PicturePaceSum usual = samples_.Pace();
    // Pictures by units a second over their duration: 1 picture of 1001 units at 30000 makes 30000
    // / 1001, about 29.97. If the tables give no rate, 25 is assumed.
    VideoFormat pace{.rate = usual.pictures * track_.timeScale, .per = usual.duration};
    if (pace.FrameRate() == 0) pace = {.rate = 25};
    auto format = FindVideoFormat(track_.encodeType, track_.codecData);
    // The first sample is read only if the track's headers don't tell the format.
    if (!format) {
        auto first = readFirst();
        if (IsInMp4Units(track_.encodeType)) PutStartCodes(first, track_.unitLengthSize);
        format = FindVideoFormat(track_.encodeType, first);
    }
    if (format) FillFormat(*format, frame_);
    EndInLastBlocks(track_.width, track_.height, frame_);
    // The tables know better.
    frame_.frameRate = pace.FrameRate();
    std::tie(frame_.rateNumerator, frame_.rateDenominator) = FitFraction(pace.rate, pace.per);
    for (const Mp4Track& other : track_.others) {
        // Starts from a copy of the finished frame_, so this loop has to stay last. The order is
        // that of track_.others, on which Frame relies for its index.
        SP_FRAME_INFO& frame = others_.emplace_back(frame_);
        frame.encodeType = other.encodeType;
        frame.width = other.width;
        frame.height = other.height;
        PutHeaders(other, frame);
        if (auto told = FindVideoFormat(other.encodeType, other.codecData)) {
            // The tables' pace covers the pictures of all entries and came with the copy, so the
            // rate in these headers is struck out.
            told->rate = 0;
            FillFormat(*told, frame);
            EndInLastBlocks(other.width, other.height, frame);
        }
    }
}

bool CMp4Walk::IsThere(const Mp4Sample& sample) const {
    // Subtracting the length avoids an overflow that adding it to a damaged position could cause.
    // In a file of 1000 bytes, a sample of 100 may begin at 900 at the latest.
    return sample.length > 0 && sample.length <= kLargestFrame && sample.position >= 0 &&
           sample.position <= fileLength_ - static_cast<std::int64_t>(sample.length);
}

SP_FRAME_INFO CMp4Walk::Frame() const {
    // Format 0 is frame_ itself and format 1 is others_[0]; a number beyond the list falls back to
    // frame_.
    const bool isOther = sample_.format > 0 && sample_.format <= others_.size();
    SP_FRAME_INFO frame = isOther ? others_[sample_.format - 1] : frame_;
    // DescribePicture keeps the kind of the current picture in frame_ alone, so the other
    // descriptions need it copied.
    frame.subType = frame_.subType;
    frame.number = number_;
    const auto shown = static_cast<std::uint64_t>(std::max<std::int64_t>(sample_.display - firstDisplay_, 0));
    frame.timeStamp = static_cast<std::uint32_t>(track_.Milliseconds(shown));
    frame.framePosition = frame.payloadPosition = sample_.position;
    frame.frameLength = frame.payloadLength = static_cast<int>(sample_.length);
    return frame;
}

void CMp4Walk::GoOn() {
    hasFrame_ = parser_ ? NextInOrder() : samples_.Next(sample_);
    ++number_;
    if (hasFrame_ && track_.type == FrameType::Video) DescribePicture();
}

// The picture that is shown first gets the time of the first sample, and so on.
bool CMp4Walk::NextInOrder() {
    constexpr std::size_t kMost = 16;  // codecs let no more stand between
    Mp4Sample next;
    // Reads ahead until 16 pictures follow the current one, or the track ends. Decoding times are
    // handed out by rank, so those that are shown earlier must be in the window.
    while (around_.size() <= current_ + kMost && samples_.Next(next)) {
        if (packsPictures_) TakePictureApart(next);
        const DisplayPlace before = around_.empty() ? DisplayPlace() : around_.back().place;
        around_.push_back({next, FindPlace(*parser_, next).value_or(before)});
    }
    if (current_ == around_.size()) return false;
    const DisplayPlace& own = around_[current_].place;
    // Counts the current picture's rank in order of display. Decoded as I P B B, the P moves from
    // index 1 to 3, as both B are shown before it, and gets the time of the fourth sample; the
    // first B moves from 2 to 1.
    std::size_t place = current_;
    for (std::size_t i = 0; i < around_.size(); ++i) {
        if (i < current_ && own.IsBefore(around_[i].place)) --place;
        if (i > current_ && around_[i].place.IsBefore(own)) ++place;
    }
    sample_ = around_[current_].sample;
    sample_.display = static_cast<std::int64_t>(around_[place].sample.time);
    // Once more than 16 pictures lie behind, the oldest leaves and the index moves along with the
    // rest.
    if (++current_ > kMost) {
        around_.pop_front();
        --current_;
    }
    return true;
}

void CMp4Walk::TakePictureApart(Mp4Sample& sample) {
    // Emptied at once, so a waiting picture is handed out at most once, even if this sample can't
    // be read.
    const auto waiting = std::exchange(packed_, {});
    const auto frame = Read(sample, kLargestFrame);
    if (frame.size() < sample.length) return;
    const std::size_t own = FindPackedPicture(frame, waiting.length > 0);
    if (const Bytes next = Bytes(frame).subspan(own); !IsMpeg4StandIn(next))
        packed_ = {sample.position + static_cast<std::int64_t>(own), next.size()};
    // With nothing of its own in front, the sample takes over the waiting picture but keeps its
    // own number and time.
    if (own == 0) sample.position = waiting.position;
    sample.length = own > 0 ? own : waiting.length;
}

void CMp4Walk::DescribePicture() {
    // Compared before latest_ is raised. With display times 0, 3000, 1000 the third picture comes
    // before one already seen, so it counts as bidirectional unless it is a key.
    const bool isEarlier = sample_.display < latest_;
    latest_ = std::max(latest_, sample_.display);
    if (track_.encodeType == VideoCodec::MJPEG)
        frame_.subType = VideoSubType::KeyJpeg;
    else
        frame_.subType = sample_.isKey ? VideoSubType::Key
                         : isEarlier   ? VideoSubType::Bidirectional
                                       : VideoSubType::Predicted;
}

}  // namespace Quzon::StreamParser
