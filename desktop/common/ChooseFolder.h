#pragma once

#include <string>

class CKWEditCtrl;

// Lets the user choose another folder than the one in the field. It ends with '/'. Empty when they don't, and
// when its path is too long, which a message with this caption tells them. The owner is a GetUIWnd().
std::wstring ChooseFolder(const CKWEditCtrl& field, const wchar_t* caption, void* owner);
