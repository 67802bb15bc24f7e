#pragma once

#include "platform/window.h"

namespace platform {

// The X11 window with this id on the server that DISPLAY names, whoever made it. Null when there is none. The
// process has one connection for all of them, beside those of its toolkits.
//
// post() sends a client message of type "VEXO_MESSAGE" with five 32-bit values: the message, then `first` and
// `second`, each with its low half first. It reaches the program that made the window.
std::shared_ptr<Window> findX11Window(WindowHandle handle);

}  // namespace platform
