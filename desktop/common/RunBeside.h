#pragma once

#include <functional>
#include <string>

// Does something that may take long, such as asking a folder on a slow disk, while the program goes on. It
// returns when that is done. After a moment the user sees what is waited for, and can give up: it is false
// then, and also when the program is closing. The work goes on without anybody, so it must own what it uses.
//
// For clicks only: other windows take no clicks meanwhile, but tasks go on. `owner` is a GetUIWnd() or null.
bool RunBeside(std::function<void()> work, void* owner);
