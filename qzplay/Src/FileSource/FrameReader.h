#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "qzplay/Src/Common/EndThread.h"
#include "qzplay/Src/FileSource/FileAccessor.h"
#include "qzplay/Src/FileSource/FileParser.h"
#include "qzplay/Src/FileSource/FrameQueue.h"
#include "qzplay/Src/FileSource/HeaderSearch.h"
#include "qzplay/Src/FileSource/IKWDataCallback.h"
#include "qzplay/Src/FileSource/IKWFileSourceListener.h"
#include "qzplay/Src/FileSource/IndexAhead.h"
#include "qzplay/Src/FileSource/KWStreamParser.h"
#include "qzplay/Src/FileSource/RawAudioManager.h"
#include "qzplay/Src/FileSource/ReadingHurry.h"

namespace qzplay {

// The read thread of a file source: goes through the index and delivers the frames, as fast as they are
// taken. Entries of the parser's are read by it. Others came with an index from elsewhere: their bytes are
// read and parsed here, and one entry may hold a whole group of pictures.
//
// The source starts and stops it; seeks may come from any thread, and the newest one counts.
class CFrameReader : private IKWParserCallback {
public:
    struct Index {
        CFrameQueue& frames;
        CRawAudioManager& sound;
        CFileParser& parser;
        CFileAccessor& file;  // used by the read thread alone while that runs
    };
    CFrameReader(const Index& index, IKWDataCallback& data, IKWFileSourceListener& listener)
        : index_(index),
          data_(data),
          listener_(listener),
          headers_(index.frames, index.file, stream_.Keys()),
          ahead_(stream_.Keys(), [this] { return !IsOtherWanted(); }) {}

    bool Start();
    // The next Start begins at the beginning of the file, if no seek comes before.
    void Stop();
    bool IsStarted() const { return thread_.joinable(); }
    bool IsThisThread() const { return thisThread == &thread_; }

    // No more entries come: the end of the index is the end of the file. It lacks what stood at places that
    // couldn't be read when there are holes.
    void SetIndexWhole(std::int64_t fileSize, bool hasHoles);
    void SetIndexGrowing() {
        wholeSize_ = kGrowing;
        lastDate_ = 0;
        hasBeenAhead_ = false;
    }
    bool IsIndexWhole() const { return wholeSize_ != kGrowing; }
    // Of the file, by which seeks find moments that its growing index doesn't reach.
    void SetLastDate(std::uint32_t date) { lastDate_ = date; }
    // Frames have been delivered of which only the place is certain: see CIndexAhead.
    bool HasBeenAhead() const { return hasBeenAhead_; }
    bool HasHoles() const { return hasHoles_; }

    void Seek(std::int64_t target, int kind);
    // To the picture that the camera had at this AbsTime, as CFrameQueue::GetShownAt has it.
    void SeekShownAt(std::uint32_t absoluteTime);
    // As CFileStreamSource::SetDirection; false when that is the direction already.
    bool SetDirection(int direction, int frame, int streamNumber);
    // The part of the file whose progress is told; nothing for none. `isWhole`: it ends with the file.
    struct Progress {
        std::int64_t begin, end;
        bool isWhole;
    };
    void SetProgress(std::optional<Progress> progress);
    // Goes to a place in the part, as Seek, and tells its progress. The end that was reached before isn't
    // told again.
    void PlayPart(const Progress& part, std::int64_t target, int kind);

    // Any thread may call this.
    CKWStreamParser& Stream() { return stream_; }

private:
    struct Target {
        std::int64_t value;
        int kind;
        bool waits = false;    // only the index leads there
        bool isShown = false;  // then: may come earlier
        bool operator==(const Target&) const = default;
    };
    // Callers hold the mutex.
    void Ask(const Target& target, int startNumber);

    void Run(const std::stop_token& stop);
    bool Step();
    void Pause();
    bool IsSeekAsked();
    bool IsOtherWanted();
    void SeekLastPicture();
    bool CarryOutSeek(bool isWhole, bool isSound);
    bool FindAhead(const Target& seek);
    Target FindShown(const Target& seek);
    void GiveUpAhead();
    bool Next(FrameNode& entry, int& mode);
    CFrameQueue& Frames() { return ahead_.IsInUse() ? ahead_.Frames() : index_.frames; }
    void EndGroup();
    bool ReadThroughParser(FrameNode& entry, int mode);
    bool LiesInGap(const FrameNode& entry) const;
    void Deliver(FrameNode& node, int mode);
    bool LacksPictures(const FrameNode& node);
    bool HasHole(std::int64_t begin, std::int64_t end);
    void WidenGap(std::int64_t position);
    bool ReadByPosition(const FrameNode& entry, int mode);
    bool Feed(const FrameNode& entry);
    void LearnFirstKeys(const FrameNode& entry);
    void LearnKeysAhead(const FrameNode& entry);
    void LearnKeys(std::int64_t begin, std::int64_t end);
    bool IsNextKey(const FrameNode& entry);
    bool FindHeaders(const FrameNode& entry);
    bool FindPlace(const FrameNode& node, int& mode);
    int OnFrame(std::intptr_t user, SP_FRAME_INFO& frame) override;
    int OnRawData(const std::uint8_t* data, int length) override;
    void TellLost();
    void TellProgress(const FrameNode& entry);
    void ReportEnd(std::int64_t fileSize);

    CReadingHurry hurry_;
    bool hasBegun_ = false;  // to deliver what is shown or heard since it got here

    const Index index_;
    IKWDataCallback& data_;
    IKWFileSourceListener& listener_;
    CKWStreamParser stream_;

    struct {
        std::mutex mutex;
        std::condition_variable_any changed;
        bool hasNews = false;
        std::optional<Target> seek;
        int direction = PlayDirection::Forward;
        int startNumber = -1;
        bool endReported = false;
        std::optional<Progress> progress;
    } shared_;
    static constexpr std::int64_t kGrowing = -1;
    std::atomic<std::int64_t> wholeSize_ = kGrowing;
    std::atomic<bool> hasHoles_ = false;  // set before the size
    std::atomic<std::uint32_t> lastDate_ = 0;
    std::atomic<bool> hasBeenAhead_ = false;

    // Used by the read thread alone.
    std::stop_token stop_;
    int direction_ = PlayDirection::Forward;
    int startNumber_ = -1;  // in the stream: the frame at which the direction changed
    FrameNode entry_;       // being read by position
    int mode_ = FrameMode::Play;
    std::optional<std::uint32_t> stamp_;  // of its last frame, from the first picture on
    int passed_ = 0;                      // ms since that
    int lastTime_ = -1;                   // of its pictures, ms in the file
    std::optional<Target> sought_;        // Time or AbsTime: the entry that holds it may begin earlier
    bool delivered_ = false;              // something of the entry
    bool knowsKeys_ = false;              // the parser has read those at the beginning of the file
    bool isLearning_ = false;             // it reads them: no frame is delivered
    std::optional<FrameNode> lastKey_;    // the entry whose headers it knows
    bool isFirstKey_ = false;             // the key frame to come was jumped to: is something missing?
    std::optional<KeyHeaders> lacking_;   // yes
    bool isLocked_ = false;               // yes, the key that it is encrypted with
    CHeaderSearch headers_;
    std::optional<Target> finding_;  // the seek for which a place is looked for
    std::optional<Target> found_;    // the last one that led there
    CIndexAhead ahead_;
    bool canGoOn_ = true;  // the decoder has all frames up to here, with the numbers that the index tells
    bool isLost_ = false;  // what was to be read last can't be: a bad place, or the disk is gone
    struct {
        std::int64_t begin = 0, bytes = 0;
    } gap_;  // what isn't tried behind a place that the disk couldn't read
    struct {
        std::int64_t end = 0;             // of the last frame that was delivered
        std::optional<int> number;        // of the last picture, in the stream
        std::optional<std::int64_t> gap;  // something that wasn't delivered begins there, behind that
        bool hasNotice = false;           // the parser says that pictures are missing behind it
    } before_;
    bool hasSeenHole_ = false;   // in what was delivered
    bool passesTarget_ = false;  // play goes on behind the picture that was sought, with sound alone
    bool owesTarget_ = false;  // the picture that was sought could not be read: the next one stands in for it
    int soughtAfter_ = 0;      // see FrameNode
    CDateReader dates_;
    std::vector<std::uint8_t> buffer_;

    std::jthread thread_;
};

}  // namespace qzplay
