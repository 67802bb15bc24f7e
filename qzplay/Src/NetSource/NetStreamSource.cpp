/*
 * Turns pushed bytes into frames and hands them on, with two threads between caller and receiver.
 * InputData appends blocks; the parsing thread takes them one at a time, and the parser calls back
 * OnFrame, which files the frames that play is to get. The delivering thread picks one step after
 * another and calls data_ for it. What the threads share lies in shared_ under one mutex, with
 * hasBlock waking the first and hasStep the second. Dropping and seeking only change that state
 * and leave marks, which the threads act upon when they come to them.
 */
#include "qzplay/Src/NetSource/NetStreamSource.h"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/EndThread.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\NetSource\\NetStreamSource"};
constexpr int kUsualBuffer = 4 * 1024 * 1024;
// Small pieces are parsed together.
constexpr std::size_t kBlock = 64 * 1024;

}  // namespace

CNetStreamSource::CNetStreamSource(int port, INetFrame& data) : port_(port), data_(data) {}

CNetStreamSource::~CNetStreamSource() { Close(); }

int CNetStreamSource::Open(int bufferSize) {
    if (!CKWStreamParser::Startup()) return failWith(VEXO_ERROR_FAILED);
    const std::lock_guard lock(shared_.mutex);
    // A limit other than 0 is what makes InputData take bytes, so they can be pushed before Start
    // and wait in the blocks.
    shared_.limit = bufferSize > 0 ? bufferSize : kUsualBuffer;
    return 1;
}

int CNetStreamSource::Close() {
    Stop();
    const std::lock_guard lock(shared_.mutex);
    shared_.limit = 0;
    return 1;
}

int CNetStreamSource::Start() {
    if (delivering_.joinable()) return 1;
    if (parser_.Open(0, this) != 0) return failWith(VEXO_ERROR_FAILED);
    try {
        parsing_ = std::jthread([this](const std::stop_token& stop) {
            // WaitsForThisThread compares with this address. It belongs to this object, so the
            // threads of another source don't match.
            thisThread = &parsing_;
            Parse(stop);
        });
        delivering_ = std::jthread([this](const std::stop_token& stop) {
            thisThread = &delivering_;
            Deliver(stop);
        });
    } catch (const std::system_error& error) {
        QZ_LOG(kLog, LogLevel::Error, "create thread failed. port:%d, %s\n", port_, error.what());
        // The first thread may be running already when the second can't be made; Stop ends it and
        // closes the parser.
        Stop();
        return failWith(VEXO_ERROR_THREAD);
    }
    return 1;
}

int CNetStreamSource::Stop() {
    // Parsing is told first, so that it takes no further block while delivery is being waited for.
    parsing_.request_stop();
    EndThread(delivering_);
    EndThread(parsing_);
    parser_.Close();
    const std::lock_guard lock(shared_.mutex);
    Drop();
    // Drop leaves a block that marks the new start. The parser is closed by now, so the mark goes
    // too, and the frames are replaced because Clear would go on with the old picture numbers and
    // time.
    shared_.blocks.clear();
    shared_.frames = {};
    shared_.isParsing = shared_.delivering = shared_.ready = shared_.outOfDate = shared_.lowDue = false;
    return 1;
}

bool CNetStreamSource::WaitsForThisThread() const {
    return thisThread == &parsing_ || thisThread == &delivering_;
}

void CNetStreamSource::SetOpenMode(int mode) {
    const std::lock_guard lock(shared_.mutex);
    shared_.openMode = mode;
}

int CNetStreamSource::SetCacheMode(int mode) {
    const std::lock_guard lock(shared_.mutex);
    shared_.keepsPlayed = mode != 0;
    return 1;
}

int CNetStreamSource::InputData(const void* data, int length, Use use) {
    if (!data || length <= 0) return failWith(VEXO_ERROR_ARGUMENT);
    {
        const std::lock_guard lock(shared_.mutex);
        if (shared_.limit == 0) return failWith(VEXO_ERROR_FAILED);
        // For play, undecoded frames count as well, so a slow player makes the source refuse. For
        // recording only bytes not yet parsed count; OnFrame leaves out what play has no room for.
        // The limit is tested before the piece is added: with one byte to spare a piece of any
        // length is still taken whole.
        const std::int64_t held = use == Use::Play ? HeldBytes() : shared_.unparsed + shared_.parsing;
        if (held >= shared_.limit) {
            shared_.isTorn = true;
            return failWith(VEXO_ERROR_BUFFER_FULL);
        }
        auto& blocks = shared_.blocks;
        // A block has one use and nothing follows its end. It may outgrow kBlock: 60 KiB and a
        // piece of 10 KiB make 70 KiB, and only the next piece opens a new one.
        if (blocks.empty() || blocks.back().ends || blocks.back().use != use ||
            blocks.back().bytes.size() >= kBlock)
            blocks.emplace_back().use = use;
        auto* from = static_cast<const std::uint8_t*>(data);
        blocks.back().bytes.insert(blocks.back().bytes.end(), from, from + length);
        shared_.unparsed += length;
        // Arms the one call of OnSourceLow that TakeStep makes when the level has fallen again.
        if (HeldBytes() >= shared_.limit / 4) shared_.lowDue = true;
    }
    shared_.hasBlock.notify_one();
    return 1;
}

int CNetStreamSource::Refuse() {
    const std::lock_guard lock(shared_.mutex);
    shared_.isTorn = true;
    return failWith(VEXO_ERROR_BUFFER_FULL);
}

void CNetStreamSource::ForgetTorn() {
    {
        const std::lock_guard lock(shared_.mutex);
        if (!shared_.isTorn) return;
        Drop();
    }
    // Drop has left a block, and the parsing thread has to wake for it.
    shared_.hasBlock.notify_one();
}

int CNetStreamSource::ClearBuffer() {
    {
        const std::lock_guard lock(shared_.mutex);
        Drop();
    }
    shared_.hasBlock.notify_one();
    return 1;
}

// The caller holds the mutex and wakes the parsing thread afterwards. The empty block in front
// does two things: it makes Parse clear the parser before new bytes go in, and as long as it
// stands there IsObsolete turns away frames of the block that was in work. That block's bytes no
// longer count, hence parsing is 0.
void CNetStreamSource::Drop() {
    shared_.blocks.clear();
    shared_.blocks.emplace_back().startsAnew = true;
    shared_.unparsed = shared_.parsing = 0;
    shared_.frames.Clear();
    shared_.beginDue = shared_.isTorn = false;
}

int CNetStreamSource::SetInt32(int id, int value) {
    if (id != PropertyId::Flush) return 0;
    {
        const std::lock_guard lock(shared_.mutex);
        if (value != 0) {
            Drop();
            shared_.outOfDate = true;
        } else {
            // With nothing waiting an empty block carries the end, so that the parser is flushed
            // all the same.
            if (shared_.blocks.empty()) shared_.blocks.emplace_back();
            shared_.blocks.back().ends = true;
        }
    }
    shared_.hasBlock.notify_one();
    shared_.hasStep.notify_one();
    return 1;
}

void CNetStreamSource::SetStartTime(int microseconds) {
    const std::lock_guard lock(shared_.mutex);
    // Only a longer time makes delivery gather anew; a shorter one is met by what was gathered
    // before.
    if (microseconds > shared_.startTime) shared_.ready = false;
    shared_.startTime = microseconds;
}

bool CNetStreamSource::IsReady() const {
    const std::lock_guard lock(shared_.mutex);
    return shared_.ready;
}

// Bytes move from unparsed to parsing in TakeBlock, and from there to the waiting frames in
// OnFrame.
std::int64_t CNetStreamSource::HeldBytes() const {
    return shared_.unparsed + shared_.parsing + shared_.frames.WaitingBytes();
}

int CNetStreamSource::GetBufferSize() const {
    const std::lock_guard lock(shared_.mutex);
    return static_cast<int>(std::min<std::int64_t>(HeldBytes(), INT32_MAX));
}

int CNetStreamSource::GetMaxBufferSize() const {
    const std::lock_guard lock(shared_.mutex);
    return shared_.limit;
}

bool CNetStreamSource::IsFull() const {
    const std::lock_guard lock(shared_.mutex);
    return shared_.limit > 0 && HeldBytes() >= shared_.limit;
}

bool CNetStreamSource::HasMore() const {
    const std::lock_guard lock(shared_.mutex);
    return shared_.isParsing || shared_.delivering || HasStep() || HeldBytes() > 0;
}

bool CNetStreamSource::IsParsing() const {
    const std::lock_guard lock(shared_.mutex);
    return shared_.isParsing || !shared_.blocks.empty();
}

bool CNetStreamSource::HasPassedOn(unsigned frames) const {
    const std::lock_guard lock(shared_.mutex);
    // A frame is counted in taken before DealFrame gets it, so while one is on its way the
    // receiver's own count is still behind.
    return !shared_.isParsing && shared_.taken == frames;
}

int CNetStreamSource::GetDelayTime() const {
    const std::lock_guard lock(shared_.mutex);
    return static_cast<int>(std::min<std::int64_t>(shared_.frames.WaitingTime(), INT32_MAX));
}

int CNetStreamSource::GetAudioFrameCount() const {
    const std::lock_guard lock(shared_.mutex);
    return shared_.frames.WaitingSounds();
}

bool CNetStreamSource::HoldsFrame(int frameNumber) const { return Holds(frameNumber, SeekKind::Frame); }

bool CNetStreamSource::HoldsTime(int milliseconds) const { return Holds(milliseconds, SeekKind::Time); }

bool CNetStreamSource::Holds(int target, int kind) const {
    const std::lock_guard lock(shared_.mutex);
    return shared_.openMode != OpenMode::RealTimeStream && shared_.frames.Holds(target, kind);
}

int CNetStreamSource::SetDirection(int direction, int frameNumber) {
    return Seek(direction, frameNumber, SeekKind::Frame);
}

int CNetStreamSource::SeekByFrame(int frameNumber) { return Seek({}, frameNumber, SeekKind::Frame); }

int CNetStreamSource::SeekByTime(int milliseconds) { return Seek({}, milliseconds, SeekKind::Time); }

int CNetStreamSource::Seek(std::optional<int> direction, int target, int kind) {
    {
        const std::lock_guard lock(shared_.mutex);
        CStreamFrames& frames = shared_.frames;
        if (shared_.openMode == OpenMode::RealTimeStream) return failWith(VEXO_ERROR_POSITION);
        // A seek without a direction compares unequal to Forward here and fails with nothing
        // changed. Only an explicit turn to forward goes on from what is held.
        if (!frames.Seek(direction.value_or(frames.Direction()), target, kind)) {
            if (direction != PlayDirection::Forward) return failWith(VEXO_ERROR_POSITION);
            frames.Restart();
        }
        // The delivering thread first makes play forget its queue, then reads from the new place.
        // Backward, the beginning will have to be told once the frames run out.
        shared_.outOfDate = true;
        shared_.beginDue = frames.Direction() == PlayDirection::Backward;
    }
    shared_.hasStep.notify_one();
    return 1;
}

int CNetStreamSource::SetDecryptKey(const void* key, int length) {
    return parser_.SetDecryptKey(key, length);
}

int CNetStreamSource::SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size) {
    return parser_.SetKeyRecord(type, record, size);
}

// The order within a block matters: clear, then feed, then flush. OnFrame is called back on this
// thread from within the parser and reads checks_ and use_, which is why they are set before the
// bytes go in and need no lock.
void CNetStreamSource::Parse(const std::stop_token& stop) {
    Block block;
    while (TakeBlock(stop, block)) {
        if (block.startsAnew) parser_.ClearBuffer();
        checks_ = data_.ChecksFrames();
        parser_.SetChecks(checks_);
        use_ = block.use;
        if (!block.bytes.empty())
            parser_.InputData(0, block.bytes.data(), static_cast<int>(block.bytes.size()));
        if (!block.ends) continue;
        parser_.Flush();
        {
            const std::lock_guard lock(shared_.mutex);
            // A drop during the flush has taken away the frames that this end would belong to.
            if (!IsObsolete()) shared_.frames.AddEnd();
        }
        shared_.hasStep.notify_one();
    }
}

bool CNetStreamSource::TakeBlock(const std::stop_token& stop, Block& block) {
    std::unique_lock lock(shared_.mutex);
    // Whatever the last block still counted is settled here, also bytes that gave no frame.
    shared_.parsing = 0;
    shared_.isParsing = false;
    if (!shared_.hasBlock.wait(lock, stop, [this] { return !shared_.blocks.empty(); })) return false;
    shared_.isParsing = true;
    block = std::move(shared_.blocks.front());
    shared_.blocks.pop_front();
    shared_.parsing = static_cast<std::int64_t>(block.bytes.size());
    shared_.unparsed -= shared_.parsing;
    // The wait also returns true when a stop is asked for while blocks are there, so the stop has
    // to be looked at once more.
    return !stop.stop_requested();
}

// Whether what is being parsed has been dropped meanwhile.
bool CNetStreamSource::IsObsolete() const {
    // The block in work has already left the queue, so a mark in front can only have come after
    // it.
    return !shared_.blocks.empty() && shared_.blocks.front().startsAnew;
}

// Whether play doesn't get the frame that was just parsed.
bool CNetStreamSource::IsLeftOut() const {
    // Frames pushed for play alone aren't left out here; InputData has refused their bytes when it
    // was full.
    return use_ == Use::Record ||
           (use_ == Use::PlayAndRecord && shared_.frames.WaitingBytes() >= shared_.limit);
}

int CNetStreamSource::OnFrame(std::intptr_t, SP_FRAME_INFO& frame) {
    // Comes before any decision about play, so the receiver also learns of frames that are left
    // out or dropped.
    if (!checks_) data_.OnFrameCame(frame);
    auto bytes = Quzon::StreamParser::OwnBytes(frame);
    {
        const std::lock_guard lock(shared_.mutex);
        if (IsObsolete()) return -1;
        // A frame may have begun in an earlier block: one of 6,000 bytes that ends in a block of
        // 1,000 would otherwise leave -5,000.
        shared_.parsing = std::max<std::int64_t>(shared_.parsing - frame.frameLength, 0);
        if (IsLeftOut()) {
            // The gap is noted twice: the frames wait for a key frame, and ForgetTorn finds
            // something to forget.
            shared_.frames.LeaveOut();
            shared_.isTorn = true;
            return 0;
        }
        shared_.frames.Add(frame, std::move(bytes), checks_);
    }
    shared_.hasStep.notify_one();
    return 0;
}

int CNetStreamSource::OnRawData(const std::uint8_t* data, int length) {
    data_.OnRawData(data, length);
    return 0;
}

// What the delivering thread does next. Nothing of it under the mutex.
struct CNetStreamSource::Step {
    bool forget = false;   // what play has queued, first
    StreamFramePtr frame;  // then one frame
    int direction = PlayDirection::Forward;
    int mode = FrameMode::Play;
    bool endsGroup = false;
    bool isEnd = false;  // in this direction
    int low = -1;        // bytes left, when it is time to tell
};

void CNetStreamSource::Deliver(const std::stop_token& stop) {
    while (WaitForStep(stop)) {
        const Step step = TakeStep();
        // The members are worked off in this order. A step that forgets has no frame with it, so
        // the new place is read only in the next round.
        if (step.forget) {
            data_.Reset();
            data_.FlushFrame(step.direction, 1);
        }
        if (step.frame && step.frame->startsAnew) data_.FlushFrame(step.direction, 0);
        if (step.frame && !step.frame->isEnd) data_.DealFrame(step.direction, step.frame->node, step.mode);
        if (step.endsGroup) EndGroup();
        if (step.isEnd) {
            // Backward there is no frame that stands for the end, and OnFlush gets an empty node.
            FrameNode none;
            data_.OnFlush(step.direction, step.frame ? step.frame->node : none, 0);
        }
        if (step.low >= 0) data_.OnSourceLow(step.low);
    }
    data_.FlushDecoders();
}

// Takes the mutex itself, and only after OnGroupEnd has returned, so it must be called without it.
// If play was sent elsewhere meanwhile, the answer belongs to the old place and is ignored.
void CNetStreamSource::EndGroup() {
    const auto oldest = data_.OnGroupEnd();
    const std::lock_guard lock(shared_.mutex);
    if (oldest && !shared_.outOfDate) shared_.frames.ReadGroupAgain(oldest->number);
}

bool CNetStreamSource::HasStep() const {
    return shared_.outOfDate || shared_.frames.HasNext() || shared_.beginDue;
}

// False: stop.
bool CNetStreamSource::WaitForStep(const std::stop_token& stop) {
    std::unique_lock lock(shared_.mutex);
    // Reaching this point means that the last step is done, which HasMore relies on.
    shared_.delivering = false;
    const auto hasStep = [this] { return HasStep(); };
    // Frames that come one by one are shown so, a little slower. Only after a pause time is gathered anew.
    if (!shared_.hasStep.wait_for(lock, stop, std::chrono::microseconds(shared_.startTime), hasStep)) {
        if (!shared_.hasStep.wait(lock, stop, hasStep)) return false;
        // GetPlayDelay is the receiver's code and must not run under the mutex. Time is gathered
        // again only if play has nothing left; otherwise the pause went unnoticed.
        lock.unlock();
        const bool isDry = data_.GetPlayDelay() <= 0;
        lock.lock();
        if (isDry) shared_.ready = false;
    }
    // File streams don't gather: the loop in GatherTime ends at once.
    if (shared_.openMode != OpenMode::RealTimeStream) shared_.ready = true;
    GatherTime(lock, stop);
    return !stop.stop_requested();
}

// Waits under the given lock until enough time lies ready. With a start time of 200,000 µs and
// stamps 40 ms apart that is the sixth frame. An end, or a start time without news, also makes it
// ready, and so does a stop, since the wait then returns false. After a seek or flush it returns
// with ready unchanged.
void CNetStreamSource::GatherTime(std::unique_lock<std::mutex>& lock, const std::stop_token& stop) {
    const CStreamFrames& frames = shared_.frames;
    while (!shared_.ready && !shared_.outOfDate && frames.HasNext() && !data_.ShowsNothing()) {
        const std::int64_t before = frames.WaitingBytes();
        const auto hasNews = [&] {
            return shared_.outOfDate || frames.HasEnded() || frames.WaitingBytes() != before;
        };
        const std::chrono::microseconds patience(shared_.startTime);
        shared_.ready = frames.HasEnded() || frames.WaitingTime() >= shared_.startTime ||
                        !shared_.hasStep.wait_for(lock, stop, patience, hasNews);
    }
}

CNetStreamSource::Step CNetStreamSource::TakeStep() {
    const std::lock_guard lock(shared_.mutex);
    shared_.delivering = true;
    Step step;
    step.forget = std::exchange(shared_.outOfDate, false);
    step.direction = shared_.frames.Direction();
    if (!step.forget) {  // alone: until it is done, play may already want to be elsewhere
        step.frame = shared_.frames.Next(step.mode);
        if (step.frame && !step.frame->isEnd) ++shared_.taken;
        step.endsGroup = step.frame && shared_.frames.HasReadGroup();
        // Forward, the end is a frame that AddEnd has put in line. Backward, it is the first time
        // that no frame is left, and the exchange tells it just once.
        step.isEnd = step.frame ? step.frame->isEnd && step.direction == PlayDirection::Forward
                                : std::exchange(shared_.beginDue, false);
    }
    const bool keeps = shared_.openMode != OpenMode::RealTimeStream && shared_.keepsPlayed;
    // With 0, played groups are let go as soon as they can be.
    shared_.frames.KeepPlayed(keeps ? shared_.limit : 0);
    const std::int64_t held = HeldBytes();
    // With nothing held there is nothing left for ForgetTorn to drop.
    if (held == 0) shared_.isTorn = false;
    // At a limit of 4 MiB this comes below 1 MiB, and again only after InputData has seen that
    // much held.
    if (shared_.lowDue && held < shared_.limit / 4) {
        shared_.lowDue = false;
        step.low = static_cast<int>(held);
    }
    return step;
}

}  // namespace qzplay
