#include "desktop/snapshots/ScreenshotDownloadDlg.h"

#include <algorithm>
#include <climits>
#include <cwchar>
#include <utility>

#include "desktop/base/FolderPath.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "desktop/base/TargetFolder.h"
#include "desktop/common/ChooseFolder.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/Notice.h"
#include "desktop/uiframework/KWControlTable.h"

using namespace LumaplayBase;

namespace {

enum : int {
    kClose = 2,  // the dialog ends by itself when this button is clicked
    kPrevious = 326,
    kNext = 327,
    kNumber = 329,
    kPictures = 1100,
    kPath = 1101,
    kBrowse = 1102,
    kDownload = 1103,
    kStop = 1104
};
enum : int { kBox, kName, kPercent };
constexpr std::size_t kPageRows = 100;

const KWListNotice& Notice(const tagNMHDR* header) { return reinterpret_cast<const KWListNotice&>(*header); }

}  // namespace

std::shared_ptr<CScreenShotDownloadDlg> CScreenShotDownloadDlg::CreateInstance(
    const std::shared_ptr<VEXO_MODULE::CPlayModule>& module) {
    const std::shared_ptr<CScreenShotDownloadDlg> dialog(new CScreenShotDownloadDlg);
    dialog->tasks_ = std::make_shared<CSnapshotTasks>(module, dialog);
    return dialog;
}

CScreenShotDownloadDlg::~CScreenShotDownloadDlg() {
    search_.request_stop();
    copies_.request_stop();
}

// ---- The pictures of a disk ----

void CScreenShotDownloadDlg::SetScreenshotList(std::span<const _FILE_INFO> containers) {
    ClearScreenshotList();
    isSearching_ = true;
    auto list = std::make_shared<SnapshotList>();
    list->containers.assign(containers.begin(), containers.end());
    KW_POST_TASK(ML_HELPER, tasks_, &CSnapshotTasks::Task_ReadSnapshotList, std::move(list), std::size_t{0},
                 search_.get_token());
}

void CScreenShotDownloadDlg::ClearScreenshotList() {
    search_.request_stop();
    search_ = {};
    isSearching_ = false;
    list_.reset();
}

void CScreenShotDownloadDlg::Task_ReadSnapshotList_Ret(std::shared_ptr<const SnapshotList> list) {
    isSearching_ = false;
    list_ = std::move(list);
}

// ---- The window ----

void CScreenShotDownloadDlg::ShowDialog(void* owner) {
    constexpr unsigned long kOnTop = 0x40000, kTool = 11;
    shown_ = list_;
    checked_.clear();
    saved_.clear();
    dialog_ = CreateKWDialog(this, owner, 0);
    SetUpDialog(*dialog_, DialogFrame::tall, GetLangText(L"ScreenshotDownload"), 800, 640);
    dialog_->ModifyDlgStyleEx(kOnTop, kTool, 0);
    dialog_->DoModalDlg();
    OnBtnStop();
    DestroyKWDialog(std::exchange(dialog_, nullptr));
    shown_.reset();
}

const KW_MSGMAP* CScreenShotDownloadDlg::GetKWMessageMap() const {
    using Self = CScreenShotDownloadDlg;
    static constexpr KW_MSGMAP map[] = {KWOnNotify<&Self::OnListRowCheck>(KW_LIST_CHECK, kPictures),
                                        KWOnNotify<&Self::OnListHeaderCheck>(KW_LIST_CHECK_ALL, kPictures),
                                        KWOnCommand<&Self::OnBtnPrevPage>(kPrevious),
                                        KWOnCommand<&Self::OnBtnNextPage>(kNext),
                                        KWOnCommand<&Self::OnBtnBrowse>(kBrowse),
                                        KWOnCommand<&Self::OnBtnDownload>(kDownload),
                                        KWOnCommand<&Self::OnBtnStop>(kStop),
                                        {}};
    return map;
}

int CScreenShotDownloadDlg::Dlg_OnInitDialog(bool created) {
    if (!created) return 1;
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    constexpr KWControlLook black{.textColour = 0x1E1E1E}, white{.textColour = 0xFFFFFF};
    static constexpr ImageButtonStyle button{L"btn_commonnor.png", L"btn_commonnor.png",
                                             L"btn_commondown.png"};
    using Self = CScreenShotDownloadDlg;
    static constexpr KWControlRow controls[] = {
        KWRow<CKWButton>(kClose, {771, 2, 795, 26}, shown, L"", kCloseButton, {.toolTip = L"Close"}),
        KWRow<&Self::pictures_>(kPictures, {25, 70, 775, 460}, shown, L"", ListCtrlStyle{}),
        KWRow<CKWButton>(
            kPrevious, {693, 465, 733, 490}, shown, L"",
            ImageButtonStyle{L"left_nor.png", L"left_hover.png", L"left_press.png", L"left_dis.png"}),
        KWRow<CKWButton>(
            kNext, {733, 465, 773, 490}, shown, L"",
            ImageButtonStyle{L"right_nor.png", L"right_hover.png", L"right_press.png", L"right_dis.png"}),
        KWRow<&Self::number_>(kNumber, {585, 465, 645, 490}, shown, L"", L"Btn/Edt_Browser_125_24.png"),
        KWRow<&Self::count_>(-1, {648, 465, 690, 490}, shown, L"", {}, black),
        KWRow<CKWStatic>(-1, {30, 480, 380, 505}, shown, L"Path:", {}, black),
        KWRow<&Self::path_>(kPath, {30, 510, 380, 540}, shown, L"", L"bg_edit.png"),
        KWRow<CKWButton>(kBrowse, {400, 510, 530, 540}, shown, L"Browse", button, white),
        KWRow<CKWButton>(kDownload, {490, 580, 620, 610}, shown, L"Download", button, white),
        KWRow<CKWButton>(kStop, {640, 580, 770, 610}, shown, L"Stop", button, white)};
    CreateKWControls(*this, GetUIWnd(), controls);
    number_->InputNumberOnly();
    path_->SetWindowTextW(folder_.c_str());
    ImageRadioBox none;
    pictures_->SetShowGrid(0);
    pictures_->InsertColumnCheck(kBox, none);
    pictures_->InsertColumn(kName, GetLangText(L"File Name"), 0, -1, -1);
    pictures_->InsertColumn(kPercent, GetLangText(L"Percent"), 0, -1, -1);
    pictures_->SetColumnWidth(kBox, 30);
    pictures_->SetColumnWidth(kName, 550);
    pictures_->SetColumnWidth(kPercent, 150);
    ShowPage(0);
    return 1;
}

// ---- Pages ----

std::size_t CScreenShotDownloadDlg::GetLastPage() const {
    return (std::max<std::size_t>(shown_->pictures.size(), 1) - 1) / kPageRows;
}

std::size_t CScreenShotDownloadDlg::GetRowCount() const {
    return std::min(shown_->pictures.size() - page_ * kPageRows, kPageRows);
}

void CScreenShotDownloadDlg::ShowPage(std::size_t page) {
    page_ = page;
    pictures_->DeleteAllItems();
    pictures_->InsertRow(static_cast<int>(GetRowCount()));
    for (std::size_t row = 0; row < GetRowCount(); ++row) {
        const std::size_t picture = page_ * kPageRows + row;
        const int line = static_cast<int>(row);
        pictures_->SetItemCheckBox(line);
        pictures_->SetCheck(line, checked_.contains(picture));
        pictures_->SetItemText(line, kName, shown_->GetPicturePath(picture).c_str());
        ShowStatus(picture);
    }
    pictures_->SetAllCheck();
    number_->SetWindowTextW(std::to_wstring(page_ + 1).c_str());
    count_->SetStaticText((L"/" + std::to_wstring(GetLastPage() + 1)).c_str());
}

void CScreenShotDownloadDlg::ShowStatus(std::size_t picture) {
    if (picture / kPageRows != page_) return;
    const auto saved = saved_.find(picture);
    const wchar_t* const status = saved == saved_.end() ? L""
                                  : saved->second       ? L"100%"
                                                        : GetLangText(L"Failed");
    pictures_->SetItemText(static_cast<int>(picture % kPageRows), kPercent, status);
}

void CScreenShotDownloadDlg::OnBtnPrevPage() {
    if (page_ == 0) return ShowNotificationModal(GetLangText(L"Already the first page..."), 0);
    ShowPage(page_ - 1);
}

void CScreenShotDownloadDlg::OnBtnNextPage() {
    if (page_ == GetLastPage()) return ShowNotificationModal(GetLangText(L"Already the last page..."), 0);
    ShowPage(page_ + 1);
}

// ---- Ticks ----

void CScreenShotDownloadDlg::Tick(std::size_t row, bool on) {
    if (on)
        checked_.insert(page_ * kPageRows + row);
    else
        checked_.erase(page_ * kPageRows + row);
}

void CScreenShotDownloadDlg::OnListRowCheck(tagNMHDR* header, long*) {
    Tick(static_cast<std::size_t>(Notice(header).subItem), Notice(header).item != 0);
}

void CScreenShotDownloadDlg::OnListHeaderCheck(tagNMHDR* header, long*) {
    for (std::size_t row = 0; row < GetRowCount(); ++row) Tick(row, Notice(header).item != 0);
}

// ---- The folder ----

// The user may leave the field empty for now.
void CScreenShotDownloadDlg::edit_FocusOutEvent(unsigned id, wchar_t* text) {
    if (!dialog_) return;
    if (id == kPath && *text != 0) TakeFolder(text);
    if (id != kNumber) return;
    const long wanted = std::wcstol(text, nullptr, 10) - 1;
    const auto page = static_cast<std::size_t>(std::clamp(wanted, 0L, static_cast<long>(GetLastPage())));
    if (page != page_) return ShowPage(page);
    number_->SetWindowTextW(std::to_wstring(page_ + 1).c_str());
}

void CScreenShotDownloadDlg::OnBtnBrowse() {
    const std::wstring chosen = ChooseFolder(*path_, GetLangText(L"Prompt"), GetUIWnd());
    if (!chosen.empty()) TakeFolder(chosen);
}

// Only a whole path: nobody knows what another one is relative to.
bool CScreenShotDownloadDlg::TakeFolder(std::wstring folder) {
    const bool isFolder = folder.starts_with(L'/') && MakePathDirectories(folder) == 0;
    if (isFolder) folder_ = folder.ends_with(L'/') ? folder : folder + L'/';
    path_->SetWindowTextW(folder_.c_str());
    if (!isFolder)
        ShowMessageDialog(GetLangText(L"Target folder path error!"), GetLangText(L"Prompt"), GetUIWnd());
    return isFolder;
}

// ---- Copies ----

void CScreenShotDownloadDlg::OnBtnDownload() {
    constexpr std::uint64_t kLeastRoom = 100 << 20;
    wchar_t folder[PATH_MAX] = {};
    path_->GetWindowTextW(folder, PATH_MAX);
    const auto tell = [this](const wchar_t* text) {
        ShowMessageDialog(text, GetLangText(L"Prompt"), GetUIWnd());
    };
    if (!TakeFolder(folder) ||
        !CanWriteInto(folder_, kLeastRoom,
                      GetLangText(L"The disk space is less than 100MB, please clean the disk!"), tell))
        return;
    std::vector<SnapshotFile> files;
    for (const std::size_t picture : checked_) {
        files.push_back({picture, KW_SOFT_BASE::ToUtf8(folder_ + shown_->GetFileName(picture))});
        saved_.erase(picture);
        ShowStatus(picture);
    }
    ++downloads_;
    KW_POST_TASK(ML_HELPER, tasks_, &CSnapshotTasks::Task_DownloadScreenshotFiles, shown_, std::move(files),
                 copies_.get_token());
}

// Downloads that begin later are not meant.
void CScreenShotDownloadDlg::OnBtnStop() {
    copies_.request_stop();
    copies_ = {};
}

void CScreenShotDownloadDlg::Task_DownloadScreenshotFiles_Ret(const SnapshotProgress& progress) {
    if (progress.isLast) --downloads_;
    if (!dialog_ || progress.list != shown_) return;
    for (const auto& [picture, isSaved] : progress.saved) {
        saved_[picture] = isSaved;
        ShowStatus(picture);
    }
}
