#pragma once

#include <cstdint>

#include "qzplay/include/FileReader.h"

namespace qzplay {

// A file on a storage server, "efs://user:password@host:port/path", read through the companion library
// Norvane.
class CFileEFS : public IFileImpl {
public:
    int Open(const char* path, int mode) override;
    int Close() override;
    int GetStat(VEXO_FileStat* stat) override;
    int Read(void* buffer, int length) override;
    int Write(const void*, int) override { return 0; }
    int Seek(std::int64_t offset, int whence) override;

private:
    std::int64_t service_ = 0;
    std::int64_t file_ = 0;
};

}  // namespace qzplay
