#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>

#include "codecs/video/BitWindow.h"

namespace codecs::svac {

// How probable the less probable bin is, learned from bin to bin: from 0 to 1023, where both come as often.
class BinModel {
public:
    int rare() const { return state_ & 1023; }
    int part() const { return state_ >> 2 & 255; }  // of the range: a quarter of that
    bool likely() const { return (state_ & kLikely) != 0; }

    void learnLikely() { state_ = kAfterLikely[state_]; }
    void learnRare() { state_ = kAfterRare[state_]; }

private:
    // Above the probability: the more probable bin, and how many rare ones have come, up to 3. The more, the
    // slower it learns; 0 before the first bin of either kind.
    static constexpr int kLikely = 1024, kPace = 2048, kStates = 4 * kPace;
    using Table = std::array<std::uint16_t, kStates>;

    static constexpr Table kAfterLikely = [] {
        Table table{};
        for (int state = 0; state < kStates; ++state) {
            const int rare = state & 1023, pace = std::max(state / kPace, 1);
            table[static_cast<std::size_t>(state)] = static_cast<std::uint16_t>(
                pace * kPace | (state & kLikely) | (rare - (rare >> (pace + 2)) - (rare >> (pace + 4))));
        }
        return table;
    }();
    // The other bin can become the more probable one.
    static constexpr Table kAfterRare = [] {
        constexpr int kSteps[] = {197, 197, 95, 46};
        Table table{};
        for (int state = 0; state < kStates; ++state) {
            const int pace = state / kPace, rare = (state & 1023) + kSteps[pace];
            const int likely = state & kLikely;
            table[static_cast<std::size_t>(state)] = static_cast<std::uint16_t>(
                std::min(pace + 1, 3) * kPace |
                (rare < 1024 ? likely | rare : (likely ^ kLikely) | (2047 - rare)));
        }
        return table;
    }();

    std::uint16_t state_ = 1023;
};

// Reads bins out of the data of one slice. Its range and the value in it are kept as logarithms with 8 bits
// behind the point, so that a probable bin takes a subtraction and a comparison. What is asked for behind the
// data is 0, and isOverrun() holds from then on: loops that wait for a 1 must ask it.
class ArithmeticDecoder {
public:
    ArithmeticDecoder() = default;
    // At least 2 bytes.
    explicit ArithmeticDecoder(std::span<const std::uint8_t> data)
        : data_(data),
          lastByte_((data.size() - 1) * 8),
          loaded_(9),
          window_(bitWindow(data, 0) >> (55 - kAhead)) {
        // The range ends in front of nine ones: only damaged data begins so.
        window_ = std::min(window_, (std::uint64_t(511) << kAhead) - 1);
        normalise(0);
    }

    bool read(BinModel& model) {
        const int part = model.part();
        const bool likely = model.likely();
        if (isLikely(part)) {
            model.learnLikely();
            return likely;
        }
        if (isDry()) [[unlikely]]
            return overrun();
        takeRare(part);
        model.learnRare();
        return !likely;
    }

    // How many bins are the probable one before the first that isn't.
    int readLikely(BinModel& model) {
        int count = 0;
        for (; isLikely(model.part()); ++count) model.learnLikely();
        if (isDry()) [[unlikely]] {
            overrun();
            return count;
        }
        takeRare(model.part());
        model.learnRare();
        return count;
    }

    // One bin that two models foretell together.
    bool read(BinModel& a, BinModel& b) {
        const int rareA = a.rare(), rareB = b.rare();
        const bool agree = a.likely() == b.likely();
        const bool likely = (agree || rareA < rareB ? a : b).likely();
        const int difference = rareA > rareB ? rareA - rareB : rareB - rareA;
        const int part = (agree ? (rareA + rareB) >> 1 : 1023 - (difference >> 1)) >> 2;
        const bool isRare = !isLikely(part);
        if (isRare) {
            if (isDry()) [[unlikely]]
                return overrun();
            takeRare(part);
        }
        const bool bin = likely != isRare;
        for (BinModel* model : {&a, &b}) model->likely() == bin ? model->learnLikely() : model->learnRare();
        return bin;
    }

    // Both are equally probable.
    bool readEven() {
        constexpr int kPart = 255;
        if (isLikely(kPart)) return false;
        if (isDry()) [[unlikely]]
            return overrun();
        takeRare(kPart);
        return true;
    }

    // Whether the slice ends here. It ends with its data, too.
    bool readEnd() {
        if (isDry()) {
            if (at() >= lastByte_ + 8) return true;
            value_ = lastValue_;
        }
        if (!isLikely(1)) {
            takeRare(1);
            return true;
        }
        if (at() > lastByte_) value_ = kDry;
        return false;
    }

    bool isOverrun() const { return isOverrun_; }

private:
    // Takes the probable part of the range. False: the value lies in the rest, or there is none any more.
    bool isLikely(int part) {
        range_ -= part;
        return value_ < range_;
    }
    bool isDry() const { return value_ == kDry; }
    std::size_t at() const { return loaded_ - static_cast<std::size_t>(ahead_); }  // the bit behind the value

    void takeRare(int part) {
        // The range had so much above a power of 2 before the part was taken. If that is less, it was halved.
        const int before = (range_ + part) & 255, range = part + (before < part ? before : 0);
        const int shift = std::countl_zero(static_cast<unsigned>(range) | 1) - 23;
        const int missing = (value_ >> 8) - (range_ >> 8);  // halvings of the value
        window_ = (window_ << missing) - (std::uint64_t(256 + (range_ & 255)) << kAhead);
        ahead_ -= missing;
        range_ = range << shift & 255;
        int zeros = missingHalvings();
        if (zeros >= ahead_) [[unlikely]] {
            load();
            zeros = missingHalvings();
            if (zeros >= ahead_) [[unlikely]]
                return normalise(shift);
        }
        window_ <<= zeros;
        ahead_ -= zeros;
        setValue(zeros - shift);
    }

    void setValue(int halvings) { value_ = static_cast<int>(window_ >> kAhead) - 256 * (halvings + 1); }

    int missingHalvings() const { return std::countl_zero(window_ | 1) - (55 - kAhead); }

    void load() {
        const std::size_t first = at();
        window_ = window_ >> kAhead << kAhead | bitWindow(data_, first) >> (64 - kAhead);
        loaded_ = std::min(first + kAhead, std::max(first, lastByte_ + 1));
        ahead_ = static_cast<int>(loaded_ - first);
    }

    // Shifts the value so far at least, and on until it is 256 or more: near the end of the data, or where
    // many zeros come.
    [[gnu::noinline]] void normalise(int shift) {
        constexpr int kSure = 32;  // as many bits are there behind each load and shift
        constexpr std::uint64_t kTop = std::uint64_t(256) << kAhead;
        load();
        window_ <<= shift;
        ahead_ -= shift;
        int halvings = 0;
        do {
            const int zeros = std::clamp(missingHalvings(), 0, kSure);
            window_ <<= zeros;
            ahead_ -= zeros;
            halvings += zeros;
            load();
        } while (window_ < kTop && at() < lastByte_ + 8);
        window_ |= kTop;  // behind the data
        setValue(halvings);
        if (at() <= lastByte_) return;
        lastValue_ = value_;
        value_ = kDry;
    }

    bool overrun() {
        isOverrun_ = true;
        return false;
    }

    static constexpr int kAhead = 46;  // bits of the window behind the value
    static constexpr int kDry = std::numeric_limits<int>::max();

    std::span<const std::uint8_t> data_;
    std::size_t lastByte_ = 0;  // where its bits begin
    std::size_t loaded_ = 0;    // the first bit that the window doesn't have
    std::uint64_t window_ = 0;  // the value, from 256 to 511, and the bits from there on
    int ahead_ = 0;             // so many of them, as far as none of the last byte are among them
    // Above a power of 2, less 256 for each halving since the last rare bin.
    int range_ = 255;
    int value_ = kDry;   // kDry once the last byte has been begun
    int lastValue_ = 0;  // then it is here
    bool isOverrun_ = false;
};

}  // namespace codecs::svac
