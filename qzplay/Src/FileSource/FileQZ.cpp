/*
 * Opens records on recorder disks by a "/mnt/" path and lets them be read like files. The path is
 * split into a record description, and that opens a reader. CFileQZ holds one reader for its own
 * reads and, while open, a hook through which the base file layer reaches CFileSystem, which opens
 * a separate reader for the same record. In mode 1 the header is read at once, an index it names
 * goes to the listener, and reading is left where the frames begin.
 */
#include "qzplay/Src/FileSource/FileQZ.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <new>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/RecordHeader.h"
#include "infra/Utils/ByteReader.h"

namespace qzplay {

using namespace Quzon::Infra;
using namespace Quzon::QZFS;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\Common\\FileQZ"};
constexpr std::string_view kMount = "/mnt/";
constexpr std::uint32_t kLargestIndex = 64 * 1024 * 1024;

// Writes no terminator after the text, so the field has to be zeroed before, as `_FILE_INFO
// record{}` does here. A field of 8 takes 7 characters at most.
template <std::size_t Size>
void copyText(std::string_view text, char (&field)[Size]) {
    std::copy_n(text.begin(), std::min(text.size(), Size - 1), field);
}

// Digits are read up to the first other character: "77.zav" gives 77. Without leading digits, or
// with a number beyond 32 bits, from_chars leaves the 0.
std::uint32_t toNumber(std::string_view text) {
    std::uint32_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// A record as the demux library reads it.
class RecordFile : public IFile {
public:
    RecordFile(RecordReader* reader, std::uint64_t length)
        : reader_(reader), length_(static_cast<std::int64_t>(length)) {}
    ~RecordFile() override { QzfsCloseRecord(reader_); }

    std::int64_t length() override { return length_; }
    // Seeks before it reads, so a call doesn't depend on where the last one ended. A failed seek
    // gives 0 bytes.
    std::size_t readAt(std::int64_t position, std::span<std::uint8_t> out) override {
        std::uint32_t read = 0;
        const auto wanted = static_cast<std::uint32_t>(std::min<std::size_t>(out.size(), UINT32_MAX));
        if (QzfsSeekRecord(reader_, static_cast<std::uint64_t>(position)) == QzfsCode::Ok)
            QzfsReadRecord(reader_, wanted, out.data(), read);
        return read;
    }
    std::size_t writeAt(std::int64_t, std::span<const std::uint8_t>) override { return 0; }

private:
    RecordReader* const reader_;
    const std::int64_t length_;
};

// `length` is set only when the record opens; callers start it at 0. The reader then belongs to
// the caller, who has to close it.
RecordReader* openRecord(const _FILE_INFO& record, std::uint64_t& length) {
    RecordReader* reader = nullptr;
    QzfsRecordInfo info{};
    if (QzfsOpenRecord(record, reader) != QzfsCode::Ok) return nullptr;
    QzfsGetRecordInfo(reader, info);
    length = info.length;
    return reader;
}

}  // namespace

bool SplitRecordPath(const char* path, _FILE_INFO& record) {
    if (!path || !std::string_view(path).starts_with(kMount)) return false;
    std::string_view rest = std::string_view(path).substr(kMount.size());
    // "/mnt/sda/p1/-/-/-/-/2048/77.zav" gives "sda", "p1", 2048 and 77; pieces 2 to 5 are passed
    // over.
    for (int piece = 0; !rest.empty(); ++piece) {
        const std::string_view text = rest.substr(0, rest.find('/'));
        rest.remove_prefix(std::min(text.size() + 1, rest.size()));
        if (piece == 0) copyText(text, record.devicePath);
        if (piece == 1) copyText(text, record.partitionName);
        if (piece == 6) record.kibibytes = toNumber(text);
        if (piece == 7) record.firstCluster = toNumber(text);
    }
    return true;
}

// The four dashes hold places 2 to 5, so that size and number land on pieces 6 and 7, where
// SplitRecordPath looks for them.
std::string RecordPath(const _FILE_INFO& record) {
    return std::string(kMount) + record.devicePath + '/' + record.partitionName + "/-/-/-/-/" +
           std::to_string(record.kibibytes) + '/' + std::to_string(record.firstCluster) + ".zav";
}

CFileSystem& CFileSystem::GetInstance() {
    // Never destroyed: ports may still play while the process ends.
    static CFileSystem& system = *new CFileSystem;
    return system;
}

std::unique_ptr<IFile> CFileSystem::open(const std::string& path, int) {
    _FILE_INFO record{};
    std::uint64_t length = 0;
    if (!SplitRecordPath(path.c_str(), record)) return nullptr;
    RecordReader* reader = openRecord(record, length);
    return reader ? std::make_unique<RecordFile>(reader, length) : nullptr;
}

int CFileQZ::OpenEx(const char* path, int mode, IFileIndexListener* listener) {
    Close();
    _FILE_INFO record{};
    if (!SplitRecordPath(path, record)) return 0;
    hook_ = hookFileSystem(path, CFileSystem::GetInstance());
    if (mode != 1) return 1;
    std::uint64_t length = 0;
    reader_ = openRecord(record, length);
    // The length found on the disk decides below whether opening goes on, but size_ takes it only
    // when the path told a size; else it stays 0 and GetStat fails.
    if (record.kibibytes != 0) size_ = length;
    return length > 0 ? ReadHeader(listener) : 0;
}

int CFileQZ::ReadHeader(IFileIndexListener* listener) {
    std::array<std::uint8_t, RecordHeader::kSize> start{};
    // Where the disk has lost the beginning, the rest is still there to be played.
    Read(start.data(), static_cast<int>(start.size()));
    const auto header = RecordHeader::Parse(start);
    if (!header) return Seek(0, 0);
    const auto index = listener ? header->Find(RecordHeader::Index, size_) : std::nullopt;
    if (index && !ReadIndex(index->offset, index->length, *listener)) return 0;
    return Seek(std::max(header->DataOffset(), 0), 0);
}

// False only for lack of memory, which fails the whole opening. An index that is too long or can't
// be read in full is passed over with true.
bool CFileQZ::ReadIndex(std::uint32_t offset, std::uint32_t length, IFileIndexListener& listener) {
    if (length > kLargestIndex) return true;  // it would describe weeks: frames are found without it
    std::vector<std::uint8_t> block;
    try {
        block.resize(length);
    } catch (const std::bad_alloc&) {
        QZ_LOG(kLog, LogLevel::Error, "not enough memory\n");
        return false;
    }
    Seek(offset, 0);
    if (Read(block.data(), static_cast<int>(length)) == static_cast<int>(length))
        listener.OnIndexDataInfo(block.data(), length, size_);
    return true;
}

// The reader is taken out of the member before it is closed, so another Close, as from the
// destructor, can't release it twice.
int CFileQZ::Close() {
    hook_.reset();
    size_ = 0;
    return QzfsCloseRecord(std::exchange(reader_, nullptr)) == QzfsCode::Ok;
}

int CFileQZ::GetStat(VEXO_FileStat* stat) {
    if (size_ == 0 || !stat) return 0;
    *stat = {0, 0, static_cast<std::int64_t>(size_)};
    return 1;
}

int CFileQZ::Read(void* buffer, int length) {
    std::uint32_t read = 0;
    if (length > 0) QzfsReadRecord(reader_, static_cast<std::uint32_t>(length), buffer, read);
    return static_cast<int>(read);
}

int CFileQZ::Seek(std::int64_t offset, int whence) {
    return whence == 0 && offset >= 0 &&
           QzfsSeekRecord(reader_, static_cast<std::uint64_t>(offset)) == QzfsCode::Ok;
}

}  // namespace qzplay
