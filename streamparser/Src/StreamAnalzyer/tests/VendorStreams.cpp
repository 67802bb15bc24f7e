#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"

#include <algorithm>
#include <string_view>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawMPEGStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

namespace VendorStreams {

namespace {

using namespace Quzon;
using namespace std::string_view_literals;

// Bytes of a fixed length, written at their places; the others are zero.
struct Block {
    explicit Block(std::size_t length) : bytes(length) {}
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
        Infra::putLe(&bytes.at(at), static_cast<T>(value));
        return *this;
    }
    template <typename T>
    Block& be(std::size_t at, std::size_t value) {
        Infra::putBe(&bytes.at(at), static_cast<T>(value));
        return *this;
    }
};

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
            return Block(22).be32(0, 0x1C7).byte(4, kind).le32(14, piece.bytes.size() + 4);
        }));
    return all;
}

Stream huangHe(std::span<const Piece> pieces) {
    return wrap(pieces, [](const Piece& piece, std::size_t i) {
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
};

}  // namespace

std::span<const Format> all() { return kFormats; }

std::vector<Piece> piecesFor(const Format& format) {
    const Stream clip = testkit::readFile(testkit::clip(format.clip));
    std::vector<SeenFrame> frames;
    if (format.clip == "plain.m4v"sv) {
        StreamParser::CRawMPEG4Stream raw;
        frames = parseInPieces(raw, clip, 0);
    } else {
        StreamParser::CRawH264Stream raw;
        frames = parseInPieces(raw, clip, 0);
    }
    const Stream tone = format.hasSound ? testkit::readFile(testkit::clip("tone.alaw")) : Stream{};
    constexpr std::size_t kSound = 320;
    std::vector<Piece> pieces;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        pieces.push_back({FrameType::Video, isKeyFrame(frames[i].info), frames[i].payload});
        const std::size_t end = (i + 1) * kSound;
        if (end <= tone.size())
            pieces.push_back({FrameType::Audio, false, {&tone[end - kSound], &tone[end - kSound] + kSound}});
    }
    return pieces;
}

}  // namespace VendorStreams
