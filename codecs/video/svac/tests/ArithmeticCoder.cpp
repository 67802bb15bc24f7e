#include "codecs/video/svac/tests/ArithmeticCoder.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>

namespace svactest {

void Model::learn(int bin) {
    const int shift = cycle <= 1 ? 3 : cycle + 2;
    if (bin == likely) {
        cycle = std::max(cycle, 1);
        state -= (state >> shift) + (state >> (shift + 2));
        return;
    }
    cycle = std::min(cycle + 1, 3);
    state += shift == 3 ? 197 : shift == 4 ? 95 : 46;
    if (state < 1024) return;
    state = 2047 - state;
    likely = 1 - likely;
}

void ArithmeticCoder::bin(Model& model, int value) {
    split(model.state >> 2, value != model.likely);
    model.learn(value);
}

void ArithmeticCoder::bin(Model& a, Model& b, int value) {
    const bool agree = a.likely == b.likely;
    const int state = agree ? (a.state + b.state) >> 1 : 1023 - (std::abs(a.state - b.state) >> 1);
    const int likely = agree || a.state < b.state ? a.likely : b.likely;
    split(state >> 2, value != likely);
    a.learn(value);
    b.learn(value);
}

// The interval's length is a power of two times (256 + t): taking a part away from t stands for a division.
void ArithmeticCoder::split(int unlikelyPart, bool unlikely) {
    int rest = range_ - unlikelyPart;
    if (rest < 256) {  // the likely part falls below the power of two: go on with one bit more
        bits_.push_back(0);
        range_ *= 2;
        rest += 256;
    }
    if (!unlikely) {
        range_ = rest;
        return;
    }
    add(rest);
    range_ -= rest;
    while (range_ < 256) {
        bits_.push_back(0);
        range_ *= 2;
    }
}

void ArithmeticCoder::add(int value) {
    for (std::size_t i = bits_.size(); value != 0 && i-- > 0; value >>= 1) {
        value += bits_[i];
        bits_[i] = value & 1;
    }
}

std::vector<std::uint8_t> ArithmeticCoder::finish() {
    // The first multiple of 128 at or above the lower end: whatever its last 7 bits are, it stays inside.
    add(127);
    bits_.erase(bits_.end() - 7, bits_.end());
    std::vector<std::uint8_t> bytes((bits_.size() + 7) / 8);
    for (std::size_t i = 0; i < bits_.size(); ++i) bytes[i / 8] |= bits_[i] << (7 - i % 8);
    // The reader looks ahead, and takes a bin as lost when it has seen the last byte: two more are needed
    // behind an end bin, three behind any other.
    bytes.insert(bytes.end(), {0x80, 0x80, 0x80});
    return bytes;
}

}  // namespace svactest
