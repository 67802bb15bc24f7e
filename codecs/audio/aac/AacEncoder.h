#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "codecs/audio/AudioCodecBuffer.h"

namespace codecs {

struct AacEncoderConfig {
    int sampleRate = 0;  // one of the twelve that AAC has, 8000 to 96000
    int channels = 0;
    int bitRate = 0;  // of all channels together
    // Bits 4 to 7: the profile that the headers tell, 0 main, 1 low complexity, 3 long-term prediction. All
    // are coded as low complexity.
    int flags = 0;
};

// Sound of 16 bits into AAC, in ADTS frames of 1024 samples a channel. libavcodec encodes them.
class AacEncoder {
public:
    static constexpr const char* kVersion = "187627";
    static constexpr int kFrameSamples = 1024;
    // A decoder gives each sample out so many samples after it went in: this much silence comes first.
    static constexpr int kDelay = 2 * kFrameSamples;

    AacEncoder();
    ~AacEncoder();

    // Begins anew. 0; -8 for other than 1 to 6 channels, -6 for another profile, -1 when the encoder doesn't
    // start, as with a rate that AAC doesn't have. After a failure there is no format.
    int setConfig(const AacEncoderConfig& config);

    // Appends the frames that are complete by now, one behind the other; the samples left over begin the next
    // one. 0; -2 for a null pointer, -8 for another number of channels or without a format, -7 for other than
    // 16 bits, -3 when there is no whole sample of each channel, -9 when a frame can't be encoded.
    int encode(const AudioCodecBuffer& in, std::vector<std::uint8_t>& frames);

private:
    struct Session;
    std::unique_ptr<Session> session_;
};

}  // namespace codecs
