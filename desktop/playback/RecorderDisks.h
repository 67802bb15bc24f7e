#pragma once

#include <functional>
#include <vector>

#include "desktop/playback/PlayWindow.h"
#include "desktop/playback/PlaybackPart.h"
#include "desktop/vexomodule/FileSystemModule.h"

// Recorder disks as a whole: counted, searched and erased. They are known by their places in the last count.
// Until each answer this is busy.
class CRecorderDisks final : private CPlaybackPart {
public:
    // What plays is the controller's. `isFree` is false, and has told the user why, while any work goes on.
    CRecorderDisks(std::weak_ptr<IPlaybackSurroundings> surroundings,
                   std::shared_ptr<CCommonPlayLogic> playLogic, const PlayWindows& windows,
                   std::function<bool()> isFree);

    // For the browser close all windows before, but don't wait for them: the disks are read behind that. A
    // format, and the count that offers the disks for it, are refused while anything plays.
    enum CountTarget { COUNT_FOR_FORMAT = 0, COUNT_FOR_BROWSER = 1, COUNT_AFTER_FORMAT = 2 };
    void GetExternDiskNum(CountTarget target);
    void SearchDiskRecord(int disk);
    // One of the last count. A disk that is gone by now is refused, and so is whatever took its place.
    void FormatDisk(const VEXO_MODULE::EXTERN_DISK& disk);

    // What was listed of a disk can't be played, and the next search looks for disks.
    void TellDiskGone();

    // ---- For the controller: time passes, and the play logic answers ----

    bool IsBusy() const { return answer_.IsDue(second_); }
    bool IsErasing() const { return isErasing_; }
    void OnSecond();
    void OnCounted(VEXO_MODULE::EXTERN_DISKS found, int request);
    void OnFound(int disk, VEXO_MODULE::EXTERN_DISK now);
    void OnSearched(bool isRead, const std::vector<_FILE_INFO>& videos,
                    const std::vector<_FILE_INFO>& snapshots);
    void OnFormatted(int result);  // a DISK_ERASURE

private:
    bool CanFormat();
    // Once after each count it adds the drives that can't be read. Without a text, and without these,
    // nothing.
    void TellWithOthers(std::wstring text);

    const PlayWindows& windows_;
    const std::function<bool()> isFree_;
    int second_ = 0;
    std::vector<VEXO_MODULE::EXTERN_DISK> disks_;  // of the last count
    // May be recorder disks, too; until the user has been told.
    std::vector<VEXO_MODULE::UNREADABLE_DRIVE> unreadable_;
    CountTarget countTarget_ = COUNT_FOR_BROWSER;
    int countRequest_ = 0;  // its answer brings this number
    int searchedDisk_ = 0;
    bool isErasing_ = false;
    std::wstring erasedDevice_;  // the last one
    PendingAnswer answer_;
};
