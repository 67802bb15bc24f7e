#pragma once

#include <cmath>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PacketTrail.h"
#include "streamparser/Src/StreamAnalzyer/PicturePace.h"

namespace Quzon::StreamParser {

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
    // Of pictures.
    virtual void SetUsualRate(const PictureRate& /*rate*/) {}
    virtual PictureRate LearnedRate() const { return {}; }

protected:
    CElementaryStream(IFrameCallBack& callback, FrameBytes bytes) : callback_(callback), trail_(bytes) {}

    // False when too much waits: all of it is dropped.
    bool Append(const StreamPacket& packet);
    Bytes PayloadBetween(std::int64_t begin, std::int64_t end) const;
    // Bytes, place and time of a frame whose payload stands between two offsets. Returns what its packet
    // tells of the time; nothing where the frame shares it with an earlier one, and its time is a guess.
    std::optional<PesTimes> Describe(SP_FRAME_INFO& frame, std::int64_t begin, std::int64_t end);
    // How much later than the last one the next frame is due when it has no time stamp of its own.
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
// What the container tells of its streams.
void TellTables(CFrameBuffers& buffers, Bytes tables, SP_FRAME_INFO& key);
// Of the pictures among them.
PictureRate LearnedRateOf(const std::vector<StreamTrack>& tracks);
StreamTrack CreateTrack(int id, bool isVideo, IFrameCallBack& callback, FrameBytes bytes);

}  // namespace Quzon::StreamParser
