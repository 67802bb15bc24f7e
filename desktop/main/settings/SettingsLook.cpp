#include "desktop/main/settings/SettingsLook.h"

#include "desktop/base/LangText.h"
#include "desktop/common/Notice.h"

void TellAboutSetting(const wchar_t* key, void* owner) {
    ShowMessageDialog(GetLangText(key), GetLangText(L"Notification"), owner);
}

std::wstring BrowseForFolder(const CKWEditCtrl& field, void* owner, wchar_t refused) {
    constexpr std::size_t kTooLong = 200;
    wchar_t start[257] = {};
    field.GetWindowTextW(start, 257);
    KWFileDialogResult chosen;
    if (!ShowKWFileDialog(&chosen, KW_CHOOSE_FOLDER, start, nullptr, owner)) return {};
    if (chosen.path.size() >= kTooLong)
        return TellAboutSetting(LangKey(L"The path is too long. Please select again!"), owner), L"";
    if (refused && chosen.path.find(refused) != chosen.path.npos)
        return TellAboutSetting(LangKey(L"Can't have a # in the path. Please select again!"), owner), L"";
    if (!chosen.path.ends_with(L'/')) chosen.path += L'/';
    return chosen.path;
}
