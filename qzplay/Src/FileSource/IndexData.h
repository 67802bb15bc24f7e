#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qzplay/Src/Common/FrameIndex.h"
#include "qzplay/Src/Common/LocalDateTime.h"

// The two forms in which the index of a file travels, both little-endian: the one that callers get, keep
// beside the record and hand back, and the one that recorders write into a record.

namespace qzplay {

// Which file an index belongs to. An exported index begins with these 40 bytes: size, whether it is complete,
// times of modification and creation (8 each), begin and end of the recording (4 each).
struct FileHeader {
    static constexpr std::size_t kSize = 40;
    static constexpr std::int64_t kWithHoles = 2;

    std::int64_t size = 0;
    std::int64_t complete = 0;  // or kWithHoles: but for places of the file that couldn't be read
    std::int64_t modified = 0, created = 0;  // seconds since 1970
    std::uint32_t startTime = 0, endTime = 0;

    bool Matches(const FileHeader& other) const {
        return size != 0 && size == other.size && modified == other.modified;
    }
    // The last two are the seconds of callers there.
    void Write(std::uint8_t* to) const;
    static FileHeader Read(const std::uint8_t* from);
};

// Writes the frames of an exported index, whose seconds are those of callers:
//
//    0  position in the file (8), header length, frame length (4 each)
//   16  seconds since 1970; number; ms after the first picture (4 each); 4 zeros
//   32  bytes from here on: 512, or 24 in a short entry (4); type, sub type (1 each); stream type (2);
//       frame length (4)
//   44  year, month, day, hour, minute, second (2 each); zeros
class CIndexWriter {
public:
    static constexpr std::size_t kEntrySize = 544, kShortEntrySize = 56;

    CIndexWriter(int streamType, std::size_t entrySize) : streamType_(streamType), entrySize_(entrySize) {}
    void Write(std::uint8_t* to, const FrameIndex& entry);

private:
    const int streamType_;
    const std::size_t entrySize_;
    // One a second is new.
    std::uint32_t time_ = 0, callersTime_ = 0;
    LocalDateTime date_;
};

struct ImportedIndex {
    FileHeader header;
    std::vector<FrameIndex> entries;
    int streamType = 0;
};
// Reads an exported index, which may come from anywhere. Nothing when it can't be that of a file.
std::optional<ImportedIndex> ReadIndexData(std::span<const std::uint8_t> data);

// The index block of a record has 84 bytes for each group of pictures: its position in the record (4) and, at
// 8, its time (4, packed). Zeros may follow the last one. Nothing when the block is damaged.
std::optional<std::vector<FrameIndex>> ReadRecordIndex(std::span<const std::uint8_t> block,
                                                       std::uint64_t recordSize);

}  // namespace qzplay
