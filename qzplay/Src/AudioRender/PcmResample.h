#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace qzplay {

// Changes the number of 16-bit samples that a sound has, by a curve through three of them. Pieces given one
// after the other join without a seam, also where some of them keep their length.
class CPcmResample {
public:
    static constexpr int kChannels = 8;

    // Tells the format of the next sound: the last one is forgotten.
    void SetFormat(int sampleRate, int channels);
    // The same time in samples of another rate. They are valid until the next call, and as long as the data
    // given: at the same rate it comes back as it is.
    std::span<const std::uint8_t> Resample(std::span<const std::uint8_t> data, int targetRate);

private:
    using Frame = std::array<std::int16_t, kChannels>;

    Frame frameAt(std::span<const std::uint8_t> data, std::size_t index) const;
    std::span<const std::uint8_t> keepLength(std::span<const std::uint8_t> data);

    int sampleRate_ = 0;
    int targetRate_ = 0;  // of the last piece
    std::size_t channels_ = 1;
    // How far behind the newest frame the next one goes, in parts of the target rate.
    std::int64_t phase_ = 0;
    Frame newest_{};  // of those given so far, and the one before it
    Frame before_{};
    std::vector<std::uint8_t> out_;
};

}  // namespace qzplay
