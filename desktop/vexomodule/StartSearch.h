#pragma once

#include <string>

namespace VEXO_MODULE {

class IFileSystemModuleListener;

// Runs through a record for the positions in it: a port without a window, as fast as the disk gives. One at a
// time, and one thread at a time.
class CStartSearch {
public:
    explicit CStartSearch(IFileSystemModuleListener& listener) : listener_(listener) {}
    ~CStartSearch() { End(); }
    CStartSearch(const CStartSearch&) = delete;
    CStartSearch& operator=(const CStartSearch&) = delete;

    // Ends the one before.
    int Begin(const std::string& path);
    // Nothing is told any more once it has returned.
    int End();

private:
    IFileSystemModuleListener& listener_;
    int port_ = 0;  // 0: none
};

}  // namespace VEXO_MODULE
