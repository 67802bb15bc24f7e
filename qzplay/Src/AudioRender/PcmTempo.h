#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace qzplay {

// Plays 16-bit sound in less or more time at the same pitch: stretches of a few milliseconds are left out or
// heard twice, where what meets there is alike.
class CPcmTempo {
public:
    // Tells the format of the next sound.
    void SetFormat(int sampleRate, int channels);
    // The same sound, that many times faster. Valid until the next call, and as long as the data given: at
    // tempo 1 it comes back as it is. Single pieces may be a little longer or shorter; the next ones make up
    // for it.
    std::span<const std::uint8_t> Play(std::span<const std::uint8_t> data, double tempo);

private:
    using Samples = std::span<const std::uint8_t>;

    void playPart(Samples part, double tempo);
    std::size_t findLike(Samples part, std::size_t least, std::size_t most, std::size_t fade) const;
    void append(Samples samples) { out_.insert(out_.end(), samples.begin(), samples.end()); }
    void appendFade(Samples from, Samples to);

    std::size_t millisecond_ = 0;  // in bytes, as all lengths here
    std::size_t frame_ = 2;
    double surplus_ = 0;  // that is still to be left out, or negative to be heard twice
    std::vector<std::uint8_t> out_;
};

}  // namespace qzplay
