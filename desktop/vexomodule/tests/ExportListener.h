/*
 * Callbacks store names, progress values and a ready flag under one mutex, and the waiting test
 * reads them back by export index. Values are kept as long as the listener lives, so each export
 * needs an index of its own. The waits have no timeout: an answer that does not come blocks the
 * test.
 */
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "desktop/vexomodule/FileSystemModule.h"

// Keeps what exports tell, and lets a test wait for it.
class ExportListener : public VEXO_MODULE::IFileSystemModuleListener {
public:
    void WaitUntilReady() {
        std::unique_lock lock(mutex_);
        told_.wait(lock, [this] { return isReady_; });
        // Used up here, so the next export has to report anew.
        isReady_ = false;
    }
    // The last value of the export with this index.
    int WaitForResult(int index) {
        std::unique_lock lock(mutex_);
        int result = 0;
        // Values from 0 to just below DOWNLOAD_DONE are progress and are passed over, so 0 can
        // mean that no result has come yet.
        told_.wait(lock, [&] {
            for (const auto& [of, value] : values_)
                if (of == index && (value < 0 || value >= VEXO_MODULE::DOWNLOAD_DONE)) result = value;
            return result != 0;
        });
        return result;
    }
    std::vector<int> Values(int index) {
        const std::lock_guard lock(mutex_);
        std::vector<int> values;
        for (const auto& [of, value] : values_)
            if (of == index) values.push_back(value);
        return values;
    }

    // What the export with this index has become.
    std::string Name(int index) {
        const std::lock_guard lock(mutex_);
        return names_[index];
    }

private:
    // Wakes nobody: a name has to be told before the final value, or a test that has waited for
    // that value misses it.
    void OnDownloadName(int index, const std::string& path) override {
        const std::lock_guard lock(mutex_);
        names_[index] = path;
    }
    void OnDownloadPercent(int index, int value) override {
        const std::lock_guard lock(mutex_);
        values_.emplace_back(index, value);
        told_.notify_all();
    }
    void FileRefDone() override {
        const std::lock_guard lock(mutex_);
        isReady_ = true;
        told_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable told_;
    bool isReady_ = false;
    std::vector<std::pair<int, int>> values_;
    std::map<int, std::string> names_;
};
