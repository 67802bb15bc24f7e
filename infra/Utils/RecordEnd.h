#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace Quzon::Infra {

// How a record ends. Where a copy broke off or the power went, the file ends inside a frame, and often zeros
// fill it from there on.
struct RecordEnd {
    // Where its data ends: the size, or where such zeros begin.
    std::int64_t position = 0;
    bool isCutOff = false;  // inside a frame
    bool isZeroed = false;  // and zeros stand where that frame ended: the file goes on behind it
};

// Reads all of these bytes at a place of the record. False when that can't be done.
using ReadRecord = std::function<bool(std::int64_t at, std::span<std::uint8_t> bytes)>;

// Where its frames begin: behind the header that a record on a disk may have.
std::int64_t findRecordBegin(std::int64_t size, const ReadRecord& read);
// Knows records made of the recorders' own frames, and AVI files. Of others, and of what can't be read, it
// says that they are whole. Reads backward from the end, mostly no more than one frame.
RecordEnd findRecordEnd(std::int64_t size, const ReadRecord& read);
// Tells only whether it is cut off, after a few reads however many zeros follow. Where larger parts of it are
// missing farther ahead, and zeros stand there and at the end, it is taken for cut off, too.
bool isRecordCutOff(std::int64_t size, const ReadRecord& read);

}  // namespace Quzon::Infra
