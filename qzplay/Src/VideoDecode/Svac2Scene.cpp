#include "qzplay/Src/VideoDecode/Svac2Scene.h"

#include <algorithm>
#include <span>

namespace qzplay {

using Reader = codecs::svac::BitReader;

namespace {

using Analysis = decltype(Svac2ExtensionRecord::analysis);

template <typename T>
void read(Reader& reader, int bits, T& to) {
    to = static_cast<T>(reader.read(bits));
}
template <typename T, std::size_t kSize>
void read(Reader& reader, int bits, T (&to)[kSize]) {
    for (T& part : to) read(reader, bits, part);
}

// All bytes are read, as many as fit are kept.
template <typename T, std::size_t kSize>
void readBytes(Reader& reader, std::size_t count, T (&to)[kSize]) {
    std::fill_n(to, kSize, T{});
    for (std::size_t i = 0; i < count && reader.hasMore(); ++i) {
        const auto byte = static_cast<T>(reader.read(8));
        if (i < kSize) to[i] = byte;
    }
}

void align(Reader& reader, std::size_t begin) {
    const std::size_t bits = (reader.at() - begin) % 8;
    if (bits != 0) reader.read(static_cast<int>(8 - bits));
}

void readTime(Reader& reader, decltype(Svac2ExtensionRecord::time)& time) {
    time = {};
    read(reader, 8, time.id);
    read(reader, 5, time.hour);
    read(reader, 6, time.minute);
    read(reader, 6, time.second);
    read(reader, 14, time.fraction);
    if (!reader.readBit()) return;
    time.year = 2000 + static_cast<int>(reader.read(7));
    read(reader, 4, time.month);
    read(reader, 5, time.day);
}

void readPosition(Reader& reader, decltype(Svac2ExtensionRecord::position)& position) {
    read(reader, 8, position.id);
    for (auto& place : position.places) {
        read(reader, 1, place.sign);
        read(reader, 8, place.degrees);
        read(reader, 20, place.fraction);
    }
    const int height = static_cast<int>(reader.read(15));
    position.height = static_cast<std::int16_t>(height >= 1 << 14 ? height - (1 << 15) : height);
    read(reader, 8, position.speed);
    read(reader, 9, position.direction);
    read(reader, 6, position.last);
}

void readText(Reader& reader, decltype(Svac2ExtensionRecord::text)& text) {
    read(reader, 8, text.fields);
    const std::size_t length = reader.read(8);
    read(reader, 24, text.value);
    readBytes(reader, length, text.text);
    text.text[sizeof text.text - 1] = 0;
    text.length = static_cast<unsigned char>(std::min(length, sizeof text.text - 1));
}

// --- Analysis items that are taken apart

void readSummary(Reader& reader, decltype(Analysis::summary)& summary) {
    read(reader, 16, summary.values);
    read(reader, 32, summary.number);
    constexpr int kBits[] = {8, 2, 4, 8, 2};
    for (std::size_t i = 0; i < std::size(kBits); ++i) read(reader, kBits[i], summary.flags[i]);
}

// Counts are bytes: there is room for all entries.
template <typename List, typename ReadEntry>
void readEntries(Reader& reader, int count, List& list, ReadEntry readEntry) {
    list.count = 0;
    while (list.count < count && reader.hasMore()) readEntry(list.entries[list.count++] = {});
}

void readObjects(Reader& reader, decltype(Analysis::objects)& objects) {
    const std::size_t begin = reader.at();
    const int count = static_cast<int>(reader.read(8));
    const bool hasMotion = reader.readBit();
    readEntries(reader, count, objects, [&](auto& object) {
        constexpr int kDetailed = 3;
        read(reader, 16, object.values);
        read(reader, 8, object.id);
        read(reader, 3, object.kind);
        if (object.kind == kDetailed) {
            read(reader, 3, object.details[0]);
            read(reader, 8, object.details[1]);
        }
        if (!hasMotion) return;
        constexpr int kBits[] = {16, 9, 16, 16};
        for (std::size_t i = 0; i < std::size(kBits); ++i) read(reader, kBits[i], object.motion[i]);
    });
    align(reader, begin);
}

void readTexts(Reader& reader, VEXO_SCENE2_TEXTS& texts) {
    const int count = static_cast<int>(reader.read(8));
    readEntries(reader, count, texts, [&](auto& entry) {
        read(reader, 16, entry.id);
        read(reader, 8, entry.length);
        readBytes(reader, entry.length, entry.text);
    });
}

void readNumbers(Reader& reader, decltype(Analysis::numbers)& numbers) {
    const int count = static_cast<int>(reader.read(8));
    readEntries(reader, count, numbers, [&](auto& entry) {
        read(reader, 16, entry.id);
        read(reader, 8, entry.value);
    });
}

void readCounters(Reader& reader, decltype(Analysis::counters)& counters) {
    const std::size_t begin = reader.at();
    const int count = static_cast<int>(reader.read(8));
    const bool hasFlags = reader.readBit();
    readEntries(reader, count, counters, [&](auto& entry) {
        read(reader, 4, entry.flags[0]);
        read(reader, 2, entry.flags[1]);
        read(reader, 32, entry.values);
        if (!hasFlags) return;
        read(reader, 1, entry.flags[2]);
        read(reader, 1, entry.flags[3]);
    });
    align(reader, begin);
}

void readRegions(Reader& reader, VEXO_SCENE2_REGIONS& regions) {
    const int count = static_cast<int>(reader.read(8));
    readEntries(reader, count, regions, [&](auto& entry) {
        read(reader, 2, entry.flags[0]);
        read(reader, 2, entry.flags[1]);
        read(reader, 4, entry.flags[2]);
        read(reader, 16, entry.values);
    });
}

void readVehicle(Reader& reader, decltype(Analysis::vehicle)& vehicle) {
    read(reader, 32, vehicle.numbers);
    read(reader, 16, vehicle.values);
    for (std::size_t i = 0; i < std::size(vehicle.flags); ++i) read(reader, i < 5 ? 2 : 8, vehicle.flags[i]);
    read(reader, 16, vehicle.more);
    read(reader, 6, vehicle.last);
}

void readItem(Reader& reader, int type, Analysis& analysis) {
    analysis.types |= 1u << (type - 1);
    switch (type) {
        case 1:
            return readSummary(reader, analysis.summary);
        case 2:
            return readObjects(reader, analysis.objects);
        case 3:
        case 4:
            return readTexts(reader, analysis.texts[type - 3]);
        case 5:
            return readNumbers(reader, analysis.numbers);
        case 6:
            return readCounters(reader, analysis.counters);
        case 13:
            return readVehicle(reader, analysis.vehicle);
        default:
            return readRegions(reader, analysis.regions[type - 7]);
    }
}

void readAnalysis(Reader& reader, Analysis& analysis) {
    constexpr int kTypes = 13;
    read(reader, 16, analysis.id);
    for (auto& time : analysis.times) read(reader, 8, time);
    const std::size_t begin = reader.at();
    analysis.itemCount = 0;
    const int count = static_cast<int>(reader.read(6));
    while (analysis.itemCount < count && reader.hasMore()) {
        auto& item = analysis.items[analysis.itemCount++];
        read(reader, 8, item.type);
        read(reader, 2, item.form);
        read(reader, 16, item.length);
        if (item.form == 1 && item.type >= 1 && item.type <= kTypes) {
            readItem(reader, item.type, analysis);
        } else {
            readBytes(reader, item.length, item.bytes);
        }
    }
    align(reader, begin);
}

}  // namespace

void CSvac2Scene::readScene(Reader& reader) {
    Svac2ExtensionRecord& data = *data_;
    while (reader.hasMore()) {
        switch (reader.read(8)) {
            case 4:
                readTime(reader, data.time);
                data.kinds |= VEXO_SCENE2_TIME;
                break;
            case 16:
                readPosition(reader, data.position);
                data.kinds |= VEXO_SCENE2_POSITION;
                break;
            case 17:
                readAnalysis(reader, data.analysis);
                data.kinds |= VEXO_SCENE2_ANALYSIS;
                break;
            case 18:
                readText(reader, data.text);
                data.kinds |= VEXO_SCENE2_TEXT;
                break;
            default:
                return;
        }
    }
}

}  // namespace qzplay
