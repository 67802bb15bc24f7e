#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "desktop/watermark/WatermarkFinding.h"

class CWaterMarkUILogic;
class IWatermarkFile;
namespace VEXO_MODULE {
class CPlayModule;
}

// One record that is to be checked.
struct CWatermarkTaskInfo {
    CWatermarkTaskInfo(std::wstring path_, int row_) : path(std::move(path_)), row(row_) {}
    const std::wstring path;
    const int row;
    std::atomic<bool> isStopped = false;  // set by the GUI thread: nothing waits any longer
};
using WatermarkTaskPtr = std::shared_ptr<CWatermarkTaskInfo>;

// How a check has ended, where it isn't a percentage.
enum WATERMARK_END : int {
    WATERMARK_DONE = 1,
    WATERMARK_NOT_OPENED = -1,
    WATERMARK_NOT_READ = -2,
    WATERMARK_NO_VALUES = -3,  // it has no check values, or another format
};

// Pushes a record through the play library, which says of each frame whether it was changed. Behind a place
// that can't be read it begins as at the beginning of a record. One record at a time; the tasks run on
// ML_WATERMARK, and all that was found comes to ML_MAIN before the answer that follows it.
class CWatermarkLogic final : public VEXO_MODULE::IWatermarkCheckListener {
public:
    CWatermarkLogic(std::weak_ptr<CWaterMarkUILogic> answers,
                    std::shared_ptr<VEXO_MODULE::CPlayModule> module);
    ~CWatermarkLogic() override;

    void Task_InitWatermark(WatermarkTaskPtr task);
    // A part of the record, for as long as the user may wait for the next percentage.
    void Task_Watermark(WatermarkTaskPtr task);
    void Task_StopWatermark() { Close(); }

private:
    void OnWatermarkCheckInfo(const std::uint8_t* data, int length, _QZTIME time, int kind,
                              VEXO_MODULE::WATERMARK_RESULT result) override;

    bool Open(const CWatermarkTaskInfo& task);
    bool OpenPlayer();
    void Close();
    // A percentage, or how the check has ended.
    int CheckNext(const CWatermarkTaskInfo& task);
    // WATERMARK_DONE, or why the check ends here.
    int Push(const CWatermarkTaskInfo& task, int length);
    int PassBadPlace(const CWatermarkTaskInfo& task);
    void NoteUnreadable();
    void Note(VEXO_MODULE::WATERMARK_RESULT result, _QZTIME time);  // the mutex is held
    bool LacksEnd(const CWatermarkTaskInfo& task) const;
    bool CheckRest(const CWatermarkTaskInfo& task);
    template <typename Condition>
    bool WaitUntil(const CWatermarkTaskInfo& task, Condition isSo);
    void TellFindings(const WatermarkTaskPtr& task);

    const std::weak_ptr<CWaterMarkUILogic> answers_;
    const std::shared_ptr<VEXO_MODULE::CPlayModule> module_;

    std::unique_ptr<IWatermarkFile> file_;
    std::vector<std::uint8_t> buffer_;
    std::uint64_t size_ = 0;  // of what is checked
    std::uint64_t read_ = 0;
    bool hasZerosBehind_ = false;

    struct {
        std::mutex mutex;
        std::vector<WatermarkFinding> findings;
        std::vector<WatermarkFinding> early;  // found before a frame told the time, which is theirs, too
        std::vector<std::string> texts;
        std::string lastText;
        bool hasValues = false;         // some picture or sound had one
        _QZTIME first = 0, latest = 0;  // of the frames; 0 until one tells it
        struct {
            _QZTIME begin = 0, end = 0;
        } withoutValue;  // where the last frames without one stand
    } found_;            // and not told yet

    std::unique_ptr<VEXO_MODULE::CVexoSdkWrapper> player_;  // last: it calls until it goes
};
