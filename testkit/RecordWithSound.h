/*
 * Builds a recording in memory from the pictures of a clip, which get new numbers, stamps and
 * dates, and from A-law sound made here. Each sound byte is computed from its sample's number
 * alone, so a test can work out with sampleAt what a decoder must return for any moment. Pictures
 * and sound share one time line in ms that starts at 0.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <set>
#include <span>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

// Records whose sound tells, sample by sample, where it is from. They begin on 2024-03-15 at 9:00.

namespace testkit {

constexpr int kSoundRate = 8000;  // samples a second

// Noise, so that a few samples tell where in the record they are from.
inline std::uint8_t codeAt(std::int64_t sample) {
    // Without the + 1, sample 0 would stay 0 through both multiplications.
    auto bits = static_cast<std::uint64_t>(sample + 1) * 0x9E3779B97F4A7C15;
    bits = (bits ^ bits >> 31) * 0xBF58476D1CE4E5B9;
    return static_cast<std::uint8_t>(bits >> 56);
}
inline std::int16_t sampleAt(std::int64_t sample) {
    // Expands A-law to 16 bits. The stored byte 0xD5 becomes 0x80: exponent 0, size 8, result 8.
    // 0xAA becomes 0xFF: exponent 7, size 240 + 264 = 504, shifted by 6 to 32256.
    const int code = codeAt(sample) ^ 0x55, exponent = code >> 4 & 7;
    const int size = ((code & 15) << 4) + (exponent > 0 ? 0x108 : 8);
    return static_cast<std::int16_t>((code & 0x80 ? 1 : -1) * (size << std::max(exponent - 1, 0)));
}

// So many seconds with this number of pictures each, but none in some of them. Behind each picture stands the
// sound with its stamp, in pieces of so many ms.
inline std::vector<std::uint8_t> recordWithSound(int rate, int seconds, const std::set<int>& dark = {},
                                                 int piece = 40) {
    using namespace Quzon;
    using Bytes = std::vector<std::uint8_t>;
    const Bytes clip = readFile(testkit::clip("numbers.zav"));
    Bytes record;
    int stamp = 0, picture = 0;  // ms
    std::uint32_t number = 0;
    bool needsKey = true;
    const auto timeOf = [](int ms) { return SP_TIME{2024, 3, 15, 9, ms / 60'000, ms / 1000 % 60, 0}; };
    // Goes on from where the last call stopped and writes the pieces that begin before the end.
    // The last one may reach beyond it.
    const auto soundTo = [&](int end) {
        for (; stamp < end; stamp += piece) {
            QzavBuilder sound{.kind = Qzav::Kind::Audio,
                              .number = static_cast<std::uint32_t>(stamp / piece + 1),
                              .extension = {Qzav::Tag::Sound, 1, 14, 2},
                              .time = Infra::packTime(timeOf(stamp)),
                              .timeStamp = static_cast<std::uint16_t>(stamp)};
            // A piece of 40 ms has 320 samples, so the one at stamp 40 begins with sample 320. In
            // 32 bits the product would overflow after some 268 seconds.
            for (int i = 0; i < kSoundRate * piece / 1000; ++i)
                sound.payload.push_back(codeAt(std::int64_t{stamp} * kSoundRate / 1000 + i));
            const Bytes bytes = sound.bytes();
            record.insert(record.end(), bytes.begin(), bytes.end());
        }
    };
    for (const auto frame : framesOf(clip)) {
        // Dark seconds are skipped whole, also several in a row. With 25 pictures a second and
        // second 1 dark, the count jumps from 25 to 50. The next picture must then be a key frame,
        // since others refer to pictures that were left out.
        for (; picture % rate == 0 && dark.contains(picture / rate); picture += rate) needsKey = true;
        if (!isPicture(frame) || (needsKey && frame[Qzav::At::Kind] != Qzav::Kind::Key)) continue;
        needsKey = false;
        const int time = picture++ * 1000 / rate;
        if (time >= seconds * 1000) break;
        // Sound with the same stamp as the picture is left for the next call and so stands behind
        // it.
        soundTo(time);
        Bytes bytes(frame.begin(), frame.end());
        Qzav::forEachRecord(
            std::span<const std::uint8_t>(bytes).subspan(Qzav::kHeaderSize, bytes[Qzav::At::ExtensionLength]),
            [&](std::span<const std::uint8_t> told) {
                if (told[0] == Qzav::Tag::Codec)
                    bytes[static_cast<std::size_t>(told.data() - bytes.data()) + 3] =
                        static_cast<std::uint8_t>(rate);
            });
        Infra::putLe(&bytes[Qzav::At::Number], ++number);
        Infra::putLe(&bytes[Qzav::At::TimeStamp], static_cast<std::uint16_t>(time));
        // Must follow the changes to number and stamp, because it also renews the header sum.
        setDate(bytes, timeOf(time));
        record.insert(record.end(), bytes.begin(), bytes.end());
    }
    // Fills up the sound behind the last picture, also where the record ends dark.
    soundTo(seconds * 1000);
    return record;
}

}  // namespace testkit
