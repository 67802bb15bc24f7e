#pragma once

#include <array>
#include <cstdint>

#include "codecs/audio/AudioCodecBuffer.h"

namespace codecs {

// ITU-T G.723.1: speech at 5.3 and 6.3 kbit/s in frames of 30 ms, with comfort noise in the pauses (Annex A).
// Computes as the standard does, so that every sample is the same. One object decodes one stream.
//
// Recorders fill up all frames to the length that those of the stream's rate have, 20 or 24 bytes. Frames may
// be cut anywhere: what a call leaves of one begins the next. Others send each frame with its own length: as
// long as no call ends within one, that shows.
class G7231Decoder {
public:
    // 0; -2 for a null pointer, -3 for no bytes.
    int decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out);

private:
    static constexpr int kOrder = 10;
    static constexpr int kPast = 145;  // as far back as a pitch reaches
    static constexpr int kSubframe = 60;
    static constexpr int kFrame = 4 * kSubframe;
    using Spectrum = std::array<std::int16_t, kOrder>;  // line spectral pairs
    static constexpr Spectrum kMeanSpectrum{3131,  4721,  7690,  10806, 13872,
                                            16495, 19752, 22260, 25484, 27718};
    using Filters = std::array<Spectrum, 4>;  // one a subframe
    using Sound = std::array<std::int16_t, kFrame>;
    using Excitation = std::array<std::int16_t, kPast + kFrame>;

    enum class Kind : std::uint8_t { HighRate, LowRate, Silence, Nothing };
    struct Subframe {
        int pitch = 0;  // of the two subframes together
        int delay = 0;  // the pitch of this one
        int taps = 0;
        int gain = 0;
        int grid = 0;  // pulses stand on even or odd samples
        int positions = 0;
        unsigned signs = 0;
        bool repeatsPulses = false;
    };
    struct Frame {
        Kind kind = Kind::Nothing;
        unsigned spectrum = 0;
        int silenceGain = 0;
        std::array<Subframe, 4> parts;
    };
    // How a subframe is mixed with a copy of itself that is one pitch away.
    struct PitchEcho {
        int distance = 0;
        std::int16_t own = 32767;
        std::int16_t other = 0;
    };

    static int lengthOf(std::uint8_t head);
    bool haveOwnLengths(const std::uint8_t* bytes, int count) const;
    static bool unpack(const std::uint8_t* bytes, Frame& frame);

    void decodeFrame(AudioCodecBuffer& out);
    void decodeSpeech(const Frame& frame, bool isLost, Sound& sound);
    void fillPause(const Frame& frame, Sound& sound);

    Spectrum dequantize(unsigned index, bool isLost) const;
    Filters filtersTo(const Spectrum& spectrum);

    void addPulses(const Subframe& part, int number, std::int16_t* samples) const;
    void addPast(const Subframe& part, std::int16_t* samples) const;
    void classify(int pitch);
    PitchEcho findEcho(int at, int pitch) const;
    void conceal(Sound& sound);
    void makeNoise();
    void synthesize(const Filters& filters, Sound& sound, AudioCodecBuffer& out);
    void emphasize(const Filters& filters, const Sound& sound, AudioCodecBuffer& out);

    std::array<std::uint8_t, 24> frame_{};
    int gathered_ = 0;
    int frameSize_ = 0;
    bool knowsSize_ = false;
    bool isCut_ = false;  // a call has ended within a frame

    Kind last_ = Kind::Nothing;
    bool isHighRate_ = true;
    Spectrum spectrum_ = kMeanSpectrum;
    Excitation excitation_{};  // the past, and behind it the frame
    std::array<std::int16_t, kOrder> synthesized_{};

    // For frames that are lost.
    int lost_ = 0;
    int voicedPitch_ = 0;  // 0: unvoiced
    int gain_ = 0;
    std::int16_t seed_ = 0;

    // For pauses. Until one begins these hold how loud the end of the speech was.
    int silenceGain_ = 0;
    int currentGain_ = 0;
    Spectrum silence_ = kMeanSpectrum;
    int noiseSeed_ = 12345;

    // Behind the synthesis: emphasis of the formants.
    std::array<std::int16_t, kOrder> emphasisIn_{};
    std::array<std::int32_t, kOrder> emphasisOut_{};
    int tilt_ = 0;
    int level_ = 4096;

    Excitation scaled_{};  // the excitation as loud as can be, to compare it with itself
};

}  // namespace codecs
