#include "desktop/watermark/WatermarkLogic.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/vexomodule/PlayModule.h"
#include "desktop/watermark/WatermarkFile.h"
#include "desktop/watermark/WatermarkUILogic.h"

using namespace VEXO_MODULE;

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int kFileStream = 1;  // waits for no clock
constexpr int kStreamBuffer = 921'600;
constexpr std::size_t kChunk = 0x20000;
constexpr int kLongestText = 4096;

bool isFinding(WATERMARK_RESULT result) {
    return result != WATERMARK_SOUND && result != WATERMARK_ENCRYPTED && result != WATERMARK_UNKNOWN;
}

}  // namespace

CWatermarkLogic::CWatermarkLogic(std::weak_ptr<CWaterMarkUILogic> answers,
                                 std::shared_ptr<CPlayModule> module)
    : answers_(std::move(answers)), module_(std::move(module)) {}

CWatermarkLogic::~CWatermarkLogic() = default;

void CWatermarkLogic::Task_InitWatermark(WatermarkTaskPtr task) {
    const bool isOpen = !task->isStopped && Open(*task);
    if (!isOpen) Close();
    KW_POST_TASK(LumaplayBase::ML_MAIN, answers_.lock(), &CWaterMarkUILogic::Task_InitWatermark_Ret, task,
                 int{isOpen});
}

bool CWatermarkLogic::Open(const CWatermarkTaskInfo& task) {
    Close();
    file_ = OpenWatermarkFile(task.path, *module_);
    size_ = file_ ? FindWatermarkEnd(*file_, task.isStopped) : 0;
    if (size_ == 0) return false;
    buffer_.resize(kChunk);
    player_ = module_->CreateSdkWrapper();
    player_->SetWatermarkListener(this);
    return player_->SetStreamOpenMode(kFileStream) && player_->OpenStream(kStreamBuffer) && player_->Play() &&
           player_->EnableWaterMarkCallBackEx();
}

void CWatermarkLogic::Close() {
    player_ = nullptr;
    file_ = nullptr;
    buffer_ = {};
    size_ = read_ = 0;
    found_.findings.clear();
    found_.texts.clear();
    found_.lastText.clear();
    found_.hasFrames = false;
}

void CWatermarkLogic::Task_Watermark(WatermarkTaskPtr task) {
    const auto end = Clock::now() + 100ms;
    int percent = 0;
    do {
        percent = CheckNext(*task);
    } while (percent >= 0 && percent < 100 && Clock::now() < end);
    TellFindings(task);
    if (percent < 0 || percent == 100) Close();
    KW_POST_TASK(LumaplayBase::ML_MAIN, answers_.lock(), &CWaterMarkUILogic::Task_Watermark_Ret, task,
                 percent);
}

int CWatermarkLogic::CheckNext(const CWatermarkTaskInfo& task) {
    if (!file_) return WATERMARK_NOT_READ;
    const int wanted = static_cast<int>(std::min<std::uint64_t>(buffer_.size(), size_ - read_));
    const int length = file_->Read(buffer_.data(), wanted);
    int taken = 0;
    const auto isAnswered = [&] {
        taken = player_->InputData(buffer_.data(), length);
        return taken != 0;
    };
    if (length <= 0 || !WaitUntil(task, isAnswered) || taken < 0) return WATERMARK_NOT_READ;
    read_ += static_cast<std::uint64_t>(length);
    if (read_ == size_ && !CheckRest(task)) return WATERMARK_NOT_READ;
    return static_cast<int>(read_ * 100 / size_);
}

// What the player still holds. False also for a file in which there was nothing to check.
bool CWatermarkLogic::CheckRest(const CWatermarkTaskInfo& task) {
    if (!player_->EndStream() || !WaitUntil(task, [this] { return player_->HasEnded(); })) return false;
    const std::lock_guard lock(found_.mutex);
    return found_.hasFrames;
}

// False after a stop, and when the player doesn't go on.
template <typename Condition>
bool CWatermarkLogic::WaitUntil(const CWatermarkTaskInfo& task, Condition isSo) {
    int remaining = -1;
    auto lastMove = Clock::now();
    while (!isSo()) {
        const auto now = Clock::now();
        if (const int left = player_->GetSourceBufferRemain(); std::exchange(remaining, left) != left)
            lastMove = now;
        if (task.isStopped || now - lastMove > 30s) return false;
        std::this_thread::sleep_for(1ms);
    }
    return !task.isStopped;
}

void CWatermarkLogic::OnWatermarkCheckInfo(const std::uint8_t* data, int length, _QZTIME time, int kind,
                                           WATERMARK_RESULT result) {
    const std::lock_guard lock(found_.mutex);
    found_.hasFrames = found_.hasFrames || result != WATERMARK_UNKNOWN;
    if (isFinding(result)) AddFinding(found_.findings, {result, time});
    if (kind != 0 || !data) return;
    // Recorders repeat it all the time.
    std::string text(data, data + std::min(length, kLongestText));
    if (text != std::exchange(found_.lastText, text)) found_.texts.push_back(std::move(text));
}

void CWatermarkLogic::TellFindings(const WatermarkTaskPtr& task) {
    std::vector<WatermarkFinding> findings;
    std::vector<std::string> texts;
    {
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
