/*
 * Gives the watermark check one way to read a record, whether it lies on a recorder disk or in an
 * ordinary file, and finds the part of it that is worth checking. OpenWatermarkFile picks the
 * implementation by the path and returns it ready to read. FindWatermarkPart then searches for the
 * record's two ends through that interface and leaves the file at the first byte to check, so its
 * caller can go on with plain reads.
 */
#include "desktop/watermark/WatermarkFile.h"

#include <algorithm>
#include <span>
#include <utility>

#include "desktop/base/KWFile.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/vexomodule/PlayModule.h"
#include "infra/Utils/Path.h"
#include "infra/Utils/RecordEnd.h"
#include "qzplay/include/FileReader.h"

namespace {

class CWatermarkFileDisk final : public IWatermarkFile {
public:
    explicit CWatermarkFileDisk(std::shared_ptr<qzplay::IFileImpl> reader) : reader_(std::move(reader)) {}

    // The path tells it, too, but only in whole KiB.
    std::uint64_t GetSize() override {
        VEXO_FileStat stat{};
        // A failed query and a negative size both give 0, which callers take for nothing to read.
        return reader_->GetStat(&stat) ? static_cast<std::uint64_t>(std::max<std::int64_t>(stat.size, 0)) : 0;
    }
    int Read(void* buffer, int length) override { return reader_->Read(buffer, length); }
    bool Seek(std::uint64_t offset) override {
        return reader_->Seek(static_cast<std::int64_t>(offset), 0) != 0;
    }

private:
    const std::shared_ptr<qzplay::IFileImpl> reader_;
};

class CWatermarkFileLocal final : public IWatermarkFile {
public:
    bool Open(const std::string& path) {
        // Opens for reading, and just what exists: a wrong path fails and doesn't leave a new file
        // behind.
        return file_.KWCreateFile(path.c_str(), static_cast<unsigned>(platform::Access::read), 0,
                                  static_cast<unsigned>(platform::Disposition::openExisting), 0) != 0;
    }
    std::uint64_t GetSize() override {
        std::uint32_t high = 0, low = 0;
        // The size comes in two halves: high 1 and low 5 make 4294967301. The high half is widened
        // before the shift, which would otherwise lose it.
        return file_.GetSize(&high, &low) ? std::uint64_t{high} << 32 | low : 0;
    }
    int Read(void* buffer, int length) override {
        return static_cast<int>(file_.Read(buffer, static_cast<unsigned>(length)));
    }
    bool Seek(std::uint64_t offset) override { return file_.Seek(static_cast<std::int64_t>(offset), 0) != 0; }

private:
    KW_SOFT_BASE::CKWFile file_;
};

}  // namespace

WatermarkPart FindWatermarkPart(IWatermarkFile& file, const std::atomic<bool>& isStopped) {
    // Fills the whole span or fails. Read may give less than was asked for, so it goes on behind
    // what has come. After a stop every read fails, which lets the searches end early.
    const auto read = [&](std::int64_t at, std::span<std::uint8_t> bytes) {
        if (isStopped || !file.Seek(static_cast<std::uint64_t>(at))) return false;
        while (!bytes.empty()) {
            const int count = file.Read(bytes.data(), static_cast<int>(bytes.size()));
            if (count <= 0) return false;
            bytes = bytes.subspan(static_cast<std::size_t>(count));
        }
        return true;
    };
    const auto size = static_cast<std::int64_t>(file.GetSize());
    const auto begin = static_cast<std::uint64_t>(Quzon::Infra::findRecordBegin(size, read));
    const auto end = Quzon::Infra::findRecordEnd(size, read);
    // The searches have left the file anywhere. The empty part returned on failure has begin ==
    // end, and the check refuses to open such a record.
    if (!file.Seek(begin)) return {};
    return {begin, static_cast<std::uint64_t>(end.position), end.isZeroed};
}

std::unique_ptr<IWatermarkFile> OpenWatermarkFile(const std::wstring& path,
                                                  VEXO_MODULE::CPlayModule& module) {
    constexpr int kRead = 1;
    const std::string name = KW_SOFT_BASE::ToUtf8(path);
    // The two kinds need different readers: a disk record is read through the play module,
    // anything else through the file system.
    if (Quzon::Infra::isDiskRecord(name)) {
        auto reader = module.CreateFileReader();
        // The reader may stand behind a header that the size counts.
        if (!reader || !reader->OpenEx(name.c_str(), kRead, nullptr) || !reader->Seek(0, 0)) return nullptr;
        return std::make_unique<CWatermarkFileDisk>(std::move(reader));
    }
    auto file = std::make_unique<CWatermarkFileLocal>();
    if (!file->Open(name)) return nullptr;
    return file;
}
