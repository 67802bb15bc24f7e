/*
 * Takes the extension data of an SVAC2 stream apart, bit by bit, into one Svac2ExtensionRecord.
 * readScene reads a type byte, calls the function for that type and sets its bit in kinds. The
 * functions share one reader and have no way back, so the order and width of their reads are the
 * format itself: one wrong width shifts all that follows. Lists stop early when the data end, and
 * their counts then tell how many entries were begun.
 */
#include "qzplay/Src/VideoDecode/Svac2Scene.h"

#include <algorithm>
#include <span>

namespace qzplay {

using Reader = codecs::svac::BitReader;

namespace {

using Analysis = decltype(Svac2ExtensionRecord::analysis);

template <typename T>
void Read(Reader& reader, int bits, T& to) {
    to = static_cast<T>(reader.read(bits));
}
// Each element takes the given number of bits, so four elements of 16 bits take 64. Arrays of
// arrays are resolved by calling itself.
template <typename T, std::size_t kSize>
void Read(Reader& reader, int bits, T (&to)[kSize]) {
    for (T& part : to) Read(reader, bits, part);
}

// All bytes are read, as many as fit are kept.
template <typename T, std::size_t kSize>
void ReadBytes(Reader& reader, std::size_t count, T (&to)[kSize]) {
    // Cleared first, so that short data leave zeros and nothing of an earlier text. Bytes beyond
    // the room are still read, because the next field begins after them.
    std::fill_n(to, kSize, T{});
    for (std::size_t i = 0; i < count && reader.hasMore(); ++i) {
        const auto byte = static_cast<T>(reader.read(8));
        if (i < kSize) to[i] = byte;
    }
}

// Counts from the start of the structure, not of the stream, as items need not begin on a byte of
// the stream. From 5 to 26 are 21 bits, 5 over two bytes, so 3 more are skipped.
void Align(Reader& reader, std::size_t begin) {
    const std::size_t bits = (reader.at() - begin) % 8;
    if (bits != 0) reader.read(static_cast<int>(8 - bits));
}

void ReadTime(Reader& reader, decltype(Svac2ExtensionRecord::time)& time) {
    time = {};
    Read(reader, 8, time.id);
    Read(reader, 5, time.hour);
    Read(reader, 6, time.minute);
    Read(reader, 6, time.second);
    Read(reader, 14, time.fraction);
    // Up to and including this bit the time takes 40 bits; the date adds 16, so both forms fill
    // whole bytes. Without a date its fields stay zero from the reset above.
    if (!reader.readBit()) return;
    time.year = 2000 + static_cast<int>(reader.read(7));
    Read(reader, 4, time.month);
    Read(reader, 5, time.day);
}

void ReadPosition(Reader& reader, decltype(Svac2ExtensionRecord::position)& position) {
    Read(reader, 8, position.id);
    for (auto& place : position.places) {
        Read(reader, 1, place.sign);
        Read(reader, 8, place.degrees);
        Read(reader, 20, place.fraction);
    }
    const int height = static_cast<int>(reader.read(15));
    // The 15 bits are a signed number in two's complement: 16383 stays, 16384 becomes -16384 and
    // 32767 becomes -1.
    position.height = static_cast<std::int16_t>(height >= 1 << 14 ? height - (1 << 15) : height);
    Read(reader, 8, position.speed);
    Read(reader, 9, position.direction);
    Read(reader, 6, position.last);
}

void ReadText(Reader& reader, decltype(Svac2ExtensionRecord::text)& text) {
    Read(reader, 8, text.fields);
    const std::size_t length = reader.read(8);
    Read(reader, 24, text.value);
    ReadBytes(reader, length, text.text);
    // The last byte is kept for the closing zero, so the stored length is at most one less than
    // the room, even if more was coded.
    text.text[sizeof text.text - 1] = 0;
    text.length = static_cast<unsigned char>(std::min(length, sizeof text.text - 1));
}

// --- Analysis items that are taken apart

void ReadSummary(Reader& reader, decltype(Analysis::summary)& summary) {
    Read(reader, 16, summary.values);
    Read(reader, 32, summary.number);
    // These add up to 24 bits, so the summary ends on a whole byte and needs no Align.
    constexpr int kBits[] = {8, 2, 4, 8, 2};
    for (std::size_t i = 0; i < std::size(kBits); ++i) Read(reader, kBits[i], summary.flags[i]);
}

// Counts are bytes: there is room for all entries.
template <typename List, typename ReadEntry>
void ReadEntries(Reader& reader, int count, List& list, ReadEntry readEntry) {
    // An entry is counted and reset before it is read, so one that is cut short is still in the
    // list, with nothing left over from an earlier frame.
    list.count = 0;
    while (list.count < count && reader.hasMore()) readEntry(list.entries[list.count++] = {});
}

void ReadObjects(Reader& reader, decltype(Analysis::objects)& objects) {
    const std::size_t begin = reader.at();
    const int count = static_cast<int>(reader.read(8));
    // One bit for the whole list: either all objects carry motion or none does. With the count it
    // makes a header of 9 bits, which is why the list is aligned at its end.
    const bool hasMotion = reader.readBit();
    ReadEntries(reader, count, objects, [&](auto& object) {
        constexpr int kDetailed = 3;
        Read(reader, 16, object.values);
        Read(reader, 8, object.id);
        Read(reader, 3, object.kind);
        // Only this kind has the 11 bits of details; for other kinds they stay zero and the motion
        // follows at once.
        if (object.kind == kDetailed) {
            Read(reader, 3, object.details[0]);
            Read(reader, 8, object.details[1]);
        }
        if (!hasMotion) return;
        constexpr int kBits[] = {16, 9, 16, 16};
        for (std::size_t i = 0; i < std::size(kBits); ++i) Read(reader, kBits[i], object.motion[i]);
    });
    Align(reader, begin);
}

void ReadTexts(Reader& reader, VEXO_SCENE2_TEXTS& texts) {
    const int count = static_cast<int>(reader.read(8));
    ReadEntries(reader, count, texts, [&](auto& entry) {
        Read(reader, 16, entry.id);
        Read(reader, 8, entry.length);
        ReadBytes(reader, entry.length, entry.text);
    });
}

void ReadNumbers(Reader& reader, decltype(Analysis::numbers)& numbers) {
    const int count = static_cast<int>(reader.read(8));
    ReadEntries(reader, count, numbers, [&](auto& entry) {
        Read(reader, 16, entry.id);
        Read(reader, 8, entry.value);
    });
}

void ReadCounters(Reader& reader, decltype(Analysis::counters)& counters) {
    const std::size_t begin = reader.at();
    const int count = static_cast<int>(reader.read(8));
    const bool hasFlags = reader.readBit();
    ReadEntries(reader, count, counters, [&](auto& entry) {
        Read(reader, 4, entry.flags[0]);
        Read(reader, 2, entry.flags[1]);
        Read(reader, 32, entry.values);
        // The last two flags are there for all entries or for none, as the bit in the header says.
        if (!hasFlags) return;
        Read(reader, 1, entry.flags[2]);
        Read(reader, 1, entry.flags[3]);
    });
    Align(reader, begin);
}

void ReadRegions(Reader& reader, VEXO_SCENE2_REGIONS& regions) {
    const int count = static_cast<int>(reader.read(8));
    ReadEntries(reader, count, regions, [&](auto& entry) {
        // The three flags share one byte, so regions need no Align.
        Read(reader, 2, entry.flags[0]);
        Read(reader, 2, entry.flags[1]);
        Read(reader, 4, entry.flags[2]);
        Read(reader, 16, entry.values);
    });
}

void ReadVehicle(Reader& reader, decltype(Analysis::vehicle)& vehicle) {
    Read(reader, 32, vehicle.numbers);
    Read(reader, 16, vehicle.values);
    // The first five flags take 10 bits, which the 6 bits of the last field fill up to two bytes.
    for (std::size_t i = 0; i < std::size(vehicle.flags); ++i) Read(reader, i < 5 ? 2 : 8, vehicle.flags[i]);
    Read(reader, 16, vehicle.more);
    Read(reader, 6, vehicle.last);
}

// The type must be from 1 to 13, which ReadAnalysis checks: it is used as a shift and as an index.
// Type 13 sets bit 12 (4096), types 3 and 4 go to texts 0 and 1, and the default takes 7 to 12 as
// regions 0 to 5.
void ReadItem(Reader& reader, int type, Analysis& analysis) {
    analysis.types |= 1u << (type - 1);
    switch (type) {
        case 1:
            return ReadSummary(reader, analysis.summary);
        case 2:
            return ReadObjects(reader, analysis.objects);
        case 3:
        case 4:
            return ReadTexts(reader, analysis.texts[type - 3]);
        case 5:
            return ReadNumbers(reader, analysis.numbers);
        case 6:
            return ReadCounters(reader, analysis.counters);
        case 13:
            return ReadVehicle(reader, analysis.vehicle);
        default:
            return ReadRegions(reader, analysis.regions[type - 7]);
    }
}

void ReadAnalysis(Reader& reader, Analysis& analysis) {
    constexpr int kTypes = 13;
    Read(reader, 16, analysis.id);
    for (auto& time : analysis.times) Read(reader, 8, time);
    const std::size_t begin = reader.at();
    analysis.itemCount = 0;
    const int count = static_cast<int>(reader.read(6));
    while (analysis.itemCount < count && reader.hasMore()) {
        auto& item = analysis.items[analysis.itemCount++];
        Read(reader, 8, item.type);
        Read(reader, 2, item.form);
        Read(reader, 16, item.length);
        // Other forms and types are kept as raw bytes by their length. An item that is taken apart
        // does not use its length to find the end, so its function has to read exactly the bits of
        // the item.
        if (item.form == 1 && item.type >= 1 && item.type <= kTypes) {
            ReadItem(reader, item.type, analysis);
        } else {
            ReadBytes(reader, item.length, item.bytes);
        }
    }
    Align(reader, begin);
}

}  // namespace

// Adds to the record without clearing it, so several calls for one frame collect their kinds until
// Clear. A second block of the same kind replaces the first.
void CSvac2Scene::readScene(Reader& reader) {
    Svac2ExtensionRecord& data = *data_;
    while (reader.hasMore()) {
        switch (reader.read(8)) {
            case 4:
                ReadTime(reader, data.time);
                data.kinds |= VEXO_SCENE2_TIME;
                break;
            case 16:
                ReadPosition(reader, data.position);
                data.kinds |= VEXO_SCENE2_POSITION;
                break;
            case 17:
                ReadAnalysis(reader, data.analysis);
                data.kinds |= VEXO_SCENE2_ANALYSIS;
                break;
            case 18:
                ReadText(reader, data.text);
                data.kinds |= VEXO_SCENE2_TEXT;
                break;
            // An unknown type carries no length that could be skipped here, so the rest is left
            // unread.
            default:
                return;
        }
    }
}

}  // namespace qzplay
