/*
 * Turns the bits of sequence and picture headers into the records that Headers.h defines, and
 * refuses values those records have no room for. readPicture() takes the sections strictly in
 * stream order, since the place of each depends on the bits read before it. Which sections there
 * are is up to the sequence header, so one must have been accepted before a picture is read. Some
 * state outlives a picture until the stream sends it anew: the upper part of the order count,
 * reference distances, deblocking deltas and segment values.
 */
#include "codecs/video/svac2/HeaderReader.h"

#include <algorithm>
#include <numeric>

#include "codecs/video/svac2/ModeInfo.h"

namespace codecs::svac2 {

namespace {

int readSigned(svac::BitReader& reader, int bits) {
    const int magnitude = static_cast<int>(reader.read(bits));
    return reader.readBit() ? -magnitude : magnitude;
}

// Rounds up, as an LCU that is only partly covered counts too. lcuLog is for the LCU's side in
// units of 8 samples: with 3, 1080 samples make (1080 + 63) >> 6 = 17 LCUs.
int inLcus(int samples, int lcuLog) { return (samples + (8 << lcuLog) - 1) >> (3 + lcuLog); }

}  // namespace

// Fills a local record and stores it only after the last check, so a refused header leaves the one
// before in force. The order count and the kept reference distances aren't touched.
Result HeaderReader::readSequence(svac::BitReader reader) {
    SequenceHeader header;
    reader.read(16);  // profile, level
    header.isReordered = reader.readBit();
    header.width = static_cast<int>(reader.read(16)) + 1;
    header.height = static_cast<int>(reader.read(16)) + 1;
    const auto chroma = reader.read(2);
    if (chroma != 1 && chroma != 2) {
        messages_.tell("Invalid SPS: chroma_format_idc.");
        return Result::Unsupported;
    }
    header.isYuv422 = chroma == 2;
    const auto depth = reader.read(2);
    if (depth == 3) {
        messages_.tell("Invalid SPS: bit_depth.");
        return Result::Unsupported;
    }
    header.bitDepth = 8 + 2 * static_cast<int>(depth);
    header.references = static_cast<int>(reader.read(3));
    const auto limit = reader.read(3);
    header.hasLargeLcus = reader.readBit();
    header.hasTiles = reader.readBit();
    reader.readBit();  // WPP
    header.hasSao = reader.readBit();
    header.hasAlf = reader.readBit();
    header.hasSegments = reader.readBit();
    header.hasTemporalLayers = reader.readBit();
    if (header.hasTemporalLayers) reader.read(2);
    header.baseWidth = header.width;
    header.baseHeight = header.height;
    if (reader.readBit()) {
        // Numerator and denominator: ratio 0 turns a width of 1920 into 1440. Division rounds
        // down, so 5 samples at 1/8 become 0, which the check below refuses.
        constexpr std::array<std::array<int, 2>, 5> kRatios{{{3, 4}, {1, 2}, {1, 4}, {1, 6}, {1, 8}}};
        const auto ratio = reader.read(3);
        reader.readBit();
        if (ratio >= kRatios.size()) {
            messages_.tell("Invalid svc_ratio.");
            return Result::Unsupported;
        }
        header.baseWidth = header.width * kRatios[ratio][0] / kRatios[ratio][1];
        header.baseHeight = header.height * kRatios[ratio][0] / kRatios[ratio][1];
    }
    if (header.references > 5 || limit > 4) return Result::BadSequence;
    if (!limit_.allows(header.width, header.height) || std::min(header.baseWidth, header.baseHeight) < 1) {
        messages_.tell("pictures of %d x %d samples aren't decoded", header.width, header.height);
        return Result::Unsupported;
    }
    sequence_ = header;
    return Result::Done;
}

// Uses the sequence header without asking whether there is one. Fields are written as they are
// read, so after a failure picture_ is a mix of this picture and the one before.
Result HeaderReader::readPicture(svac::BitReader& reader) {
    if (sequence_->bitDepth != 8) {
        messages_.tell("pictures of %d bits aren't decoded", sequence_->bitDepth);
        return Result::Unsupported;
    }
    readOrder(reader);
    Segmentation& segmentation = picture_.segmentation;
    // Segment values last from picture to picture until they are sent again; an intra picture
    // starts without any.
    if (picture_.isIntra) {
        segmentation.segments = {};
        segmentation.isAbsolute = false;
    }
    picture_.hasQuantiserGroups = !sequence_->hasSegments && reader.readBit();
    if (picture_.hasQuantiserGroups) {
        const auto index = static_cast<int>(reader.read(3));
        if (index > 3) return Result::Unsupported;
        // Each step of the index goes three BlockSize values down from that of a whole LCU.
        picture_.quantiserGroupSize = (sequence_->hasLargeLcus ? Block128x128 : Block64x64) - 3 * index;
    }
    references_ = {};
    picture_.references = 0;
    picture_.isBackward = {};
    picture_.hasPreciseVectors = false;
    picture_.filter = 0;
    if (!picture_.isIntra) {
        const Result result = readReferences(reader);
        if (failed(result)) return result;
    }
    readDeblocking(reader);
    picture_.hasSao = {};
    if (sequence_->hasSao)
        for (bool& isOn : picture_.hasSao) isOn = reader.readBit();
    // readAlf() only marks where filters begin and then adds the marks up, so old ones would shift
    // the result.
    picture_.alf = {};
    if (sequence_->hasAlf) {
        const Result result = readAlf(reader);
        if (failed(result)) return result;
    }
    readQuantiser(reader);
    segmentation.isOn = false;
    if (sequence_->hasSegments) readSegmentation(reader);
    return readTiles(reader);
}

// Only the low 8 bits are coded. A jump of 128 or more is taken as a wrap: 250 followed by 3 adds
// 256 and gives 259, and going back from 3 to 250 takes the 256 away again.
void HeaderReader::readOrder(svac::BitReader& reader) {
    const int low = static_cast<int>(reader.read(8));
    if (lowOrder_ - low >= 128) highOrder_ += 256;
    if (low - lowOrder_ >= 128) highOrder_ -= 256;
    lowOrder_ = low;
    picture_.layer = sequence_->hasTemporalLayers ? static_cast<int>(reader.read(3)) : 0;
    picture_.isIntra = !reader.readBit();
    if (picture_.isIntra) highOrder_ = 0;
    picture_.order = highOrder_ + low;
}

Result HeaderReader::readReferences(svac::BitReader& reader) {
    constexpr int kMost = 8;
    const auto isLast = reader.read(5);
    const bool isExplicit = reader.readBit();
    // Six bits can't go beyond the 64 records. Distances read below are written into the record
    // itself, for later pictures that name its number without sending any.
    auto& distances = configurations_[reader.read(6)].distances;
    references_.count = sequence_->references;
    for (int i = 0; i < references_.count; ++i) {
        const auto at = static_cast<std::size_t>(i);
        if (isExplicit) {
            // Just the third reference has a sign. Order 20 and distance -4 refer to order 24.
            const bool isNegative = i == 2 && reader.readBit();
            const int distance = static_cast<int>(reader.read(6));
            distances[at] = isNegative ? -distance : distance;
        }
        // A distance of 0 stands for that of the first reference, and the record keeps the
        // replacement.
        if (distances[at] == 0) distances[at] = distances[0];
        references_.orders[at] = picture_.order - distances[at];
        references_.isLast[at] = (isLast >> i & 1) != 0;
    }
    references_.removals = static_cast<int>(reader.read(3));
    if (references_.count + references_.removals > kMost) return Result::Unsupported;
    for (int i = 0; i < references_.removals; ++i)
        references_.removed[static_cast<std::size_t>(i)] = picture_.order - static_cast<int>(reader.read(6));

    picture_.references = references_.count;
    picture_.isBackward[3] = references_.count >= 3;
    picture_.hasPreciseVectors = reader.readBit();
    picture_.filter = PictureHeader::kSwitchableFilter;
    if (!reader.readBit()) {
        constexpr std::array<int, 4> kFilters{1, 0, 2, 3};
        const auto index = reader.read(3);
        if (index >= kFilters.size()) return Result::Unsupported;
        picture_.filter = kFilters[index];
    }
    return Result::Done;
}

void HeaderReader::readDeblocking(svac::BitReader& reader) {
    DeblockingParameters& deblocking = picture_.deblocking;
    deblocking.level = static_cast<int>(reader.read(6));
    deblocking.sharpness = static_cast<int>(reader.read(3));
    deblocking.hasDeltas = reader.readBit();
    // Deltas that aren't sent keep their value from an earlier picture. The bit that announces new
    // ones is in the stream only if the first one was set.
    if (!deblocking.hasDeltas || !reader.readBit()) return;
    for (int& delta : deblocking.referenceDeltas)
        if (reader.readBit()) delta = readSigned(reader, 6);
    for (int& delta : deblocking.modeDeltas)
        if (reader.readBit()) delta = readSigned(reader, 6);
}

Result HeaderReader::readAlf(svac::BitReader& reader) {
    AlfParameters& alf = picture_.alf;
    const auto read = [&](AlfCoefficients& coefficients) {
        // Only damaged streams have any that don't fit.
        for (auto& coefficient : coefficients) coefficient = static_cast<std::int16_t>(reader.readSigned());
        // All together leave an even area as it is.
        const int others = std::accumulate(coefficients.begin(), coefficients.end() - 1, 0);
        // The other nine count twice, as each weighs a pair of samples. If they add up to 10 and 0
        // is coded, the middle one becomes 44, and 2 * 10 + 44 is 64. A coded value other than 0
        // moves the total away from 64.
        coefficients[9] = static_cast<std::int16_t>(coefficients[9] + 64 - 2 * others);
    };
    for (bool& isOn : alf.isOn) isOn = reader.readBit();
    if (alf.isOn[0]) {
        const std::size_t count = reader.read(4) + 1;
        // Filters are sent in the order of the regions they begin at. With steps of 4 and 6, three
        // begin at 0, 4 and 10; the marks at 4 and 10 then add up to filter 0 for regions 0 to 3,
        // 1 for 4 to 9 and 2 for 10 to 15. Sixteen filters take a region each, so their steps
        // aren't sent.
        std::size_t region = 0;
        for (std::size_t filter = 0; filter < count; ++filter) {
            if (filter > 0) region += count == alf.luma.size() ? 1 : reader.read(4);
            if (region >= alf.filterOfRegion.size()) return Result::Unsupported;
            if (region > 0) alf.filterOfRegion[region] = 1;
            read(alf.luma[filter]);
        }
        // From where each filter begins to which one a region has.
        std::partial_sum(alf.filterOfRegion.begin(), alf.filterOfRegion.end(), alf.filterOfRegion.begin());
    }
    for (std::size_t plane = 1; plane < 3; ++plane)
        if (alf.isOn[plane]) read(alf.chroma[plane - 1]);
    return Result::Done;
}

void HeaderReader::readQuantiser(svac::BitReader& reader) {
    QuantiserParameters& quantiser = picture_.quantiser;
    quantiser.index = static_cast<int>(reader.read(8));
    for (int* const delta : {&quantiser.lumaDcDelta, &quantiser.chromaDcDelta, &quantiser.chromaAcDelta})
        *delta = reader.readBit() ? readSigned(reader, 4) : 0;
}

void HeaderReader::readSegmentation(svac::BitReader& reader) {
    Segmentation& segmentation = picture_.segmentation;
    segmentation.updatesMap = false;
    segmentation.isPredicted = false;
    segmentation.isOn = reader.readBit();
    if (!segmentation.isOn) return;
    const auto readProbability = [&] {
        return static_cast<std::uint8_t>(reader.readBit() ? reader.read(8) : 255);
    };
    segmentation.treeProbabilities.fill(255);
    segmentation.predictionProbabilities.fill(255);
    segmentation.updatesMap = reader.readBit();
    if (segmentation.updatesMap) {
        for (auto& probability : segmentation.treeProbabilities) probability = readProbability();
        segmentation.isPredicted = reader.readBit();
        if (segmentation.isPredicted)
            for (auto& probability : segmentation.predictionProbabilities) probability = readProbability();
    }
    if (!reader.readBit()) return;
    segmentation.isAbsolute = reader.readBit();
    for (Segmentation::Segment& segment : segmentation.segments) {
        constexpr std::array<int, 4> kBits{8, 6, 2, 0};
        // New values replace all features of all segments; one that isn't sent is off, not as
        // before.
        segment = {};
        for (std::size_t feature = 0; feature < kBits.size(); ++feature) {
            segment.has[feature] = reader.readBit();
            if (!segment.has[feature] || kBits[feature] == 0) continue;
            const bool isSigned = feature == Segmentation::Quantiser || feature == Segmentation::FilterLevel;
            segment.value[feature] =
                isSigned ? readSigned(reader, kBits[feature]) : static_cast<int>(reader.read(kBits[feature]));
        }
    }
}

Result HeaderReader::readTiles(svac::BitReader& reader) {
    constexpr int kMostTiles = 64;
    const int lcuLog = sequence_->hasLargeLcus ? 4 : 3;
    const bool isBase = picture_.layer < 5;
    const int columns = inLcus(isBase ? sequence_->baseWidth : sequence_->width, lcuLog);
    const int rows = inLcus(isBase ? sequence_->baseHeight : sequence_->height, lcuLog);
    // Where tiles begin, and the end.
    std::vector<int> lefts{0}, tops{0};
    if (!sequence_->hasTiles) {
        lefts.push_back(columns);
        tops.push_back(rows);
    } else if (reader.readBit()) {
        // The fewest columns are those that leave none wider than 64 LCUs, the most those that
        // keep two LCUs for each: 30 LCUs allow a log of 0 to 3.
        int log = 0, largest = 0;
        while (kMostTiles << log < columns) ++log;
        while (columns >> (largest + 1) >= 2) ++largest;
        if (largest < log) {
            messages_.tell("minLog2TileCols <= maxLog2TileCols");
            return Result::Unsupported;
        }
        while (log < largest && reader.readBit()) ++log;
        if (log > 6) {
            messages_.tell("Invalid number of tile columns!");
            return Result::TooManyTiles;
        }
        const int rowLog = reader.readBit() ? 1 + static_cast<int>(reader.readBit()) : 0;
        // The last i gives the end itself. 30 LCUs in 4 columns begin at 0, 7, 15 and 22. Tiles
        // can be empty: 3 LCUs in 4 rows begin at 0, 0, 1 and 2.
        for (int i = 1; i <= 1 << log; ++i) lefts.push_back(columns * i >> log);
        for (int i = 1; i <= 1 << rowLog; ++i) tops.push_back(rows * i >> rowLog);
    } else {
        const int tileColumns = reader.readSigned() + 1, tileRows = reader.readSigned() + 1;
        const auto readSizes = [&](int count, int end, std::vector<int>& begins) {
            for (int i = 1; i < count; ++i) {
                const int size = reader.readSigned() + 1;  // in units of 8x8 samples
                if (size <= 0 || size % (1 << lcuLog) != 0) return false;
                begins.push_back(begins.back() + (size >> lcuLog));
                // The size of the last tile isn't sent; at least one LCU has to be left for it.
                if (begins.back() >= end) return false;
            }
            begins.push_back(end);
            return true;
        };
        const auto isAllowed = [](int count) { return count >= 1 && count <= 8; };
        // These go from left to right, as the stream does: column sizes come before row sizes, and
        // both counts are checked before either is used.
        if (!isAllowed(tileColumns) || !isAllowed(tileRows) || !readSizes(tileColumns, columns, lefts) ||
            !readSizes(tileRows, rows, tops))
            return Result::Unsupported;
    }
    if ((lefts.size() - 1) * (tops.size() - 1) > kMostTiles) {
        messages_.tell("s->tile_nums <= MAX_TILE_NUM");
        return Result::Unsupported;
    }
    picture_.tiles.clear();
    for (std::size_t row = 0; row + 1 < tops.size(); ++row)
        for (std::size_t column = 0; column + 1 < lefts.size(); ++column)
            picture_.tiles.push_back({lefts[column], tops[row], lefts[column + 1], tops[row + 1]});
    return Result::Done;
}

}  // namespace codecs::svac2
