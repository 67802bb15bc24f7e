/*
 * Indexes a record with one stream and decrypts frames read back with another, parser_, so the two
 * threads share no keys in use. AddFrame notes where keys are distributed; before an encrypted
 * frame is restored, LearnKeysBefore feeds parser_ the key frames ahead of it, which also works
 * after a jump backwards.
 */
#include "streamparser/Src/FileAnalzyer/QZAV/QZAVFile.h"

#include <algorithm>

namespace Quzon::StreamParser {

int CQZAVFile::SetDecryptKey(int type, const void* key, int length) {
    // A key that parser_ refuses doesn't reach the base class.
    const int result = parser_->SetDecryptKey(type, key, length);
    return result == ParserResult::Ok ? CFileParseBase::SetDecryptKey(type, key, length) : result;
}

int CQZAVFile::AddFrame(SP_FRAME_INFO& frame) {
    if (frame.type == FrameType::Data && frame.subType == CQZAVStream::kKeyDistribution) {
        const std::lock_guard lock(keyFrames_.mutex);
        keyFrames_.entries.push_back(GetIndexCount(IndexFilter::All));  // the number that it gets now
    }
    return CFileParseBase::AddFrame(frame);
}

int CQZAVFile::RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    if (frame.encryption.method == 8 || frame.encryption.method == 9) LearnKeysBefore(index.entry);
    return parser_->ParseRecord(bytes, frame);
}

// A stream remembers ten keys, so the last ten frames that brought one leave it as it was at this place.
void CQZAVFile::LearnKeysBefore(std::int64_t entry) {
    // Copied under the lock, because the indexing thread may append meanwhile; the frames are then
    // read without holding it. Entries are noted in rising order, as lower_bound needs.
    std::vector<std::int64_t> last;
    {
        const std::lock_guard lock(keyFrames_.mutex);
        const auto& all = keyFrames_.entries;
        const auto end = std::ranges::lower_bound(all, entry);
        last.assign(end - std::min<std::ptrdiff_t>(10, end - all.begin()), end);
    }
    if (last.empty() || last.back() == learned_) return;
    learned_ = last.back();
    std::vector<std::uint8_t> bytes;
    SP_INDEX_INFO index;
    SP_FRAME_INFO frame;
    for (const std::int64_t key : last)
        if (ReadFrame(key, bytes, index, frame) == ParserResult::Ok) parser_->ParseRecord(bytes, frame);
}

}  // namespace Quzon::StreamParser
