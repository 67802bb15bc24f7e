#pragma once

#include <memory>

#include "desktop/browser/DownloadRecordDlg.h"
#include "desktop/browser/FileList.h"
#include "desktop/common/Activity.h"
#include "desktop/playback/PlaybackPage.h"

class CMainFrameEventImp;

// The playback page as a part of the program: it plays the records of the browser.
class CPlayback final : public CPlaybackPage, public IActivity {
public:
    explicit CPlayback(CMainFrameEventImp& frame) : frame_(frame) {}

    // Right after Create, with the same.
    void CreateBrowser(void* parent, const std::shared_ptr<VEXO_MODULE::CPlayModule>& module);
    CFileListEventImp& GetBrowser() const { return *browser_; }

    void Stop() override;
    bool IsRunning() const override;
    bool MustFinish() const override;

private:
    IPlaybackRecords& GetPlaybackRecords() override { return *browser_; }
    void ShowFormatDialog(const std::vector<VEXO_MODULE::EXTERN_DISK>& disks) override;
    void ShowExports(const wchar_t* title, const std::vector<std::wstring>& records,
                     std::size_t left) override;
    void SetExportPercent(int record, int value) override;
    void SetExportName(int record, const std::wstring& path) override;
    void ExpectStartPosition(bool on) override;
    void ShowStartPosition(const VEXO_MODULE::VideoGPS& gps) override;
    void BeginTrack() override;
    void AddTrackPoint(int window, const VEXO_MODULE::VideoGPS& gps) override;
    void ClearTrack(int window) override;
    void OnFocusChanged() override;
    void ContinueClose() override;

    CMainFrameEventImp& frame_;
    std::shared_ptr<CFileListEventImp> browser_;
    std::unique_ptr<CDownloadRecordEventImp> exports_;
    int trackWindow_ = -1;  // whose track the map shows; -1: the first that has one
};
