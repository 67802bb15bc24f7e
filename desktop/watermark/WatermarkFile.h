#pragma once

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
};

// Of a record on a recorder disk or in a file. Null when it can't be opened.
std::unique_ptr<IWatermarkFile> OpenWatermarkFile(const std::wstring& path, VEXO_MODULE::CPlayModule& module);
