#include "qzplay/Src/FileSource/MomentSearch.h"

#include <algorithm>
#include <string_view>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/FileSource/FileTime.h"

namespace qzplay {

using namespace Quzon::Infra;
namespace Qzav = Quzon::Qzav;

namespace {

// Reading on takes no longer than another jump of a disk's head.
constexpr std::uint32_t kNear = 4;  // seconds
constexpr std::int64_t kLittle = 1024 * 1024;
// So much older than the pictures before them are those that are shown between these.
constexpr std::uint32_t kReordered = 2;
// Between two headers lies a frame: mostly less, for key frames some more of these.
constexpr std::size_t kPiece = 64 * 1024;

// Of a picture; 0 for all else, which may have none.
std::uint32_t dateOf(const std::uint8_t* header) {
    const std::uint8_t kind = header[Qzav::At::Kind];
    const bool isPicture = kind >= Qzav::Kind::Picture && kind <= Qzav::Kind::Bidirectional;
    if (!isPicture || Qzav::headerSum(header) != header[Qzav::At::HeaderSum] ||
        getLe<std::uint32_t>(header + Qzav::At::TotalLength) > Qzav::kMaxFrameLength)
        return 0;
    return CDateReader().Read(unpackTime(getLe<std::uint32_t>(header + Qzav::At::DateTime)));
}

}  // namespace

std::optional<std::int64_t> CMomentSearch::FindBefore(std::uint32_t date, Place first, Place end) {
    const auto isFar = [&] { return date > first.date + kNear && end.position > first.position + kLittle; };
    for (int step = 1; isFar(); ++step) {
        // Quiet scenes take fewer bytes: where guesses come nearer too slowly, halving does better.
        const double seconds = std::max(end.date, date) - first.date + 1;
        const double share = step % 3 == 0 ? 0.5 : (date - first.date - kNear / 2) / seconds;
        const auto bytes = static_cast<double>(end.position - first.position);
        const auto at = first.position + std::max(static_cast<std::int64_t>(bytes * share), kLittle / 2);
        const auto found = ReadNext(at, end.position);
        if (!goesOn_()) return std::nullopt;
        if (!found) {
            end.position = at;
        } else if (found->date + kReordered < first.date || found->date > end.date + kReordered) {
            return std::nullopt;
        } else if (found->date < date) {
            first = *found;
        } else {
            end = {at, found->date};
        }
    }
    return first.position;
}

std::optional<CMomentSearch::Place> CMomentSearch::ReadNext(std::int64_t from, std::int64_t end) {
    const std::string_view magic(reinterpret_cast<const char*>(Qzav::kHeaderMagic.data()),
                                 Qzav::kHeaderMagic.size());
    piece_.resize(kPiece);
    for (std::int64_t at = from; at < end && goesOn_();) {
        const int count = record_.Seek(at, 0) ? record_.Read(piece_.data(), static_cast<int>(kPiece)) : 0;
        if (count <= 0) {
            at = record_.FindReadable(at, end, goesOn_);
            continue;
        }
        const std::string_view bytes(reinterpret_cast<const char*>(piece_.data()),
                                     static_cast<std::size_t>(count));
        std::size_t place = bytes.find(magic);
        for (; place != bytes.npos && place + Qzav::kHeaderSize <= bytes.size();
             place = bytes.find(magic, place + 1))
            if (const std::uint32_t date = dateOf(&piece_[place]))
                return Place{at + static_cast<std::int64_t>(place), date};
        // A header may lie across the end of the piece.
        const std::int64_t kept = static_cast<std::int64_t>(Qzav::kHeaderSize) - 1;
        at += std::max<std::int64_t>(count - (at + count < end ? kept : 0), 1);
    }
    return std::nullopt;
}

}  // namespace qzplay
