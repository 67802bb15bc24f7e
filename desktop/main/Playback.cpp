/*
 * Ties the playback page to the rest of the program: the record browser, the export window, the
 * map and the main frame. Most calls are passed on to one of these, with a check that the program
 * isn't closing where a late call could open or show something. The map shows one window's track
 * at a time, and trackWindow_ decides which.
 */
#include "desktop/main/Playback.h"

#include "desktop/base/KWMessageLoop.h"
#include "desktop/browser/FormatDlg.h"
#include "desktop/main/MainFrame.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlayWinManager.h"

void CPlayback::CreateBrowser(void* parent, const std::shared_ptr<VEXO_MODULE::CPlayModule>& module) {
    browser_ = CFileListEventImp::CreateInstance(parent, GetController(), *this, module);
}

void CPlayback::ShowFormatDialog(const std::vector<VEXO_MODULE::EXTERN_DISK>& disks) {
    // The task runs later, so it holds its own copy of the disks and asks about closing only when
    // it runs.
    LumaplayBase::CallOutsideTask([this, disks] {
        if (!GetController().IsAppClosing())
            CFormatDlgEventImp(frame_.GetUIWnd(), GetController().GetDisks(), disks).DoModal();
    });
}

void CPlayback::Stop() {
    StopSlicePreview();
    // Set before the downloads and channels end, so that a format dialog or start position
    // arriving from now on is dropped.
    GetController().SetAppClosing();
    GetController().GetTakeAlong().StopDownload();
    GetController().SetSynPlay(0);
    GetController().CloseAllChannel();
}

bool CPlayback::IsRunning() const {
    return HasSlicePlayers() || !GetController().IsAtRest() ||
           GetController().GetTakeAlong().HasUnsavedPictures();
}

bool CPlayback::MustFinish() const {
    return GetController().GetDisks().IsErasing() || GetController().GetTakeAlong().HasUnsavedPictures();
}

void CPlayback::ShowExports(const wchar_t* title, const std::vector<std::wstring>& records,
                            std::size_t left) {
    // Made at the first export and kept, so later exports reuse the same window. SetExportPercent
    // and SetExportName rely on it and must come after this.
    if (!exports_)
        exports_ =
            std::make_unique<CDownloadRecordEventImp>(frame_.GetUIWnd(), GetController().GetTakeAlong());
    exports_->SetFileNames(records, left);
    exports_->Show(title);
}

void CPlayback::SetExportPercent(int record, int value) { exports_->SetDownloadPercent(record, value); }
void CPlayback::SetExportName(int record, const std::wstring& path) { exports_->SetFileName(record, path); }

// ---- Map ----

void CPlayback::ExpectStartPosition(bool on) { frame_.GetMap().ExpectStartPosition(on); }

void CPlayback::ShowStartPosition(const VEXO_MODULE::VideoGPS& gps) {
    if (!GetController().IsAppClosing()) frame_.GetMap().ShowStartPosition(gps);
}

void CPlayback::BeginTrack() {
    // No window owns the track now, so the next one to send a point may take it.
    trackWindow_ = -1;
    frame_.GetMap().ClearTrack();
    frame_.GetMap().ExpectStartPosition(false);
}

// The map goes with the chosen window as soon as that plays.
void CPlayback::OnFocusChanged() {
    const int focus = GetPlayWinManager().GetFocusWindow();
    if (focus == trackWindow_ || GetController().IsInStep() || !GetController().IsWindowPlaying(focus))
        return;
    // The old points belong to another window and would join up with the new track.
    trackWindow_ = focus;
    frame_.GetMap().ClearTrack();
}

void CPlayback::AddTrackPoint(int window, const VEXO_MODULE::VideoGPS& gps) {
    OnFocusChanged();  // it may play only now
    // With no owner yet, the sender takes the track. If window 0 has the focus but isn't playing
    // and window 2 sends a point, 2 becomes the owner. Once 0 plays, the next point from either
    // moves the track to 0.
    if (trackWindow_ < 0) trackWindow_ = window;
    if (window == trackWindow_) frame_.GetMap().AddTrackPoint(gps);
}

void CPlayback::ClearTrack(int window) {
    // The end of another window's track leaves the map alone.
    if (window == trackWindow_) frame_.GetMap().EndTrack();
}

// ---- Main frame ----

void CPlayback::ContinueClose() { frame_.ContinueClose(); }
