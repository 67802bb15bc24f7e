/*
 * Shows the common settings and writes each change straight into CAppConfig, with no step to
 * confirm it. The tables in Settings link control ids, control members and configuration members;
 * OnCreate fills the controls from them and the event handlers look up the sender in them. A
 * folder typed by hand is tidied, checked and created before it is stored, while one chosen by
 * browsing is stored as it comes. Saving the configuration to disk isn't done here.
 */
#include "desktop/main/settings/CommonPage.h"

#include <algorithm>
#include <memory>

#include "desktop/base/AppConfig.h"
#include "desktop/base/ExportFormats.h"
#include "desktop/base/FolderPath.h"
#include "desktop/base/LangText.h"
#include "desktop/common/RunBeside.h"
#include "desktop/main/settings/SettingsLook.h"

namespace {

enum : int {
    kSnapshots = 700,
    kVideos = 701,
    kBrowseSnapshots = 702,
    kBrowseVideos = 703,
    kFormat = 706,
    kUseVideoPath = 743,
    kRules = 781,
    kAlarms = 782,
    kTracks = 783,
    kCleanIndex = 784
};

// Bits of ShowTrace.
enum : int { kRuleLines = 1, kAlarmLines = 2, kTrackLines = 4 };

}  // namespace

// A control needs a row here as well as one in OnCreate, or its changes are ignored.
struct CCommonPage::Settings {
    struct Folder {
        int id, browse;  // the field, and the button beside it
        // Pointers to members let one constant table serve for the page and for the configuration,
        // whichever objects they are applied to.
        CKWEditCtrl* CCommonPage::*field;
        std::wstring CAppConfig::*value;
    };
    // Ties a control to a setting of type Value. The control type differs between the tables,
    // since each kind has its own call to show a value.
    template <typename Control, typename Value>
    struct Row {
        int id;
        Control* CCommonPage::*control;
        Value CAppConfig::*value;
    };
    static constexpr Folder kFolders[] = {
        {kSnapshots, kBrowseSnapshots, &CCommonPage::snapshots_, &CAppConfig::SnapPath},
        {kVideos, kBrowseVideos, &CCommonPage::videos_, &CAppConfig::VideoPath}};
    static constexpr Row<CKWComboBox, int> kLists[] = {
        {kFormat, &CCommonPage::format_, &CAppConfig::VideoFormat}};
    static constexpr Row<CKWCheckBox, bool> kTicks[] = {
        {kUseVideoPath, &CCommonPage::useVideoPath_, &CAppConfig::UseVideoPath}};
    // The three line switches are missing here on purpose of the lookup: their ids match no row,
    // so they never change ShowTrace.
    static constexpr Row<CKWRadioBox, bool> kSwitches[] = {
        {kCleanIndex, &CCommonPage::cleanIndex_, &CAppConfig::CleanIndex}};

    // Takes over what a control says.
    template <typename Rows, typename Value>
    static void Set(const Rows& rows, int id, Value value) {
        // An id without a row falls through and changes nothing.
        for (const auto& row : rows)
            if (row.id == id) CAppConfig::GetInstance()->*row.value = value;
    }
};

CCommonPage::CCommonPage(void* parent) : view_(CreateKWView(this)) {
    view_->Create(nullptr, L"Common", 0, {0, 0, kPageWidth, kHeight}, parent, 0);
}

int CCommonPage::OnCreate() {
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    constexpr KWControlLook white{.textColour = 0xFFFFFF};
    constexpr KWControlLook unknown{
        .toolTip = L"How recorders write these lines is documented nowhere, so they can't be shown.",
        .textColour = 0x808080,
        .textAlign = 0x24};
    constexpr ImageCheckBox kTick{{L"Select_UnableCheck.png", L"Select_UnableCheck.png",
                                   L"Select_UnableCheck.png", L"Select_Unable.png", L"Select_Unable.png",
                                   L"Select_Unable.png"}};
    using Self = CCommonPage;
    static constexpr KWControlRow controls[] = {
        SettingsHeader(LangKey(L"        Snapshot Location"), 24),
        KWRow<&Self::snapshots_>(kSnapshots, {65, 94, 415, 118}, shown, L"", L"bg_edit.png"),
        KWRow<&Self::browseSnapshots_>(kBrowseSnapshots, {425, 92, 495, 120}, shown, L"Browse", kBrowse,
                                       white),
        SettingsHeader(LangKey(L"        Video Path"), 148),
        KWRow<&Self::useVideoPath_>(kUseVideoPath, {43, 222, 58, 237}, shown, L"", kTick,
                                    {.toolTip = L"Save records here without asking"}),
        KWRow<&Self::videos_>(kVideos, {65, 218, 415, 242}, shown, L"", L"bg_edit.png"),
        KWRow<&Self::browseVideos_>(kBrowseVideos, {425, 216, 495, 244}, shown, L"Browse", kBrowse, white),
        SettingsHeader(LangKey(L"        Video Format"), 274),
        KWRow<&Self::format_>(kFormat, {65, 344, 185, 368}, shown, L"", kWideBox),
        SettingsHeader(LangKey(L"        Intelligent Track"), 398),
        KWRow<&Self::rules_>(kRules, {65, 468, 165, 483}, shown, L"Rule Line", kSwitch, unknown),
        KWRow<&Self::alarms_>(kAlarms, {265, 468, 365, 483}, shown, L"Alarm Line", kSwitch, unknown),
        KWRow<&Self::tracks_>(kTracks, {465, 468, 565, 483}, shown, L"Track Line", kSwitch, unknown),
        SettingsHeader(LangKey(L"        Clean Cache"), 513),
        KWRow<&Self::cleanIndex_>(kCleanIndex, {65, 583, 200, 599}, shown, L"Clean Index Files", kSwitch,
                                  kBesideBox)};
    // Fills the member pointers, so all that follows in this method depends on it.
    CreateKWControls(*this, GetUIWnd(), controls);

    const CAppConfig& config = *CAppConfig::GetInstance();
    // The names go in before a choice is set below. Their order matters, because VideoFormat is
    // stored as an index into this list.
    for (const auto& format : VEXO_MODULE::kExportFormats) format_->AddString(format.name);
    for (const auto& row : Settings::kFolders)
        (this->*row.field)->SetWindowTextW((config.*row.value).c_str());
    for (const auto& row : Settings::kLists) (this->*row.control)->SetCurSel(config.*row.value);
    for (const auto& row : Settings::kTicks) (this->*row.control)->SetCheck(config.*row.value);
    for (const auto& row : Settings::kSwitches) (this->*row.control)->SetCheck(config.*row.value);
    // Each switch shows one bit. With ShowTrace at 5, the rule and track lines are on and the
    // alarm lines are off.
    rules_->SetCheck(config.ShowTrace & kRuleLines);
    alarms_->SetCheck(config.ShowTrace & kAlarmLines);
    tracks_->SetCheck(config.ShowTrace & kTrackLines);
    // Disabled, they only show the stored bits.
    for (CKWRadioBox* const lines : {rules_, alarms_, tracks_}) lines->EnableWindow(0);
    return 1;
}

// A folder was typed. The field always shows the stored one afterwards, before anything is told: a message
// takes the focus away once more.
void CCommonPage::edit_FocusOutEvent(unsigned id, wchar_t* text) {
    constexpr std::size_t kTooLong = 200;
    // Other edit fields have no row and are ignored.
    const auto row = std::ranges::find(Settings::kFolders, static_cast<int>(id), &Settings::Folder::id);
    if (row == std::end(Settings::kFolders)) return;
    std::wstring& stored = CAppConfig::GetInstance()->*row->value;
    std::wstring typed = text;
    // Folders are kept with forward slashes and one at the end, so "snaps\july" becomes
    // "snaps/july/". An empty text stays empty, or it would turn into the root folder.
    std::ranges::replace(typed, L'\\', L'/');
    if (!typed.empty() && !typed.ends_with(L'/')) typed += L'/';

    const wchar_t* refusal = nullptr;
    // Measures the text as typed, before a slash was added: 199 characters pass and 200 are
    // refused.
    if (std::wstring_view(text).size() >= kTooLong) {
        refusal = LangKey(L"The path is too long. Please select again!");
    } else if (typed.empty()) {
        refusal = LangKey(L"The path can not be empty!");
    } else if (typed.starts_with(L'~')) {
        refusal = LangKey(L"The path is invalid");  // a shell would know whose folder is meant
    } else if (typed != stored) {
        // Reached only if the text differs from the stored folder, so leaving the field unchanged
        // touches no disk.
        typed = NormalizeFolderPath(typed);
        // Shared with the task, which also has its own copy of the path, so both stay valid even
        // if the task outlives this call.
        const auto isFolder = std::make_shared<bool>(false);
        const bool isKnown = RunBeside([=] { *isFolder = MakePathDirectories(typed) == 0; }, GetUIWnd());
        // Three outcomes: a folder that exists or could be made is stored, a known failure is
        // refused, and if the result isn't known the old folder stays without a message.
        if (*isFolder)
            stored = typed;
        else if (isKnown)
            refusal = LangKey(L"The path is invalid");
    }
    (this->*row->field)->SetWindowTextW(stored.c_str());
    // Told last, when the field already shows the stored folder. If the message takes the focus
    // and brings this handler back, it finds text equal to the stored one and ends without a
    // second message.
    if (refusal) TellAboutSetting(refusal, GetUIWnd());
}

void CCommonPage::BTN_OnClicked(int id) {
    // Here the id is that of the button, so the search goes by browse and not by the id of the
    // field.
    const auto row = std::ranges::find(Settings::kFolders, id, &Settings::Folder::browse);
    if (row == std::end(Settings::kFolders)) return;
    CKWEditCtrl& field = *(this->*row->field);
    const std::wstring chosen = BrowseForFolder(field, GetUIWnd());
    // Nothing was chosen, so the setting and the field stay as they are.
    if (chosen.empty()) return;
    // The setting is updated before the field, so a later loss of focus finds the two equal.
    CAppConfig::GetInstance()->*row->value = chosen;
    field.SetWindowTextW(chosen.c_str());
}

// The index is stored as it is and matches the order in which OnCreate added the formats.
void CCommonPage::SelectChanged(int id, int index) { Settings::Set(Settings::kLists, id, index); }
void CCommonPage::Check_OnCheckStateChanged(int id, int checked) {
    Settings::Set(Settings::kTicks, id, checked != 0);
}
// Only the switch for the index files has a row, so a click on it is the only one stored.
void CCommonPage::RADIO_OnClicked(int checked, int id, tagPOINT) {
    Settings::Set(Settings::kSwitches, id, checked != 0);
}
