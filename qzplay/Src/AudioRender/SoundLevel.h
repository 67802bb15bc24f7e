#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <optional>
#include <span>
#include <utility>

namespace qzplay {

// Makes a stream of sound louder or softer, as far as its samples allow. A new level is reached within a few
// hundredths of a second: a jump from one sample to the next would click.
class CSoundLevel {
public:
    // What comes next isn't heard behind what came before: it has its level at once.
    void Begin() { level_.reset(); }

    // Samples are signed, of 8 or 16 bits. Others stay as they are.
    void Apply(std::span<std::uint8_t> pcm, int bits, int channels, int rate, double factor) {
        if (std::abs(factor - 1) <= 0.000001) factor = 1;
        const double before = std::exchange(level_, factor).value_or(factor);
        if (before == 1 && factor == 1) return;
        const double step = kStepsASecond / std::max(rate, 1);
        if (bits == 16) Scale<std::int16_t>(pcm, channels, before, factor, step);
        if (bits == 8) Scale<std::int8_t>(pcm, channels, before, factor, step);
    }

private:
    static constexpr double kStepsASecond = 100;

    template <typename Sample>
    void Scale(std::span<std::uint8_t> pcm, int channels, double from, double to, double step) {
        constexpr double kLowest = std::numeric_limits<Sample>::min();
        constexpr double kHighest = std::numeric_limits<Sample>::max();
        int inFrame = 0;
        for (std::size_t at = 0; at + sizeof(Sample) <= pcm.size(); at += sizeof(Sample)) {
            if (inFrame == 0) from += std::clamp(to - from, -step, step);
            inFrame = inFrame + 1 < channels ? inFrame + 1 : 0;
            Sample sample;
            std::memcpy(&sample, &pcm[at], sizeof(Sample));
            sample = static_cast<Sample>(std::clamp(sample * from, kLowest, kHighest));
            std::memcpy(&pcm[at], &sample, sizeof(Sample));
        }
        level_ = from;  // a short piece may end on the way
    }

    std::optional<double> level_;
};

}  // namespace qzplay
