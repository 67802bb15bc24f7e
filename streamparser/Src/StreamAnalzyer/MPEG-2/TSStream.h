#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/ElementaryStream.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/TSPackets.h"

namespace Quzon::StreamParser {

// A transport stream: the pictures and all sound of its first programme that has pictures. As long as there
// is none, the first programme with sound plays.
class CTSStream : public IStreamAnalzyer, private IFrameCallBack {
public:
    explicit CTSStream(FrameBytes bytes = FrameBytes::Packets) : bytes_(bytes) {}

    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    int FlushRemainder(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;
    int GetStreamType() const override { return StreamType::TS; }

    // Before the first input: what another one found there. So frames play that come before the first tables.
    void BeginAs(const CTSStream& ahead);
    void SetUsualRate(const PictureRate& rate) { usualRate_ = rate; }
    PictureRate LearnedRate() const { return LearnedRateOf(tracks_); }

private:
    int OnFrame(SP_FRAME_INFO& frame) override;
    void Add(const TSPacket& packet);
    void AddPayload(StreamTrack& track, const TSPacket& packet);
    void Follow(const TSProgram& program);
    void ChooseTracks();
    StreamTrack TakeTrack(int pid, bool isVideo);
    void End(StreamTrack& track);

    const FrameBytes bytes_;
    CFrameBuffers buffers_;
    IFrameCallBack* callback_ = nullptr;  // these three hold while ParseData runs
    std::size_t inputSize_ = 0;
    const StreamTrack* current_ = nullptr;

    CTSTables tables_;
    std::optional<TSProgram> program_;  // the one that plays
    std::vector<StreamTrack> tracks_;
    std::vector<StreamTrack> left_;  // played until now: frames may still lead into them

    PictureRate usualRate_;

    bool hasKey_ = false;
    int sounds_ = 0;
};

}  // namespace Quzon::StreamParser
