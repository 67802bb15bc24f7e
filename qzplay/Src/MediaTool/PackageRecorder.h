#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "qzplay/Src/MediaTool/AacTrack.h"
#include "qzplay/Src/MediaTool/IDataRecorder.h"
#include "qzplay/Src/VideoEncode/MPEG4Encoder.h"
#include "streampackage/Src/StreamPackageAPI.h"

namespace qzplay {

class CRecordFile;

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
class CPackageRecorder : public IDataRecorder {
public:
    CPackageRecorder(const PackageOrder& order, CRecordFile& file) : order_(order), file_(file) {}

    bool Begin() override;
    bool End() override;
    bool NeedsPicture(const SP_FRAME_INFO& frame) override;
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
    // The frame as muxers get it, without what the decoders made of it.
    static SGFrameInfo Describe(const SP_FRAME_INFO& frame);
    Result Put(const SGFrameInfo& frame);
    bool HasKey() const { return hasKey_; }
    // The time stamp of the first picture.
    std::uint32_t Start() const { return start_.timeStamp; }

private:
    struct Destroy {
        void operator()(SGHandle handle) const { SG_DestroyHandle(handle); }
    };

    // A frame that goes into the file behind others that come later.
    struct Held {
        SGFrameInfo frame;
        std::vector<std::uint8_t> bytes;  // all that it leads to
    };

    Result Pack(const SGFrameInfo& frame);
    Result Input(const SGFrameInfo& frame);  // of the muxer
    static Held Keep(const SGFrameInfo& frame);
    template <typename IsDue>
    Result PackHeld(IsDue isDue);
    Result PutEncodedSound(const SGFrameInfo& frame);
    Result Encode(const SP_FRAME_INFO& frame, const VideoDecodeOutput& picture);
    FrameHead TakeHead(int number);
    bool IsEncoding() const { return encoding_.width > 0; }
    bool CanBegin(const SP_FRAME_INFO& picture);
    bool IsOtherTrack(const SP_FRAME_INFO& frame);
    bool BeginsWithPicture() const;
    Result BeginSound(SP_FRAME_INFO frame, const AudioDecodeOutput* sound);

    const PackageOrder order_;
    CRecordFile& file_;
    std::unique_ptr<Quzon::StreamPackage::CPackage, Destroy> muxer_;
    CMPEG4Encoder encoder_;
    CMPEG4Encoder::Params encoding_;  // of all pictures, from the first one on
    bool hasKey_ = false;
    SP_FRAME_INFO start_;            // the first picture, without its bytes
    std::optional<double> unheard_;  // ms of the sound that comes next: it is of the time before that
    IDataRecorder* before_ = nullptr;
    std::optional<int> track_;
    CAacTrack encodedSound_{[this](const SGFrameInfo& frame) { return PutEncodedSound(frame) == Written; }};
    std::deque<Held> held_;                        // behind the sound before them
    std::deque<std::pair<int, FrameHead>> heads_;  // by number, of frames whose pictures are in the decoder
    std::deque<Held> early_;                       // sound of the first picture, while that is in the decoder
    bool hasPicture_ = false;
};

}  // namespace qzplay
