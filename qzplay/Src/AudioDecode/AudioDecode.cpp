/*
 * Sends each sound frame to one of two slots and lets the codec there write into a buffer that
 * both share. CreateDecode fills a slot when its codec doesn't fit the frame. A codec kept in its
 * slot carries its state from frame to frame, which codecs such as G.726 need.
 */
#include "qzplay/Src/AudioDecode/AudioDecode.h"

#include "infra/Infra3/PrintLog.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\AudioDecode\\AudioDecode"};
constexpr std::size_t kBufferBytes = 512 * 1024;

}  // namespace

int CAudioDecode::CreateDecode(int nType, Slot& slot) {
    QZ_LOG(kLog, LogLevel::Trace, "Create Audio Decode. nType:%d\n", nType);
    buffer_.resize(kBufferBytes);
    // Emptied first: after a failure the slot holds no codec, and the next frame tries again.
    slot = {};
    auto codec = CreateAudioCodec(nType);
    if (!codec) return 0;
    if (codec->Open() < 0) {
        QZ_LOG(kLog, LogLevel::Error, "m_pDecode->Open() fail\n");
        return 0;
    }
    slot = {nType, std::move(codec)};
    return 1;
}

int CAudioDecode::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    // Both bytes count: {1, 2} is the second track, while {0, 2} and {1, 1} go to the main one.
    const bool isSecondTrack = frame.bytes96[0] != 0 && frame.bytes96[1] == 2;
    Slot& slot = isSecondTrack ? second_ : main_;
    const bool fits = slot.codec && slot.type == frame.encodeType;
    if (!fits && !CreateDecode(frame.encodeType, slot)) {
        QZ_LOG(kLog, LogLevel::Error, "Create AudioDecode Failed. nEncodeType:%d\n", frame.encodeType);
        return -1;
    }
    // Length 0 passes; the codec decides what that means.
    if (!frame.payload || frame.payloadLength < 0) return -1;
    out.sampleRate = frame.sampleRate;
    out.bits = frame.bitsPerSample;
    out.channels = frame.channels;
    out.pcm = buffer_.data();
    out.capacity = static_cast<int>(buffer_.size());
    out.length = 0;
    return slot.codec->Decode(frame, out) > 0 ? 0 : -2;
}

int CAudioDecode::Close() {
    main_ = {};
    second_ = {};
    return 0;
}

}  // namespace qzplay
