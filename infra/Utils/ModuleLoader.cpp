#include "infra/Utils/ModuleLoader.h"

#include <mutex>
#include <string>
#include <string_view>

#include "platform/library.h"

namespace qzplay {
namespace {

// Kept as text from the start: where a library was loaded by a relative path, a later change of the working
// folder must not lead elsewhere.
class Folder {
public:
    void set(const void* module) {
        const std::lock_guard lock(mutex_);
        path_ = module ? platform::moduleFolder(module) : std::string();
    }
    std::string get() const {
        const std::lock_guard lock(mutex_);
        return path_;
    }

private:
    mutable std::mutex mutex_;
    std::string path_;
};

// Both may be told before the constructors of this file have run, and asked while the process ends.
Folder& playFolder() {
    static Folder& folder = *new Folder;
    return folder;
}
Folder& demuxFolder() {
    static Folder& folder = *new Folder;
    return folder;
}

}  // namespace

int SetModuleInstance(const void* module) {
    playFolder().set(module);
    return 1;
}

void* LoadModuleLibrary(const char* fileName) {
    const std::string folder = playFolder().get();
    return fileName && !folder.empty() ? LoadDll((folder + fileName).c_str()) : nullptr;
}

bool SetDllModuleHandle(const void* module) {
    demuxFolder().set(module);
    return true;
}

void* LoadDllFromModuleDir(const char* fileName) {
    std::string folder = demuxFolder().get();
    if (folder.empty()) folder = platform::moduleFolder(nullptr);
    return fileName ? LoadDll((folder + fileName).c_str()) : nullptr;
}

void* LoadDll(const char* path) {
    if (!path || !std::string_view(path).ends_with(".dll")) return nullptr;
    return platform::loadLibrary(platform::libraryFile(path));
}

void* DllGetProcAddress(void* library, const char* function) {
    return platform::findFunction(library, function);
}

bool DllFree(void* library) { return platform::freeLibrary(library); }

}  // namespace qzplay
