#include "streamparser/Src/Tools/FileManipulate.h"

#include <algorithm>
#include <mutex>

#include "infra/Infra3/FileSystem.h"
#include "infra/Utils/BadPlace.h"
#include "streamparser/Src/Tools/EfsFile.h"

namespace Quzon::StreamParser {

namespace {

// Through the base library's file layer, so that records on recorder disks open as well.
class CSPFile : public IFileManipulate {
public:
    bool Open(const std::string& path, int mode) override {
        using namespace Infra;
        constexpr int kModes[] = {OpenMode::Read, OpenMode::Write | OpenMode::Create, OpenMode::ReadWrite,
                                  OpenMode::ReadWrite | OpenMode::Create, OpenMode::Write | OpenMode::Create};
        const std::lock_guard lock(mutex_);
        path_ = path;
        file_.close();
        return mode >= 0 && mode < static_cast<int>(std::size(kModes)) && file_.open(path, kModes[mode]);
    }
    bool Close() override {
        const std::lock_guard lock(mutex_);
        path_.clear();
        return file_.close();
    }
    bool IsOpen() const override {
        const std::lock_guard lock(mutex_);
        return file_.isOpen();
    }
    std::int64_t Write(std::span<const std::uint8_t> data) override {
        const std::lock_guard lock(mutex_);
        return static_cast<std::int64_t>(file_.write(data));
    }
    std::int64_t Read(std::span<std::uint8_t> out) override {
        const std::lock_guard lock(mutex_);
        return static_cast<std::int64_t>(file_.read(out));
    }
    std::int64_t GetLength() override {
        const std::lock_guard lock(mutex_);
        return file_.length();
    }
    bool Seek(std::int64_t offset, int origin) override {
        const std::lock_guard lock(mutex_);
        return file_.seek(offset, origin);
    }
    std::string GetFileName() const override {
        const std::lock_guard lock(mutex_);
        return path_;
    }

private:
    mutable std::mutex mutex_;  // one thread may close what another one reads
    std::string path_;
    Infra::CLfsFile file_;
};

// Stands in for what could not be opened.
class CNullFileManip : public IFileManipulate {
public:
    bool Open(const std::string&, int) override { return false; }
    bool Close() override { return false; }
    bool IsOpen() const override { return false; }
    std::int64_t Write(std::span<const std::uint8_t>) override { return 0; }
    std::int64_t Read(std::span<std::uint8_t>) override { return 0; }
    std::int64_t GetLength() override { return 1; }
    bool Seek(std::int64_t, int) override { return false; }
    std::string GetFileName() const override { return "Null"; }
};

}  // namespace

std::shared_ptr<IFileManipulate> OpenFileManipulate(const std::string& path, int mode) {
    std::shared_ptr<IFileManipulate> file;
    if (!IsEfsAddress(path))
        file = std::make_shared<CSPFile>();
    else if (mode == FileMode::Read)
        file = std::make_shared<CEFSFile>();
    if (!file || !file->Open(path, mode)) file = std::make_shared<CNullFileManip>();
    return file;
}

std::vector<std::uint8_t> ReadAt(IFileManipulate& file, std::int64_t position, std::int64_t length) {
    std::vector<std::uint8_t> bytes;
    if (length <= 0 || !file.Seek(position, 0)) return bytes;
    bytes.resize(static_cast<std::size_t>(length));
    bytes.resize(static_cast<std::size_t>(std::max<std::int64_t>(file.Read(bytes), 0)));
    return bytes;
}

std::int64_t FindReadable(IFileManipulate& file, std::int64_t bad, std::int64_t end,
                          const std::function<bool()>& goesOn) {
    return Infra::findReadable(bad, end, [&](std::int64_t at) {
        std::uint8_t byte = 0;
        return !goesOn() || (file.Seek(at, 0) && file.Read({&byte, 1}) == 1);
    });
}

}  // namespace Quzon::StreamParser
