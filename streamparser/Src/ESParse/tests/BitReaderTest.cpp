/*
 * Checks the bit reader against UnitWriter and the start code search against std::search. Both use
 * random data from fixed seeds, so that a failure comes back on the next run. Other cases pin what
 * the reader returns behind its end and for codes that don't stop, since parsers check Ok after
 * several reads.
 */
#include "streamparser/Src/ESParse/BitReader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/ESParse/tests/UnitWriter.h"

using namespace Quzon::StreamParser;

TEST(BitReader, ReadsBackWhatWasWritten) {
    std::mt19937 random(7);
    struct Field {
        int kind, count;
        std::uint32_t value;
    };
    std::vector<Field> fields;
    UnitWriter writer;
    for (int i = 0; i < 3000; ++i) {
        // Kind 0 is plain bits, 1 an unsigned code and 2 a signed one. Three fields in four stay
        // 0, and a count of 0 must, as it has no room for a value.
        Field field{static_cast<int>(random() % 3), static_cast<int>(random() % 33), 0};
        // Many zeros, so that emulation-prevention bytes are needed.
        if (random() % 4 == 0 && field.count) field.value = random() >> (32 - field.count);
        if (field.kind == 0) writer.bits(field.count, field.value);
        // UINT32_MAX is what GetUE returns for a code too long, so it can't stand for a value. The
        // assignment stores what was really written, for the comparison below.
        if (field.kind == 1) writer.ue(field.value = std::min(field.value, UINT32_MAX - 1));
        if (field.kind == 2) writer.se(static_cast<std::int32_t>(field.value /= 4));
        fields.push_back(field);
    }
    for (const auto kind : {CBitReader::Kind::Plain, CBitReader::Kind::Unit}) {
        auto bytes = kind == CBitReader::Kind::Plain ? writer.plain() : writer.unit();
        // The reader must stop at this start code by itself and not run into the bytes behind it.
        if (kind == CBitReader::Kind::Unit) bytes.insert(bytes.end(), {0, 0, 1, 0, 0, 0});  // the next unit
        CBitReader reader(bytes, kind);
        for (const Field& field : fields) {
            const std::uint32_t value = field.kind == 0   ? reader.GetBits(field.count)
                                        : field.kind == 1 ? reader.GetUE()
                                                          : static_cast<std::uint32_t>(reader.GetSE());
            ASSERT_EQ(value, field.value);
        }
        EXPECT_TRUE(reader.Ok());
        // 16 bits reach past whatever fills up the last byte. Behind the end the reader yields
        // ones: 32 of them make UINT32_MAX, and a single 1 is the code for 0.
        reader.SkipBits(16);
        EXPECT_FALSE(reader.Ok());
        EXPECT_EQ(reader.GetBits(32), UINT32_MAX);
        EXPECT_EQ(reader.GetUE(), 0u);
    }
}

TEST(BitReader, CodesWithoutEndFitNoField) {
    const std::vector<std::uint8_t> zeros(64);
    CBitReader reader(zeros);
    // 512 zero bits hold no 1 to end the prefix. The largest value results, which the range checks
    // of the parsers refuse.
    EXPECT_EQ(reader.GetUE(), UINT32_MAX);
    reader.SkipBits(UINT32_MAX);  // ends soon, wherever it is asked to go
    EXPECT_FALSE(reader.Ok());
}

TEST(StartCode, FindsTheFirstAtAnyPlace) {
    const auto plain = [](Bytes data, std::size_t from) {
        const std::uint8_t code[] = {0, 0, 1};
        return static_cast<std::size_t>(
            std::search(data.begin() + static_cast<std::ptrdiff_t>(std::min(from, data.size())), data.end(),
                        std::begin(code), std::end(code)) -
            data.begin());
    };
    std::mt19937 random(3);
    for (int round = 0; round < 300; ++round) {
        std::vector<std::uint8_t> data(random() % 40);
        // With three values, start codes and near misses such as 0 0 2 turn up often. The search
        // below also begins one past the end, where the size of the data must come back.
        for (auto& byte : data) byte = static_cast<std::uint8_t>(random() % 3);
        for (std::size_t from = 0; from <= data.size() + 1; ++from)
            ASSERT_EQ(FindStartCode(data, from), plain(data, from)) << "round " << round << " from " << from;
    }
}
