/*
 * Reads a record piece by piece and puts zeros where the disk fails, so that offsets stay true.
 * Open comes first, as the rest needs its reader and size; Choose then sets the piece, and Read or
 * IsWhole move position_ through it. Both hand their bytes to one check, from which IsIncomplete
 * and GetSpan answer.
 */
#include "desktop/vexomodule/RecordBytes.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <filesystem>
#include <utility>

#include "desktop/vexomodule/Creators.h"
#include "desktop/vexomodule/LibraryTime.h"
#include "infra/Records/FrameHole.h"
#include "infra/Utils/BadPlace.h"
#include "infra/Utils/Path.h"
#include "infra/Utils/RecordEnd.h"
#include "qzplay/include/FileReader.h"
#include "qzplay/include/RecordCheck.h"

namespace VEXO_MODULE {
namespace {

constexpr int kRead = 1;
constexpr std::int64_t kSector = 512;

// How long the list of records says that it is: the path of a record on a disk tells that in its last folder.
std::int64_t ListedKibibytes(const std::string& path) {
    // A folder named 2048 means 2048 KiB. Without a number it stays 0, and no record counts as too
    // short.
    const std::string text = std::filesystem::path(path).parent_path().filename();
    std::uint32_t kibibytes = 0;
    if (Quzon::Infra::isDiskRecord(path)) std::from_chars(text.data(), text.data() + text.size(), kibibytes);
    return kibibytes;
}

}  // namespace

CRecordBytes::CRecordBytes(std::string path, CreateReader createReader)
    : path_(std::move(path)), createReader_(std::move(createReader)) {}

std::shared_ptr<qzplay::IFileImpl> CRecordBytes::OpenReader() const {
    auto reader = createReader_();
    return reader && reader->OpenEx(path_.c_str(), kRead, nullptr) ? reader : nullptr;
}

bool CRecordBytes::Open() {
    VEXO_FileStat stat{};
    // Stays set if opening fails, which tells an unreadable record from an empty one.
    isIncomplete_ = true;
    reader_ = OpenReader();
    if (!reader_ || !reader_->GetStat(&stat)) return false;
    size_ = stat.size;
    // Rounded up: 1025 bytes count as 2 KiB.
    isIncomplete_ = (size_ + 1023) / 1024 < ListedKibibytes(path_);
    Choose({FindFrames()});
    return size_ > 0;
}

// The probe moves the reader but not position_, so Choose has to come before the next Read.
bool CRecordBytes::HasEnd() { return !isIncomplete_ && CanRead(size_ - 1); }

// The reader begins there by itself, but doesn't say where that is.
std::int64_t CRecordBytes::FindFrames() {
    return Quzon::Infra::findRecordBegin(size_, [this](std::int64_t at, std::span<std::uint8_t> bytes) {
        return reader_->Seek(at, 0) &&
               reader_->Read(bytes.data(), static_cast<int>(bytes.size())) == std::ssize(bytes);
    });
}

// The end is clamped first because it limits the beginning: in a record of 1000 bytes, a piece
// from 1200 on is empty. What was found incomplete stays so for later pieces, while the check
// starts anew.
void CRecordBytes::Choose(const RecordPiece& piece) {
    end_ = std::clamp<std::int64_t>(piece.end, 0, size_);
    position_ = gapEnd_ = std::clamp<std::int64_t>(piece.begin, 0, end_);
    isIncomplete_ = isIncomplete_ || !piece.hasLeadIn;
    reader_->Seek(position_, 0);
    check_ = nullptr;
}

void CRecordBytes::Check(std::span<const std::uint8_t> bytes) {
    if (!check_) check_ = CreateRecordCheck();
    check_->Add(bytes.data(), static_cast<int>(bytes.size()));
}

bool CRecordBytes::IsIncomplete() const {
    VEXO_RecordState state{};
    if (check_) check_->GetState(&state);
    return isIncomplete_ || state.hasHole != 0;
}

ClockSpan CRecordBytes::GetSpan() const {
    VEXO_RecordState state{};
    if (check_) check_->GetState(&state);
    return {FromLibraryTime(state.first), FromLibraryTime(state.last)};
}

bool CRecordBytes::IsWhole(const std::stop_token& stop) {
    std::vector<std::uint8_t> buffer(static_cast<std::size_t>(std::min<std::int64_t>(Left(), 1 << 20)));
    while (!IsIncomplete() && Left() > 0 && !stop.stop_requested()) {
        const int count =
            reader_->Read(buffer.data(), static_cast<int>(std::min(std::ssize(buffer), Left())));
        // The loop only runs while this is false, so no earlier finding is lost.
        isIncomplete_ = count <= 0;
        position_ += std::max(count, 0);
        const auto read = std::span(buffer).first(static_cast<std::size_t>(std::max(count, 0)));
        Check(read);
        // Behind the piece something follows: zeros up to there stand in the place of frames.
        isIncomplete_ =
            isIncomplete_ ||
            (Left() == 0 && hasZeroSector(read.last(std::min<std::size_t>(read.size(), kSector))));
    }
    // After a stop this speaks only for what was read until then.
    return !IsIncomplete();
}

std::size_t CRecordBytes::Read(std::span<std::uint8_t> buffer, const std::stop_token& stop) {
    // From the beginning of a sector on, large pieces come straight from the disk.
    const std::int64_t most = std::min<std::int64_t>(buffer.size(), INT_MAX) - position_ % kSector;
    // At position 700, 188 bytes into a sector, a buffer of 1 MiB takes 1048388 bytes and the next
    // read starts at 1049088, a sector's beginning.
    const std::int64_t count = ReadOn(buffer.first(static_cast<std::size_t>(std::min(most, Left()))), stop);
    position_ += count;
    Check(buffer.first(static_cast<std::size_t>(count)));
    return static_cast<std::size_t>(count);
}

std::int64_t CRecordBytes::ReadOn(std::span<std::uint8_t> buffer, const std::stop_token& stop) {
    if (buffer.empty() || stop.stop_requested()) return 0;
    // Inside a known gap the disk isn't asked again. A gap of 3 MiB takes at least three calls
    // with a buffer of 1 MiB.
    if (position_ >= gapEnd_) {
        const int count = reader_->Read(buffer.data(), static_cast<int>(buffer.size()));
        if (count > 0) {
            const auto read = buffer.first(static_cast<std::size_t>(count));
            // Looks only at bytes from the disk; the zeros filled in below don't count as data.
            hasData_ = hasData_ || std::ranges::any_of(read, [](std::uint8_t byte) { return byte != 0; });
            return count;
        }
        isIncomplete_ = true;
        FindEndOfGap(stop);
        if (isDiskGone_ || stop.stop_requested()) return 0;
    }
    const std::int64_t zeros = std::min<std::int64_t>(buffer.size(), gapEnd_ - position_);
    std::fill_n(buffer.begin(), zeros, std::uint8_t{0});
    return zeros;
}

void CRecordBytes::FindEndOfGap(const std::stop_token& stop) {
    // After a stop every place passes as readable, which ends the search early. The result means
    // nothing then, and ReadOn returns before using it.
    const auto canRead = [&](std::int64_t at) { return stop.stop_requested() || CanRead(at); };
    gapEnd_ = Quzon::Infra::findReadable(position_, end_, canRead, kSector);
    // A record whose end is lost can still be opened.
    if (gapEnd_ == end_) isDiskGone_ = !OpenReader();
    // The probes moved the reader. ReadOn doesn't seek, so it must already stand where reading
    // goes on after the zeros.
    reader_->Seek(gapEnd_, 0);
}

bool CRecordBytes::CanRead(std::int64_t position) {
    std::uint8_t byte = 0;
    return reader_->Seek(position, 0) && reader_->Read(&byte, 1) == 1;
}

}  // namespace VEXO_MODULE
