/*
 * Declares the play logic that pages talk to, with the state it keeps between requests. A page
 * consists of a map from windows to players and the operations on those windows; it exists from
 * its registration on and is shared out by Find. Players of all pages come from one manager, so
 * speed and group work across pages. Registration comes first, since requests for an unknown page
 * are dropped. The mutex guards the map of pages alone, and what follows KeepSpeed has no lock
 * because one thread uses it.
 */
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "desktop/playmanager/CommonPlayLogic.h"
#include "desktop/playmanager/DiskTasks.h"
#include "desktop/playmanager/PageAnswers.h"
#include "desktop/playmanager/PlayInfo.h"
#include "desktop/playmanager/QZFilePlayLogicImpl.h"

// The play logic over players and disks of a play module: see CommonPlayLogic.h. Each page has players of its
// own; what concerns disks is done by CDiskTasks.
class CPlayLogic : public CCommonPlayLogic {
public:
    explicit CPlayLogic(std::shared_ptr<VEXO_MODULE::CPlayModule> module);

    // Registering a page again gives it a new, empty state and ends the players it had.
    void Task_RegisterFeedBackObject(PAGE_INDEX page, std::shared_ptr<ICommonPlayLogicRet> listener) override;

    // Windows in ascending order take the paths in turn. The kinds aren't looked at.
    void Task_Play(PAGE_INDEX page, std::map<int, int> windows, std::vector<VEXO_OBJECT_TYPE> kinds,
                   std::vector<std::wstring> paths) override;
    // To be called before Task_Play, which uses the time up at its next attempt in this window.
    void Task_PlayFrom(PAGE_INDEX page, int window, std::uint32_t time) override;
    void Task_Stop(PAGE_INDEX page, int window) override;
    void Task_Pause(PAGE_INDEX page, int pause) override;
    void Task_SetPlaySpeed(PAGE_INDEX page, float speed) override;
    void Task_SetPlayDirection(PAGE_INDEX page, int forward) override;
    void Task_OneStepPlay(PAGE_INDEX page, int forward) override;
    void Task_Seek(PAGE_INDEX page, int window, std::uint32_t time) override;
    void Task_SeekRelativePos(PAGE_INDEX page, int window, float position) override;

    void Task_OpenAudio(PAGE_INDEX page, int window) override;
    void Task_CloseAudio(PAGE_INDEX page, int window) override;
    // Window -1 sets the flag of the page without touching a window.
    void Task_MutePlay(PAGE_INDEX page, int mute, int window) override;
    void Task_SetPlayVolume(PAGE_INDEX page, int volume, int window) override;

    void Task_SnapPicure(PAGE_INDEX page, int window, std::wstring path,
                         VEXO_MODULE::PM_IMAGE_TYPE type) override;
    void Task_SaveRef(PAGE_INDEX page, PlayHandle player, std::wstring path) override;
    void Task_ShowTrace(PAGE_INDEX page, int value) override;
    void Task_SetFisheyeParameter(PAGE_INDEX page, VEXO_MODULE::FISHEYE_MOUNTMODE mount,
                                  VEXO_MODULE::FISHEYE_CALIBRATMODE mode, int width, int height) override;
    void Task_SetFisheyeEptzParam(PAGE_INDEX page, int window, FISHEYE_EPTZPARAM param) override;

    // Switching off ends the group for all its members, not just for these windows.
    void Task_GroupSyn(PAGE_INDEX page, std::map<int, int> windows, int on) override;
    void Task_GroupPause(PAGE_INDEX page, int pause) override;
    // Moves the whole group; the windows aren't looked at.
    void Task_GroupSeek(PAGE_INDEX page, std::map<int, int> windows, std::uint32_t time) override;
    void Task_GroupPlaySpeed(PAGE_INDEX page, float speed) override;
    void Task_GroupPlayDirection(PAGE_INDEX page, int forward) override;

    void Task_GetExternDiskNum(PAGE_INDEX page, int target) override;
    void Task_SearchDiskRecord(PAGE_INDEX page, int disk) override;
    void Task_FormatDisk(PAGE_INDEX page, int disk) override;
    void Task_DownloadRecord(PAGE_INDEX page, std::wstring destination, std::wstring source,
                             std::uint32_t start, std::uint32_t end, int format, int index,
                             bool mayReplace) override;
    void Task_DoDownload(PAGE_INDEX page) override;
    void Task_StopDownload(PAGE_INDEX page) override;

    void StopDisplay(int window) override;
    int GetWinIDByHandle(PAGE_INDEX page, PlayHandle player) override;
    PlayHandle GetPlayer(PAGE_INDEX page, int window) override;
    int IsSeeking(int window) override;
    int HasPictureAt(int window, std::uint32_t time) override;

private:
    struct Page {
        explicit Page(std::shared_ptr<CPlayManager> manager) : info(std::move(manager)) {}
        CPlayInfo info;
        // Built on info, so it has to stay below it: members are made in this order and go in the
        // reverse one.
        CQZFilePlayLogicImpl windows{info};
        std::map<int, std::uint32_t> starts{};  // where the next record in a window plays from
    };

    std::shared_ptr<Page> Find(PAGE_INDEX page) const;  // null when nobody has registered it
    // Looks for the disk of the first one that can't be opened, which takes a while.
    bool PlayRecord(PAGE_INDEX page, Page& on, int window, const std::wstring& path,
                    std::optional<bool>& isDiskGone);
    // Gives 1 when there was a player to close, else 0.
    int CloseWindow(Page& page, int window);
    int BeHeard(Page& page, int window);

    const std::shared_ptr<VEXO_MODULE::CPlayModule> module_;
    // Made from module_, as disks_ is from module_ and answers_, so the order of these members
    // matters.
    const std::shared_ptr<CPlayManager> manager_;
    CPageAnswers answers_;
    CDiskTasks disks_;

    mutable std::mutex mutex_;
    std::map<PAGE_INDEX, std::shared_ptr<Page>> pages_;

    // Used on ML_PLAY alone.
    void KeepSpeed(float speed);
    // That of the last request which succeeded, for players made later.
    float speed_ = 1;
    // 0 while no traces are shown.
    int trace_ = 0;
    // 0 until windows are first put in step, then the same group for good.
    PlayHandle group_ = 0;
    // True while the group is open. Group requests have no effect on players otherwise.
    bool isInStep_ = false;
};
