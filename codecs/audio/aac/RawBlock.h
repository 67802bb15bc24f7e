#pragma once

#include <array>
#include <cstdint>

#include "codecs/audio/SoundBits.h"
#include "codecs/audio/aac/Bands.h"

// What a raw data block says: up to two channels with their quantised spectra. Nothing is calculated here.
namespace codecs::aac {

constexpr int kMostChannels = 2;

enum class Sequence : std::uint8_t { OnlyLong, LongStart, EightShort, LongStop };

struct WindowInfo {
    Sequence sequence = Sequence::OnlyLong;
    bool isKaiser = false;  // the window's shape; else a sine
    int bands = 0;          // that are coded
    int groups = 1;         // of windows that share their bands' scales
    std::array<std::uint8_t, kWindows> groupWindows{1};

    bool isShort() const { return sequence == Sequence::EightShort; }
};

// The codebooks 1 to 11 are those of spectra.
namespace Book {
constexpr std::uint8_t Zero = 0;
constexpr std::uint8_t Pairs = 5;  // from here on a word stands for two lines, before for four
constexpr std::uint8_t Escape = 11;
constexpr std::uint8_t Noise = 13;
constexpr std::uint8_t IntensityOut = 14;  // of phase with the left channel
constexpr std::uint8_t Intensity = 15;
}  // namespace Book

// Temporal noise shaping: a filter over the lines of one window.
struct TnsFilter {
    int bands = 0;  // from where the one before it ended, downwards
    int order = 0;
    bool isDownward = false;
    std::array<std::int32_t, 31> reflection{};  // coefficients, Q30
};

struct Channel {
    static constexpr int kMostBands = 120;

    WindowInfo window;
    // By group and band. The scale of a noise band is its energy, that of an intensity band its position.
    std::array<std::uint8_t, kMostBands> books{};
    std::array<std::int16_t, kMostBands> scales{};
    std::array<std::uint8_t, kWindows> filterCounts{};
    std::array<std::array<TnsFilter, 3>, kWindows> filters{};
    // Eight short windows stand behind each other.
    std::array<std::int32_t, kFrameLines> lines{};
};

struct RawBlock {
    std::array<Channel, kMostChannels> channels;
    int channelCount = 0;
    int tag = 0;          // the number of its channels, which encoders choose as they like
    bool isPair = false;  // with common windows: its channels can be coded together
    int midSideMode = 0;  // 0: none, 1: by band, 2: all bands
    std::array<bool, Channel::kMostBands> midSide{};

    bool isMidSide(int band) const {
        return midSideMode == 2 || (midSideMode == 1 && midSide[static_cast<std::size_t>(band)]);
    }
};

// False for a damaged block, and for one with tools or channels that are not decoded here.
bool readRawBlock(SoundBits& bits, const Rate& rate, RawBlock& block);

// Calls visit(band, first line, width, windows) for each coded band of each group; `band` counts through all
// groups. In the further windows the band stands kShortLines on each time.
template <class Visit>
void forEachBand(const WindowInfo& window, const Rate& rate, Visit&& visit) {
    const auto& offsets = (window.isShort() ? rate.shortBands : rate.longBands).offsets;
    int band = 0;
    int start = 0;
    for (int group = 0; group < window.groups; ++group) {
        const int windows = window.groupWindows[static_cast<std::size_t>(group)];
        for (std::size_t i = 0; i < static_cast<std::size_t>(window.bands); ++i)
            visit(band++, start + offsets[i], offsets[i + 1] - offsets[i], windows);
        start += windows * kShortLines;
    }
}

// A program configuration. The number of its channels; 0 for one with coupling channels.
struct ProgramConfig {
    int objectType = 0;
    int rateIndex = 0;
    int channels = 0;
    bool isCoupled = false;
};
ProgramConfig readProgramConfig(SoundBits& bits);

}  // namespace codecs::aac
