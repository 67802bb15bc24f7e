/*
 * Decodes random data with ArithmeticDecoder and with a slow decoder written out here, and stops
 * at the first bin on which they differ. The slow one holds range and value as 8 bits and a count
 * of halvings each: split compares the two, and normalise brings the value back to that form after
 * an unlikely bin. Both see the same kinds of bin in the same order, each with models of its own.
 */
#include "codecs/video/svac/ArithmeticDecoder.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace codecs::svac {
namespace {

// The decoder as its format describes it: bit by bit, range and value as a number of 8 bits and a count of
// halvings.
class PlainDecoder {
public:
    explicit PlainDecoder(std::span<const std::uint8_t> data) : data_(data) {
        for (int i = 0; i < 9; ++i) value_ = value_ << 1 | nextBit();
        normalise();
    }

    int read(BinModel& model) {
        if (isDry()) return 0;
        const bool isRare = split(model.rare() >> 2);
        const int bin = isRare ? !model.likely() : model.likely();
        isRare ? model.learnRare() : model.learnLikely();
        return bin;
    }
    int readEven() { return isDry() ? 0 : split(255); }
    int readEnd() { return byte_ == data_.size() && bit_ == 0 ? 1 : split(1); }
    bool isDry() const { return byte_ >= data_.size(); }

private:
    int nextBit() {
        if (bit_ == 0) {
            current_ = byte_ < data_.size() ? data_[byte_] : 0;
            ++byte_;
            bit_ = 8;
        }
        return current_ >> --bit_ & 1;
    }
    bool split(int part) {
        // A range of 10 stands for 266. Less 255 it falls below 256, so the scale is halved: the
        // likely part becomes 267, kept as 11, and the unlikely one 2 * 266 - 267 = 265, which is
        // 255 + 10.
        const bool isCarried = range_ < part;
        const int rest = isCarried ? range_ + 256 - part : range_ - part;
        if (isCarried) ++rangeHalvings_;
        // More halvings mean a smaller value, which lies in the likely part whatever its 8 bits
        // are.
        if (valueHalvings_ > rangeHalvings_ || (valueHalvings_ == rangeHalvings_ && value_ < rest)) {
            range_ = rest;
            return false;
        }
        // A value with one halving less needs another bit to reach the range's scale. The 256 is
        // what the unstored top bits leave: 512 - 256.
        value_ = valueHalvings_ == rangeHalvings_ ? value_ - rest : (value_ << 1 | nextBit()) - rest + 256;
        int range = part + (isCarried ? range_ : 0);
        for (; range < 256; range <<= 1) value_ = value_ << 1 | nextBit();
        range_ = range & 255;
        rangeHalvings_ = 0;
        normalise();
        return true;
    }
    void normalise() {
        // Without the look at byte_, a value of zero would be shifted forever once the data has
        // run out.
        for (valueHalvings_ = 0; value_ < 256 && byte_ <= data_.size(); ++valueHalvings_)
            value_ = value_ << 1 | nextBit();
        value_ &= 255;
    }

    std::span<const std::uint8_t> data_;
    std::size_t byte_ = 0;
    int current_ = 0, bit_ = 0;
    // The range's top bit isn't stored: 255 stands for 256 + 255 = 511.
    int range_ = 255, rangeHalvings_ = 0;
    int value_ = 0, valueHalvings_ = 0;
};

TEST(SvacArithmeticDecoder, ReadsLikeThePlainOneToTheEndOfItsData) {
    std::mt19937 random(1);
    for (int round = 0; round < 2000; ++round) {
        SCOPED_TRACE(round);
        std::vector<std::uint8_t> data(2 + random() % 60);
        // Some with long runs of zeros or ones.
        const unsigned kind = random() % 4;
        for (auto& byte : data) byte = static_cast<std::uint8_t>(kind == 0 ? 0 : kind == 1 ? 255 : random());
        data[random() % data.size()] = static_cast<std::uint8_t>(random());
        if (data[0] == 255) data[1] &= 127;  // the range ends in front of nine ones

        ArithmeticDecoder fast(data);
        PlainDecoder plain(data);
        std::array<BinModel, 4> fastModels, plainModels;
        int bins = 0;
        while (!plain.isDry()) {
            const unsigned what = random() % 16;
            const unsigned model = random() % 4;
            if (what == 0) {
                ASSERT_EQ(fast.readEnd(), plain.readEnd()) << "bin " << bins;
            } else if (what < 4) {
                ASSERT_EQ(fast.readEven(), plain.readEven()) << "bin " << bins;
            } else {
                ASSERT_EQ(fast.read(fastModels[model]), plain.read(plainModels[model])) << "bin " << bins;
            }
            ++bins;
        }
        // Using up the data is no overrun yet, only asking for one more bin is.
        EXPECT_FALSE(fast.isOverrun());
        EXPECT_FALSE(fast.read(fastModels[0]));
        EXPECT_TRUE(fast.isOverrun());
    }
}

}  // namespace
}  // namespace codecs::svac
