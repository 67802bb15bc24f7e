/*
 * Picks, opens and replaces the decoder of a stream, and passes frames and calls on to it.
 * DecodeBegin comes before Decode: it closes a decoder that no longer fits, opens another at a key
 * frame and gets a pool frame. Settings that need another decoder just set renew_, on which
 * LeaveDecoder acts with a later frame. mutex_ guards the settings and decoder_, but Decode runs
 * outside it on its own shared pointer, so that Close need not wait for a frame. A decoder that
 * fails is usually closed, and play then goes on from a key frame.
 */
#include "qzplay/Src/VideoDecode/VideoDecode.h"

#include <algorithm>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"
#include "streamparser/Src/ESParse/PictureDelay.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoDecode\\VideoDecode"};

// What hardware decoders keep up with when a stream plays backwards.
constexpr int kLargestReverseGop = 70;
constexpr int kLargestReverseWidth = 2880;
constexpr int kLargestReverseHeight = 2160;

bool IsSmart(int subType) {
    return subType == VideoSubType::KeySmart || subType == VideoSubType::KeySmartLong;
}
// DecoderType::MediaSdk does not count as hardware here, so CheckSwitchSW leaves it alone and a
// lost device in Decode does not switch it to software.
bool IsHardware(int type) { return type == DecoderType::Hardware || type == DecoderType::HardwareFast; }

void LogCreation(int encodeType, int decoderType) {
    QZ_LOG(kLog, LogLevel::Debug, "Create Video Decode type is %d, m_decoderType:%d\n", encodeType,
           decoderType);
    static constexpr const char* kNames[] = {"DECODE_SW", "DECODE_HW", "DECODE_HW_FAST", "DECODE_MSDK"};
    // The names follow the order of the decoder types, beginning with Software. SetDecoderType
    // keeps the type within that range.
    const char* name = kNames[decoderType - DecoderType::Software];
    if (isH264(encodeType)) QZ_LOG(kLog, LogLevel::Debug, "Create h264Decoder %s\n", name);
    if (encodeType == VideoCodec::H265 && IsHardware(decoderType))
        QZ_LOG(kLog, LogLevel::Debug, "Create h265Decoder %s\n", name);
}

}  // namespace

// Both references are kept, not copied, so the pool and the factory must outlive this object. The
// listener may be null.
CVideoDecode::CVideoDecode(IGetRefFrame& pictures, IVideoDecodeListener* listener, IDecoderFactory& factory)
    : pictures_(pictures), listener_(listener), factory_(factory) {}

CVideoDecode::~CVideoDecode() { Close(); }

// The copy keeps the decoder alive for the caller after the lock is gone, even if Close lets go of
// it.
std::shared_ptr<IVideoDecode> CVideoDecode::Decoder() const {
    std::lock_guard lock(mutex_);
    return decoder_;
}

void CVideoDecode::UseSoftware() {
    std::lock_guard lock(mutex_);
    // The wanted type changes too, so later decoders also start in software until SetDecoderType
    // asks for something else.
    type_ = wantedType_ = DecoderType::Software;
    poolMemory_ = 1;
}

void CVideoDecode::CheckSwitchSW(const SP_FRAME_INFO& frame) {
    std::lock_guard lock(mutex_);
    // Reads the wanted type but changes only type_. A stream that hardware can't take therefore
    // does not spoil the choice for the next one, as OpenDecoder starts from the wanted type
    // again.
    if (!IsHardware(wantedType_)) return;
    // These limits count only for backward play: a width of 3840 or a group of 71 frames goes to
    // software then, but stays with hardware forwards.
    const bool tooLarge = largestGop_ > kLargestReverseGop || frame.width > kLargestReverseWidth ||
                          frame.height > kLargestReverseHeight;
    if (reverse_ && tooLarge) {
        QZ_LOG(kLog, LogLevel::Debug, "HW no support, play backward out of band: %d * %d, nReverseSize: %d\n",
               frame.width, frame.height, largestGop_);
    } else if (!isH264(frame.encodeType) && frame.encodeType != VideoCodec::H265) {
        QZ_LOG(kLog, LogLevel::Debug, "HW no support, encodeType: %d not support\n", frame.encodeType);
    } else if (frame.streamType == StreamType::HikPS) {
        QZ_LOG(kLog, LogLevel::Debug, "HW no support, streamType: %d not support\n", frame.streamType);
    } else if (frame.streamType == StreamType::QZAVVariant) {
        QZ_LOG(kLog, LogLevel::Debug, "HW no support, stream is SVC\n");
    } else if (frame.interlace != ScanMode::Progressive) {
        QZ_LOG(kLog, LogLevel::Debug, "HW no support, stream is Deinterlace\n");
    } else if (wantedType_ == DecoderType::HardwareFast && !window_) {
        QZ_LOG(kLog, LogLevel::Debug, "HW no support, DECODE_HW_FAST, but m_hWindow is NULL\n");
        // Without a window the fast kind falls back to plain hardware and not to software.
        poolMemory_ = 1;
        type_ = DecoderType::Hardware;
        return;
    } else {
        type_ = wantedType_;
        return;
    }
    type_ = DecoderType::Software;
    poolMemory_ = 1;
}

bool CVideoDecode::StreamChanged(const SP_FRAME_INFO& frame) const {
    // Another codec counts at any frame, another size or layout only at a key frame. The caller
    // holds mutex_.
    if (frame.encodeType != params_.encodeType) return true;
    // What other frames say of the picture is only repeated from their key frame.
    return isKeyFrame(frame) &&
           (frame.width != params_.width || frame.height != params_.height ||
            frame.bitDepth != params_.layout || IsSmart(frame.subType) != IsSmart(subType_));
}

// Closes a decoder that does not fit any more.
void CVideoDecode::LeaveDecoder(const SP_FRAME_INFO& frame) {
    bool dropPictures = false;
    {
        std::lock_guard lock(mutex_);
        if (!decoder_) return;
        // Renew::Now closes at whatever frame comes, Renew::AtKeyFrame waits for a key frame, and
        // a changed stream closes as StreamChanged says.
        dropPictures = renew_ == Renew::Now;
        if (!dropPictures && !(renew_ == Renew::AtKeyFrame && isKeyFrame(frame)) && !StreamChanged(frame))
            return;
    }
    // Called outside the lock and before Close, while the decoder still exists. With Renew::Now
    // the waiting pictures are not wanted, so the listener is not told.
    if (!dropPictures && listener_) listener_->OnDecoderClosing(0);
    Close();
}

bool CVideoDecode::NeedsKeyFrame() const {
    std::lock_guard lock(mutex_);
    // Renew::AtKeyFrame is left out on purpose: the old decoder goes on with the other frames
    // until then.
    return !decoder_ || renew_ == Renew::Now;
}

int CVideoDecode::DecodeBegin(const SP_FRAME_INFO& frame, VideoDecodeInput& input) {
    LeaveDecoder(frame);
    // A new decoder is opened only at a key frame. Until one comes, each call returns -1 here.
    if (!Decoder() && (!isKeyFrame(frame) || OpenDecoder(frame) < 0)) return -1;

    int memory = 0;
    int subType = 0;
    VideoDecodeParams params;
    {
        // Copied under the lock, so the pool calls below work with one consistent set although
        // another thread may close meanwhile.
        std::lock_guard lock(mutex_);
        memory = poolMemory_;
        subType = subType_;
        params = params_;
    }
    if (!input.reference) {
        // The size that the decoder was made for: another one would take the pool's frames from it.
        const bool layered = params.encodeType == VideoCodec::SVAC || params.encodeType == VideoCodec::SVAC2;
        // The larger layer can have twice the width and height of what the frame tells: 1920 x
        // 1080 needs pool frames of 3840 x 2160.
        const int factor = layered ? 2 : 1;
        if (pictures_.SetFrameSize(params.width * factor, params.height * factor) < 0) return -1;
        input.reference = pictures_.GetRefFrame(nullptr, memory);
        if (!input.reference) return -1;
    }
    if (IsSmart(subType)) input.decodeMode = frame.encodeType == VideoCodec::H265 ? 1 : 3;
    CountGroups(frame);
    // The frame's own count goes first. Where it has none, the number last counted by CountGroups
    // stands in.
    input.bPictures = frame.bPictures > 0 ? frame.bPictures : groups_.between;
    return 1;
}

void CVideoDecode::CountGroups(const SP_FRAME_INFO& frame) {
    // Numbers jump where play does, and where frames are missing.
    const auto next = static_cast<unsigned>(groups_.lastNumber) + 1;  // a damaged one can be the largest
    // At a jump the group's size is unknown. The -1 stops the counting until a frame of another
    // kind than Bidirectional comes.
    if (static_cast<unsigned>(frame.number) != next) groups_.passed = -1;
    groups_.lastNumber = frame.number;
    if (frame.subType != VideoSubType::Bidirectional) {
        // Two bidirectional frames between two others bring passed to 2, and the second of the
        // others stores that in between. A group without any leaves the last number as it is.
        if (groups_.passed > 0) groups_.between = groups_.passed;
        groups_.passed = 0;
    } else if (groups_.passed >= 0) {
        ++groups_.passed;
    }
}

int CVideoDecode::OpenDecoder(const SP_FRAME_INFO& frame) {
    {
        std::lock_guard lock(mutex_);
        // Begins with the wanted type again, since an earlier stream may have forced another one.
        type_ = wantedType_;
    }
    CheckSwitchSW(frame);
    const int result = CreateDecoder(frame);
    if (result >= 0) return 1;
    const int type = DecoderTypeInUse();
    // Any type but software gets a second try, in software, unless the decoder reports NoFallback.
    if (result == DecodeError::NoFallback || type == DecoderType::Software) return -1;
    QZ_LOG(kLog, LogLevel::Error, "Open HW Decoder Failed, DecodeType:%d. Switch to SW Decoder.\n", type);
    UseSoftware();
    if (CreateDecoder(frame) >= 0) return 1;
    QZ_LOG(kLog, LogLevel::Error, "Switch to SW Decoder, Open Failed.\n");
    return -1;
}

// Runs under the lock from end to end. The new decoder stays in a local pointer until Open
// succeeds, so after a failure decoder_ and params_ are as before and OpenDecoder can try once
// more.
int CVideoDecode::CreateDecoder(const SP_FRAME_INFO& frame) {
    std::lock_guard lock(mutex_);
    LogCreation(frame.encodeType, type_);
    std::shared_ptr<IVideoDecode> made = factory_.Create(frame.encodeType, type_);
    if (!made) return DecodeError::Failed;
    // The fast kind uses the other memory setting of the pool. UseSoftware, CheckSwitchSW and
    // Close set it back to 1.
    if (type_ == DecoderType::HardwareFast) poolMemory_ = 0;
    // The settings go in before Open, so that they are there when it runs. Of the two thread
    // counts the larger one holds.
    made->SetInt32(PropertyId::DecodeThreads, std::max(threads_, leastThreads_));
    made->SetInt32(PropertyId::DecodeStrategy, strategy_);
    made->SetInt32(PropertyId::FrameChoice, frameChoice_);
    made->SetInt32(PropertyId::ReversePlay, reverse_);
    made->SetInt32(PropertyId::LockCloseHW, lockCloseHW_);
    made->SetCallBack(PropertyId::PictureListener, nullptr, reinterpret_cast<std::intptr_t>(listener_));
    if (IsHardware(type_)) {
        if (auto* device = Companion<ISetLockCloseHW>(*made)) device->SetLockCloseHW(!lockCloseHW_);
    }
    const VideoDecodeParams params{.width = frame.width,
                                   .height = frame.height,
                                   .encodeType = frame.encodeType,
                                   .frameRate = frame.frameRate,
                                   .layout = frame.bitDepth,
                                   .codecData = {frame.codecData, frame.codecData + frame.codecDataLength},
                                   .streamType = frame.streamType,
                                   .delay = DelayOf(frame)};
    const int result = made->Open(params);
    if (result < 0) return result;

    params_ = params;
    subType_ = frame.subType;
    renew_ = Renew::No;
    decoder_ = std::move(made);
    // The key and the draw callbacks are remembered here across decoders, so each new one gets
    // them again, after Open.
    if (!key_.empty()) decoder_->SetData(PropertyId::StreamKey, key_.data(), static_cast<int>(key_.size()));
    if (auto* screen = Companion<IPresent>(*decoder_)) {
        for (std::size_t region = 0; region < drawCallbacks_.size(); ++region) {
            if (drawCallbacks_[region])
                screen->SetDrawCallback(drawCallbacks_[region], static_cast<int>(region));
        }
    }
    return 1;
}

std::shared_ptr<Quzon::StreamParser::CPictureDelay> CVideoDecode::DelayOf(const SP_FRAME_INFO& frame) {
    if (isLive_ || !isH264(frame.encodeType)) return nullptr;
    // The same object is handed to later decoders while the size stays the same, so what it holds
    // outlasts a reopening. Another size starts with a fresh one. The caller holds mutex_.
    if (!order_.delay || frame.width != order_.width || frame.height != order_.height)
        order_ = {frame.width, frame.height, std::make_shared<Quzon::StreamParser::CPictureDelay>()};
    return order_.delay;
}

int CVideoDecode::Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input,
                         VideoDecodeOutput& output) {
    auto decoder = Decoder();  // stays alive when another thread closes meanwhile
    if (!decoder) return -1;
    const int result = decoder->Decode(frame, input, output);
    if (result >= 0) return result;
    QZ_LOG(kLog, LogLevel::Error, "nRet:%d, pRef.index:%d, pOutParam.index:%d\n", result,
           input.reference ? input.reference->index : -1, output.poolIndex);
    int type = 0;
    {
        std::lock_guard lock(mutex_);
        type = type_;
        // A software decoder keeps running after a failure in a stream of this kind. In other
        // cases it is closed below.
        if (subType_ == VideoSubType::KeySmart && type == DecoderType::Software) return result;
    }
    if (listener_) listener_->OnDecoderClosing(1);
    // Our own pointer has to go before Close. Otherwise the decoder would live on until this
    // method returns, past the point where Close releases the pool's references.
    decoder.reset();
    Close();
    // Other failures keep the type, and the next key frame opens the same kind again. These two
    // move the stream to software for good, or until another type is set.
    if (IsHardware(type) && (result == DecodeError::HardwareLost || result == DecodeError::HardwareLimit)) {
        QZ_LOG(kLog, LogLevel::Debug, "Decode type:%d, nRet:%d, change to SW\n", type, result);
        UseSoftware();
    }
    return result;
}

int CVideoDecode::GetFrame(VideoDecodeOutput& output) {
    const auto decoder = Decoder();
    auto* held = decoder ? Companion<IDecodeGetFrame>(*decoder) : nullptr;
    // Not each decoder holds pictures back. One without this interface gives 0, the same as having
    // no picture, and output is then not touched.
    return held ? held->GetFrame(output) : 0;
}

int CVideoDecode::GetFrameBeside(VideoDecodeOutput& output) {
    const auto decoder = Decoder();
    auto* held = decoder ? Companion<IDecodeGetFrame>(*decoder) : nullptr;
    output = {};
    return held ? held->GetFrameBeside(output) : 0;
}

int CVideoDecode::GetFrameEarly(VideoDecodeOutput& output) {
    const auto decoder = Decoder();
    auto* held = decoder ? Companion<IDecodeGetFrame>(*decoder) : nullptr;
    return held ? held->GetFrameEarly(output) : 0;
}

void CVideoDecode::Flush() {
    const auto decoder = Decoder();
    auto* held = decoder ? Companion<IThrowFrame>(*decoder) : nullptr;
    // Drops the pictures that wait inside the decoder, while the decoder itself stays open.
    if (held) held->ThrowFrames();
}

void CVideoDecode::UpdateGopSize(const SP_FRAME_INFO& frame) {
    std::lock_guard lock(mutex_);
    if (frame.subType == VideoSubType::Key ||
        (frame.subType >= VideoSubType::KeySmart && frame.subType <= VideoSubType::KeySmartLong)) {
        // A key frame and 49 others make 50, which is noted when the next key frame comes. Before
        // the first key frame the counter is 0 and stays so, as the beginning of that group was
        // not seen. CheckSwitchSW compares the largest group with its limit for backward play.
        largestGop_ = std::max(largestGop_, framesSinceKey_);
        framesSinceKey_ = 1;
    } else if (framesSinceKey_ > 0) {
        ++framesSinceKey_;
    }
}

int CVideoDecode::Close() {
    std::lock_guard lock(mutex_);
    // Let go before the pool's references are released, as a decoder may still write to its pool
    // frames when it closes. The wanted type, the key and the thread counts stay for the next
    // decoder.
    decoder_.reset();  // the decoder closes itself: here, or at the end of the frame that it is decoding
    pictures_.ReleaseAllRefs();
    renew_ = Renew::No;
    params_ = {};
    poolMemory_ = 1;
    return 1;
}

int CVideoDecode::SetDecodeKey(const std::uint8_t* key, int length) {
    const bool isKey = key && length > 0;
    std::lock_guard lock(mutex_);
    // The lengths are compared as well, so a longer key with the same beginning counts as new.
    // Setting the same key again fails with another error than a missing one. The first test also
    // keeps a null pointer out of the comparison.
    if (!isKey || std::equal(key_.begin(), key_.end(), key, key + length)) {
        CKWLastErrorInfo::SetErrorCode(isKey ? VEXO_ERROR_FAILED : VEXO_ERROR_ARGUMENT);
        return 0;
    }
    // A running decoder gets the key at once. The copy in key_ is for those that CreateDecoder
    // opens later.
    if (decoder_) decoder_->SetData(PropertyId::StreamKey, key, length);
    key_.assign(key, key + length);
    return 1;
}

// Runs a call on one interface of the decoder and holds the lock throughout, so the decoder can't
// be closed meanwhile. The result is 0 without a decoder, or where it lacks the interface.
template <typename Interface, typename Call>
std::intptr_t CVideoDecode::Forward(Call call) {
    std::lock_guard lock(mutex_);
    auto* found = decoder_ ? Companion<Interface>(*decoder_) : nullptr;
    return found ? call(*found) : 0;
}

int CVideoDecode::ReleaseBuffer(const VideoDecodeOutput& picture, bool keep) {
    if (!picture.bufferHandle || picture.kind == PictureKind::None) return 0;
    // Such pictures are still needed by the decoder to show them. If the caller wants to keep one,
    // its kind is returned and the buffer is not released.
    const bool shownByDecoder =
        picture.kind == PictureKind::PresentedByDecoder ||
        (picture.kind == PictureKind::HardwareSurface && DecoderTypeInUse() == DecoderType::MediaSdk);
    if (keep && shownByDecoder) return picture.kind;
    return static_cast<int>(Forward<IReleaseBuffer>([&](auto& buffers) { return buffers.Release(picture); }));
}

int CVideoDecode::GetFreeBuffer(VideoDecodeOutput& picture) {
    // Without a decoder the answer is 1, but 0 where the decoder has no such interface.
    if (!Decoder()) return 1;
    return static_cast<int>(
        Forward<IReleaseBuffer>([&](auto& buffers) { return buffers.GetFreeBuffer(picture); }));
}
int CVideoDecode::Unlock(VideoDecodeOutput& picture) {
    return static_cast<int>(Forward<IReleaseBuffer>([&](auto& buffers) { return buffers.Unlock(picture); }));
}
int CVideoDecode::Lock(VideoDecodeOutput& picture) {
    return static_cast<int>(Forward<IReleaseBuffer>([&](auto& buffers) { return buffers.Lock(picture); }));
}
std::intptr_t CVideoDecode::GpuContext() {
    return Forward<IReleaseBuffer>([](auto& buffers) { return buffers.GpuContext(); });
}

int CVideoDecode::GetHWPicture(const VideoDecodeOutput& picture, VideoDecodeOutput& copy) {
    return static_cast<int>(
        Forward<IPresent>([&](auto& screen) { return screen.GetHWPicture(picture, copy); }));
}
int CVideoDecode::SetColor(int brightness, int contrast, int saturation, int hue) {
    return static_cast<int>(Forward<IPresent>(
        [&](auto& screen) { return screen.SetColor(brightness, contrast, saturation, hue); }));
}
int CVideoDecode::Present(const VideoDecodeOutput& picture, const int* sourceRect) {
    return static_cast<int>(
        Forward<IPresent>([&](auto& screen) { return screen.Present(picture, sourceRect); }));
}
int CVideoDecode::PresentSecondRegion(const VideoDecodeOutput& picture, const int* sourceRect) {
    return static_cast<int>(
        Forward<IPresent>([&](auto& screen) { return screen.PresentSecondRegion(picture, sourceRect); }));
}
int CVideoDecode::SetDisplayWindow(std::uintptr_t window) {
    return static_cast<int>(Forward<IPresent>([&](auto& screen) { return screen.SetDisplayWindow(window); }));
}
int CVideoDecode::SetDrawCallback(IKWVideoRenderCallback* callback, int region) {
    if (region < 0 || region >= static_cast<int>(drawCallbacks_.size())) return 0;
    std::lock_guard lock(mutex_);
    // Stored even without a decoder, for CreateDecoder to pass on. Forward locks mutex_ again
    // while it is held here, so the mutex has to be one that a thread can lock twice.
    drawCallbacks_[static_cast<std::size_t>(region)] = callback;
    return static_cast<int>(
        Forward<IPresent>([&](auto& screen) { return screen.SetDrawCallback(callback, region); }));
}

void CVideoDecode::SetWindow(std::uintptr_t window) {
    std::lock_guard lock(mutex_);
    // Only remembered: CheckSwitchSW looks at it when the next decoder is opened.
    window_ = window;
}
void CVideoDecode::SetLockCloseHW(int locked) {
    std::lock_guard lock(mutex_);
    // Read when the next decoder is made. A running one is not told.
    lockCloseHW_ = locked;
}
int CVideoDecode::DecoderTypeInUse() const {
    std::lock_guard lock(mutex_);
    // May differ from the wanted type, after CheckSwitchSW has ruled that out for the stream.
    return type_;
}

int CVideoDecode::SetInt32(int id, int value) {
    std::lock_guard lock(mutex_);
    const bool isFlag = value == 0 || value == 1;
    switch (id) {
        case PropertyId::DecodeThreads:
            if (value < 0) return -1;
            // The exchange stores the new value and returns the old one, so the argument is the
            // count in effect before. With at least 4 threads, going from 2 to 3 leaves it at 4
            // and nothing is renewed, while 6 asks for a new decoder.
            RenewForThreads(std::max(std::exchange(threads_, value), leastThreads_));
            return 1;
        case PropertyId::DecodeStrategy:
            // Can't be changed while a decoder is open, as it is passed on only when one is made.
            if (decoder_ || value < 0) return 0;
            strategy_ = value;
            return 1;
        case PropertyId::FrameChoice:
            if (!isFlag) return 0;
            frameChoice_ = value;
            if (decoder_) decoder_->SetInt32(id, value);
            return 1;
        case PropertyId::ReversePlay:
            if (!isFlag) return 0;
            if (value != reverse_) renew_ = Renew::Now;  // the next frame comes from somewhere else
            reverse_ = value;
            return 1;
        case PropertyId::DecoderType:
            return SetDecoderType(value);
        default:
            return 0;
    }
}

void CVideoDecode::SetLeastThreads(int count) {
    std::lock_guard lock(mutex_);
    // As in SetInt32, this compares the larger count before and after the change.
    RenewForThreads(std::max(threads_, std::exchange(leastThreads_, count)));
}

void CVideoDecode::RenewForThreads(int before) {
    const bool threaded = isH264(params_.encodeType) || params_.encodeType == VideoCodec::H265;
    // Just software decoders of H.264 and H.265 are renewed for this, and the old one works on
    // until a key frame. Renew::Now is not replaced by the weaker Renew::AtKeyFrame. The caller
    // holds mutex_.
    if (std::max(threads_, leastThreads_) != before && decoder_ && type_ == DecoderType::Software &&
        threaded && subType_ != VideoSubType::KeySmart && renew_ == Renew::No)
        renew_ = Renew::AtKeyFrame;
}

int CVideoDecode::SetDecoderType(int value) {
    if (value < DecoderType::Software || value > DecoderType::MediaSdk) return 0;
    if (IsHardware(value) && !factory_.HasHardware()) return 0;
    // The decoder in use goes on until the next key frame, and type_ changes only when OpenDecoder
    // runs. A pending Renew::Now stays.
    if (value != wantedType_ && renew_ == Renew::No) renew_ = Renew::AtKeyFrame;
    wantedType_ = value;
    return 1;
}

int CVideoDecode::GetInt32(int id, int* value) {
    // Backward play is the one setting that can be read back. For others, and for a null pointer,
    // the result is 0 and nothing is written.
    if (id != PropertyId::ReversePlay || !value) return 0;
    std::lock_guard lock(mutex_);
    *value = reverse_;
    return 1;
}

}  // namespace qzplay
