#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace Quzon::QZFS {

// Moves whole sectors between memory and one device. One thread at a time uses the object.
class IFileOperator {
public:
    enum Code : int { Done = 0, Missing = 1, AlreadyOpen = 2, NotOpen = 3, Failed = 4 };
    using Data = std::span<const std::uint8_t>;

    virtual ~IFileOperator() = default;

    // Without `forWriting` every write is refused.
    bool Open(const std::string& device, bool forWriting);
    bool Close();
    bool IsOpen() const { return isOpen_; }
    const std::string& Device() const { return device_; }
    // A handle of its own on the very same device, for reading. Null when that is gone.
    std::unique_ptr<IFileOperator> Reopen() const;
    std::uint64_t Sectors() const { return isOpen_ ? DoSize() : 0; }
    // Tries once more what handles before it couldn't read, and tells those that are made of it what failed.
    void AskAnew() {
        if (isOpen_) DoAskAnew();
    }

    // Whether it takes the device time to get from one place to another.
    bool IsSlow() const { return isOpen_ && DoIsSlow(); }
    // Who reads a whole record lets others read first.
    void SetPatient(bool isPatient) { isPatient_ = isPatient; }

    // What is read there next comes from the device itself, not from what the system remembers of it.
    void Forget(std::uint64_t first, std::uint64_t count) const {
        if (isOpen_) DoForget(first, count);
    }

    // True when all was moved. `done` always becomes the number of sectors moved, in order from the first.
    bool Read(std::uint64_t first, std::span<std::uint8_t> buffer, std::size_t* done = nullptr);
    bool Write(std::uint64_t first, Data data, std::size_t* done = nullptr);
    // Several pieces of memory to one run of sectors.
    bool Write(std::uint64_t first, std::span<const Data> pieces, std::size_t* done = nullptr);
    // Fills sectors with zeros.
    bool Clear(std::uint64_t first, std::uint64_t count);
    // Returns when everything written has reached the device.
    bool Sync();

    int LastCode() const { return code_; }

protected:
    bool IsPatient() const { return isPatient_; }

private:
    virtual bool DoOpen(const std::string& device) = 0;
    virtual std::unique_ptr<IFileOperator> DoReopen() const = 0;
    virtual void DoClose() = 0;
    virtual std::uint64_t DoSize() const = 0;
    virtual std::size_t DoRead(std::uint64_t first, std::span<std::uint8_t> buffer) = 0;
    virtual std::size_t DoWrite(std::uint64_t first, Data data) = 0;
    virtual bool DoClear(std::uint64_t first, std::uint64_t count) = 0;
    virtual bool DoSync() = 0;
    virtual bool DoIsSlow() const { return false; }
    virtual void DoAskAnew() {}
    virtual void DoForget(std::uint64_t /*first*/, std::uint64_t /*count*/) const {}

    bool End(int code) { return (code_ = code) == Done; }
    bool MayWrite();

    std::string device_;
    bool isOpen_ = false, forWriting_ = false, isPatient_ = false;
    int code_ = Done;
};

namespace OperatorKind {
enum : int {
    File = 0,  // the device is the path of a file
    Disk = 1,  // the device is a drive's name; positions count from the start of the recorder's area
};
}
std::unique_ptr<IFileOperator> CreateFileOperator(int kind);

}  // namespace Quzon::QZFS
