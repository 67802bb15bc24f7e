#pragma once

#include <cstdint>
#include <functional>
#include <string>

// What a folder is worth as the target of files, tried out before long work begins. Limits and messages are
// the caller's.
struct TargetFolder {
    bool isWritable = false;
    bool keepsProbe = false;               // the file that tried it out can't be removed
    std::uint64_t freeBytes = UINT64_MAX;  // this is also what a folder has that doesn't tell
};

// Makes the folder with all that are missing above it, and a file of a new name in it for a moment. The GUI
// thread must not wait for that: the folder may be slow.
TargetFolder TryTargetFolder(const std::wstring& folder);

// Tells the user what is wrong with a folder that was tried. With fewer free bytes than these he is told the
// refusal.
bool CanWriteInto(const std::wstring& folder, const TargetFolder& tried, std::uint64_t bytes,
                  const wchar_t* refusal, const std::function<void(const wchar_t* text)>& tell);
