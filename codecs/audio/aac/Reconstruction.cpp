/*
 * Turns quantised lines into spectra in place, in whole numbers. Channels are filled first, left
 * before right, because the right one may repeat noise from seeds that the left one recorded. The
 * sides of a pair are joined next, when both have their scales, and the shaping filters run last
 * on the joined lines. The noise seed belongs to the caller and runs on through bands and blocks.
 */
#include "codecs/audio/aac/Reconstruction.h"

#include <array>
#include <cmath>
#include <cstdlib>
#include <span>

#include "codecs/audio/aac/Scaled.h"

namespace codecs::aac {
namespace {

using Lines = std::span<std::int32_t>;

// 2^(0/4) to 2^(3/4).
constexpr std::int64_t kQuarterPowers[] = {1073741824, 1276901417, 1518500250, 1805811301};

// |q|^(4/3), small ones with more binary places.
constexpr int kSmall = 64;
// Powers below 64^(4/3) = 256 fit into 31 bits with 22 places; the greatest, about 167000, leaves
// room for only 13.
constexpr int kSmallPlaces = 22;
constexpr int kLargePlaces = 13;
constexpr int kMostQuantised = 8191 + 4 * 15;  // the greatest escape with all pulses

const auto& quantisedPowers() {
    static const auto table = [] {
        std::array<std::uint32_t, kMostQuantised + 1> powers{};
        for (int i = 0; i <= kMostQuantised; ++i) {
            const int places = i < kSmall ? kSmallPlaces : kLargePlaces;
            powers[static_cast<std::size_t>(i)] =
                static_cast<std::uint32_t>(std::llround(std::ldexp(std::pow(i, 4.0 / 3), places)));
        }
        return powers;
    }();
    return table;
}

// Gives |q|^(4/3) * 2^((scale - 100) / 4): scale & 3 picks the quarter steps and the shift does
// the whole ones. A line of -8 at scale 104 becomes -16 * 2, stored as -256 with kPlaces = 3. No
// line may be greater than kMostQuantised, the last index of the table.
void dequantise(Lines lines, int scale) {
    const auto& powers = quantisedPowers();
    const std::int64_t fraction = kQuarterPowers[scale & 3];
    const int places = kFactorPlaces - kPlaces - ((scale - 100) >> 2);
    for (std::int32_t& line : lines) {
        if (line == 0) continue;
        const auto size = static_cast<std::size_t>(std::abs(line));
        const std::int32_t value =
            scaled(powers[size] * fraction, places + (size < kSmall ? kSmallPlaces : kLargePlaces));
        line = line < 0 ? -value : value;
    }
}

// Tries the bits from the highest down and keeps those whose square still fits, so the root is
// rounded down: 10 gives 2, then 3.
std::uint64_t squareRoot(std::uint64_t value) {
    std::uint64_t root = 0;
    for (std::uint64_t bit = std::uint64_t{1} << 31; bit != 0; bit >>= 1)
        if ((root + bit) * (root + bit) <= value) root += bit;
    return root;
}

// Noise whose squares add up to 2^(energy / 2).
void fillWithNoise(Lines lines, int energy, std::uint32_t& seed) {
    std::uint64_t squares = 0;
    for (std::int32_t& line : lines) {
        seed = seed * 1664525 + 1013904223;
        line = static_cast<std::int32_t>(seed) >> 16;
        squares += static_cast<std::uint64_t>(std::int64_t{line} * line);
    }
    constexpr int kRootPlaces = 8;  // there is room for them: squares has at most 38 bits
    // At least 1, since lines that all came out as 0 would make the division below fail.
    const std::uint64_t root = std::max<std::uint64_t>(squareRoot(squares << (2 * kRootPlaces)), 1);
    constexpr int kMorePlaces = 32;
    const auto factor = static_cast<std::int64_t>(
        (static_cast<std::uint64_t>(kQuarterPowers[energy & 3]) << kMorePlaces) / root);
    const int places = kFactorPlaces + kMorePlaces - kRootPlaces - kPlaces - (energy >> 2);
    for (std::int32_t& line : lines) line = scaled(line * factor, places);
}

// Lives for one block and keeps references, so the block, rate and seed must outlive it. The two
// calls of fill are linked by noiseSeeds_.
class Bandwise {
public:
    Bandwise(RawBlock& block, const Rate& rate, std::uint32_t& seed)
        : block_(block), rate_(rate), seed_(seed) {}

    void fill(Channel& channel, bool isRight) {
        forEachBand(channel.window, rate_, [&](int at, int first, int width, int windows) {
            const auto band = static_cast<std::size_t>(at);
            const int book = channel.books[band];
            // Where the sides belong together, they have the same noise.
            const bool sharesNoise =
                isRight && block_.isMidSide(at) && block_.channels[0].books[band] == Book::Noise;
            std::uint32_t& seed = sharesNoise ? noiseSeeds_[band] : seed_;
            // Recorded before the left noise moves seed_ on, so the right channel can start this
            // band from the same value. It then advances the recorded copy through the windows and
            // leaves seed_ alone.
            if (book == Book::Noise && !isRight) noiseSeeds_[band] = seed_;
            for (int window = 0; window < windows; ++window) {
                const Lines lines = linesOf(channel, first, width, window);
                if (book == Book::Noise)
                    fillWithNoise(lines, channel.scales[band], seed);
                else if (book != Book::Zero && book <= Book::Escape)
                    dequantise(lines, channel.scales[band]);
                else  // pulses may have come here
                    std::ranges::fill(lines, 0);
            }
        });
    }

    // Needs both channels filled and windows in common, since the bands of the left one address
    // the lines of both.
    void joinSides() {
        Channel& left = block_.channels[0];
        Channel& right = block_.channels[1];
        forEachBand(left.window, rate_, [&](int at, int first, int width, int windows) {
            const auto band = static_cast<std::size_t>(at);
            const int book = right.books[band];
            const bool isMidSide = block_.isMidSide(at);
            // For noise the mid/side flag only made fill share the seed, so such bands are not
            // added and subtracted.
            const bool isNoise = left.books[band] == Book::Noise || book == Book::Noise;
            for (int window = 0; window < windows; ++window) {
                const Lines leftLines = linesOf(left, first, width, window);
                const Lines rightLines = linesOf(right, first, width, window);
                if (book == Book::Intensity || book == Book::IntensityOut) {
                    // A flag set by band turns the sign round: IntensityOut then copies with plus,
                    // Intensity with minus. Mode 2 turns nothing.
                    const bool isInverted = block_.midSideMode == 1 && isMidSide;
                    copyScaled(leftLines, rightLines, right.scales[band],
                               (book == Book::IntensityOut) != isInverted);
                } else if (isMidSide && !isNoise) {
                    addAndSubtract(leftLines, rightLines);
                }
            }
        });
    }

private:
    static Lines linesOf(Channel& channel, int first, int width, int window) {
        return Lines(channel.lines)
            .subspan(static_cast<std::size_t>(first + window * kShortLines), static_cast<std::size_t>(width));
    }

    static void copyScaled(Lines from, Lines to, int position, bool isNegative) {
        // The factor is 2^(-position / 4). Position 1 gives -1 & 3 = 3 and -1 >> 2 = -1, so
        // 2^(3/4) / 2 = 2^(-1/4).
        const std::int64_t fraction = kQuarterPowers[-position & 3] * (isNegative ? -1 : 1);
        const int places = kFactorPlaces - (-position >> 2);
        for (std::size_t i = 0; i < from.size(); ++i) to[i] = scaled(from[i] * fraction, places);
    }

    static void addAndSubtract(Lines left, Lines right) {
        for (std::size_t i = 0; i < left.size(); ++i) {
            // Both are read before either is overwritten, and in 64 bits, as their sum can need
            // more than 32.
            const std::int64_t mid = left[i], side = right[i];
            left[i] = saturate(mid + side);
            right[i] = saturate(mid - side);
        }
    }

    RawBlock& block_;
    const Rate& rate_;
    std::uint32_t& seed_;
    std::array<std::uint32_t, Channel::kMostBands> noiseSeeds_{};
};

// All poles: each line depends on those before it. Worked out as a lattice, whose numbers stay small.
void filterLines(const TnsFilter& filter, std::size_t order, std::int32_t* line, int step, int count) {
    std::array<std::int64_t, 32> back{};
    const auto times = [](std::int64_t value, std::int32_t factor) {
        return (value * factor + (1 << (kFactorPlaces - 1))) >> kFactorPlaces;
    };
    for (; count > 0; --count, line += step) {
        std::int64_t value = *line;
        for (std::size_t i = order; i-- > 0;) {
            value = saturate(value - times(back[i], filter.reflection[i]));
            back[i + 1] = saturate(back[i] + times(value, filter.reflection[i]));
        }
        back[0] = value;
        *line = static_cast<std::int32_t>(value);
    }
}

void shapeNoise(Channel& channel, const Rate& rate, int mostOrder) {
    const bool isShort = channel.window.isShort();
    const Bands& bands = isShort ? rate.shortBands : rate.longBands;
    const int reach = std::min(bands.tns, channel.window.bands);
    const auto lineOf = [&](int band) {
        return int{bands.offsets[static_cast<std::size_t>(std::min(band, reach))]};
    };
    for (std::size_t window = 0; window < kWindows; ++window) {
        int top = bands.count();
        for (std::size_t i = 0; i < channel.filterCounts[window]; ++i) {
            const TnsFilter& filter = channel.filters[window][i];
            const int bottom = std::max(top - filter.bands, 0);
            // Filters follow each other down from the top band, and lineOf cuts them off at reach:
            // with 49 bands, a reach of 40 and a filter of 20 bands, bands 29 to 39 are filtered.
            // The exchange moves top on even for a filter that is skipped below.
            const int first = lineOf(bottom), end = lineOf(std::exchange(top, bottom));
            const auto order = static_cast<std::size_t>(std::min(filter.order, mostOrder));
            if (order == 0 || first == end) continue;
            std::int32_t* const lines = &channel.lines[window * kShortLines];
            if (filter.isDownward)
                filterLines(filter, order, lines + end - 1, -1, end - first);
            else
                filterLines(filter, order, lines + first, 1, end - first);
        }
    }
}

}  // namespace

void reconstruct(RawBlock& block, const Rate& rate, int mostOrder, std::uint32_t& seed) {
    Bandwise bands(block, rate, seed);
    for (int i = 0; i < block.channelCount; ++i)
        bands.fill(block.channels[static_cast<std::size_t>(i)], block.isPair && i == 1);
    if (block.isPair) bands.joinSides();
    for (int i = 0; i < block.channelCount; ++i)
        shapeNoise(block.channels[static_cast<std::size_t>(i)], rate, mostOrder);
}

}  // namespace codecs::aac
