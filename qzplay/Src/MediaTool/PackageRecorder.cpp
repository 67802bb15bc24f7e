#include "qzplay/Src/MediaTool/PackageRecorder.h"

#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/MediaTool/RecordFile.h"

namespace qzplay {
namespace {

constexpr std::uint32_t kWholeTurn = 0x10000;  // of the time stamps

std::uint32_t unsignedOf(int value) { return value > 0 ? static_cast<std::uint32_t>(value) : 0; }

}  // namespace

SGFrameInfo CPackageRecorder::Describe(const SP_FRAME_INFO& frame) {
    SGFrameInfo info;
    info.payload = frame.payload;
    info.payloadLength = unsignedOf(frame.payloadLength);
    info.type = frame.type;
    info.subType = frame.subType;
    info.encodeType = frame.encodeType;
    info.timeStamp = frame.timeStamp != 0 ? frame.timeStamp : kWholeTurn;  // to a muxer 0 is no stamp
    if (frame.time.year > 0) info.wallClock = Quzon::Infra::toSeconds(frame.time);
    info.number = unsignedOf(frame.number);
    info.width = unsignedOf(frame.width);
    info.height = unsignedOf(frame.height);
    info.frameRate = unsignedOf(frame.frameRate);
    info.rateNumerator = frame.rateNumerator;
    info.rateDenominator = frame.rateDenominator;
    info.interlace = frame.interlace;
    info.sampleRate = unsignedOf(frame.sampleRate);
    info.bitsPerSample = unsignedOf(frame.bitsPerSample);
    info.channels = unsignedOf(frame.channels);
    return info;
}

bool CPackageRecorder::Begin() {
    SGCallbacks callbacks;
    callbacks.user = &file_;
    callbacks.output = [](SGOutputInfo* output, void* user) {
        const std::size_t written = static_cast<CRecordFile*>(user)->Write(
            {output->data, output->length}, output->position, static_cast<platform::From>(output->seekMode));
        output->length = static_cast<std::uint32_t>(written);
    };
    muxer_.reset(SG_CreateHandle(container_, &callbacks));
    return muxer_ && SG_CreateHeader(muxer_.get(), nullptr) == SGResult::Ok;
}

bool CPackageRecorder::End() { return SG_CreateTailer(muxer_.get()) == SGResult::Ok; }

IDataRecorder::Result CPackageRecorder::Write(const SP_FRAME_INFO& frame, const AudioDecodeOutput* sound) {
    if (!frame.payload || frame.payloadLength <= 0) return LeftOut;
    if (frame.type == FrameType::Audio) return IsOtherTrack(frame) ? LeftOut : WriteSound(frame, sound);
    if (frame.type != FrameType::Video) return LeftOut;
    hasKey_ = hasKey_ || isKeyFrame(frame);
    return hasKey_ ? WritePicture(frame) : LeftOut;  // nothing could decode it
}

bool CPackageRecorder::IsOtherTrack(const SP_FRAME_INFO& frame) {
    const auto [tracks, track] = frame.bytes96;
    if (tracks == 2 && !track_) track_ = track;
    return track_ && *track_ != track;
}

IDataRecorder::Result CPackageRecorder::WritePicture(const SP_FRAME_INFO& frame) {
    return Put(Describe(frame));
}

// All other sound would have to be turned into AAC.
IDataRecorder::Result CPackageRecorder::WriteSound(const SP_FRAME_INFO& frame, const AudioDecodeOutput*) {
    const bool isKept = frame.encodeType == AudioCodec::AAC || frame.encodeType == AudioCodec::MP2;
    return isKept ? Put(Describe(frame)) : LeftOut;
}

IDataRecorder::Result CPackageRecorder::Put(const SGFrameInfo& frame) {
    return SG_InputFrame(muxer_.get(), &frame) == SGResult::Ok && file_.IsWhole() ? Written : Lost;
}

}  // namespace qzplay
