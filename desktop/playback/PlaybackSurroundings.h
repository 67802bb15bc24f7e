#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "desktop/base/RenderVideoInfo.h"
#include "desktop/playmanager/PlayObjectListener.h"
#include "desktop/records/ChosenRecord.h"
#include "desktop/vexomodule/FileSystemModule.h"

struct FISHEYE_VIDEO_REGION;

// What the playback controller sees of the program around it, split by who shows it. The playback page brings
// all together, and so do the controller's tests. Nothing has to be there: what isn't overridden is skipped.
//
// Windows are the ids of the video window, rows those of the record browser. All calls come on the GUI
// thread, many of them inside a task: none but the notices, and those that say so, may wait for the user.
// They may ask the controller anything and call its ChangeAudio.

// The record browser. Recorder disks are known by their places in the list.
class IPlaybackRecords {
public:
    virtual ~IPlaybackRecords() = default;

    // The rows as they are now. They may change whenever the controller isn't busy.
    virtual std::span<const RecordRow> GetRecords() const { return {}; }
    virtual bool IsFiltering() const { return false; }
    // This record plays, or no longer. It may be gone from the rows.
    virtual void SetRecordHighlight(const ChosenRecord& /*record*/, bool /*on*/) {}
    // One of those that CTakeAlong::DownloadRecord was given last has become a file.
    virtual void SetRecordSaved(int /*record*/) {}
    // Their disk is gone or erased.
    virtual void ClearRecordList() {}

    // Other disks than before, or those that the user asked for: what was listed of them doesn't count. While
    // one is searched it is still the same, though the system may call it otherwise.
    virtual void SetExternDisks(const std::vector<VEXO_MODULE::EXTERN_DISK>& /*disks*/) {}
    // The search has ended. False when the user has turned to another place meanwhile.
    virtual bool SetDiskRecords(std::span<const _FILE_INFO> /*videos*/,
                                std::span<const _FILE_INFO> /*snapshots*/) {
        return true;
    }
};

// The video windows.
class IPlaybackWindows {
public:
    virtual ~IPlaybackWindows() = default;

    virtual int GetWindowCount() const { return 1; }
    // The chosen one. Whenever another one is chosen, by the user or by SetFocusWindow, the
    // controller's ChangeAudio is called. An enlarged window doesn't hide it.
    virtual int GetFocusWindow() const { return 0; }
    virtual void SetFocusWindow(int /*window*/) {}
    // Whether a record plays there. Pictures may come before.
    virtual void SetWindowVideo(int /*window*/, bool /*on*/) {}
    virtual void ShowPicture(int /*window*/, const RENDER_VIDEOINFO& /*picture*/,
                             const RENDER_VIDEOINFO& /*overview*/) {}
    // The flat views of a fisheye's picture are others now: what was drawn of the old ones goes.
    virtual void RemoveFisheyeRegion(int /*window*/) {}
    virtual void SetFisheyeRegions(int /*window*/, FISHEYE_VIDEO_REGION& /*regions*/) {}
    // Whether it shows flat views: the mouse turns them then, and doesn't enlarge the picture.
    virtual void SetFisheyeMode(int /*window*/, bool /*flat*/) {}
    // Calls the controller's SetFisheyeParameter with the user's choice and the size of this window.
    virtual void ApplyFisheyeMode(int /*window*/) {}
    // A drag in a picture chooses the part to enlarge again.
    virtual void LeaveDragMode() {}
    // As the layout bar's operation of this name; all windows can be seen then.
    virtual void SelectLayoutForCount(int /*count*/, bool /*force*/) {}
};

// The time line: a row for each window; times are seconds since 1970.
class IPlaybackTimeLine {
public:
    virtual ~IPlaybackTimeLine() = default;

    // Adds the row or changes it. The times are those with which the record plays.
    virtual void SetChannelRecord(int /*window*/, const RecordRow& /*record*/, std::uint32_t /*start*/,
                                  std::uint32_t /*end*/) {}
    virtual void RemoveChannel(int /*window*/) {}
    // The user wants to see this time of a window: scrolls to it.
    virtual void ShowTime(int /*window*/, std::uint32_t /*time*/) {}
    // Moves the handle without scrolling; window -1 is the common one of all that play in step.
    virtual void SetPosition(int /*window*/, std::uint32_t /*time*/) {}
    // Where the handle is, 0 for none.
    virtual std::uint32_t GetPosition(int /*window*/) const { return 0; }
    virtual void ShowCommonPosition(bool /*on*/) {}
    // The time line takes marks only while they are shown.
    virtual void ShowCutMarks(bool /*on*/) {}
    virtual void SetCutMark(int /*which*/, std::uint32_t /*time*/) {}  // 0 the left, 1 the right one
};

// The play bar. These only show, and call nothing of the controller.
class IPlaybackBar {
public:
    virtual ~IPlaybackBar() = default;

    virtual void SetPlayPauseState(bool /*playing*/) {}
    virtual bool IsReverseChecked() const { return false; }
    // Playback runs forward again.
    virtual void UncheckReverse() {}
    virtual float ReadSliderSpeed() { return 1; }
    // A speed was refused; the label says 1.
    virtual void ShowNormalSpeed() {}
    // There the user chooses flat views.
    virtual void ShowFisheyeButton(bool /*on*/) {}
    // The cut button opens its menu, or shows the marks first.
    virtual void ShowCutMenuButton(bool /*on*/) {}
};

// Stands in for whoever isn't there.
template <typename Interface>
Interface& GetNobody() {
    static Interface nobody;
    return nobody;
}

// The four above, and the rest of the program.
class IPlaybackSurroundings {
public:
    virtual ~IPlaybackSurroundings() = default;

    virtual IPlaybackRecords& GetPlaybackRecords() { return GetNobody<IPlaybackRecords>(); }
    virtual IPlaybackWindows& GetPlaybackWindows() { return GetNobody<IPlaybackWindows>(); }
    virtual IPlaybackTimeLine& GetPlaybackTimeLine() { return GetNobody<IPlaybackTimeLine>(); }
    virtual IPlaybackBar& GetPlaybackBar() { return GetNobody<IPlaybackBar>(); }

    // ---- Records taken along as files ----

    // The first five wait for the user, and come from clicks only. A folder ends with '/'; who cancels gives
    // "".
    virtual std::wstring AskForFolder() { return {}; }
    virtual std::wstring AskForFile(const wchar_t* /*proposedName*/) { return {}; }
    virtual void ShowMessage(const wchar_t* /*text*/) {}
    // Waits for work with folders that may be slow, as in desktop/common/RunBeside.h.
    virtual bool RunBeside(const std::function<void()>& work) { return work(), true; }
    // A list of the records until the user closes it, which must call StopDownload. It also tells how many
    // others of their list are neither ticked nor saved there.
    virtual void ShowExports(const wchar_t* /*title*/, const std::vector<std::wstring>& /*records*/,
                             std::size_t /*left*/) {}
    // How far one of them is: a percentage or a DOWNLOAD_RESULT.
    virtual void SetExportPercent(int /*record*/, int /*value*/) {}
    // The file that one of them has become.
    virtual void SetExportName(int /*record*/, const std::wstring& /*path*/) {}

    // ---- Slice preview: when it has closed its last player, call the controller's StartPendingPlay ----

    virtual bool HasSlicePlayers() const { return false; }
    virtual void StopSlicePreview() {}  // if there is one
    // As NameMoment in desktop/records has it, of its record.
    virtual std::wstring NameSliceMoment(std::uint32_t time) const { return NameMoment({}, 0, time); }
    // What this window shows of it becomes a file, of which the controller's OnPictureSaved is told. Its
    // position is that of the time line.
    virtual void SnapSlice(int /*window*/, const std::wstring& /*path*/,
                           VEXO_MODULE::PM_IMAGE_TYPE /*type*/) {}
    // The user chooses this record for it.
    virtual void SelectSliceRecord(const ChosenRecord& /*record*/) {}

    // ---- Map and main frame ----

    // The user wants to see on the map where this record begins.
    virtual void PreviewStart(const ChosenRecord& /*record*/) {}
    // Another window was chosen.
    virtual void OnFocusChanged() {}
    // Until the map has the answer, and for a moment after it, the track is left out.
    virtual void ExpectStartPosition(bool /*on*/) {}
    virtual void ShowStartPosition(const VEXO_MODULE::VideoGPS& /*gps*/) {}
    // The user plays something: its track is the one to follow from now on.
    virtual void BeginTrack() {}
    virtual void AddTrackPoint(int /*window*/, const VEXO_MODULE::VideoGPS& /*gps*/) {}
    // The record of this window has ended, and with it its track.
    virtual void ClearTrack(int /*window*/) {}
    // Playback has come to rest: a program that is closing can go on.
    virtual void ContinueClose() {}
    // The user wants to erase one of these.
    virtual void ShowFormatDialog(const std::vector<VEXO_MODULE::EXTERN_DISK>& /*disks*/) {}

    // ---- Notices, as in desktop/common/Notice.h ----

    virtual void ShowNotification(const wchar_t* /*text*/, int /*milliseconds*/) {}
    virtual void ShowNotificationModal(const wchar_t* /*text*/, int /*milliseconds*/) {}
};
