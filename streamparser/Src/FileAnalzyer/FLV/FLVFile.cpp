/*
 * Indexes an FLV file and finds for each frame that is read back the header that held at its
 * place. AddFrame notes a header where it changes, on the indexing thread; RestoreFrame searches
 * these by frame position on the reading thread, under the same mutex, and makes the payload from
 * the tag again.
 */
#include "streamparser/Src/FileAnalzyer/FLV/FLVFile.h"

#include <algorithm>
#include <iterator>

#include "streamparser/Src/StreamAnalzyer/FLV/FlvStream.h"

namespace Quzon::StreamParser {

namespace {
// A hostile file can change its headers with every frame. Behind so many bytes of them the last ones hold.
constexpr std::size_t kMostBytes = 16 * 1024 * 1024;
constexpr std::size_t kEntry = 100;  // what each place takes beside them
}  // namespace

CFLVFile::CFLVFile() : CFileParseBase(std::make_unique<CFlvStream>()) {}

int CFLVFile::AddFrame(SP_FRAME_INFO& frame) {
    const Bytes header(frame.codecData, static_cast<std::size_t>(frame.codecDataLength));
    {
        const std::lock_guard lock(headers_.mutex);
        auto& known = headers_.data[frame.type];
        // Only a change makes an entry: with header A at 100 and 200 and B at 300, there are
        // entries at 100 and 300.
        const bool isNew = known.empty() || !std::ranges::equal(known.rbegin()->second, header);
        if (isNew && headers_.size + header.size() <= kMostBytes) {
            known.emplace(frame.framePosition, Header(header.begin(), header.end()));
            headers_.size += header.size() + kEntry;
        }
    }
    return CFileParseBase::AddFrame(frame);
}

int CFLVFile::RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    const auto tag = bytes.size() > FlvTag::kHead ? ReadFlvTag(bytes) : std::nullopt;
    // The tag's own length must fit in the bytes that were read, or the subspan below would reach
    // beyond them.
    if (!tag || tag->length > bytes.size() - FlvTag::kHead) return ParserResult::OutOfRange;
    {
        const std::lock_guard lock(headers_.mutex);
        const auto& known = headers_.data[frame.type];
        // Finds the first entry behind the frame; the one before it holds. In the example above, a
        // frame at 200 finds 300 and steps back to 100.
        const auto next = known.upper_bound(index.frameOffset);
        if (next == known.begin()) return ParserResult::OutOfRange;
        const Header& header = std::prev(next)->second;
        // Still valid after the lock is gone, as entries are neither changed nor removed.
        frame.codecData = header.data();
        frame.codecDataLength = static_cast<int>(header.size());
    }
    const Bytes data = bytes.subspan(FlvTag::kHead, tag->length);
    const Bytes payload =
        FlvPayload(frame.type == FrameType::Video ? ReadFlvPicture(data) : ReadFlvSound(data),
                   {frame.codecData, static_cast<std::size_t>(frame.codecDataLength)}, restored_);
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
