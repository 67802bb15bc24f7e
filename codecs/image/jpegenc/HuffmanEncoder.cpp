#include "codecs/image/jpegenc/HuffmanEncoder.h"

#include <bit>
#include <cstdlib>
#include <numeric>

namespace codecs {
namespace {

constexpr int kZeroRun = 0xF0;  // sixteen zeros
constexpr int kEndOfBlock = 0;

int sizeOf(int value) { return std::bit_width(static_cast<unsigned>(std::abs(value))); }

// Calls symbol(class, symbol, value, size) for everything that a block is coded as; `size` bits of the value
// follow the code of the symbol.
template <typename Symbol>
void walk(const CodedBlock& block, int& predictor, Symbol symbol) {
    const int difference = block.levels[0] - predictor;
    predictor = block.levels[0];
    const int size = sizeOf(difference);
    symbol(HuffmanClass::Dc, size, difference, size);
    int last = 0;
    for (std::uint64_t left = block.used & ~std::uint64_t{1}; left; left &= left - 1) {
        const int place = std::countr_zero(left);
        int zeros = place - last - 1;
        last = place;
        for (; zeros > 15; zeros -= 16) symbol(HuffmanClass::Ac, kZeroRun, 0, 0);
        const int level = block.at(place);
        const int bits = sizeOf(level);
        symbol(HuffmanClass::Ac, zeros << 4 | bits, level, bits);
    }
    if (block.end() < kBlockSize) symbol(HuffmanClass::Ac, kEndOfBlock, 0, 0);
}

}  // namespace

HuffmanTables standardHuffmanTables() {
    HuffmanTables tables;
    for (std::size_t kind = 0; kind < 2; ++kind)
        for (std::size_t i = 0; i < 2; ++i) tables[kind][i] = kStandardHuffman[kind][i];
    return tables;
}

HuffmanEncoder::HuffmanEncoder(const HuffmanTables& tables, int predictor, OutputBuffer& out) : out_(out) {
    predictors_.fill(predictor);
    for (std::size_t kind = 0; kind < 2; ++kind)
        for (std::size_t i = 0; i < 2; ++i) codes_[kind][i] = codesOf(tables[kind][i]);
}

HuffmanEncoder::Codes HuffmanEncoder::codesOf(const HuffmanTable& table) {
    Codes codes{};
    unsigned code = 0;
    std::size_t index = 0;
    for (std::size_t length = 1; length <= 16; ++length, code <<= 1) {
        for (int i = 0; i < table.counts[length - 1]; ++i)
            codes[table.symbols[index++]] = {static_cast<std::uint16_t>(code++),
                                             static_cast<std::uint8_t>(length)};
    }
    return codes;
}

// Called for each symbol: as a call of its own it takes a tenth of the time of a picture.
[[gnu::always_inline]] inline void HuffmanEncoder::put(std::uint32_t bits, int length) {
    bits_ = bits_ << length | bits;
    count_ += length;
    if (count_ < 32) return;
    count_ -= 32;
    out_.putCoded32(static_cast<std::uint32_t>(bits_ >> count_));
}

void HuffmanEncoder::encode(const CodedBlock& block, int component) {
    const std::size_t table = component ? 1 : 0;
    walk(block, predictors_[static_cast<std::size_t>(component)],
         [&](HuffmanClass kind, int symbol, int value, int size) {
             const Code code =
                 codes_[static_cast<std::size_t>(kind)][table][static_cast<std::size_t>(symbol)];
             const auto low = static_cast<std::uint32_t>(value - (value < 0)) & ((1U << size) - 1);
             put(std::uint32_t{code.bits} << size | low, code.length + size);
         });
}

void HuffmanEncoder::finish() {
    put(0x7F, 7);  // ones up to the end of the byte
    for (; count_ >= 8; count_ -= 8) out_.putCoded(static_cast<int>(bits_ >> (count_ - 8) & 0xFF));
    count_ = 0;
}

void HuffmanCounter::count(const CodedBlock& block, int component) {
    const std::size_t table = component ? 1 : 0;
    walk(block, predictors_[static_cast<std::size_t>(component)],
         [&](HuffmanClass kind, int symbol, int, int) {
             ++frequencies_[static_cast<std::size_t>(kind)][table][static_cast<std::size_t>(symbol)];
         });
}

HuffmanTables HuffmanCounter::tables() const {
    HuffmanTables tables;
    for (std::size_t kind = 0; kind < 2; ++kind)
        for (std::size_t i = 0; i < 2; ++i) tables[kind][i] = bestTable(frequencies_[kind][i]);
    return tables;
}

namespace {

// One more than there are symbols: it takes the code of all ones, which no symbol may have.
constexpr std::size_t kReserved = 256;
using Lengths = std::array<int, kReserved + 1>;

// Joins the two rarest until one tree is left. The lengths of all codes, 0 for symbols that don't occur.
Lengths codeLengths(std::array<std::uint64_t, kReserved + 1> frequencies) {
    Lengths lengths{};
    std::array<std::size_t, kReserved + 1> trees;  // which one each symbol is in
    std::iota(trees.begin(), trees.end(), std::size_t{0});
    for (;;) {
        std::size_t rarest = kReserved + 1, next = kReserved + 1;
        for (std::size_t i = 0; i < frequencies.size(); ++i) {
            if (frequencies[i] == 0) continue;
            if (rarest > kReserved || frequencies[i] <= frequencies[rarest]) {
                next = rarest;
                rarest = i;
            } else if (next > kReserved || frequencies[i] <= frequencies[next]) {
                next = i;
            }
        }
        if (next > kReserved) return lengths;
        frequencies[next] += frequencies[rarest];
        frequencies[rarest] = 0;
        for (std::size_t i = 0; i < trees.size(); ++i) {
            if (trees[i] != rarest && trees[i] != next) continue;
            trees[i] = next;
            ++lengths[i];
        }
    }
}

}  // namespace

HuffmanTable HuffmanCounter::bestTable(const Frequencies& frequencies) {
    constexpr int kLongest = 32, kLongestAllowed = 16;
    std::array<std::uint64_t, kReserved + 1> weights{};
    std::copy(frequencies.begin(), frequencies.end(), weights.begin());
    weights[kReserved] = 1;
    Lengths lengths = codeLengths(weights);
    while (*std::max_element(lengths.begin(), lengths.end()) > kLongest) {
        for (std::uint64_t& weight : weights) weight = (weight + 1) / 2;  // flatter, and none gets lost
        lengths = codeLengths(weights);
    }

    std::array<int, kLongest + 1> counts{};
    for (const int length : lengths) ++counts[static_cast<std::size_t>(length)];
    counts[0] = 0;
    // Two codes that are too long make room for each other: one takes the place of their common beginning,
    // the other goes below a shorter code.
    for (std::size_t length = kLongest; length > kLongestAllowed; --length) {
        while (counts[length] > 0) {
            std::size_t shorter = length - 2;
            while (counts[shorter] == 0) --shorter;
            counts[length] -= 2;
            ++counts[length - 1];
            counts[shorter + 1] += 2;
            --counts[shorter];
        }
    }
    std::size_t last = kLongestAllowed;
    while (last > 0 && counts[last] == 0) --last;
    --counts[last];  // the reserved one

    HuffmanTable table;
    for (std::size_t i = 0; i < table.counts.size(); ++i)
        table.counts[i] = static_cast<std::uint8_t>(counts[i + 1]);
    std::size_t index = 0;
    for (int length = 1; length <= kLongest; ++length)
        for (std::size_t symbol = 0; symbol < kReserved; ++symbol)
            if (lengths[symbol] == length) table.symbols[index++] = static_cast<std::uint8_t>(symbol);
    return table;
}

}  // namespace codecs
