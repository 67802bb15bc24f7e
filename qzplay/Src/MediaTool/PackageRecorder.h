#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <utility>

#include "qzplay/Src/MediaTool/AacTrack.h"
#include "qzplay/Src/MediaTool/FrameMuxer.h"
#include "qzplay/Src/MediaTool/IDataRecorder.h"
#include "qzplay/Src/MediaTool/JoinedStamps.h"
#include "qzplay/Src/MediaTool/SoundConverter.h"
#include "qzplay/Src/VideoEncode/MPEG4Encoder.h"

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
// Where the sound changes, all that follows is converted to what the file began with. Frames of a record tell
// their own format, and keep it.
class CPackageRecorder : public IDataRecorder {
public:
    CPackageRecorder(const PackageOrder& order, CRecordFile& file)
        : order_(order), muxer_(order.container, file) {}

    bool Begin() override;
    bool End() override;
    bool NeedsPicture(const SP_FRAME_INFO& frame) override;
    bool Holds(const SP_FRAME_INFO& key) const override;
    void SetBefore(IDataRecorder* before) override { before_ = BeginsWithPicture() ? before : nullptr; }
    bool NeedsBefore() const override { return before_ != nullptr; }
    Result Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                 const AudioDecodeOutput* sound) override;

protected:
    // `picture` is what goes into the file of it.
    virtual Result WritePicture(const SP_FRAME_INFO& frame, const SGFrameInfo& picture);
    virtual Result WriteSound(const SP_FRAME_INFO& frame, const AudioDecodeOutput* sound);
    // Whether it goes into the file as it came.
    virtual bool Keeps(const SP_FRAME_INFO& sound) const;
    AudioDecodeOutput InOneFormat(const AudioDecodeOutput& sound) { return converter_.Convert(sound); }
    // The frame as muxers get it, without what the decoders made of it.
    static SGFrameInfo Describe(const SP_FRAME_INFO& frame);
    Result Put(const SGFrameInfo& frame);
    bool HasKey() const { return hasKey_; }
    // The time stamp of the first picture.
    std::uint32_t Start() const { return start_.timeStamp; }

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

    Result WriteInTime(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                       const AudioDecodeOutput* sound);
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
    CMPEG4Encoder encoder_;
    CMPEG4Encoder::Params encoding_;  // of all pictures, from the first one on
    bool hasKey_ = false, hasHeaders_ = false;
    SP_FRAME_INFO start_;            // the first picture, without its bytes
    std::optional<double> unheard_;  // ms of the sound that comes next: it is of the time before that
    IDataRecorder* before_ = nullptr;
    std::optional<int> track_;
    std::optional<SoundKind> kept_;  // the first one, if it was
    CSoundConverter converter_;
    CAacTrack encodedSound_{[this](const SGFrameInfo& frame) { return PutEncodedSound(frame) == Written; }};
    std::deque<std::pair<int, FrameHead>> heads_;  // by number, of frames whose pictures are in the decoder
};

}  // namespace qzplay
