#pragma once

#include <QString>

// The style sheet of the standard widgets inside the program's windows: scroll bars, headers, menus, tool
// tips, text fields and the boxes in lists.
QString styleSheet();
