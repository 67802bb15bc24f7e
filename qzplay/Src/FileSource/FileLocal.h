#pragma once

#include "qzplay/Src/KW_Platform/KWFile.h"
#include "qzplay/include/FileReader.h"

namespace qzplay {

// A file of this machine. Its status is that of the moment at which it was opened.
class CFileLocal : public IFileImpl {
public:
    int Open(const char* path, int mode) override;
    int Close() override { return file_.Close() > 0; }
    int GetStat(VEXO_FileStat* stat) override;
    int Read(void* buffer, int length) override { return file_.Read(buffer, length); }
    int Write(const void* buffer, int length) override { return file_.Write(buffer, length); }
    int Seek(std::int64_t offset, int whence) override;

private:
    CKWFile file_;
    VEXO_FileStat stat_{};
};

}  // namespace qzplay
