#include "desktop/main/Playback.h"

#include "desktop/base/KWMessageLoop.h"
#include "desktop/base/LangText.h"
#include "desktop/browser/FormatDlg.h"
#include "desktop/common/Notice.h"
#include "desktop/main/MainFrame.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/vexomodule/PlayModule.h"

void CPlayback::CreateBrowser(void* parent) {
    browser_ =
        CFileListEventImp::CreateInstance(parent, GetController(), *this, VEXO_MODULE::CreatePlayModule());
}

void CPlayback::ShowFormatDialog(const std::vector<VEXO_MODULE::EXTERN_DISK>& disks) {
    LumaplayBase::CallOutsideTask([this, disks] {
        if (!GetController().IsAppClosing())
            CFormatDlgEventImp(frame_.GetUIWnd(), GetController(), disks).DoModal();
    });
}

void CPlayback::Stop() {
    StopSlicePreview();
    GetController().SetAppClosing();
    GetController().StopDownload();
    GetController().SetSynPlay(0);
    GetController().CloseAllChannel();
}

bool CPlayback::IsRunning() const { return HasSlicePlayers() || !GetController().IsAtRest(); }

void CPlayback::ShowExports(const wchar_t* title, const std::vector<std::wstring>& records) {
    if (!exports_) exports_ = std::make_unique<CDownloadRecordEventImp>(frame_.GetUIWnd(), GetController());
    exports_->SetFileNames(records);
    exports_->Show(title);
}

void CPlayback::SetExportPercent(int record, int value) { exports_->SetDownloadPercent(record, value); }

void CPlayback::OnEncryptedRecord(PlayHandle) {
    ShowMessageDialog(GetLangText(L"Don't support playing encrypted video!"), GetLangText(L"Notification"),
                      frame_.GetUIWnd());
}

void CPlayback::ContinueClose() { frame_.ContinueClose(); }
