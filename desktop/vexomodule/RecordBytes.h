#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "desktop/vexomodule/ClockSpan.h"

namespace qzplay {
class IFileImpl;
class IRecordCheck;
}  // namespace qzplay

namespace VEXO_MODULE {

// A part of a record, counted from the record's beginning.
struct RecordPiece {
    std::int64_t begin = 0;
    std::int64_t end = INT64_MAX;  // that of the record, if it ends before
    // What players need from here on, and the record told only earlier: it stands before the piece.
    std::vector<std::uint8_t> leadIn{};
    bool hasLeadIn = true;     // all of it could be found
    bool isBeginning = false;  // of the record, from its first key frame on
    bool hasPictures = true;   // else it is where those would lie that weren't found
    bool isOfSound = false;    // the record has none anywhere
};

// The bytes of a record as they are taken along. Those that the disk can't give are zeros, so that all others
// stand where they stood. One thread at a time uses it.
class CRecordBytes {
public:
    // Makes readers for records of this kind, see FileReader.h of the play library.
    using CreateReader = std::function<std::shared_ptr<qzplay::IFileImpl>()>;

    CRecordBytes(std::string path, CreateReader createReader);

    // False when the record can't be read at all, or has no bytes: that one isn't incomplete. It then stands
    // where the frames begin.
    bool Open();
    // Whether the record is as long as its disk says, and can be read to its last byte. Moves.
    bool HasEnd();
    void Choose(const RecordPiece& piece);
    // Whether the disk gives all of the piece that was chosen, and of a record as long as the disk says. One
    // failed read tells. Moves.
    bool IsWhole(const std::stop_token& stop);
    std::int64_t Position() const { return position_; }
    std::int64_t Left() const { return end_ - position_; }

    // Some of what follows, as much as is read fast at once. 0 at the end of the piece, when the disk is
    // gone, and after a stop. The buffer has more than a sector.
    std::size_t Read(std::span<std::uint8_t> buffer, const std::stop_token& stop);

    bool IsDiskGone() const { return isDiskGone_; }
    // Whether anything but zeros could be had so far.
    bool HasData() const { return hasData_; }
    // Whether something is missing in what was read, or in the record itself: the disk couldn't give it, or
    // had zeros in its place, as images of failing disks do.
    bool IsIncomplete() const;
    // Of the pictures in what was read.
    ClockSpan GetSpan() const;

private:
    std::shared_ptr<qzplay::IFileImpl> OpenReader() const;
    std::int64_t FindFrames();
    std::int64_t ReadOn(std::span<std::uint8_t> buffer, const std::stop_token& stop);
    void FindEndOfGap(const std::stop_token& stop);
    bool CanRead(std::int64_t position);
    void Check(std::span<const std::uint8_t> bytes);

    const std::string path_;
    const CreateReader createReader_;
    std::shared_ptr<qzplay::IFileImpl> reader_;
    std::shared_ptr<qzplay::IRecordCheck> check_;  // of the piece
    std::int64_t size_ = 0;
    std::int64_t position_ = 0, end_ = 0;
    std::int64_t gapEnd_ = 0;  // up to here there are zeros
    bool isDiskGone_ = false, hasData_ = false, isIncomplete_ = false;
};

}  // namespace VEXO_MODULE
