/*
 * Turns requests into lines of text and, for those that have one, into an answer that waits. A
 * request goes through Note, which writes it to `requests`, changes `players` where it starts or
 * stops something, and ends in Hold, which queues the answer. The listener hears nothing until
 * Deliver takes an answer from the queue and posts it to ML_MAIN. So a listener must be registered
 * before answers are let go, and that loop must run before they arrive. The page is ignored
 * throughout: one listener and one set of players serve all pages.
 */
#include "desktop/playmanager/standin/StandInPlayLogic.h"

#include <sstream>

#include "desktop/base/KWStreamConvert.h"

using KW_SOFT_BASE::ToUtf8;

// Writes the name and then each value with a space before it, so Note("Task_Seek", 2, 1700000000)
// gives "Task_Seek 2 1700000000". Without values the name stands alone, with no space after it.
// Values need an output operator for narrow streams, which is why paths go through ToUtf8 first.
template <typename... Values>
void CStandInPlayLogic::Note(const char* name, const Values&... values) {
    std::ostringstream line;
    line << name;
    ((line << ' ' << values), ...);
    requests.push_back(line.str());
}

// Keeps the arguments by value, so an answer tells what was true when the request came, even if
// `players` or `disks` change before it is let go. The listener is looked up later, in Post. The
// answer refers to this object by a plain pointer and must not be let go after its end.
template <typename Method, typename... Arguments>
void CStandInPlayLogic::Hold(const char* name, Method method, Arguments... arguments) {
    answers.push_back({name, [this, method, arguments...] { Post(method, arguments...); }});
}

// Works on a copy, because erasing destroys the queued answer before it is posted. An index past
// the end throws std::out_of_range. With `keep` the answer stays at its place, and the places of
// the others don't change.
void CStandInPlayLogic::Deliver(std::size_t index, bool keep) {
    const Answer answer = answers.at(index);
    if (!keep) answers.erase(answers.begin() + static_cast<std::ptrdiff_t>(index));
    answer.post();
}

// Goes from the oldest to the newest. Each round takes one answer out, as `keep` is false by
// default, and so the loop ends.
void CStandInPlayLogic::DeliverAll() {
    while (!answers.empty()) Deliver();
}

void CStandInPlayLogic::Task_RegisterFeedBackObject(PAGE_INDEX,
                                                    std::shared_ptr<ICommonPlayLogicRet> listener) {
    Note("Task_RegisterFeedBackObject");
    // Kept as a weak pointer: registering doesn't prolong the listener's life. A second
    // registration replaces the first, whatever its page.
    listener_ = listener;
}

// Paths belong to windows by order: the first path to the lowest window number, and so on. Windows
// {0: 70, 3: 71} with paths {"a", "missing"}, of which the second fails, give playing {0: 70},
// failed {3: 71} and result 1. A window for which no path is left fails, too.
void CStandInPlayLogic::Task_Play(PAGE_INDEX, std::map<int, int> windows, std::vector<VEXO_OBJECT_TYPE>,
                                  std::vector<std::wstring> paths) {
    std::map<int, int> playing;
    std::map<int, int> failed;
    auto path = paths.begin();
    for (const auto& [window, value] : windows) {
        Note("Task_Play", window, value);
        // The old player goes even when the new record then fails to open.
        players.erase(window);
        // Takes the start out of `starts_`, so that it counts for one attempt alone, also for one
        // that fails.
        const auto start = starts_.extract(window);
        if (path == paths.end() || fails(*path)) {
            failed.emplace(window, value);
        } else {
            // Handles count up from 1 and aren't used twice, which leaves 0 free to mean "no
            // player" in GetPlayer.
            players[window] = {++lastHandle_, *path, start ? start.mapped() : 0};
            playing.emplace(window, value);
        }
        if (path != paths.end()) ++path;
    }
    // -1 when something failed and the disk is gone, even if other windows play; otherwise 1 when
    // at least one plays, and 0 when none does.
    const int result = !failed.empty() && isDiskGone ? -1 : !playing.empty();
    Hold("Task_Play_Ret", &ICommonPlayLogicRet::Task_Play_Ret, result, playing, failed);
}

// Has no answer of its own. The time waits for the next Task_Play in this window; a second call
// before that replaces it.
void CStandInPlayLogic::Task_PlayFrom(PAGE_INDEX, int window, std::uint32_t time) {
    Note("Task_PlayFrom", window, time);
    starts_[window] = time;
}

void CStandInPlayLogic::Task_Stop(PAGE_INDEX, int window) {
    Note("Task_Stop", window);
    // erase gives the number of players removed, so stopping an empty window is answered, too,
    // with 0.
    const int result = players.erase(window) ? 1 : 0;
    Hold("Task_Stop_Ret", &ICommonPlayLogicRet::Task_Stop_Ret, result, window);
}

void CStandInPlayLogic::Task_Pause(PAGE_INDEX, int pause) {
    Note("Task_Pause", pause);
    Hold("Task_Pause_Ret", &ICommonPlayLogicRet::Task_Pause_Ret, 1, pause);
}

void CStandInPlayLogic::Task_SetPlaySpeed(PAGE_INDEX, float speed) {
    Note("Task_SetPlaySpeed", speed);
    Hold("Task_SetPlaySpeed_Ret", &ICommonPlayLogicRet::Task_SetPlaySpeed_Ret, 1, speed);
}

void CStandInPlayLogic::Task_SetPlayDirection(PAGE_INDEX, int forward) {
    Note("Task_SetPlayDirection", forward);
}

void CStandInPlayLogic::Task_OneStepPlay(PAGE_INDEX, int forward) {
    Note("Task_OneStepPlay", forward);
    Hold("Task_OneStepPlay_Ret", &ICommonPlayLogicRet::Task_OneStepPlay_Ret, 1, forward);
}

void CStandInPlayLogic::Task_Seek(PAGE_INDEX, int window, std::uint32_t time) {
    Note("Task_Seek", window, time);
    const int result = players.count(window) ? 1 : 0;
    Hold("Task_Seek_Ret", &ICommonPlayLogicRet::Task_Seek_Ret, result, window);
}

void CStandInPlayLogic::Task_SeekRelativePos(PAGE_INDEX, int window, float position) {
    Note("Task_SeekRelativePos", window, position);
    const int result = players.count(window) ? 1 : 0;
    Hold("Task_Seek_Ret", &ICommonPlayLogicRet::Task_Seek_Ret, result, window);
}

void CStandInPlayLogic::Task_OpenAudio(PAGE_INDEX, int window) { Note("Task_OpenAudio", window); }

void CStandInPlayLogic::Task_CloseAudio(PAGE_INDEX, int window) { Note("Task_CloseAudio", window); }

void CStandInPlayLogic::Task_MutePlay(PAGE_INDEX, int mute, int window) {
    Note("Task_MutePlay", mute, window);
    Hold("Task_MutePlay_Ret", &ICommonPlayLogicRet::Task_MutePlay_Ret, 1, window);
}

void CStandInPlayLogic::Task_SetPlayVolume(PAGE_INDEX, int volume, int window) {
    Note("Task_SetPlayVolume", volume, window);
}

void CStandInPlayLogic::Task_SnapPicure(PAGE_INDEX, int window, std::wstring path,
                                        VEXO_MODULE::PM_IMAGE_TYPE type) {
    Note("Task_SnapPicure", window, ToUtf8(path), type);
    const int result = players.count(window) ? 1 : 0;
    Hold("Task_SnapPicure_Ret", &ICommonPlayLogicRet::Task_SnapPicure_Ret, result, window);
}

void CStandInPlayLogic::Task_SaveRef(PAGE_INDEX, PlayHandle player, std::wstring path) {
    Note("Task_SaveRef", player, ToUtf8(path));
}

void CStandInPlayLogic::Task_ShowTrace(PAGE_INDEX, int value) { Note("Task_ShowTrace", value); }

void CStandInPlayLogic::Task_SetFisheyeParameter(PAGE_INDEX, VEXO_MODULE::FISHEYE_MOUNTMODE mount,
                                                 VEXO_MODULE::FISHEYE_CALIBRATMODE mode, int width,
                                                 int height) {
    Note("Task_SetFisheyeParameter", mount, mode, width, height);
    Hold("Task_SetFisheyeParameter_Ret", &ICommonPlayLogicRet::Task_SetFisheyeParameter_Ret, 1);
}

void CStandInPlayLogic::Task_SetFisheyeEptzParam(PAGE_INDEX, int window, FISHEYE_EPTZPARAM param) {
    Note("Task_SetFisheyeEptzParam", window, param.command, param.target, param.value, param.x, param.y);
}

void CStandInPlayLogic::Task_GroupSyn(PAGE_INDEX, std::map<int, int> windows, int on) {
    Note("Task_GroupSyn", windows.size(), on);
}

void CStandInPlayLogic::Task_GroupPause(PAGE_INDEX, int pause) {
    Note("Task_GroupPause", pause);
    Hold("Task_Pause_Ret", &ICommonPlayLogicRet::Task_Pause_Ret, 1, pause);
}

void CStandInPlayLogic::Task_GroupSeek(PAGE_INDEX, std::map<int, int>, std::uint32_t time) {
    Note("Task_GroupSeek", time);
    // The answer names window -1, since it is for the group and not for one window.
    Hold("Task_Seek_Ret", &ICommonPlayLogicRet::Task_Seek_Ret, 1, -1);
}

void CStandInPlayLogic::Task_GroupPlaySpeed(PAGE_INDEX, float speed) {
    Note("Task_GroupPlaySpeed", speed);
    Hold("Task_SetPlaySpeed_Ret", &ICommonPlayLogicRet::Task_SetPlaySpeed_Ret, 1, speed);
}

void CStandInPlayLogic::Task_GroupPlayDirection(PAGE_INDEX, int forward) {
    Note("Task_GroupPlayDirection", forward);
}

void CStandInPlayLogic::Task_GetExternDiskNum(PAGE_INDEX, int target) {
    Note("Task_GetExternDiskNum", target);
    Hold("Task_GetExternDiskNum_Ret", &ICommonPlayLogicRet::Task_GetExternDiskNum_Ret, disks, target);
}

void CStandInPlayLogic::Task_SearchDiskRecord(PAGE_INDEX, int disk) {
    Note("Task_SearchDiskRecord", disk);
    // For a disk number past the end the search finds no disk, but its closing answer is still
    // held.
    if (disk < std::ssize(disks.disks))
        Hold("Task_DiskFound_Ret", &ICommonPlayLogicRet::Task_DiskFound_Ret, disk,
             disks.disks[static_cast<std::size_t>(disk)]);
    Hold("Task_SearchDiskRecord_Ret", &ICommonPlayLogicRet::Task_SearchDiskRecord_Ret, 1, videos, snapshots);
}

void CStandInPlayLogic::Task_FormatDisk(PAGE_INDEX, int disk) {
    Note("Task_FormatDisk", disk);
    Hold("Task_FormatDisk_Ret", &ICommonPlayLogicRet::Task_FormatDisk_Ret, 1);
}

void CStandInPlayLogic::Task_DownloadRecord(PAGE_INDEX, std::wstring destination, std::wstring source,
                                            std::uint32_t start, std::uint32_t end, int format, int index,
                                            bool mayReplace) {
    Note("Task_DownloadRecord", ToUtf8(destination), ToUtf8(source), start, end, format, index);
    // Added to the line just noted, so that requests which replace nothing keep their shorter
    // text.
    if (mayReplace) requests.back() += " replaces";
    Hold("DownloadFile_RefDone_Ret", &ICommonPlayLogicRet::DownloadFile_RefDone_Ret);
}

void CStandInPlayLogic::Task_DoDownload(PAGE_INDEX) { Note("Task_DoDownload"); }

void CStandInPlayLogic::Task_StopDownload(PAGE_INDEX) {
    Note("Task_StopDownload");
    Hold("Task_StopDownload_Ret", &ICommonPlayLogicRet::Task_StopDownload_Ret, 1);
}

void CStandInPlayLogic::StopDisplay(int window) { Note("StopDisplay", window); }

int CStandInPlayLogic::GetWinIDByHandle(PAGE_INDEX, PlayHandle player) {
    for (const auto& [window, each] : players) {
        if (each.handle == player) return window;
    }
    return -1;
}

PlayHandle CStandInPlayLogic::GetPlayer(PAGE_INDEX, int window) {
    const auto found = players.find(window);
    return found == players.end() ? 0 : found->second.handle;
}
