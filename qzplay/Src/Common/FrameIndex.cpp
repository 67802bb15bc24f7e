/*
 * Copies a frame's place, number, times and kind between the full node and the small index entry.
 * There and back yields the same values, as long as type and subtype fit into a byte.
 */
#include "qzplay/Src/Common/FrameIndex.h"

namespace qzplay {

FrameNode* CopyIndexToFrameIndex(FrameNode* to, const FrameIndex* from) {
    to->position = from->position;
    to->headerLength = from->headerLength;
    to->length = from->length;
    to->absoluteTime = from->absoluteTime;
    to->number = from->number;
    to->time = from->time;
    to->entry = from->entry;
    to->frame.type = from->type;
    to->frame.subType = from->subType;
    to->frame.frameLength = from->frameLength;
    return to;
}

// Type and subtype keep their low eight bits: 255 stays 255, 256 would become 0.
FrameIndex* CopyFrameIndexToIndex(FrameIndex* to, const FrameNode* from) {
    *to = {from->position,
           from->headerLength,
           from->length,
           from->absoluteTime,
           from->number,
           from->time,
           static_cast<std::uint8_t>(from->frame.type),
           static_cast<std::uint8_t>(from->frame.subType),
           from->frame.frameLength,
           from->entry};
    return to;
}

}  // namespace qzplay
