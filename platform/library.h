#pragma once

#include <string>

// Libraries that are looked for while the program runs. Each stands in the folder of the library or program
// that wants it.

namespace platform {

// The folder of the library or program that this address lies in, with a '/' at its end. Null stands for the
// program.
std::string moduleFolder(const void* address);

// Companion libraries are called by one name everywhere; here "/opt/x/Kestrine.dll" is the file
// /opt/x/libKestrine.so.
std::string libraryFile(const std::string& path);

// By full path. Null when there is no such file, when it is no library or when it lacks something.
void* loadLibrary(const std::string& file);
// Null when the library has no function of this name.
void* findFunction(void* library, const char* name);
bool freeLibrary(void* library);

}  // namespace platform
