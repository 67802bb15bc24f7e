// Makes images of recorder disks and looks into them. What it shows of a damaged disk is all that could be
// found; what could not is told on standard error, and the exit code is then 1.

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/SnapshotContainer.h"
#include "infra/Utils/BadPlace.h"
#include "infra/Utils/PackedTime.h"
#include "platform/drivelist.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/Format.h"
#include "qzfs/Qzfs.h"
#include "qzfs/RecordReader.h"
#include "qzfs/RecordWriter.h"

namespace {

using namespace Quzon::QZFS;
using namespace std::string_view_literals;
namespace fs = std::filesystem;

// Goes to standard output for --help, and to standard error below the message of a WrongUse.
constexpr const char* kUsage =
    "qzfs-image format IMAGE --size SIZE [--partitions COUNT | --partitions PERCENT,PERCENT…]\n"
    "qzfs-image add IMAGE FILE --channel N --type N --start TIME --end TIME [--partition N]\n"
    "qzfs-image snapshots IMAGE JPEG… --channel N --start TIME [--every SECONDS] [--partition N]\n"
    "qzfs-image list IMAGE            records by start time, their names first\n"
    "qzfs-image cat IMAGE RECORD      a record's bytes\n"
    "qzfs-image info IMAGE            partitions, and what isn't sound\n"
    "qzfs-image clean IMAGE           gives the disk back to a PC: all records are lost\n"
    "\n"
    "SIZE is in bytes or ends in K, M, G or T; a partition needs 2.1G. Images take only the room they use.\n"
    "TIME is 2024-03-15T09:07:05, local. Channels count from 1, partitions from 0.\n"
    "Snapshots become one record, of type 5. The first was taken at the start, and each other one a second\n"
    "later unless --every says otherwise.\n";

// Ends the program with its message alone and exit code 1. Thrown when the command was well put
// but the image, a file or the output doesn't allow it.
struct Failure : std::runtime_error {
    using std::runtime_error::runtime_error;
};
// Ends the program with the usage below the message and exit code 2. It derives from Failure, so
// main has to catch it before std::exception, or it would end like any other failure.
struct WrongUse : Failure {
    using Failure::Failure;
};

// The image is the only disk there is.
const std::string kDevice = "PhysicalDrive0";

// What one command takes. The command word itself counts as plain: "list IMAGE" has two plain
// words.
struct Allowed {
    std::size_t plain;
    std::set<std::string> options;
};

// Splits the command line into plain words, kept in order, and options by name. Plain word 0 is
// the command, word 1 the image, and what follows depends on the command.
class Arguments {
public:
    // An option takes the next word as its value, whatever that looks like: "--size 5G" is kept as
    // "size" with "5G". If an option is given twice, the later value stays.
    Arguments(int count, char** values) {
        for (int i = 1; i < count; ++i) {
            const std::string value = values[i];
            if (!value.starts_with("--")) {
                plain_.push_back(value);
                continue;
            }
            // Steps onto the value, so that the loop doesn't take it for a plain word as well.
            if (++i == count) throw WrongUse(value + " needs a value");
            options_[value.substr(2)] = values[i];
        }
    }
    // A misspelt option must not make a disk that nobody asked for.
    void check(const Allowed& allowed) const {
        // The word at this index is the first one too many, and it exists because the size is
        // greater than the index.
        if (plain_.size() > allowed.plain) throw WrongUse("\"" + plain_[allowed.plain] + "\" is too much");
        for (const auto& [name, value] : options_)
            if (!allowed.options.contains(name)) throw WrongUse("there is no option --" + name + " here");
    }
    std::string plain(std::size_t index) const {
        if (index >= plain_.size()) throw WrongUse("something is missing");
        return plain_[index];
    }
    std::vector<std::string> plainFrom(std::size_t first) const {
        // Called for its check alone: past the end it throws, where the iterator below would be
        // out of range. Thus the result holds at least one word, and addSnapshots relies on that
        // for its first and last entry.
        plain(first);
        return {plain_.begin() + static_cast<std::ptrdiff_t>(first), plain_.end()};
    }
    std::optional<std::string> find(const std::string& name) const {
        const auto option = options_.find(name);
        return option == options_.end() ? std::nullopt : std::optional(option->second);
    }
    std::string option(const std::string& name) const {
        const auto value = find(name);
        if (!value) throw WrongUse("--" + name + " is missing");
        return *value;
    }

private:
    std::vector<std::string> plain_;
    std::map<std::string, std::string> options_;
};

// Reads a whole decimal number from 0 to most. An empty text, a sign, a space or a rest such as
// the x in "12x" is refused. Callers choose most so that the result fits the narrower type they
// cast it to.
std::uint64_t number(const std::string& text, std::uint64_t most) {
    std::uint64_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size() || value > most)
        throw WrongUse("\"" + text + "\" is no number up to " + std::to_string(most));
    return value;
}

// People count from 1, disks from 0.
std::uint64_t channel(const std::string& text) {
    // 1 to 256 become 0 to 255, which fits the byte that a record has for its channel.
    const std::uint64_t counted = number(text, 256);
    if (counted == 0) throw WrongUse("channels count from 1");
    return counted - 1;
}

// Without a unit the text is a whole number of bytes. With one, a fraction is allowed and the
// result is cut to whole bytes: "2.1G" is 2.1 * 2^30, so 2254857830.
std::uint64_t size(const std::string& text) {
    constexpr std::string_view kUnits = "KMGT";
    // An empty text has no last character to look at. It goes on to number(), which refuses it.
    const std::size_t unit = text.empty() ? kUnits.npos : kUnits.find(text.back());
    if (unit == kUnits.npos) return number(text, INT64_MAX);
    // The place in kUnits gives the power of two: K is at 0 and shifts by 10, G is at 2 and shifts
    // by 30.
    const auto shift = 10 * (unit + 1);
    const char* const last = text.data() + text.size() - 1;
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), last, value, std::chars_format::fixed);
    const auto most = INT64_MAX >> shift;
    // The range is tested by negation because from_chars also reads "nan", for which both
    // comparisons are false. The upper bound keeps the product below 2^63, so the cast is defined.
    if (error != std::errc() || end != last || !(value >= 0 && value < static_cast<double>(most)))
        throw WrongUse("\"" + text + "\" is no size such as 500G or 2.1G");
    return static_cast<std::uint64_t>(value * static_cast<double>(std::uint64_t{1} << shift));
}

_QZTIME time(const std::string& text) {
    const auto at = Quzon::Infra::readTime(text);
    const _QZTIME packed = Quzon::Infra::packTime(at.value_or(SP_TIME{}));
    if (!at || Quzon::Infra::unpackTime(packed).year != at->year)
        throw WrongUse("\"" + text + "\" is no time such as 2024-03-15T09:07:05");
    return packed;
}

std::string text(_QZTIME packed) {
    const SP_TIME at = Quzon::Infra::unpackTime(packed);
    char text[64];
    std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d", at.year, at.month, at.day, at.hour,
                  at.minute, at.second);
    return text;
}

// openImage and format call this before ide_init runs, so that the image is the one source when
// disks are looked for.
void useImage(const std::string& image) { platform::driveList().setSources({{image}, {}, {}}); }

// Until this program ends, others that write to the image wait: they would take the same clusters.
void lockImage(const std::string& image) {
    // The descriptor is left open on purpose: closing it would give up the lock. O_NONBLOCK keeps
    // the open from hanging on a pipe. A path that can't be opened isn't told here; where a
    // command needs an existing image, openImage tells it.
    const int file = ::open(image.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file >= 0) ::flock(file, LOCK_EX);
}

// Looks for disks anew, then counts them. With the image as the one source, a count of 1 means
// that it was recognised.
bool isRecorderDisk() {
    IdeInfo64 info;
    ide_init();
    return ide_getinfo64(info) == 1;
}

// Opens the image once by itself to get the system's reason for a failure, such as a missing file.
// The count in isRecorderDisk couldn't tell that from a file that is no recorder disk.
void openImage(const std::string& image) {
    useImage(image);
    int error = 0;
    if (!platform::Drive::open(image, error)) throw Failure(image + ": " + std::strerror(error));
    if (!isRecorderDisk()) throw Failure(image + ": no recorder disk, or its first sectors can't be read");
}

// Whether records would be lost with the recorder disk, be they listed or not.
bool holdsRecords() {
    // Anything short of ListedRecords::All counts as holding records, even if the mounted
    // partitions list none. In doubt format refuses the disk instead of emptying it.
    const auto partitions = CQZFSDeviceManager::Instance().MountedPartitions();
    return QzfsGetListedRecords(kDevice) != ListedRecords::All ||
           std::ranges::any_of(partitions,
                               [](const auto& part) { return !part->GetIndex().Records().empty(); });
}

// Whether a PC got the disk back, as `clean` does it, and has written nothing since.
bool isCleaned(const std::string& image) {
    // Needs both marks: a blank first sector and the text that starts the second. A PC that
    // partitions the disk writes to the first sector, and the test then fails. It also fails if
    // the image can't be opened or read, so format leaves such a file alone.
    int error = 0;
    const auto drive = platform::Drive::open(image, error);
    Sector first, second;
    return drive && drive->read(0, first.Bytes()) == 1 && drive->read(1, second.Bytes()) == 1 &&
           first == Sector{} && second.get(Text{0, kSectorSize}).starts_with(clean::kText);
}

// True when nothing was found that isn't sound.
bool tellDamage() {
    // Checks the disk as a whole first, then its partitions by name. list and info call it last,
    // so their table is printed before the damage is told, and take their exit code from it.
    bool isSound = true;
    const auto tell = [&](const std::string& name, const std::string& what) {
        std::fprintf(stderr, "%s: %s\n", name.c_str(), what.c_str());
        isSound = false;
    };
    if (CQZFSDeviceManager::Instance().GetDiskState(kDevice) != CQZFSDeviceManager::DiskState::Sound)
        tell(kDevice, "its signature or partition table is damaged");
    std::set<std::string> names;
    QzfsGetPartitionInfo(kDevice, names);
    for (const std::string& name : names) {
        std::vector<Damage> damage;
        if (QzfsGetDamage(name, damage) != QzfsCode::Ok) tell(name, "can't be mounted");
        for (const Damage& place : damage) {
            // Zero sectors stand for damage that has no place on the disk. Otherwise sector 2048
            // with 8 sectors is told as "sector 2048, 8 long: " before the description.
            const std::string where = place.sectors == 0 ? ""
                                                         : "sector " + std::to_string(place.sector) + ", " +
                                                               std::to_string(place.sectors) + " long: ";
            tell(name, where + place.what);
        }
    }
    return isSound;
}

// Goes from harmless to final: the arguments and shares are checked first, then what the file
// holds, and after that the old content is dropped and the disk written. A new check belongs
// before the file is resized.
int format(const Arguments& arguments) {
    const std::string image = arguments.plain(1);
    const std::uint64_t bytes = size(arguments.option("size"));
    const std::string list = arguments.find("partitions").value_or("1");
    std::vector<std::uint32_t> percents;
    // One character is a count of partitions, anything longer is a list of percents: "4" makes
    // four partitions, while "100" asks for one with the whole disk.
    if (list.find(',') == list.npos && list.size() == 1) {
        const auto count = static_cast<std::uint32_t>(number(list, 4));
        if (count == 0) throw WrongUse("a disk has 1 to 4 partitions");
        // Takes differences of running totals, so that rounding loses nothing: three partitions
        // get 33, 66 - 33 = 33 and 100 - 66 = 34, which add up to 100.
        for (std::uint32_t i = 0; i < count; ++i) percents.push_back(100 * (i + 1) / count - 100 * i / count);
    } else {
        std::istringstream shares(list);
        for (std::string share; std::getline(shares, share, ',');)
            percents.push_back(static_cast<std::uint32_t>(number(share, 100)));
    }

    CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    // The division drops a last part that is smaller than a sector.
    const auto shares = DivideDisk(bytes / kSectorSize, percents);
    const bool fits =
        std::ranges::all_of(shares, [](const PartitionShare& share) { return CanFormat(share.partition); });
    // No disk is known yet: the manager looks at the shares alone. Until they are right the image stays.
    if (!fits || manager.SetPartitionList(kDevice, shares) == CQZFSDeviceManager::BadPartitions)
        throw Failure("the shares must add up to 100, and each partition needs 2.1G");

    lockImage(image);
    useImage(image);
    // Nobody wants a video, or a real disk, to become an empty image because of a slip.
    if (fs::exists(image) && !fs::is_regular_file(image)) throw Failure(image + ": is no ordinary file");
    // Tests for the file first, as a new image has nothing to look at. The answer decides which of
    // the two refusals below applies: records on a recorder disk, or foreign content in another
    // file.
    const bool isDisk = fs::exists(image) && isRecorderDisk();
    if (isDisk && holdsRecords())
        throw Failure(image + ": holds records; \"qzfs-image clean\" gives them up first");
    if (!isDisk && fs::exists(image) && fs::file_size(image) > 0 && !isCleaned(image))
        throw Failure(image + ": holds something else; delete it first");
    // Append mode creates a missing file, which resize_file needs, and leaves the content of an
    // existing one alone.
    std::ofstream(image, std::ios::app).close();
    fs::resize_file(image, bytes);  // a size that can't be had is refused before anything is lost
    // Going through zero drops all the old content. The file then grows back as a hole that reads
    // as zeros, so where the file system supports holes it takes room just for what is written.
    fs::resize_file(image, 0);
    fs::resize_file(image, bytes);

    ide_init();  // forgets what was there, its size above all
    if (manager.AddDisk(kDevice) != 0 || manager.FormatDisk(kDevice, shares) != 0)
        throw Failure(image + ": can't be written");
    return 0;
}

// Gives null if there is no partition to use as well as if the writer can't be opened on it.
// NewRecord::open turns both into one message.
std::unique_ptr<PartitionWriter> openForWriting(const std::string& name) {
    const PartitionUse use = CQZFSDeviceManager::Instance().UsePartition(name);
    return use.partition ? PartitionWriter::Open(*use.partition) : nullptr;
}

// A record that is being put onto the partition that the arguments name.
class NewRecord {
public:
    // Finds the partition, opens its writer and starts the record, in that order. The number is
    // turned back into text, so "00" becomes "0" and fits both the partition's name and the record
    // name told at the end.
    NewRecord(const Arguments& arguments, const PartitionWriter::About& about, std::uint64_t bytes)
        : partition_(std::to_string(number(arguments.find("partition").value_or("0"), 33))),
          writer_(open(arguments.plain(1))),
          record_(*writer_, about) {
        // Asks for the whole size at once, so that a file too large is refused before any of its
        // bytes are written.
        require(bytes <= writer_->FreeBytes());
    }

    void write(std::span<const std::uint8_t> bytes) { require(record_.Write(bytes)); }
    // Tells the record's name.
    void finish() {
        // The record has to be finished before its writer is closed. The name is printed after
        // both have succeeded, as partition, slash and first cluster, for instance "0/1234": the
        // form that cat takes.
        require(record_.Finish() && writer_->Close());
        std::printf("%s/%u\n", partition_.c_str(), record_.FirstCluster());
    }

private:
    // Runs while the object is still being built, so it may use partition_ but not the fields
    // after it. The lock comes before the image is opened: what is read then includes what an
    // earlier writer left.
    std::unique_ptr<PartitionWriter> open(const std::string& image) const {
        lockImage(image);
        openImage(image);
        std::set<std::string> names;
        QzfsGetPartitionInfo(kDevice, names);
        // Asked separately, so that a wrong number is told apart from a partition that exists but
        // can't be written.
        if (!names.contains(kDevice + "-" + partition_))
            throw Failure("there is no partition " + partition_ + ": the disk has " +
                          std::to_string(names.size()) + ", counted from 0");
        auto writer = openForWriting(kDevice + "-" + partition_);
        if (!writer)
            throw Failure("partition " + partition_ + ": damaged, made by a recorder, or can't be written");
        return writer;
    }
    void require(bool hasRoom) const {
        if (!hasRoom) throw Failure("partition " + partition_ + ": has no room for it");
    }

    // The order of these fields matters, as they are initialised in it: opening the writer uses
    // partition_, and the record refers to the writer. They are destroyed in reverse, so the
    // record goes before its writer.
    const std::string partition_;
    const std::unique_ptr<PartitionWriter> writer_;
    PartitionWriter::Record record_;
};

// A directory can be opened as a stream on Linux, so the kind of file is tested too. add also
// needs a regular file to learn its size beforehand.
std::ifstream openFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file || !fs::is_regular_file(path)) throw Failure(path + ": can't be read");
    return file;
}

// Options and the input file are checked before NewRecord is made, as that locks and opens the
// image. A slip in the arguments thus never waits for another writer.
int add(const Arguments& arguments) {
    const std::string path = arguments.plain(2);
    const PartitionWriter::About about{
        .channel = static_cast<std::uint8_t>(channel(arguments.option("channel"))),
        .type = static_cast<std::uint8_t>(number(arguments.option("type"), 255)),
        .start = time(arguments.option("start")),
        .end = time(arguments.option("end"))};
    // Relies on packed times comparing in the order of the times they stand for. An end equal to
    // the start is allowed.
    if (about.end < about.start) throw WrongUse("the record ends before it starts");
    std::ifstream file = openFile(path);
    NewRecord record(arguments, about, fs::file_size(path));
    std::vector<char> buffer(1 << 20);
    // The read that meets the end makes the stream false, but gcount still tells how much came, so
    // the tail is written before the loop ends. A file of 2.5 MiB is written as 1, 1 and 0.5 MiB.
    while (file) {
        file.read(buffer.data(), static_cast<std::streamsize>(buffer.size()));
        record.write(
            {reinterpret_cast<const std::uint8_t*>(buffer.data()), static_cast<std::size_t>(file.gcount())});
    }
    // The loop also ends on a read error, which bad() tells from the normal end. Throwing here
    // skips finish(), so no name is printed for a record cut short.
    if (file.bad()) throw Failure(path + ": can't be read to its end");
    record.finish();
    return 0;
}

std::string readPicture(const std::string& path) {
    std::ifstream file = openFile(path);
    std::string picture(std::istreambuf_iterator<char>(file), {});
    if (file.bad()) throw Failure(path + ": can't be read to its end");
    // The two bytes with which JPEG data starts. An empty or one-byte file fails here as well.
    if (!picture.starts_with("\xFF\xD8")) throw Failure(path + ": is no JPEG file");
    return picture;
}

// Loads all pictures before the image is touched, because the index with their lengths and times
// has to be written ahead of them. The record is that index followed by the pictures, in the order
// of the arguments.
int addSnapshots(const Arguments& arguments) {
    const std::vector<std::string> paths = arguments.plainFrom(2);
    const auto every = static_cast<std::int64_t>(number(arguments.find("every").value_or("1"), 86400));
    const auto camera = static_cast<std::uint8_t>(channel(arguments.option("channel")));
    const std::int64_t start =
        Quzon::Infra::toSeconds(Quzon::Infra::unpackTime(time(arguments.option("start"))));
    std::vector<std::string> pictures;
    std::vector<Quzon::Infra::SnapshotEntry> entries;
    std::uint64_t bytes = 0;
    for (const std::string& path : paths) {
        // The number of entries so far is the number of this picture, so this must come before the
        // push_back. With a start of 09:07:05 and --every 10, the pictures get 09:07:05, 09:07:15
        // and 09:07:25. Zero is allowed and gives them all the same time.
        const auto taken = Quzon::Infra::toTime(start + every * std::ssize(entries));
        pictures.push_back(readPicture(path));
        // If the seconds lead to no valid time, value() throws, and main ends with exit code 1.
        entries.push_back({.length = static_cast<std::uint32_t>(pictures.back().size()),
                           .time = Quzon::Infra::packTime(taken.value())});
        bytes += pictures.back().size();
        // Tested after each picture, which also bounds the memory taken. A length too large for
        // the 32-bit field above is caught here too, before the entries are used.
        if (bytes > INT32_MAX) throw Failure("these are too many for one record");
    }
    const std::vector<std::uint8_t> index = Quzon::Infra::SnapshotIndex::Write(entries);
    NewRecord record(arguments,
                     {.channel = camera,
                      .type = RecordType::Snapshot,
                      .start = entries.front().time,
                      .end = entries.back().time},
                     index.size() + bytes);
    record.write(index);
    for (const std::string& picture : pictures)
        record.write({reinterpret_cast<const std::uint8_t*>(picture.data()), picture.size()});
    record.finish();
    return 0;
}

// Prints the table first and then tells the damage, so the exit code can be 1 although records
// were listed.
int list(const Arguments& arguments) {
    openImage(arguments.plain(1));
    constexpr std::uint32_t kMost = 34 * superblock::kRingEntries;
    std::vector<_FILE_INFO> records;
    std::uint32_t count = 0;
    // A full buffer may mean that there are more records, so the query is repeated with twice the
    // room until some is left over. With 5000 records, the first round fills 4096 and the second
    // finds 5000 in 8192. The empty vector and a count of 0 let the first round start.
    for (std::uint32_t room = 4096; count == records.size() && room <= kMost; room *= 2) {
        records.resize(room);
        // Goes in as the room there is and comes back as the number of records found.
        count = room;
        QueryRecords({.end = 0xFFFFFFFF}, count, records.data());
    }
    std::printf("record\tchannel\ttype\tstart\tend\tKiB\n");
    for (std::uint32_t i = 0; i < count; ++i) {
        const _FILE_INFO& record = records[i];
        // Skips the device name and its hyphen: "PhysicalDrive0-2" prints as "2", and with the
        // first cluster becomes a name that cat understands. The channel is counted from 1 again,
        // as on the command line.
        std::printf("%s/%u\t%d\t%u\t%s\t%s\t%u\n", record.partitionName + kDevice.size() + 1,
                    record.firstCluster, record.channel + 1, record.type, text(record.startTime).c_str(),
                    text(record.endTime).c_str(), record.kibibytes);
    }
    return tellDamage() ? 0 : 1;
}

// Writes the record at its full length even where the disk can't be read: such stretches become
// zeros, so offsets in the output match those in the record. Remarks go to standard error, apart
// from the bytes.
int cat(const Arguments& arguments) {
    const std::string name = arguments.plain(2);
    const std::size_t slash = name.find('/');
    if (slash == name.npos) throw WrongUse("\"" + name + "\" is no record as list names them");
    openImage(arguments.plain(1));
    const auto reader =
        RecordReader::Open(CQZFSDeviceManager::Instance().UsePartition(kDevice + "-" + name.substr(0, slash)),
                           static_cast<std::uint32_t>(number(name.substr(slash + 1), UINT32_MAX)));
    if (!reader) throw Failure(name + ": there is no such record");

    // Tries a single byte at an offset. A successful read may still have given nothing, so done is
    // tested too. It moves the reader.
    const auto canRead = [&](std::int64_t at) {
        std::uint8_t byte = 0;
        std::size_t done = 0;
        reader->Seek(static_cast<std::uint64_t>(at));
        return reader->Read({&byte, 1}, done) && done == 1;
    };
    const auto length = static_cast<std::int64_t>(reader->Length());
    std::int64_t lost = 0;
    std::vector<std::uint8_t> buffer(1 << 20);
    const auto write = [&](std::size_t bytes) {
        if (std::fwrite(buffer.data(), 1, bytes, stdout) != bytes)
            throw Failure("the output can't be written");
    };
    // Has no step of its own, as both branches move at forward.
    for (std::int64_t at = 0; at < length;) {
        std::size_t done = 0;
        // Needed in each round, because canRead may have left the reader elsewhere.
        reader->Seek(static_cast<std::uint64_t>(at));
        if (reader->Read(buffer, done)) {
            write(done);
            at += static_cast<std::int64_t>(done);
            continue;
        }
        // What follows keeps its place.
        const std::int64_t end = Quzon::Infra::findReadable(at, length, canRead);
        // The failed read may have left bytes in the buffer, so it is cleared as a whole once and
        // then written as often as needed: a gap of 2.5 MiB goes out as 1, 1 and 0.5 MiB of zeros.
        std::ranges::fill(buffer, std::uint8_t{0});
        lost += end - at;
        for (; at < end; at += std::min(end - at, std::ssize(buffer)))
            write(static_cast<std::size_t>(std::min(end - at, std::ssize(buffer))));
    }
    if (lost > 0)
        std::fprintf(stderr, "%s: %llu bytes can't be read and are zero\n", name.c_str(),
                     static_cast<unsigned long long>(lost));
    if (!reader->IsWhole()) std::fprintf(stderr, "%s: a part of the record may be missing\n", name.c_str());
    if (!reader->IsLengthExact())
        std::fprintf(stderr,
                     "%s: its length is known to the KiB only: the end may hold old bytes of the disk\n",
                     name.c_str());
    // Zero promises that the output is exactly the record; any of the three remarks above makes it
    // 1.
    return lost == 0 && reader->IsWhole() && reader->IsLengthExact() ? 0 : 1;
}

void describe(const CDriverParam& partition) {
    const Sector block = partition.GetSuperblock();
    const std::uint32_t clusters = block.get(superblock::kClusters),
                        last = block.get(superblock::kLastCluster);
    std::printf("%s\n", partition.Name().c_str());
    std::printf("  identifier      %s\n", std::string(block.get(superblock::kIdentifier)).c_str());
    std::printf("  first sector    %llu\n", static_cast<unsigned long long>(block.get(superblock::kStart)));
    // Two sectors make a KiB. Dividing by 2ull also gives the value the type that %llu expects.
    std::printf("  cluster size    %llu KiB\n", block.get(superblock::kClusterSectors) / 2ull);
    // The last cluster is an index, so one more is the count: 9 means 10 used. The reserved
    // clusters are the least: with 4 reserved and a last cluster of 0, 4 are told. A last cluster
    // of 0xFFFFFFFF wraps to 0 and gives the reserved ones as well.
    std::printf("  clusters used   %u of %u\n", std::max(last + 1, block.get(superblock::kReservedClusters)),
                clusters);
    std::printf("  records         %zu\n", partition.GetIndex().Records().size());
    for (const NamedArea& area : partition.GetNamedAreas())
        std::printf("  area            %s, %llu KiB\n", area.name.c_str(),
                    static_cast<unsigned long long>(area.sectors / 2));
}

// Describes just the partitions that could be mounted; one that couldn't is named by tellDamage.
int info(const Arguments& arguments) {
    openImage(arguments.plain(1));
    for (const auto& partition : CQZFSDeviceManager::Instance().MountedPartitions()) describe(*partition);
    return tellDamage() ? 0 : 1;
}

// openImage refuses a file that is no recorder disk, so a mistyped path to some other file isn't
// erased. Afterwards isCleaned knows the image by its first two sectors, and format accepts it
// again.
int clean(const Arguments& arguments) {
    lockImage(arguments.plain(1));
    openImage(arguments.plain(1));
    // The image is the only disk, so its index is 0.
    if (FormatDiskByIndex(0) != EraseResult::Done) throw Failure(arguments.plain(1) + ": can't be written");
    return 0;
}

// Looks up the command and checks the words and options against its entry before running it, so a
// command never sees an option it doesn't know. A new command needs its function and its limits in
// this table.
int run(const Arguments& arguments) {
    struct Command {
        int (*run)(const Arguments&);
        Allowed allowed;
    };
    const std::map<std::string, Command> commands{
        {"format", {format, {2, {"size", "partitions"}}}},
        {"add", {add, {3, {"channel", "type", "start", "end", "partition"}}}},
        {"snapshots", {addSnapshots, {SIZE_MAX, {"channel", "start", "every", "partition"}}}},
        {"list", {list, {2, {}}}},
        {"cat", {cat, {3, {}}}},
        {"info", {info, {2, {}}}},
        {"clean", {clean, {2, {}}}}};
    const auto command = commands.find(arguments.plain(0));
    if (command == commands.end()) throw WrongUse("there is no command \"" + arguments.plain(0) + "\"");
    arguments.check(command->second.allowed);
    return command->second.run(arguments);
}

}  // namespace

int main(int count, char** values) {
    // The log would mix with what is printed here; everything it tells of damage is told here, too.
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    // Looked for before the arguments are split, since "--help" as an option would ask for a
    // value. It counts wherever it stands.
    if (count > 1 &&
        std::any_of(values + 1, values + count, [](auto* value) { return value == "--help"sv; })) {
        std::fputs(kUsage, stdout);
        return 0;
    }
    try {
        const int result = run(Arguments(count, values));
        // Output is buffered, so a full disk may show no sooner than here. The flush is inside the
        // try so that such an error is told and changes the exit code.
        if (std::fflush(stdout) != 0 || std::ferror(stdout)) throw Failure("the output can't be written");
        return result;
    } catch (const WrongUse& error) {
        std::fprintf(stderr, "%s\n\n%s", error.what(), kUsage);
        // 2 tells a wrong command line from a failure at work, which gives 1.
        return 2;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
