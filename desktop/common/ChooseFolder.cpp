#include "desktop/common/ChooseFolder.h"

#include <iterator>

#include "desktop/base/LangText.h"
#include "desktop/common/Notice.h"
#include "desktop/uiframework/KWEditCtrl.h"
#include "desktop/uiframework/KWFramework.h"

std::wstring ChooseFolder(const CKWEditCtrl& field, const wchar_t* caption, void* owner) {
    constexpr std::size_t kTooLong = 200;
    wchar_t start[kTooLong + 57] = {};
    field.GetWindowTextW(start, static_cast<int>(std::size(start)));
    KWFileDialogResult chosen;
    if (!ShowKWFileDialog(&chosen, KW_CHOOSE_FOLDER, start, nullptr, owner)) return {};
    if (chosen.path.size() >= kTooLong) {
        ShowMessageDialog(GetLangText(L"The path is too long. Please select again!"), caption, owner);
        return {};
    }
    if (!chosen.path.ends_with(L'/')) chosen.path += L'/';
    return chosen.path;
}
