/*
 * Checks one record by feeding its bytes to a player and collecting what that reports.
 * Task_InitWatermark opens file and player; each Task_Watermark then pushes chunks for about 100
 * ms, posts what was found and after that the percentage or end code. The player answers through
 * OnWatermarkCheckInfo, which may run beside the task, so both sides share found_ under its mutex.
 * Where the code reads found_ without the mutex, the player has been emptied or is gone. File,
 * player and findings live from Open to Close, over many tasks.
 */
#include "desktop/watermark/WatermarkLogic.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <thread>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/vexomodule/PlayModule.h"
#include "desktop/vexomodule/ToldSpan.h"
#include "desktop/watermark/WatermarkFile.h"
#include "desktop/watermark/WatermarkUILogic.h"
#include "infra/Utils/BadPlace.h"
#include "infra/Utils/PackedTime.h"

using namespace VEXO_MODULE;

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int kFileStream = 1;  // waits for no clock
// Has room for seven chunks of kChunk bytes: 917504 of 921600.
constexpr int kStreamBuffer = 921'600;
constexpr std::size_t kChunk = 0x20000;
constexpr int kLongestText = 4096;

// Names what is no finding, so a result that is added to the enum later counts as one until it is
// listed here.
bool isFinding(WATERMARK_RESULT result) {
    return result != WATERMARK_SOUND && result != WATERMARK_ENCRYPTED && result != WATERMARK_UNKNOWN &&
           result != WATERMARK_BESIDE;
}

std::int64_t secondOf(_QZTIME time) { return Quzon::Infra::toSeconds(Quzon::Infra::unpackTime(time)); }

// For a run without gaps: the same second or the next one. Two seconds later, or one earlier,
// begins a new run.
bool followsAtOnce(_QZTIME later, _QZTIME earlier) {
    return later == earlier || secondOf(later) - secondOf(earlier) == 1;
}

}  // namespace

CWatermarkLogic::CWatermarkLogic(std::weak_ptr<CWaterMarkUILogic> answers,
                                 std::shared_ptr<CPlayModule> module)
    : answers_(std::move(answers)), module_(std::move(module)) {}

CWatermarkLogic::~CWatermarkLogic() = default;

void CWatermarkLogic::Task_InitWatermark(WatermarkTaskPtr task) {
    const bool isOpen = !task->isStopped && Open(*task);
    if (!isOpen) Close();
    // Posted after a failure and a stop as well, so that an answer comes for every task.
    KW_POST_TASK(LumaplayBase::ML_MAIN, answers_.lock(), &CWaterMarkUILogic::Task_InitWatermark_Ret, task,
                 int{isOpen});
}

bool CWatermarkLogic::Open(const CWatermarkTaskInfo& task) {
    Close();
    file_ = OpenWatermarkFile(task.path, *module_);
    const auto part = file_ ? FindWatermarkPart(*file_, task.isStopped) : WatermarkPart();
    read_ = part.begin;
    size_ = part.end;
    hasZerosBehind_ = part.hasZerosBehind;
    // Also true for a file that couldn't be opened or has no part to check: both are 0 then.
    if (read_ >= size_) return false;
    buffer_.resize(kChunk);
    return OpenPlayer();
}

bool CWatermarkLogic::OpenPlayer() {
    player_ = nullptr;  // its port is free for the next one
    player_ = module_->CreateSdkWrapper();
    // Before any byte is pushed, so that no report is missed. The steps below run in this order
    // and end at the first that fails.
    player_->SetWatermarkListener(this);
    return player_->SetStreamOpenMode(kFileStream) && player_->OpenStream(kStreamBuffer) && player_->Play() &&
           player_->EnableWaterMarkCallBackEx();
}

void CWatermarkLogic::Close() {
    // First, because the player calls OnWatermarkCheckInfo until it is gone. After that found_ can
    // be cleared without the mutex.
    player_ = nullptr;
    file_ = nullptr;
    buffer_ = {};
    size_ = read_ = 0;
    found_.findings.clear();
    found_.early.clear();
    found_.texts.clear();
    found_.lastText.clear();
    found_.hasValues = false;
    found_.first = found_.latest = 0;
    found_.withoutValue = {};
}

void CWatermarkLogic::Task_Watermark(WatermarkTaskPtr task) {
    // A short slice, so that percentages and findings appear while a long record is checked. At
    // least one chunk is handled, however slow it is.
    const auto end = Clock::now() + 100ms;
    int percent = 0;
    do {
        percent = CheckNext(*task);
    } while (percent >= 0 && percent < 100 && Clock::now() < end);
    // Before Close, which throws away what hasn't been told, and before the answer, which the
    // findings have to precede.
    TellFindings(task);
    if (percent < 0 || percent == 100) Close();
    KW_POST_TASK(LumaplayBase::ML_MAIN, answers_.lock(), &CWaterMarkUILogic::Task_Watermark_Ret, task,
                 percent);
}

int CWatermarkLogic::CheckNext(const CWatermarkTaskInfo& task) {
    // Closed already, by a stop or by the end of the check.
    if (!file_) return WATERMARK_NOT_READ;
    // Never past size_: zeros behind the part to check aren't pushed.
    const int wanted = static_cast<int>(std::min<std::uint64_t>(buffer_.size(), size_ - read_));
    const int length = file_->Read(buffer_.data(), wanted);
    // WATERMARK_DONE has the value of 1% and is not passed on; the other codes are negative.
    if (const int code = length > 0 ? Push(task, length) : PassBadPlace(task); code != WATERMARK_DONE)
        return code;
    // Rounded down, so it stays below 100 until the player's rest is checked: 999 of 1000 bytes
    // give 99.
    if (read_ < size_) return static_cast<int>(read_ * 100 / size_);
    if (!CheckRest(task)) return WATERMARK_NOT_READ;
    if (LacksEnd(task)) NoteUnreadable();
    // No frame ever told the time for these. They are told with time 0, which the details show as
    // an empty cell.
    std::ranges::move(found_.early, std::back_inserter(found_.findings));
    return found_.hasValues ? 100 : WATERMARK_NO_VALUES;
}

int CWatermarkLogic::Push(const CWatermarkTaskInfo& task, int length) {
    int taken = 0;
    const auto isAnswered = [&] {
        // 0 means not yet: the same bytes are offered again after a millisecond. A negative answer
        // ends the check as WATERMARK_NO_VALUES.
        taken = player_->InputData(buffer_.data(), length);
        return taken != 0;
    };
    read_ += static_cast<std::uint64_t>(length);
    if (!WaitUntil(task, isAnswered)) return WATERMARK_NOT_READ;
    return taken > 0 ? WATERMARK_DONE : WATERMARK_NO_VALUES;
}

// What stands on its two sides doesn't belong together: no frame goes on there, and no number.
int CWatermarkLogic::PassBadPlace(const CWatermarkTaskInfo& task) {
    // The old player has to finish first. Until then latest isn't the time of the last frame
    // before the gap, and the finding would get too early a second.
    if (!CheckRest(task)) return WATERMARK_NOT_READ;
    NoteUnreadable();
    const auto canRead = [&](std::int64_t at) {
        std::uint8_t byte = 0;
        // A stop makes any place look readable, which ends the search at once.
        return task.isStopped || (file_->Seek(static_cast<std::uint64_t>(at)) && file_->Read(&byte, 1) == 1);
    };
    read_ = static_cast<std::uint64_t>(Quzon::Infra::findReadable(static_cast<std::int64_t>(read_),
                                                                  static_cast<std::int64_t>(size_), canRead));
    return file_->Seek(read_) && OpenPlayer() ? WATERMARK_DONE : WATERMARK_NOT_READ;
}

// What the player still holds. Nothing is found any more when it returns.
bool CWatermarkLogic::CheckRest(const CWatermarkTaskInfo& task) {
    return player_->EndStream() && WaitUntil(task, [this] { return player_->HasEnded(); });
}

// Behind the last frame.
void CWatermarkLogic::NoteUnreadable() {
    const std::lock_guard lock(found_.mutex);
    Note(WATERMARK_UNREADABLE, found_.latest);
}

void CWatermarkLogic::Note(WATERMARK_RESULT result, _QZTIME time) {
    // Without a time the finding waits in early until a frame tells one.
    AddFinding(time != 0 ? found_.findings : found_.early, {result, time});
}

// Whether zeros took more than the last frame. They may also be room that a recorder kept free.
bool CWatermarkLogic::LacksEnd(const CWatermarkTaskInfo& task) const {
    const auto toClock = [](_QZTIME time) { return static_cast<std::uint32_t>(secondOf(time)); };
    // Asked after CheckRest, when first and latest no longer change. Without a first time there is
    // no span to compare.
    return hasZerosBehind_ && found_.first != 0 &&
           IsShorterThanTold(KW_SOFT_BASE::ToUtf8(task.path),
                             {toClock(found_.first), toClock(found_.latest)});
}

// False after a stop, and when the player doesn't go on.
template <typename Condition>
bool CWatermarkLogic::WaitUntil(const CWatermarkTaskInfo& task, Condition isSo) {
    // The limit is on standing still, not on the whole wait: any change in what the player has
    // left to read starts the 30 seconds anew. A slow player may take minutes as long as that
    // number moves.
    int remaining = -1;
    auto lastMove = Clock::now();
    while (!isSo()) {
        const auto now = Clock::now();
        if (const int left = player_->GetSourceBufferRemain(); std::exchange(remaining, left) != left)
            lastMove = now;
        if (task.isStopped || now - lastMove > 30s) return false;
        std::this_thread::sleep_for(1ms);
    }
    // A stop counts even if the condition came true in the meantime.
    return !task.isStopped;
}

void CWatermarkLogic::OnWatermarkCheckInfo(const std::uint8_t* data, int length, _QZTIME time, int kind,
                                           WATERMARK_RESULT result) {
    constexpr int kText = 0, kFrame = -1;
    const std::lock_guard lock(found_.mutex);
    if (time == 0) time = found_.latest;  // no frame has told it since the beginning, or since a bad place
    found_.latest = time;
    if (found_.first == 0) found_.first = time;
    // The first known time goes to whatever came before it, with its count: three early findings
    // of one kind become one finding of that second with count 3.
    if (time != 0)
        for (const WatermarkFinding& finding : std::exchange(found_.early, {}))
            AddFinding(found_.findings, {finding.result, time, finding.count});
    if (kind == kFrame && (result == WATERMARK_SOUND || result == WATERMARK_ENCRYPTED))
        found_.hasValues = true;
    if (result == WATERMARK_NO_VALUE) {
        auto& [begin, end] = found_.withoutValue;
        // A run keeps the second in which it began. Frames at seconds 5, 5, 6 and 7 are noted at
        // 5, which AddFinding can count together; one at 9 begins a new run. The old end is
        // compared while the new one is stored.
        if (!followsAtOnce(time, std::exchange(end, time))) begin = time;
        Note(result, begin);
    } else if (isFinding(result)) {
        Note(result, time);
    }
    if (kind != kText || !data) return;
    // Recorders repeat it all the time.
    std::string text(data, data + std::min(length, kLongestText));
    // A text is queued when it differs from the one just before, so A, A, B, A gives A, B, A.
    if (text != std::exchange(found_.lastText, text)) found_.texts.push_back(std::move(text));
}

void CWatermarkLogic::TellFindings(const WatermarkTaskPtr& task) {
    std::vector<WatermarkFinding> findings;
    std::vector<std::string> texts;
    {
        // Held for the swaps alone, so that the player's reports don't wait while the tasks are
        // posted. What is found from now on goes into the emptied vectors and is told next time.
        const std::lock_guard lock(found_.mutex);
        findings.swap(found_.findings);
        texts.swap(found_.texts);
    }
    for (const std::string& text : texts)
        KW_POST_TASK(LumaplayBase::ML_MAIN, answers_.lock(), &CWaterMarkUILogic::Task_WaterMarkText, task,
                     KW_SOFT_BASE::FromUtf8(text));
    if (!findings.empty())
        KW_POST_TASK(LumaplayBase::ML_MAIN, answers_.lock(), &CWaterMarkUILogic::Task_WaterError, task,
                     std::move(findings));
}
