#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/Picture.h"
#include "infra/Records/Property.h"

namespace Quzon::StreamParser {
class CPictureDelay;
}

// What the owner of a port's decoder (VideoDecode.h) and the decoders themselves agree on.

namespace qzplay {

class IKWVideoRenderCallback;

namespace DecoderType {
enum : int {
    Software = 1,
    Hardware = 2,      // pictures stay in the device or are copied out of it
    HardwareFast = 3,  // presents into the port's window by itself
    MediaSdk = 4,      // the same, H.264 alone
};
}

// In place of a pool index, where a decoder can't tell which frame has failed: the oldest one that was still
// to come out.
constexpr int kOldestFrame = -1;

// Results of Open and Decode below 0 that the owner treats in its own way.
namespace DecodeError {
enum : int {
    Failed = -1,
    Damaged = -2,        // only in the output: the decoder has got over it
    HardwareLost = -6,   // hardware decoders: software goes on
    NoFallback = -7,     // Open: another decoder would fail, too
    HardwareLimit = -8,  // hardware decoders: software goes on
};
}

struct VideoDecodeParams {
    int width = 0;
    int height = 0;
    int encodeType = 0;  // VideoCodec
    int frameRate = 0;
    int layout = 0;  // how the frame record says that the picture is laid out in the stream
    std::vector<std::uint8_t> codecData = {};  // SP_FRAME_INFO::codecData
    int streamType = StreamType::Unknown;
    // What is known of the stream, for all its decoders. The first one may wait for a few frames until the
    // delay is certain. Null where nobody shall wait, or no decoder needs it.
    std::shared_ptr<Quzon::StreamParser::CPictureDelay> delay = {};
};

// Companion interfaces. A decoder gives those it has through IVideoDecode::GetInterface.
namespace DecoderInterface {
enum : int { GetFrame = 0, Present = 1, ReleaseBuffer = 2, ThrowFrame = 3, LockCloseHW = 4 };
}

class IDecodeGetFrame {
public:
    static constexpr int kKind = DecoderInterface::GetFrame;
    virtual ~IDecodeGetFrame() = default;
    // Takes one picture that the decoder still holds back; 0 when there is none left. After the first call
    // the next frame to decode must be a key frame.
    virtual int GetFrame(VideoDecodeOutput& output) = 0;
    // What else Decode has brought, told in the same way: a picture, or 0 with an error. 0 without one: that
    // is all.
    virtual int GetFrameBeside(VideoDecodeOutput& /*output*/) { return 0; }
    // As GetFrame while more frames are to come: the decoder goes on with them afterwards. 0 also where it
    // can't do that.
    virtual int GetFrameEarly(VideoDecodeOutput& /*output*/) { return 0; }
};

class IPresent {
public:
    static constexpr int kKind = DecoderInterface::Present;
    virtual ~IPresent() = default;
    virtual int Present(const VideoDecodeOutput& picture, const int* sourceRect) = 0;
    virtual int PresentSecondRegion(const VideoDecodeOutput& picture, const int* sourceRect) = 0;
    virtual int SetDisplayWindow(std::uintptr_t window) = 0;
    // Reads a picture out of the device.
    virtual int GetHWPicture(const VideoDecodeOutput& picture, VideoDecodeOutput& copy) = 0;
    virtual int SetDrawCallback(IKWVideoRenderCallback* callback, int region) = 0;
    virtual int SetColor(int brightness, int contrast, int saturation, int hue) = 0;
};

class IReleaseBuffer {
public:
    static constexpr int kKind = DecoderInterface::ReleaseBuffer;
    virtual ~IReleaseBuffer() = default;
    virtual int Release(const VideoDecodeOutput& picture) = 0;
    virtual int GetFreeBuffer(VideoDecodeOutput& picture) = 0;
    virtual int Unlock(VideoDecodeOutput& picture) = 0;
    virtual int Lock(VideoDecodeOutput& picture) = 0;
    virtual std::intptr_t GpuContext() = 0;
};

class IThrowFrame {
public:
    static constexpr int kKind = DecoderInterface::ThrowFrame;
    virtual ~IThrowFrame() = default;
    // Drops the pictures that the decoder holds back. The next frame to decode must be a key frame.
    virtual void ThrowFrames() = 0;
};

class ISetLockCloseHW {
public:
    static constexpr int kKind = DecoderInterface::LockCloseHW;
    virtual ~ISetLockCloseHW() = default;
    virtual void SetLockCloseHW(int mayClose) = 0;
};

// One decoder. Its settings come through Property before Open; Open, Decode and Close come from one thread
// at a time.
class IVideoDecode : public Property {
public:
    // Below 0: no such decoder here, or not for this stream.
    virtual int Open(const VideoDecodeParams& params) = 0;
    // Above 0 a picture, 0 none yet, below 0 an error that this decoder does not get over. The picture may
    // be that of an earlier frame: output.poolIndex tells the pool frame that was passed in with it. With 0,
    // output.error tells whether a frame has failed, and output.poolIndex which one (or kOldestFrame). From
    // the call on, input.reference belongs to the decoder until its state says that it is free.
    virtual int Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input,
                       VideoDecodeOutput& output) = 0;
    virtual int Close() = 0;
    // Leaves the pointer as it is for a kind that the decoder does not offer; see Companion().
    virtual int GetInterface(int /*kind*/, void** /*out*/) { return 0; }
};

// The companion interface of a decoder, null when it has none.
template <typename Interface>
Interface* Companion(IVideoDecode& decoder) {
    void* found = nullptr;
    decoder.GetInterface(Interface::kKind, &found);
    return static_cast<Interface*>(found);
}

// Hears of the port's decoder on the thread that decodes.
class IVideoDecodeListener {
public:
    virtual ~IVideoDecodeListener() = default;
    // The decoder is about to be closed, because the stream or a setting changed (0) or because it failed
    // (1). This is the moment to take the pictures that it still holds back.
    virtual void OnDecoderClosing(int failed) = 0;
    // A picture from a decoder that works by itself.
    virtual void OnLatePicture(const VideoDecodeOutput& picture) = 0;
    // What a stream tells beside its pictures, see VEXO_DECODER_INFO. The data hold during the call.
    virtual void OnDecoderInfo(int /*type*/, int /*value*/, const void* /*data*/) {}
};

// How the render manager reaches pictures that only the decoder can show.
class IDecodeRender {
public:
    virtual ~IDecodeRender() = default;
    // sourceRect: left, top, right, bottom of the part to show; null is all of it.
    virtual int Present(const VideoDecodeOutput& picture, const int* sourceRect) = 0;
    virtual int PresentSecondRegion(const VideoDecodeOutput& picture, const int* sourceRect) = 0;
    virtual int SetDisplayWindow(std::uintptr_t window) = 0;
    // Kept and given to every decoder made later.
    virtual int SetDrawCallback(IKWVideoRenderCallback* callback, int region) = 0;
};

}  // namespace qzplay
