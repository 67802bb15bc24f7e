#include "desktop/main/Playback.h"

#include <algorithm>

#include "desktop/base/LangText.h"
#include "desktop/common/Notice.h"
#include "desktop/main/MainFrame.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/records/DiskRecordList.h"

void CPlayback::PlayRecords(const std::vector<std::wstring>& paths) {
    constexpr std::size_t kMostWindows = 16;
    CDiskRecordList folder;
    if (paths.size() == 1 && folder.ScanLocalFolder(paths.front())) {
        rows_ = folder.BuildRows();
    } else {
        for (const std::wstring& path : paths) {
            RecordRow row;
            row.channel = static_cast<int>(rows_.size()) + 1;
            row.group = 0;
            row.location = std::make_shared<std::wstring>(path);
            rows_.push_back(std::move(row));
        }
    }
    std::vector<int> first = GetGroupRows(rows_, 0);
    first.resize(std::min(first.size(), kMostWindows));
    if (!first.empty()) GetController().PlaySelectedRecords(0, first, 0, 0);
}

void CPlayback::Stop() {
    GetController().SetAppClosing();
    GetController().SetSynPlay(0);
    GetController().CloseAllChannel();
}

bool CPlayback::IsRunning() const { return !GetController().IsAtRest(); }

void CPlayback::OnEncryptedRecord(PlayHandle) {
    ShowMessageDialog(GetLangText(L"Don't support playing encrypted video!"), GetLangText(L"Notification"),
                      frame_.GetUIWnd());
}

void CPlayback::ContinueClose() { frame_.ContinueClose(); }
