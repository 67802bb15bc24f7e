/*
 * A strip of radio buttons sets how many video windows are shown. One table drives it: OnCreate
 * makes a button for each row and keeps it at the row's index, and later steps match row and
 * button by that index. Clicks and requests from the program both end in RADIO_OnClicked, which
 * marks one button and hands its layout to the video windows.
 */
#include "desktop/playback/LayoutBar.h"

#include <algorithm>
#include <iterator>

#include "desktop/base/LangText.h"
#include "desktop/uiframework/KWSkin.h"
#include "desktop/videowindow/KWVideoWindow.h"

namespace {

constexpr ImageRadioBox look(const wchar_t* on, const wchar_t* off) {
    return {on, on, on, off, off, off, on, off};
}

struct Layout {
    int windows;
    LAYOUT_TYPE type;
    unsigned id;
    int top;
    bool isOffered;  // or only chosen for a number of records
    ImageRadioBox skin;
    const wchar_t* toolTip;
};
// Rows must go up in windows, because SelectLayoutForCount takes the first that is large enough.
// Their number must match the seven places of buttons_.
constexpr Layout kLayouts[] = {
    {1, LAYOUT_1, 401, 20, true, look(L"btn_win1check.png", L"btn_win1uncheck.png"), LangKey(L"One Window")},
    {4, LAYOUT_4, 402, 69, true, look(L"btn_win4check.png", L"btn_win4uncheck.png"),
     LangKey(L"Four Windows")},
    {6, LAYOUT_6, 403, 118, true, look(L"btn_win6check.png", L"btn_win6uncheck.png"),
     LangKey(L"Six Windows")},
    {8, LAYOUT_8, 404, 167, true, look(L"btn_win8check.png", L"btn_win8uncheck.png"),
     LangKey(L"Eight Windows")},
    {9, LAYOUT_9, 405, 216, true, look(L"btn_win9check.png", L"btn_win9uncheck.png"),
     LangKey(L"Nine Windows")},
    {13, LAYOUT_13, 406, 314, false, look(L"btn_win13check.png", L"btn_win13uncheck.png"),
     LangKey(L"Thirteen Windows")},
    {16, LAYOUT_16, 407, 265, true, look(L"btn_win16check.png", L"btn_win16uncheck.png"),
     LangKey(L"Sixteen Windows")},
};
constexpr const Layout& kFirst = kLayouts[1];  // as the page begins

}  // namespace

CLayoutBarEventImp::CLayoutBarEventImp(void* parent, CKWVideoWindow& windows)
    : windows_(windows), view_(CreateKWView(this)) {
    view_->SetBackground(L"bg_monitor.png");
    view_->Create(nullptr, L"LayoutBar", KW_STYLE_VISIBLE, {0, 0, 50, 440}, parent, 400);
}

void CLayoutBarEventImp::OnSize(unsigned, int, int height) {
    constexpr int kTop = 20, kStep = 49, kButton = 48;
    // A height of 440 keeps steps of 49 and starts at 20; a height of 240 gives six steps of 40,
    // starting at 0, with buttons 40 high.
    const auto offered = static_cast<int>(std::ranges::count_if(kLayouts, &Layout::isOffered));
    const int step = std::min(kStep, height / offered);
    int top = std::min(kTop, (height - step * offered) / 2);
    for (std::size_t i = 0; i < buttons_.size(); ++i) {
        if (!kLayouts[i].isOffered) continue;
        buttons_[i]->MoveWindow(0, top, 53, std::min(kButton, step));
        top += step;
    }
}

int CLayoutBarEventImp::OnCreate() {
    std::ranges::transform(kLayouts, buttons_.begin(), [this](const Layout& layout) {
        CKWRadioBox* const button = CreateKWRadioBox(this);
        ImageRadioBox skin = layout.skin;
        button->SetSkin(&skin);
        button->SetToolTipText(GetLangText(layout.toolTip));
        button->Create(L"", layout.isOffered ? KW_STYLE_VISIBLE : 0UL, {0, layout.top, 53, layout.top + 48},
                       GetUIWnd(), layout.id);
        // This compares addresses, so the lambda must take its row by reference; a copy would
        // match no row.
        button->SetCheck(&layout == &kFirst);
        return button;
    });
    return 1;
}

// A click on the layout that is on has turned its button off, and turns it on again.
void CLayoutBarEventImp::RADIO_OnClicked(int checked, int id, tagPOINT) {
    for (std::size_t i = 0; i < buttons_.size(); ++i) {
        const bool isChosen = static_cast<int>(kLayouts[i].id) == id;
        buttons_[i]->SetCheck(isChosen);
        if (isChosen && checked) windows_.SetDefaultLayout(kLayouts[i].type, nullptr);
    }
}

// Without force, a layout that already has enough windows stays. Otherwise 5 records get the
// layout of 6, 10 get that of 13, and 17 fall back to that of 4.
void CLayoutBarEventImp::SelectLayoutForCount(int count, bool force) {
    if (count < 1 || (!force && windows_.GetCurrentSubWinCount() >= count)) return;
    const Layout* layout =
        std::ranges::find_if(kLayouts, [count](const Layout& each) { return each.windows >= count; });
    if (layout == std::end(kLayouts)) layout = &kFirst;  // nobody plays so many at once
    // Goes the way of a click, so that the marked button and the layout of the windows change
    // together.
    RADIO_OnClicked(1, static_cast<int>(layout->id), {});
}
