#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "qzplay/Src/VideoDecode/IVideoDecode.h"

namespace qzplay {

// Makes the decoders; tests put their own in its place.
class IDecoderFactory {
public:
    virtual ~IDecoderFactory() = default;
    // Null when nothing here decodes this type (VideoCodec).
    virtual std::unique_ptr<IVideoDecode> Create(int encodeType, int decoderType) = 0;
    virtual bool HasHardware() = 0;
};
IDecoderFactory& DefaultDecoderFactory();

// Owns the one video decoder of a port: picks it by the stream and the wanted decoder type, opens it, falls
// back from hardware to software, and makes a new one when the stream changes.
//
// One thread decodes (DecodeBegin, then Decode, frame by frame; GetFrame, Flush). Close, the settings and
// everything that forwards to the decoder may come from any thread meanwhile. No lock is held while a frame
// is decoded or while the pool waits for a picture, and the listener is called without any.
class CVideoDecode final : public IDecodeRender, public Property {
public:
    CVideoDecode(IGetRefFrame& pictures, IVideoDecodeListener* listener,
                 IDecoderFactory& factory = DefaultDecoderFactory());
    ~CVideoDecode() override;
    CVideoDecode(const CVideoDecode&) = delete;
    CVideoDecode& operator=(const CVideoDecode&) = delete;

    // Another stream may follow: what was learned from the last one doesn't hold for it.
    void BeginStream() {
        groups_ = {};
        order_ = {};
    }
    // Live pictures never wait for frames that are still to come.
    void SetLive(bool isLive) { isLive_ = isLive; }
    // For key frames, before DecodeBegin: leaves hardware decoding for streams that it does not serve.
    void CheckSwitchSW(const SP_FRAME_INFO& frame);
    // 1 when the frame can be decoded; fills input.reference. -1 when not: most often a key frame has to come
    // first.
    int DecodeBegin(const SP_FRAME_INFO& frame, VideoDecodeInput& input);
    // Whether the next frame can't follow those that were decoded.
    bool NeedsKeyFrame() const;
    // Above 0 a picture, 0 none yet, below 0 an error. output.poolIndex names the pool frame that went in
    // with the coded frame of just this picture.
    int Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input, VideoDecodeOutput& output);
    // Takes the pictures that the decoder still holds back, one a call; 0 when none is left. The next frame
    // must be a key frame.
    int GetFrame(VideoDecodeOutput& output);
    // What else Decode has brought, see IDecodeGetFrame.
    int GetFrameBeside(VideoDecodeOutput& output);
    // As GetFrame, but the decoder goes on with the frame that follows. 0 also when it can't.
    int GetFrameEarly(VideoDecodeOutput& output);
    // Drops them.
    void Flush();
    void UpdateGopSize(const SP_FRAME_INFO& frame);
    int Close();

    // The key of an encrypted stream of the decoder's own kind; kept for decoders made later. 0 with error 2
    // when it is none, with error 1 when it is set already.
    int SetDecodeKey(const std::uint8_t* key, int length);

    // Pictures in the decoder's own buffers. The first answers 0 where nothing has to be given back.
    int ReleaseBuffer(const VideoDecodeOutput& picture, bool keep);
    int GetFreeBuffer(VideoDecodeOutput& picture);
    int Unlock(VideoDecodeOutput& picture);
    int Lock(VideoDecodeOutput& picture);
    std::intptr_t GpuContext();
    int GetHWPicture(const VideoDecodeOutput& picture, VideoDecodeOutput& copy);
    int SetColor(int brightness, int contrast, int saturation, int hue);

    int Present(const VideoDecodeOutput& picture, const int* sourceRect) override;
    int PresentSecondRegion(const VideoDecodeOutput& picture, const int* sourceRect) override;
    int SetDisplayWindow(std::uintptr_t window) override;
    int SetDrawCallback(IKWVideoRenderCallback* callback, int region) override;

    int SetInt32(int id, int value) override;
    int GetInt32(int id, int* value) override;

    void SetWindow(std::uintptr_t window);
    void SetLockCloseHW(int locked);
    int DecoderTypeInUse() const;
    // So many threads decode at least, whatever the setting says; from the next key frame on.
    void SetLeastThreads(int count);

private:
    // When a changed setting takes a new decoder.
    enum class Renew { No, AtKeyFrame, Now };

    std::shared_ptr<IVideoDecode> Decoder() const;
    void LeaveDecoder(const SP_FRAME_INFO& frame);
    bool StreamChanged(const SP_FRAME_INFO& frame) const;
    int OpenDecoder(const SP_FRAME_INFO& frame);
    int CreateDecoder(const SP_FRAME_INFO& frame);
    std::shared_ptr<Quzon::StreamParser::CPictureDelay> DelayOf(const SP_FRAME_INFO& frame);
    void UseSoftware();
    void RenewForThreads(int before);
    int SetDecoderType(int value);
    template <typename Interface, typename Call>
    std::intptr_t Forward(Call call);
    void CountGroups(const SP_FRAME_INFO& frame);

    IGetRefFrame& pictures_;
    IVideoDecodeListener* const listener_;
    IDecoderFactory& factory_;

    mutable std::recursive_mutex mutex_;  // guards all below
    std::shared_ptr<IVideoDecode> decoder_;
    VideoDecodeParams params_;  // of the decoder
    int subType_ = 0;
    Renew renew_ = Renew::No;
    int type_ = DecoderType::Software;
    int wantedType_ = DecoderType::Software;
    int poolMemory_ = 1;  // whether pool frames come with memory
    int threads_ = 0;
    int leastThreads_ = 0;
    int strategy_ = 0;
    int frameChoice_ = 0;
    int reverse_ = 0;
    int lockCloseHW_ = 0;
    int framesSinceKey_ = 0;
    int largestGop_ = 0;
    std::uintptr_t window_ = 0;
    std::vector<std::uint8_t> key_;
    // How many B pictures stand between two others. A decoder needs to know with the first of them, so this
    // outlives it. Of the thread that decodes.
    struct Groups {
        int lastNumber = -1;
        int passed = -1;  // since the last other one; below 0: perhaps not all
        int between = 0;  // in the last group that came whole
    } groups_;
    // What the decoders of H.264 pictures of this size learn of their order, for those to come. Of the same
    // thread.
    struct Order {
        int width = 0, height = 0;
        std::shared_ptr<Quzon::StreamParser::CPictureDelay> delay;
    } order_;
    bool isLive_ = false;
    std::array<IKWVideoRenderCallback*, 64> drawCallbacks_{};
};

}  // namespace qzplay
