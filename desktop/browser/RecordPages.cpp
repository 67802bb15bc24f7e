#include "desktop/browser/RecordPages.h"

#include <algorithm>
#include <cwchar>
#include <iterator>
#include <string>

#include "desktop/base/LangText.h"
#include "desktop/browser/FileList.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

enum : int { kList = 303, kDownload = 312, kPrevious = 326, kNext = 327, kNumber = 329 };
enum : int { kSlicePreview = 331, kStartPreview = 332 };  // of a row
constexpr int kPageRows = 32;

std::wstring Describe(const KW_SOFT_BASE::CKWDateTime& time) {
    wchar_t text[64];
    std::swprintf(text, std::size(text), L"%4d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day,
                  time.hour, time.minute, time.second);
    return text;
}

const KWListNotice& Notice(const tagNMHDR* header) { return reinterpret_cast<const KWListNotice&>(*header); }

}  // namespace

CRecordPages::CRecordPages(void* parent, CFileListEventImp& browser)
    : browser_(browser), view_(CreateKWView(this)) {
    view_->SetBGClr(0xFFFFFF);
    view_->Create(nullptr, L"RecordPages", KW_STYLE_VISIBLE, {0, 0, 294, 300}, parent, 0);
}

const KW_MSGMAP* CRecordPages::GetKWMessageMap() const {
    using Self = CRecordPages;
    static constexpr KW_MSGMAP map[] = {KWOnNotify<&Self::OnListItemDblClick>(KW_LIST_DOUBLE_CLICK, kList),
                                        KWOnNotify<&Self::OnListItemCheck>(KW_LIST_CHECK, kList),
                                        KWOnNotify<&Self::OnListCheckAll>(KW_LIST_CHECK_ALL, kList),
                                        KWOnCommand<&Self::OnBtnDownload>(kDownload),
                                        KWOnCommand<&Self::OnBtnPrevPage>(kPrevious),
                                        KWOnCommand<&Self::OnBtnNextPage>(kNext),
                                        {}};
    return map;
}

int CRecordPages::OnCreate() {
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    constexpr tagRECT anywhere{0, 0, 10, 10};  // OnSize places them
    using Self = CRecordPages;
    static constexpr KWControlRow controls[] = {
        KWRow<&Self::list_>(kList, anywhere, shown, L"", ListCtrlStyle{}),
        KWRow<&Self::bar_>(-1, anywhere, shown, L"", {}, {.background = 0xEFEFEF}),
        KWRow<&Self::download_>(
            kDownload, anywhere, shown, L"Download",
            ImageButtonStyle{L"download_nor.png", L"download_hover.png", L"download_down.png"}),
        KWRow<&Self::number_>(kNumber, anywhere, shown, L"", L"Btn/Edt_Browser_125_24.png"),
        KWRow<&Self::count_>(-1, anywhere, shown, L"", {}, {.textColour = 0x1E1E1E}),
        KWRow<&Self::previous_>(
            kPrevious, anywhere, shown, L"",
            ImageButtonStyle{L"left_nor.png", L"left_hover.png", L"left_press.png", L"left_dis.png"}),
        KWRow<&Self::next_>(
            kNext, anywhere, shown, L"",
            ImageButtonStyle{L"right_nor.png", L"right_hover.png", L"right_press.png", L"right_dis.png"})};
    CreateKWControls(*this, GetUIWnd(), controls);
    number_->InputNumberOnly();

    ImageRadioBox none;
    list_->InsertColumnCheck(0, none);
    int column = 0;
    for (const wchar_t* name : {GetLangText(L"Channel"), GetLangText(L"Begin Time"), GetLangText(L"End Time"),
                                GetLangText(L"Size"), GetLangText(L"File Path"), GetLangText(L"Type")})
        list_->InsertColumn(++column, name, 0, -1, -1);
    list_->AddMenuAction(GetLangText(L"SlicePreview"), kSlicePreview);
    list_->AddMenuAction(GetLangText(L"StartPreview"), kStartPreview);
    return 1;
}

void CRecordPages::OnSize(unsigned, int width, int height) {
    constexpr int kBar = 30, kMargin = 1, kButton = 40;
    const int listWidth = width - 2 * kMargin, top = height - kBar;
    list_->MoveWindow(kMargin, kMargin, listWidth, top - 2 * kMargin);
    bar_->MoveWindow(0, top, width, kBar);
    download_->MoveWindow(0, top + 2, 80, 25);
    number_->MoveWindow(110, top + 2, 60, 24);
    count_->MoveWindow(175, top + 1, 36, 28);
    previous_->MoveWindow(width - 2 - 2 * kButton, top + 2, kButton, 25);
    next_->MoveWindow(width - 2 - kButton, top + 2, kButton, 25);

    constexpr int kBoxes = 30;
    constexpr int kTenths[] = {2, 5, 5,
                               3, 5, 2};  // of what remains beside the boxes: it is wider than the list
    list_->SetColumnWidth(0, kBoxes);
    for (int i = 0; i < static_cast<int>(std::size(kTenths)); ++i)
        list_->SetColumnWidth(i + 1, (listWidth - kBoxes) * kTenths[i] / 10);
}

// ---- Pages ----

int CRecordPages::GetLastPage() const {
    return std::max(static_cast<int>(std::ssize(browser_.GetRecords())) - 1, 0) / kPageRows;
}

int CRecordPages::GetLineCount() const {
    return std::min(static_cast<int>(std::ssize(browser_.GetRecords())) - page_ * kPageRows, kPageRows);
}

void CRecordPages::ShowRows() {
    checked_.clear();
    ShowPage(0);
}

void CRecordPages::ShowPage(int page) {
    page_ = std::clamp(page, 0, GetLastPage());
    list_->DeleteAllItems();
    list_->InsertRow(GetLineCount());
    for (int line = 0; line < GetLineCount(); ++line) FillLine(line);
    list_->SetAllCheck();
    number_->SetWindowTextW(std::to_wstring(page_ + 1).c_str());
    count_->SetStaticText((L"/" + std::to_wstring(GetLastPage() + 1)).c_str());
}

void CRecordPages::FillLine(int line) {
    const int row = page_ * kPageRows + line;
    const RecordRow& record = browser_.GetRecords()[static_cast<std::size_t>(row)];
    const std::wstring path = record.GetPath();
    list_->SetItemCheckBox(line);
    list_->SetCheck(line, checked_.contains(row));
    list_->SetItemText(line, 1, std::to_wstring(record.channel).c_str());
    list_->SetItemText(line, 2, Describe(record.start).c_str());
    list_->SetItemText(line, 3, Describe(record.end).c_str());
    list_->SetItemText(line, 4, std::to_wstring(record.kibibytes).c_str());
    list_->SetItemText(line, 5, path.c_str());
    list_->SetToolTipText(line, 5, path.c_str());
    list_->SetItemText(line, 6, GetLangText(GetRecordTypeName(record.type)));
    PaintLine(line, browser_.IsPlaying(row));
}

// Neighbouring groups have different colours.
void CRecordPages::PaintLine(int line, bool plays) {
    const RecordRow& record = browser_.GetRecords()[static_cast<std::size_t>(page_ * kPageRows + line)];
    if (plays)
        list_->SetRowColor(line, 113, 170, 227);
    else if (record.group % 2 == 1)
        list_->SetRowColor(line, 240, 255, 251);
    else
        list_->SetRowColor(line, 230, 243, 255);
}

void CRecordPages::SetHighlight(int row, bool on) {
    const int line = row - page_ * kPageRows;
    if (line >= 0 && line < GetLineCount()) PaintLine(line, on);
}

void CRecordPages::OnBtnDownload() { browser_.DownloadChecked(); }

void CRecordPages::OnBtnPrevPage() {
    if (page_ == 0) return browser_.Tell(GetLangText(L"Already the first page..."));
    ShowPage(page_ - 1);
}

void CRecordPages::OnBtnNextPage() {
    if (page_ == GetLastPage()) return browser_.Tell(GetLangText(L"Already the last page..."));
    ShowPage(page_ + 1);
}

void CRecordPages::edit_FocusOutEvent(unsigned, wchar_t* text) {
    const long page = std::clamp(std::wcstol(text, nullptr, 10) - 1, 0L, static_cast<long>(GetLastPage()));
    if (page != page_) return ShowPage(static_cast<int>(page));
    number_->SetWindowTextW(std::to_wstring(page_ + 1).c_str());
}

// ---- Rows ----

void CRecordPages::OnListItemDblClick(tagNMHDR* header, long*) {
    browser_.PlayRow(page_ * kPageRows + Notice(header).item);
}

void CRecordPages::ListMenu_OnAction(int action, int line) {
    const int row = page_ * kPageRows + line;
    action == kSlicePreview ? browser_.SliceRow(row) : browser_.ShowStart(row);
}

void CRecordPages::OnListItemCheck(tagNMHDR* header, long*) {
    const int row = page_ * kPageRows + Notice(header).subItem;
    if (Notice(header).item)
        checked_.insert(row);
    else
        checked_.erase(row);
}

void CRecordPages::OnListCheckAll(tagNMHDR* header, long*) {
    for (int line = 0; line < GetLineCount(); ++line) {
        if (Notice(header).item)
            checked_.insert(page_ * kPageRows + line);
        else
            checked_.erase(page_ * kPageRows + line);
    }
}
