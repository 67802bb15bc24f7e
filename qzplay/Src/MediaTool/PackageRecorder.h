#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

#include "qzplay/Src/MediaTool/AacTrack.h"
#include "qzplay/Src/MediaTool/FrameMuxer.h"
#include "qzplay/Src/MediaTool/IDataRecorder.h"
#include "qzplay/Src/MediaTool/JoinedStamps.h"
#include "qzplay/Src/MediaTool/SoundConverter.h"
#include "qzplay/Src/MediaTool/SoundLine.h"
#include "qzplay/Src/MediaTool/SteadyStamps.h"
#include "qzplay/Src/VideoEncode/MPEG4Encoder.h"
#include "streamparser/Src/ESParse/PictureDelay.h"

namespace qzplay {

// What goes into a file: without more, pictures as they came, where the format can hold them so.
struct PackageOrder {
    int container = 0;        // of SGContainer
    bool encodesAll = false;  // every picture
    bool keepsSound = false;  // of every kind
    PictureSize size = {};
};

// Records through the muxers: pictures that those don't take in MPEG-4, and sound in AAC unless it is AAC or
// MPEG audio. Of a stream with two sound tracks it takes the one that comes first. A record gets all that the
// frames tell besides, and the data between them.
//
// All but records get frames with the time at which they were made, whatever the recorder's stamps say. For
// that frames can wait here.
//
// Where the sound changes, all that follows is converted to what the file began with. Frames of a record tell
// their own format, and keep it.
class CPackageRecorder : public IDataRecorder {
public:
    CPackageRecorder(const PackageOrder& order, CRecordFile& file)
        : order_(order), muxer_(order.container, file), steady_(!BeginsWithPicture()) {}

    bool Begin() override;
    bool End() override;
    bool NeedsPicture(const SP_FRAME_INFO& frame) override;
    bool Holds(const SP_FRAME_INFO& key) const override;
    std::int64_t WaitingBytes() const override { return waitingBytes_; }
    void SetBefore(IDataRecorder* before) override { before_ = BeginsWithPicture() ? before : nullptr; }
    bool NeedsBefore() const override { return before_ != nullptr; }
    Result Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                 const AudioDecodeOutput* sound) override;

protected:
    // These come in the order in which they stand in the file. `picture` is what goes into it.
    virtual Result WritePicture(const SGFrameInfo& picture) { return Put(picture); }
    virtual Result WriteSound(const SGFrameInfo& frame, const AudioDecodeOutput* sound);
    // Whether it goes into the file as it came.
    virtual bool Keeps(const SP_FRAME_INFO& sound) const;
    AudioDecodeOutput InOneFormat(const AudioDecodeOutput& sound) { return converter_.Convert(sound); }
    // The frame as muxers get it, without what the decoders made of it.
    static SGFrameInfo Describe(const SP_FRAME_INFO& frame);
    Result Put(const SGFrameInfo& frame);
    // When sound is heard, in ms after the first picture was made.
    double DueOf(const SGFrameInfo& sound) const {
        return static_cast<std::int32_t>(sound.timeStamp - firstStamp_);
    }

private:
    // What sound that is kept tells of the track.
    struct SoundKind {
        int codec = 0;
        int sampleRate = 0, channels = 0;
        bool operator==(const SoundKind&) const = default;
    };

    bool IsRecord() const { return order_.container == SGContainer::ZAV; }
    bool IsPacketStream() const {
        return order_.container == SGContainer::TS || order_.container == SGContainer::PS;
    }
    bool IsMp4() const {
        return order_.container == SGContainer::MP4 || order_.container == SGContainer::MP4Split;
    }
    // All others do; records hold what comes, and program and transport streams tell when it was.
    bool BeginsWithPicture() const { return !IsRecord() && !IsPacketStream(); }

    // Sound as it came and as it was decoded, with all bytes.
    struct Waiting {
        SGFrameInfo frame;
        std::vector<std::uint8_t> bytes;
        std::optional<AudioDecodeOutput> sound;
        std::vector<std::uint8_t> samples;
    };

    Result WriteInTime(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                       const AudioDecodeOutput* sound);
    Result PutInLine(const SGFrameInfo& frame, const AudioDecodeOutput* sound);
    Result WriteSteady(SGFrameInfo& frame, const AudioDecodeOutput* sound, std::uint32_t timeStamp);
    Result WriteWaiting(const CSteadyStamps::Steady& next);
    void AwaitFormat(const SGFrameInfo& picture);
    Result WriteEncoded(SGFrameInfo frame, AudioDecodeOutput sound);
    Result PutEncodedSound(const SGFrameInfo& frame);
    Result Encode(const SP_FRAME_INFO& frame, const VideoDecodeOutput& picture);
    FrameHead TakeHead(int number);
    bool IsEncoding() const { return encoding_.width > 0; }
    void BeginEncoding(const SP_FRAME_INFO& frame, const VideoDecodeOutput& picture);
    bool CanBegin(const SP_FRAME_INFO& picture);
    bool HasHeaders(const SP_FRAME_INFO& key);
    bool IsOtherTrack(const SP_FRAME_INFO& frame);
    static SoundKind KindOf(const SP_FRAME_INFO& sound);
    Result BeginSound(SP_FRAME_INFO frame, const AudioDecodeOutput* sound);

    const PackageOrder order_;
    CFrameMuxer muxer_;
    CJoinedStamps stamps_;
    std::uint32_t ownStamp_ = 0;  // of the frame that is being written, as it came
    CMPEG4Encoder encoder_;
    CMPEG4Encoder::Params encoding_;  // of all pictures, from the first one on
    bool hasKey_ = false, hasHeaders_ = false;
    SP_FRAME_INFO start_;            // the first picture, without its bytes
    std::optional<double> unheard_;  // ms of the sound that comes next: it is of the time before that
    IDataRecorder* before_ = nullptr;
    std::optional<int> track_;
    std::optional<SoundKind> kept_;  // the first one, if it was
    CSteadyStamps steady_;
    std::deque<Waiting> pictures_, sounds_;  // whose time isn't known yet
    std::int64_t waitingBytes_ = 0;
    bool awaitsFormat_ = false;  // the first pictures came before all was known of it
    Quzon::StreamParser::CPictureDelay delay_;
    bool hasFirst_ = false;
    std::uint32_t firstStamp_ = 0;  // of the first picture in the file
    CSoundConverter converter_;
    CSoundLine encodedLine_{CSoundLine::Clock::told};
    std::vector<std::uint8_t> filled_;
    CAacTrack encodedSound_{[this](const SGFrameInfo& frame) { return PutEncodedSound(frame) == Written; }};
    std::deque<std::pair<int, FrameHead>> heads_;  // by number, of frames whose pictures are in the decoder
};

}  // namespace qzplay
