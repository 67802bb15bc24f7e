#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "infra/Records/FrameRecord.h"

namespace Quzon::Infra {

// Where a file that tells what happened goes when its own folder is closed to the user. Empty when they have
// no place for it.
std::string userLogPath(const std::string& path);

// The log file: appended to by any thread, and moved to "PATH_2024-03-15_0", "…_1" and so on when it has
// grown too large or the day has changed. Its own troubles go to standard output, never into a log.
class LogFile {
public:
    ~LogFile();

    // An empty path turns the file off, and so does one that names a folder.
    void setPath(std::string path);
    void setSizeLimit(std::uint64_t bytes);  // 0: none
    void keepOne();                          // start over in the same file instead of moving it
    void rotateByDay(bool on, int maxFiles);
    void rotateBySize(std::uint64_t bytes, int maxFiles);  // 0 files: keep all

    // The date is that of the line. False when there is no file to write to.
    bool append(std::string_view line, const SP_TIME& date);

private:
    bool open(const SP_TIME& date, bool truncate);
    bool openFirst(const SP_TIME& date);
    bool openElsewhere(const SP_TIME& date);
    bool startOver(const SP_TIME& date);
    bool moveAway(const SP_TIME& date);
    void prune() const;
    void tellFailure(int line, const char* what, int error);
    void close();

    std::mutex mutex_;
    std::string path_;
    std::uint64_t sizeLimit_ = 0;
    int maxFiles_ = 0;
    bool rotating_ = false;
    bool byDay_ = false;

    int file_ = -1;
    std::uint64_t written_ = 0;
    SP_TIME fileDate_;
    bool started_ = false;  // something was written to this path since it was set
    bool failureTold_ = false;
};

}  // namespace Quzon::Infra
