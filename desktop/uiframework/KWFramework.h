#pragma once

#include <cstddef>
#include <string>

#include "desktop/uiframework/types.h"

class QApplication;

// What ties the toolkit to the program's one Qt application, and what the rest of the program asks about it.
// All of it is for the GUI thread, except that any thread may ask for the program's folder.
//
// A program starts in this order: ChooseKWPlatform(), the QApplication, InitKWFramework(),
// BindKWApplication(), LoadKWStyleSheet(GetAppPath() + L"/Style.css"), SetKWSkinPath((GetAppPath() +
// L"/Skin/").c_str()), and then the first window.

// Video is drawn into X11 windows, so the program runs on X11, in a Wayland session through XWayland. A
// platform chosen by the user in QT_QPA_PLATFORM stays. Everything gets as large as on the rest of the
// desktop, in steps of a quarter, unless Qt's environment says how large.
void ChooseKWPlatform();
// Gives standard widgets the program's look, whatever that of the desktop is and becomes: style, colours,
// font and the ring around the focus. From then on labels, tool tips and message boxes show all texts as they
// are, HTML too.
void InitKWFramework();
// Makes the program's folder the current one, because style sheets name their pictures relative to it.
// Relative paths of the command line have to be made absolute before.
void BindKWApplication(QApplication* application);

// The folder of the skin's pictures, with its last '/': names are appended as they are.
void SetKWSkinPath(const wchar_t* folder);
const std::wstring& GetKWSkinPath();
// A file that cannot be read leaves the style sheet as it is.
void LoadKWStyleSheet(std::wstring path);

// Where the texts of the toolkit and of control tables come from: a function that answers the text of a key
// in the user's language. The answer is used at once. Without one every key is its own text.
void SetKWLanguage(const wchar_t* (*textOfKey)(const wchar_t* key));
const wchar_t* KWText(const wchar_t* key);

// The program's folder without a last '/'; empty before BindKWApplication, and the same ever after.
std::wstring GetAppPath();
// The whole path of the running program.
std::wstring GetModuleFilePath();
// The primary screen; right and bottom are the last pixels on it.
void GetScreenRect(tagRECT* rect);
// The text in the system's 8-bit encoding. What does not fit into `capacity` bytes gives an empty text, never
// a part: these are paths.
void Utf8ToLocal8Bit(const char* utf8, char* out, std::size_t capacity = 256);

enum KW_FILE_DIALOG_MODE {
    KW_CHOOSE_FOLDER = 1,
    KW_SAVE_FILE = 2,
};

struct KWFileDialogResult {
    std::wstring path;  // with forward slashes
};

// Asks for a folder, or for a file to write, and waits for the answer; 0 when the user cancels. A file gets
// the suffix of the proposed name, and the user is asked whether it may replace an older one. Without a start
// folder it starts where the last one was chosen, first in the program's folder. The owner is a GetUIWnd().
int ShowKWFileDialog(KWFileDialogResult* result, KW_FILE_DIALOG_MODE mode, const wchar_t* startFolder,
                     const wchar_t* proposedName, void* owner);
