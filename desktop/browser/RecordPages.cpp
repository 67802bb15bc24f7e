/*
 * Shows the browser's records as a paged list and passes what the user does with a row back to the
 * browser. No record is kept here: texts, colours and actions work with row numbers, and the
 * record is looked up in browser_.GetListed() when it is needed. So ShowRows() has to follow a
 * change of that list, or the pages count rows that are gone. OnCreate() makes the list and the
 * button, which OnSize() then arranges.
 */
#include "desktop/browser/RecordPages.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "desktop/base/LangText.h"
#include "desktop/browser/FileList.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

constexpr int kDownload = 312;
enum : int { kSlicePreview = 331, kStartPreview = 332 };  // of a row
constexpr std::size_t kPageRows = 32;
constexpr int kBox = 22, kTime = 131;  // widths
// Counts the box as column 0: Channel is 1, Begin Time 2, End Time 3. A column put in before it in
// kColumns shifts this number.
constexpr int kEndColumn = 3;

// Files with names of their own tell no time.
std::wstring DescribeStart(const RecordRow& record) {
    const std::wstring time = DescribeTime(record.GetNotedStart());
    if (!time.empty() || record.IsOnRecorderDisk()) return time;
    const std::wstring path = record.GetPath();
    // "/a/b.zav" gives "b.zav". Without a slash rfind() returns npos, and npos + 1 wraps to 0, so
    // the whole path is taken.
    return path.substr(path.rfind(L'/') + 1);
}

// What the list tells of a record: a line for each column.
constexpr struct {
    const wchar_t* title;
    int width;
    std::wstring (*text)(const RecordRow& record);
} kColumns[] = {
    {L"Channel", 52, [](const RecordRow& record) { return DescribeChannel(record.channel); }},
    {L"Begin Time", kTime, DescribeStart},
    {L"End Time", kTime, [](const RecordRow& record) { return DescribeTime(record.GetNotedEnd()); }},
    {L"Size", 78, [](const RecordRow& record) { return std::to_wstring(record.kibibytes); }},
    {L"File Path", 131, [](const RecordRow& record) { return record.GetPath(); }},
    {L"Type", 90,
     [](const RecordRow& record) { return std::wstring(GetLangText(GetRecordTypeName(record.type))); }},
};

}  // namespace

CRecordPages::CRecordPages(void* parent, CFileListEventImp& browser)
    : browser_(browser), view_(CreateKWView(this)) {
    view_->SetBGClr(0xEFEFEF);
    view_->Create(nullptr, L"RecordPages", KW_STYLE_VISIBLE, {0, 0, 294, 300}, parent, 0);
}

const KW_MSGMAP* CRecordPages::GetKWMessageMap() const {
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&CRecordPages::OnBtnDownload>(kDownload), {}};
    return map;
}

int CRecordPages::OnCreate() {
    std::vector<PagedListColumn> columns{{L"", kBox}};
    // The function pointer is copied into the closure, while the record is looked up at each call,
    // so a column doesn't hold on to an old list.
    for (const auto& [title, width, text] : kColumns)
        columns.push_back(
            {title, width, [this, text = text](std::size_t row) { return text(browser_.GetListed()[row]); }});
    rows_ = std::make_unique<CPagedList>(GetUIWnd(), tagRECT{}, std::move(columns), kPageRows, this);
    rows_->KeepTextEnds();
    rows_->AddMenuAction(GetLangText(L"SlicePreview"), kSlicePreview);
    rows_->AddMenuAction(GetLangText(L"StartPreview"), kStartPreview);

    static constexpr KWControlRow button[] = {KWRow<&CRecordPages::download_>(
        kDownload, {0, 0, 80, 25}, KW_STYLE_VISIBLE, L"Download",
        ImageButtonStyle{L"download_nor.png", L"download_hover.png", L"download_down.png"})};
    CreateKWControls(*this, GetUIWnd(), button);
    return 1;
}

void CRecordPages::OnSize(unsigned, int width, int height) {
    rows_->GetView()->MoveWindow(1, 1, width - 2, height - 1);
    // In a narrow list it is the date of the end that has no room, not its time.
    constexpr int kScrollBar = 12, kShortest = 70;
    // At a width of 294 this leaves 294 - 2 - 12 - 22 - 52 - 131 = 75. From 350 on the column has
    // its full 131, and below 289 it stays at 70.
    const int room = width - 2 - kScrollBar - kBox - kColumns[0].width - kTime;
    rows_->SetColumnWidth(kEndColumn, std::clamp(room, kShortest, kTime));
    // The list reaches down to the lower edge, so the button lies over its bottom left corner.
    download_->MoveWindow(0, height - 26, 80, 25);
}

void CRecordPages::ShowRows() { rows_->SetItems(browser_.GetListed().size()); }

std::vector<int> CRecordPages::GetCheckedRows() const {
    return {rows_->GetTicked().begin(), rows_->GetTicked().end()};
}

void CRecordPages::Untick(int row) { rows_->Untick(static_cast<std::size_t>(row)); }

// ---- Colours: neighbouring groups have different ones ----

namespace {

PagedListColour GetColour(const RecordRow& record, bool plays) {
    if (plays) return {113, 170, 227};
    return record.group % 2 == 1 ? PagedListColour{240, 255, 251} : PagedListColour{230, 243, 255};
}

}  // namespace

std::optional<PagedListColour> CRecordPages::GetItemColour(std::size_t row) const {
    return GetColour(browser_.GetListed()[row], browser_.IsPlaying(static_cast<int>(row)));
}

void CRecordPages::SetHighlight(int row, bool on) {
    const auto place = static_cast<std::size_t>(row);
    // The colour follows the argument and not IsPlaying(), so it doesn't matter whether the
    // browser has noted the change yet.
    rows_->PaintItem(place, GetColour(browser_.GetListed()[place], on));
}

// ---- What the user does ----

void CRecordPages::OnItemDoubleClick(std::size_t row) { browser_.PlayRow(static_cast<int>(row)); }

void CRecordPages::OnItemMenu(int action, std::size_t row) {
    const int place = static_cast<int>(row);
    // Whatever isn't kSlicePreview counts as the start preview; a third menu entry would need a
    // branch of its own.
    action == kSlicePreview ? browser_.SliceRow(place) : browser_.ShowStart(place);
}

void CRecordPages::OnBtnDownload() { browser_.DownloadChecked(); }
