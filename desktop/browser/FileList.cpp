/*
 * Keeps the list of records that a folder or a recorder disk gave, and passes what the user picks
 * from it to the controller or the page. A folder is scanned through RunBeside and listed when
 * that returns; a disk answers later through SetDiskRecords, a filter through
 * Task_FileListFilter_Ret, and flags decide whether such an answer is still wanted. New rows come
 * in through SetRows alone, which also drops the filter, the hidden state, the saved marks and the
 * snapshots. What the user starts here asks IsBusy before it replaces or narrows anything.
 */
#include "desktop/browser/FileList.h"

#include <cstring>
#include <filesystem>
#include <iterator>
#include <system_error>
#include <utility>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "desktop/browser/DiskNames.h"
#include "desktop/browser/FilterPanel.h"
#include "desktop/browser/RecordPages.h"
#include "desktop/common/ChooseFolder.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/records/CameraRecords.h"
#include "desktop/records/DiskRecordList.h"
#include "desktop/snapshots/ScreenshotDownloadDlg.h"
#include "desktop/uiframework/KWControlTable.h"
#include "desktop/uiframework/KWFramework.h"

using namespace LumaplayBase;

namespace {

enum : int { kSource = 304, kDisk = 322, kFolder = 323, kSearch = 325 };
// Indices in the source box, so they must match the order in which OnCreate adds the two strings.
enum : int { kLocalDisk, kExternDisk };
constexpr std::size_t kLongestFolder = 260;

}  // namespace

// The view only gets its handler here. Its window is created in CreateInstance, when a shared_ptr
// owns the browser already; without such an owner weak_from_this in FilterRecords would give an
// empty pointer.
CFileListEventImp::CFileListEventImp(CPlayManagerUILogic& controller, IPlaybackSurroundings& page,
                                     const std::shared_ptr<VEXO_MODULE::CPlayModule>& module)
    : controller_(controller),
      page_(page),
      view_(CreateKWView(this)),
      snapshots_(CScreenShotDownloadDlg::CreateInstance(module)) {}
// Defined here because the header only declares CRecordPages and CFilterPanel, and a unique_ptr
// needs the whole type to delete what it holds.
CFileListEventImp::~CFileListEventImp() = default;

std::shared_ptr<CFileListEventImp> CFileListEventImp::CreateInstance(
    void* parent, CPlayManagerUILogic& controller, IPlaybackSurroundings& page,
    const std::shared_ptr<VEXO_MODULE::CPlayModule>& module) {
    const std::shared_ptr<CFileListEventImp> browser(new CFileListEventImp(controller, page, module));
    browser->view_->SetBackground(L"bg_simpleplayer.png");
    browser->view_->Create(nullptr, L"FileList", KW_STYLE_VISIBLE, {0, 0, kWidth, 500}, parent, 302);
    return browser;
}

const KW_MSGMAP* CFileListEventImp::GetKWMessageMap() const {
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&CFileListEventImp::OnBtnSearch>(kSearch), {}};
    return map;
}

// The controls come first, then the pages and the filter panel. ShowAll uses both of these, so it
// has to be last.
int CFileListEventImp::OnCreate() {
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    static constexpr ImageComboBoxStyle wide{L"Btn/ComboBox_Width283.png",
                                             L"0,0,283,24",
                                             L"0,0,283,24",
                                             L"0,72,283,24",
                                             L"0,48,283,24",
                                             L"0,24,283,24"};
    static constexpr ImageComboBoxStyle narrow{L"Btn/ComboBox_Width221.png",
                                               L"0,0,221,24",
                                               L"0,0,221,24",
                                               L"0,72,221,24",
                                               L"0,48,221,24",
                                               L"0,24,221,24"};
    static constexpr ImageButtonStyle button{L"Btn/Btn_70_28_normal.png", L"Btn/Btn_70_28_hover.png",
                                             L"Btn/Btn_70_28_down.png"};
    using Self = CFileListEventImp;
    // The disk box and the folder field share one rectangle. Only the folder is visible at first,
    // which fits isDisk_ being false; ShowSource swaps them later.
    static constexpr KWControlRow controls[] = {
        KWRow<&Self::source_>(kSource, {5, 5, 292, 29}, shown, L"", wide),
        KWRow<&Self::disk_>(kDisk, {5, 32, 226, 60}, 0, L"", narrow),
        KWRow<&Self::folder_>(kFolder, {5, 32, 226, 60}, shown, L"", L"Btn/Edt_Browser_125_24.png"),
        KWRow<&Self::search_>(kSearch, {kWidth - 71, 32, kWidth - 5, 60}, shown, L"Search", button,
                              {.textColour = 0xFFFFFF})};
    CreateKWControls(*this, GetUIWnd(), controls);
    source_->AddString(GetLangText(L"Local Disk"));
    source_->AddString(GetLangText(L"Extern Disk"));
    pages_ = std::make_unique<CRecordPages>(GetUIWnd(), *this);
    filter_ = std::make_unique<CFilterPanel>(GetUIWnd(), *this);
    ShowAll();
    return 1;
}

// The pages take all the height between the top controls and the filter panel, whose height is
// fixed. At a width of 300 both parts are 300 - 2 * 3 = 294 wide.
void CFileListEventImp::OnSize(unsigned, int width, int height) {
    constexpr int kMargin = 3, kTop = 65;
    const int bottom = height - kMargin - CFilterPanel::kHeight;
    pages_->GetView()->MoveWindow(kMargin, kTop, width - 2 * kMargin, bottom - kTop);
    filter_->GetView()->MoveWindow(kMargin, bottom, width - 2 * kMargin, CFilterPanel::kHeight);
}

// A filter would wait for the last of the snapshots that are being copied.
bool CFileListEventImp::IsBusy() const {
    const bool isStopping = snapshots_->IsDownloading();
    if (isStopping) Tell(GetLangText(L"Stopping screenshots download, please wait..."));
    return isStopping || controller_.CheckBusy() != CPlayManagerUILogic::BUSY_NONE;
}
bool CFileListEventImp::IsPlaying(int row) const {
    return controller_.GetRecordChoice().IsRecordPlaying(row);
}
void CFileListEventImp::Tell(const wchar_t* text) const { page_.ShowNotificationModal(text, 0); }

// Before a search there is nothing to be found, and what plays of another place goes on.
bool CFileListEventImp::HasRows() const {
    // Rows that are hidden count as none, because GetListed leaves them out. Callers ask this
    // before CloseAll, so a refusal doesn't stop what plays.
    if (GetListed().empty()) Tell(GetLangText(L"Nothing is listed. Search first..."));
    return !GetListed().empty();
}

// The controller is asked by row number whether a record plays. Leave, FilterRecords and
// ResetFilter therefore call this before the numbers come to mean other records.
void CFileListEventImp::CloseAll() {
    page_.StopSlicePreview();
    controller_.CloseAllChannel();
}

// What is listed and plays, for what a search finds.
void CFileListEventImp::Leave() {
    CloseAll();
    SetRows({});
}

// ---- Where the records are ----

// Also when the source is chosen that is on already: that is how one comes to the dialog for folders. The box
// keeps the old one until there is something to list of the new one: who cancels the dialog stays there.
void CFileListEventImp::SelectActivated(int id, int index) {
    if (id != kSource) return;
    // Set back before IsBusy is asked, so that a refusal too leaves the box naming the source that
    // is really on. ShowSource moves it when the change goes through.
    source_->SetCurSel(isDisk_ ? kExternDisk : kLocalDisk);
    if (IsBusy()) return;
    if (index == kLocalDisk) return BrowseLocalFolder();
    ShowSource(true);
    CountDisks();
}

void CFileListEventImp::SelectChanged(int id, int) {
    if (id == kDisk) HideRows();
}
void CFileListEventImp::EDIT_OnTextChange(unsigned, wchar_t*) { HideRows(); }

// What was listed of one disk or folder doesn't stay below the name of another. What plays goes on with it:
// whatever fills the list again closes all windows first.
void CFileListEventImp::HideRows() {
    // Done even when no row is listed, since a disk may have snapshots but no records.
    snapshots_->ClearScreenshotList();
    if (GetListed().empty()) return;
    // From here GetListed is empty while GetRecords still gives the rows to playback. Clearing
    // isFiltering_ as well makes the answer of a filter that is still at work be dropped.
    isHidden_ = true;
    isFiltering_ = false;
    filter_->SetChoices(GetFilterChoices({}));
    pages_->ShowRows();
}

// SetExternDisks brings the answer and turns the controls on again. Until then they are off, so
// that nobody chooses from a box that is about to be refilled.
void CFileListEventImp::CountDisks() {
    Leave();
    EnableSearch(false);
    controller_.GetDisks().GetExternDiskNum(CRecorderDisks::COUNT_FOR_BROWSER);
}

// Whatever disks still have to answer is out of date.
void CFileListEventImp::ShowSource(bool isDisk) {
    isDisk_ = isDisk;
    // Without isSearching_ a late SetDiskRecords is turned away, and without searchesNext_ a late
    // count of disks starts no search.
    isSearching_ = searchesNext_ = false;
    EnableSearch(true);
    disk_->Clear();
    source_->SetCurSel(isDisk ? kExternDisk : kLocalDisk);
    disk_->ShowWindow(isDisk);
    folder_->ShowWindow(!isDisk);
}

// A disk that is being searched stays the chosen one.
void CFileListEventImp::EnableSearch(bool on) {
    search_->EnableWindow(on);
    disk_->EnableWindow(on);
}

// The answer can also come while a disk is searched. Then the same index is chosen again and the
// controls stay off; otherwise the first disk is chosen.
void CFileListEventImp::SetExternDisks(const std::vector<VEXO_MODULE::EXTERN_DISK>& disks) {
    if (!isDisk_) return;
    const int searched = isSearching_ ? disk_->GetCurSel() : 0;
    ListDisks(*disk_, disks);
    disk_->SetCurSel(searched);
    SetRows({});
    EnableSearch(!isSearching_);
    // The wish is used up whatever the count is. With one disk the search goes on by itself; with
    // two the user has to choose and press the button again.
    if (std::exchange(searchesNext_, false) && disks.size() == 1) SearchDisk(0);
}

// An empty result leaves the source, the text and the rows as they are.
void CFileListEventImp::BrowseLocalFolder() {
    const std::wstring chosen = ChooseFolder(*folder_, GetLangText(L"Prompt"), GetUIWnd());
    if (!chosen.empty()) ShowFolder(chosen);
}

void CFileListEventImp::ShowFolder(const std::wstring& folder) {
    ShowSource(false);
    // The text is set before the search: a change of text hides the rows, and after the search
    // that could hit the ones just found.
    folder_->SetWindowTextW(folder.c_str());
    SearchFolder(folder);
}

std::wstring CFileListEventImp::GetFolder() const {
    // These are 262 places, for 261 characters and the closing zero. A text of 300 characters is
    // thus still longer than 260 when it is cut, and SearchFolder refuses it instead of scanning a
    // shortened path.
    wchar_t text[kLongestFolder + 2];  // one more tells that it is too long
    folder_->GetWindowTextW(text, static_cast<int>(std::size(text)));
    return text;
}

// ---- Search ----

void CFileListEventImp::OnBtnSearch() {
    if (IsBusy()) return;
    if (!isDisk_) {
        const std::wstring folder = GetFolder();
        return folder.empty() ? BrowseLocalFolder() : SearchFolder(folder);
    }
    if (disk_->GetCurSel() >= 0) return SearchDisk(disk_->GetCurSel());
    // Set before the question goes out, as SetExternDisks reads it when the answer comes.
    searchesNext_ = true;
    CountDisks();
}

// A file stands for its folder. What can't be asked is left to the search, which tells why.
void CFileListEventImp::OnFileDrop(const std::wstring& path) {
    if (IsBusy()) return;
    // Shared with the task, so the string lives until both are done with it. It is read here only
    // if RunBeside returns true.
    const auto folder = std::make_shared<std::wstring>(path);
    const bool isKnown = page_.RunBeside([folder] {
        std::error_code error;
        // A path that can't be asked gives an error code and no exception, and then counts as a
        // folder. So "/a/b.mp4" becomes "/a/" if it is a file, while a folder "/a/b", or a path
        // that doesn't exist, gets a slash at its end.
        const auto dropped = std::filesystem::status(KW_SOFT_BASE::ToUtf8(*folder), error);
        if (std::filesystem::exists(dropped) && !std::filesystem::is_directory(dropped))
            folder->erase(folder->rfind(L'/') + 1);
        else if (!folder->ends_with(L'/'))
            *folder += L'/';
    });
    if (isKnown) ShowFolder(*folder);
}

void CFileListEventImp::SearchFolder(const std::wstring& folder) {
    // Comes before the check of the length, so a refused path leaves an empty list and not the
    // rows of the former folder.
    Leave();
    if (folder.size() > kLongestFolder)
        return Tell(GetLangText(L"The path is too long. Please select again!"));
    struct Found {
        CDiskRecordList records;
        FolderFinding rest;
    };
    const auto found = std::make_shared<Found>();
    // The task holds its own copies of the pointer and of the folder's name, and so depends on
    // nothing that ends with this function. If RunBeside returns false the list stays empty.
    if (!page_.RunBeside([=] { found->rest = found->records.ScanLocalFolder(folder); })) return;
    // What was found before an error is listed all the same. The messages come after that, and
    // their wording depends on whether there are any rows.
    SetRows(found->records.BuildRows());
    if (found->rest.error) {
        const wchar_t* const told =
            all_.empty() ? L"This folder can't be read:" : L"The rest of this folder can't be read:";
        Tell(
            (GetLangText(told) + (L'\n' + KW_SOFT_BASE::FromUtf8(std::strerror(found->rest.error)))).c_str());
    } else if (all_.empty()) {
        Tell(GetLangText(found->rest.hasFolders ? L"No record outside of sub-folders..." : L"No record..."));
    }
}

// The answer comes when the windows are closed and the disk is read.
void CFileListEventImp::SearchDisk(int disk) {
    Leave();
    EnableSearch(false);
    // Has to be set before the controller is asked, since SetDiskRecords takes an answer only
    // while this is on.
    isSearching_ = true;
    controller_.GetDisks().SearchDiskRecord(disk);
}

bool CFileListEventImp::SetDiskRecords(std::span<const _FILE_INFO> videos,
                                       std::span<const _FILE_INFO> snapshots) {
    // One search takes one answer: a second one, or one that comes after ShowSource, finds the
    // flag off and gets false.
    if (!std::exchange(isSearching_, false)) return false;
    EnableSearch(true);
    CDiskRecordList found;
    found.SetDiskRecords(videos);
    SetRows(found.BuildRows());
    // Must follow SetRows, which clears the snapshots.
    snapshots_->SetScreenshotList(snapshots);
    return true;
}

// Rows of a local folder stay, as they don't depend on a recorder disk.
void CFileListEventImp::ClearRecordList() {
    if (!isDisk_) return;
    disk_->Clear();
    SetRows({});
}

void CFileListEventImp::SetRows(std::vector<RecordRow> rows) {
    all_ = std::move(rows);
    isHidden_ = false;
    saved_.clear();
    snapshots_->ClearScreenshotList();
    ShowAll();
}

// ---- Snapshots ----

void CFileListEventImp::ShowPictureList(void* owner) {
    if (IsBusy()) return;
    if (snapshots_->IsSearching()) return Tell(GetLangText(L"Searching screenshots now, wait please..."));
    const auto list = snapshots_->GetScreenshotList();
    if (!list) return Tell(GetLangText(L"Please Select Extern Disk."));
    // An incomplete list is still shown after the message, provided it has at least one picture.
    if (list->isIncomplete)
        Tell(GetLangText(L"Some snapshots of the extern disk can't be read..."));
    else if (list->pictures.empty())
        Tell(GetLangText(L"No Picture In The Select Disk."));
    // The disk may have gone while the user read that.
    if (!list->pictures.empty() && list == snapshots_->GetScreenshotList()) snapshots_->ShowDialog(owner);
}

// ---- Filter ----

void CFileListEventImp::ShowAll() {
    isFiltering_ = false;
    filtered_.reset();
    // The choices come from all rows and not from the filtered ones, so a reset also puts the
    // panel's fields back to the whole range.
    filter_->SetChoices(GetFilterChoices(all_));
    pages_->ShowRows();
}

void CFileListEventImp::FilterRecords() {
    if (IsBusy() || !HasRows()) return;
    // Read before CloseAll: a wrong date ends it here, and what plays goes on.
    const std::optional<RecordFilter> filter = filter_->ReadFilter();
    if (!filter) return;
    CloseAll();
    // The task gets all rows, so a second filter doesn't narrow the result of the first. It holds
    // the browser by a weak pointer and thus doesn't keep it alive.
    KW_POST_TASK(ML_HELPER, std::make_shared<CHelperLogic>(weak_from_this()),
                 &CHelperLogic::Task_FileListFilter, all_, *filter);
    ++filters_;
    isFiltering_ = true;
}

// When nothing is kept all are shown; the filter stays as the user has set it.
void CFileListEventImp::Task_FileListFilter_Ret(std::vector<RecordRow>& rows) {
    // With two filters under way the first answer brings the count from 2 to 1 and is dropped. The
    // flag isn't touched then, as the right side of || isn't reached, so it is still there for the
    // second. Each posted filter must therefore answer exactly once.
    if (--filters_ > 0 || !std::exchange(isFiltering_, false)) return;  // the list has been replaced
    // Kept, because the rows may have been moved away by the time the message is chosen.
    const bool isEmpty = rows.empty();
    if (isEmpty)
        filtered_.reset();
    else
        filtered_ = std::move(rows);
    pages_->ShowRows();
    Tell(isEmpty ? GetLangText(L"No record is eligible...") : GetLangText(L"Filter search done."));
}

void CFileListEventImp::ResetFilter() {
    if (IsBusy() || !HasRows()) return;
    CloseAll();
    ShowAll();
}

// ---- Play ----

void CFileListEventImp::PlayRow(int row) {
    const auto rows = GetListed();
    if (row < 0 || row >= std::ssize(rows)) return;
    const ChosenRecord chosen = ChooseRecord(rows, row);
    // In step, the record goes to window 0 with its stream kind; otherwise it goes to the window
    // that has the focus. The track begins only if the result is exactly 1.
    const int plays =
        controller_.IsInStep()
            ? controller_.PlaySelectedRecords(0, {chosen}, 1, static_cast<int>(chosen.record.streamKind))
            : controller_.PlaySelectedRecords(page_.GetPlaybackWindows().GetFocusWindow(), {chosen}, 0, 0);
    if (plays == 1) page_.BeginTrack();
}

void CFileListEventImp::SliceRow(int row) { page_.SelectSliceRecord(ChooseRecord(GetListed(), row)); }
void CFileListEventImp::ShowStart(int row) { page_.PreviewStart(ChooseRecord(GetListed(), row)); }

void CFileListEventImp::PlayMoment() {
    if (IsBusy() || !HasRows()) return;
    const auto moment = filter_->ReadMoment();
    if (!moment) return;
    const auto rows = GetListed();
    // Only listed rows are searched, so a filter limits this too. Each record that covers the
    // moment starts at that moment and not at its own beginning.
    std::vector<ChosenRecord> records = ChooseRecords(rows, GetRecordsAtTime(rows, *moment));
    for (ChosenRecord& record : records) record.startAt = record.moment = moment->ToTime();
    controller_.PlaySelectedRecords(0, records, 1, 0);
}

void CFileListEventImp::SetRecordHighlight(const ChosenRecord& record, bool on) {
    // The row is looked up anew, since its number may have changed. A record that is filtered out
    // or hidden has none, and nothing happens.
    if (const int row = FindRow(GetListed(), record); row >= 0) pages_->SetHighlight(row, on);
}
// They must be in ascending order, because CountLeft looks for rows in them with a binary search.
std::vector<int> CFileListEventImp::GetCheckedRows() const { return pages_->GetCheckedRows(); }
