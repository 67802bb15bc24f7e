#pragma once

#include <cstdint>

#include "infra/Records/FrameNode.h"

namespace qzplay {

// What the index of a file keeps of each frame: hours of video have millions of them.
struct FrameIndex {
    std::int64_t position = -1;
    std::int32_t headerLength = 0;
    std::int32_t length = 0;
    std::uint32_t absoluteTime = 0;
    std::int32_t number = -1;
    std::int32_t time = -1;
    std::uint8_t type = 0;
    std::uint8_t subType = 0;
    std::int32_t frameLength = 0;
    std::int32_t entry = -1;
};
static_assert(sizeof(FrameIndex) == 40);

// The index that a recorder wrote into its record has one entry for each group of pictures: only these begin
// without a header.
template <typename Entry>
bool HoldsGroup(const Entry& entry) {
    return entry.entry < 0 && entry.headerLength == 0;
}

// Both return `to`. What the index doesn't keep stays in the node as it was.
FrameNode* CopyIndexToFrameIndex(FrameNode* to, const FrameIndex* from);
FrameIndex* CopyFrameIndexToIndex(FrameIndex* to, const FrameNode* from);

}  // namespace qzplay
