#pragma once

#include <functional>
#include <string>

#include "desktop/vexomodule/VexoModule.h"

// Saves a picture on ML_EXPORT: a folder that hangs holds up no player. Under this name, or the next free
// one, as exports do. A date with which the name begins ("20240315090000_17.jpg") becomes the picture's own:
// play has gone on since the name was chosen, by seconds where it is fast.
//
// `answer` is called on that loop, with 1 when the file has reached its disk. It comes, too, when there is no
// picture.
void SaveSnapshot(std::wstring path, VEXO_MODULE::SNAPSHOT picture, std::function<void(int result)> answer);
