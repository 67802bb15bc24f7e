#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "infra/Records/BurstTime.h"
#include "infra/Records/FrameNode.h"
#include "infra/Records/ParserRecord.h"
#include "qzplay/Src/FileSource/DisplayTimes.h"
#include "qzplay/Src/FileSource/FileTime.h"
#include "qzplay/Src/FileSource/KeyRing.h"

namespace qzplay {

// What a file parser tells, on its threads. Finished or failed comes last.
class IFileParserListener {
public:
    virtual ~IFileParserListener() = default;
    virtual void OnIndexEntry(const FrameNode& entry) = 0;
    virtual void OnIndexFinished() = 0;
    virtual void OnIndexFailed() = 0;
    // As IKWFileSourceListener::OnFileTime. Comes first where a look at both ends of the file tells it, else
    // with the end of the index.
    virtual void OnFileTime(std::uint32_t start, std::uint32_t end) = 0;
    virtual void OnIndexProgress(int percent) = 0;
};

// Finds the frames of a file in the background and reads them back one by one. Its owner starts and stops it;
// one other thread may read frames meanwhile.
class CFileParser {
public:
    explicit CFileParser(IFileParserListener& listener) : listener_(listener) {}
    CFileParser(const CFileParser&) = delete;
    CFileParser& operator=(const CFileParser&) = delete;
    ~CFileParser() { Stop(); }

    // `resume`: where an index that the listener has already ends. Entries before it are not told again.
    bool Start(const char* path, std::int64_t resume);
    // Where a file without dates begins, as SeekKind::AbsTime; 0: nobody knows, and its frames stay without.
    // For the next Start.
    void SetFirstDate(std::uint32_t date) { firstDate_ = date; }
    // The date that a frame of such a file gets by its time, in ms; 0 in other files.
    std::uint32_t DateAt(int time) const {
        return countsFromFirst_ ? firstDate_ + static_cast<std::uint32_t>(std::max(time, 0) / 1000) : 0;
    }
    // No call to the listener follows. Not to be called from one.
    void Stop();
    // Whether the calling thread is inside such a call.
    bool IsThisThread() const;

    // Places of the file couldn't be read: what stood there is missing in the index. Known when that is
    // finished.
    bool HasHoles() const { return hasHoles_; }

    // The frame of an entry of this parser's; its bytes hold until the next call. A ParserResult: NotYet to
    // be asked again, unless something else is wanted by now; OutOfRange where the file can't be read. What
    // could be read of the frame is there then, and hasHole is set.
    int ReadFrame(FrameNode& entry);

    // Any thread. They hold beyond Stop.
    bool SetDecryptKey(const void* key, int length);
    bool SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size);

private:
    void ParseThread();
    int OnFrame(SP_FRAME_INFO* frame, const SP_INDEX_INFO* index, int percent);
    void GiveWay();
    void AddEntry(const FrameNode& entry);
    void EndFirstBurst();
    void TellEntry(const FrameNode& entry);
    bool HasUnknownCodec(const SP_FRAME_INFO& frame);
    void AddToTime(const SP_FRAME_INFO& frame);
    void BeginTime(const SP_FRAME_INFO& first);
    void TellTime(std::uint32_t start, std::uint32_t end) const;
    void Finish();

    IFileParserListener& listener_;
    CKeyRing keys_;
    std::string path_;
    std::int64_t resume_ = 0;
    std::atomic<bool> stopped_ = false;
    std::atomic<int> handle_ = 0;
    // The time stamp with which the first picture is shown, where those of the file are of decoding.
    static constexpr std::int64_t kAsTold = -1;
    std::atomic<std::int64_t> firstStamp_ = kAsTold;
    std::atomic<std::uint32_t> firstDate_ = 0;
    std::atomic<bool> countsFromFirst_ = false;
    std::atomic<bool> hasHoles_ = false;

    // Used by the indexing threads, one after the other.
    struct State {
        FileTime fileTime;
        CDateReader dates;
        CDisplayTimes display;
        std::uint32_t lastDate = 0;
        CBurstTime bursts;
        std::vector<FrameNode> firstBurst;     // as long as nobody knows whether stamps tell anything
        double time = 0;                       // at which the frame is shown, in ms after the first one
        double end = 0;                        // when all so far have been shown
        double duration = 0;                   // of the last sound
        std::optional<std::uint32_t> stamp;    // of the same
        std::optional<SP_FRAME_INFO> picture;  // the last one, from the first key frame on; without its bytes
        std::uint32_t firstStamp = 0;
        bool hasStamps = false;
        bool hasPicture = false;
        int keysWithoutCodec = 0;
        int gaveWay = 0;  // ms
    } state_;

    std::jthread thread_;
};

}  // namespace qzplay
