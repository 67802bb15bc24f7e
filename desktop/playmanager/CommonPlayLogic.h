#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "desktop/playmanager/PlayObjectListener.h"
#include "desktop/vexomodule/FileSystemModule.h"

namespace VEXO_MODULE {
class CPlayModule;
}

// The page of the program that a request belongs to.
enum PAGE_INDEX : int { PAGE_MAIN = 0 };

// Answers to the requests below, beside the events of the players. All are tasks on ML_MAIN, in the order in
// which the requests were made, but for snapshots: their folder may be slow.
class ICommonPlayLogicRet : public IPlayObjectListener {
public:
    // The windows that really play, with what stood beside them in the request, and those that failed, which
    // keep no player. The result is 1 when any plays, and -1 when the disk of one that failed is gone.
    virtual void Task_Play_Ret(int /*result*/, std::map<int, int> /*playing*/,
                               std::map<int, int> /*failed*/) {}
    virtual void Task_Stop_Ret(int /*result*/, int /*window*/) {}
    virtual void Task_SetPlaySpeed_Ret(int /*result*/, float /*speed*/) {}
    virtual void Task_MutePlay_Ret(int /*result*/, int /*window*/) {}
    virtual void Task_Pause_Ret(int /*result*/, int /*pause*/) {}
    virtual void Task_SnapPicure_Ret(int /*result*/, int /*window*/) {}
    // 0 when a player refused.
    virtual void Task_SetFisheyeParameter_Ret(int /*result*/) {}
    virtual void Task_OneStepPlay_Ret(int /*result*/, int /*forward*/) {}
    virtual void Task_Seek_Ret(int /*result*/, int /*window*/) {}

    // The target is that of the request.
    virtual void Task_GetExternDiskNum_Ret(VEXO_MODULE::EXTERN_DISKS /*disks*/, int /*target*/) {}
    virtual void Task_FormatDisk_Ret(int /*result*/) {}
    // The disk that is searched, as it is by now. What was found on it follows.
    virtual void Task_DiskFound_Ret(int /*disk*/, VEXO_MODULE::EXTERN_DISK /*now*/) {}
    // The result is 0 when the disk is gone.
    virtual void Task_SearchDiskRecord_Ret(int /*result*/, std::vector<_FILE_INFO> /*videos*/,
                                           std::vector<_FILE_INFO> /*snapshots*/) {}
    // The value is a percentage or a DOWNLOAD_RESULT.
    virtual void Task_DownloadPercent_Ret(int /*index*/, int /*value*/) {}
    // The file that the export has become. Its result follows.
    virtual void Task_DownloadName_Ret(int /*index*/, std::wstring /*path*/) {}
    virtual void Task_StopDownload_Ret(int /*result*/) {}
    // The export is ready for Task_DoDownload.
    virtual void DownloadFile_RefDone_Ret() {}
};

// Everything that the program asks of records and disks. Each Task_ is posted to ML_PLAY, where they run one
// after the other, and is answered by the call of the same name above; those without one have no answer.
// Requests for a page that nobody registered are neither carried out nor answered.
//
//   KW_POST_TASK(ML_PLAY, playLogic, &CCommonPlayLogic::Task_Stop, PAGE_MAIN, window);
//
// Lists and texts travel by value. Times are seconds since 1970. Tests have standin/StandInPlayLogic.h.
class CCommonPlayLogic {
public:
    virtual ~CCommonPlayLogic() = default;

    // Answers and events of the page go to this listener from now on. It is held weakly.
    virtual void Task_RegisterFeedBackObject(PAGE_INDEX page,
                                             std::shared_ptr<ICommonPlayLogicRet> listener) = 0;

    // Plays the first path in the first window, and so on. What stands beside the windows comes back as it
    // is. A window that plays already gets its player closed before.
    virtual void Task_Play(PAGE_INDEX page, std::map<int, int> windows, std::vector<VEXO_OBJECT_TYPE> kinds,
                           std::vector<std::wstring> paths) = 0;
    // The next record in this window plays from that time on: no other picture of it is shown before.
    virtual void Task_PlayFrom(PAGE_INDEX page, int window, std::uint32_t time) = 0;
    // Answers in every case, also for a window without a player.
    virtual void Task_Stop(PAGE_INDEX page, int window) = 0;
    // 1 pauses all windows, 0 lets them go on.
    virtual void Task_Pause(PAGE_INDEX page, int pause) = 0;
    // Holds for the records that start later, too.
    virtual void Task_SetPlaySpeed(PAGE_INDEX page, float speed) = 0;
    // 1 forward, 0 backward, in all windows.
    virtual void Task_SetPlayDirection(PAGE_INDEX page, int forward) = 0;
    virtual void Task_OneStepPlay(PAGE_INDEX page, int forward) = 0;
    virtual void Task_Seek(PAGE_INDEX page, int window, std::uint32_t time) = 0;
    virtual void Task_SeekRelativePos(PAGE_INDEX page, int window, float position) = 0;  // from 0 to 1

    virtual void Task_OpenAudio(PAGE_INDEX page, int window) = 0;
    virtual void Task_CloseAudio(PAGE_INDEX page, int window) = 0;
    virtual void Task_MutePlay(PAGE_INDEX page, int mute, int window) = 0;
    virtual void Task_SetPlayVolume(PAGE_INDEX page, int volume, int window) = 0;  // 0 to 100

    virtual void Task_SnapPicure(PAGE_INDEX page, int window, std::wstring path,
                                 VEXO_MODULE::PM_IMAGE_TYPE type) = 0;
    // Keeps the index that this player has built, for the next time the record at the path is played.
    virtual void Task_SaveRef(PAGE_INDEX page, PlayHandle player, std::wstring path) = 0;
    // What analysis lines are drawn over the video, also of records that start later.
    virtual void Task_ShowTrace(PAGE_INDEX page, int value) = 0;
    // For all windows.
    virtual void Task_SetFisheyeParameter(PAGE_INDEX page, VEXO_MODULE::FISHEYE_MOUNTMODE mount,
                                          VEXO_MODULE::FISHEYE_CALIBRATMODE mode, int width, int height) = 0;
    // Turns or zooms the flat views of one window.
    virtual void Task_SetFisheyeEptzParam(PAGE_INDEX page, int window, FISHEYE_EPTZPARAM param) = 0;

    // Lets windows play in step, or each by itself again. The group's requests do nothing without one, but
    // answer all the same. A seek resumes a paused group.
    virtual void Task_GroupSyn(PAGE_INDEX page, std::map<int, int> windows, int on) = 0;
    virtual void Task_GroupPause(PAGE_INDEX page, int pause) = 0;
    virtual void Task_GroupSeek(PAGE_INDEX page, std::map<int, int> windows, std::uint32_t time) = 0;
    virtual void Task_GroupPlaySpeed(PAGE_INDEX page, float speed) = 0;
    virtual void Task_GroupPlayDirection(PAGE_INDEX page, int forward) = 0;

    // Disks are numbered as the last count told them.
    virtual void Task_GetExternDiskNum(PAGE_INDEX page, int target) = 0;
    virtual void Task_SearchDiskRecord(PAGE_INDEX page, int disk) = 0;
    virtual void Task_FormatDisk(PAGE_INDEX page, int disk) = 0;

    // See CFileSystemModule::RecordDownloadStartEx. Each export ends with a Task_StopDownload.
    virtual void Task_DownloadRecord(PAGE_INDEX page, std::wstring destination, std::wstring source,
                                     std::uint32_t start, std::uint32_t end, int format, int index,
                                     bool mayReplace) = 0;
    virtual void Task_DoDownload(PAGE_INDEX page) = 0;
    virtual void Task_StopDownload(PAGE_INDEX page) = 0;

    // These are called by the GUI thread directly and wait for nothing.

    // Nothing of this window is drawn any more, whatever else is still to be done.
    virtual void StopDisplay(int window) = 0;
    // -1 when the player is gone.
    virtual int GetWinIDByHandle(PAGE_INDEX page, PlayHandle player) = 0;
    // The one that the window has now; 0 for none.
    virtual PlayHandle GetPlayer(PAGE_INDEX page, int window) = 0;
    // Whether its player is still on its way to where it was sent last.
    virtual int IsSeeking(int window) = 0;
    // Whether its record has a picture of that time. -1: nobody knows yet.
    virtual int HasPictureAt(int window, std::uint32_t time) = 0;
};

// The one that plays, with the players and disks of this module.
std::shared_ptr<CCommonPlayLogic> CreatePlayLogic(std::shared_ptr<VEXO_MODULE::CPlayModule> module);
