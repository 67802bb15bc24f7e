#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "infra/Records/FrameRecord.h"

// Recorders may tell only once what all players need from then on: the headers of pictures, and keys. Whoever
// writes a part of a stream as it came puts frames with these in front. What was recorded stays as it was.

namespace qzplay {

// For a key frame as the demux library hands it out: what has to stand before it when nothing else does. In
// records that is the same picture once more, with the headers that the frame lacks: there are players that
// take none alone. In other streams it is the headers, and what tells of the streams in a container. Nothing
// for most frames: they have all. `isNext`: the frame follows, and not only others behind it.
std::vector<std::uint8_t> LeadInOf(const SP_FRAME_INFO& key, bool isNext = true);

struct LeadIn {
    std::vector<std::uint8_t> frames;  // one behind the other; none for most parts
    // False: something is missing, or may be: it stood where the file can't be read, or is encrypted.
    bool isWhole = true;
};
// All that has to stand before the part of a record that begins with the key frame at this place. Where that
// lacks something, the record is read up to there, and `goesOn` is asked now and then. On a recorder disk the
// headers may stand in an earlier record.
LeadIn FindLeadIn(const char* path, std::int64_t position, const std::function<bool()>& goesOn);

// Where the last pictures end of a group before the key frame at this place: where groups are open, B
// pictures stand behind the next key frame, which they need. `next` itself for most.
std::int64_t FindGroupEnd(const char* path, std::int64_t next);

}  // namespace qzplay
