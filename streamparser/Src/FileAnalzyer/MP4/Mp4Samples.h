#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "streamparser/Src/ESParse/BitReader.h"
#include "streamparser/Src/Tools/UsualPace.h"

namespace Quzon::StreamParser {

// A table of 32-bit numbers in a box, read where it lies. Its count is believed as far as there are bytes.
class CMp4Table {
public:
    CMp4Table() = default;
    // `before`: what stands in the box before the count.
    CMp4Table(Bytes box, std::size_t before, std::size_t columns);

    std::uint32_t Rows() const { return rows_; }
    std::uint32_t At(std::uint32_t row, std::size_t column = 0) const;

private:
    Bytes data_;
    std::size_t columns_ = 1;
    std::uint32_t rows_ = 0;
};

// A table whose rows hold for several samples each: goes from sample to sample.
class CMp4Runs {
public:
    CMp4Runs() = default;
    explicit CMp4Runs(Bytes box) : table_(box, 4, 2) {}

    std::uint64_t Count() const;  // of all samples
    std::uint32_t Value() const;  // of the next one
    // Goes on behind the next samples and gives the sum of their values.
    std::uint64_t Take(std::uint64_t samples);
    std::vector<PictureRun> All() const;

private:
    CMp4Table table_;
    std::uint32_t row_ = 0, taken_ = 0;
};

// Which samples decode without others; all do in a track without a list, and the first where that is empty.
class CMp4Keys {
public:
    CMp4Keys() = default;
    explicit CMp4Keys(Bytes tables);

    bool Has(std::uint64_t number);  // asked for one after the other

private:
    struct List {
        CMp4Table numbers;
        std::uint32_t row = 0;
    };
    bool hasAll_ = true;
    // QuickTime has a second list, for pictures with others behind them that are shown earlier.
    std::array<List, 2> lists_;
};

struct Mp4Sample {
    std::uint32_t number = 0;  // from 1 on
    std::int64_t position = 0;
    std::uint64_t length = 0;
    std::uint64_t time = 0;  // of decoding, in units of the track
    std::int64_t display = 0;
    bool isKey = true;
    std::uint32_t format = 0;  // which of the track's formats it has, from 0 on
};

// So many bytes of sound belong together and last so many samples.
struct Mp4SoundBlock {
    std::uint32_t bytes = 0;  // 0: a sample is a frame
    std::uint32_t samples = 1;
    std::uint32_t together = 1;  // so many of them make a frame at most
};

// Goes through the samples of a track, from what its "stbl" box says. That must stay as long as this does.
class CMp4Samples {
public:
    CMp4Samples(Bytes tables, const Mp4SoundBlock& block, std::int64_t fileLength);

    bool Next(Mp4Sample& sample);
    std::uint64_t Count() const { return count_; }

    // When the first of those that are left is shown, in units of the track. Some that are shown later can
    // stand before it.
    std::int64_t FirstDisplay() const;
    // In units of the track.
    PicturePaceSum Pace() const { return UsualPace(durations_.All()); }
    // Whether the time of display is told where it isn't that of decoding.
    bool TellsDisplay() const { return shifts_.Count() > 0; }

private:
    bool BeginChunk();
    std::int64_t ChunkPosition(std::uint32_t chunk) const;

    CMp4Runs durations_, shifts_;
    CMp4Keys keys_;
    CMp4Table chunkRuns_, lengths_, chunks_;
    bool areChunksWide_ = false;
    std::uint32_t length_ = 0;  // of all samples, where it is the same
    const Mp4SoundBlock block_;

    std::uint64_t count_ = 0;
    std::uint64_t taken_ = 0;
    std::uint64_t time_ = 0;
    std::uint32_t chunk_ = 0;  // the next one, and its row in chunkRuns_
    std::uint32_t chunkRun_ = 0;
    std::uint32_t leftInChunk_ = 0;
    std::int64_t position_ = 0;
};

}  // namespace Quzon::StreamParser
