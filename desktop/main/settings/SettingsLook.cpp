/*
 * Shows the notices of the settings pages and asks for folders on their behalf.
 */
#include "desktop/main/settings/SettingsLook.h"

#include "desktop/base/LangText.h"
#include "desktop/common/ChooseFolder.h"
#include "desktop/common/Notice.h"

void TellAboutSetting(const wchar_t* key, void* owner) {
    ShowMessageDialog(GetLangText(key), GetLangText(L"Notification"), owner);
}

std::wstring BrowseForFolder(const CKWEditCtrl& field, void* owner, wchar_t refused) {
    const std::wstring chosen = ChooseFolder(field, GetLangText(L"Notification"), owner);
    // The default of 0 skips the check. An empty choice passes too, as no character is found in
    // it, so cancelling brings no notice.
    if (refused == 0 || chosen.find(refused) == chosen.npos) return chosen;
    TellAboutSetting(LangKey(L"Can't have a # in the path. Please select again!"), owner);
    return {};
}
