#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "desktop/uiframework/KWEditCtrl.h"
#include "desktop/uiframework/KWListCtrl.h"
#include "desktop/uiframework/KWView.h"

class CKWButton;
class CKWStatic;

struct PagedListColumn {
    const wchar_t* title;  // a key
    int width;
    // What it tells of an item, which is also the tool tip. The first column has none: it holds the boxes.
    std::function<std::wstring(std::size_t item)> text = {};
};

struct PagedListColour {
    int red, green, blue;
};

// What the user does with the items of a paged list beside ticking them, and how they look.
class IPagedListEvent {
public:
    virtual ~IPagedListEvent() = default;
    virtual std::optional<PagedListColour> GetItemColour(std::size_t /*item*/) const { return {}; }
    virtual void OnItemDoubleClick(std::size_t /*item*/) {}
    virtual void OnItemMenu(int /*action*/, std::size_t /*item*/) {}
};

// A list whose items the user can tick, a page at a time: only those of the page are ever looked at. What is
// ticked stays ticked on the other pages. Items are known by their places.
//
// The list holds nothing of them but their number. Whoever has the items tells when they are others; a menu
// that is open then closes, so that nobody chooses something for another item than he pointed at.
class CPagedList final : public IKWViewEvent, public IKWEditCtrlEvent, public IKWListCtrlEvent {
public:
    // With 0 items to a page there is one page for all, and nothing to turn it. The sink may be null.
    CPagedList(void* parent, const tagRECT& place, std::vector<PagedListColumn> columns,
               std::size_t pageItems, IPagedListEvent* sink);

    CKWView* GetView() const { return view_; }
    void AddMenuAction(const wchar_t* text, int action) { list_->AddMenuAction(text, action); }
    void HideGrid() { list_->SetShowGrid(0); }
    void KeepTextEnds() { list_->KeepTextEnds(); }
    void SetColumnWidth(int column, int width) { list_->SetColumnWidth(column, width); }

    // The items are others now: shows the first of them.
    void SetItems(std::size_t count, std::set<std::size_t> ticked = {});
    const std::set<std::size_t>& GetTicked() const { return ticked_; }
    void Untick(std::size_t item);

    // What the columns tell of it has changed.
    void RefreshItem(std::size_t item);
    void PaintItem(std::size_t item, PagedListColour colour);

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;
    void edit_FocusOutEvent(unsigned id, wchar_t* text) override;
    void ListMenu_OnAction(int action, int line) override;

    void OnDoubleClick(tagNMHDR* header, long* result);
    void OnCheck(tagNMHDR* header, long* result);
    void OnCheckAll(tagNMHDR* header, long* result);
    void OnPrevious();
    void OnNext();

    std::size_t GetLastPage() const;
    std::size_t GetFirstItem() const { return page_ * pageItems_; }
    std::size_t GetLineCount() const;
    std::optional<int> FindLine(std::size_t item) const;  // if its page is shown
    void ShowPage(std::size_t page);
    void FillLine(int line);
    void Tick(int line, bool on);

    const std::vector<PagedListColumn> columns_;
    const std::size_t pageItems_;
    IPagedListEvent* const sink_;
    std::size_t count_ = 0;
    std::size_t page_ = 0;
    std::set<std::size_t> ticked_;

    CKWListCtrl* list_ = nullptr;
    CKWEditCtrl* number_ = nullptr;  // of the page; null when there is only one
    CKWStatic* pages_ = nullptr;
    CKWButton* previous_ = nullptr;
    CKWButton* next_ = nullptr;
    CKWView* const view_;
};
