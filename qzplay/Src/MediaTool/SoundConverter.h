#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "infra/Records/Sound.h"
#include "qzplay/Src/AudioRender/PcmResample.h"

namespace qzplay {

// Cameras can change their sound while a recorder goes on with the same record. The files of others have one
// format for all of it: that of the first piece, unless another one is set before.
class CSoundConverter {
public:
    void SetFormat(int sampleRate, int bits, int channels);
    bool HasFormat() const { return to_.sampleRate != 0; }

    // The piece in that format. It holds until the next one, and as long as what was given: sound that has
    // the format comes back as it is. No samples where the piece doesn't tell what they are.
    AudioDecodeOutput Convert(const AudioDecodeOutput& sound);

private:
    struct Format {
        int sampleRate = 0, bits = 0, channels = 0;
        bool operator==(const Format&) const = default;
    };

    // Puts the piece into samples_: 16 bits, the channels of the file, and a part of the rate.
    void Mix(const AudioDecodeOutput& sound);

    Format to_, from_;  // from_: of the last piece, while that needs another one
    int step_ = 1;      // so many samples become one before the rest is done by a curve
    CPcmResample resampler_;
    std::vector<std::int64_t> sums_;  // of a step that isn't complete, each channel of the file
    int summed_ = 0;
    std::vector<std::uint8_t> samples_, out_;
};

}  // namespace qzplay
