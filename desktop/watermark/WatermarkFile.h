#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

namespace VEXO_MODULE {
class CPlayModule;
}

// The bytes of a record, from the first one on. One thread at a time uses it.
class IWatermarkFile {
public:
    virtual ~IWatermarkFile() = default;
    // 0 unless there is something to read.
    virtual std::uint64_t GetSize() = 0;
    // The bytes read; 0 at the end and for a place that can't be read.
    virtual int Read(void* buffer, int length) = 0;
    virtual bool Seek(std::uint64_t offset) = 0;
};

// Of a record on a recorder disk or in a file. Null when it can't be opened.
std::unique_ptr<IWatermarkFile> OpenWatermarkFile(const std::wstring& path, VEXO_MODULE::CPlayModule& module);

// What of a record there is to check. Zeros that begin inside the last frame are none of it: there a copy
// broke off, or the power went, and nobody changed anything.
struct WatermarkPart {
    std::uint64_t begin = 0, end = 0;
    bool hasZerosBehind = false;  // in the place of that frame's end, and maybe of others
};
// The file stands at its beginning then. Empty when it can't be read.
WatermarkPart FindWatermarkPart(IWatermarkFile& file, const std::atomic<bool>& isStopped);
