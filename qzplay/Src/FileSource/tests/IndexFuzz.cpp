// Indexes from outside under damage, and play that goes by them. The first byte chooses the kind, the second
// one where play seeks to.

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/RecordHeader.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/FileSource/FrameQueue.h"
#include "qzplay/Src/FileSource/IndexData.h"

namespace {

using namespace qzplay;
using Bytes = std::vector<std::uint8_t>;

void require(bool holds) {
    if (!holds) std::abort();
}

// Every entry must be a place in the file, and play must come to an end.
void play(const std::vector<FrameIndex>& entries, std::int64_t fileSize, int target) {
    CFrameQueue queue;
    for (const FrameIndex& entry : entries) {
        require(entry.position >= 0 && entry.length > 0 && entry.position + entry.length <= fileSize);
        queue.PushBack(entry);
    }
    FrameNode node;
    int mode = 0;
    for (int kind = 0; kind <= 5; ++kind)
        for (const int direction : {PlayDirection::Forward, PlayDirection::Backward}) {
            queue.Seek(direction, std::int64_t{target} << 8 * kind, kind);
            std::size_t read = 0;
            // Backward, a key frame comes for each part of its group, and what needs two groups with both.
            while (queue.Next(node, mode)) require(++read <= 3 * entries.size());
            queue.GetKeyFrame(target, kind, direction != 0, node);
        }
    for (const int kind : {SeekKind::AbsTime, SeekKind::Time})
        queue.SetRange({static_cast<std::uint32_t>(target), static_cast<std::uint32_t>(target) * 2, kind});
}

// Lengths that fit, so that more than the first check is reached.
Bytes exported(Bytes data) {
    constexpr std::size_t kEntry = 64;
    data.resize(FileHeader::kSize + std::max<std::size_t>(data.size() / kEntry, 10) * kEntry);
    for (std::size_t at = FileHeader::kSize; at < data.size(); at += kEntry) {
        Quzon::Infra::putLe(&data[at + 32], std::uint32_t{kEntry - 32});
        data[at + 36] = static_cast<std::uint8_t>(data[at + 36] % 4);
    }
    return data;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) return 0;
    const Bytes input(data + 2, data + size);
    if (data[0] % 4 < 2) {
        const auto index = ReadIndexData(data[0] % 4 == 0 ? input : exported(input));
        if (index) play(index->entries, index->header.size, data[1]);
    } else if (data[0] % 4 == 2) {
        const std::int64_t recordSize = std::int64_t{data[1]} << 24;
        if (const auto groups = ReadRecordIndex(input, static_cast<std::uint64_t>(recordSize)))
            play(*groups, recordSize, data[1]);
    } else if (const auto header = Quzon::Infra::RecordHeader::Parse(input)) {
        if (const auto block = header->Find(Quzon::Infra::RecordHeader::Index, 1000))
            require(std::uint64_t{block->offset} + block->length <= 1000);
    }
    return 0;
}
