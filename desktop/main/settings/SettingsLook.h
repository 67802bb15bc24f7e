#pragma once

#include <string>

#include "desktop/uiframework/KWControlTable.h"

// What the pages of the settings have in common. A page has its controls in a table and stores each change in
// CAppConfig at once, where the program reads it.

constexpr int kPageWidth = 898;  // the dialog scrolls pages that are higher than its room for them

// A bar across the page. The eight blanks before some keys belong to them.
constexpr KWControlRow SettingsHeader(const wchar_t* key, int top) {
    return KWRow<CKWStatic>(-1, {20, top, 878, top + 40}, KW_STYLE_VISIBLE, key, {},
                            {.textColour = 0, .textAlign = 0x24, .background = 0xD5D0CD, .bold = true});
}

// Switches and choices; each stands for itself.
constexpr ImageRadioBox kSwitch{
    L"Select_UnableCheck.png", L"Select_UnableCheck.png", L"Select_UnableCheck.png", L"Select_Unable.png",
    L"Select_Unable.png",      L"Select_Unable.png",      L"Dis_UnableCheck.png",    L"Dis_Unable.png"};
constexpr KWControlLook kBesideBox{.textAlign = 0x24};
constexpr ImageButtonStyle kBrowse{L"btn_commonnor.png", L"btn_commonnor.png", L"btn_commondown.png"};
constexpr ImageComboBoxStyle kWideBox{L"Btn/ComboBox_Width120.png",
                                      L"0,0,120,24",
                                      L"0,0,120,24",
                                      L"0,72,120,24",
                                      L"0,48,120,24",
                                      L"0,24,120,24"};

// `key` is that of the text.
void TellAboutSetting(const wchar_t* key, void* owner);

// Lets the user choose another folder than the one in the field. Empty when they don't, or when it is
// refused; `refused` is a character that the path must not hold.
std::wstring BrowseForFolder(const CKWEditCtrl& field, void* owner, wchar_t refused = 0);
