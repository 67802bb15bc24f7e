/*
 * Reads the elements of macroblocks in slices without arithmetic coding, from plain bits and
 * Exp-Golomb codes. Patterns are looked up in tables, and a code that a table doesn't have gives
 * kInvalid. Coefficients come as pairs of run and level, and each pair picks the table for the
 * next. All calls share one bit position, so they must follow the order of the stream. Behind the
 * end reads give 0, which looks like a real element, so isOverrun() has to be asked.
 */
#include "codecs/video/svac/Elements.h"
#include "codecs/video/svac/LevelTables.h"
#include "codecs/video/svac/Tables.h"

namespace codecs::svac {

namespace {

template <std::size_t Size>
int patternOf(const std::array<std::uint8_t, Size>& patterns, int code) {
    return code >= 0 && static_cast<std::size_t>(code) < Size ? patterns[static_cast<std::size_t>(code)]
                                                              : kInvalid;
}

}  // namespace

Vector CodeElements::readDifference(const BlockMotion&, const BlockMotion&) {
    Vector difference;
    // Two statements, as x stands in front of y in the stream. A readable code is at most 65534,
    // so both fit: -32767 to 32767.
    difference.x = static_cast<std::int16_t>(bits_.readSigned());
    difference.y = static_cast<std::int16_t>(bits_.readSigned());
    return difference;
}

int CodeElements::readLumaMode(int predicted) {
    if (bits_.readBit()) return predicted;
    // Two bits choose among the four modes left: with 2 predicted, 0 to 3 give 0, 1, 3 and 4.
    const int other = static_cast<int>(bits_.read(2));
    return other + (other >= predicted);
}

int CodeElements::readIntraPattern(int code, Chroma chroma, const Neighbours&) {
    if (code == 0) {
        code = bits_.readUnsigned();
    } else {
        // The type code already has the pattern in it: 1 means entry 0.
        --code;
    }
    if (chroma == Chroma::Yuv420) return patternOf(kIntraPatterns, code);
    const int luma = patternOf(kIntraPatterns4, code);
    if (chroma == Chroma::None || luma < 0) return luma;
    const int rest = patternOf(kIntraPatterns4, bits_.readUnsigned());
    return rest < 0 ? kInvalid : luma + 16 * rest;
}

int CodeElements::readInterPattern(Chroma chroma, const Neighbours&) {
    const int code = bits_.readUnsigned();
    if (chroma == Chroma::Yuv420) return patternOf(kInterPatterns, code);
    const int luma = patternOf(kInterPatterns4, code);
    if (chroma == Chroma::None || luma < 0) return luma;
    const int rest = patternOf(kInterPatterns4, bits_.readUnsigned());
    return rest < 0 ? kInvalid : luma + 16 * rest;
}

int CodeElements::readPattern4x4(Chroma, const Neighbours&) {
    return patternOf(kIntraPatterns4, bits_.readUnsigned());
}

int CodeElements::readOrder(int order) {
    const int code = bits_.readUnsigned();
    // read(0) would shift by 64 bits, so order 0 ends here. With order 1, code 2 and a bit 1 give
    // 5.
    if (code < 0 || order == 0) return code;
    return (code << order) + static_cast<int>(bits_.read(order));
}

Result CodeElements::read8x8(BlockKind kind, Levels& levels) {
    const LevelTable* table = kind == BlockKind::IntraLuma   ? kIntraLevels.data()
                              : kind == BlockKind::InterLuma ? kInterLevels.data()
                                                             : kChromaLevels.data();
    const LevelTable* const first = table;
    const int escapeOrder = kind == BlockKind::IntraLuma ? 1 : 0;
    levels.count = 0;
    for (auto& pair : levels.pairs) {
        const int code = readOrder(table->order);
        if (code < 0) return Result::BadCoefficients;
        if (code < 59) {
            const LevelTable::Pair& coded = table->pairs[static_cast<std::size_t>(code)];
            if (coded.level == 0) break;
            pair = {coded.run, coded.level};
            table = first + coded.next;
        } else {
            // From 59 on, odd codes are negative: 59 is run 1 with a minus, 62 is run 2 with a
            // plus.
            const int run = (code - 59) / 2 + 1;
            if (run > 64) {
                messages_.tell("run %d is too large", run);
                return Result::BadCoefficients;
            }
            const int above = readOrder(escapeOrder);
            if (above < 0) return Result::BadCoefficients;
            const int magnitude = above + table->firstEscaped[static_cast<std::size_t>(run)];
            pair = {static_cast<std::uint16_t>(run),
                    static_cast<std::int16_t>(code % 2 != 0 ? -magnitude : magnitude)};
            while (table->largestMagnitude < magnitude) ++table;
        }
        // Zeros from behind the end decode like real codes, so a pair counts only after this.
        if (isOverrun()) return Result::OutOfData;
        ++levels.count;
    }
    return isOverrun() ? Result::OutOfData : Result::Done;
}

Result CodeElements::read4x4(Levels&) {
    messages_.tell("4x4 blocks without arithmetic coding are not supported");
    return Result::BadCoefficients;
}

}  // namespace codecs::svac
