#pragma once

#include <deque>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "desktop/snapshots/SnapshotTasks.h"
#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWEditCtrl.h"

class CKWStatic;
class CPagedList;

// Shows the pictures that a recorder took, 100 to a page, and copies those that the user ticks into a folder.
// The object lives as long as the program, its window only while it is shown. Closing that ends the copies.
//
// The pictures of a disk are listed once, when it has been searched. Neither pages nor ticks read it again.
class CScreenShotDownloadDlg final : public IKWDialogEvent,
                                     public IKWEditCtrlEvent,
                                     public ISnapshotTasksRet,
                                     public std::enable_shared_from_this<CScreenShotDownloadDlg> {
public:
    static std::shared_ptr<CScreenShotDownloadDlg> CreateInstance(
        const std::shared_ptr<VEXO_MODULE::CPlayModule>& module);
    ~CScreenShotDownloadDlg() override;

    // The snapshot records that a search found. Their pictures take the place of all others when every one of
    // them is known.
    void SetScreenshotList(std::span<const _FILE_INFO> containers);
    void ClearScreenshotList();
    bool IsSearching() const { return isSearching_; }
    // Null before the first search, and until its pictures are known.
    std::shared_ptr<const SnapshotList> GetScreenshotList() const { return list_; }

    // Returns when the user has closed it. The owner is the window below, or null.
    void ShowDialog(void* owner);
    // Also for a moment after a stop.
    bool IsDownloading() const { return !downloads_.empty(); }

private:
    CScreenShotDownloadDlg();

    const KW_MSGMAP* GetKWMessageMap() const override;
    int Dlg_OnInitDialog(bool created) override;
    void edit_FocusOutEvent(unsigned id, wchar_t* text) override;
    void Task_ReadSnapshotList_Ret(std::shared_ptr<const SnapshotList> list) override;
    void Task_DownloadScreenshotFiles_Ret(const SnapshotProgress& progress) override;

    void OnBtnBrowse();
    void OnBtnDownload();
    void OnBtnStop();
    bool IsWaiting(std::size_t picture) const;
    std::size_t CountLeft() const;
    void ShowWhole();

    std::wstring GetName(std::size_t picture) const;
    std::wstring GetStatus(std::size_t picture) const;
    bool TakeFolder(std::wstring folder);
    void Tell(const std::wstring& text) const;

    std::shared_ptr<CSnapshotTasks> tasks_;

    std::shared_ptr<const SnapshotList> list_;
    bool isSearching_ = false;
    std::stop_source search_;

    std::wstring folder_;   // ends with '/'; empty until the user has chosen one
    std::wstring refused_;  // what the field held when that was told last: once is enough
    struct Download {
        std::wstring folder;
        std::set<std::size_t> waiting;  // pictures without an answer
    };
    std::deque<Download> downloads_;  // that haven't ended yet; the first one answers
    std::stop_source copies_;
    // Pictures that have become files since the search, by their folders.
    std::map<std::wstring, std::set<std::size_t>> files_;

    // What the window shows. It keeps that when the disk goes meanwhile.
    std::shared_ptr<const SnapshotList> shown_;
    std::map<std::size_t, SnapshotProgress::Picture> saved_;  // what became of them, by their places
    CKWDialog* dialog_ = nullptr;                             // while it is shown
    int height_ = 0;
    std::unique_ptr<CPagedList> pictures_;
    CKWEditCtrl* path_ = nullptr;
    CKWStatic* count_ = nullptr;
    // Since nothing was being copied: one that is lost may stand on any page.
    std::size_t asked_ = 0, whole_ = 0;
    std::size_t left_ = 0;  // neither ticked nor saved in the folder when the last of them were asked for
};
