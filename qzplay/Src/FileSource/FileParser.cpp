#include "qzplay/Src/FileSource/FileParser.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameTime.h"
#include "qzplay/Src/Common/EndThread.h"
#include "qzplay/Src/Common/PlayedAfter.h"
#include "qzplay/Src/FileSource/HeaderSearch.h"
#include "qzplay/Src/FileSource/KWStreamParser.h"
#include "qzplay/Src/FileSource/ReadingHurry.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\FileSource\\FileParser"};
// So many key frames may come without their codec: it stands in frames that were lost.
constexpr int kPatience = 10;

// The one for which the thread works.
thread_local const CFileParser* indexing = nullptr;

// These containers have no dates, but tell how long they are.
bool tellsDuration(int streamType) { return streamType == StreamType::MP4 || streamType == StreamType::ASF; }

// What these tell of time is when a picture is decoded, or only a rate.
bool tellsDecoding(int streamType) {
    return streamType == StreamType::AVI || streamType == StreamType::ASF || isBareVideo(streamType);
}

}  // namespace

bool CFileParser::Start(const char* path, std::int64_t resume) {
    Stop();
    path_ = path;
    resume_ = resume;
    state_ = {};
    firstStamp_ = kAsTold;
    stopped_ = hasHoles_ = false;
    try {
        thread_ = std::jthread([this] { ParseThread(); });
    } catch (const std::system_error&) {
        return false;
    }
    return true;
}

void CFileParser::Stop() {
    stopped_ = true;
    // The demux library may be searching a beginning that can't be read, for minutes: this ends that, and
    // waits for its own thread, which calls OnFrame.
    SP_StopFile(handle_);
    EndThread(thread_);
    SP_Destroy(handle_.exchange(0));
}

bool CFileParser::IsThisThread() const { return indexing == this; }

bool CFileParser::SetDecryptKey(const void* key, int length) {
    return keys_.SetDecryptKey(key, length, {handle_, true});
}

bool CFileParser::SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size) {
    return keys_.SetKeyRecord(type, record, size, {handle_, true});
}

int CFileParser::ReadFrame(FrameNode& entry) {
    const int result = SP_GetFrameByIndex(handle_, entry.entry, &entry.frame);
    if (result != ParserResult::Ok && !entry.frame.hasHole) return result;
    const std::int64_t first = firstStamp_;
    if (first != kAsTold && entry.frame.type == FrameType::Video)
        entry.frame.timeStamp = static_cast<std::uint32_t>(first + entry.time);
    ConvertFrameRecord(entry.frame);
    return result;
}

void CFileParser::ParseThread() {
    indexing = this;
    FileTime& time = state_.fileTime;
    time = LookForFileTime(path_.c_str(), keys_, stopped_);
    if (stopped_) return;
    if (time.end < time.start) time.end = 0;  // the clock was set back: only the whole file tells
    countsFromFirst_ = time.start == 0 && time.isFirstSeen && firstDate_ != 0;
    if (time.end != 0 && time.start != 0) TellTime(time.start, time.end);

    const int handle = SP_CreateFileHandle(0, path_.c_str());
    if (handle == 0) {
        QZ_LOG(kLog, LogLevel::Error, "SP_CreateFileParser Failed.\n");
        listener_.OnIndexFailed();
        return;
    }
    handle_ = handle;  // Stop destroys it
    if (stopped_) return;
    keys_.GiveTo({handle, true});
    if (const auto before = FindHeadersBefore(
            path_.c_str(), [this] { return !stopped_; }, &keys_))
        before->GiveTo(handle);
    const auto onFrame = [](SP_FRAME_INFO* frame, const SP_INDEX_INFO* index, int percent, void* parser) {
        auto& self = *static_cast<CFileParser*>(parser);
        indexing = &self;  // on a thread of the demux library's
        return self.OnFrame(frame, index, percent);
    };
    const auto onIndexed = [](const SP_FILE_STATISTICS* statistics, void* parser) {
        auto& self = *static_cast<CFileParser*>(parser);
        indexing = &self;
        self.hasHoles_ = statistics->hasHoles;
        if (!self.stopped_ && tellsDuration(self.state_.fileTime.streamType))
            self.TellTime(0, statistics->playTime);
        return 1;
    };
    const int result = SP_FileParser(handle, onFrame, onIndexed, this);
    if (result != ParserResult::Ok && !stopped_) listener_.OnIndexFailed();
}

// Negative: the demux library need not read the bytes of further frames.
int CFileParser::OnFrame(SP_FRAME_INFO* frame, const SP_INDEX_INFO* index, int percent) {
    if (stopped_) return -1;
    if (percent >= 100) {
        QZ_LOG(kLog, LogLevel::Debug, "parse file index finished.\n");
        Finish();
        return -1;
    }
    if (!frame || !index) return 0;
    if (HasUnknownCodec(*frame)) {
        QZ_LOG(kLog, LogLevel::Error, "Video Encode type is unknown.\n");
        stopped_ = true;
        listener_.OnIndexFailed();
        return -1;
    }
    state_.hasPicture = state_.hasPicture || frame->type == FrameType::Video;
    // These say that something else is missing.
    if (frame->status != FrameStatus::StrayTrailer && frame->status != FrameStatus::NumberGap) {
        AddToTime(*frame);
        FrameNode entry;
        entry.position = index->frameOffset;
        entry.headerLength = static_cast<int>(index->payloadOffset - index->frameOffset);
        entry.length = frame->frameLength;
        entry.absoluteTime = state_.dates.Read(frame->time);
        const bool isBehindPicture = frame->type == FrameType::Audio && state_.picture;
        const double time = isBehindPicture ? timeOfSound(*frame, *state_.picture, state_.time) : state_.time;
        entry.time = static_cast<int>(std::clamp<double>(time, 0, INT32_MAX));
        entry.entry = static_cast<int>(index->entry);
        entry.frame = *frame;
        ConvertFrameRecord(entry.frame);
        if (entry.absoluteTime != 0) state_.lastDate = entry.absoluteTime;
        AddEntry(entry);
    }
    if (state_.hasPicture) GiveWay();
    listener_.OnIndexProgress(percent);
    const bool isOrderKnown = !tellsDecoding(frame->streamType) || !state_.display.NeedsBytes();
    return state_.hasPicture && isOrderKnown ? -1 : 0;
}

// Somebody waits for a picture, and nobody for the whole index. A disk may hang, but not hold up all others.
void CFileParser::GiveWay() {
    constexpr int kMost = 8'000, kLookAgain = 5;  // ms
    for (; CReadingHurry::IsAny() && !stopped_ && state_.gaveWay < kMost; state_.gaveWay += kLookAgain)
        std::this_thread::sleep_for(std::chrono::milliseconds(kLookAgain));
}

void CFileParser::AddEntry(const FrameNode& entry) {
    const int type = entry.frame.streamType;
    if (state_.bursts.IsFirst() && isFilm(type) && !tellsDecoding(type)) {
        forgetInput(state_.firstBurst.emplace_back(entry).frame);
        return;
    }
    EndFirstBurst();
    if (tellsDecoding(entry.frame.streamType))
        state_.display.Add(entry, [this](const FrameNode& next) { TellEntry(next); });
    else
        TellEntry(entry);
}

void CFileParser::EndFirstBurst() {
    for (FrameNode& entry : std::exchange(state_.firstBurst, {})) {
        if (state_.bursts.HasMoved()) entry.time = 0;
        TellEntry(entry);
    }
}

void CFileParser::TellEntry(const FrameNode& entry) {
    // Whoever reads its frame needs it.
    if (firstStamp_ == kAsTold && state_.display.Delay())
        firstStamp_ = std::int64_t{state_.firstStamp} + *state_.display.Delay();
    if (entry.position >= resume_) listener_.OnIndexEntry(entry);
}

bool CFileParser::HasUnknownCodec(const SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Video || frame.subType != VideoSubType::Key) return false;
    state_.keysWithoutCodec = frame.encodeType == 0 ? state_.keysWithoutCodec + 1 : 0;
    return state_.keysWithoutCodec > kPatience;
}

// Time begins with the first key frame. Sound sets it only where there is no picture.
void CFileParser::AddToTime(const SP_FRAME_INFO& frame) {
    State& s = state_;
    if (frame.type == FrameType::Audio && !s.hasPicture) {
        // Bare sound has no time stamps, or always the same: its length tells.
        const int passed = s.stamp ? StampDifference(frame.timeStamp, *s.stamp) : 0;
        s.hasStamps = s.hasStamps || passed != 0;
        s.stamp = frame.timeStamp;
        s.time += s.hasStamps && passed >= 0 ? passed : s.duration;
        s.duration = passed > 0 ? passed : Quzon::StreamParser::AudioFrameDurationMs(frame);
        s.end = s.time + s.duration;
    }
    if (frame.type != FrameType::Video || (!s.picture && !isKeyFrame(frame))) return;
    if (s.picture)
        s.time += s.bursts.After(*s.picture, frame, shownAfter(*s.picture, frame));
    else
        BeginTime(frame);
    s.picture = frame;
    forgetInput(*s.picture);
    s.end = std::max(s.end, s.time + 1000 / frameRateOf(frame));
}

// What couldn't be read, or nobody waited for, when the file was opened: it begins with what is shown first.
void CFileParser::BeginTime(const SP_FRAME_INFO& first) {
    state_.firstStamp = first.timeStamp;
    FileTime& time = state_.fileTime;
    if (std::exchange(time.isFirstSeen, true)) return;
    time.start = state_.dates.Read(first.time);
    countsFromFirst_ = time.start == 0 && firstDate_ != 0;
    if (time.end < time.start) time.end = 0;
    if (time.start != 0 && time.end != 0) TellTime(time.start, time.end);
}

void CFileParser::TellTime(std::uint32_t start, std::uint32_t end) const {
    const std::uint32_t first = DateAt(0);
    listener_.OnFileTime(start + first, end + first);
}

void CFileParser::Finish() {
    EndFirstBurst();
    state_.display.End([this](const FrameNode& entry) { TellEntry(entry); });
    const FileTime& time = state_.fileTime;
    if (time.end == 0 && !tellsDuration(time.streamType)) {
        const std::int64_t length = std::llround(state_.end / 1000);
        const bool hasEnd = time.start != 0 && state_.lastDate >= time.start;
        const std::int64_t end = hasEnd ? state_.lastDate : time.start + length;
        TellTime(time.start, static_cast<std::uint32_t>(std::min<std::int64_t>(end, UINT32_MAX)));
    }
    listener_.OnIndexFinished();
}

}  // namespace qzplay
