/*
 * Builds byte streams in the layouts of various recorders out of the pieces of a clip. Builders
 * make their headers with Block, put them before the picture and sound bytes and return the whole
 * stream. Some go through wrap, which writes one header for each piece; others cut pieces up with
 * wrapPieces, split them into units with unitsOf, or nest a frame of another layout in their own.
 * kFormats ties each builder to its number and traits, and all() hands that table out.
 */
#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"

#include <algorithm>
#include <string_view>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"

namespace VendorStreams {

namespace {

using namespace Quzon;
using namespace std::string_view_literals;

// Bytes of a fixed length, written at their places; the others are zero.
struct Block {
    explicit Block(std::size_t length) : bytes(length) {}
    // Here at() checks just the first position, so the whole text must fit before the end of the
    // block. Setters return the block itself so that calls chain; the lambdas below return it by
    // value, which copies it before the temporary dies.
    Block& text(std::size_t at, std::string_view value) {
        std::ranges::copy(value, &bytes.at(at));
        return *this;
    }
    Block& byte(std::size_t at, std::size_t value) { return le<std::uint8_t>(at, value); }
    Block& le16(std::size_t at, std::size_t value) { return le<std::uint16_t>(at, value); }
    Block& le32(std::size_t at, std::size_t value) { return le<std::uint32_t>(at, value); }
    Block& be16(std::size_t at, std::size_t value) { return be<std::uint16_t>(at, value); }
    Block& be32(std::size_t at, std::size_t value) { return be<std::uint32_t>(at, value); }

    Stream bytes;

private:
    template <typename T>
    Block& le(std::size_t at, std::size_t value) {
        // The cast keeps the low bits that fit T: 70000 written with le16 comes out as 4464, so
        // lengths must fit their field.
        Infra::putLe(&bytes.at(at), static_cast<T>(value));
        return *this;
    }
    template <typename T>
    Block& be(std::size_t at, std::size_t value) {
        Infra::putBe(&bytes.at(at), static_cast<T>(value));
        return *this;
    }
};

// The bytes must not lie in `to` itself, since insert may move its storage while reading them.
void add(Stream& to, std::span<const std::uint8_t> bytes) { to.insert(to.end(), bytes.begin(), bytes.end()); }
void add(Stream& to, const Block& block) { add(to, block.bytes); }

// A header before each piece, made with its number.
template <typename HeaderOf>
Stream wrap(std::span<const Piece> pieces, HeaderOf headerOf) {
    Stream all;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        add(all, headerOf(pieces[i], i));
        add(all, pieces[i].bytes);
    }
    return all;
}

Stream dali264(std::span<const Piece> pieces) {
    Stream all = wrap(pieces, [](const Piece& piece, std::size_t i) {
        // Byte 15 and the field at 16 turn over together after 25 pieces: piece 24 gets 96 and
        // 1'700'000'000, piece 25 gets 0 and 1'700'000'001.
        return Block(24)
            .be32(0, 0x55AAAA55)
            .byte(14, piece.isKey ? 0 : 1)
            .byte(15, i * 4 % 100)
            .be32(16, 1'700'000'000 + i / 25)
            .be32(20, piece.bytes.size());
    });
    constexpr auto kText = "DALI264"sv;
    all.insert(all.begin(), kText.begin(), kText.end());
    return all;
}

Stream daliMp4(std::span<const Piece> pieces) {
    Stream all = wrap(pieces, [](const Piece& piece, std::size_t) {
        // The length has 16 bits here, so a picture must stay below 65536 bytes.
        return Block(16).be32(0, 0x55AAAA55).byte(13, piece.isKey ? 0 : 1).be16(14, piece.bytes.size());
    });
    constexpr auto kText = "DALIMP4"sv;
    all.insert(all.begin(), kText.begin(), kText.end());
    return all;
}

Stream dvr(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t) {
        return Block(16).be32(0, piece.isKey ? 0x10000902 : 0x90000902).le32(4, piece.bytes.size());
    });
}

Stream hengYi(std::span<const Piece> pieces) {
    Stream all = Block(19).be32(0, 0x1C6).le16(10, 25).le16(12, 8000).bytes;
    add(all, wrap(pieces, [](const Piece& piece, std::size_t) {
            const int kind = piece.type == FrameType::Audio ? 8 : piece.isKey ? 1 : 2;
            // The length also counts the 4 header bytes behind its own field: 320 bytes of sound
            // are written as 324.
            return Block(22).be32(0, 0x1C7).byte(4, kind).le32(14, piece.bytes.size() + 4);
        }));
    return all;
}

Stream huangHe(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t i) {
        // The length counts the 32 header bytes from 12 on too, so 1000 bytes of picture give
        // 1032.
        return Block(44)
            .be32(0, piece.isKey ? 0x10B : 0x10E)
            .le32(4, piece.bytes.size() + 32)
            .le16(22, 320)
            .le16(24, 240)
            .le16(28, 25)
            .le32(36, 40 * i);
    });
}

Stream langChi(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t i) {
        const bool isSound = piece.type == FrameType::Audio;
        // With picture and sound taking turns, two pieces share 40: the first sound gets 20 and
        // the second picture, piece 2, gets 40.
        Block header = Block(28).be32(0, 0x1B3).le32(4, 20 * i).le32(12, isSound ? 16 : 0);
        return header.le32(isSound ? 24 : 20, piece.bytes.size());
    });
}

Stream langChiLong(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t i) {
        return Block(88)
            .be32(0, 0x1B3)
            .le32(4, 40 * i)
            .le32(20, piece.bytes.size())
            .text(28, "LAUNCHDIGITAL")
            .text(48, "H264")
            .le16(56, 320)
            .le16(58, 240);
    });
}

Stream lvff(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t i) {
        return Block(16).text(0, "00dc").le32(4, piece.bytes.size() + 8).le32(8, 40 * i).le16(14, 25);
    });
}

Stream mdvrx(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t) {
        // This header holds no length. Its size goes with the mark: 168 bytes for 00dc, 64 for
        // 01dc.
        return Block(piece.isKey ? 168 : 64).text(0, piece.isKey ? "00dc" : "01dc").text(4, "H264");
    });
}

Stream pu8000(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t) {
        const int kind = piece.type == FrameType::Audio ? 0 : piece.isKey ? 5 : 8;
        return Block(24).le32(0, 1).le32(4, 1).le32(16, piece.bytes.size()).byte(21, kind);
    });
}

Stream sanli(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t) {
        return Block(32).be32(0, 0x000D5354).le32(4, piece.bytes.size()).byte(15, 1);
    });
}

Stream tdwy(std::span<const Piece> pieces) {
    Stream all = wrap(pieces, [](const Piece& piece, std::size_t i) {
        if (piece.type == FrameType::Audio) return Block(4).be32(0, 0x0001A000);
        // The index counts sounds too, so i / 2 numbers the pictures: piece 4 is the third picture
        // and gets 3.
        return Block(32).be32(0, 2).le32(12, 1 + i / 2).le32(16, 20 * i).le32(20, piece.bytes.size());
    });
    add(all, Block(4).text(0, "FEOF"));
    return all;
}

Stream zwsj(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t) {
        return Block(8).text(0, piece.isKey ? "JVSI" : "JVSP").le32(4, piece.bytes.size());
    });
}

// Cut into pieces of so many bytes, without regard to what is in them.
template <typename HeaderOf>
Stream wrapPieces(const Stream& bytes, std::size_t longest, HeaderOf headerOf) {
    Stream all;
    // 3000 bytes with a longest of 1400 become 1400, 1400 and 200; input that fits in one cut is
    // first and last at once. Empty input gives nothing, and longest must not be 0, or the loop
    // would not advance.
    for (std::size_t at = 0; at < bytes.size(); at += longest) {
        const std::size_t length = std::min(longest, bytes.size() - at);
        add(all, headerOf(length, at == 0, at + length == bytes.size()));
        add(all, {&bytes[at], length});
    }
    return all;
}

// The units of an H.264 picture with the start codes that they have there.
std::vector<Stream> unitsOf(const Stream& picture) {
    std::vector<Stream> units;
    std::size_t at = 0;
    while (at < picture.size()) {
        // The search starts 4 bytes on, past this unit's own start code, so that it finds the next
        // one.
        std::size_t next = StreamParser::FindStartCode(picture, at + 4);
        // A zero before a three-byte code is part of a four-byte code: with the code found at 21
        // and a zero at 20, the next unit starts at 20. Otherwise that zero would stay at the tail
        // of this unit.
        if (next < picture.size() && picture[next - 1] == 0) --next;
        units.emplace_back(picture.begin() + static_cast<std::ptrdiff_t>(at),
                           picture.begin() + static_cast<std::ptrdiff_t>(next));
        at = next;
    }
    return units;
}

Stream h3c(std::span<const Piece> pieces) {
    Stream all;
    for (const Piece& piece : pieces)
        add(all, wrapPieces(piece.bytes, 1400, [&piece](std::size_t length, bool, bool isLast) {
                const bool isSound = piece.type == FrameType::Audio;
                // Each piece is cut by itself, so 3000 bytes give three packets, of which just the
                // third has 0x80 in byte 12.
                return Block(24)
                    .be32(0, 0x57130000)
                    .byte(12, isLast ? 0x80 : 0)
                    .byte(17, isSound ? 0 : 6)
                    .le16(18, length);
            }));
    return all;
}

Stream hbV30(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t i) {
        if (piece.type == FrameType::Audio)
            return Block(16).be32(0, 0x680062FF).le32(4, 16 | 1 << 19).le32(12, piece.bytes.size());
        Block header(piece.isKey ? 40 + 18 : 40);
        // The low half of the field at 4 holds the header's length, the bits from 16 on the kind:
        // 1 for key pictures, 2 for others, 8 for sound. The 58 bytes of a key picture's header
        // give 0x1003A.
        header.be32(0, 0x680062FF).le32(4, header.bytes.size() | (piece.isKey ? 1 : 2) << 16);
        header.le32(12, piece.bytes.size()).le32(16, 80 << 18).le32(20, 60 | 25 << 13).le32(24, 1 + i / 2);
        header.le32(32, 1'700'000'000 + i / 50);
        // Byte 7 is the top byte of the field at 4, so it has to be set after that field, which
        // would clear it. The 18 extra bytes state their own length at 40, and the text fills
        // their last four.
        if (piece.isKey) header.byte(7, 1).le32(40, 18).text(54, "Door");
        return header;
    });
}

// The two users of this header differ in the kind: 1 before the groups of hikGroup, 2 before those
// of programPack.
Block hikFile(int kind) {
    return Block(40).text(0, "IMKH").le16(8, kind).le16(12, 0x7111).byte(14, 1).byte(15, 16).le32(16, 8000);
}
Stream hikPrivate(std::span<const Piece> pieces) {
    Stream all = hikFile(1).bytes;
    for (const Piece& piece : pieces) add(all, hikGroup(piece));
    return all;
}

// Lengths of 32 bits behind a mark, with start codes or without.
Stream longN264(const Piece& piece, bool hasCodes) {
    Stream all = Block(8).be32(0, 0xFFFFFFFF).byte(4, piece.isKey ? 1 : 3).bytes;
    for (const Stream& unit : unitsOf(piece.bytes)) {
        // A unit has to begin with a start code: with 1 in its third byte the code has 3 bytes,
        // else 4. It is cut off here and, where wanted, written anew with 4.
        const std::size_t code = unit[2] == 1 ? 3 : 4;
        const Stream body(unit.begin() + static_cast<std::ptrdiff_t>(code), unit.end());
        // The length covers whatever follows it: a body of 10 bytes is written as 14 with a code
        // and as 10 without.
        add(all, Block(4).le32(0, body.size() + (hasCodes ? 4 : 0)));
        if (hasCodes) add(all, Block(4).be32(0, 1));
        add(all, body);
    }
    return all;
}
Stream starEx(std::span<const Piece> pieces) {
    Stream all;
    for (const Piece& piece : pieces) add(all, longN264(piece, true));
    return all;
}

Stream qzavFrame(const Piece& piece) {
    QzavBuilder frame{.kind = piece.isKey ? Qzav::Kind::Key : Qzav::Kind::Predicted};
    if (piece.isKey) frame.extension = {0x81, 0, 2, 25, 0x80, 0, 40, 30};
    frame.payload = piece.bytes;
    return frame.bytes();
}

template <typename FrameOf>
Stream star(std::span<const Piece> pieces, std::string_view tag, FrameOf frameOf) {
    Stream all;
    constexpr std::size_t kGroup = 50;
    for (std::size_t at = 0; at < pieces.size(); at += kGroup) {
        const auto group = pieces.subspan(at, std::min(kGroup, pieces.size() - at));
        // The entries of a group stand together before its frames, so the frames are gathered here
        // and added after the loop.
        Stream frames;
        std::size_t pictures = 0;
        add(all, Block(20).text(0, "FGGF").le32(8, 20 * at).le16(16, group.size()));
        for (std::size_t i = 0; i < group.size(); ++i) {
            const bool isSound = group[i].type == FrameType::Audio;
            // Counts from the group's second piece on, so the first stands at 0 and a sound gets
            // the value of the picture before it: picture, sound, picture, sound give 0, 0, 40,
            // 40.
            pictures += i > 0 && !isSound;
            // Wrapped first, because the entry holds the length of the wrapped frame; sound goes
            // in as it is.
            const Stream frame = isSound ? group[i].bytes : frameOf(group[i]);
            Block entry(20);
            entry.le32(0, frame.size()).le32(4, 40 * pictures).text(8, tag).le16(14, 320).le16(16, 240);
            add(all, entry.le16(18, isSound ? 1 : group[i].isKey ? 3 : 2));
            add(frames, frame);
        }
        add(all, frames);
    }
    return all;
}
Stream starPlain(std::span<const Piece> pieces) {
    return star(pieces, "h264", [](const Piece& piece) { return piece.bytes; });
}
Stream starProgram(std::span<const Piece> pieces) { return star(pieces, "HKH4", programPack); }
Stream starPrivate(std::span<const Piece> pieces) { return star(pieces, "HKH4", hikGroup); }
Stream starQzav(std::span<const Piece> pieces) { return star(pieces, "QZH4", qzavFrame); }
Stream starN264(std::span<const Piece> pieces) { return star(pieces, "SVH4", shortN264); }

Stream liyuanFrame(int kind, std::size_t number, const Stream& payload) {
    // The length is that of the payload alone, without this header and the 4 bytes of the closing
    // mark.
    Stream all =
        Block(16).text(0, "NWJK").le32(4, payload.size()).byte(9, 25).byte(11, kind).le32(12, number).bytes;
    add(all, payload);
    add(all, Block(4).text(0, "nwjk"));
    return all;
}
template <typename FrameOf>
Stream liyuan(std::span<const Piece> pieces, int kind, FrameOf frameOf) {
    Stream all;
    for (std::size_t i = 0; i < pieces.size(); ++i) add(all, liyuanFrame(kind, 100 + i, frameOf(pieces[i])));
    return all;
}
Stream liyuanShort(std::span<const Piece> pieces) { return liyuan(pieces, 0x40, shortN264); }
Stream liyuanLong(std::span<const Piece> pieces) {
    return liyuan(pieces, 0x40, [](const Piece& piece) { return longN264(piece, true); });
}
Stream liyuanPrefixed(std::span<const Piece> pieces) {
    return liyuan(pieces, 0x40, [](const Piece& piece) { return longN264(piece, false); });
}
Stream liyuanMpeg4(std::span<const Piece> pieces) {
    return liyuan(pieces, 0x10, [](const Piece& piece) { return piece.bytes; });
}
Stream liyuanPieces(std::span<const Piece> pieces) {
    Stream all;
    // All units of a picture get the same number, which shows that they belong together; each
    // keeps its start code.
    for (std::size_t i = 0; i < pieces.size(); ++i)
        for (const Stream& unit : unitsOf(pieces[i].bytes)) add(all, liyuanFrame(0x62, i, unit));
    return all;
}

Stream kaer(std::span<const Piece> pieces) {
    Stream all;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        const bool isSound = pieces[i].type == FrameType::Audio;
        const auto header = [&](std::size_t length, int kind) {
            // The field at 12 is 00 00 00 01, so each header ends in a start code, and the length
            // passed in has to count it. A picture and the sound after it share byte 8: pieces 52
            // and 53 both get 4.
            return Block(16).le16(0, i).byte(8, i / 2 * 4 % 100).byte(9, kind).le16(10, length).be32(12, 1);
        };
        // The start code of the picture is that of its first block.
        const Stream data(pieces[i].bytes.begin() + (isSound ? 0 : 4), pieces[i].bytes.end());
        // A picture must begin with a four-byte code for the cut above to be right. One of 2504
        // bytes leaves 2500, in blocks of 1000, 1000 and 500 with the lengths 1004, 1004 and 504.
        add(all, wrapPieces(data, 1000, [&](std::size_t length, bool isFirst, bool) {
                return header(length + 4, isSound ? 0x50 : isFirst ? 1 : 0x81);
            }));
    }
    return all;
}

Stream xgzt(std::span<const Piece> pieces) {
    Stream all;
    for (const Piece& piece : pieces)
        for (const Stream& unit : unitsOf(piece.bytes)) {
            add(all, Block(72).text(0, "AAAAAAAA").le32(64, unit.size()));
            add(all, unit);
            add(all, Block(4).be32(0, 0xFFFFFFFF));
            // Something else between.
            add(all, Block(72).text(0, "AAAAAAAA").le32(24, 7).le32(64, 10));
            // The 10 bytes that the length before announces, all zero, and the closing mark behind
            // them.
            add(all, Block(14).be32(10, 0xFFFFFFFF));
        }
    return all;
}

Stream dongYang(std::span<const Piece> pieces) {
    Stream all;
    for (const Piece& piece : pieces)
        for (const Stream& unit : unitsOf(piece.bytes)) {
            // The length counts the start code too and has 16 bits, so a unit must stay below
            // 65536 bytes.
            add(all, Block(4).le16(0, unit.size()).byte(2, 1));
            add(all, unit);
        }
    return all;
}

Stream crearo(std::span<const Piece> pieces) {
    Stream all;
    for (const Piece& piece : pieces) {
        const auto middle = piece.bytes.begin() + std::ssize(piece.bytes) / 2;
        for (const Stream& half : {Stream(piece.bytes.begin(), middle), Stream(middle, piece.bytes.end())}) {
            // The length is that of the whole block, with 13 bytes of header and 4 of closing
            // mark: 101 bytes are cut into 50 and 51 and give 67 and 68.
            add(all, Block(13).be32(0, 0x23232323).be32(4, half.size() + 17));
            add(all, half);
            add(all, Block(4).be32(0, 0x40404040));
        }
    }
    return all;
}

Stream ssav(const Stream& inner) {
    Stream all;
    bool isMarked = true;
    // The inner stream is cut every 5000 bytes, across its frames, so a frame may be whole only
    // after the cuts are joined. Byte 4 is 1 in the first block and 0 in those after it.
    add(all, wrapPieces(inner, 5000, [&isMarked](std::size_t length, bool isFirst, bool) {
            isMarked = isFirst;
            return Block(25).text(0, "SSAV").byte(4, isMarked).le32(21, length);
        }));
    return all;
}
Stream ssavPrivate(std::span<const Piece> pieces) { return ssav(hikPrivate(pieces)); }
Stream ssavProgram(std::span<const Piece> pieces) {
    Stream inner = hikFile(2).bytes;
    for (const Piece& piece : pieces) add(inner, programPack(piece));
    return ssav(inner);
}

Stream zuve(std::span<const Piece> pieces) {
    Stream all;
    std::uint32_t pictures = 0, sounds = 0;
    for (const Piece& piece : pieces) {
        QzavBuilder frame{.kind = Qzav::Kind::Audio, .payload = piece.bytes};
        // Pictures and sounds are numbered apart, both from 1.
        frame.number = piece.type == FrameType::Audio ? ++sounds : ++pictures;
        if (piece.type == FrameType::Video)
            frame.kind = piece.isKey ? Qzav::Kind::Key : Qzav::Kind::Predicted;
        else
            frame.extension = {0x83, 1, 14, 2};
        if (piece.isKey) frame.extension = {0x81, 0, 2, 25, 0x80, 0, 40, 30};
        add(all, asZuve(frame.bytes()));
    }
    return all;
}

Stream ifv(std::span<const Piece> pieces) {
    const auto object = [](std::size_t length, std::initializer_list<std::uint8_t> guid) {
        Block block(length);
        std::ranges::copy(guid, block.bytes.begin());
        return block.le32(16, length);
    };
    Stream all;
    add(all, object(68, {0x11, 0xD2, 0xD3, 0xAB, 0xBA, 0xA9, 0xCF, 0x11, 0x8E, 0xE6, 0, 0xC0, 0x0C, 0x20,
                         0x53, 0x65}));
    add(all, object(90, {}));
    add(all,
        object(48, {0xE3, 0xCB, 0x1A, 0x4B, 0x0B, 0x10, 0xD0, 0x11, 0xA3, 0x9B, 0, 0xA0, 0xC9, 3, 0x48, 0xF6})
            .text(32, "X264"));
    add(all, object(28, {0x20, 0xDB, 0xFE, 0x4C, 0xF6, 0x75, 0xCF, 0x11, 0x9C, 0x0F, 0, 0xA0, 0xC9, 3, 0x49,
                         0xCB}));
    constexpr std::size_t kGroup = 40;
    for (std::size_t at = 0; at < pieces.size(); at += kGroup) {
        const auto group = pieces.subspan(at, std::min(kGroup, pieces.size() - at));
        // Where the group's first frame will stand in the whole stream: behind the 48 bytes of the
        // index object and 28 for each entry, so 1168 bytes on with 40 frames. Nothing may be
        // added to `all` between this line and the index.
        std::size_t offset = all.size() + 48 + 28 * group.size();
        Stream entries, frames;
        for (std::size_t i = 0; i < group.size(); ++i) {
            const Stream& frame = group[i].bytes;
            add(entries,
                Block(28).le32(0, offset).le32(4, frame.size()).le32(8, i).le32(24, group[i].isKey ? 3 : 1));
            add(frames, frame);
            offset += frame.size();
        }
        // By now offset is the end of the group's last frame, so the difference replaces the
        // length of 48 with that of header, entries and frames together.
        add(all, object(48, {0x74, 0xD4, 6, 0x18, 0xDF, 0xCA, 9, 0x45, 0xA4, 0xBA, 0x9A, 0xAB, 0xCB, 0x96,
                             0xAA, 0xE8})
                     .le32(16, offset - all.size())
                     .le32(28, group.size()));
        add(all, entries);
        add(all, frames);
    }
    return all;
}

// Rows share a number where one type has several layouts. Fields have to stay in the order of
// Format, as designated initialisers demand. Set hasSound just for a builder that tells sound from
// pictures: dvr would write it as a picture that is no key. The rows with isRewritten are those
// built with longN264 or shortN264, which write start codes anew or drop them.
constexpr Format kFormats[] = {
    {.name = "Dali, H.264", .type = 133, .build = dali264},
    {.name = "Dali, MPEG-4", .type = 133, .build = daliMp4, .clip = "plain.m4v", .isKnownInside = false},
    {.name = "Dvr", .type = 139, .build = dvr},
    {.name = "HengYi", .type = 129, .build = hengYi, .hasSound = true},
    {.name = "HuangHe", .type = 130, .build = huangHe},
    {.name = "LangChi", .type = 131, .build = langChi, .hasSound = true},
    {.name = "LangChi, long headers", .type = 131, .build = langChiLong},
    {.name = "Lvff", .type = 134, .build = lvff},
    {.name = "Mdvrx", .type = 137, .build = mdvrx},
    {.name = "Pu8000", .type = 138, .build = pu8000, .hasSound = true},
    {.name = "Sanli", .type = 143, .build = sanli},
    {.name = "Tdwy", .type = 132, .build = tdwy, .hasSound = true},
    {.name = "Zwsj", .type = 142, .build = zwsj},
    {.name = "Hik private", .type = 144, .build = hikPrivate, .hasSound = true},
    {.name = "H3C", .type = 135, .build = h3c, .hasSound = true, .hasFiles = false},
    {.name = "HB V3.0", .type = 158, .build = hbV30, .hasSound = true, .hasFiles = false},
    {.name = "Star", .type = 146, .build = starPlain, .hasSound = true, .isKnownInside = false},
    {.name = "Star, program stream",
     .type = 146,
     .build = starProgram,
     .frameType = 145,
     .isKnownInside = false},
    {.name = "Star, Hik private",
     .type = 146,
     .build = starPrivate,
     .frameType = 144,
     .isKnownInside = false},
    {.name = "Star, QZAV", .type = 146, .build = starQzav, .frameType = 8, .isKnownInside = false},
    {.name = "Star, N264",
     .type = 146,
     .build = starN264,
     .isRewritten = true,
     .frameType = 147,
     .isKnownInside = false},
    {.name = "Star Ex", .type = 152, .build = starEx, .hasFiles = false, .isRewritten = true},
    {.name = "Liyuan, short lengths",
     .type = 147,
     .build = liyuanShort,
     .hasFiles = false,
     .isRewritten = true},
    {.name = "Liyuan, long lengths",
     .type = 147,
     .build = liyuanLong,
     .hasFiles = false,
     .isRewritten = true},
    {.name = "Liyuan, no start codes",
     .type = 147,
     .build = liyuanPrefixed,
     .hasFiles = false,
     .isRewritten = true},
    {.name = "Liyuan, MPEG-4", .type = 147, .build = liyuanMpeg4, .clip = "plain.m4v", .hasFiles = false},
    {.name = "Liyuan, pieces", .type = 147, .build = liyuanPieces, .hasFiles = false},
    {.name = "Kaer", .type = 148, .build = kaer, .hasSound = true, .isKnownInside = false},
    {.name = "XGZT", .type = 157, .build = xgzt, .hasFiles = false},
    {.name = "DongYang", .type = 153, .build = dongYang, .hasFiles = false},
    {.name = "Crearo", .type = 154, .build = crearo, .hasFiles = false},
    {.name = "SSAV, Hik private",
     .type = 149,
     .build = ssavPrivate,
     .hasSound = true,
     .hasFiles = false,
     .frameType = 144,
     .isKnownInside = false},
    {.name = "SSAV, program stream",
     .type = 149,
     .build = ssavProgram,
     .hasFiles = false,
     .frameType = 7,
     .isKnownInside = false},
    {.name = "ZUVE", .type = 150, .build = zuve, .hasSound = true},
    {.name = "IFV", .type = 140, .build = ifv, .hasStreams = false, .isKnownInside = false},
};

}  // namespace

// For pictures bPictures is added to the value at 24; for sound it has no effect. Width and height
// are written for both and must fit 16 bits.
Stream hikHeader(bool isSound, int width, int height, int bPictures) {
    return Block(48)
        .le32(0, 1)
        .le32(12, isSound ? 0x1001 : 0x1000)
        .le32(16, 0x1001)
        .le32(24, isSound ? 0x2001 : 0x1003 + bPictures)
        .le32(28, 0x1000 + 25)
        .le16(36, width)
        .le16(38, height)
        .le32(44, 24u << 26 | 2 << 22 | 29 << 17)
        .bytes;
}

Stream hikGroup(const Piece& piece) {
    const bool isSound = piece.type == FrameType::Audio;
    Stream all = hikHeader(isSound, 320, 240);
    const int type = isSound ? 0x1001 : piece.isKey ? 0x1003 : 0x1004;
    // This second header follows the 48 bytes of the first, so 320 bytes of sound make a group of
    // 388.
    add(all, Block(20).le16(0, type).le32(16, piece.bytes.size()));
    add(all, piece.bytes);
    return all;
}

Stream programPack(const Piece& piece) {
    Stream all = {0, 0, 1, 0xBA, 0x44, 0, 4, 0, 4, 1, 0, 3, 3, 0xF8};
    add(all, wrapPieces(piece.bytes, 8000, [](std::size_t length, bool, bool) {
            // The length counts the 3 header bytes behind it: 20000 bytes become packets with the
            // lengths 8003, 8003 and 4003. Cuts of 8000 keep it within its 16 bits.
            return Block(9).be32(0, 0x1E0).be16(4, length + 3).byte(6, 0x80);
        }));
    return all;
}

// Lengths of 16 bits before the start codes, where those of parameter sets don't count.
Stream shortN264(const Piece& piece) {
    Stream all;
    for (const Stream& unit : unitsOf(piece.bytes)) {
        const std::size_t code = unit[2] == 1 ? 3 : 4;
        const Stream body(unit.begin() + static_cast<std::ptrdiff_t>(code), unit.end());
        // Unlike in longN264, the length leaves out the code: a body of 10 bytes gives 10, two
        // zero bytes and 00 00 00 01. The body must stay below 65536 bytes.
        add(all, Block(8).le16(0, body.size()).be32(4, 1));
        add(all, body);
    }
    return all;
}

Stream asZuve(Stream frame) {
    std::ranges::copy("ZUVE"sv, frame.begin());
    // The sum is computed from the header, so the opening mark has to be changed before it.
    frame[Qzav::At::HeaderSum] = Qzav::headerSum(frame.data());
    // The closing mark begins 8 bytes before the end, and the 4 bytes after it stay as they are.
    std::ranges::copy("zuve"sv, frame.end() - 8);
    return frame;
}

std::span<const Format> all() { return kFormats; }

}  // namespace VendorStreams
