#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/ElementaryStream.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PSMap.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PSPackets.h"

namespace Quzon::StreamParser {

// A program stream, of MPEG-2 or MPEG-1: the pictures of the first video stream in it, and all its sound.
// What no map names shows itself by its id and its payload. The descriptors of recorders add the date, and
// tell the flavour.
class CPSStream : public IStreamAnalzyer, private IFrameCallBack {
public:
    explicit CPSStream(FrameBytes bytes = FrameBytes::Packets) : bytes_(bytes) {}

    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    int FlushRemainder(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;
    int GetStreamType() const override { return flavour_; }

    // "drop_frames_before_i" leaves out all that comes before the first key frame. With
    // "auto_detect_video_encode_type" the payload counts, not the map.
    bool SetParam(std::string_view name, std::int64_t value) override;
    void SetMedia(const HikMedia& media) { media_ = media; }
    // Before the first input.
    void SetUsualRate(const PictureRate& rate) { usualRate_ = rate; }
    PictureRate LearnedRate() const { return LearnedRateOf(tracks_); }

private:
    int OnFrame(SP_FRAME_INFO& frame) override;
    void Add(const PSPacket& packet, const PacketInput& input);
    void ReadMap(Bytes map);
    void SetCodec(StreamTrack& track);
    // Null for a stream that isn't played.
    StreamTrack* FindTrack(int id);
    int StreamTypeOf(int id) const;
    SP_TIME TimeOf(const SP_FRAME_INFO& frame);
    void TakeDate();
    void DescribePicture(SP_FRAME_INFO& frame) const;
    void DescribeSound(SP_FRAME_INFO& frame) const;

    const FrameBytes bytes_;
    CFrameBuffers buffers_;
    CPSPackets packets_;
    IFrameCallBack* callback_ = nullptr;  // these three hold while ParseData runs
    std::size_t inputSize_ = 0;
    const StreamTrack* current_ = nullptr;

    std::vector<StreamTrack> tracks_;
    ProgramMap map_;
    std::vector<std::uint8_t> mapBytes_;
    HikMedia media_;
    PictureRate usualRate_;
    int flavour_ = StreamType::PS;
    bool detectsCodec_ = false, dropsBeforeKey_ = false;

    bool hasKey_ = false;
    // The date that a map gave, and the time stamp of the first picture behind it.
    std::optional<SP_TIME> date_;
    std::optional<std::uint32_t> dateStamp_;
    bool isMapNew_ = false;
    int sounds_ = 0;
};

}  // namespace Quzon::StreamParser
