/*
 * Puts together a QZAV frame in memory from settable fields: a 24-byte header, the extension, the
 * payload and an 8-byte trailer. The fields go out unchecked, so a test can also ask for odd
 * combinations.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"

// One QZAV frame byte by byte, for tests that need what no recorder writes.
struct QzavBuilder {
    std::uint8_t kind = Quzon::Qzav::Kind::Key;
    std::uint8_t subKind = 0;
    std::uint32_t number = 1;
    std::vector<std::uint8_t> extension = {};
    std::vector<std::uint8_t> payload = {};
    std::uint32_t time = 0;
    std::uint16_t timeStamp = 0;

    std::vector<std::uint8_t> bytes() const {
        using namespace Quzon;
        // The 32 is the header's 24 bytes plus the trailer's 8; 4 bytes of extension and 100 of
        // payload give 136. The trailer repeats this number.
        const auto length = static_cast<std::uint32_t>(32 + extension.size() + payload.size());
        std::vector<std::uint8_t> frame(24);
        std::ranges::copy(Qzav::kHeaderMagic, frame.begin());
        frame[Qzav::At::Kind] = kind;
        frame[Qzav::At::SubKind] = subKind;
        Infra::putLe(&frame[Qzav::At::Number], number);
        Infra::putLe(&frame[Qzav::At::TotalLength], length);
        Infra::putLe(&frame[Qzav::At::DateTime], time);
        Infra::putLe(&frame[Qzav::At::TimeStamp], timeStamp);
        frame[Qzav::At::ExtensionLength] = static_cast<std::uint8_t>(extension.size());
        // Comes after the other header fields are set, because the sum is taken from the header as
        // it stands.
        frame[Qzav::At::HeaderSum] = Qzav::headerSum(frame.data());
        frame.insert(frame.end(), extension.begin(), extension.end());
        frame.insert(frame.end(), payload.begin(), payload.end());
        frame.insert(frame.end(), Qzav::kTrailerMagic.begin(), Qzav::kTrailerMagic.end());
        frame.resize(frame.size() + 4);
        Infra::putLe(&frame[frame.size() - 4], length);
        return frame;
    }
};
