/*
 * Parses sequence headers, picture parameters and slice headers, and keeps the first two by id. A
 * slice names its parameters, and these name a sequence, so sequences have to be read first and
 * slices last. A slice gets pointers into the tables, not copies: a later header with the same id
 * changes what it sees. last_ hands values on from one slice header to the next. Reads behind the
 * end give 0, so isOverrun() is asked before a result is kept.
 */
#include "codecs/video/svac/HeaderReader.h"

#include <algorithm>

namespace codecs::svac {
namespace {

constexpr int kMostSequences = 32, kMostParameters = 256;

// Keeps nothing. The values are read so that a header cut off within them shows up as an overrun.
void skipExtension(BitReader& reader) {
    if (reader.readBit()) {  // timing
        reader.read(32);
        reader.read(32);
        reader.readBit();
    }
    if (reader.readBit()) {  // buffering
        const int count = reader.readUnsigned();
        reader.read(4 + 4);
        // One entry more than `count`. An overrun ends the loop, however large the count is.
        for (int i = 0; i <= count && !reader.isOverrun(); ++i) {
            reader.readUnsigned();
            reader.readUnsigned();
            reader.readBit();
        }
        reader.read(5 + 5 + 5);
        reader.readBit();
    }
    reader.readUnsigned();
}

// Deeper samples have one bit more and an offset of 7 for each bit of depth: at 10 bits, 0 to 127
// mean -14 to 113.
int codedQuantiser(BitReader& reader, const SequenceHeader& sequence) {
    const int depth = sequence.lumaDepthAbove8;
    return static_cast<int>(reader.read(depth == 0 ? 6 : 7)) - 7 * depth;
}

}  // namespace

Result HeaderReader::readSequence(BitReader& reader) {
    reader.read(8 + 8);
    const int id = reader.readUnsigned();
    if (id < 0 || id >= kMostSequences) {
        messages_.tell("svac decoder error: sps, sps_id(%d)", id);
        return Result::BadSequence;
    }
    SequenceHeader header;
    header.chromaFormat = static_cast<int>(reader.read(2));
    header.lumaDepthAbove8 = reader.readUnsigned();
    header.chromaDepthAbove8 = reader.readUnsigned();
    // Coded less 1. An unreadable code, -3, becomes -2 and fails the check below.
    header.columns = reader.readUnsigned() + 1;
    header.rows = reader.readUnsigned() + 1;
    header.isProgressive = reader.readBit();
    header.hasRegions = reader.readBit();
    header.hasLargerLayer = reader.readBit();
    constexpr int kMost = 512;
    if (std::min(header.columns, header.rows) < 1 || std::max(header.columns, header.rows) > kMost) {
        messages_.tell("svac decoder error: mb_width(%d), mb_height(%d)", header.columns, header.rows);
        return Result::BadSequence;
    }
    // The larger layer doubles both sides, and the limit has to hold for it: 40 columns are 1280
    // samples then, not 640.
    const int side = header.hasLargerLayer ? 32 : 16;
    const int width = side * header.columns, height = side * header.rows;
    if (!limit_.allows(width, height)) {
        messages_.tell("pictures of %d x %d samples aren't decoded", width, height);
        return Result::Invalid;
    }
    if (reader.readBit()) skipExtension(reader);
    if (reader.isOverrun()) return Result::OutOfData;
    const auto shapeOf = [](const SequenceHeader& of) {
        return std::array<int, 4>{of.hasRegions, of.hasLargerLayer, of.columns, of.rows};
    };
    // Once a sequence is active, these four values can't change: such a header is refused, and the
    // active one stays.
    if (active_ && shapeOf(*active_) != shapeOf(header)) {
        const auto before = shapeOf(*active_), now = shapeOf(header);
        messages_.tell("SVAC parameters change, must reinit. (%d %d %d %d) -> (%d %d %d %d)", before[0],
                       before[1], before[2], before[3], now[0], now[1], now[2], now[3]);
        return Result::BadSequence;
    }
    active_ = &(sequences_[static_cast<std::size_t>(id)] = header);
    // FrameFormat has one bit depth for all planes.
    return header.lumaDepthAbove8 == header.chromaDepthAbove8 ? Result::Done : Result::BadSequence;
}

Result HeaderReader::readParameters(BitReader& reader) {
    const int id = reader.readUnsigned();
    if (id < 0 || id >= kMostParameters) {
        messages_.tell("svac decoder error: pps,pps_id(%d)", id);
        return Result::BadParameters;
    }
    PictureParameters parameters;
    parameters.sequence = reader.readUnsigned();
    if (parameters.sequence < 0 || parameters.sequence >= kMostSequences) {
        messages_.tell("svac decoder error: pps,sps_id(%d)", parameters.sequence);
        return Result::BadParameters;
    }
    // Its depth and hasRegions decide which bits follow, so the sequence header has to come before
    // its parameters.
    const SequenceHeader& sequence = sequences_[static_cast<std::size_t>(parameters.sequence)];
    parameters.isArithmetic = reader.readBit();
    parameters.quantiser = parameters.regionQuantiser = codedQuantiser(reader, sequence);
    if (sequence.hasRegions) {
        const Result read = readRegions(reader, sequence, parameters);
        if (failed(read)) return read;
    }
    parameters.hasFixedQuantiser = reader.readBit();
    reader.readBit();
    parameters.isFilterOff = reader.readBit();
    if (reader.isOverrun()) return Result::OutOfData;
    // Stored only when whole: a broken set leaves the earlier one with this id as it was.
    parameters_[static_cast<std::size_t>(id)] = std::move(parameters);
    return Result::Done;
}

Result HeaderReader::readRegions(BitReader& reader, const SequenceHeader& sequence,
                                 PictureParameters& parameters) {
    const int count = reader.readUnsigned(), macroblocks = sequence.columns * sequence.rows;
    if (count <= 0) return Result::Done;
    // Bounds the list, and with 0 columns it returns before the divisions below.
    if (count > macroblocks / 2) return Result::BadParameters;
    parameters.hasBackground = reader.readBit();
    parameters.hasEmptyLargerLayer = parameters.hasBackground;
    if (!parameters.hasBackground && sequence.hasLargerLayer)
        parameters.hasEmptyLargerLayer = reader.readBit();
    parameters.regionQuantiser = codedQuantiser(reader, sequence);
    for (int i = 0; i < count; ++i) {
        // First and last corner as macroblock numbers, counted row by row: 85 in 40 columns is
        // column 5 of row 2.
        const int first = reader.readUnsigned(), last = reader.readUnsigned();
        if (std::min(first, last) < 0 || std::max(first, last) >= macroblocks) return Result::BadParameters;
        parameters.regions.push_back({first % sequence.columns, first / sequence.columns,
                                      last % sequence.columns, last / sequence.columns});
    }
    return Result::Done;
}

Result HeaderReader::readSlice(BitReader& reader, int layer, bool isIdr, Slice& slice) {
    const int id = reader.readUnsigned();
    if (id < 0 || id >= kMostParameters) {
        messages_.tell("svac dcoder error: pps_id(%d)", id);
        return Result::Invalid;
    }
    slice.parameters = &parameters_[static_cast<std::size_t>(id)];
    slice.sequence = &sequences_[static_cast<std::size_t>(slice.parameters->sequence)];
    const SequenceHeader& sequence = *slice.sequence;
    // Stored sequences have at least 1 column, so 0 is a slot that was never filled.
    if (sequence.columns == 0 || (layer > 0 && !sequence.hasLargerLayer)) return Result::Invalid;

    // What this slice doesn't code, such as the filter offsets, keeps its value from the last
    // slice header that was read without failure.
    SliceHeader& header = slice.header = last_;
    header.layer = layer;
    header.distance = static_cast<int>(reader.read(8));
    if (isIdr) reader.readUnsigned();
    const bool isInterlaced = !sequence.isProgressive && reader.readBit();
    if (isInterlaced) reader.readBit();  // which field
    header.isField = isInterlaced;
    header.firstMacroblock = reader.readUnsigned();
    // Twice the columns and twice the rows.
    const int scale = layer > 0 ? 4 : 1;
    if (header.firstMacroblock < 0 || header.firstMacroblock >= sequence.columns * sequence.rows * scale)
        return Result::Invalid;
    const int type = reader.readUnsigned();
    if (type < 0 || type > 5) return Result::Invalid;
    // 3 to 5 mean the same as 0 to 2: 5 is I, like 2.
    header.type = static_cast<PictureType>(type % 3);
    if (header.type == PictureType::P || (header.type == PictureType::B && isInterlaced))
        header.hasNoReferenceIndices = reader.readBit();
    // Needs layer and firstMacroblock, which are set above.
    if (!readQuantiser(reader, slice)) return Result::Invalid;
    if (!slice.parameters->isFilterOff && reader.readBit()) {
        header.alphaOffset = reader.readSigned();
        header.betaOffset = reader.readSigned();
    }
    if (reader.isOverrun()) return Result::OutOfData;
    last_ = header;
    return Result::Done;
}

bool HeaderReader::readQuantiser(BitReader& reader, Slice& slice) {
    const PictureParameters& parameters = *slice.parameters;
    SliceHeader& header = slice.header;
    header.hasFixedQuantiser = parameters.hasFixedQuantiser;
    // Takes back the offset of codedQuantiser(): at 10 bits, a coded 40 was kept as 26 and is 40
    // again.
    header.quantiser = parameters.quantiser + 7 * slice.sequence->lumaDepthAbove8;
    if (!parameters.hasFixedQuantiser) {
        header.hasFixedQuantiser = reader.readBit();
        const int columns = slice.sequence->columns * (header.layer > 0 ? 2 : 1);
        const int column = header.firstMacroblock % columns, row = header.firstMacroblock / columns;
        // The slice's first macroblock decides. Regions count macroblocks of the smaller layer, so
        // they are enlarged for the larger one.
        const bool isInRegion = std::ranges::any_of(parameters.regions, [&](const Region& region) {
            return (header.layer > 0 ? region.enlarged() : region).has(column, row);
        });
        // Swaps the base: with 30 for the picture and 24 for regions, the slice starts 6 lower.
        if (isInRegion) header.quantiser += parameters.regionQuantiser - parameters.quantiser;
        header.quantiser += reader.readSigned();
    }
    constexpr int kLargest = 69;
    // Seven coded bits reach 127, so a fixed quantiser has to be checked, too.
    return header.quantiser >= 0 && header.quantiser <= kLargest;
}

}  // namespace codecs::svac
