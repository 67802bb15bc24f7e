/*
 * Builds a WAV file around sound frames by writing its 44-byte header more than once. The header
 * goes to the start of the file before any sound, again when the first frame has brought the
 * format, and at the end when the length is known. `length_` ties the calls together: it is 0
 * until WriteHeader has run, and then it is both the place for the next payload and the source of
 * the size fields.
 */
#include "streampackage/Src/wavpacket/WavPacket.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "streampackage/Src/tool/ByteWriter.h"
#include "streampackage/Src/tool/WaveFormat.h"

namespace Quzon::StreamPackage {

namespace {

constexpr std::int64_t kHeader = 44;
constexpr int kTaken[] = {AudioCodec::PCM8,       AudioCodec::G711u,      AudioCodec::G711a,
                          AudioCodec::PCM16Other, AudioCodec::G711uOther, AudioCodec::AAC};

// What doesn't fit is all ones: readers take that for "to the end".
std::uint32_t SizeField(std::int64_t size) {
    return size <= UINT32_MAX ? static_cast<std::uint32_t>(size) : UINT32_MAX;
}

}  // namespace

std::span<const int> CWavPacket::AudioTypes() const {
    static constexpr int kMadeFor[] = {AudioCodec::G711a, AudioCodec::PCM16Other};
    return kMadeFor;
}

bool CWavPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    return frame.type == FrameType::Audio &&
           std::find(std::begin(kTaken), std::end(kTaken), frame.encodeType) != std::end(kTaken);
}

void CWavPacket::DeliverHeader() {
    std::array<std::uint8_t, kHeader> header;
    std::uint8_t* at = header.data();
    const auto name = [&](const char* text) { at = std::copy_n(text, 4, at); };
    const auto put = [&](auto value) { at += WriteLe(at, value); };
    name("RIFF");
    // With 1000 bytes of sound `length_` is 1044, so this field says 1036 and the one after "data"
    // 1000.
    put(SizeField(length_ - 8));
    name("WAVE");
    name("fmt ");
    put(std::uint32_t{WaveFormat::kSize});
    at += WaveFormat(format_).Write(at);
    name("data");
    put(SizeField(length_ - kHeader));
    Deliver(header, SGSeek::FromStart, 0);
}

int CWavPacket::WriteHeader(const SGHeaderInfo*) {
    DeliverHeader();
    length_ = kHeader;
    return SGResult::Ok;
}

int CWavPacket::InputData(const SGFrameInfo& frame) {
    // Without the header's 44 bytes, sound would land where the header belongs.
    if (length_ == 0) return SGResult::Failure;
    if (const int refused = CheckFrame(frame)) return refused;
    // Only the first accepted frame sets the format; later ones leave it alone.
    if (format_.encodeType == 0) {
        format_ = frame;
        forgetInput(format_);
        DeliverHeader();
    }
    length_ += Deliver(payloadOf(frame), SGSeek::FromStart, length_);
    return SGResult::Ok;
}

int CWavPacket::Finish() {
    if (length_ == 0) return SGResult::Failure;
    DeliverHeader();
    return SGResult::Ok;
}

}  // namespace Quzon::StreamPackage
