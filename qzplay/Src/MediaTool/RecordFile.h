#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/file.h"
#include "qzplay/Src/MediaTool/IDataRecorder.h"

namespace qzplay {

// A file that a recording grows in. After a write that failed it takes nothing more: up to there it plays,
// and what follows a gap would only look whole.
class CRecordFile {
public:
    explicit CRecordFile(IWrittenData* listener = nullptr) : listener_(listener) {}

    // Empties a file of that name. With `isCopy` the recording could be made again after a crash: what is
    // appended is gathered and written in large pieces, which takes less than half the time.
    bool Open(const std::string& path, bool isCopy = false);
    // False when something that was written isn't there.
    bool Close();

    // How much of it was written, at the end or wherever the position leads. In a copy, that something is
    // missing may come out with a later write or when it is closed.
    std::size_t Write(std::span<const std::uint8_t> data, std::int64_t distance = 0,
                      platform::From from = platform::From::end);

    const std::string& Path() const { return path_; }
    std::int64_t Size() const { return size_; }
    bool IsWhole() const { return isWhole_; }

private:
    std::size_t Put(std::span<const std::uint8_t> data, std::int64_t position);
    bool Gather(std::span<const std::uint8_t> data);
    bool Flush();

    IWrittenData* const listener_;
    platform::File file_;
    std::string path_;
    std::int64_t size_ = 0;
    std::int64_t position_ = 0;  // behind the last write
    bool isCopy_ = false;
    std::vector<std::uint8_t> gathered_;  // the end of the file, still to be written
    bool isWhole_ = false;
};

}  // namespace qzplay
