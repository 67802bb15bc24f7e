#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "desktop/vexomodule/ExportTarget.h"
#include "desktop/vexomodule/UnfinishedFile.h"
#include "desktop/vexomodule/VexoSdkWrapper.h"

namespace VEXO_MODULE {

// Makes files for other players of a record's bytes: "door.avi", and "door_2.avi" and so on where the codec,
// the size or the rate of the pictures changes, and behind long pauses. AVI has no dates, the time line goes
// by the names: where they tell times, these are those of the pictures. The first one may have been recorded
// seconds before the mark of a cut, and is also known where the recorder noted no time.
class CConvertedFiles : public IExportTarget, private IAVIConvertListener {
public:
    // `recordType`: a VEXO_RECORD_…
    CConvertedFiles(std::unique_ptr<CVexoSdkWrapper> converter, int recordType)
        : recordType_(recordType), converter_(std::move(converter)) {}
    ~CConvertedFiles() override { CConvertedFiles::GiveUp(); }

    bool Create(const std::string& path, std::int64_t bytes) override;
    bool Write(std::span<const std::uint8_t> bytes) override;
    DOWNLOAD_RESULT WhyNotWritten() override;
    DOWNLOAD_RESULT Finish(bool mayReplace) override;
    const std::string& GetPath() const override { return path_; }
    void GiveUp() override;
    void Discard() override;

private:
    void OnFirstFile(std::uint32_t start) override;
    std::string OnNextFile(std::uint32_t end, std::uint32_t start) override;

    int StartConvert(const std::string& path);
    std::string BeginFile(std::int64_t bytes, std::uint32_t start);
    CUnfinishedFile& Growing();
    void CompleteOlder();
    bool WaitUntil(const std::function<bool()>& isSo) const;

    const int recordType_;
    std::unique_ptr<CVexoSdkWrapper>
        converter_;  // writes the files, which must stay open as long as it is there
    std::string path_;
    std::atomic<bool> isDiscarded_ = false;
    std::ptrdiff_t complete_ = 0;  // so many are, from the first one on

    struct Part {
        CUnfinishedFile file;
        std::uint32_t start = 0, end = 0;  // when it was recorded; 0: as the whole
    };
    std::mutex mutex_;  // guards the list, not the files
    std::list<Part> parts_;
};

}  // namespace VEXO_MODULE
