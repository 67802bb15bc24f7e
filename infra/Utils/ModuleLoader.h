#pragma once

// Optional companion libraries. They stand beside the play library, wherever the program that uses it is, and
// have names like "Kestrine.dll" (platform/library.h tells the file behind it). Whoever binds one keeps it
// for the life of the process. All of these give null or false for what is missing and log nothing: callers
// do.

namespace qzplay {

// Any address inside the play library, told once while it is loaded. 1.
int SetModuleInstance(const void* module);
// Null before SetModuleInstance.
void* LoadModuleLibrary(const char* fileName);

// The same for the demultiplexers, which may live in a library of their own; until told, companions are
// looked for beside the program.
bool SetDllModuleHandle(const void* module);
void* LoadDllFromModuleDir(const char* fileName);

// By full path. Only names that end in ".dll", written so, are companions.
void* LoadDll(const char* path);
void* DllGetProcAddress(void* library, const char* function);
bool DllFree(void* library);

}  // namespace qzplay
