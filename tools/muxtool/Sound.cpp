/*
 * Reads a whole sound file into memory and cuts it into frames, each stamped in ms by the samples
 * that came before it. The extension of the path picks a table entry, which gives the codec and
 * the function that measures the frame at the start of the remaining bytes. readSound calls that
 * function over and over, stepping past each frame until no bytes are left. The frames point into
 * the byte vector beside them, so the two have to stay together in one Sound.
 */
#include "tools/muxtool/Sound.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <map>
#include <span>
#include <stdexcept>

#include "streamparser/Src/ESParse/AudioFrame.h"

namespace {

using Bytes = std::span<const std::uint8_t>;

// Describes the frame at the start of the data and tells how many samples it holds; 0 when there is none.
using Cut = std::int64_t (*)(Bytes data, SGFrameInfo& frame);

std::int64_t cutG711(Bytes data, SGFrameInfo& frame) {
    // One byte is one sample, so 320 bytes last 40 ms; the last frame takes what is left and may
    // be shorter.
    frame.payloadLength = static_cast<int>(std::min<std::size_t>(data.size(), 320));
    frame.sampleRate = 8000;
    frame.channels = 1;
    frame.bitsPerSample = 8;
    return frame.payloadLength;
}

std::int64_t cutAac(Bytes data, SGFrameInfo& frame) {
    const std::size_t length = Quzon::StreamParser::AdtsFrameLength(data);
    // A frame that runs past the end of the data counts as none, which readSound turns into an
    // error.
    if (length == 0 || length > data.size() || Quzon::StreamParser::ParseAdtsHeader(data, frame) != 0)
        return 0;
    frame.payloadLength = static_cast<int>(length);
    frame.bitsPerSample = 16;
    return 1024;
}

std::int64_t cutMp2(Bytes data, SGFrameInfo& frame) {
    Quzon::StreamParser::MpegAudioInfo info;
    Quzon::StreamParser::ParseMpegAudioHeader(data, info);
    if (info.error != 0) return 0;
    frame.payload = info.frame.data();
    frame.payloadLength = static_cast<int>(info.frame.size());
    frame.sampleRate = info.sampleRate;
    frame.channels = info.channels;
    frame.bitsPerSample = 16;
    frame.audioBitRate = info.bitRate;
    return 1152;
}

struct Format {
    int encodeType;
    Cut cut;
};
const std::map<std::string, Format> kFormats = {{".alaw", {AudioCodec::G711a, cutG711}},
                                                {".mulaw", {AudioCodec::G711uOther, cutG711}},
                                                {".aac", {AudioCodec::AAC, cutAac}},
                                                {".mp2", {AudioCodec::MP2, cutMp2}}};

}  // namespace

bool isSound(const std::filesystem::path& path) { return kFormats.contains(path.extension()); }

Sound readSound(const std::filesystem::path& path) {
    const auto format = kFormats.find(path.extension());
    if (format == kFormats.end()) throw std::runtime_error(path.string() + ": sound of an unknown format");
    std::ifstream file(path, std::ios::binary);
    Sound sound;
    sound.data.assign(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    if (!file) throw std::runtime_error("cannot read " + path.string());

    std::int64_t samples = 0;
    for (Bytes rest = sound.data; !rest.empty();) {
        SGFrameInfo frame;
        frame.type = FrameType::Audio;
        frame.encodeType = format->second.encodeType;
        frame.payload = rest.data();
        const std::int64_t held = format->second.cut(rest, frame);
        if (held == 0 || frame.sampleRate == 0)
            throw std::runtime_error(path.string() + ": no whole frame at byte " +
                                     std::to_string(rest.data() - sound.data.data()));
        // Worked out from the running total, so that rounding does not add up: AAC at 48000 Hz
        // begins at 0, 21, 42 and 64 ms.
        frame.timeStamp = static_cast<std::uint32_t>(samples * 1000 / frame.sampleRate);
        samples += held;
        // Measured up to the end of the payload, since cutMp2 sets the payload pointer itself.
        rest = rest.subspan(static_cast<std::size_t>(frame.payload + frame.payloadLength - rest.data()));
        sound.frames.push_back(frame);
    }
    return sound;
}
