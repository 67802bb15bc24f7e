/*
 * Codes bits by narrowing a range in proportion to their probability and moves bytes out from the
 * top of `low_` as the range is scaled up. Every other writer ends in `bit`, so the order of calls
 * is the order in the stream. `finish` comes last, as it gives the bytes away.
 */
#include "codecs/video/svac2/tests/ArithmeticCoder.h"

#include <bit>

namespace svac2test {
namespace {

// Distances begin with a coarse grid over all probabilities.
int gridded(int distance) {
    // Distances 0 to 19 give 6, 19 and so on up to 253. The others count through the values
    // between: 20 gives 0, and 26 gives 7 because 6 is taken.
    if (distance < 20) return 6 + 13 * distance;
    int value = 0;
    for (int left = distance - 20;; ++value) {
        if (value % 13 == 6) continue;
        if (left-- == 0) return value;
    }
}

int recentred(int value, int middle) {
    if (value > 2 * middle) return value;
    return value % 2 != 0 ? middle - (value + 1) / 2 : middle + value / 2;
}

}  // namespace

void ArithmeticCoder::shift() {
    low_ <<= 1;
    if (++waiting_ < 8) return;
    // A carry runs back through bytes of 0xff, which become 0.
    if ((low_ & 0x10000) != 0) {
        for (auto byte = bytes_.rbegin(); ++*byte == 0;) ++byte;
    }
    bytes_.push_back(static_cast<std::uint8_t>(low_ >> 8));
    low_ &= 0xff;
    waiting_ = 0;
}

void ArithmeticCoder::bit(int value, int probability) {
    // Probabilities from 1 to 255 leave both values a share of at least 1.
    const std::uint32_t split = 1 + ((range_ - 1) * probability >> 8);
    if (value != 0) low_ += split;
    range_ = value != 0 ? range_ - split : split;
    for (; range_ < 128; range_ <<= 1) shift();
}

void ArithmeticCoder::literal(int count, int value) {
    while (count-- > 0) bit(value >> count & 1);
}

void ArithmeticCoder::number(int value) {
    // 4 becomes 00101: two zeros, a one, then 5 - 4 in two bits.
    const int length = std::bit_width(static_cast<unsigned>(value + 1)) - 1;
    for (int i = 0; i < length; ++i) bit(0);
    bit(1);
    literal(length, value + 1 - (1 << length));
}

void ArithmeticCoder::change(std::uint8_t& probability, int distance) {
    bit(1, 252);
    if (distance < 16) {
        bit(0);
        literal(4, distance);
    } else if (distance < 32) {
        literal(2, 2);
        literal(4, distance - 16);
    } else if (distance < 64) {
        literal(3, 6);
        literal(5, distance - 32);
    } else if (distance < 129) {
        literal(3, 7);
        literal(7, distance - 64);
    } else {
        literal(3, 7);
        literal(7, (distance + 1) / 2);
        bit((distance + 1) % 2);
    }
    // At least 1, so the probability always changes: 128 with distance 0 takes 7 around 127, which
    // is 123, and becomes 124.
    const int value = gridded(distance) + 1;
    const int middle = probability - 1;
    probability = static_cast<std::uint8_t>(2 * middle <= 255 ? 1 + recentred(value, middle)
                                                              : 255 - recentred(value, 254 - middle));
}

std::vector<std::uint8_t> ArithmeticCoder::finish() {
    for (int i = 0; i < 16; ++i) shift();
    // Decoders read zeros behind the end.
    while (bytes_.size() > 1 && bytes_.back() == 0) bytes_.pop_back();
    return std::move(bytes_);
}

}  // namespace svac2test
