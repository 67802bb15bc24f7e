#include "desktop/playmanager/SnapshotFile.h"

#include <memory>
#include <utility>

#include "desktop/base/FinishFiles.h"
#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"

namespace {

// The name of a picture of this time, where it has a date; 0: nobody knows when that was.
std::string WithDate(std::string path, std::uint32_t time) {
    const std::string date = KW_SOFT_BASE::ToUtf8(KW_SOFT_BASE::CKWDateTime::FromTime(time).ToDigits());
    const std::size_t name = path.rfind('/') + 1;
    const bool hasDate = path.find_first_not_of("0123456789", name) == name + date.size();
    return time != 0 && hasDate ? path.replace(name, date.size(), date) : path;
}

struct SnapshotFile {
    std::string path;
    VEXO_MODULE::SNAPSHOT picture;
    std::function<void(int result)> answer;

    void Task_Save() {
        answer(!picture.file.empty() && !SaveSmallFile(WithDate(path, picture.time), picture.file).empty());
    }
};

}  // namespace

void SaveSnapshot(std::wstring path, VEXO_MODULE::SNAPSHOT picture, std::function<void(int result)> answer) {
    const auto file = std::make_shared<SnapshotFile>(
        SnapshotFile{KW_SOFT_BASE::ToUtf8(path), std::move(picture), std::move(answer)});
    KW_POST_TASK(LumaplayBase::ML_EXPORT, file, &SnapshotFile::Task_Save);
}
