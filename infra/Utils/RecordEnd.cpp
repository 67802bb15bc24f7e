#include "infra/Utils/RecordEnd.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"

namespace Quzon::Infra {
namespace {

constexpr std::int64_t kAtOnce = 0x20000;
constexpr std::array<std::uint8_t, 4> kVariantMagic = {'Z', 'U', 'V', 'E'};

struct Frame {
    std::int64_t begin;
    std::int64_t length;  // as its header tells it
};

// Behind the last byte that isn't 0. Nothing when something can't be read.
std::optional<std::int64_t> findData(std::int64_t size, const ReadRecord& read) {
    std::vector<std::uint8_t> bytes;
    for (std::int64_t end = size; end > 0; end -= std::ssize(bytes)) {
        bytes.resize(static_cast<std::size_t>(std::min(end, kAtOnce)));
        if (!read(end - std::ssize(bytes), bytes)) return std::nullopt;
        const auto last =
            std::find_if(bytes.rbegin(), bytes.rend(), [](std::uint8_t byte) { return byte != 0; });
        if (last != bytes.rend()) return end - (last - bytes.rbegin());
    }
    return 0;
}

bool beginsLikeHeader(std::span<const std::uint8_t> bytes) {
    return std::ranges::any_of(std::array{Qzav::kHeaderMagic, kVariantMagic}, [bytes](const auto& magic) {
        return std::equal(bytes.begin(), bytes.begin() + std::min<std::ptrdiff_t>(std::ssize(bytes), 4),
                          magic.begin());
    });
}

// The last one that begins before this place.
std::optional<Frame> findLastFrame(std::int64_t end, std::int64_t size, const ReadRecord& read) {
    constexpr std::int64_t kHeader = Qzav::kHeaderSize;
    std::vector<std::uint8_t> bytes;
    for (std::int64_t next = end; next > 0 && end - next <= std::int64_t{Qzav::kMaxFrameLength};) {
        const std::int64_t begin = std::max<std::int64_t>(next - kAtOnce, 0);
        bytes.resize(static_cast<std::size_t>(std::min(next + kHeader - 1, size) - begin));
        if (!read(begin, bytes)) break;
        for (std::int64_t at = std::min(next - begin, std::ssize(bytes) - kHeader + 1) - 1; at >= 0; --at) {
            const std::uint8_t* const header = &bytes[static_cast<std::size_t>(at)];
            if (beginsLikeHeader({header, 4}) && Qzav::headerSum(header) == header[Qzav::At::HeaderSum])
                return Frame{begin + at, getLe<std::uint32_t>(header + Qzav::At::TotalLength)};
        }
        next = begin;
    }
    return std::nullopt;
}

RecordEnd findEndOfFrames(std::int64_t size, std::int64_t data, const ReadRecord& read) {
    const RecordEnd whole{size}, cutOff{data, true};
    const auto last = findLastFrame(data, size, read);
    if (!last) return whole;
    const std::int64_t end = last->begin + last->length;
    if (end > data) {
        // A frame ends with its length, whose last bytes are often 0. One byte more has been changed, not cut
        // off.
        const int zeros = std::countl_zero(static_cast<std::uint32_t>(last->length)) / 8;
        return end > size || end - data > zeros + 1 ? cutOff : whole;
    }
    // Of one more frame there may be less than a header.
    std::vector<std::uint8_t> rest(
        static_cast<std::size_t>(std::min<std::int64_t>(data - end, Qzav::kHeaderSize)));
    const bool isHeader =
        !rest.empty() && rest.size() < Qzav::kHeaderSize && read(end, rest) && beginsLikeHeader(rest);
    return isHeader ? cutOff : whole;
}

// Large ones are several files of this kind in a row. Each has its length from the moment on when it is
// complete. Zeros at their end may be meant: they fill a sector or two.
RecordEnd findEndOfAvi(std::int64_t size, std::int64_t data, const ReadRecord& read) {
    constexpr std::int64_t kMostPadding = 4096;
    std::int64_t end = 0;
    std::uint32_t length = 1;
    std::array<std::uint8_t, 8> head;
    while (length != 0 && end + std::ssize(head) <= size && read(end, head) &&
           getBe<std::uint32_t>(head.data()) == 0x52494646) {
        length = getLe<std::uint32_t>(&head[4]);
        end += std::ssize(head) + length;
    }
    return length == 0 || end > size || end - data > kMostPadding ? RecordEnd{data, true} : RecordEnd{size};
}

}  // namespace

RecordEnd findRecordEnd(std::int64_t size, const ReadRecord& read) {
    std::array<std::uint8_t, 4> head;
    const auto data = size >= std::ssize(head) && read(0, head) ? findData(size, read) : std::nullopt;
    if (data.value_or(0) == 0) return {size};
    return getBe<std::uint32_t>(head.data()) == 0x52494646 ? findEndOfAvi(size, *data, read)
                                                           : findEndOfFrames(size, *data, read);
}

}  // namespace Quzon::Infra
