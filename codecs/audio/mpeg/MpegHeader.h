#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

namespace codecs {

// The four bytes in front of each frame of MPEG audio.
struct MpegHeader {
    enum class Version : std::uint8_t { Mpeg1, Mpeg2, Mpeg25 };
    enum Mode : std::uint8_t { Stereo, JointStereo, TwoChannels, Mono };

    Version version = Version::Mpeg1;
    int layer = 0;
    bool hasChecksum = false;
    int rateIndex = 0;
    int bitRateIndex = 0;  // 0: free format, no header tells the length of such frames
    bool isPadded = false;
    Mode mode = Stereo;
    int modeExtension = 0;

    int sampleRate() const;
    int bitRate() const;              // bit/s; 0 for the free format
    std::size_t frameLength() const;  // with the header; 0 for the free format
    int channels() const { return mode == Mono ? 1 : 2; }
};

// Nothing where the bytes are no header.
std::optional<MpegHeader> readMpegHeader(const std::uint8_t* bytes);

}  // namespace codecs
