/*
 * Gets the picture headers that a key frame lacks from other key frames. KeyHeaders takes codec,
 * size and headers from one key frame, and the searches compare codec and size. Within a record
 * the first key frame is tried, then the place where the format changed is found by halving the
 * index; both results are kept for later calls. When the first key frame of a disk record lacks
 * headers too, the search goes back through earlier records. It ends early when goesOn says so.
 */
#include "qzplay/Src/FileSource/HeaderSearch.h"

#include "infra/Records/DiskRecord.h"
#include "qzfs/RecordQuery.h"
#include "qzplay/Src/FileSource/FileQZ.h"
#include "streamparser/Src/ESParse/StreamHeaders.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {

using GoesOn = CRecordFrames::GoesOn;

namespace {

// So many records of a camera last for weeks. A disk that was made up can have a hundred times as many
// without headers, and each of them would keep who opens it waiting for all others.
constexpr int kMostBefore = 5000;

std::optional<KeyHeaders> ReadKey(CRecordFrames& frames) {
    SP_FRAME_INFO key;
    return frames.NextKey(key) ? std::optional<KeyHeaders>(key) : std::nullopt;
}

std::optional<KeyHeaders> ReadFirstKey(CFileAccessor& record, const GoesOn& goesOn, const CKeyRing* keys) {
    CRecordFrames frames(record, FirstFrameOf(record), goesOn, keys);
    SP_FRAME_INFO key;
    return frames.FirstKey(key) ? std::optional<KeyHeaders>(key) : std::nullopt;
}

// Those that hold at the end of a record, for pictures of this format.
std::optional<KeyHeaders> ReadLast(CFileAccessor& record, const KeyHeaders& wanted, const GoesOn& goesOn,
                                   const CKeyRing* keys) {
    CRecordFrames frames(record, FirstFrameOf(record), goesOn, keys);
    std::optional<KeyHeaders> last;
    // Goes on behind a match, since later headers replace earlier ones.
    while (const auto key = ReadKey(frames))
        if (key->isWhole && key->HasFormatOf(wanted)) last = key;
    return last;
}

}  // namespace

KeyHeaders::KeyHeaders(const SP_FRAME_INFO& key)
    : encodeType(key.encodeType), width(key.width), height(key.height) {
    Quzon::StreamParser::CStreamHeaders own;
    own.ReadPayload(key);
    // A payload that stays encrypted can't show whether headers are missing. It counts as whole,
    // so that no search begins for it.
    const bool isReadable = key.encryption.method == 0 || key.encryption.decrypted;
    isWhole = !isReadable || own.HasAllKinds();
    if (isWhole) headers = own.All();
}

void KeyHeaders::GiveTo(int handle) const {
    SP_SetHeaders(handle, encodeType, headers.data(), static_cast<int>(headers.size()));
}

std::int64_t BeginOf(const CFileAccessor& record, const FrameNode& first) {
    constexpr std::int64_t kMostBefore = 4 * 1024 * 1024;  // a picture and keys take less
    const bool isOnDisk = record.Kind() == FileKind::DiskRecord;
    // In a file, a first frame at 3,000,000 gives 0, so that what stands before it is read too;
    // one at 5,000,000 is beyond the 4,194,304 bytes and stays.
    return isOnDisk || first.position > kMostBefore ? first.position : 0;
}

std::optional<KeyHeaders> FindHeadersBefore(const char* record, const GoesOn& goesOn, const CKeyRing* keys) {
    _FILE_INFO at{}, before{};
    if (FileKindOf(record) != FileKind::DiskRecord || !SplitRecordPath(record, at)) return std::nullopt;
    CFileAccessor file;
    const auto own = file.Open(record, 1) ? ReadFirstKey(file, goesOn, keys) : std::nullopt;
    if (!own || own->isWhole) return std::nullopt;
    for (int i = 0; i < kMostBefore && goesOn() && Quzon::QZFS::FindRecordBefore(at, before);
         ++i, at = before) {
        file.Close();
        const auto key =
            file.Open(RecordPath(before).c_str(), 1) ? ReadFirstKey(file, goesOn, keys) : std::nullopt;
        // Records that can't be read or lack headers themselves are passed over, but count towards
        // the limit.
        if (!key || !key->isWhole) continue;
        // The first record with whole headers ends the search. If it begins with another format,
        // the wanted one can only have come later in it, so all its key frames are read.
        return key->HasFormatOf(*own) ? key : ReadLast(file, *own, goesOn, keys);
    }
    return std::nullopt;
}

std::optional<KeyHeaders> CHeaderSearch::Read(std::int64_t position, const GoesOn& goesOn) const {
    CRecordFrames frames(record_, position, goesOn, &keys_);
    return ReadKey(frames);
}

std::optional<KeyHeaders> CHeaderSearch::ReadFirst(const FrameNode& first, const GoesOn& goesOn) const {
    const auto key = Read(BeginOf(record_, first), goesOn);
    if (!key || key->isWhole) return key;
    const auto before = FindHeadersBefore(record_.Path().c_str(), goesOn, &keys_);
    // The incomplete key is still of use: Find compares its format, though choose refuses its
    // headers.
    return before ? before : key;
}

const KeyHeaders* CHeaderSearch::Find(const FrameNode& entry, const KeyHeaders& key, const GoesOn& goesOn) {
    const auto choose = [&](const std::optional<KeyHeaders>& found) {
        // Points into first_ or changed_, hence the reference parameter: a copy would be gone on
        // return.
        return found && found->isWhole && found->HasFormatOf(key) ? &*found : nullptr;
    };
    FrameNode before, between, behind = entry;
    if (!index_.GetKeyFrame(0, SeekKind::Frame, false, before)) return nullptr;
    if (!first_) first_ = ReadFirst(before, goesOn);
    if (!first_ || first_->HasFormatOf(key)) return choose(first_);
    if (entry.position >= changed_.begin && entry.position <= changed_.end) return choose(changed_.key);

    // From here to there the format changes at least once.
    while (goesOn()) {
        // `before` has another format or can't be read, `behind` has the wanted one. With 0 and
        // 100 the middle is 50; if that leads back to key frame 0, the next one behind 0 is taken,
        // so that the range shrinks each time.
        index_.GetKeyFrame((before.number + behind.number) / 2, SeekKind::Frame, false, between);
        if (between.number <= before.number)
            index_.GetKeyFrame(before.number, SeekKind::Frame, true, between);
        if (between.number >= behind.number) {
            // No key frame is left between the two, so `behind` is where the format began. Its
            // headers serve key frames from there to the entry without another search.
            changed_ = {behind.position, entry.position, Read(behind.position, goesOn)};
            return choose(changed_.key);
        }
        const auto found = Read(between.position, goesOn);
        (found && found->HasFormatOf(key) ? behind : before) = between;
    }
    return nullptr;
}

}  // namespace qzplay
