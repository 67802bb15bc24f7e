#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "infra/Records/ParserRecord.h"
#include "infra/Records/Property.h"
#include "qzplay/Src/FileSource/KWStreamParser.h"
#include "qzplay/Src/NetSource/INetFrame.h"
#include "qzplay/Src/NetSource/StreamFrames.h"

namespace qzplay {

// The source of a port that plays what its caller pushes: cuts it into frames as it comes, keeps those until
// there is time for them, and delivers them on a thread of its own.
//
//   Open                    bytes are taken from now on
//   Start … Stop            frames are delivered; Stop forgets everything held
//   Close                   as new, but for the keys
//
// Calls of these come from one thread at a time. Everything else may come from any thread, also while a frame
// is being delivered, and never waits for that.
class CNetStreamSource final : public Property, private IKWParserCallback {
public:
    CNetStreamSource(int port, INetFrame& data);
    ~CNetStreamSource() override;
    CNetStreamSource(const CNetStreamSource&) = delete;
    CNetStreamSource& operator=(const CNetStreamSource&) = delete;

    // It takes data as long as it holds less than `bufferSize` bytes, undecoded frames included; 0 or less
    // means the usual size. 1, or 0 and a last error.
    int Open(int bufferSize);
    int Close();
    // 1, or 0 and error 19 when there is no thread to be had. 1 when it is started already.
    int Start();
    // Waits for the frame that is being delivered: whoever holds that up has to let it go first.
    int Stop();

    // Whether Stop would wait for the calling thread itself: it is inside a call of this source's.
    bool WaitsForThisThread() const;

    // 0 real-time stream, 1 file stream: keeps whole groups of pictures that were played, up to as many bytes
    // again, so that play can go back to them. To be set while nothing runs.
    void SetOpenMode(int mode);
    // For a file stream: 0 keeps nothing that was played, anything else is the usual.
    int SetCacheMode(int mode);

    // Who gets what comes. What is recorded as it comes is taken however far play is behind: that leaves out
    // what it has no room for, or all, and goes on with a key frame.
    enum class Use { Play, PlayAndRecord, Record };
    // All or nothing: 1, or 0 and error 40 when it is full, error 1 when it isn't open.
    int InputData(const void* data, int length, Use use = Use::Play);
    // Takes none of what the caller has: 0 and error 40.
    int Refuse();
    // Forgets what is held if something is missing in it, which was refused or left out.
    void ForgetTorn();
    // Forgets what is held. The next picture delivered is a key frame.
    int ClearBuffer();

    // In a real-time stream no frame is delivered before so much (µs) waits here, and again after a pause of
    // that length in which play has run dry. A stream that pauses before goes on after that time all the
    // same.
    void SetStartTime(int microseconds);
    bool IsReady() const;

    int GetBufferSize() const;     // bytes held and not yet delivered
    int GetMaxBufferSize() const;  // the limit, 0 when it isn't open
    bool IsFull() const;
    // Whether anything is held or is being delivered at this moment.
    bool HasMore() const;
    // Whether frames may still come out of what was pushed.
    bool IsParsing() const;
    // Whether all that it no longer holds has reached `data`, where so many frames have come in.
    bool HasPassedOn(unsigned frames) const;
    int GetDelayTime() const;  // µs from the oldest to the newest frame not yet delivered, by their stamps
    int GetAudioFrameCount() const;  // among them

    // For a file stream; 1, or 0 and error 18 when the picture is not held: then nothing changes. Numbers and
    // times are those of FrameNode. Forward, the picture that was sought comes as FrameMode::Target. A
    // SetDirection turns round at it; forward it always can, and goes on with what there is.
    bool HoldsFrame(int frameNumber) const;
    bool HoldsTime(int milliseconds) const;
    int SetDirection(int direction, int frameNumber);
    int SeekByFrame(int frameNumber);
    int SeekByTime(int milliseconds);

    // Keys are given as CFileStreamSource gets them.
    int SetDecryptKey(const void* key, int length);
    int SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size);

    // PropertyId::Flush: 1 drops what is held and what play has queued of it. 0 ends the stream for now: all
    // that is held is delivered at once, then OnFlush.
    int SetInt32(int id, int value) override;

private:
    // Bytes in a row, and what happened before and after them.
    struct Block {
        std::vector<std::uint8_t> bytes;
        Use use = Use::Play;
        bool startsAnew = false;  // what came before was dropped
        bool ends = false;
    };
    struct Step;

    // These run on the parsing thread.
    void Parse(const std::stop_token& stop);
    bool TakeBlock(const std::stop_token& stop, Block& block);
    int OnFrame(std::intptr_t user, SP_FRAME_INFO& frame) override;
    int OnRawData(const std::uint8_t* data, int length) override;

    // These run on the delivering thread.
    void Deliver(const std::stop_token& stop);
    bool WaitForStep(const std::stop_token& stop);
    void GatherTime(std::unique_lock<std::mutex>& lock, const std::stop_token& stop);
    Step TakeStep();

    bool Holds(int target, int kind) const;
    // Without a direction play keeps its own.
    int Seek(std::optional<int> direction, int target, int kind);

    // Callers hold the mutex.
    std::int64_t HeldBytes() const;
    bool IsLeftOut() const;
    bool IsObsolete() const;
    void EndGroup();
    bool HasStep() const;
    void Drop();

    const int port_;
    INetFrame& data_;
    CKWStreamParser parser_;
    // Of the parsing thread: what data_ wants, and who gets what is being parsed.
    bool checks_ = false;
    Use use_ = Use::Play;

    struct {
        mutable std::mutex mutex;
        std::condition_variable_any hasBlock, hasStep;

        int limit = 0;  // bytes; 0: not open
        int openMode = OpenMode::RealTimeStream;
        bool keepsPlayed = true;
        std::int64_t startTime = 0;

        std::deque<Block> blocks;
        std::int64_t unparsed = 0;  // bytes in them
        std::int64_t parsing = 0;   // … and in the one that is being parsed
        bool isParsing = false;
        CStreamFrames frames;

        bool delivering = false;
        unsigned taken = 0;      // frames, for delivery
        bool ready = false;      // to deliver: enough time was gathered
        bool outOfDate = false;  // what play has queued
        bool beginDue = false;   // backward play is still to be told that there is nothing more
        bool lowDue = false;     // a quarter was held
        bool isTorn = false;     // something is missing in what is held, or behind it
    } shared_;

    std::jthread parsing_, delivering_;
};

}  // namespace qzplay
