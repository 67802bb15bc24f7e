/*
 * Opens a file for playing, keeps an index of its frames and turns seeks, ranges and questions
 * about times into work on that index. SetSourcePath looks at the file, and SetIndexData may hand
 * over a saved index before Open. Open uses that or a record's own if it fits; else parser_ builds
 * one in the background, and its calls fill queue_ and sound_. reader_ plays from the same queue.
 * Until indexReady_ is set, some answers fall back on dates or file positions and others fail.
 * Close ends the threads, then clears the state for the next file.
 */
#include "qzplay/Src/FileSource/FileStreamSource.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Path.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {

using namespace Quzon::Infra;
namespace Qzav = Quzon::Qzav;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\FileSource\\FileStreamSource"};
constexpr std::size_t kKeyFrameSize = 40;

template <std::size_t Size>
bool isOneOf(int streamType, const int (&types)[Size]) {
    return std::ranges::find(types, streamType) != std::end(types);
}

// Formats whose index callers can't get, and those whose index isn't taken back.
constexpr int kNotExported[] = {StreamType::PS,   StreamType::TS,         StreamType::MP4,
                                StreamType::QZPS, StreamType::HikPrivate, StreamType::HikPS};
constexpr int kNotImported[] = {StreamType::PS, StreamType::TS, StreamType::HikPS};
// In streams of these types a frame can be parsed when nothing else of the file is read. An index that only
// tells where frames stand is of no use for the others.
constexpr int kSelfContained[] = {StreamType::QZAV, StreamType::QZAVVariant};

// Nothing tells how long the last group is. Its bytes pass like those of the group before.
int EndOf(const std::vector<FrameIndex>& groups) {
    // Groups at 0 ms with 1000 bytes and at 4000 ms with 500 bytes: the last is taken for half as
    // long as the one before and ends at 6000. The limit of 1.0 keeps a big last group from
    // counting longer than its neighbour. There must be at least one group.
    const FrameIndex& last = groups.back();
    if (groups.size() < 2) return last.time;
    const FrameIndex& before = groups[groups.size() - 2];
    const double part = std::min(static_cast<double>(last.length) / before.length, 1.0);
    return static_cast<int>(std::min(last.time + part * (last.time - before.time), double{INT32_MAX}));
}

// Parts by time are in seconds, while the reader seeks in milliseconds: 90 becomes 90,000. The
// 64-bit factor keeps long times from overflowing. Other kinds pass unchanged.
std::int64_t TargetOf(const FilePart& part) {
    return part.kind == SeekKind::Time ? part.from * std::int64_t{1000} : part.from;
}

}  // namespace

// The parser gets *this before construction is done, which works because its constructor just
// keeps the reference.
CFileStreamSource::CFileStreamSource(IKWDataCallback& data, IKWFileSourceListener& listener)
    : listener_(listener), parser_(*this), reader_({queue_, sound_, parser_, file_}, data, listener) {}

// Opens the file just to learn its size and times. They go into header_, against which an index is
// matched later. examined_ stays open on success until Open has a handle of its own. After a
// failure path_ and header_ are still those from before.
int CFileStreamSource::SetSourcePath(const char* path) {
    VEXO_FileStat stat{};
    examined_.Close();
    const auto refuse = [&](const char* format) {
        examined_.Close();
        QZ_LOG(kLog, LogLevel::Error, "%s fail.file=%s\n", format, path ? pathForLog(path).c_str() : "");
        return 0;
    };
    if (!examined_.Open(path, 1)) return refuse("Open file");
    if (!examined_.GetStat(&stat)) return refuse("Get stat");
    if (stat.size == 0) {
        examined_.Close();
        QZ_LOG(kLog, LogLevel::Error, "FileTotalSize equals zero!\n");
        return failWith(VEXO_ERROR_FAILED);
    }
    header_ = {};
    header_.size = stat.size;
    header_.modified = stat.modified;
    header_.created = stat.created;
    path_ = path;
    return 1;
}

// 0 means that there is no path, the parser library didn't start or indexing couldn't begin; -1
// that the file couldn't be opened.
int CFileStreamSource::Open() {
    if (path_.empty() || !CKWStreamParser::Startup()) return 0;
    if (!file_.IsOpen()) {
        file_.Close();
        // `this` is passed as index listener: OnIndexDataInfo may run inside this call and fill
        // queue_ and imported_. So the check for a usable index has to come after it.
        const bool isOpen = file_.Open(path_.c_str(), 1, this) != 0;
        examined_.Close();
        if (!isOpen) {
            file_.Close();
            return -1;
        }
    }
    if (CanUseImportedIndex()) return UseImportedIndex();
    // An index that doesn't fit goes with its entries, or the parser would add the same frames
    // behind them.
    imported_ = {};
    queue_.Clear();
    return BuildIndex(0);
}

// Records on disks have no time of modification: what stands at the last place tells whether it is still the
// same one.
bool CFileStreamSource::CanUseImportedIndex() {
    const std::size_t count = queue_.Count();
    FrameIndex last;
    std::array<std::uint8_t, Qzav::kHeaderSize> start{};
    if (!imported_.header.Matches(header_) || !isOneOf(imported_.streamType, kSelfContained)) return false;
    if (count == 0) return true;  // nothing but a beginning
    // The last entry may stand for a whole group, so the frame that begins there may be shorter
    // than the entry, but not longer.
    return queue_.Get(count - 1, last) && file_.Seek(last.position, 0) &&
           file_.Read(start.data(), static_cast<int>(start.size())) == static_cast<int>(start.size()) &&
           std::equal(Qzav::kHeaderMagic.begin(), Qzav::kHeaderMagic.end(), start.begin()) &&
           getLe<std::uint32_t>(&start[Qzav::At::TotalLength]) <= static_cast<std::uint32_t>(last.length);
}

// What there is to know is known at once, but told like that of any other file: who opens this one may hold a
// lock that the listener needs.
int CFileStreamSource::UseImportedIndex() {
    sound_.Deactivate();
    streamType_ = imported_.streamType;
    const FileHeader& index = imported_.header;
    // An unfinished index keeps its entries, and the parser goes on at the key frame where
    // SetIndexData cut it off.
    if (!index.complete) return BuildIndex(imported_.end);
    if (index.endTime != 0) SetFileTime(index.startTime, index.endTime);
    indexReady_ = true;
    reader_.SetIndexWhole(header_.size, index.complete == FileHeader::kWithHoles);
    try {
        // The times are copied into the thread, which so never reads imported_.
        teller_ = std::jthread([this, start = index.startTime, end = index.endTime] {
            // Marks the thread, so that a call which the listener makes from here can be
            // recognised as made on it.
            thisThread = &teller_;
            if (end != 0) listener_.OnFileTime(start, end);
            listener_.OnIndexProgress(1);
            listener_.OnIndexFinished(1);
        });
    } catch (const std::system_error&) {
        return 0;
    }
    return 1;
}

int CFileStreamSource::BuildIndex(std::int64_t resume) {
    if (parser_.Start(path_.c_str(), resume)) return 1;
    file_.Close();
    return 0;
}

// Opens the file again if it was closed meanwhile, this time without a listener: a record's index
// isn't offered once more.
int CFileStreamSource::Start() {
    if (reader_.IsStarted()) return -1;
    if (!file_.IsOpen()) {
        file_.Close();
        if (path_.empty() || !file_.Open(path_.c_str(), 1)) return -1;
    }
    return reader_.Start() ? 1 : -1;
}

// Ends just the reading. The file stays open, and indexing goes on.
int CFileStreamSource::Stop() {
    if (!reader_.IsStarted()) return -1;
    reader_.Stop();
    return 0;
}

// The threads end first, for they use the queue, the file and the path that are cleared below. A
// caller on one of these threads would wait for itself; WaitsForThisThread(true) tells that
// beforehand.
int CFileStreamSource::Close() {
    reader_.Stop();
    StopFrameDetect();
    parser_.Stop();
    SetFirstDate(0);
    EndThread(teller_);
    reader_.SetIndexGrowing();
    queue_.Clear();
    sound_.Clear();
    file_.Close();
    examined_.Close();
    path_.clear();
    header_ = {};
    imported_ = {};
    indexReady_ = false;
    streamType_ = 0;
    fileTime_ = 0;
    // No percentage equals -1, so the first progress of the next file is told, even if it is 0.
    lastProgress_ = -1;
    return 0;
}

// Stop has to do with the reader's thread alone; Close also ends those of the parser, the
// detection and the teller.
bool CFileStreamSource::WaitsForThisThread(bool closes) const {
    return reader_.IsThisThread() || (closes && (parser_.IsThisThread() || IsDetecting() || IsTelling()));
}

// Takes an index saved earlier, for the next Open to check against the file. The queue must be
// empty, as entries are appended and two indexes would mix.
int CFileStreamSource::SetIndexData(const void* data, int length) {
    if (!data || length <= static_cast<int>(CIndexWriter::kEntrySize)) return failWith(VEXO_ERROR_ARGUMENT);
    if (queue_.Count() > 0) return failWith(VEXO_ERROR_INDEX_FILLED);
    auto index = ReadIndexData({static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(length)});
    if (!index || isOneOf(index->streamType, kNotImported)) return failWith(VEXO_ERROR_FAILED);
    imported_ = {index->header, index->streamType, 0};
    auto end = index->entries.end();
    // Goes back to the last key frame and drops it with all that follows, since the parser will
    // find these again from there. Of key, P, P, key, P the first three stay, and imported_.end is
    // the place of the second key. Without a key frame nothing stays, and indexing starts at 0.
    if (!index->header.complete) {
        // The last group was still growing.
        while (end != index->entries.begin() && imported_.end == 0)
            if (const FrameIndex& entry = *--end;
                entry.type == FrameType::Video && isKeySubType(entry.subType))
                imported_.end = entry.position;
    }
    index->entries.erase(end, index->entries.end());
    Fill(index->entries);
    return 1;
}

// Only groups need to be told when the last one ends.
void CFileStreamSource::Fill(const std::vector<FrameIndex>& entries) {
    for (const FrameIndex& entry : entries) queue_.PushBack(entry);
    if (!entries.empty() && HoldsGroup(entries.back())) queue_.SetLastTime(EndOf(entries));
}

int CFileStreamSource::GetIndexData(void* data, int* length) const {
    return WriteIndexData(data, length, CIndexWriter::kEntrySize);
}

// So few that nobody would take them for an index stay as they are.
int CFileStreamSource::GetShortIndexData(void* data, int* length) const {
    // So many short entries take no more room than one full entry.
    constexpr std::size_t kFew = CIndexWriter::kEntrySize / CIndexWriter::kShortEntrySize;
    return WriteIndexData(data, length,
                          queue_.Count() > kFew ? CIndexWriter::kShortEntrySize : CIndexWriter::kEntrySize);
}

// Without `data` it tells the bytes needed in *length. With it, *length is the room on entry and
// the bytes used on return. A growing index may be cut: with 100 entries and room for 60, the
// first 60 are written. A whole one has to fit completely.
int CFileStreamSource::WriteIndexData(void* data, int* length, std::size_t entrySize) const {
    if (!length || isOneOf(streamType_, kNotExported)) return failWith(VEXO_ERROR_INDEX_FORMAT);
    const bool isWhole = indexReady_;  // asked first: the index may grow until it is counted
    std::size_t count = queue_.Count();
    // Keeps the size that is told at the end within an int.
    if (count > (INT32_MAX - FileHeader::kSize) / entrySize) return failWith(VEXO_ERROR_MEMORY);
    if (data) {
        const std::size_t room = *length > 0 ? static_cast<std::size_t>(*length) : 0;
        // The room must be the header plus a whole number of entries; a rest would point to a
        // caller who counts with the other entry size.
        if (room < FileHeader::kSize || (room - FileHeader::kSize) % entrySize != 0)
            return failWith(VEXO_ERROR_FAILED);
        const std::size_t fitting = (room - FileHeader::kSize) / entrySize;
        if (isWhole && fitting < count) return failWith(VEXO_ERROR_FAILED);
        count = std::min(count, fitting);
        if (count == 0) return 0;

        FileHeader header = header_;
        // 0 while the index grows, 1 when it is whole, kWithHoles when it is whole but places of
        // the file couldn't be read. UseImportedIndex passes the last on to the reader.
        header.complete = isWhole && reader_.HasHoles() ? FileHeader::kWithHoles : isWhole;
        GetFileTime(&header.startTime, &header.endTime);
        auto* to = static_cast<std::uint8_t*>(data);
        header.Write(to);
        CIndexWriter writer(streamType_, entrySize);
        FrameIndex entry;
        // Get is asked again for each entry and ends the loop if the queue has become shorter
        // since it was counted.
        for (std::size_t i = 0; i < count && queue_.Get(i, entry); ++i)
            writer.Write(to + FileHeader::kSize + i * entrySize, entry);
    }
    *length = static_cast<int>(FileHeader::kSize + count * entrySize);
    return 1;
}

// Each key frame takes 40 bytes: position at 0, length at 8, number at 12, date at 16, the rest 0.
// Without `data` just the size is told, 120 for three. With it, the room must be a multiple of 40
// and hold them all; a list without keys is then refused.
int CFileStreamSource::GetKeyFrameList(void* data, int* length) const {
    if (!length) return 0;
    std::vector<FrameIndex> keys;
    FrameIndex entry;
    // Runs until Get fails rather than to a count, so entries added meanwhile are taken along.
    for (std::size_t i = 0; queue_.Get(i, entry); ++i)
        if (entry.type == FrameType::Video && entry.subType == VideoSubType::Key) keys.push_back(entry);
    const std::size_t size = keys.size() * kKeyFrameSize;
    if (size > INT32_MAX) return 0;
    if (data) {
        const std::size_t room = *length > 0 ? static_cast<std::size_t>(*length) : 0;
        if (room % kKeyFrameSize != 0 || room < std::max(size, kKeyFrameSize) || keys.empty()) return 0;
        auto* to = static_cast<std::uint8_t*>(data);
        std::fill_n(to, size, std::uint8_t{0});
        for (const FrameIndex& key : keys) {
            putLe(to, static_cast<std::uint64_t>(key.position));
            putLe(to + 8, static_cast<std::uint32_t>(key.length));
            putLe(to + 12, static_cast<std::uint32_t>(key.number));
            putLe(to + 16, ToCallersSeconds(key.absoluteTime));
            to += kKeyFrameSize;
        }
    }
    *length = static_cast<int>(size);
    return 1;
}

int CFileStreamSource::GetTotalFrames() const {
    return indexReady_ ? queue_.FrameCount() : failWith(VEXO_ERROR_NO_INDEX, -1);
}

int CFileStreamSource::GetFileTime(std::uint32_t* start, std::uint32_t* end) const {
    // Start and end share one value, the start in the upper 32 bits. One read gets both, so they
    // belong together even if the parser's thread sets new ones. On failure the arguments stay
    // untouched, on which GetFileTimeMs relies with its zeros.
    const std::uint64_t both = fileTime_;
    const auto from = static_cast<std::uint32_t>(both >> 32), to = static_cast<std::uint32_t>(both);
    if (both == 0 || to < from) return 0;
    *start = from;
    *end = to;
    return 1;
}

// Widens the file's time by the dates of frames from after a clock was set back. If the file's own
// time is unknown, those dates stand alone.
int CFileStreamSource::GetShownTimes(std::uint32_t* first, std::uint32_t* last) const {
    const bool isKnown = GetFileTime(first, last) != 0;
    const auto dates = queue_.GetSetBackDates();
    constexpr std::int64_t kMost = 86'400;  // by which a clock is set back: a date farther away is damaged
    // With a file that begins at 1,000,000, a first date of 950,000 is believed and one of 900,000
    // is not, being more than 86,400 seconds earlier. One such date discards the pair. kMost has
    // 64 bits, so the sums can't wrap.
    const bool isDamaged =
        dates && isKnown && (dates->first + kMost < *first || dates->second > *last + kMost);
    if (!dates || isDamaged) return isKnown;
    *first = isKnown ? std::min(*first, dates->first) : dates->first;
    *last = isKnown ? std::max(*last, dates->second) : dates->second;
    return 1;
}

std::uint32_t CFileStreamSource::GetFrameDate(int number) const {
    // 0 asks for the start of the file and a negative number for its end. Both come from
    // fileTime_, and without a start the answer is 0.
    if (number > 0) return queue_.GetFrameDate(number);
    const std::uint64_t both = fileTime_;  // known before there is an index
    const auto first = static_cast<std::uint32_t>(both >> 32);
    return number == 0 || first == 0 ? first : static_cast<std::uint32_t>(both);
}

// Before the index is ready the dates must do: from 100 to 160 gives 60,000 ms. Unknown dates give
// 0, and anything above INT32_MAX, about 24.8 days, is cut to it.
int CFileStreamSource::GetFileTimeMs() const {
    if (IsSoundOnly()) return sound_.LastTime();
    if (indexReady_) return queue_.LastTime();
    std::uint32_t start = 0, end = 0;
    GetFileTime(&start, &end);
    return static_cast<int>(std::min<std::int64_t>((std::int64_t{end} - start) * 1000, INT32_MAX));
}

int CFileStreamSource::SeekByFrame(int number) {
    reader_.Seek(number, SeekKind::Frame);
    return 1;
}

// `before` counts as 1: one byte before the picture lies in what precedes it, and one number less
// is the picture before.
int CFileStreamSource::SeekToPicture(const FrameNode& picture, bool before) {
    // Where numbers can change, the place tells which picture it is.
    if (reader_.HasBeenAhead()) return SeekByFilePosition(picture.position - before);
    return SeekByFrame(picture.number - before);
}

int CFileStreamSource::SeekByTime(int milliseconds) {
    reader_.Seek(milliseconds, SeekKind::Time);
    return 1;
}

int CFileStreamSource::SeekByAbsTime(const LocalDateTime& time) {
    reader_.Seek(time.ToTime(), SeekKind::AbsTime);
    return 0;
}

int CFileStreamSource::SeekShownAt(std::uint32_t absoluteTime) {
    reader_.SeekShownAt(absoluteTime);
    return 1;
}

int CFileStreamSource::SeekByFilePosition(std::int64_t position) {
    reader_.Seek(position, SeekKind::Position);
    return 1;
}

// Goes by time once the index is ready, else by bytes: 0.25 of 4,000,000 bytes is position
// 1,000,000, whatever time that is. Fractions outside 0 to 1 are brought to the nearer end, and
// NaN to 0, as it fails the comparison.
int CFileStreamSource::SetPlayPos(float fraction) {
    if (header_.size == 0) return -1;
    const double part = fraction > 0 ? std::min(double{fraction}, 1.0) : 0;
    if (indexReady_) return SeekByTime(static_cast<int>(GetFileTimeMs() * part));
    return SeekByFilePosition(static_cast<std::int64_t>(static_cast<double>(header_.size) * part));
}

int CFileStreamSource::SetPlayPosByFileOffset(std::int64_t position) {
    return header_.size < position ? 0 : SeekByFilePosition(position);
}

int CFileStreamSource::SetDirection(int direction, int frame, int streamNumber) {
    return reader_.SetDirection(direction, frame, streamNumber) ? 1 : failWith(VEXO_ERROR_STATE, -1);
}

// The whole file can be chosen at any moment, and progress then counts in its bytes again. A part
// needs the finished index, as its limits are looked up there; until then the answer is 0.
int CFileStreamSource::SetPlayRange(const FilePart& part) {
    if (part.isAll()) {
        queue_.EndRange();
        reader_.SetProgress(CFrameReader::Progress{0, header_.size, true});
        return 1;
    }
    const auto range = indexReady_ ? queue_.SetRange(part) : std::nullopt;
    if (!range) return 0;
    reader_.PlayPart({range->begin, range->end, false}, TargetOf(part), part.kind);
    return 1;
}

int CFileStreamSource::SeekToPart(const FilePart& part) {
    reader_.Seek(TargetOf(part), part.kind);
    return 1;
}

// Keeps two kinds of no apart: NO_INDEX while the index doesn't reach that date, so that asking
// later may help, and NO_FRAME when there is no picture.
int CFileStreamSource::HasPictureAt(std::uint32_t absoluteTime) const {
    const bool isKnown = indexReady_ || queue_.Reaches(absoluteTime, SeekKind::AbsTime);
    if (!isKnown) return failWith(VEXO_ERROR_NO_INDEX);
    return queue_.GetShownAt(absoluteTime) ? 1 : failWith(VEXO_ERROR_NO_FRAME);
}

FilePart CFileStreamSource::PartOf(std::uint32_t from, std::uint32_t to) const {
    // Without a start date the caller's numbers can only be seconds from the beginning of the
    // file.
    if (fileTime_ >> 32 == 0) return {from, to, SeekKind::Time};
    return {FromCallersSeconds(from), FromCallersSeconds(to), SeekKind::AbsTime};
}

bool CFileStreamSource::HasSoundAlone(int milliseconds) const {
    return queue_.HasSoundAlone(milliseconds, SeekKind::Time);
}

int CFileStreamSource::GetFrameAt(int milliseconds) const { return queue_.FrameAt(milliseconds); }

// A picture may carry a number and time from before the index reached it. Its position doesn't
// change, so the entry there gives the present ones. A position equal to the file size stands for
// the end and gets the last frame: number 249 of 250. If neither applies, the picture stays as it
// is.
FrameNode CFileStreamSource::Counted(FrameNode picture) const {
    FrameNode entry;
    if (!reader_.HasBeenAhead()) return picture;
    if (queue_.GetAt(picture.position, entry)) {
        picture.number = entry.number;
        picture.time = entry.time;
    } else if (picture.position == header_.size && indexReady_) {  // the end
        picture.number = queue_.FrameCount() - 1;
        picture.time = queue_.LastTime();
    }
    return picture;
}

bool CFileStreamSource::GetKeyFramePos(int value, int kind, FrameNode* frame) const {
    return queue_.GetKeyFrame(value, kind, false, *frame);
}

bool CFileStreamSource::GetNextKeyFramePos(int value, int kind, FrameNode* frame) const {
    return queue_.GetKeyFrame(value, kind, true, *frame);
}

bool CFileStreamSource::GetKeyFramePosByAbsTime(std::uint32_t time, FrameNode* frame) const {
    return queue_.GetKeyFrameByAbsTime(time, false, *frame);
}

bool CFileStreamSource::GetNextKeyFramePosByAbsTime(std::uint32_t time, FrameNode* frame) const {
    return queue_.GetKeyFrameByAbsTime(time, true, *frame);
}

// Indexing and playing decrypt separately, so both get the key; the same goes for SetKeyRecord.
int CFileStreamSource::SetDecryptKey(const void* key, int length) {
    parser_.SetDecryptKey(key, length);
    reader_.Stream().SetDecryptKey(key, length);
    return 0;
}

int CFileStreamSource::SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size) {
    parser_.SetKeyRecord(type, record, size);
    reader_.Stream().SetKeyRecord(type, record, size);
    return 0;
}

// Refused on the detecting thread, which would have to wait for itself: assigning to a running
// jthread stops and joins it.
int CFileStreamSource::StartFrameDetect() {
    if (IsDetecting()) return failWith(VEXO_ERROR_STATE);
    detector_ = std::jthread([this](const std::stop_token& stop) {
        thisThread = &detector_;
        DetectFrames(stop);
    });
    return 1;
}

// The detecting thread can only ask itself to stop, and ends after the listener's call returns.
// For others the assignment also waits until it has ended.
int CFileStreamSource::StopFrameDetect() {
    if (IsDetecting())
        detector_.request_stop();
    else
        detector_ = {};
    return 1;
}

// Uses a file handle of its own, so that its seeks don't move the place where the reader stands in
// file_.
void CFileStreamSource::DetectFrames(const std::stop_token& stop) {
    CFileAccessor file;
    if (!file.Open(path_.c_str(), 1)) return;
    std::vector<std::uint8_t> bytes;
    FrameIndex entry;
    for (std::size_t i = 0; !stop.stop_requested(); ++i) {
        // Only the next frame tells that this one isn't the last.
        while (queue_.Count() <= i + 1 && !reader_.IsIndexWhole() && !stop.stop_requested())
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        // Once the index is whole, a missing entry means that all have been told.
        if (!queue_.Get(i, entry)) return;
        bytes.resize(static_cast<std::size_t>(entry.length));
        file.Seek(entry.position, 0);
        int read = 0;
        // Goes on after short reads; 0 bytes end it. A frame that stays incomplete is skipped, and
        // the next one is tried.
        for (int count = -1; read < entry.length && count != 0; read += count)
            count = file.Read(bytes.data() + read, entry.length - read);
        if (read < entry.length) continue;
        FrameNode node;
        CopyIndexToFrameIndex(&node, &entry);
        node.frame.frame = bytes.data();
        // A header length beyond the frame is cut: 120 in a frame of 100 gives an empty payload at
        // its end, not a pointer outside the buffer.
        node.frame.payload = bytes.data() + std::clamp(entry.headerLength, 0, entry.length);
        node.frame.payloadLength = entry.length - std::clamp(entry.headerLength, 0, entry.length);
        // The node points into `bytes`, which the next round overwrites, so the listener has to
        // use or copy the frame during the call.
        listener_.OnFramePosition(node, i + 1 == queue_.Count());
    }
}

void CFileStreamSource::OnIndexEntry(const FrameNode& entry) {
    FrameIndex index;
    CopyFrameIndexToIndex(&index, &entry);
    // DateAt differs from 0 only in a file without dates whose first one was set: with 1000 and a
    // time of 2500 ms the entry gets 1002. Otherwise the entry keeps its own date.
    if (const std::uint32_t date = parser_.DateAt(entry.time)) index.absoluteTime = date;
    queue_.PushBack(index);
    sound_.PushBack(index);
    // An entry with another status may not know its stream type and must not overwrite the one
    // found.
    if (entry.frame.status == FrameStatus::Ok) streamType_ = entry.frame.streamType;
}

// The state is set before the listener hears of it, so that what it asks during the call, such as
// GetTotalFrames, is already answered from the finished index.
void CFileStreamSource::OnIndexFinished() {
    const bool isSound = sound_.IsActive(true);
    indexReady_ = isSound || queue_.Count() > 0;
    reader_.SetIndexWhole(header_.size, parser_.HasHoles());
    OnIndexProgress(100);
    listener_.OnIndexFinished(isSound || queue_.FrameCount() > 0);
}

void CFileStreamSource::OnIndexFailed() {
    indexReady_ = false;
    // No more entries will come after a failure either. DetectFrames waits for more until the
    // index counts as whole, and would otherwise wait on.
    reader_.SetIndexWhole(header_.size, parser_.HasHoles());
    listener_.OnIndexFinished(0);
}

void CFileStreamSource::OnFileTime(std::uint32_t start, std::uint32_t end) {
    SetFileTime(start, end);
    // Without a start the end isn't taken for a date either, and the reader gets 0.
    reader_.SetLastDate(start != 0 ? end : 0);
    listener_.OnFileTime(start, end);
}

// Repeated percentages are dropped, and the others go on as a fraction: 45 becomes 0.45.
void CFileStreamSource::OnIndexProgress(int percent) {
    if (percent == std::exchange(lastProgress_, percent)) return;
    listener_.OnIndexProgress(static_cast<float>(percent) / 100);
}

// Comes while Open is opening the file. The record's own index is stored as if a caller had handed
// over a whole one, with this file's header so that it matches, and Open then takes the path for
// imported indexes. If it can't be used, nothing changes and the parser indexes the file.
void CFileStreamSource::OnIndexDataInfo(const std::uint8_t* data, std::uint32_t length,
                                        std::uint64_t fileSize) {
    if (imported_.header.Matches(header_)) return;  // the caller's index knows every frame
    const auto groups = ReadRecordIndex({data, length}, fileSize);
    if (!groups || !CanBeginAt(groups->front().position)) return;
    queue_.Clear();
    Fill(*groups);
    imported_ = {header_, StreamType::QZAV, 0};
    imported_.header.complete = 1;
    imported_.header.startTime = groups->front().absoluteTime;
    imported_.header.endTime = groups->back().absoluteTime;
}

// Whether pictures begin there that need none of an earlier group, as "smart" ones do: those are found by the
// parser.
bool CFileStreamSource::CanBeginAt(std::int64_t position) {
    // Judges by the first MiB from there: the frame at its very start must be a key frame, and no
    // KeySmart may follow within it. If nothing can be read or parsed, isKey stays false. This
    // moves file_, so whoever is opening it has to seek afterwards, as ReadHeader does.
    std::vector<std::uint8_t> bytes(1024 * 1024);
    if (!file_.Seek(position, 0)) return false;
    const int read = file_.Read(bytes.data(), static_cast<int>(bytes.size()));
    const int handle = SP_CreateStreamParser(0);
    if (read > 0) SP_InputData(handle, bytes.data(), read);
    bool isKey = false, hasSmart = false;
    SP_FRAME_INFO frame;
    while (SP_GetOneFrame(handle, &frame) == ParserResult::Ok) {
        if (frame.framePosition == 0) isKey = isKeyFrame(frame);
        hasSmart = hasSmart || (frame.type == FrameType::Video && frame.subType == VideoSubType::KeySmart);
    }
    SP_Destroy(handle);
    return isKey && !hasSmart;
}

}  // namespace qzplay
