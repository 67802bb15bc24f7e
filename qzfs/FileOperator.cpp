/*
 * Moves sectors to and from a device behind one interface. The public methods check the state and
 * then call the Do methods of one of two adapters, one for platform::Drive and one for DiskDevice.
 * Those that open, close or move data finish through End, which keeps the code for LastCode. The
 * adapters rely on these checks and use their device without asking whether it is there. Open
 * comes first; Reopen then gives further handles, which can read but not write.
 */
#include "qzfs/FileOperator.h"

#include "platform/drive.h"
#include "qzfs/DiskDriver.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {
namespace {

class FileOperator final : public IFileOperator {
public:
    explicit FileOperator(std::unique_ptr<platform::Drive> file = nullptr) : file_(std::move(file)) {}

private:
    bool DoOpen(const std::string& device) override {
        // The error number goes no further: callers see Failed.
        int error = 0;
        file_ = platform::Drive::open(device, error);
        return file_ != nullptr;
    }
    std::unique_ptr<IFileOperator> DoReopen() const override {
        int error = 0;
        auto file = file_->reopen(error);
        return file ? std::make_unique<FileOperator>(std::move(file)) : nullptr;
    }
    void DoClose() override { file_.reset(); }
    std::uint64_t DoSize() const override { return file_->sectors(); }
    std::size_t DoRead(std::uint64_t first, std::span<std::uint8_t> buffer) override {
        return file_->read(first, buffer);
    }
    std::size_t DoWrite(std::uint64_t first, Data data) override { return file_->write(first, data); }
    bool DoClear(std::uint64_t first, std::uint64_t count) override { return file_->clear(first, count); }
    bool DoSync() override { return file_->sync(); }
    void DoAskAnew() override { file_->askAnew(); }

    std::unique_ptr<platform::Drive> file_;
};

// DiskDevice reports success as 0 and the sectors moved through `done`. For reads and writes the
// count is enough, as IFileOperator compares it with what was asked.
class CIdeOpt final : public IFileOperator {
public:
    explicit CIdeOpt(std::unique_ptr<DiskDevice> disk = nullptr) : disk_(std::move(disk)) {}

private:
    bool DoOpen(const std::string& device) override {
        // After a failed Open the object stays, but isOpen_ keeps it out of use until the next try
        // replaces it.
        disk_ = std::make_unique<DiskDevice>(device);
        return disk_->Open() == 0;
    }
    std::unique_ptr<IFileOperator> DoReopen() const override {
        auto disk = disk_->Reopen();
        return disk ? std::make_unique<CIdeOpt>(std::move(disk)) : nullptr;
    }
    void DoClose() override { disk_.reset(); }
    std::uint64_t DoSize() const override { return disk_->Sectors(); }
    std::size_t DoRead(std::uint64_t first, std::span<std::uint8_t> buffer) override {
        std::size_t done = 0;
        disk_->Read(first, buffer, done, IsPatient());
        return done;
    }
    std::size_t DoWrite(std::uint64_t first, Data data) override {
        std::size_t done = 0;
        disk_->Write(first, data, done);
        return done;
    }
    bool DoClear(std::uint64_t first, std::uint64_t count) override {
        return disk_->Clear(first, count) == 0;
    }
    bool DoSync() override { return disk_->Sync() == 0; }
    bool DoIsSlow() const override { return disk_->IsSlow(); }
    void DoAskAnew() override { disk_->AskAnew(); }
    void DoForget(std::uint64_t first, std::uint64_t count) const override { disk_->Forget(first, count); }

    std::unique_ptr<DiskDevice> disk_;
};

}  // namespace

// Every kind other than File gives a disk operator.
std::unique_ptr<IFileOperator> CreateFileOperator(int kind) {
    if (kind == OperatorKind::File) return std::make_unique<FileOperator>();
    return std::make_unique<CIdeOpt>();
}

bool IFileOperator::Open(const std::string& device, bool forWriting) {
    if (isOpen_) return End(AlreadyOpen);
    if (device.empty()) return End(Failed);
    device_ = device;
    forWriting_ = forWriting;
    isOpen_ = DoOpen(device);
    return End(isOpen_ ? Done : Failed);
}

// The right to write isn't passed on, so the new handle refuses writes with Missing. It doesn't
// take over patience either.
std::unique_ptr<IFileOperator> IFileOperator::Reopen() const {
    auto another = isOpen_ ? DoReopen() : nullptr;
    if (!another) return nullptr;
    // Open doesn't run for the new handle. These two fields make it count as open.
    another->device_ = device_;
    another->isOpen_ = true;
    return another;
}

bool IFileOperator::Close() {
    if (!isOpen_) return End(NotOpen);
    DoClose();
    isOpen_ = false;
    return End(Done);
}

// If 5 of 8 sectors are moved, the result is false, the code Failed and `done` 5. A closed object
// moves none and leaves NotOpen.
bool IFileOperator::Read(std::uint64_t first, std::span<std::uint8_t> buffer, std::size_t* done) {
    const std::size_t moved = isOpen_ ? DoRead(first, buffer) : 0;
    if (done) *done = moved;
    if (!isOpen_) return End(NotOpen);
    return End(moved == buffer.size() / kSectorSize ? Done : Failed);
}

bool IFileOperator::MayWrite() {
    if (!isOpen_) return End(NotOpen);
    return End(forWriting_ ? Done : Missing);
}

bool IFileOperator::Write(std::uint64_t first, Data data, std::size_t* done) {
    return Write(first, std::span(&data, 1), done);
}

bool IFileOperator::Write(std::uint64_t first, std::span<const Data> pieces, std::size_t* done) {
    if (done) *done = 0;
    if (!MayWrite()) return false;
    for (const Data piece : pieces) {
        // Pieces follow each other without a gap. Two pieces of 2 and 3 sectors, written to sector
        // 100, go to 100 and 102. If the second moves just 1, `done` is 3 and the rest is given
        // up.
        const std::size_t moved = DoWrite(first, piece);
        if (done) *done += moved;
        if (moved != piece.size() / kSectorSize) return End(Failed);
        first += moved;
    }
    return End(Done);
}

bool IFileOperator::Clear(std::uint64_t first, std::uint64_t count) {
    // When MayWrite refuses, its code stays, because End isn't reached again.
    return MayWrite() && End(DoClear(first, count) ? Done : Failed);
}

bool IFileOperator::Sync() { return MayWrite() && End(DoSync() ? Done : Failed); }

}  // namespace Quzon::QZFS
