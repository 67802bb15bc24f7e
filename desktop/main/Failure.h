#pragma once

#include <functional>

// A message of the system's own look, for when the program's windows can't be relied on.
void ShowSystemMessageBox(const wchar_t* text, const wchar_t* caption);

// 0, or 1 when the call threw something: the user is told then, and standard error, too.
int RunGuarded(const std::function<void()>& call);
