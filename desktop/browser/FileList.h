#pragma once

#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/records/ChosenRecord.h"
#include "desktop/records/HelperLogic.h"
#include "desktop/uiframework/KWComboBox.h"
#include "desktop/uiframework/KWEditCtrl.h"
#include "desktop/uiframework/KWView.h"
#include "desktop/vexomodule/FileSystemModule.h"

namespace VEXO_MODULE {
class CPlayModule;
}
class CFilterPanel;
class CKWButton;
class CPlayManagerUILogic;
class CRecordPages;
class CScreenShotDownloadDlg;

// The record browser. The user chooses a recorder disk or a folder, searches it, and sees its records page by
// page; the filter below narrows them, and a double click plays one. The list never shows records of another
// place than the one that is named above it.
//
// Rows are numbers of this list alone. What the user points at leaves it as a ChosenRecord, which stays what
// it is when the rows are replaced. GUI thread only.
class CFileListEventImp final : public IKWViewEvent,
                                public IKWComboBoxEvent,
                                public IKWEditCtrlEvent,
                                public IHelperLogicRet,
                                public IPlaybackRecords,
                                public std::enable_shared_from_this<CFileListEventImp> {
public:
    static constexpr int kWidth = 300, kWidest = 650;  // that shows all columns

    // The controller and the page must outlive it. The module reads the snapshots of recorder disks.
    static std::shared_ptr<CFileListEventImp> CreateInstance(
        void* parent, CPlayManagerUILogic& controller, IPlaybackSurroundings& page,
        const std::shared_ptr<VEXO_MODULE::CPlayModule>& module);
    ~CFileListEventImp() override;

    CKWView* GetView() const { return view_; }

    // Also those that are hidden: what plays goes on with them.
    std::span<const RecordRow> GetRecords() const override { return filtered_ ? *filtered_ : all_; }
    std::span<const RecordRow> GetListed() const {
        return isHidden_ ? std::span<const RecordRow>() : GetRecords();
    }
    bool IsFiltering() const override { return isFiltering_; }
    void SetRecordHighlight(const ChosenRecord& record, bool on) override;
    void SetRecordSaved(int record) override;
    void ClearRecordList() override;
    void SetExternDisks(const std::vector<VEXO_MODULE::EXTERN_DISK>& disks) override;
    bool SetDiskRecords(std::span<const _FILE_INFO> videos, std::span<const _FILE_INFO> snapshots) override;

    // A folder or a file was dropped onto the window.
    void OnFileDrop(const std::wstring& path);
    // Shows the snapshots of the disk that was searched, above this window, until the user has closed them.
    void ShowPictureList(void* owner);
    // The rows that the user has ticked.
    std::vector<int> GetCheckedRows() const;

    // ---- What the user does in the parts below ----

    void PlayRow(int row);
    void SliceRow(int row);
    void ShowStart(int row);
    void FilterRecords();
    void ResetFilter();
    void PlayMoment();
    void DownloadChecked();
    bool IsPlaying(int row) const;
    void Tell(const wchar_t* text) const;

private:
    CFileListEventImp(CPlayManagerUILogic& controller, IPlaybackSurroundings& page,
                      const std::shared_ptr<VEXO_MODULE::CPlayModule>& module);

    const KW_MSGMAP* GetKWMessageMap() const override;
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;
    void SelectChanged(int id, int index) override;
    void SelectActivated(int id, int index) override;
    void EDIT_OnTextChange(unsigned id, wchar_t* text) override;
    void EDIT_OnEnterPressed(unsigned, wchar_t*) override { OnBtnSearch(); }
    void Task_FileListFilter_Ret(std::vector<RecordRow>& rows) override;

    bool IsBusy() const;
    bool HasRows() const;
    void CloseAll();
    void Leave();
    void HideRows();
    void ShowSource(bool isDisk);
    void EnableSearch(bool on);
    void CountDisks();
    void BrowseLocalFolder();
    void ShowFolder(const std::wstring& folder);
    std::wstring GetFolder() const;
    void OnBtnSearch();
    void SearchFolder(const std::wstring& folder);
    void SearchDisk(int disk);
    void SetRows(std::vector<RecordRow> rows);
    std::size_t CountLeft() const;
    void ShowAll();

    CPlayManagerUILogic& controller_;
    IPlaybackSurroundings& page_;

    std::vector<RecordRow> all_;                      // as the search found them
    std::optional<std::vector<RecordRow>> filtered_;  // those of them that are shown, if not all
    bool isHidden_ = false;                           // another place is named above the list by now
    bool isFiltering_ = false;
    int filters_ = 0;            // without an answer: only the last of them can be of this list
    bool isDisk_ = false;        // the source is a recorder disk
    bool isSearching_ = false;   // one of them
    bool searchesNext_ = false;  // the only one that is found

    std::vector<ChosenRecord> saving_;  // that become files, or did so last
    std::wstring target_;               // their folder
    // What has become a file since the search: folders, and paths of records.
    std::set<std::pair<std::wstring, std::wstring>> saved_;

    CKWComboBox* source_ = nullptr;
    CKWComboBox* disk_ = nullptr;
    CKWEditCtrl* folder_ = nullptr;
    CKWButton* search_ = nullptr;
    std::unique_ptr<CRecordPages> pages_;
    std::unique_ptr<CFilterPanel> filter_;
    CKWView* const view_;
    const std::shared_ptr<CScreenShotDownloadDlg> snapshots_;
};
