#include "streampackage/Src/rtppacket/RtpJpeg.h"

#include <algorithm>
#include <numeric>

#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"

namespace Quzon::StreamPackage {

namespace {

using Bytes = std::span<const std::uint8_t>;
using Infra::ByteReader;

enum : int { kFrame = 0xC0, kHuffman = 0xC4, kScan = 0xDA, kQuantisation = 0xDB, kRestart = 0xDD };

struct Component {
    int sampling = 0;
    std::size_t table = 0;
};

struct Segments {
    std::array<Bytes, 4> tables;
    std::uint8_t precision = 0;  // a bit for each of them
    int width = 0, height = 0;
    std::vector<Component> components;
    std::uint16_t restartInterval = 0;
    bool isKnown = true;  // receivers can make up the segments that aren't sent
};

void ReadQuantisation(ByteReader segment, Segments& to) {
    while (segment.left() > 0) {
        const int kind = segment.u8();
        const auto number = static_cast<std::size_t>(kind & 3);
        to.tables[number] = segment.take(kind >> 4 ? 128 : 64);
        if (kind >> 4) to.precision = static_cast<std::uint8_t>(to.precision | 1 << number);
        to.isKnown = to.isKnown && segment.ok();
    }
}

// The tables that every receiver has, each with its number, by their checksums.
void ReadHuffman(ByteReader segment, Segments& to) {
    constexpr std::uint32_t kUsual[] = {0x13BC22C1, 0xBF876D00, 0x76431CC4, 0xDB3E692F};
    while (segment.left() > 0) {
        constexpr std::size_t kHead = 17;
        const Bytes rest = segment.rest();
        const Bytes counts = segment.take(kHead);
        if (counts.empty()) break;
        const std::size_t values = std::accumulate(counts.begin() + 1, counts.end(), std::size_t{0});
        segment.skip(values);
        if (!segment.ok() || std::ranges::count(kUsual, Infra::crc32(rest.first(kHead + values))) == 0)
            to.isKnown = false;
    }
}

void ReadFrame(ByteReader segment, Segments& to) {
    segment.skip(1);
    to.height = segment.be<std::uint16_t>();
    to.width = segment.be<std::uint16_t>();
    for (int count = segment.u8(); count > 0 && segment.ok(); --count) {
        segment.skip(1);
        const int sampling = segment.u8();
        to.components.push_back({sampling, segment.u8() & 3u});
    }
    to.isKnown = to.isKnown && segment.ok();
}

std::optional<RtpJpeg> Describe(const Segments& segments, Bytes scan) {
    constexpr int kWidest = 2040, kHalfAcross = 0x21, kHalfBoth = 0x22, kWhole = 0x11;
    const auto& parts = segments.components;
    if (!segments.isKnown || parts.size() != 3 || parts[1].sampling != kWhole ||
        parts[2].sampling != kWhole || parts[1].table != parts[2].table || segments.width == 0 ||
        segments.width > kWidest || segments.height == 0 || segments.height > kWidest)
        return std::nullopt;
    if (parts[0].sampling != kHalfAcross && parts[0].sampling != kHalfBoth) return std::nullopt;
    RtpJpeg picture;
    const bool hasRestarts = segments.restartInterval > 0;
    picture.type = static_cast<std::uint8_t>((parts[0].sampling == kHalfBoth) + (hasRestarts ? 64 : 0));
    picture.width = static_cast<std::uint8_t>((segments.width + 7) / 8);
    picture.height = static_cast<std::uint8_t>((segments.height + 7) / 8);
    picture.restartInterval = segments.restartInterval;
    for (const int part : {0, 1}) {
        const std::size_t number = parts[static_cast<std::size_t>(part)].table;
        const Bytes table = segments.tables[number];
        if (table.empty()) return std::nullopt;
        picture.tables.insert(picture.tables.end(), table.begin(), table.end());
        if (segments.precision >> number & 1)
            picture.precision = static_cast<std::uint8_t>(picture.precision | 1 << part);
    }
    picture.scan = scan;
    return picture;
}

}  // namespace

std::optional<RtpJpeg> ReadRtpJpeg(Bytes picture) {
    ByteReader reader(picture);
    Segments segments;
    while (reader.ok()) {
        if (reader.u8() != 0xFF) continue;
        std::uint8_t marker = 0xFF;
        while (marker == 0xFF && reader.ok()) marker = reader.u8();
        if (marker < kFrame || (marker >= 0xD0 && marker <= 0xD8)) continue;  // without a segment
        const std::size_t length = reader.be<std::uint16_t>();
        if (length < 2) return std::nullopt;
        const ByteReader segment(reader.take(length - 2));
        if (!reader.ok()) return std::nullopt;
        if (marker == kQuantisation) ReadQuantisation(segment, segments);
        if (marker == kHuffman) ReadHuffman(segment, segments);
        if (marker == kFrame) ReadFrame(segment, segments);
        if (marker == kRestart) segments.restartInterval = ByteReader(segment).be<std::uint16_t>();
        if (marker == kScan) return Describe(segments, reader.rest());
    }
    return std::nullopt;
}

}  // namespace Quzon::StreamPackage
