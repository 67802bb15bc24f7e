#include "infra/Utils/RecordEnd.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Records/RecordHeader.h"
#include "infra/Utils/ByteReader.h"

namespace Quzon::Infra {
namespace {

constexpr std::int64_t kAtOnce = 0x20000;
constexpr std::array<std::uint8_t, 4> kVariantMagic = {'Z', 'U', 'V', 'E'};

struct Frame {
    std::int64_t begin;
    std::int64_t length;  // as its header tells it
};

// Behind the last byte in this part of the record that isn't 0; its beginning when there is none. Nothing
// when something can't be read.
std::optional<std::int64_t> findData(std::int64_t begin, std::int64_t end, const ReadRecord& read) {
    constexpr std::int64_t kMost = 32 * kAtOnce;  // disks give large pieces sooner
    std::vector<std::uint8_t> bytes;
    for (std::int64_t atOnce = kAtOnce; end > begin; atOnce = std::min(2 * atOnce, kMost)) {
        bytes.resize(static_cast<std::size_t>(std::min(end - begin, atOnce)));
        if (!read(end - std::ssize(bytes), bytes)) return std::nullopt;
        const auto last =
            std::find_if(bytes.rbegin(), bytes.rend(), [](std::uint8_t byte) { return byte != 0; });
        if (last != bytes.rend()) return end - (last - bytes.rbegin());
        end -= std::ssize(bytes);
    }
    return begin;
}

// The same by halves, with few reads. Where zeros fill a part of the data, it may find the beginning of
// those.
std::optional<std::int64_t> guessData(std::int64_t begin, std::int64_t size, const ReadRecord& read) {
    std::int64_t zeros = size;  // from here on
    for (std::int64_t next = size - kAtOnce; zeros - begin > kAtOnce; next = begin + (zeros - begin) / 2) {
        next = std::max(next, begin);
        const std::int64_t end = std::min(next + kAtOnce, zeros);
        const auto data = findData(next, end, read);
        if (!data) return std::nullopt;
        if (*data == next)
            zeros = next;
        else if (end == zeros)
            return data;
        else
            begin = *data;
    }
    return findData(begin, zeros, read);
}

bool beginsLikeHeader(std::span<const std::uint8_t> bytes) {
    return std::ranges::any_of(std::array{Qzav::kHeaderMagic, kVariantMagic}, [bytes](const auto& magic) {
        return std::equal(bytes.begin(), bytes.begin() + std::min<std::ptrdiff_t>(std::ssize(bytes), 4),
                          magic.begin());
    });
}

bool isHeader(const std::uint8_t* header) {
    return beginsLikeHeader({header, 4}) && Qzav::headerSum(header) == header[Qzav::At::HeaderSum];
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
            if (isHeader(header))
                return Frame{begin + at, getLe<std::uint32_t>(header + Qzav::At::TotalLength)};
        }
        next = begin;
    }
    return std::nullopt;
}

// Where the frame that was cut off behind the data ended, or at least its header; nothing when none was.
std::optional<std::int64_t> findLostEnd(const std::optional<Frame>& last, std::int64_t size,
                                        std::int64_t data, const ReadRecord& read) {
    if (!last) return std::nullopt;
    const std::int64_t end = last->begin + last->length;
    if (end > data) {
        // A frame ends with its length, whose last bytes are often 0. One byte more has been changed, not cut
        // off.
        const int zeros = std::countl_zero(static_cast<std::uint32_t>(last->length)) / 8;
        return end > size || end - data > zeros + 1 ? std::optional(end) : std::nullopt;
    }
    // Of one more frame there may be less than a header.
    std::vector<std::uint8_t> rest(
        static_cast<std::size_t>(std::min<std::int64_t>(data - end, Qzav::kHeaderSize)));
    const bool isHeader =
        !rest.empty() && rest.size() < Qzav::kHeaderSize && read(end, rest) && beginsLikeHeader(rest);
    return isHeader ? std::optional(end + std::int64_t{Qzav::kHeaderSize}) : std::nullopt;
}

constexpr std::uint32_t kRiff = 0x52494646;

// Large AVI files are several of this kind in a row. Each has its length from the moment on when it is
// complete: nothing where the last one isn't.
std::optional<std::int64_t> findEndOfAvi(std::int64_t size, const ReadRecord& read) {
    constexpr int kMostParts = 1000;  // of a gigabyte or so
    std::int64_t end = 0;
    std::array<std::uint8_t, 8> head;
    for (int parts = 0; parts < kMostParts && end + std::ssize(head) <= size && read(end, head) &&
                        getBe<std::uint32_t>(head.data()) == kRiff;
         ++parts) {
        const auto length = getLe<std::uint32_t>(&head[4]);
        if (length == 0) return std::nullopt;
        end += std::ssize(head) + length;
    }
    return end;
}
// Zeros at its end may be meant: they fill a sector or two.
constexpr std::int64_t kMostPadding = 4096;

bool isRiff(std::int64_t size, const ReadRecord& read) {
    std::array<std::uint8_t, 4> head;
    return size >= std::ssize(head) && read(0, head) && getBe<std::uint32_t>(head.data()) == kRiff;
}

}  // namespace

std::int64_t findRecordBegin(std::int64_t size, const ReadRecord& read) {
    std::array<std::uint8_t, RecordHeader::kSize> start{};
    const auto header =
        size > std::ssize(start) && read(0, start) ? RecordHeader::Parse(start) : std::nullopt;
    const std::int64_t frames = header ? header->DataOffset() : 0;
    return frames > 0 && frames < size ? frames : 0;
}

RecordEnd findRecordEnd(std::int64_t size, const ReadRecord& read) {
    const RecordEnd whole{size};
    const std::int64_t data = findData(0, size, read).value_or(0);
    if (data == 0) return whole;
    if (isRiff(size, read)) {
        const auto end = findEndOfAvi(size, read);
        const bool isCutOff = !end || *end > size || *end - data > kMostPadding;
        return isCutOff ? RecordEnd{data, true} : whole;
    }
    const auto lost = findLostEnd(findLastFrame(data, size, read), size, data, read);
    return lost ? RecordEnd{data, true, *lost <= size} : whole;
}

bool isRecordCutOff(std::int64_t size, const ReadRecord& read) {
    if (isRiff(size, read)) {
        const auto end = findEndOfAvi(size, read);
        if (!end || *end > size) return true;
        const std::int64_t padding = std::max<std::int64_t>(*end - kMostPadding - 1, 0);
        return guessData(padding, size, read) == padding;
    }
    for (std::int64_t begin = 0;;) {
        const auto data = guessData(begin, size, read);
        if (data.value_or(0) == 0) return false;
        const auto last = findLastFrame(*data, size, read);
        const std::int64_t end = last ? last->begin + last->length : 0;
        const std::int64_t tail = std::max(*data, end - kAtOnce);
        const auto later = tail < end && end <= size ? findData(tail, end, read) : tail;
        if (later.value_or(tail) == tail) return findLostEnd(last, size, *data, read).has_value();
        begin = *later;  // there were only zeros within a frame
    }
}

}  // namespace Quzon::Infra
