#pragma once

#include <cstdint>

#include "platform/file.h"

namespace qzplay {

// platform::File for callers that go by numbers. One thread at a time uses the object.
class CKWFile {
public:
    virtual ~CKWFile() = default;

    // `access` and `disposition` are the numbers of platform::Access and platform::Disposition. Files are
    // always shared, and there are no attributes. 0 on failure, which is logged; a file that was open then
    // stays open.
    int KWCreateFile(const char* path, unsigned int access, unsigned int shareMode, unsigned int disposition,
                     unsigned int flagsAndAttributes);
    // -1 when nothing is open.
    int Close();
    int IsInvalid() const { return !file_.isOpen(); }

    // Bytes moved; 0 is the end of the file or trouble, and LastError tells which.
    int Write(const void* buffer, int bytes);
    int Read(void* buffer, int bytes);
    // An errno value, 0 when the last call on the file succeeded.
    int LastError() const { return file_.error(); }

    // Always 1. The method is 0 from the beginning, 1 from here, 2 from the end, which counts back: 10 is ten
    // bytes before it.
    int Seek(std::int64_t distance, unsigned int method);
    // Moves to the end of the file and stays there. 0 when the length can't be told.
    int GetFileLength(std::uint32_t* high, std::uint32_t* low);

private:
    platform::File file_;
};

// One folder; 0 when it can't be made, also when it is there already.
int KWCreateDirectory(const char* path);
// 0, or -1 when there is nothing at this path.
int KWStat(const char* path, platform::FileStatus* status);
// 1 when the path may be used so: 0 exists, 2 write, 4 read, 6 both.
int KWAccess(const char* path, int mode);

// Makes every folder that a file needs: what follows the last separator counts as the file's name, so the
// path of a folder ends with one. Both '/' and '\\' separate. 0 when the path isn't absolute. Whether the
// folders could be made shows when the file is.
int CreateMultiDirectory(const char* path);

}  // namespace qzplay
