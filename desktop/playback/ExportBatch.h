#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CCommonPlayLogic;

// Records that become files, one after the other. The controller passes on what the play logic answers.
//
// Each export ends with a stop, and the batch with the answer to its last one: before that another batch
// would get it. A record that can't be read costs none of the others; a disk that is gone, or a target that
// can't be written, ends all.
class CExportBatch {
public:
    struct File {
        std::wstring source, target;
        std::uint32_t start = 0, end = 0;  // the seconds to cut out; both 0 take the whole record
        bool mayReplace = false;           // the user has agreed that an older file goes
    };

    explicit CExportBatch(std::shared_ptr<CCommonPlayLogic> playLogic) : playLogic_(std::move(playLogic)) {}

    bool IsRunning() const { return !files_.empty(); }
    // Only while none runs. The format is that of the settings.
    void Start(std::vector<File> files, int format);
    // Also inside a file, of which nothing is left then.
    void Stop();

    // ---- Answers ----

    void OnReady();
    // False for a file that has ended: its answers come late.
    bool IsExporting(int index) const { return IsRunning() && !isStopping_ && index == index_; }
    // Only for the one that is being exported.
    void OnPercent(int value);
    // True when that was the last one.
    bool OnStopped();
    // It has ended, or is about to, because the recorder disk isn't there any more.
    bool IsDiskGone() const;

private:
    void Export();
    void StopExport();

    const std::shared_ptr<CCommonPlayLogic> playLogic_;
    std::vector<File> files_;
    int format_ = 0;
    int index_ = 0;
    int result_ = 0;           // the newest value of the file
    bool isStopping_ = false;  // the answer to its stop is still to come
    bool isCancelled_ = false;
};
