#include "desktop/playmanager/SnapshotFile.h"

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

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

// Those that wait for a slow disk wait together: the first task saves all that are there. They live as long
// as their tasks.
class CSnapshotFiles {
public:
    struct File {
        std::string path;
        VEXO_MODULE::SNAPSHOT picture;
        std::function<void(int result)> answer;
    };
    static std::shared_ptr<CSnapshotFiles> Add(File file) {
        static std::mutex mutex;
        static std::weak_ptr<CSnapshotFiles> newest;
        const std::lock_guard lock(mutex);
        auto files = newest.lock();
        if (!files) newest = files = std::make_shared<CSnapshotFiles>();
        const std::lock_guard adding(files->mutex_);
        files->waiting_.push_back(std::move(file));
        return files;
    }

    void Task_Save() {
        std::vector<File> files;
        {
            const std::lock_guard lock(mutex_);
            files.swap(waiting_);
        }
        CSmallFiles group;
        for (const File& file : files)
            if (!file.picture.file.empty())
                group.Add(WithDate(file.path, file.picture.time), file.picture.file);
        const auto saved = group.Finish();
        auto next = saved.begin();
        for (const File& file : files) file.answer(!file.picture.file.empty() && next++->error == 0);
    }

private:
    std::mutex mutex_;
    std::vector<File> waiting_;
};

}  // namespace

void SaveSnapshot(std::wstring path, VEXO_MODULE::SNAPSHOT picture, std::function<void(int result)> answer) {
    auto files = CSnapshotFiles::Add({KW_SOFT_BASE::ToUtf8(path), std::move(picture), std::move(answer)});
    KW_POST_TASK(LumaplayBase::ML_EXPORT, files, &CSnapshotFiles::Task_Save);
}
