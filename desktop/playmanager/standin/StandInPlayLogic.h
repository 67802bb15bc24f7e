#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/playmanager/CommonPlayLogic.h"

// Stands in for the play logic in tests. It plays nothing: it notes what it is asked, keeps the players that
// a real one would have, and holds all answers back until the test lets them go, in whatever order, twice, or
// not at all. Answers and events are posted to ML_MAIN like the real ones. One thread at a time.
class CStandInPlayLogic : public CCommonPlayLogic {
public:
    struct Player {
        PlayHandle handle;
        std::wstring path;
        std::uint32_t startAt;  // 0: at its beginning
    };
    struct Answer {
        std::string name;  // "Task_Stop_Ret"
        std::function<void()> post;
    };

    // ---- For the test ----

    // All requests, as "Task_Seek 2 1700000000".
    std::deque<std::string> requests;
    // Answers that nobody has got yet, oldest first.
    std::deque<Answer> answers;
    // By their windows.
    std::map<int, Player> players;
    // Windows whose players are still on their way.
    std::set<int> seeking;
    std::map<int, int> hasPicture;  // by their windows, at any time
    // Records that can't be opened.
    std::function<bool(const std::wstring& path)> fails = [](const std::wstring&) { return false; };
    bool isDiskGone = false;  // that is why
    // What the disks hold.
    VEXO_MODULE::EXTERN_DISKS disks;
    std::vector<_FILE_INFO> videos;
    std::vector<_FILE_INFO> snapshots;

    // Lets the answer at this place go; it stays there when it shall come again.
    void Deliver(std::size_t index = 0, bool keep = false);
    void DeliverAll();

    // Posts an event of a player, or an answer that nobody asked for, to the page's listener.
    template <typename Method, typename... Arguments>
    void Post(Method method, Arguments... arguments) {
        KW_POST_TASK(LumaplayBase::ML_MAIN, listener_.lock(), method, std::move(arguments)...);
    }

    // ---- What the play logic is asked ----

    void Task_RegisterFeedBackObject(PAGE_INDEX page, std::shared_ptr<ICommonPlayLogicRet> listener) override;
    void Task_Play(PAGE_INDEX page, std::map<int, int> windows, std::vector<VEXO_OBJECT_TYPE> kinds,
                   std::vector<std::wstring> paths) override;
    void Task_Stop(PAGE_INDEX page, int window) override;
    void Task_Pause(PAGE_INDEX page, int pause) override;
    void Task_SetPlaySpeed(PAGE_INDEX page, float speed) override;
    void Task_SetPlayDirection(PAGE_INDEX page, int forward) override;
    void Task_OneStepPlay(PAGE_INDEX page, int forward) override;
    void Task_PlayFrom(PAGE_INDEX page, int window, std::uint32_t time) override;
    void Task_Seek(PAGE_INDEX page, int window, std::uint32_t time) override;
    void Task_SeekRelativePos(PAGE_INDEX page, int window, float position) override;
    void Task_OpenAudio(PAGE_INDEX page, int window) override;
    void Task_CloseAudio(PAGE_INDEX page, int window) override;
    void Task_MutePlay(PAGE_INDEX page, int mute, int window) override;
    void Task_SetPlayVolume(PAGE_INDEX page, int volume, int window) override;
    void Task_SnapPicure(PAGE_INDEX page, int window, std::wstring path,
                         VEXO_MODULE::PM_IMAGE_TYPE type) override;
    void Task_SaveRef(PAGE_INDEX page, PlayHandle player, std::wstring path) override;
    void Task_ShowTrace(PAGE_INDEX page, int value) override;
    void Task_SetFisheyeParameter(PAGE_INDEX page, VEXO_MODULE::FISHEYE_MOUNTMODE mount,
                                  VEXO_MODULE::FISHEYE_CALIBRATMODE mode, int width, int height) override;
    void Task_SetFisheyeEptzParam(PAGE_INDEX page, int window, FISHEYE_EPTZPARAM param) override;
    void Task_GroupSyn(PAGE_INDEX page, std::map<int, int> windows, int on) override;
    void Task_GroupPause(PAGE_INDEX page, int pause) override;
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
    int IsSeeking(int window) override { return seeking.contains(window); }
    int HasPictureAt(int window, std::uint32_t) override {
        const auto found = hasPicture.find(window);
        return found != hasPicture.end() ? found->second : 0;
    }

private:
    template <typename... Values>
    void Note(const char* name, const Values&... values);
    template <typename Method, typename... Arguments>
    void Hold(const char* name, Method method, Arguments... arguments);

    std::weak_ptr<ICommonPlayLogicRet> listener_;
    PlayHandle lastHandle_ = 0;
    std::map<int, std::uint32_t> starts_;  // of the next players, by their windows
};
