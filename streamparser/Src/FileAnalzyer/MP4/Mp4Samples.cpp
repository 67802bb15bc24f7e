/*
 * Joins the separate tables of a track into one sample after the other, with position, length,
 * times, key flag and format. CMp4Runs and CMp4Keys hold cursors that go forward only, and
 * CMp4Samples::Next moves them in step. To look ahead, copy the object: the copy has cursors of
 * its own over the same bytes.
 */
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Samples.h"

#include <algorithm>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Box.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kNumber = 4;

}  // namespace

CMp4Table::CMp4Table(Bytes box, std::size_t before, std::size_t columns) : columns_(columns) {
    Infra::ByteReader reader(box);
    reader.skip(before);
    const std::uint32_t rows = reader.be<std::uint32_t>();
    data_ = reader.rest();
    // A count of 1000 over 80 bytes with two columns leaves 80 / 8 = 10 rows.
    rows_ = static_cast<std::uint32_t>(std::min<std::uint64_t>(rows, data_.size() / (kNumber * columns)));
}

// Doesn't check the row, so callers have to compare it with Rows() first.
std::uint32_t CMp4Table::At(std::uint32_t row, std::size_t column) const {
    return Infra::getBe<std::uint32_t>(&data_[kNumber * (std::size_t{row} * columns_ + column)]);
}

std::uint64_t CMp4Runs::Count() const {
    std::uint64_t count = 0;
    for (std::uint32_t row = 0; row < table_.Rows(); ++row) count += table_.At(row);
    return count;
}

// Gives 0 behind the last row or without a table, which for shifts means that display and decoding
// times agree.
std::uint32_t CMp4Runs::Value() const { return row_ < table_.Rows() ? table_.At(row_, 1) : 0; }

// With the rows 3 x 100 and 2 x 50, taking 4 gives 300 + 50 = 350 and leaves the cursor one sample
// into the second row. Rows with a count of 0 are stepped over.
std::uint64_t CMp4Runs::Take(std::uint64_t samples) {
    std::uint64_t sum = 0;
    while (samples > 0 && row_ < table_.Rows()) {
        const std::uint64_t taken = std::min<std::uint64_t>(table_.At(row_) - taken_, samples);
        sum += taken * table_.At(row_, 1);
        samples -= taken;
        taken_ += static_cast<std::uint32_t>(taken);
        if (taken_ < table_.At(row_)) break;
        ++row_;
        taken_ = 0;
    }
    return sum;
}

std::vector<PictureRun> CMp4Runs::All() const {
    std::vector<PictureRun> runs(table_.Rows());
    for (std::uint32_t row = 0; row < table_.Rows(); ++row) runs[row] = {table_.At(row, 1), table_.At(row)};
    return runs;
}

CMp4Keys::CMp4Keys(Bytes tables) {
    for (Mp4Box box; TakeBox(tables, box);) {
        if (box.name != "stss" && box.name != "stps") continue;
        // A list counts by being there, even if it is empty.
        hasAll_ = false;
        lists_[box.name == "stss" ? 0 : 1].numbers = CMp4Table(box.content, kNumber, 1);
    }
}

// Numbers must not go down from call to call, since the rows passed aren't visited again. Leaving
// some out is fine, as happens when sound is joined.
bool CMp4Keys::Has(std::uint64_t number) {
    const auto isEmpty = [](const List& list) { return list.numbers.Rows() == 0; };
    bool has = hasAll_ || (number == 1 && std::ranges::all_of(lists_, isEmpty));
    for (List& list : lists_) {
        while (list.row < list.numbers.Rows() && list.numbers.At(list.row) < number) ++list.row;
        has = has || (list.row < list.numbers.Rows() && list.numbers.At(list.row) == number);
    }
    return has;
}

CMp4Samples::CMp4Samples(Bytes tables, const Mp4SoundBlock& block, std::int64_t fileLength)
    : keys_(tables), block_(block) {
    for (Mp4Box box; TakeBox(tables, box);) {
        if (box.name == "stts") durations_ = CMp4Runs(box.content);
        if (box.name == "ctts") shifts_ = CMp4Runs(box.content);
        if (box.name == "stsc") chunkRuns_ = CMp4Table(box.content, kNumber, 3);
        if (box.name == "stco" || box.name == "co64") {
            areChunksWide_ = box.name == "co64";
            chunks_ = CMp4Table(box.content, kNumber, areChunksWide_ ? 2 : 1);
        }
        if (box.name == "stsz") {
            Infra::ByteReader reader(box.content);
            reader.skip(kNumber);
            length_ = reader.be<std::uint32_t>();
            lengths_ = CMp4Table(box.content, 2 * kNumber, 1);
            // The reader stands at the count here. With a common length no table backs that
            // number, so it is limited further down.
            count_ = length_ > 0 ? reader.be<std::uint32_t>() : lengths_.Rows();
        }
    }
    // Samples that take no room in the table do so in the file.
    if (length_ > 0) {
        // Whole blocks that fit into the file, times their samples: 1000 bytes with blocks of 34
        // bytes and 64 samples allow 29 * 64 = 1856.
        const std::uint64_t bytes = block_.bytes > 0 ? block_.bytes : length_;
        count_ = std::min(count_, static_cast<std::uint64_t>(fileLength) / bytes * block_.samples);
    }
    // Samples without a duration are left out, so a track without "stts" has none at all.
    count_ = std::min(count_, durations_.Count());
}

std::int64_t CMp4Samples::ChunkPosition(std::uint32_t chunk) const {
    if (!areChunksWide_) return chunks_.At(chunk);
    // Wide positions take two columns, the upper half first.
    return static_cast<std::int64_t>(std::uint64_t{chunks_.At(chunk)} << 32 | chunks_.At(chunk, 1));
}

bool CMp4Samples::BeginChunk() {
    // Loops because a run may give its chunks 0 samples.
    while (leftInChunk_ == 0) {
        if (chunk_ >= chunks_.Rows() || chunkRuns_.Rows() == 0) return false;
        // From here on chunk_ is the current chunk counted from 1, as the first column of "stsc"
        // counts. With rows starting at 1 and 4, chunks 1 to 3 use the first and later ones the
        // second.
        position_ = ChunkPosition(chunk_++);
        while (chunkRun_ + 1 < chunkRuns_.Rows() && chunkRuns_.At(chunkRun_ + 1) <= chunk_) ++chunkRun_;
        leftInChunk_ = chunkRuns_.At(chunkRun_, 1);
    }
    return true;
}

bool CMp4Samples::Next(Mp4Sample& sample) {
    if (taken_ >= count_ || !BeginChunk()) return false;
    std::uint64_t samples = 1;
    if (block_.bytes > 0) {
        const std::uint64_t left = std::min<std::uint64_t>(leftInChunk_, count_ - taken_);
        // At least one block, even where fewer samples are left than it lasts; the length is then
        // still that of a whole block. With single samples of 2 bytes and 2048 together, a chunk
        // of 5000 gives frames of 2048, 2048 and 904.
        const std::uint64_t blocks = std::clamp<std::uint64_t>(left / block_.samples, 1, block_.together);
        samples = std::min(blocks * block_.samples, left);
        sample.length = blocks * block_.bytes;
    } else {
        sample.length = length_ > 0 ? length_ : lengths_.At(static_cast<std::uint32_t>(taken_));
    }
    sample.number = static_cast<std::uint32_t>(taken_ + 1);
    sample.position = position_;
    sample.time = time_;
    // Shifts are read as signed, as some files show samples before their decoding time. The sum is
    // formed unsigned, so damaged values wrap instead of overflowing.
    const std::int64_t shift = static_cast<std::int32_t>(shifts_.Value());
    sample.display = static_cast<std::int64_t>(time_ + static_cast<std::uint64_t>(shift));
    sample.isKey = keys_.Has(sample.number);
    // The table counts formats from 1; a 0 is treated like 1.
    sample.format = std::max(chunkRuns_.At(chunkRun_, 2), 1u) - 1;

    // Everything above reads the cursors at the first sample of the frame, so they may move only
    // now, and all by the same number.
    time_ += durations_.Take(samples);
    shifts_.Take(samples);
    taken_ += samples;
    leftInChunk_ -= static_cast<std::uint32_t>(samples);
    position_ = static_cast<std::int64_t>(static_cast<std::uint64_t>(position_) + sample.length);
    return true;
}

std::int64_t CMp4Samples::FirstDisplay() const {
    constexpr int kMostBefore = 16;
    // Works on a copy, so the walk itself stays where it is. Of up to 17 samples the earliest
    // display counts: 2000, 5000, 1000 gives 1000.
    CMp4Samples samples = *this;
    std::int64_t first = INT64_MAX;
    Mp4Sample sample;
    for (int i = 0; i <= kMostBefore && samples.Next(sample); ++i) first = std::min(first, sample.display);
    return first == INT64_MAX ? 0 : first;
}

}  // namespace Quzon::StreamParser
