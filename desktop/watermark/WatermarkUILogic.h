#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "desktop/watermark/WatermarkLogic.h"

// Hears of a check, on the GUI thread. Rows are those of AddTask.
class IWatermarkListener {
public:
    virtual ~IWatermarkListener() = default;
    virtual void OnWatermarkProgress(int row, int percent) = 0;
    // A WATERMARK_END. All that was found in the record has come before.
    virtual void OnWatermarkResult(int row, int code) = 0;
    virtual void OnWatermarkError(int row, const WatermarkFinding& finding) = 0;
    virtual void OnWatermarkText(int row, const std::wstring& text) = 0;
};

// Checks records one after the other:
//
//   check_ = CWaterMarkUILogic::CreateInstance(weak_from_this(), VEXO_MODULE::CreatePlayModule());
//   check_->AddTask(path, 0);
//   check_->Start();
//   check_->StopWatermark();  // at any moment; nothing is told any more
//
// GUI thread only.
class CWaterMarkUILogic : public std::enable_shared_from_this<CWaterMarkUILogic> {
public:
    static std::shared_ptr<CWaterMarkUILogic> CreateInstance(
        std::weak_ptr<IWatermarkListener> listener, std::shared_ptr<VEXO_MODULE::CPlayModule> module);

    void AddTask(const std::wstring& path, int row);
    void Start() { StartTask(0); }
    void StopWatermark();

    // ---- Answers ----

    void Task_InitWatermark_Ret(WatermarkTaskPtr task, int isOpen);
    void Task_Watermark_Ret(WatermarkTaskPtr task, int percent);
    void Task_WaterMarkText(WatermarkTaskPtr task, std::wstring text);
    void Task_WaterError(WatermarkTaskPtr task, std::vector<WatermarkFinding> findings);

private:
    void StartTask(std::size_t index);
    void Finish(const CWatermarkTaskInfo& task, int code);
    // Null after a stop.
    std::shared_ptr<IWatermarkListener> Listener(const CWatermarkTaskInfo& task) const;

    std::weak_ptr<IWatermarkListener> listener_;
    std::shared_ptr<CWatermarkLogic> logic_;
    std::vector<WatermarkTaskPtr> tasks_;
    std::size_t current_ = 0;
    int percent_ = 0;  // that was told last
};
