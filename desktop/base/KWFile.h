#pragma once

#include <cstdint>

#include "platform/file.h"

namespace KW_SOFT_BASE {

// platform::File for callers that go by numbers, and a few helpers for files and folders. One thread at a
// time uses the object. Paths are UTF-8; results are 1 or 0 unless something else is said.
class CKWFile {
public:
    // `access` and `disposition` are the numbers of platform::Access and platform::Disposition. Files are
    // always shared, and there are no attributes. A file that was open stays open when this fails.
    int KWCreateFile(const char* path, unsigned int access, unsigned int shareMode, unsigned int disposition,
                     unsigned int flagsAndAttributes);
    int Close();
    bool IsInvalid() const { return !file_.isOpen(); }

    // Bytes moved, 0 on failure.
    unsigned int Read(void* buffer, unsigned int byteCount);
    unsigned int Write(const void* buffer, unsigned int byteCount);
    // The method is 0 from the beginning, 1 from here, 2 from the end, which counts back: 10 is ten bytes
    // before it.
    int Seek(std::int64_t distance, unsigned int method);
    // Mind the order of the two.
    int GetSize(std::uint32_t* high, std::uint32_t* low);

    static int DeleteFile(const char* path);
    // The bytes that this user may still write. They stay as they are when the system doesn't tell.
    static int GetDiskFreeSpace(const char* folder, std::uint64_t* bytes);
    // 0, or -1 when there is nothing at this path.
    static int Stat(const char* path, platform::FileStatus* status);
    // Removes the folder with all that is in it. Links are removed, never followed: what they point to stays.
    // 0 when there is no such folder; what can't be removed is left without a word.
    static int RemoveDirectoryTree(const char* folder);

private:
    platform::File file_;
};

}  // namespace KW_SOFT_BASE
