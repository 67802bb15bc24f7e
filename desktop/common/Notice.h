#pragma once

// How the program talks to its user. All texts are shown as they stand: look them up before. GUI thread only.
//
// A notice never holds up the program. Called from a click, what is modal waits until it is closed, and tasks
// go on meanwhile: set the state first, show the notice last and read the state again after it. Called inside
// a task of the GUI loop it returns at once, and opens when that task has ended.

// The notification panel shows one text at a time; a new one takes the place of the old. It closes after this
// time, or stays until the user closes it when that is 0. The first of the two never waits.
void ShowNotification(const wchar_t* text, int milliseconds);
void ShowNotificationModal(const wchar_t* text, int milliseconds);

// The first of them stands at the left and is what Return presses: ask with `cancelOk` before what can't be
// undone.
enum class MessageButtons { ok, okCancel, cancelOk };
// A box with a message: 1 after OK, 2 after Cancel or a close. `parent` is a GetUIWnd() or null. A question
// always waits for its answer, so ask none inside a task.
int ShowMessageDialog(const wchar_t* text, const wchar_t* caption, void* parent,
                      MessageButtons buttons = MessageButtons::ok);

// The program is closing and has hidden its windows: from now on nothing comes up, and questions count as
// cancelled.
void EndNotices();
