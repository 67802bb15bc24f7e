#include "qzplay/Src/FileSource/FrameReader.h"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameHole.h"
#include "infra/Records/FrameTime.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {
constexpr LogSource kLog{"VEXOSDK", "Src\\FileSource\\FileStreamSource"};
constexpr std::size_t kBuffer = 1024 * 1024;
// So often the index is asked whether it has grown.
constexpr std::chrono::milliseconds kPause{10};
}  // namespace

bool CFrameReader::Start() {
    try {
        thread_ = std::jthread([this](const std::stop_token& stop) {
            thisThread = &thread_;
            Run(stop);
        });
    } catch (const std::system_error&) {
        return false;
    }
    return true;
}

void CFrameReader::Stop() {
    EndThread(thread_);
    stream_.Close();
    {
        const std::lock_guard lock(shared_.mutex);
        shared_.seek.reset();
        shared_.progress.reset();
        shared_.direction = PlayDirection::Forward;
        shared_.startNumber = -1;
        shared_.endReported = false;
    }
    direction_ = PlayDirection::Forward;
    startNumber_ = lastTime_ = -1;
    sought_.reset();
    owesTarget_ = isLost_ = knowsKeys_ = hasSeenHole_ = false;
    gap_ = {};
    before_ = {};
    lastKey_.reset();
    headers_.Clear();
    ahead_.Close();
    found_.reset();
    canGoOn_ = true;
    index_.frames.Rewind();
    index_.sound.Rewind();
}

void CFrameReader::SetIndexWhole(std::int64_t fileSize, bool hasHoles) {
    hasHoles_ = hasHoles;
    wholeSize_ = fileSize;
    {
        const std::lock_guard lock(shared_.mutex);
        shared_.hasNews = true;
    }
    shared_.changed.notify_one();
}

void CFrameReader::Seek(std::int64_t target, int kind) {
    const std::lock_guard lock(shared_.mutex);
    Ask({target, kind}, -1);
}

void CFrameReader::SeekShownAt(std::uint32_t absoluteTime) {
    const std::lock_guard lock(shared_.mutex);
    Ask({.value = absoluteTime, .kind = SeekKind::AbsTime, .isShown = true}, -1);
}

void CFrameReader::Ask(const Target& target, int startNumber) {
    shared_.seek = target;
    shared_.startNumber = startNumber;
    shared_.endReported = false;
    shared_.hasNews = true;
    shared_.changed.notify_one();
}

bool CFrameReader::SetDirection(int direction, int frame, int streamNumber) {
    const std::lock_guard lock(shared_.mutex);
    if (shared_.direction == direction) return false;
    shared_.direction = direction;
    Ask({frame, SeekKind::Frame}, streamNumber);
    return true;
}

void CFrameReader::SetProgress(std::optional<Progress> progress) {
    const std::lock_guard lock(shared_.mutex);
    // Where a part ended, play may go on.
    if (shared_.progress && !shared_.progress->isWhole) {
        shared_.endReported = false;
        shared_.hasNews = true;
        shared_.changed.notify_one();
    }
    shared_.progress = progress;
}

void CFrameReader::PlayPart(const Progress& part, std::int64_t target, int kind) {
    const std::lock_guard lock(shared_.mutex);
    shared_.progress = part;
    Ask({target, kind}, -1);
}

void CFrameReader::Run(const std::stop_token& stop) {
    stop_ = stop;
    hasBegun_ = false;
    while (!stop.stop_requested())
        if (!Step()) Pause();
    hurry_.Set(false);
    data_.FlushDecoders();
}

void CFrameReader::Pause() {
    hurry_.Set(false);  // only the index leads on
    std::unique_lock lock(shared_.mutex);
    const auto hasNews = [this] { return shared_.hasNews; };
    if (shared_.endReported)
        shared_.changed.wait(lock, stop_, hasNews);
    else
        shared_.changed.wait_for(lock, stop_, kPause, hasNews);
    shared_.hasNews = false;
}

// False when there is nothing to do at the moment.
bool CFrameReader::Step() {
    const std::int64_t wholeSize = wholeSize_;  // asked first: entries may come at any moment
    const bool isWhole = wholeSize != kGrowing;
    const bool isSound = index_.sound.IsActive(isWhole);
    if (!CarryOutSeek(isWhole, isSound)) return false;
    if (IsSeekAsked()) return true;  // meanwhile: nothing is wanted from here
    if (Frames().HasReadGroup()) EndGroup();
    FrameNode entry;
    int mode = FrameMode::Play;
    if (!(isSound ? index_.sound.Next(entry) : Next(entry, mode))) {
        if (std::exchange(sought_, std::nullopt) && lastTime_ >= 0) SeekLastPicture();
        if (ahead_.IsInUse() ? ahead_.HasEnded() : isWhole)
            ReportEnd(isWhole ? wholeSize : ahead_.RecordSize());
        return false;
    }
    const bool isPicture = entry.frame.type == FrameType::Video;
    const bool isBackward = direction_ == PlayDirection::Backward;
    if (owesTarget_ && isPicture && mode == FrameMode::Play && !isBackward) mode = FrameMode::Target;
    if (isBackward && HoldsGroup(entry)) mode = FrameMode::Play;  // FindPlace tells where it ends
    if (!HoldsGroup(entry)) sought_.reset();                      // the entry itself is the picture
    entry.hasPassed = mode == FrameMode::Target && std::exchange(passesTarget_, false);
    hurry_.Set(!hasBegun_);
    const bool isRead = !LiesInGap(entry) &&
                        (entry.entry >= 0 ? ReadThroughParser(entry, mode) : ReadByPosition(entry, mode));
    if (isBackward) sought_.reset();  // all further ones lie before it
    if (mode == FrameMode::Target) owesTarget_ = !isRead;
    hasBegun_ = hasBegun_ || (isRead && (isPicture || isSound) && mode != FrameMode::Decode);
    if (!isLost_ && (isPicture || isSound)) TellProgress(entry);  // sound may stand far from them
    return true;
}

bool CFrameReader::IsSeekAsked() {
    const std::lock_guard lock(shared_.mutex);
    return shared_.seek.has_value();
}

// Whoever looks for the place of a seek asks, too.
bool CFrameReader::IsOtherWanted() {
    const std::lock_guard lock(shared_.mutex);
    return stop_.stop_requested() || (shared_.seek && shared_.seek != finding_);
}

// The last picture stands in for one that was sought behind it, unless something else is wanted by now.
void CFrameReader::SeekLastPicture() {
    const std::lock_guard lock(shared_.mutex);
    if (!shared_.seek) Ask({lastTime_, SeekKind::Time}, -1);
}

// False while it has to wait.
bool CFrameReader::CarryOutSeek(bool isWhole, bool isSound) {
    std::optional<Target> seek;
    {
        const std::lock_guard lock(shared_.mutex);
        seek = shared_.seek;
    }
    if (!seek) return true;
    hasBegun_ = false;
    hurry_.Set(true);
    const bool isReached = isWhole || index_.frames.Reaches(seek->value, seek->kind, lastDate_);
    if (!isReached && !FindAhead(*seek)) return false;
    {
        const std::lock_guard lock(shared_.mutex);
        if (shared_.seek != seek) return false;  // a newer one has come meanwhile
        shared_.seek.reset();
        direction_ = shared_.direction;
        startNumber_ = std::exchange(shared_.startNumber, -1);
    }
    if (!isReached || ahead_.IsInUse()) lastKey_.reset();  // its number may be that of another one
    if (isReached)
        ahead_.Clear();
    else
        found_ = seek;
    seek = FindShown(*seek);
    owesTarget_ = isLost_ = passesTarget_ = false;
    gap_ = {};
    sought_.reset();
    lastTime_ = -1;
    const bool canGoOn = std::exchange(canGoOn_, isReached) && isReached && soughtAfter_ == 0;
    const auto inGroup = canGoOn && direction_ == PlayDirection::Forward && !isSound
                             ? index_.frames.FindInGroup(seek->value, seek->kind)
                             : std::nullopt;
    if (inGroup && data_.GoOn(*inGroup)) {
        index_.frames.GoOnTo(*inGroup);
        return true;
    }
    before_ = {};
    passesTarget_ =
        !isSound && direction_ == PlayDirection::Forward && Frames().HasSoundAlone(seek->value, seek->kind);
    if (!(isSound ? index_.sound.Seek(seek->value, seek->kind)
                  : Frames().Seek(direction_, seek->value, seek->kind)))
        QZ_LOG(kLog, LogLevel::Error, "Seek failed.\n");
    else if ((seek->kind == SeekKind::Time || seek->kind == SeekKind::AbsTime) && !passesTarget_)
        sought_ = seek;
    data_.FlushFrame(PlayDirection::Forward, 1);
    return true;
}

// Where sound leads to the moment itself, it stands behind the last picture anyway.
CFrameReader::Target CFrameReader::FindShown(const Target& seek) {
    soughtAfter_ = 0;
    if (!seek.isShown || Frames().HasSoundAlone(seek.value, seek.kind)) return seek;
    const auto shown = Frames().GetShownAt(static_cast<std::uint32_t>(seek.value));
    if (!shown) return seek;
    constexpr std::int64_t kSecond = 1000;
    if (direction_ == PlayDirection::Forward)
        soughtAfter_ = static_cast<int>(std::min<std::int64_t>((seek.value - *shown) * kSecond, INT32_MAX));
    return {*shown, seek.kind};
}

// The frames around a moment that the index doesn't reach yet. False: it has to come so far.
bool CFrameReader::FindAhead(const Target& seek) {
    if (seek.waits || seek.kind == SeekKind::Frame || lastDate_ == 0) return false;
    FrameNode first;
    if (!index_.frames.GetKeyFrame(0, SeekKind::Frame, false, first) || first.entry < 0 ||
        index_.parser.ReadFrame(first) != ParserResult::Ok)
        return false;
    const int type = first.frame.streamType;
    finding_ = seek;
    const bool isFound =
        (type == StreamType::QZAV || type == StreamType::QZAVVariant) &&
        ahead_.Find({index_.file.Path(), first, lastDate_, index_.frames.IsRising()}, seek.value, seek.kind);
    finding_.reset();
    if (isFound) {
        hasBeenAhead_ = true;
        return true;
    }
    const std::lock_guard lock(shared_.mutex);
    if (shared_.seek == seek) shared_.seek->waits = true;
    return false;
}

// What is needed there stands earlier in the record, where only the index finds it.
void CFrameReader::GiveUpAhead() {
    ahead_.Clear();
    const std::lock_guard lock(shared_.mutex);
    if (shared_.seek || !found_) return;
    Ask({found_->value, found_->kind, true, found_->isShown}, -1);
}

// Goes over to the index as soon as that has come so far, with a group of pictures.
bool CFrameReader::Next(FrameNode& entry, int& mode) {
    if (!ahead_.IsInUse()) return index_.frames.Next(entry, mode);
    if (!ahead_.Next(entry, mode)) return false;
    if (mode != FrameMode::Play || !isKeyFrame(entry.frame) || !index_.frames.GoOnFrom(entry.position))
        return true;
    ahead_.Clear();
    return index_.frames.Next(entry, mode);
}

// Backward play has read a group. Pictures that had no room are read again.
void CFrameReader::EndGroup() {
    startNumber_ = -1;
    const auto oldest = data_.OnGroupEnd();
    if (!oldest) return;
    const bool isInEntry = oldest->entry < 0 && HoldsGroup(entry_);
    if (isInEntry && oldest->frame.number <= 0) return;
    if (isInEntry) startNumber_ = oldest->frame.number - 1;
    index_.frames.ReadGroupAgain(oldest->number, isInEntry);
}

bool CFrameReader::ReadThroughParser(FrameNode& entry, int mode) {
    int result = ParserResult::NotYet;
    while (result == ParserResult::NotYet) {
        if (IsSeekAsked() || stop_.stop_requested()) {
            canGoOn_ = false;  // those behind this frame may build on it
            return false;
        }
        result = index_.parser.ReadFrame(entry);
    }
    if (result != ParserResult::Ok) {
        if (result == ParserResult::OutOfRange) WidenGap(entry.position);
        TellLost();
        // Whether others build on a picture may still be there.
        if (entry.frame.hasHole && entry.frame.type == FrameType::Video) Deliver(entry, mode);
        return false;
    }
    isLost_ = false;
    gap_ = {};
    if (const std::uint32_t date = index_.parser.DateAt(entry.time)) entry.frame.time = TimeAt<SP_TIME>(date);
    data_.OnRawData(entry.frame.frame, entry.frame.frameLength);
    Deliver(entry, mode);
    return true;
}

void CFrameReader::Deliver(FrameNode& node, int mode) {
    if (mode == FrameMode::Target) node.soughtAfter = std::exchange(soughtAfter_, 0);
    node.isBehindHole = LacksPictures(node);
    hasSeenHole_ = hasSeenHole_ || node.isBehindHole || node.frame.hasHole;
    data_.DealFrame(direction_, node, mode);
}

// Whether pictures have stood before this one that can't be had, and on which it may build. Numbers alone
// don't tell: they jump where a recording paused.
bool CFrameReader::LacksPictures(const FrameNode& node) {
    const SP_FRAME_INFO& frame = node.frame;
    if (node.entry < 0 && HoldsGroup(entry_))  // the parser tells
        return frame.type == FrameType::Video && std::exchange(before_.hasNotice, false);
    if (node.position < before_.end) before_ = {};
    if (node.position != before_.end && !before_.gap) before_.gap = before_.end;
    before_.end = node.position + node.length;
    if (frame.type != FrameType::Video) return false;
    const auto gap = std::exchange(before_.gap, std::nullopt);
    const auto number = std::exchange(before_.number, frame.number);
    const bool isNumbered = frame.bytes96[0] == 0 && (frame.streamType == StreamType::QZAV ||
                                                      frame.streamType == StreamType::QZAVVariant);
    return gap && number && isNumbered && !beginsGroup(frame.subType) &&
           static_cast<std::uint32_t>(frame.number) - static_cast<std::uint32_t>(*number) > 1 &&
           HasHole(*gap, node.position);
}

// Whether the disk can't give a part of the file, or an image of it has zeros there.
bool CFrameReader::HasHole(std::int64_t begin, std::int64_t end) {
    constexpr std::int64_t kMost = 32 * 1024 * 1024;  // no frame is longer
    end = std::min(end, begin + kMost);
    std::vector<std::uint8_t> piece(kBuffer);
    while (begin < end && !stop_.stop_requested()) {
        const int most = static_cast<int>(std::min<std::int64_t>(end - begin, std::ssize(piece)));
        const int count = index_.file.Seek(begin, 0) ? index_.file.Read(piece.data(), most) : 0;
        if (count <= 0 || hasZeroSector(std::span(piece).first(static_cast<std::size_t>(count)))) return true;
        begin += count;
    }
    return false;
}

// Each try takes a failing disk seconds. Of the pictures behind one that it can't read, which lack that one
// anyway, and of the sound between them ever less is tried. A key frame lacks nothing.
bool CFrameReader::LiesInGap(const FrameNode& entry) const {
    return !isKeyFrame(entry.frame) && entry.position >= gap_.begin &&
           entry.position < gap_.begin + gap_.bytes;
}

void CFrameReader::WidenGap(std::int64_t position) {
    constexpr std::int64_t kPage = 4096;       // disks lose whole ones
    constexpr std::int64_t kMost = 1LL << 40;  // more than any record has
    gap_ = {position - position % kPage, std::clamp(2 * gap_.bytes, kPage, kMost)};
}

bool CFrameReader::ReadByPosition(const FrameNode& entry, int mode) {
    entry_ = entry;
    mode_ = mode;
    delivered_ = false;
    buffer_.resize(kBuffer);
    if (stream_.Open(0, this) != 0) return false;
    if (!ahead_.IsInUse()) LearnFirstKeys(entry);
    if (isKeyFrame(entry.frame)) {
        isFirstKey_ = !IsNextKey(entry);
        if (isFirstKey_) LearnKeysAhead(entry);
        if (isFirstKey_) SP_SetHeaders(stream_.Handle(), 0, nullptr, 0);  // those of another place
        lastKey_ = entry;
    }
    bool isRead = Feed(entry);
    if (std::exchange(isLocked_, false)) {
        LearnFirstKeys(entry);
        ahead_.FindKeyFrames(entry.position);
        LearnKeysAhead(entry);
        isFirstKey_ = true;
        isRead = Feed(entry);
    }
    isFirstKey_ = false;
    if (std::exchange(isLocked_, false)) {
        GiveUpAhead();
        return false;
    }
    return lacking_ ? FindHeaders(entry) && Feed(entry) : isRead;
}

// Whether the headers that the parser has read last hold for a key frame.
bool CFrameReader::IsNextKey(const FrameNode& entry) {
    FrameNode next;
    return lastKey_ && (lastKey_->position == entry.position ||
                        (Frames().GetKeyFrame(lastKey_->number, SeekKind::Frame, true, next) &&
                         next.position == entry.position));
}

// False when something else is wanted by now.
bool CFrameReader::FindHeaders(const FrameNode& entry) {
    const auto goesOn = [this] { return !IsSeekAsked() && !stop_.stop_requested(); };
    const KeyHeaders key = *std::exchange(lacking_, std::nullopt);
    if (ahead_.IsInUse()) {
        const KeyHeaders* const found = ahead_.FindHeaders(key);
        found ? found->GiveTo(stream_.Handle()) : GiveUpAhead();
        return found && goesOn();
    }
    if (const KeyHeaders* const found = headers_.Find(entry, key, goesOn)) found->GiveTo(stream_.Handle());
    return goesOn();
}

// False when nothing came of it.
bool CFrameReader::Feed(const FrameNode& entry) {
    stamp_.reset();
    passed_ = 0;
    for (int left = entry.length; left > 0;) {
        const std::int64_t at = entry.position + entry.length - left;
        const int most = std::min(left, static_cast<int>(kBuffer));
        int count = index_.file.Seek(at, 0) ? index_.file.Read(buffer_.data(), most) : 0;
        if (count > 0) {
            isLost_ = false;
            if (count == left) gap_ = {};
        } else {
            WidenGap(HoldsGroup(entry) ? at : entry.position);
            TellLost();
            if (!HoldsGroup(entry)) break;
            // The parser gets what an image of the disk would have, and tells which frames lack it.
            count = static_cast<int>(std::min<std::int64_t>(gap_.begin + gap_.bytes - at, most));
            std::fill_n(buffer_.begin(), count, std::uint8_t{0});
        }
        left -= count;
        if (stream_.InputData(0, buffer_.data(), count) < 0) return true;
    }
    stream_.Flush();
    return delivered_;
}

// Encoders may tell them only once. The stream keeps them for all frames behind the first one. In a part that
// was cut out of a record they stand before that, where the index knows of nothing.
void CFrameReader::LearnFirstKeys(const FrameNode& entry) {
    FrameNode first;
    if (std::exchange(knowsKeys_, true) || !index_.frames.GetKeyFrame(0, SeekKind::Frame, false, first))
        return;
    const std::int64_t begin = BeginOf(index_.file, first);
    LearnKeys(begin, std::min(entry.position, first.position + first.length));
}

void CFrameReader::LearnKeysAhead(const FrameNode& entry) {
    if (!ahead_.IsInUse()) return;
    for (const FrameIndex& key : ahead_.KeyFrames())
        if (key.position < entry.position) LearnKeys(key.position, key.position + key.length);
}

void CFrameReader::LearnKeys(std::int64_t begin, std::int64_t end) {
    if (begin >= end || !index_.file.Seek(begin, 0)) return;
    isLearning_ = true;
    for (std::int64_t left = end - begin; left > 0;) {
        const int count = index_.file.Read(
            buffer_.data(), static_cast<int>(std::min<std::int64_t>(left, std::int64_t{kBuffer})));
        if (count <= 0 || stream_.InputData(0, buffer_.data(), count) < 0) break;
        left -= count;
    }
    isLearning_ = false;
    stream_.ClearBuffer();
}

// -1 ends the entry.
int CFrameReader::OnFrame(std::intptr_t, SP_FRAME_INFO& frame) {
    if (isLearning_) return frame.type == FrameType::Video ? -1 : 0;
    if (frame.status == FrameStatus::NumberGap) {
        // Numbers alone jump wherever play does.
        before_.hasNotice = before_.hasNotice || (frame.hasHole && frame.type == FrameType::Video);
        hasSeenHole_ = hasSeenHole_ || frame.hasHole;
        return 0;
    }
    if (IsSeekAsked() || stop_.stop_requested()) return -1;
    if (isKeyFrame(frame) && std::exchange(isFirstKey_, false)) {
        // Such frames need a key that the record brings.
        isLocked_ = ahead_.IsInUse() && (frame.encryption.method == 8 || frame.encryption.method == 9);
        if (isLocked_) return -1;
        const KeyHeaders key(frame);
        if (!key.isWhole) {
            lacking_ = key;
            return -1;
        }
    }
    int mode = mode_;
    FrameNode node = entry_;
    node.frame = frame;
    node.headerLength = static_cast<int>(frame.payload - frame.frame);
    node.absoluteTime = dates_.Read(frame.time);
    if (frame.type == FrameType::Video && !stamp_) stamp_ = frame.timeStamp;
    if (stamp_) passed_ += StampDifference(frame.timeStamp, std::exchange(*stamp_, frame.timeStamp));
    node.time += std::max(passed_, 0);
    if (frame.type == FrameType::Video) {
        // Recorders date their groups to the second: the next one can begin before this one ends.
        if (direction_ == PlayDirection::Forward && HoldsGroup(entry_))
            node.time = std::max(node.time, lastTime_);
        lastTime_ = node.time;
    }
    if (HoldsGroup(entry_) && index_.frames.IsBehindRange(node.absoluteTime)) return -1;
    if (!FindPlace(node, mode)) return -1;
    Deliver(node, mode);
    delivered_ = true;
    // The rest of a group follows the picture that was sought.
    if (mode == FrameMode::Target) mode_ = FrameMode::Play;
    return 0;
}

// Where in a group of pictures play goes on after a seek or a turn. False: further pictures lie behind that.
bool CFrameReader::FindPlace(const FrameNode& node, int& mode) {
    const bool isBackward = direction_ == PlayDirection::Backward;
    const bool byNumber = startNumber_ >= 0 && index_.file.Kind() == FileKind::DiskRecord;
    if (!byNumber && !sought_) return true;
    bool isBefore = true;
    if (node.frame.type != FrameType::Video) {
        // Sound and data belong to the picture before them.
    } else if (byNumber) {
        isBefore = isBackward ? node.frame.number <= startNumber_ : node.frame.number < startNumber_;
    } else if (sought_->kind == SeekKind::AbsTime) {
        isBefore = isBackward ? node.absoluteTime <= sought_->value : node.absoluteTime < sought_->value;
    } else {
        const double end = isBackward ? node.time : node.time + 1000 / frameRateOf(node.frame);
        isBefore = end <= static_cast<double>(sought_->value);
    }
    if (!isBefore) {
        startNumber_ = -1;
        sought_.reset();
    }
    if (!isBackward) mode = isBefore ? FrameMode::Decode : FrameMode::Target;
    return isBefore || !isBackward;
}

int CFrameReader::OnRawData(const std::uint8_t* data, int length) {
    if (!isLearning_) data_.OnRawData(data, length);
    return 0;
}

// The listener hears of it once, however much follows that can't be read either.
void CFrameReader::TellLost() {
    if (!std::exchange(isLost_, true)) listener_.OnPercent(-1);
}

void CFrameReader::TellProgress(const FrameNode& entry) {
    std::optional<Progress> progress;
    {
        const std::lock_guard lock(shared_.mutex);
        progress = shared_.progress;
    }
    if (!progress || progress->end <= progress->begin) return;
    const std::int64_t total = progress->end - progress->begin;
    const std::int64_t done =
        std::clamp<std::int64_t>(entry.position + entry.length - progress->begin, 0, total);
    listener_.OnPercent(std::min(static_cast<int>(done * 100 / total), 99));
}

void CFrameReader::ReportEnd(std::int64_t fileSize) {
    bool isPart;
    FrameNode end;
    {
        const std::lock_guard lock(shared_.mutex);
        if (shared_.seek || shared_.endReported) return;
        shared_.endReported = true;
        isPart = shared_.progress && !shared_.progress->isWhole;
    }
    // Where nothing was to be had up to the end, play stays at what it has shown.
    if (direction_ == PlayDirection::Forward && !isPart && !isLost_) {
        end.number = Frames().FrameCount() - 1;
        end.time = std::max(Frames().LastTime(), index_.sound.LastTime());
        end.position = fileSize;
    }
    // Play has passed them without noticing.
    const bool hasHole = hasSeenHole_ || (!isPart && (hasHoles_ || ahead_.HasGap()));
    if (!isLost_ && hasHole) listener_.OnPercent(-1);
    if (!isLost_) listener_.OnPercent(100);
    data_.OnFlush(direction_, end, 0);
}

}  // namespace qzplay
