#include <string>

#include "platform/library.h"

// A library that the tests look for while they run.

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED int companionAnswer() { return 42; }

EXPORTED const char* companionFolder() {
    static const std::string folder = platform::moduleFolder(reinterpret_cast<const void*>(&companionAnswer));
    return folder.c_str();
}
