/*
 * Reads the records that come beside a coded picture out of a bit stream and into data_. readScene
 * takes the type byte and passes control to the reader of that type, which must leave the stream
 * right behind its record, or the next type byte would be read from the wrong place. The bits in
 * kinds tell which parts were met since Clear. Clear resets just the masks and some counts, so
 * other fields can hold older values and mean nothing without their bit.
 */
#include "qzplay/Src/VideoDecode/SvacScene.h"

#include <algorithm>
#include <iterator>
#include <span>

namespace qzplay {

using Reader = codecs::svac::BitReader;

namespace {

int Number(Reader& reader, int bits) { return static_cast<int>(reader.read(bits)); }

void ReadBytes(Reader& reader, std::span<unsigned char> to) {
    for (unsigned char& byte : to) byte = static_cast<unsigned char>(reader.read(8));
}

// A record tells how long it is: what it has beyond the fields known here is stepped over.
void GoTo(Reader& reader, std::size_t bit) {
    // Goes in steps of at most 32 bits: 70 bits take 32, 32 and 6. It stops where the data ends,
    // and never goes back if the reader is already past the place.
    while (reader.at() < bit && reader.hasMore())
        reader.read(static_cast<int>(std::min<std::size_t>(bit - reader.at(), 32)));
}

void SkipList(Reader& reader, int bitsOfCount, int bitsOfEntry) {
    reader.read(32);
    // The count shares a byte with unused bits. With 4 bits of count and entries of 32 bits, a
    // count of 3 steps over 96 bits.
    const int count = Number(reader, bitsOfCount);
    reader.read(8 - bitsOfCount);
    GoTo(reader, reader.at() + static_cast<std::size_t>(count * bitsOfEntry));
}

void SkipTexts(Reader& reader) {
    reader.read(32);
    const int count = Number(reader, 4);
    reader.read(4);
    // Each text has a length byte of its own, so they can't be stepped over in one go.
    for (int i = 0; i < count; ++i) {
        const std::size_t length = reader.read(8);
        GoTo(reader, reader.at() + 8 * length);
    }
}

}  // namespace

// A byte with the highest bit alone ends the records, and the unit with them: it is the stop bit, too.
void CSvacScene::readScene(Reader& reader) {
    while (reader.hasMore()) {
        switch (reader.read(8)) {
            case 1:
                ReadTime(reader);
                break;
            case 2:
                SkipTexts(reader);
                break;
            case 3:
                SkipList(reader, 4, 32);
                break;
            case 4:
                SkipList(reader, 6, 24);
                break;
            case 9:
                ReadPerimeter(reader);
                break;
            case 0x81:
                ReadCard(reader);
                break;
            case 0x82:
                ReadBlock(reader);
                break;
            case 0x83:
                ReadPlate(reader);
                break;
            case 0x87:
                ReadAddresses(reader);
                break;
            default:
                // An unknown type ends the reading as well, since nothing tells how long its
                // record is.
                return;
        }
    }
}

void CSvacScene::ReadTime(Reader& reader) {
    reader.read(32);
    auto& time = data_.time;
    time.hour = Number(reader, 5);
    time.minute = Number(reader, 6);
    time.second = Number(reader, 6);
    time.fraction = Number(reader, 14);
    // Zero means that no date came, and month and day then keep older values. With the date the
    // record has 11 bytes behind its type, without it 9, so it ends on a whole byte either way.
    time.year = 0;
    if (reader.readBit()) {
        time.year = 2000 + Number(reader, 7);
        time.month = Number(reader, 4);
        time.day = Number(reader, 5);
    }
    time.last = Number(reader, 8);
    data_.kinds |= VEXO_SCENE_TIME;
}

void CSvacScene::ReadPlate(Reader& reader) {
    constexpr std::uint32_t kPlate = 5;
    // The length does not count the byte that follows it, hence the 8 more bits: a length of 20
    // ends 168 bits behind the length byte.
    const std::size_t length = reader.read(8), end = reader.at() + 8 + 8 * length;
    if (reader.read(8) == kPlate && data_.plateCount < static_cast<int>(std::size(data_.plates))) {
        ReadBytes(reader, data_.plates[data_.plateCount]);
        // An entry cut short is not counted, and its slot is used again. When the array is full,
        // the record is just stepped over.
        if (!reader.isOverrun()) ++data_.plateCount;
        data_.kinds |= VEXO_SCENE_PLATE;
    }
    GoTo(reader, end);
}

void CSvacScene::ReadCard(Reader& reader) {
    constexpr std::size_t kTold = 164;
    const std::size_t length = reader.read(8), end = reader.at() + 8 + 8 * length;
    if (reader.read(8) == 0 && data_.cardCount < static_cast<int>(std::size(data_.cards))) {
        // Only the first 164 bytes of the entry are written here.
        ReadBytes(reader, std::span(data_.cards[data_.cardCount]).first(kTold));
        if (!reader.isOverrun()) ++data_.cardCount;
        data_.kinds |= VEXO_SCENE_CARD;
    }
    GoTo(reader, end);
}

void CSvacScene::ReadBlock(Reader& reader) {
    constexpr std::uint32_t kFirst = 0x20;
    // Here the length includes the byte that follows it, unlike in ReadPlate and ReadCard.
    const std::size_t length = reader.read(8), end = reader.at() + 8 * length;
    // Unsigned on purpose: 0x22 gives slot 2, while 0x1F wraps to a huge number and fails the
    // check against the array's size.
    const std::uint32_t which = reader.read(8) - kFirst;
    reader.read(32);  // three bytes and one more
    VEXO_SCENE_BLOCK_DATA block{};
    block.value = static_cast<std::uint16_t>(reader.read(16));
    reader.read(16);
    const std::uint32_t count = reader.read(8);
    reader.read(24);
    ReadBytes(reader, std::span(block.bytes).first(count));
    // The block is built aside and copied only when complete, so one cut short does not replace an
    // earlier one. Slot 2 sets the value 4 in blockMask.
    if (which < std::size(data_.blocks) && !reader.isOverrun()) {
        data_.blocks[which] = block;
        data_.blockMask |= 1u << which;
        data_.kinds |= VEXO_SCENE_BLOCK;
    }
    GoTo(reader, end);
}

void CSvacScene::ReadPerimeter(Reader& reader) {
    const std::size_t begin = reader.at(), length = reader.read(16);
    auto& perimeter = data_.perimeter;
    int* field = perimeter.fields;
    for (const int bits : {8, 8, 3}) *field++ = Number(reader, bits);
    const int width = Number(reader, 5);  // of coordinates
    // A width outside 1 to 25 reads no bits and gives 0 for each coordinate.
    const auto coordinate = [&] { return width > 0 && width <= 25 ? Number(reader, width) : 0; };
    for (int i = 0; i < 4; ++i) *field++ = coordinate();
    *field = Number(reader, 4);
    const int count = reader.readUnsigned();
    // Clear does not reset this count, so each record starts its own list and replaces the one
    // before.
    perimeter.ruleCount = 0;
    // The count comes from the stream. Stopping at an overrun keeps a huge one from running on.
    for (int i = 0; i < count && !reader.isOverrun(); ++i) {
        // Values in braces are evaluated from left to right, so they are read in the order
        // written. A plain function call would not promise that. Rules beyond the array are read
        // as well, but not kept.
        const int rule[] = {reader.readUnsigned(), coordinate(),          coordinate(),
                            reader.readUnsigned(), reader.readUnsigned(), Number(reader, 1),
                            Number(reader, 5),     Number(reader, 1),     Number(reader, 3),
                            Number(reader, 1),     Number(reader, 2)};
        if (i < static_cast<int>(std::size(perimeter.rules)))
            std::ranges::copy(rule, perimeter.rules[perimeter.ruleCount++]);
    }
    data_.kinds |= VEXO_SCENE_PERIMETER;
    // This length counts words of 32 bits from its own first bit: 5 ends 160 bits behind begin.
    GoTo(reader, begin + 32 * length);
}

void CSvacScene::ReadAddresses(Reader& reader) {
    constexpr std::uint32_t kLastKind = 3;
    const std::size_t length = reader.read(8), end = reader.at() + 8 * length;
    if (reader.read(8) <= kLastKind) {
        // One byte of the length is the kind, and each entry takes eight: a length of 17 gives
        // two. Zero is caught first, because length - 1 would wrap to a huge number.
        for (std::size_t i = 0; i < (length > 0 ? (length - 1) / 8 : 0); ++i) {
            if (data_.addressCount == static_cast<int>(std::size(data_.addresses))) break;
            VEXO_SCENE_ADDRESS& entry = data_.addresses[data_.addressCount];
            ReadBytes(reader, entry.address);
            entry.value = static_cast<std::uint16_t>(reader.read(16));
            if (reader.isOverrun()) break;
            ++data_.addressCount;
        }
        data_.kinds |= VEXO_SCENE_WIFI;
    }
    GoTo(reader, end);
}

}  // namespace qzplay
