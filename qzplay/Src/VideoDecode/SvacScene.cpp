#include "qzplay/Src/VideoDecode/SvacScene.h"

#include <algorithm>
#include <iterator>
#include <span>

namespace qzplay {

using Reader = codecs::svac::BitReader;

namespace {

int number(Reader& reader, int bits) { return static_cast<int>(reader.read(bits)); }

void readBytes(Reader& reader, std::span<unsigned char> to) {
    for (unsigned char& byte : to) byte = static_cast<unsigned char>(reader.read(8));
}

// A record tells how long it is: what it has beyond the fields known here is stepped over.
void goTo(Reader& reader, std::size_t bit) {
    while (reader.at() < bit && reader.hasMore())
        reader.read(static_cast<int>(std::min<std::size_t>(bit - reader.at(), 32)));
}

void skipList(Reader& reader, int bitsOfCount, int bitsOfEntry) {
    reader.read(32);
    const int count = number(reader, bitsOfCount);
    reader.read(8 - bitsOfCount);
    goTo(reader, reader.at() + static_cast<std::size_t>(count * bitsOfEntry));
}

void skipTexts(Reader& reader) {
    reader.read(32);
    const int count = number(reader, 4);
    reader.read(4);
    for (int i = 0; i < count; ++i) {
        const std::size_t length = reader.read(8);
        goTo(reader, reader.at() + 8 * length);
    }
}

}  // namespace

// A byte with the highest bit alone ends the records, and the unit with them: it is the stop bit, too.
void CSvacScene::readScene(Reader& reader) {
    while (reader.hasMore()) {
        switch (reader.read(8)) {
            case 1:
                readTime(reader);
                break;
            case 2:
                skipTexts(reader);
                break;
            case 3:
                skipList(reader, 4, 32);
                break;
            case 4:
                skipList(reader, 6, 24);
                break;
            case 9:
                readPerimeter(reader);
                break;
            case 0x81:
                readCard(reader);
                break;
            case 0x82:
                readBlock(reader);
                break;
            case 0x83:
                readPlate(reader);
                break;
            case 0x87:
                readAddresses(reader);
                break;
            default:
                return;
        }
    }
}

void CSvacScene::readTime(Reader& reader) {
    reader.read(32);
    auto& time = data_.time;
    time.hour = number(reader, 5);
    time.minute = number(reader, 6);
    time.second = number(reader, 6);
    time.fraction = number(reader, 14);
    time.year = 0;
    if (reader.readBit()) {
        time.year = 2000 + number(reader, 7);
        time.month = number(reader, 4);
        time.day = number(reader, 5);
    }
    time.last = number(reader, 8);
    data_.kinds |= VEXO_SCENE_TIME;
}

void CSvacScene::readPlate(Reader& reader) {
    constexpr std::uint32_t kPlate = 5;
    const std::size_t length = reader.read(8), end = reader.at() + 8 + 8 * length;
    if (reader.read(8) == kPlate && data_.plateCount < static_cast<int>(std::size(data_.plates))) {
        readBytes(reader, data_.plates[data_.plateCount]);
        if (!reader.isOverrun()) ++data_.plateCount;
        data_.kinds |= VEXO_SCENE_PLATE;
    }
    goTo(reader, end);
}

void CSvacScene::readCard(Reader& reader) {
    constexpr std::size_t kTold = 164;
    const std::size_t length = reader.read(8), end = reader.at() + 8 + 8 * length;
    if (reader.read(8) == 0 && data_.cardCount < static_cast<int>(std::size(data_.cards))) {
        readBytes(reader, std::span(data_.cards[data_.cardCount]).first(kTold));
        if (!reader.isOverrun()) ++data_.cardCount;
        data_.kinds |= VEXO_SCENE_CARD;
    }
    goTo(reader, end);
}

void CSvacScene::readBlock(Reader& reader) {
    constexpr std::uint32_t kFirst = 0x20;
    const std::size_t length = reader.read(8), end = reader.at() + 8 * length;
    const std::uint32_t which = reader.read(8) - kFirst;
    reader.read(32);  // three bytes and one more
    VEXO_SCENE_BLOCK_DATA block{};
    block.value = static_cast<std::uint16_t>(reader.read(16));
    reader.read(16);
    const std::uint32_t count = reader.read(8);
    reader.read(24);
    readBytes(reader, std::span(block.bytes).first(count));
    if (which < std::size(data_.blocks) && !reader.isOverrun()) {
        data_.blocks[which] = block;
        data_.blockMask |= 1u << which;
        data_.kinds |= VEXO_SCENE_BLOCK;
    }
    goTo(reader, end);
}

void CSvacScene::readPerimeter(Reader& reader) {
    const std::size_t begin = reader.at(), length = reader.read(16);
    auto& perimeter = data_.perimeter;
    int* field = perimeter.fields;
    for (const int bits : {8, 8, 3}) *field++ = number(reader, bits);
    const int width = number(reader, 5);  // of coordinates
    const auto coordinate = [&] { return width > 0 && width <= 25 ? number(reader, width) : 0; };
    for (int i = 0; i < 4; ++i) *field++ = coordinate();
    *field = number(reader, 4);
    const int count = reader.readUnsigned();
    perimeter.ruleCount = 0;
    for (int i = 0; i < count && !reader.isOverrun(); ++i) {
        const int rule[] = {reader.readUnsigned(), coordinate(),          coordinate(),
                            reader.readUnsigned(), reader.readUnsigned(), number(reader, 1),
                            number(reader, 5),     number(reader, 1),     number(reader, 3),
                            number(reader, 1),     number(reader, 2)};
        if (i < static_cast<int>(std::size(perimeter.rules)))
            std::ranges::copy(rule, perimeter.rules[perimeter.ruleCount++]);
    }
    data_.kinds |= VEXO_SCENE_PERIMETER;
    goTo(reader, begin + 32 * length);
}

void CSvacScene::readAddresses(Reader& reader) {
    constexpr std::uint32_t kLastKind = 3;
    const std::size_t length = reader.read(8), end = reader.at() + 8 * length;
    if (reader.read(8) <= kLastKind) {
        for (std::size_t i = 0; i < (length > 0 ? (length - 1) / 8 : 0); ++i) {
            if (data_.addressCount == static_cast<int>(std::size(data_.addresses))) break;
            VEXO_SCENE_ADDRESS& entry = data_.addresses[data_.addressCount];
            readBytes(reader, entry.address);
            entry.value = static_cast<std::uint16_t>(reader.read(16));
            if (reader.isOverrun()) break;
            ++data_.addressCount;
        }
        data_.kinds |= VEXO_SCENE_WIFI;
    }
    goTo(reader, end);
}

}  // namespace qzplay
