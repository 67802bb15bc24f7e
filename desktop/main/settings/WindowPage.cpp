/*
 * Lets the user choose how many windows play together and which channel each one shows, with a
 * preview behind the names and boxes. ShowLayout is the centre: it sets the preview, makes missing
 * pairs of name and box, places them and loads their channels from CAppConfig. The choices live in
 * the boxes until Apply checks them and writes them back. OnCreate has to show a layout first,
 * because Apply relies on there being a box for every window of the current one.
 */
#include "desktop/main/settings/WindowPage.h"

#include <QWidget>
#include <algorithm>
#include <cwchar>
#include <iterator>
#include <set>
#include <string>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/main/settings/SettingsLook.h"

namespace {

// The channel boxes take the ids from kFirstChannel upwards, 725 to 740 for sixteen windows, and
// edit_FocusOutEvent subtracts it to find the window again. New ids must stay out of that range.
constexpr int kLayout = 723, kPreview = 724, kFirstChannel = 725;
constexpr int kChannels = 1024;

// The position of an entry in kLayouts is also its index in the layout list, as OnCreate adds the
// names in this order. The count is what gets stored, and it is the key of the channels too, so it
// must differ between entries. Places that a smaller layout doesn't list are zero.
struct Layout {
    int count;
    LAYOUT_TYPE type;
    const wchar_t* name;
    tagPOINT places[16];  // of the name in each window; its channel stands beside it
};
constexpr Layout kLayouts[] = {
    {1, LAYOUT_1, LangKey(L"One Window"), {{347, 286}}},
    {4, LAYOUT_4, LangKey(L"Four Windows"), {{134, 167}, {559, 167}, {134, 405}, {559, 405}}},
    {6,
     LAYOUT_6,
     LangKey(L"Six Windows"),
     {{205, 206}, {630, 127}, {630, 286}, {63, 444}, {347, 444}, {630, 444}}},
    {8,
     LAYOUT_8,
     LangKey(L"Eight Windows"),
     {{240, 226}, {665, 107}, {665, 226}, {665, 345}, {28, 464}, {240, 464}, {453, 464}, {665, 464}}},
    {9,
     LAYOUT_9,
     LangKey(L"Nine Windows"),
     {{63, 127},
      {347, 127},
      {630, 127},
      {63, 286},
      {347, 286},
      {630, 286},
      {63, 444},
      {347, 444},
      {630, 444}}},
    {16,
     LAYOUT_16,
     LangKey(L"Sixteen Windows"),
     {{28, 107},
      {240, 107},
      {453, 107},
      {665, 107},
      {28, 226},
      {240, 226},
      {453, 226},
      {665, 226},
      {28, 345},
      {240, 345},
      {453, 345},
      {665, 345},
      {28, 464},
      {240, 464},
      {453, 464},
      {665, 464}}},
};
constexpr const wchar_t* kNames[] = {
    LangKey(L"Win1-Channel"),  LangKey(L"Win2-Channel"),  LangKey(L"Win3-Channel"),
    LangKey(L"Win4-Channel"),  LangKey(L"Win5-Channel"),  LangKey(L"Win6-Channel"),
    LangKey(L"Win7-Channel"),  LangKey(L"Win8-Channel"),  LangKey(L"Win9-Channel"),
    LangKey(L"Win10-Channel"), LangKey(L"Win11-Channel"), LangKey(L"Win12-Channel"),
    LangKey(L"Win13-Channel"), LangKey(L"Win14-Channel"), LangKey(L"Win15-Channel"),
    LangKey(L"Win16-Channel")};

constexpr ImageComboBoxStyle kNarrowBox{
    L"Btn/ComboBox_Width96.png", L"0,0,96,24", L"0,0,96,24", L"0,72,96,24", L"0,48,96,24", L"0,24,96,24"};
// As the headers of the other pages, in the middle.
constexpr KWControlLook kName{.textColour = 0, .textAlign = 0x25, .background = 0xD5D0CD, .bold = true};

// Text without a leading number gives 0, "12ab" gives 12 and "-5" gives 0. The upper limit keeps a
// very long number within an int while it is still well above kChannels, so it is recognised as
// too large.
int toNumber(const std::wstring& text) {
    return static_cast<int>(std::clamp(std::wcstol(text.c_str(), nullptr, 10), 0l, 99'999l));
}

}  // namespace

CWindowPage::CWindowPage(void* parent) : view_(CreateKWView(this)) {
    view_->Create(nullptr, L"Window", 0, {0, 0, kPageWidth, kHeight}, parent, 0);
}

int CWindowPage::OnCreate() {
    static constexpr KWControlRow controls[] = {
        KWRow<CKWStatic>(-1, {20, 14, 80, 38}, KW_STYLE_VISIBLE, L"Windows", {}, kName),
        KWRow<&CWindowPage::layout_>(kLayout, {90, 14, 210, 38}, KW_STYLE_VISIBLE, L"", kWideBox),
        KWRow<CKWStatic>(-1, {230, 14, 878, 38}, KW_STYLE_VISIBLE, L"Synchronous play uses this layout.", {},
                         kBesideBox)};
    CreateKWControls(*this, GetUIWnd(), controls);
    for (const Layout& layout : kLayouts) layout_->AddString(GetLangText(layout.name));

    ImageVideoWindowStyle skin;
    skin.buttonSize = L"20,20";
    skin.windowColour = L"ffffff";
    skin.background = skin.joinedColour = L"000000";
    skin.hoverColour = L"fa0000";
    skin.joinedHoverColour = L"00fa00";
    skin.focusColour = L"4891dc";
    skin.splitterWidth = skin.splitterDash = L"3";
    preview_ = CreateKWVideoWindow(VIDEOWINDOW_PLAY, this, 4, 4);
    preview_->SetSkin(&skin);
    preview_->CancelZoom(1);
    preview_->Create(L"VideoWindow", {20, 48, kPageWidth - 30, kHeight - 30}, GetUIWnd(), kPreview);
    preview_->EableSubWinExchange(0);
    preview_->SetFrameZoomMode(1);
    // It only shows where the windows are, and must not keep the wheel from the page.
    dynamic_cast<QWidget&>(*preview_).setAttribute(Qt::WA_TransparentForMouseEvents);

    // A stored "9" finds the fifth entry, index 4. A count that no layout has, or text that is no
    // number, falls back to one window.
    const int count = toNumber(CAppConfig::GetInstance()->windowNum);
    const auto* const stored = std::ranges::find(kLayouts, count, &Layout::count);
    const int index = stored == std::end(kLayouts) ? 0 : static_cast<int>(stored - kLayouts);
    layout_->SetCurSel(index);  // shows it when it is another one than the first
    if (index == 0) ShowLayout(0);
    return 1;
}

void CWindowPage::SelectChanged(int id, int index) {
    // A negative index means that nothing is selected, and would reach outside kLayouts.
    if (id == kLayout && index >= 0) ShowLayout(index);
}

// Pairs are added when a layout needs more of them and are hidden, not destroyed, when it needs
// fewer. Going from sixteen windows to four keeps sixteen pairs and hides the last twelve.
void CWindowPage::ShowLayout(int index) {
    const Layout& layout = kLayouts[index];
    preview_->SetDefaultLayout(layout.type, nullptr);
    while (std::ssize(windows_) < layout.count) AddWindow();
    for (int i = 0; i < std::ssize(windows_); ++i) {
        const auto& [name, channel] = windows_[static_cast<std::size_t>(i)];
        // For pairs beyond the count this is {0, 0}, which does no harm to the picture as they are
        // hidden below.
        const tagPOINT at = layout.places[i];
        name->MoveWindow(at.x, at.y, 100, 24);
        channel->MoveWindow(at.x + 105, at.y, 96, 24);
        name->ShowWindow(i < layout.count);
        channel->ShowWindow(i < layout.count);
    }
    // Each count has its own stored channels, so those of the new layout replace what the boxes
    // showed. Choices that Apply has not stored yet are lost where a stored channel exists.
    LoadChannels(layout.count);
}

void CWindowPage::AddWindow() {
    // Taken before the pair is appended, so it is the index of the new one: it picks the name and
    // the id. kNames limits the pairs to sixteen, as many as the largest layout has.
    const auto index = static_cast<unsigned>(windows_.size());
    CKWStatic* const name = KWRowMaker<CKWStatic>::make(
        KWRow<CKWStatic>(-1, {0, 0, 100, 24}, 0, kNames[index], {}, kName), this, GetUIWnd());
    CKWComboBox* const channel = CreateKWComboBox(this);
    ImageComboBoxStyle skin = kNarrowBox;
    channel->SetSkin(&skin);
    channel->Create(0, {0, 0, 96, 24}, GetUIWnd(), kFirstChannel + index);
    // Channel n ends up at index n - 1; the code that reads or sets a box converts between the
    // two.
    for (int number = 1; number <= kChannels; ++number) channel->AddString(std::to_wstring(number).c_str());
    channel->SetComboxEditable(true);
    windows_.push_back({name, channel});
}

void CWindowPage::LoadChannels(int count) {
    const std::vector<std::wstring>& channels = CAppConfig::GetInstance()->windowChannels[count];
    // The stored list may be shorter or longer than the layout. With three channels stored for
    // four windows, three boxes are set and the fourth keeps its selection.
    const auto known = std::min({channels.size(), static_cast<std::size_t>(count), windows_.size()});
    for (std::size_t i = 0; i < known; ++i) windows_[i].channel->SetCurSel(toNumber(channels[i]) - 1);
}

// A channel was typed.
void CWindowPage::edit_FocusOutEvent(unsigned id, wchar_t* text) {
    // "1024" selects index 1023. "0", "1025" and "abc" fall outside the range and select index 0,
    // which is channel 1, before the user is told.
    const int typed = toNumber(text);
    const bool exists = typed >= 1 && typed <= kChannels;
    windows_.at(id - kFirstChannel).channel->SetCurSel(exists ? typed - 1 : 0);
    if (!exists)
        TellAboutSetting(LangKey(L"the input value of channel is more than 1024,it will be changed to 1..."),
                         GetUIWnd());
}

bool CWindowPage::Apply() {
    CAppConfig& config = *CAppConfig::GetInstance();
    // With nothing selected the index is negative, and the first layout is taken instead.
    const int count = kLayouts[std::max(layout_->GetCurSel(), 0)].count;
    config.windowNum = std::to_wstring(count);
    std::vector<std::wstring> channels;
    for (int i = 0; i < count; ++i)
        channels.push_back(std::to_wstring(windows_[static_cast<std::size_t>(i)].channel->GetCurSel() + 1));
    // A set holds equal texts once: channels 1, 2, 2, 4 leave three of four, so the sizes differ.
    // The texts can be compared since they all come from to_wstring, without blanks or leading
    // zeros.
    if (std::set(channels.begin(), channels.end()).size() < channels.size()) {
        LoadChannels(count);
        TellAboutSetting(LangKey(L"There are same channel,this change is invalid..."), GetUIWnd());
        return false;
    }
    // This changes the settings in memory; Dlg_Close writes them to the file afterwards.
    config.windowChannels[count] = channels;
    return true;
}
