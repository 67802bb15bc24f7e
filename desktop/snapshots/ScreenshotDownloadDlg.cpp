/*
 * Lists the pictures found on a disk and copies the ticked ones into a folder of the user's
 * choice. Searching and copying run as tasks on the helper loop and answer through the two methods
 * ending in _Ret, the copies even after the dialog was closed. list_ is what the last search
 * found; ShowDialog takes it over as shown_, so that a new search doesn't change the rows under
 * the user, and therefore needs a finished search. downloads_ holds the copies under way in the
 * order of posting, and an answer belongs to the front one.
 */
#include "desktop/snapshots/ScreenshotDownloadDlg.h"

#include <algorithm>
#include <climits>
#include <functional>
#include <utility>

#include "desktop/base/FolderPath.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "desktop/base/TargetFolder.h"
#include "desktop/common/ChooseFolder.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/Notice.h"
#include "desktop/common/PagedList.h"
#include "desktop/common/RunBeside.h"
#include "desktop/uiframework/KWControlTable.h"

using namespace LumaplayBase;

namespace {

enum : int {
    kClose = 2,  // the dialog ends by itself when this button is clicked
    kPath = 1101,
    kBrowse = 1102,
    kDownload = 1103,
    kStop = 1104
};
constexpr std::size_t kPageRows = 100;
constexpr int kWidth = 800, kHeight = 640;

}  // namespace

CScreenShotDownloadDlg::CScreenShotDownloadDlg() = default;

std::shared_ptr<CScreenShotDownloadDlg> CScreenShotDownloadDlg::CreateInstance(
    const std::shared_ptr<VEXO_MODULE::CPlayModule>& module) {
    const std::shared_ptr<CScreenShotDownloadDlg> dialog(new CScreenShotDownloadDlg);
    // The tasks need a shared pointer to the dialog, which doesn't exist yet inside the
    // constructor; hence this second step.
    dialog->tasks_ = std::make_shared<CSnapshotTasks>(module, dialog);
    return dialog;
}

// Nothing waits here: the tasks hold tokens of their own and see the request through them.
CScreenShotDownloadDlg::~CScreenShotDownloadDlg() {
    search_.request_stop();
    copies_.request_stop();
}

// ---- The pictures of a disk ----

void CScreenShotDownloadDlg::SetScreenshotList(std::span<const _FILE_INFO> containers) {
    ClearScreenshotList();
    isSearching_ = true;
    // Its numbers are places in the old list and would mean other pictures in the new one.
    files_.clear();
    auto list = std::make_shared<SnapshotList>();
    // The task runs later, when what the span points to may be gone, so it gets a copy.
    list->containers.assign(containers.begin(), containers.end());
    KW_POST_TASK(ML_HELPER, tasks_, &CSnapshotTasks::Task_ReadSnapshotList, std::move(list), std::size_t{0},
                 search_.get_token());
}

void CScreenShotDownloadDlg::ClearScreenshotList() {
    search_.request_stop();
    // A source that was asked to stop stays that way, and the next search would get a token that
    // is stopped from the start.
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
    saved_.clear();
    height_ = FitDialogHeight(owner, kHeight);
    dialog_ = CreateKWDialog(this, owner, 0);
    SetUpDialog(*dialog_, DialogFrame::tall, GetLangText(L"ScreenshotDownload"), kWidth, height_);
    dialog_->ModifyDlgStyleEx(kOnTop, kTool, 0);
    dialog_->DoModalDlg();
    // The dialog has been closed. Copies still under way are told to stop, but their answers may
    // come later; these find dialog_ null and touch no control.
    OnBtnStop();
    // dialog_ becomes null before the window goes, so a path field that loses the focus meanwhile
    // no longer starts TakeFolder.
    DestroyKWDialog(std::exchange(dialog_, nullptr));
    pictures_.reset();
    shown_.reset();
}

const KW_MSGMAP* CScreenShotDownloadDlg::GetKWMessageMap() const {
    using Self = CScreenShotDownloadDlg;
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&Self::OnBtnBrowse>(kBrowse),
                                        KWOnCommand<&Self::OnBtnDownload>(kDownload),
                                        KWOnCommand<&Self::OnBtnStop>(kStop),
                                        {}};
    return map;
}

int CScreenShotDownloadDlg::Dlg_OnInitDialog(bool created) {
    if (!created) return 1;
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    constexpr KWControlLook black{.textColour = 0x1E1E1E}, white{.textColour = 0xFFFFFF};
    constexpr KWControlLook lines{.textColour = 0x1E1E1E, .textAlign = 0x14};
    static constexpr ImageButtonStyle button{L"btn_commonnor.png", L"btn_commonnor.png",
                                             L"btn_commondown.png"};
    using Self = CScreenShotDownloadDlg;
    // On a low screen the list has less room.
    const int up = kHeight - height_;
    // Moves the lower controls up by what the screen lacks: with a height_ of 600, up is 40 and
    // the path field begins at 470 instead of 510. The list's bottom edge moves along.
    const auto below = [up](int left, int top, int right, int bottom) {
        return tagRECT{left, top - up, right, bottom - up};
    };
    const KWControlRow controls[] = {
        KWRow<CKWButton>(kClose, {771, 2, 795, 26}, shown, L"", kCloseButton, {.toolTip = L"Close"}),
        KWRow<CKWStatic>(-1, below(30, 480, 380, 505), shown, L"Path:", {}, black),
        KWRow<&Self::path_>(kPath, below(30, 510, 380, 540), shown, L"", L"bg_edit.png"),
        KWRow<CKWButton>(kBrowse, below(400, 510, 530, 540), shown, L"Browse", button, white),
        KWRow<&Self::count_>(-1, below(30, 575, 480, 615), shown, L"", {}, lines),
        KWRow<CKWButton>(kDownload, below(490, 580, 620, 610), shown, L"Download", button, white),
        KWRow<CKWButton>(kStop, below(640, 580, 770, 610), shown, L"Stop", button, white)};
    const auto name = [this](std::size_t picture) { return GetName(picture); };
    const auto status = [this](std::size_t picture) { return GetStatus(picture); };
    // The name and status columns ask GetName and GetStatus for their text, so whoever changes
    // saved_ must refresh the row as well.
    pictures_ = std::make_unique<CPagedList>(
        GetUIWnd(), tagRECT{25, 70, 775, 490 - up},
        std::vector<PagedListColumn>{{L"", 30}, {L"File Name", 550, name}, {L"Percent", 150, status}},
        kPageRows, nullptr);
    pictures_->HideGrid();
    pictures_->KeepTextEnds();
    pictures_->SetItems(shown_->pictures.size());
    CreateKWControls(*this, GetUIWnd(), controls);
    // Only now is there a path_: the row that names it is turned into a control by
    // CreateKWControls.
    path_->SetWindowTextW(folder_.c_str());
    return 1;
}

// Of the picture on the disk, or of the file that it has become.
std::wstring CScreenShotDownloadDlg::GetName(std::size_t picture) const {
    const auto saved = saved_.find(picture);
    const bool isFile = saved != saved_.end() && !saved->second.file.empty();
    return isFile ? KW_SOFT_BASE::FromUtf8(saved->second.file) : shown_->GetPicturePath(picture);
}

std::wstring CScreenShotDownloadDlg::GetStatus(std::size_t picture) const {
    const auto saved = saved_.find(picture);
    return saved == saved_.end() ? std::wstring() : VEXO_MODULE::NameResult(saved->second.result);
}

// ---- The folder ----

// The user may leave the field empty for now.
void CScreenShotDownloadDlg::edit_FocusOutEvent(unsigned id, wchar_t* text) {
    // A refused text isn't tried again when the field loses the focus, or the same message would
    // come each time. Browse and Download do try it again.
    if (dialog_ && id == kPath && *text != 0 && text != refused_) TakeFolder(text);
}

void CScreenShotDownloadDlg::OnBtnBrowse() {
    const std::wstring chosen = ChooseFolder(*path_, GetLangText(L"Prompt"), GetUIWnd());
    if (!chosen.empty()) TakeFolder(chosen);
}

// Only a whole path: nobody knows what another one is relative to. What is refused stays in the field, where
// it can be mended.
bool CScreenShotDownloadDlg::TakeFolder(std::wstring folder) {
    // Shared with the work that runs beside, which can then still write its result if this method
    // has returned before.
    const auto isFolder = std::make_shared<bool>(false);
    const bool isWhole = folder.starts_with(L'/');
    path_->SetWindowTextW(folder.c_str());
    if (isWhole && !RunBeside([=] { *isFolder = MakePathDirectories(folder) == 0; }, GetUIWnd()))
        return false;
    if (!*isFolder) {
        refused_ = folder;
        Tell(isWhole ? GetLangText(L"Failed to create path!") + (L'\n' + folder)
                     : std::wstring(GetLangText(L"Target folder path error!")));
        return false;
    }
    refused_.clear();
    // The slash at the end lets file names be appended directly, and it makes "/a" and "/a/" the
    // same key in files_ and the same folder in IsWaiting.
    folder_ = folder.ends_with(L'/') ? folder : folder + L'/';
    path_->SetWindowTextW(folder_.c_str());
    return true;
}

void CScreenShotDownloadDlg::Tell(const std::wstring& text) const {
    ShowMessageDialog(text.c_str(), GetLangText(L"Prompt"), GetUIWnd());
}

// ---- Copies ----

void CScreenShotDownloadDlg::OnBtnDownload() {
    constexpr std::uint64_t kLeastRoom = 100 << 20;
    if (pictures_->GetTicked().empty()) return Tell(GetLangText(L"No picture selected..."));
    wchar_t folder[PATH_MAX] = {};
    path_->GetWindowTextW(folder, PATH_MAX);
    const auto tell = [this](const wchar_t* text) { Tell(text); };
    const auto tried = std::make_shared<TargetFolder>();
    // The order matters: TakeFolder sets folder_, the trial beside works on a copy of it, and
    // CanWriteInto judges what the trial found. Each failure leaves before anything is marked as
    // waiting.
    if (!TakeFolder(folder) ||
        !RunBeside([tried, target = folder_] { *tried = TryTargetFolder(target); }, GetUIWnd()) ||
        !CanWriteInto(folder_, *tried, kLeastRoom,
                      GetLangText(L"The disk space is less than 100MB, please clean the disk!"), tell))
        return;
    std::vector<SnapshotFile> files;
    Download download{folder_, {}};
    for (const std::size_t picture : pictures_->GetTicked()) {
        if (IsWaiting(picture)) continue;
        download.waiting.insert(picture);
        files.push_back({picture, KW_SOFT_BASE::ToUtf8(folder_ + shown_->GetFileName(picture))});
        saved_.erase(picture);
        pictures_->RefreshItem(picture);
    }
    // All that is ticked is on its way already. An entry without a task would never get the answer
    // that removes it.
    if (files.empty()) return;
    // The counts go on while an earlier download runs: 5 pictures and then 3 more are told as 8.
    // They begin at 0 only when none is left.
    if (downloads_.empty()) asked_ = whole_ = 0;
    downloads_.push_back(std::move(download));
    asked_ += files.size();
    left_ = CountLeft();
    ShowWhole();
    KW_POST_TASK(ML_HELPER, tasks_, &CSnapshotTasks::Task_DownloadScreenshotFiles, shown_, std::move(files),
                 copies_.get_token());
}

// It is on its way into this folder already.
bool CScreenShotDownloadDlg::IsWaiting(std::size_t picture) const {
    // The same picture may be on its way into two folders at once; only the same folder counts.
    return std::ranges::any_of(downloads_, [&](const Download& each) {
        return each.folder == folder_ && each.waiting.contains(picture);
    });
}

// Pictures neither ticked nor already copied into this folder. With 10 pictures, 3 of them ticked,
// 7 are others; if 4 were copied and 1 of those is ticked again, the remaining 3 are taken off and
// 4 are left.
std::size_t CScreenShotDownloadDlg::CountLeft() const {
    const std::set<std::size_t>& ticked = pictures_->GetTicked();
    const std::size_t others = shown_->pictures.size() - ticked.size();
    const auto saved = files_.find(folder_);
    if (saved == files_.end()) return others;
    const auto isTicked = [&](std::size_t picture) { return ticked.contains(picture); };
    return others - static_cast<std::size_t>(std::ranges::count_if(saved->second, std::not_fn(isTicked)));
}

void CScreenShotDownloadDlg::ShowWhole() { count_->SetStaticText(TellSaved(whole_, asked_, left_).c_str()); }

// Downloads that begin later are not meant.
void CScreenShotDownloadDlg::OnBtnStop() {
    copies_.request_stop();
    copies_ = {};
    // The pictures can be asked for again at once. The entries themselves stay, because the last
    // answer of each download still has to take its own from the front.
    for (Download& each : downloads_) each.waiting.clear();
}

void CScreenShotDownloadDlg::Task_DownloadScreenshotFiles_Ret(const SnapshotProgress& progress) {
    // Places mean something only within one list, so an answer about another list must not touch
    // files_ or the rows. It still has to go through the queue below.
    const bool isOfSearch = progress.list == (dialog_ ? shown_ : list_);
    Download& download = downloads_.front();
    for (const SnapshotProgress::Picture& picture : progress.pictures) {
        download.waiting.erase(picture.place);
        if (isOfSearch && picture.result == VEXO_MODULE::DOWNLOAD_DONE)
            files_[download.folder].insert(picture.place);
    }
    // The reference download ends with its entry and must not be used after this.
    if (progress.isLast) downloads_.pop_front();
    if (!dialog_ || !isOfSearch) return;
    for (const SnapshotProgress::Picture& picture : progress.pictures) {
        saved_.insert_or_assign(picture.place, picture);
        pictures_->RefreshItem(picture.place);
        if (picture.result != VEXO_MODULE::DOWNLOAD_DONE) continue;
        ++whole_;
        // What failed stays ticked, so pressing Download once more tries just the rest.
        pictures_->Untick(picture.place);
    }
    ShowWhole();
}
