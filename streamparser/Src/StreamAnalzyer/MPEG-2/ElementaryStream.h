#pragma once

#include <cmath>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PacketTrail.h"
#include "streamparser/Src/Tools/FrameRateEstimator.h"

namespace Quzon::StreamParser {

// How much later one time is than the other, either way round the end of 33 bits.
std::int64_t PassedSince(std::int64_t time, std::int64_t since);

// Joins the payloads of one elementary stream of a container and cuts frames out of them, wherever its
// packets begin. Codec, time stamp, place and format of a frame are filled in; the rest is the container's to
// say.
//
// The callback gets a frame as soon as it is whole. Its bytes hold until the next BeginInput.
class CElementaryStream {
public:
    virtual ~CElementaryStream() = default;

    // So much input follows at most.
    void BeginInput(std::size_t length);
    // 0: the payload tells. Ends what came in another codec.
    virtual void SetCodec(int encodeType) = 0;
    virtual void Add(const StreamPacket& packet) = 0;
    // Nothing more comes: hands out what only waited for that.
    virtual void End() = 0;
    // The input goes on somewhere else.
    virtual void Reset();

protected:
    CElementaryStream(IFrameCallBack& callback, FrameBytes bytes) : callback_(callback), trail_(bytes) {}

    // False when too much waits: all of it is dropped.
    bool Append(const StreamPacket& packet);
    // Bytes, place and time of a frame whose payload stands between two offsets. Returns what its packet
    // tells of the time; nothing where the frame shares it with an earlier one, and its time is a guess.
    std::optional<PesTimes> Describe(SP_FRAME_INFO& frame, std::int64_t begin, std::int64_t end);
    // How much later the next frame comes when it has no time stamp of its own.
    void SetInterval(double seconds) { interval_ = std::llround(seconds * 90'000); }

    IFrameCallBack& callback_;
    CLogicData payload_;
    CPacketTrail trail_;

private:
    std::int64_t TimeOf(const std::optional<PesTimes>& times) const;

    std::optional<std::int64_t> time_;  // of the last frame, 90 kHz, counted on where 33 bits end
    std::int64_t interval_ = 0;
};

// One that plays.
struct StreamTrack {
    int id = 0;  // of its packets
    bool isVideo = false;
    int channel = 0;  // among those with sound
    std::unique_ptr<CElementaryStream> stream;
};
// Which of the sounds this frame belongs to, and how many there are.
void TellChannel(const std::vector<StreamTrack>& tracks, const StreamTrack& track, SP_FRAME_INFO& sound);
StreamTrack CreateTrack(int id, bool isVideo, IFrameCallBack& callback, FrameBytes bytes);

class CVideoStream final : public CElementaryStream, private IFrameCallBack {
public:
    CVideoStream(IFrameCallBack& callback, FrameBytes bytes) : CElementaryStream(callback, bytes) {}

    void SetCodec(int encodeType) override;
    void Add(const StreamPacket& packet) override;
    void End() override;
    void Reset() override;

private:
    // How frames are cut.
    enum class Cut {
        Unknown,
        Headers,     // where the codec says
        TimeStamps,  // a packet with a time stamp begins one
        Markers      // that packets carry
    };
    int OnFrame(SP_FRAME_INFO& frame) override;
    void FindCodec();
    void CutByHeaders();
    void AddMarked(const StreamPacket& packet);
    void EndMarked();
    void HandOut(SP_FRAME_INFO& frame, std::int64_t begin, std::int64_t end);
    void FillRate(SP_FRAME_INFO& frame, bool hasTime);
    void Number(SP_FRAME_INFO& frame, const std::optional<PesTimes>& times);

    Cut cut_ = Cut::Unknown;
    int encodeType_ = 0;
    std::unique_ptr<IStreamAnalzyer> analyser_;
    std::int64_t analysed_ = 0;  // so far the analyser has seen the payload
    int markedSubType_ = 0;
    bool isOpen_ = false;  // a packet that can begin a frame has come

    VideoFormat told_;  // by the last sequence header
    CFrameRateEstimator estimator_;
    double measured_ = 0;
    int pictures_ = 0;
    int number_ = 0;   // of the last one, with those that are missing
    double due_ = -1;  // when the next one would be decoded, 90 kHz
};

// A PES packet makes one frame. Sound in frames of its own comes in whole ones: what runs over the end of a
// packet waits for the next.
class CSoundStream final : public CElementaryStream {
public:
    CSoundStream(IFrameCallBack& callback, FrameBytes bytes) : CElementaryStream(callback, bytes) {}

    void SetCodec(int encodeType) override;
    void Add(const StreamPacket& packet) override;
    void End() override;
    void Reset() override;

private:
    void EndPacket();
    bool IsSameKind(int encodeType) const;
    void HandOut(std::size_t at, std::size_t length, double seconds);

    int encodeType_ = 0;
    std::size_t missing_ = 0;  // payload of the open PES packet
    bool isOpen_ = false;
};

}  // namespace Quzon::StreamParser
