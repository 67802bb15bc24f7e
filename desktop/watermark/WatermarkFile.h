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

// How much of it there is to check, from the beginning on, where it stands then. Zeros that begin inside the
// last frame are none of the record: there a copy broke off, or the power went, and nobody changed anything.
std::uint64_t FindWatermarkEnd(IWatermarkFile& file, const std::atomic<bool>& isStopped);
