#include "desktop/common/PagedList.h"

#include <algorithm>
#include <cwchar>
#include <utility>

#include "desktop/base/LangText.h"
#include "desktop/common/Notice.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

enum : int { kList = 303, kPrevious = 326, kNext = 327, kNumber = 329 };

const KWListNotice& Notice(const tagNMHDR* header) { return reinterpret_cast<const KWListNotice&>(*header); }

}  // namespace

CPagedList::CPagedList(void* parent, const tagRECT& place, std::vector<PagedListColumn> columns,
                       std::size_t pageItems, IPagedListEvent* sink)
    : columns_(std::move(columns)), pageItems_(pageItems), sink_(sink), view_(CreateKWView(this)) {
    view_->Create(nullptr, L"PagedList", KW_STYLE_VISIBLE, place, parent, 0);
}

const KW_MSGMAP* CPagedList::GetKWMessageMap() const {
    using Self = CPagedList;
    static constexpr KW_MSGMAP map[] = {KWOnNotify<&Self::OnDoubleClick>(KW_LIST_DOUBLE_CLICK, kList),
                                        KWOnNotify<&Self::OnCheck>(KW_LIST_CHECK, kList),
                                        KWOnNotify<&Self::OnCheckAll>(KW_LIST_CHECK_ALL, kList),
                                        KWOnCommand<&Self::OnPrevious>(kPrevious),
                                        KWOnCommand<&Self::OnNext>(kNext),
                                        {}};
    return map;
}

int CPagedList::OnCreate() {
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    constexpr tagRECT anywhere{0, 0, 10, 10};  // OnSize places them
    using Self = CPagedList;
    static constexpr KWControlRow list[] = {
        KWRow<&Self::list_>(kList, anywhere, shown, L"", ListCtrlStyle{})};
    static constexpr KWControlRow pages[] = {
        KWRow<&Self::number_>(kNumber, anywhere, shown, L"", L"Btn/Edt_Browser_125_24.png"),
        KWRow<&Self::pages_>(-1, anywhere, shown, L"", {}, {.textColour = 0x1E1E1E}),
        KWRow<&Self::previous_>(
            kPrevious, anywhere, shown, L"",
            ImageButtonStyle{L"left_nor.png", L"left_hover.png", L"left_press.png", L"left_dis.png"},
            {.toolTip = L"Previous page"}),
        KWRow<&Self::next_>(
            kNext, anywhere, shown, L"",
            ImageButtonStyle{L"right_nor.png", L"right_hover.png", L"right_press.png", L"right_dis.png"},
            {.toolTip = L"Next page"})};
    CreateKWControls(*this, GetUIWnd(), list);
    ImageRadioBox none;
    for (int i = 0; const PagedListColumn& column : columns_) {
        if (i == 0)
            list_->InsertColumnCheck(i, none);
        else
            list_->InsertColumn(i, GetLangText(column.title), 0, -1, -1);
        ++i;
    }
    for (int i = 0; const PagedListColumn& column : columns_) list_->SetColumnWidth(i++, column.width);
    if (pageItems_ == 0) return 1;
    CreateKWControls(*this, GetUIWnd(), pages);
    number_->InputNumberOnly();
    return 1;
}

void CPagedList::OnSize(unsigned, int width, int height) {
    constexpr int kBar = 30, kButton = 40, kRing = 4;  // that shows where the keyboard is, around the list
    const int top = pageItems_ == 0 ? height : height - kBar;
    list_->MoveWindow(0, 0, width, top);
    if (pageItems_ == 0) return;
    number_->MoveWindow(width - 183, top + kRing, 60, 24);
    pages_->MoveWindow(width - 118, top + kRing, 36, 24);
    previous_->MoveWindow(width - 1 - 2 * kButton, top + kRing, kButton, 25);
    next_->MoveWindow(width - 1 - kButton, top + kRing, kButton, 25);
}

// ---- Pages ----

std::size_t CPagedList::GetLastPage() const {
    return pageItems_ == 0 || count_ == 0 ? 0 : (count_ - 1) / pageItems_;
}

std::size_t CPagedList::GetLineCount() const {
    return pageItems_ == 0 ? count_ : std::min(count_ - GetFirstItem(), pageItems_);
}

std::optional<int> CPagedList::FindLine(std::size_t item) const {
    const std::size_t line = item - GetFirstItem();
    if (item < GetFirstItem() || line >= GetLineCount()) return {};
    return static_cast<int>(line);
}

void CPagedList::SetItems(std::size_t count, std::set<std::size_t> ticked) {
    count_ = count;
    ticked_ = std::move(ticked);
    ShowPage(0);
}

void CPagedList::ShowPage(std::size_t page) {
    page_ = page;
    const int lines = static_cast<int>(GetLineCount());
    list_->DeleteAllItems();
    list_->InsertRow(lines);
    for (int line = 0; line < lines; ++line) {
        list_->SetItemCheckBox(line);
        list_->SetCheck(line, ticked_.contains(GetFirstItem() + static_cast<std::size_t>(line)));
        FillLine(line);
    }
    list_->SetAllCheck();
    if (pageItems_ == 0) return;
    number_->SetWindowTextW(std::to_wstring(page_ + 1).c_str());
    pages_->SetStaticText((L"/" + std::to_wstring(GetLastPage() + 1)).c_str());
}

void CPagedList::FillLine(int line) {
    const std::size_t item = GetFirstItem() + static_cast<std::size_t>(line);
    for (int i = 0; const PagedListColumn& column : columns_) {
        if (column.text) {
            const std::wstring text = column.text(item);
            list_->SetItemText(line, i, text.c_str());
            list_->SetToolTipText(line, i, text.c_str());
        }
        ++i;
    }
    const auto colour = sink_ ? sink_->GetItemColour(item) : std::nullopt;
    if (colour) list_->SetRowColor(line, colour->red, colour->green, colour->blue);
}

void CPagedList::RefreshItem(std::size_t item) {
    if (const auto line = FindLine(item)) FillLine(*line);
}

void CPagedList::PaintItem(std::size_t item, PagedListColour colour) {
    if (const auto line = FindLine(item)) list_->SetRowColor(*line, colour.red, colour.green, colour.blue);
}

void CPagedList::OnPrevious() {
    if (page_ == 0) return ShowNotificationModal(GetLangText(L"Already the first page..."), 0);
    ShowPage(page_ - 1);
}

void CPagedList::OnNext() {
    if (page_ == GetLastPage()) return ShowNotificationModal(GetLangText(L"Already the last page..."), 0);
    ShowPage(page_ + 1);
}

void CPagedList::edit_FocusOutEvent(unsigned, wchar_t* text) {
    if (!GetUIWnd()) return;  // the window is going
    const long last = static_cast<long>(GetLastPage());
    const auto page = static_cast<std::size_t>(std::clamp(std::wcstol(text, nullptr, 10) - 1, 0L, last));
    if (page != page_) return ShowPage(page);
    number_->SetWindowTextW(std::to_wstring(page_ + 1).c_str());
}

// ---- Items ----

void CPagedList::OnDoubleClick(tagNMHDR* header, long*) {
    if (sink_) sink_->OnItemDoubleClick(GetFirstItem() + static_cast<std::size_t>(Notice(header).item));
}

void CPagedList::ListMenu_OnAction(int action, int line) {
    if (sink_) sink_->OnItemMenu(action, GetFirstItem() + static_cast<std::size_t>(line));
}

void CPagedList::Tick(int line, bool on) {
    const std::size_t item = GetFirstItem() + static_cast<std::size_t>(line);
    if (on)
        ticked_.insert(item);
    else
        ticked_.erase(item);
}

void CPagedList::Untick(std::size_t item) {
    ticked_.erase(item);
    const auto line = FindLine(item);
    if (!line) return;
    list_->SetCheck(*line, 0);
    list_->SetAllCheck();
}

void CPagedList::OnCheck(tagNMHDR* header, long*) { Tick(Notice(header).subItem, Notice(header).item != 0); }

void CPagedList::OnCheckAll(tagNMHDR* header, long*) {
    for (int line = 0; line < static_cast<int>(GetLineCount()); ++line) Tick(line, Notice(header).item != 0);
}
