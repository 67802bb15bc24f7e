#pragma once

#include <string>

// The program's folder, with a '/' at its end. It holds all that the program loads and keeps.
std::wstring GetProgramFolder();

// Makes a folder with all that are missing above it: 0 when it is there in the end. A path that doesn't begin
// with '/' is not made.
int MakePathDirectories(const std::wstring& path);

// The folder as an absolute path without "." and "..", with a '/' at its end. A relative one is taken from
// the current folder, which is the program's.
std::wstring NormalizeFolderPath(const std::wstring& path);
