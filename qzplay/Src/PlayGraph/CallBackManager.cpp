/*
 * Passes what happens to the frames of one port on to the caller's functions, to window messages
 * and to the overlay, turning the records of parser and decoders into the public VEXO structures
 * on the way. OnVideoFrame keeps the number of the last video frame in lastFrame_, and analysis
 * data that come later are reported under it, so video must be announced before the data that
 * belong to it. A picture is copied into one piece at most once per event, and not at all if no
 * function wants it so. mutex_ covers the messages, the remembered sizes and the spare buffers,
 * and is released before a function is called, so that the function may use the setters again.
 */
#include "qzplay/Src/PlayGraph/CallBackManager.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <utility>

#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/ImageProcessor/ImageProcessor.h"
#include "qzplay/Src/KW_Platform/KWSystem.h"
#include "qzplay/Src/PortManager/PortManager.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {
namespace {

// Callers know codecs and formats by the same numbers.
static_assert(VEXO_VIDEO_H264 == int{VideoCodec::H264} && VEXO_VIDEO_H264_HIGH == int{VideoCodec::H264High} &&
              VEXO_VIDEO_H264_OTHER == int{VideoCodec::H264Other} &&
              VEXO_VIDEO_H265 == int{VideoCodec::H265} && VEXO_VIDEO_SVAC2 == int{VideoCodec::SVAC2});
static_assert(VEXO_AUDIO_PCM16 == int{AudioCodec::PCM16} && VEXO_AUDIO_G711A == int{AudioCodec::G711a} &&
              VEXO_AUDIO_G711U == int{AudioCodec::G711u} && VEXO_AUDIO_AAC == int{AudioCodec::AAC});
// OnDemux hands the stream type on as a bare number, without a translation, so a difference
// between the two lists has to stop the build.
static_assert(VEXO_FORMAT_ZAV == int{StreamType::QZAV} && VEXO_FORMAT_TS == int{StreamType::TS} &&
              VEXO_FORMAT_H264 == int{StreamType::H264} && VEXO_FORMAT_SVAC == int{StreamType::SVAC});

VEXO_TIME publicTime(const SP_TIME& time) {
    return {time.year, time.month, time.day, time.hour, time.minute, time.second, time.millisecond};
}

// The delay stays 0 except for shown pictures, where OnVideoShown passes it in.
VEXO_DECODE_FRAME decodeFrame(const SP_FRAME_INFO& frame, int delay = 0) {
    return {.number = frame.number,
            .time = publicTime(frame.time),
            .timeStamp = static_cast<int>(frame.timeStamp),
            .frameRate = frame.frameRate,
            .subType = frame.subType,
            .encodeType = frame.encodeType,
            .delay = delay};
}

// The planes are handed on as pointers, not copied, so the result holds no longer than the
// picture. Starting from an empty structure leaves isSound and the other sound fields at 0.
VEXO_DECODE_INFO decodeInfo(const VideoDecodeOutput& picture) {
    VEXO_DECODE_INFO info{};
    for (int i = 0; i < 3; ++i) {
        info.planes[i] = picture.planes[i];
        info.strides[i] = picture.strides[i];
        info.widths[i] = picture.widths[i];
        info.heights[i] = picture.heights[i];
    }
    info.fullRange = picture.fullRange;
    info.bt709 = picture.bt709;
    info.shapeWidth = picture.shapeWidth;
    info.shapeHeight = picture.shapeHeight;
    return info;
}

VEXO_DECODE_INFO decodeInfo(const AudioDecodeOutput& sound) {
    VEXO_DECODE_INFO info{};
    info.isSound = 1;
    info.pcm = sound.pcm;
    info.pcmLength = sound.length;
    info.sampleRate = sound.sampleRate;
    info.bitsPerSample = sound.bits;
    info.channels = sound.channels;
    return info;
}

VEXO_SOUND publicSound(const AudioDecodeOutput& sound) {
    return {.data = sound.pcm,
            .length = sound.length,
            .capacity = sound.capacity,
            .sampleRate = sound.sampleRate,
            .bitsPerSample = sound.bits,
            .channels = sound.channels};
}

// Sound shares the structure with pictures: width carries the channels, height the bits per sample
// and frameRate the sample rate. Mono sound with 16 bits at 8000 Hz gives width 1, height 16,
// frameRate 8000 and VEXO_DATA_PCM16. Any depth other than 8 is reported as 16 bit PCM.
VEXO_FRAME_INFO frameInfo(const AudioDecodeOutput& sound, const SP_FRAME_INFO& frame) {
    return {.width = sound.channels,
            .height = sound.bits,
            .timeStamp = static_cast<int>(frame.timeStamp),
            .type = sound.bits == 8 ? VEXO_DATA_PCM8 : VEXO_DATA_PCM16,
            .frameRate = sound.sampleRate};
}

VEXO_FRAME_INFO frameInfo(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame) {
    return {.width = picture.widths[0],
            .height = picture.heights[0],
            .timeStamp = static_cast<int>(frame.timeStamp),
            .type = VEXO_DATA_I420,
            .frameRate = frame.frameRate};
}

// Other formats have nothing that their frames could be held against.
bool canBeChecked(int streamType) {
    return streamType == StreamType::QZAV || streamType == StreamType::QZAVVariant ||
           streamType == StreamType::Unknown;
}

// Several kinds of damage fall together for the caller: a bad header checksum and a bad payload
// checksum both become VEXO_WATERMARK_DATA. The format is asked first, so a TS frame is unknown
// whatever its status says.
int waterMarkType(const SP_FRAME_INFO& frame) {
    if (!canBeChecked(frame.streamType)) return VEXO_WATERMARK_UNKNOWN;
    switch (frame.watermarkKind) {
        case FrameStatus::Ok:
            return VEXO_WATERMARK_SOUND;
        case FrameStatus::Damaged:
        case FrameStatus::HeaderChecksum:
        case FrameStatus::PayloadChecksum:
            return VEXO_WATERMARK_DATA;
        case FrameStatus::StrayTrailer:
            return VEXO_WATERMARK_TRAILER;
        case FrameStatus::NumberGap:
            return VEXO_WATERMARK_LOSS;
        case FrameStatus::AttachmentDamaged:
            return VEXO_WATERMARK_MARK;
        case FrameStatus::DecryptionFailed:
            return VEXO_WATERMARK_ENCRYPTED;
        default:
            return VEXO_WATERMARK_UNKNOWN;
    }
}

// The order decides: text and picture data are named before anything else, then a hole counts more
// than a check. A video frame with a hole is thus VEXO_WATERMARK_HOLE even if it has its check.
int verifyResult(const SP_FRAME_INFO& frame) {
    if (frame.type == FrameType::Data && frame.dataKind == 0) {
        if (frame.subType == 4) return VEXO_WATERMARK_TEXT;
        if (frame.subType == 5 || frame.subType == 6) return VEXO_WATERMARK_PICTURE;
    }
    if (frame.hasHole) return VEXO_WATERMARK_HOLE;
    if (!frame.lacksCheck) return VEXO_WATERMARK_FRAME;
    const bool isMedia = frame.type == FrameType::Video || frame.type == FrameType::Audio;
    // Only video and audio outside the lead-in are expected to carry a check. A video frame
    // without one gives VEXO_WATERMARK_NO_VALUE, but the same frame in the lead-in, or a data
    // frame, gives VEXO_WATERMARK_BESIDE.
    return isMedia && !frame.isLeadIn ? VEXO_WATERMARK_NO_VALUE : VEXO_WATERMARK_BESIDE;
}

// Elements that the parser finds in analysis data, and the kinds that callers know them by.
constexpr std::pair<int, int> kElements[] = {{1, 6}, {3, 14}, {64, 7}, {161, 15}, {162, 17}, {177, 19}};

// Data frames that callers get whole: sub type, kind, and whether they are drawn, too.
struct WholeData {
    int subType;
    int kind;
    bool overlay = false;
};
// Sub type 14 reaches the analysis function as kind 4 and the overlay as well, while 26 goes to
// the function alone, as kind 18.
constexpr WholeData kWholeData[] = {{10, 13}, {12, 9, true}, {14, 4, true}, {15, 5, true},
                                    {26, 18}, {27, 20},      {28, 21, true}};

}  // namespace

// A picture without gaps between its rows, copied when the first function wants it.
class CCallBackManager::OnePiece {
public:
    // Keeps references and copies nothing yet, so the picture has to outlive this object.
    OnePiece(CCallBackManager& owner, const VideoDecodeOutput& picture) : owner_(owner), picture_(picture) {}
    // Gives the buffer back for the next picture, which saves an allocation per frame. Empty bytes
    // mean that no function asked for the copy, and then there is nothing to return.
    ~OnePiece() {
        if (bytes_.empty()) return;
        const std::lock_guard lock(owner_.mutex_);
        owner_.spareBytes_.push_back(std::move(bytes_));
    }
    OnePiece(const OnePiece&) = delete;
    OnePiece& operator=(const OnePiece&) = delete;

    int width() const { return picture_.widths[0]; }
    int height() const { return picture_.heights[0]; }
    // Follows from width and height alone, so it can be asked before or after data() without
    // causing a copy. A picture of 1920 by 1080 in I420 takes 3110400 bytes.
    int size() const { return static_cast<int>(sizeI420(width(), height())); }
    // Pictures in the memory of a graphics card have no bytes.
    bool available() const { return picture_.planes[0] && picture_.planes[1] && picture_.planes[2]; }
    // Ask available() first, because the copy reads all three planes. Later calls return the same
    // bytes, so several functions share one copy.
    const std::uint8_t* data() {
        if (bytes_.empty()) copy();
        return bytes_.data();
    }

private:
    void copy() {
        {
            // Held just to take a buffer out of the list. The copying below runs without it, since
            // it may take long and other threads need the mutex for messages and sizes.
            const std::lock_guard lock(owner_.mutex_);
            if (!owner_.spareBytes_.empty()) {
                bytes_ = std::move(owner_.spareBytes_.back());
                owner_.spareBytes_.pop_back();
            }
        }
        // A spare buffer may come from a picture of another size. Its old content doesn't matter,
        // as the planes are written over it.
        bytes_.resize(sizeI420(width(), height()));
        VideoDecodeOutput target;
        placeI420(bytes_.data(), width(), height(), target);
        for (int i = 0; i < 3; ++i) {
            // Goes row by row because the rows of the source may be padded. The target has no
            // gaps, so its stride is also the number of bytes that each row needs.
            for (int y = 0; y < target.heights[i]; ++y)
                std::memcpy(target.planes[i] + std::ptrdiff_t{target.strides[i]} * y,
                            picture_.planes[i] + std::ptrdiff_t{picture_.strides[i]} * y,
                            static_cast<std::size_t>(target.strides[i]));
        }
    }

    CCallBackManager& owner_;
    const VideoDecodeOutput& picture_;
    std::vector<std::uint8_t> bytes_;
};

// The last frame number takes any value. The choice of decoded streams takes only 1 to 3, and
// other values or properties give 0 and change nothing.
int CCallBackManager::SetInt32(int id, int value) {
    if (id == PropertyId::LastFrameNumber) {
        lastFrame_ = value;
        return 1;
    }
    if (id != PropertyId::DecodeCallbackStream || value < DecodeCallbackStream::Video ||
        value > DecodeCallbackStream::Both)
        return 0;
    decodeStream_ = value;
    return 1;
}

int CCallBackManager::SetCallBack(int id, AnyFunction function, std::intptr_t user) {
    return callBacks_.set(id, function, user);
}

void CCallBackManager::SetFileEndMsg(platform::WindowHandle window, unsigned message) {
    // Window and number have to change together, or post() on another thread could pair a new
    // window with an old number.
    const std::lock_guard lock(mutex_);
    fileEnd_ = {window, message};
}

void CCallBackManager::SetEncChangeMsg(platform::WindowHandle window, unsigned message) {
    const std::lock_guard lock(mutex_);
    encodeChange_ = {window, message};
}

// Each region has one bit of a 64 bit mask, so regions beyond 0 to 63 are ignored without a word.
void CCallBackManager::SetDrawRegion(int region, bool draws) {
    if (region < 0 || region >= 64) return;
    // The 1 must have 64 bits before it is shifted: for region 40 a plain int would be too narrow.
    const std::uint64_t bit = std::uint64_t{1} << region;
    if (draws) {
        // An atomic change of one bit, so two threads that set different regions at once don't
        // undo each other, and Draw can read without the mutex.
        drawRegions_ |= bit;
    } else {
        drawRegions_ &= ~bit;
    }
}

// Takes a reference to one of the guarded members, so it may be read only under the lock. The copy
// lets the mutex go before the system is called. The callers must not hold the mutex already, as
// it can't be locked twice.
void CCallBackManager::post(const Message& message) const {
    std::unique_lock lock(mutex_);
    const Message now = message;
    lock.unlock();
    if (now.window != 0) KWPostMessage(now.window, now.number, static_cast<std::uintptr_t>(port_), port_);
}

// Has to ask for the same functions that OnWaterMark serves.
bool CCallBackManager::HasWaterMark() const {
    return callBacks_.get(CallBack::WaterMarkEx) || callBacks_.get(CallBack::WaterMark);
}

bool CCallBackManager::OnWaterMark(const SP_FRAME_INFO& frame) {
    const int result = verifyResult(frame);
    const int length = frame.payloadLength;
    const int type = waterMarkType(frame);
    // Before the first frame that could be read nobody knows it.
    const auto time = frame.time.year == 0 ? 0 : Quzon::Infra::packTime(frame.time);
    // The extended function takes precedence: if both are set, the plain one doesn't hear of the
    // frame. Whichever is called, the result true keeps the frame from going on to the decoder.
    if (const auto set = callBacks_.get(CallBack::WaterMarkEx)) {
        set.call(port_, frame.payload, time, result, length, length, type, set.user);
        return true;
    }
    if (const auto set = callBacks_.get(CallBack::WaterMark)) {
        set.call(frame.payload, result, length, length, type, set.user);
        return true;
    }
    return false;
}

bool CCallBackManager::OnDemux(const SP_FRAME_INFO& frame) {
    VEXO_DEMUX_INFO info{.type = frame.type,
                         .subType = frame.subType,
                         .encodeType = frame.encodeType,
                         .number = frame.number,
                         .timeStamp = static_cast<int>(frame.timeStamp),
                         .width = frame.width,
                         .height = frame.height,
                         .frameRate = frame.frameRate,
                         .sampleRate = frame.sampleRate,
                         .bitsPerSample = frame.bitsPerSample,
                         .channels = frame.channels,
                         .drop = 0};
    // Frames that were put together from packets have no headers in front, and their length counts the
    // packets.
    const bool isAsItCame = frame.frame != nullptr;
    // A frame that has been decrypted is reported with encryption 0, since its payload can be read
    // as it is.
    const VEXO_DEMUX_INFO_EX more{.time = publicTime(frame.time),
                                  .streamType = frame.streamType,
                                  .encryption = frame.encryption.decrypted ? 0 : frame.encryption.method,
                                  .frame = isAsItCame ? frame.frame : frame.payload,
                                  .frameLength = isAsItCame ? frame.frameLength : frame.payloadLength};
    // The function may write to info.drop through the pointer, so that is read after the call.
    // With no function set the left side is false and the frame goes on.
    return Call(CallBack::Demux, frame.payload, frame.payloadLength, &info, &more) && info.drop != 0;
}

// Only key frames report their OSD value, but each frame renews the number under which
// OnPrivateData reports what follows.
void CCallBackManager::OnVideoFrame(const SP_FRAME_INFO& frame) {
    if (isKeyFrame(frame)) Call(CallBack::OSDInfo, frame.osdValue, frame.osdKind);
    lastFrame_ = frame.number;
}

void CCallBackManager::OnKeyFrame(const SP_FRAME_INFO& frame) {
    Call(CallBack::FishEyeInfo, frame.fisheye.data());
    const auto& sensors = frame.sensors;
    // The sensor values are reported only if the first two are both set; one zero among them is
    // enough to leave the call out.
    if (sensors.first != 0 && sensors.second != 0)
        Call(CallBack::MultiSensor, sensors.value, sensors.first, sensors.second, sensors.third,
             sensors.fourth);
}

// The frame number is that of the last video frame, or -1 as long as none has come and no property
// has set it.
void CCallBackManager::analysed(const void* data, int kind, int length, std::intptr_t detail) const {
    if (const auto set = callBacks_.get(CallBack::IVS))
        set.call(static_cast<const unsigned char*>(data), kind, length, lastFrame_, detail, set.user);
}

void CCallBackManager::parseAnalysis(const SP_FRAME_INFO& frame, int kind) {
    // A lambda without captures, because the parser takes a plain function. The manager comes back
    // through the user pointer instead.
    const auto take = [](int type, const void* element, int length, void* user) {
        auto& self = *static_cast<CCallBackManager*>(user);
        // Translates the parser's element type, for example 64 to kind 7. Types missing from the
        // table are passed over, and neither overlay nor function sees them.
        const auto* known = std::ranges::find(kElements, type, &std::pair<int, int>::first);
        if (known == std::end(kElements)) return 0;
        if (self.overlay_) self.overlay_->Input(element, known->second, length, self.lastFrame_);
        self.analysed(element, known->second, length);
        return 0;
    };
    SP_ParseIVS(frame.payload, frame.payloadLength, kind, take, this);
}

// Offers the data to the general data function first, whatever their sub type. After that the sub
// type decides whether they are taken apart by the parser, reported with extra values or reported
// whole. Empty data end before all of this.
void CCallBackManager::OnPrivateData(const SP_FRAME_INFO& frame) {
    const std::uint8_t* data = frame.payload;
    const int length = frame.payloadLength;
    if (!data || length <= 0) return;
    Call(CallBack::Data, data, length);

    switch (frame.subType) {
        case 7:
            return parseAnalysis(frame, 1);
        case 11:
            parseAnalysis(frame, 2);
            // Such data are reported twice: their elements through the parser, then the whole
            // block as kind 10.
            if (data[0] == 161) analysed(data, 10, length);
            return;
        case 23:
            return parseAnalysis(frame, 3);
        case 24:
            // The length is tested first so that the four bytes of the number are there to be
            // read. Data that begin with 0D 00 00 00 and are longer than 8 bytes go to the parser,
            // all others are reported whole as kind 16.
            if (length > 8 && Quzon::Infra::getLe<std::uint32_t>(data) == 13) return parseAnalysis(frame, 21);
            return analysed(data, 16, length);
        case 21: {
            VEXO_IVS_TRIPLE_DATA triple;
            std::ranges::copy(frame.prefix21, triple.values);
            // The detail is the address of a local variable, so the function must copy the values
            // before it returns.
            return analysed(data, VEXO_IVS_TRIPLE, length, reinterpret_cast<std::intptr_t>(&triple));
        }
        case 22: {
            const auto& prefix = frame.prefix22;
            const VEXO_IVS_FIELDS_DATA fields{prefix.first, prefix.second, prefix.third, prefix.fourth,
                                              prefix.fifth};
            // As with the triple, the fields live on the stack and the address in the detail ends
            // with the call.
            return analysed(data, VEXO_IVS_FIELDS, length, reinterpret_cast<std::intptr_t>(&fields));
        }
        case 10:
            // Called directly because this function takes no port. The break then leads to the
            // table below, where sub type 10 is also reported to the analysis function as kind 13.
            if (const auto set = callBacks_.get(CallBack::GPS)) set.call(data, length, set.user);
            break;
        default:
            break;
    }
    const auto* whole = std::ranges::find(kWholeData, frame.subType, &WholeData::subType);
    if (whole == std::end(kWholeData)) return;
    analysed(data, whole->kind, length);
    // The overlay gets the same kind and frame number as the function, but after it; for parsed
    // elements the overlay comes first.
    if (whole->overlay && overlay_) overlay_->Input(data, whole->kind, length, lastFrame_);
}

void CCallBackManager::OnVideoDecoded(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame,
                                      int decoder) {
    // With the choice set to audio, pictures are not reported here. Functions for shown pictures
    // are not affected by it.
    if (decodeStream_ == DecodeCallbackStream::Audio || frame.type != FrameType::Video) return;
    if (picture.widths[0] <= 0 || picture.heights[0] <= 0) return;
    OnePiece piece(*this, picture);
    const VEXO_FRAME_INFO info = frameInfo(picture, frame);
    // Without bytes in memory the functions that want one piece are skipped, while Decode below is
    // still called with the planes as they are.
    if (const auto set = callBacks_.get(CallBack::MultiFrameDec); set && piece.available())
        set.call(port_, decoder, piece.data(), piece.size(), &info, set.user, 0);
    const VEXO_DECODE_INFO decoded = decodeInfo(picture);
    const VEXO_DECODE_FRAME record = decodeFrame(frame);
    Call(CallBack::Decode, &decoded, &record);
    // Uses the copy that MultiFrameDec may have caused already, so both functions together cost
    // one.
    if (const auto set = callBacks_.get(CallBack::Dec); set && piece.available())
        set.call(port_, piece.data(), piece.size(), &info, set.user, frame.number);
}

void CCallBackManager::OnAudioDecoded(const AudioDecodeOutput& sound, const SP_FRAME_INFO& frame) {
    if (decodeStream_ == DecodeCallbackStream::Video) return;
    const VEXO_DECODE_INFO decoded = decodeInfo(sound);
    const VEXO_DECODE_FRAME record = decodeFrame(frame);
    Call(CallBack::Decode, &decoded, &record);
    const VEXO_FRAME_INFO info = frameInfo(sound, frame);
    // Sound already lies in one piece, so it goes out without a copy.
    if (const auto set = callBacks_.get(CallBack::Dec))
        set.call(port_, sound.pcm, sound.length, &info, set.user, frame.number);
}

// Lets the function write into the memory of target and tell how much it wrote. On false target is
// left as it was in its fields, though the function may have written to its memory.
bool CCallBackManager::OnAudioProcess(const AudioDecodeOutput& sound, AudioDecodeOutput& target) {
    const VEXO_SOUND source = publicSound(sound);
    VEXO_SOUND result = source;
    result.data = target.pcm;
    result.capacity = target.capacity;
    // Starts at 0 so that a function that fills in nothing counts as no change.
    result.length = 0;
    if (!Call(CallBack::DecodeDataProcess, &source, &result) || result.length <= 0) return false;
    // Rate, bits and channels come from the original sound, so what the function writes into those
    // fields has no effect.
    AudioDecodeOutput changed = sound;
    changed.pcm = target.pcm;
    changed.capacity = target.capacity;
    // The function's number is not taken beyond the memory: with a capacity of 4096, a reported
    // length of 5000 becomes 4096.
    changed.length = std::min(result.length, target.capacity);
    target = changed;
    return true;
}

void CCallBackManager::OnDecInfo(const VEXO_DECODER_INFO& info) {
    // Not done through Call, which puts the user value last; this function takes one more argument
    // after it.
    if (const auto set = callBacks_.get(CallBack::DecInfo)) set.call(port_, &info, set.user, 0);
}

void CCallBackManager::OnBeforeShow(const SP_FRAME_INFO& frame) {
    // Frames other than key frames, and those without a size, leave the last size alone, so they
    // can't look like a change.
    if (isKeyFrame(frame) && frame.width > 0 && frame.height > 0)
        tellSize(recorded_, {frame.width, frame.height});
}

// Has a remembered size of its own. If it shared one with the recorded size, the two would replace
// each other and report a change again and again.
void CCallBackManager::OnFisheyeSize(int width, int height) { tellSize(fisheye_, {width, height}); }

// Reports a size once until it changes. The remembered size starts at -1 by -1, so the first
// picture counts: 1920 by 1080 is told, the same again is not, 1280 by 720 is told again.
void CCallBackManager::tellSize(Size& last, Size size) {
    {
        // Comparing and storing happen under one lock, so two threads with the same new size
        // report it once. The block ends before the calls, as post() takes the same mutex.
        const std::lock_guard lock(mutex_);
        if (size == last) return;
        last = size;
    }
    Call(CallBack::EncTypeChange);
    if (const auto set = callBacks_.get(CallBack::EncTypeChangeEx))
        set.call(port_, set.user, size.width, size.height);
    post(encodeChange_);
}

void CCallBackManager::ForgetPictureSize() {
    const std::lock_guard lock(mutex_);
    recorded_ = fisheye_ = {};
}

void CCallBackManager::OnVideoShown(const VideoDecodeOutput& picture, const VideoDecodeOutput* second,
                                    const SP_FRAME_INFO& frame, int delay) {
    OnePiece piece(*this, picture);
    const VEXO_DECODE_INFO shown = decodeInfo(picture);
    const VEXO_DECODE_FRAME record = decodeFrame(frame, delay);
    // Comes before the test for bytes, so this function hears of pictures in graphics memory too.
    Call(CallBack::VisibleDecode, &shown, &record);
    if (!piece.available()) return;
    const VEXO_FRAME_INFO info = frameInfo(picture, frame);
    if (const auto set = callBacks_.get(CallBack::VisibleDec))
        set.call(port_, piece.data(), piece.size(), &info, set.user, frame.number);
    if (const auto set = callBacks_.get(CallBack::Display))
        set.call(port_, piece.data(), piece.size(), info.width, info.height, info.timeStamp, info.type,
                 set.user);
    if (!second) return;
    // A second buffer beside the first, as the function below gets both views in one call. If the
    // other view has no bytes, it is not called.
    OnePiece other(*this, *second);
    if (const auto set = callBacks_.get(CallBack::DoubleVisibleDec); set && other.available())
        set.call(port_, piece.data(), piece.size(), piece.width(), piece.height(), other.data(), other.size(),
                 other.width(), other.height(), set.user);
}

void CCallBackManager::OnAudioPlayed(const AudioDecodeOutput& sound, const SP_FRAME_INFO& frame) {
    const VEXO_DECODE_INFO played = decodeInfo(sound);
    const VEXO_DECODE_FRAME record = decodeFrame(frame);
    Call(CallBack::VisibleDecode, &played, &record);
    const VEXO_FRAME_INFO info = frameInfo(sound, frame);
    Call(CallBack::Audio, sound.pcm, sound.length, info.timeStamp, info.type);
    if (const auto set = callBacks_.get(CallBack::VisibleDec))
        set.call(port_, sound.pcm, sound.length, &info, set.user, frame.number);
}

void CCallBackManager::OnFileEnd() {
    post(fileEnd_);
    // The message above goes out with or without a function. Without one there is no need to
    // trouble the port manager.
    if (!callBacks_.get(CallBack::FileEnd)) return;
    // As long as the port plays on, its graph stands, and this with it.
    CPortMgr::GetInstance().CallWhilePlaying(port_, [this] { Call(CallBack::FileEnd); });
}

int CCallBackManager::Draw(platform::WindowHandle window, platform::Surface* context, std::intptr_t region) {
    if (!context) return 0;
    // The overlay draws first, for every region and even if no function is set, so the caller's
    // drawing comes on top.
    if (overlay_) overlay_->Draw(window, *context);

    // The range is tested before the shift, which is undefined for 64 or more. With only region 3
    // set the mask is 8, and 8 shifted by 3 leaves the bit 1.
    const bool extended = region >= 0 && region < 64 && (drawRegions_ >> region & 1) != 0;
    const auto plain = callBacks_.get(CallBack::Draw);
    const auto more = callBacks_.get(CallBack::DrawEx);
    // The plain function serves region 0 alone, the extended one the regions switched on by
    // SetDrawRegion. For region 0 both may run, the plain one first. The result 0 says that no
    // function drew, even if the overlay did.
    if (!(plain && region == 0) && !(more && extended)) return 0;
    const platform::Pixels& pixels = context->pixels();
    const VEXO_CANVAS canvas{pixels.planes[0], pixels.width, pixels.height, pixels.pitches[0]};
    if (plain && region == 0) plain.call(port_, &canvas, plain.user);
    if (more && extended) more.call(port_, static_cast<int>(region), &canvas, more.user);
    return 1;
}

}  // namespace qzplay
