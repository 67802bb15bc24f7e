#pragma once

#include <functional>

// Has `end` called on this thread, by Qt's loop, when the system or the user wants the program to end: on
// SIGTERM, SIGINT and SIGHUP. It should end soon; some time later the system ends it.
void CallOnEndSignal(std::function<void()> end);
