/*
 * Remembers which stream headers hold from which place of a file on, and completes key frames with
 * them when they are read back. Read gathers headers frame by frame in known_ and notes changes;
 * Learn starts from what holds at a key frame's place and adds what its payload brings; Complete
 * looks the place up. The map is shared by two threads and is touched only under its mutex, while
 * payloads are parsed outside the lock.
 */
#include "streamparser/Src/FileAnalzyer/HeaderHistory.h"

#include <iterator>
#include <utility>

namespace Quzon::StreamParser {

namespace {
// A hostile file can change its headers with every frame. Behind so many bytes of them the last ones hold.
constexpr std::size_t kMostBytes = 16 * 1024 * 1024;
constexpr std::size_t kEntry = 100;  // what each place takes beside them
}  // namespace

const CHeaderHistory::Headers* CHeaderHistory::Find(std::int64_t position) const {
    // The entry before the first one behind the position holds: with entries at 100 and 500,
    // position 300 gets that of 100, and 50 gets none.
    const auto next = history_.headers.upper_bound(position);
    return next == history_.headers.begin() ? nullptr : &std::prev(next)->second;
}

void CHeaderHistory::Note(std::int64_t position, Headers headers) {
    const std::lock_guard lock(history_.mutex);
    const Headers* const last = Find(position);
    if ((last && *last == headers) || history_.size + headers.size() > kMostBytes) return;
    // An entry that is replaced stays counted, so that the sum only grows.
    history_.size += headers.size() + kEntry;
    history_.headers.insert_or_assign(position, std::move(headers));
}

void CHeaderHistory::Read(const SP_FRAME_INFO& frame) {
    if (!known_.Read(frame)) return;
    // What was learned meanwhile is no news.
    Headers all = known_.All();
    if (all == noted_) return;
    noted_ = all;
    Note(frame.framePosition, std::move(all));
}

void CHeaderHistory::Learn(const SP_FRAME_INFO& key) {
    CStreamHeaders known;
    {
        const std::lock_guard lock(history_.mutex);
        if (const Headers* const headers = Find(key.framePosition)) known.Read(key.encodeType, *headers);
    }
    known.ReadPayload(key);
    Note(key.framePosition, known.All());
}

void CHeaderHistory::Complete(SP_FRAME_INFO& frame) {
    if (!isKeyFrame(frame) || !frame.payload) return;
    CStreamHeaders known;
    {
        const std::lock_guard lock(history_.mutex);
        const Headers* const headers = Find(frame.framePosition);
        if (!headers) return;
        known.Read(frame.encodeType, *headers);
    }
    if (!known.ReadPayload(frame)) return;
    completed_ = known.PutInto({frame.payload, static_cast<std::size_t>(frame.payloadLength)});
    frame.payload = completed_.data();
    frame.payloadLength = static_cast<int>(completed_.size());
    frame.lacksHeaders = true;
}

}  // namespace Quzon::StreamParser
