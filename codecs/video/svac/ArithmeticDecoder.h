#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "codecs/video/BitWindow.h"

namespace codecs::svac {

// How probable the less probable bin is, learned from bin to bin.
struct BinModel {
    std::uint16_t rare = 1023;  // the higher, the more evenly both come
    std::uint16_t likely = 0;   // the more probable bin
    std::uint16_t pace = 0;     // 0 to 3: the higher, the slower it learns

    void learnLikely() {
        if (pace == 0) pace = 1;
        const int shift = kShifts[pace];
        rare = static_cast<std::uint16_t>(rare - (rare >> shift) - (rare >> (shift + 2)));
    }
    void learnRare() {
        rare = static_cast<std::uint16_t>(rare + kSteps[pace]);
        if (pace < 3) ++pace;
        if (rare < 1024) return;
        rare = static_cast<std::uint16_t>(2047 - rare);
        likely ^= 1;
    }

private:
    static constexpr std::uint8_t kShifts[] = {3, 3, 4, 5};
    static constexpr std::uint8_t kSteps[] = {197, 197, 95, 46};
};

// Reads bins out of the data of one slice. Its range and the value in it are kept as logarithms with 8 bits
// behind the point, so that a probable bin takes an addition and a comparison. What is asked for behind the
// data is 0, and isOverrun() holds from then on: loops that wait for a 1 must ask it.
class ArithmeticDecoder {
public:
    ArithmeticDecoder() = default;
    // At least 2 bytes.
    explicit ArithmeticDecoder(std::span<const std::uint8_t> data)
        : data_(data), lastByte_((data.size() - 1) * 8), window_(bitWindow(data, 0) >> (55 - kAhead)) {
        normalise(9);
    }

    bool read(BinModel& model) {
        if (isDry_) [[unlikely]]
            return overrun();
        const int part = model.rare >> 2;
        const bool likely = model.likely != 0;
        if (isLikely(part)) {
            model.learnLikely();
            return likely;
        }
        takeRare(part);
        model.learnRare();
        return !likely;
    }

    // One bin that two models foretell together.
    bool read(BinModel& a, BinModel& b) {
        if (isDry_) [[unlikely]]
            return overrun();
        const bool agree = a.likely == b.likely;
        const bool likely = (agree || a.rare < b.rare ? a : b).likely != 0;
        const int difference = a.rare > b.rare ? a.rare - b.rare : b.rare - a.rare;
        const int part = (agree ? (a.rare + b.rare) >> 1 : 1023 - (difference >> 1)) >> 2;
        const bool isRare = !isLikely(part);
        if (isRare) takeRare(part);
        const bool bin = likely != isRare;
        for (BinModel* model : {&a, &b})
            (model->likely != 0) == bin ? model->learnLikely() : model->learnRare();
        return bin;
    }

    // Both are equally probable.
    bool readEven() {
        if (isDry_) [[unlikely]]
            return overrun();
        return readFixed(255);
    }

    // Whether the slice ends here. It ends with its data, too.
    bool readEnd() { return at_ >= lastByte_ + 8 || readFixed(1); }

    bool isOverrun() const { return isOverrun_; }

private:
    // Takes the probable part of the range. False: the value lies in the rest.
    bool isLikely(int part) {
        range_ += part;
        return range_ < position_;
    }
    bool readFixed(int part) {
        if (isLikely(part)) return false;
        takeRare(part);
        return true;
    }

    void takeRare(int part) {
        // Both as a number from 256 to 511 and how often it was halved.
        const int before = range_ - part;
        const int halvings = (range_ + 255) >> 8, rest = -range_ & 255;
        const bool isHalved = halvings != (before + 255) >> 8;
        const int range = part + (isHalved ? -before & 255 : 0);
        const int shift = std::max(std::countl_zero(static_cast<unsigned>(range)) - 23, 0);
        range_ = -(range << shift & 255);
        const int missing = halvings - valueHalvings_;
        window_ = ((window_ << missing) - (std::uint64_t(256 + rest) << kAhead)) << shift;
        normalise(missing + shift);
    }

    // So many bits have become part of the value.
    void normalise(int used) {
        constexpr int kSure = 32;  // as many bits more were loaded at least
        at_ += static_cast<std::size_t>(used);
        valueHalvings_ = 0;
        for (;;) {
            const int zeros = std::clamp(std::countl_zero(window_) - (55 - kAhead), 0, kSure);
            window_ <<= zeros;
            at_ += static_cast<std::size_t>(zeros);
            valueHalvings_ += zeros;
            window_ = window_ >> kAhead << kAhead | bitWindow(data_, at_) >> (64 - kAhead);
            if (window_ >> (kAhead + 8) != 0 || at_ >= lastByte_ + 8) [[likely]]
                break;
        }
        constexpr std::uint64_t kTop = std::uint64_t(256) << kAhead;
        window_ = (window_ & (kTop - 1)) | kTop;  // damaged data can make it 512 or more
        position_ = valueHalvings_ * 256 - static_cast<int>(window_ >> kAhead & 255);
        isDry_ = at_ > lastByte_;
    }

    bool overrun() {
        isOverrun_ = true;
        return false;
    }

    static constexpr int kAhead = 46;  // bits of the window behind the value

    std::span<const std::uint8_t> data_;
    std::size_t lastByte_ = 0;  // where its bits begin
    std::size_t at_ = 0;        // the next bit
    std::uint64_t window_ = 0;  // the value, from 256 to 511, and the bits from there on
    int range_ = -255;
    int position_ = 0;  // of the value, on the scale of the range
    int valueHalvings_ = 0;
    bool isDry_ = false;
    bool isOverrun_ = false;
};

}  // namespace codecs::svac
