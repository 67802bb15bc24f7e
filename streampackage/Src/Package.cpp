/*
 * Holds what the muxers have in common: translating encode types into the second numbering,
 * checking and describing frames, and handing finished bytes to the caller. A muxer would check a
 * frame with CheckFrame, describe it with DescribeFrame and send its pieces through Deliver. All
 * output goes by the one copy of the callbacks that the constructor completes and the two setters
 * change.
 */
#include "streampackage/Src/Package.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "infra/Infra3/PrintLog.h"

namespace Quzon::StreamPackage {
namespace {

namespace LogLevel = Infra::LogLevel;
constexpr Infra::LogSource kLog{"STREAMPACKAGE", "Src\\Package"};

// Position + 1 is the second number of a video encode type.
constexpr std::array kSecondVideo = {1, 2, 3, 11, 12, 9, 35, 37, 38, 39, 40, 41, 129};
// Position + 21 is that of an audio encode type.
constexpr std::array kSecondAudio = {7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 22,
                                     25, 26, 27, 28, 29, 30, 31, 32, 33, 34};

// Gives the position plus first, or 0 for a value not in the list, so first has to be above 0.
// Audio type 22 is at position 10 and gives 10 + 21 = 31. A new type belongs at the end of its
// list: put in earlier, it would shift the numbers of those behind it.
int find(std::span<const int> list, int value, int first) {
    const auto at = std::find(list.begin(), list.end(), value);
    return at == list.end() ? 0 : static_cast<int>(at - list.begin()) + first;
}

int describedSubType(int subType) {
    switch (subType) {
        case VideoSubType::Key:
            return 1;
        case VideoSubType::Predicted:
            return 2;
        case VideoSubType::Bidirectional:
            return 3;
        case VideoSubType::KeyJpeg:
            return 9;
        case VideoSubType::KeySmart:
            return 25;
        case VideoSubType::ReferencePredicted:
            return 26;
        case VideoSubType::KeySmartLong:
            return 27;
        default:
            return 0;
    }
}

}  // namespace

int SecondEncodeNumber(int frameType, int encodeType) {
    if (frameType == FrameType::Audio) return find(kSecondAudio, encodeType, 21);
    if (frameType != FrameType::Video) return 0;
    // Whatever isH264 accepts is looked up as one value, so all of these share a number.
    return find(kSecondVideo, isH264(encodeType) ? VideoCodec::H264 : encodeType, 1);
}

CPackage::CPackage(const SGCallbacks& callbacks) : callbacks_(callbacks) {
    if (callbacks_.size < 24) callbacks_.output2 = nullptr;
    // With these two filled in, muxers can call both without asking for null.
    if (!callbacks_.allocate) callbacks_.allocate = std::malloc;
    if (!callbacks_.free) callbacks_.free = std::free;
}

void CPackage::SetOutputCallback(decltype(SGCallbacks::output) output, void* user) {
    callbacks_.output = output;
    // Both setters write the same user pointer: the last call decides what either function is
    // given.
    callbacks_.user = user;
}

void CPackage::SetOutputCallbackEx(decltype(SGCallbacks::output2) output, void* user) {
    callbacks_.output2 = output;
    callbacks_.user = user;
}

int CPackage::GetPacketCapacityC(int kind, std::span<const int>* types) const {
    if (!types) return SGResult::Failure;
    if (kind != 0 && kind != 1) {
        QZ_LOG_PLACE(kLog, LogLevel::Warn, "Unknow capacity type.\n");
        return SGResult::Failure;
    }
    *types = kind == 0 ? VideoTypes() : AudioTypes();
    return SGResult::Ok;
}

int CPackage::GetPacketCapacityCPP(int kind, std::vector<int>* types) const {
    std::span<const int> first;
    if (!types || GetPacketCapacityC(kind, &first) != SGResult::Ok) return SGResult::Failure;
    // Cleared only after the kind has proved valid, so a failure leaves the caller's list alone. A
    // type without a second number stays in as 0, which keeps positions equal to those of the
    // first form.
    types->clear();
    for (const int encodeType : first)
        types->push_back(SecondEncodeNumber(kind == 0 ? FrameType::Video : FrameType::Audio, encodeType));
    return SGResult::Ok;
}

int CPackage::CheckFrame(const SGFrameInfo& frame) const {
    // Asked before the payload, so an empty frame of a foreign type counts as Unsupported and not
    // as Failure.
    if (!IsFrameSupported(frame)) {
        QZ_LOG_PLACE(kLog, LogLevel::Info, "Frame encodetype unsupport! frame_type:%d encodetype:%d\n",
                     frame.type, frame.encodeType);
        return SGResult::Unsupported;
    }
    return frame.payload && frame.payloadLength > 0 ? SGResult::Ok : SGResult::Failure;
}

SGFrameDescription CPackage::DescribeFrame(const SGFrameInfo& frame) {
    SGFrameDescription description;
    // Data frames leave early: valid stays false and the fields below it keep their zeros.
    if (frame.type == FrameType::Data) {
        description.type = 'X';
        return description;
    }
    description.valid = true;
    description.encodeType = SecondEncodeNumber(frame.type, frame.encodeType);
    if (frame.type == FrameType::Audio) {
        description.type = 'A';
        description.sampleRate = frame.sampleRate;
        description.bitRate = frame.audioBitRate;
        description.channels = frame.channels;
        return description;
    }
    description.type = 'V';
    description.subType = describedSubType(frame.subType);
    description.width = frame.width;
    description.height = frame.height;
    description.frameRate = frame.frameRate;
    return description;
}

std::uint32_t CPackage::Deliver(std::span<const std::uint8_t> data, int seekMode, std::int64_t position,
                                const SGFrameDescription* frame) {
    SGOutputInfo output;
    output.data = data.data();
    output.length = static_cast<std::uint32_t>(data.size());
    output.seekMode = seekMode;
    output.position = position;
    // Just one function is called for a piece. The second needs a description; without one, or
    // without that function, the piece goes to the first.
    if (frame && callbacks_.output2)
        callbacks_.output2(&output, frame, callbacks_.user);
    else if (callbacks_.output)
        callbacks_.output(&output, callbacks_.user);
    // The receiver may have lowered length. Of 188 bytes offered, 100 written back gives 100,
    // while 500 is cut to 188, so a muxer never moves on past its own data.
    return std::min(output.length, static_cast<std::uint32_t>(data.size()));
}

}  // namespace Quzon::StreamPackage
