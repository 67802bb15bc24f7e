#pragma once

// From here on a crash of any thread ends the program with exit code 1. It leaves a text beside the program,
// "<program>.dmp", with the way to the place (for addr2line) and the loaded libraries; where that folder is
// closed to the user it lies with the logs. Only they may read it. A crash meanwhile ends the program
// with 23.
void InstallCrashHandler();
