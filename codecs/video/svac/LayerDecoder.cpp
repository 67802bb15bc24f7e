/*
 * Puts the slices of one layer together into pictures and passes these on for display. A slice
 * goes on with the picture in work or begins another one, gets its references and region map, and
 * is decoded; the one that completes the picture has it filtered and stored. B pictures become
 * output at once, while others may wait as references. A later picture replaces an output that
 * hasn't been taken, so takeOutput() belongs after each decode(), and takeLast() at the end. After
 * a failure the picture is dropped and, unless it was a B picture, the references count as stale
 * until others take their place.
 */
#include "codecs/video/svac/LayerDecoder.h"

#include <algorithm>
#include <new>
#include <optional>
#include <vector>

#include "codecs/video/svac/LoopFilter.h"
#include "codecs/video/svac/PictureState.h"
#include "codecs/video/svac/SliceDecoder.h"

namespace codecs::svac {

namespace {

// Distances of frames are twice the coded ones, so they are even and wrap around at 512.
constexpr int kDistances = 512;

// B counts more than P, and P more than I, so a picture with a single B slice is a B picture.
PictureType typeOfBoth(PictureType a, PictureType b) {
    for (const PictureType type : {PictureType::B, PictureType::P})
        if (a == type || b == type) return type;
    return PictureType::I;
}

// The region of each macroblock, the first one that has it. A hostile list can have as many regions as
// macroblocks, all as large as the picture: what is taken already is passed over at once.
std::vector<std::int32_t> mapRegions(const std::vector<Region>& regions, int columns, int rows) {
    std::vector<std::int32_t> map(static_cast<std::size_t>(columns) * rows, PictureState::kBackground);
    // For each column, a place to go on looking for a free one; a free column names itself. The
    // additional entry behind the last column always does, which ends every search.
    std::vector<int> nextFree(static_cast<std::size_t>(columns) + 1);
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column <= columns; ++column) nextFree[static_cast<std::size_t>(column)] = column;
        const auto free = [&](int column) {
            while (nextFree[static_cast<std::size_t>(column)] != column) {
                int& next = nextFree[static_cast<std::size_t>(column)];
                // Shortens the way for later searches. With columns 2 and 3 taken, a search from 2
                // finds 3, lets column 2 point to 4 at once and goes on there.
                next = nextFree[static_cast<std::size_t>(next)];
                column = next;
            }
            return column;
        };
        for (std::size_t i = 0; i < regions.size(); ++i) {
            const Region& region = regions[i];
            if (row < region.top || row > region.bottom) continue;
            const int end = std::min(region.right + 1, columns);
            for (int column = free(std::clamp(region.left, 0, columns)); column < end;
                 column = free(column)) {
                map[static_cast<std::size_t>(row) * columns + column] = static_cast<std::int32_t>(i);
                nextFree[static_cast<std::size_t>(column)] = column + 1;
            }
        }
    }
    return map;
}

}  // namespace

struct LayerDecoder::State {
    State(platform::Processor cpu, Messages& log) : processor(cpu), messages(log) {}

    struct Reference {
        std::shared_ptr<Frame> frame;
        bool isGivenOut = false;
        bool isStale = false;  // a later one, which was to take its place, is missing or lacks a part
    };

    platform::Processor processor;
    Messages& messages;
    FramePool pool;
    PictureState picture;
    std::vector<Region> regions;  // those that the picture's map was made of
    Reference newer, older;
    std::shared_ptr<Frame> lastB;  // the larger layer may still need it
    std::shared_ptr<Frame> output;
    // While this is -1, no picture counts as the next one, since that would need the odd distance
    // 1.
    int lastOutput = -1;                // its distance
    PictureType type = PictureType::I;  // of the picture
    std::int64_t packet = -1;           // the mark of the last one

    std::optional<FrameFormat> formatOf(const SequenceHeader& sequence, int layer);
    // The picture in work, or the last one, has all its macroblocks.
    bool isWhole() const { return !picture.frame || picture.missing == 0; }
    Result decode(const Slice& slice);
    Result begin(const Slice& slice, const FrameFormat& format);
    bool isBetweenReferences() const;
    void setReferences(PictureType slice);
    void giveUp();
    void updateRegions(const Slice& slice);
    void finish();
    std::shared_ptr<Frame> giveOut(Reference& reference);
    const Frame* find(int distance, const FrameFormat& larger) const;
};

std::optional<FrameFormat> LayerDecoder::State::formatOf(const SequenceHeader& sequence, int layer) {
    if (sequence.chromaFormat < 0 || sequence.chromaFormat > 2) {
        messages.tell("error chroma format: %d", sequence.chromaFormat);
        return std::nullopt;
    }
    const int depth = sequence.lumaDepthAbove8;
    if (depth != sequence.chromaDepthAbove8 || (depth != 0 && depth != 2)) {
        messages.tell("unsupport bit depth format, luma %d, chroma %d", 8 + depth,
                      8 + sequence.chromaDepthAbove8);
        return std::nullopt;
    }
    // The sequence counts macroblocks of the smaller layer: 20 columns are 320 samples there and
    // 640 in the larger one.
    const int side = layer > 0 ? 32 : 16;
    return FrameFormat{sequence.columns * side, sequence.rows * side,
                       static_cast<Chroma>(sequence.chromaFormat), 8 + depth};
}

Result LayerDecoder::State::begin(const Slice& slice, const FrameFormat& format) {
    // Only with regions may a picture begin elsewhere than at its first macroblock.
    if (slice.header.firstMacroblock != 0 && !slice.sequence.hasRegions) return Result::Invalid;
    std::shared_ptr<Frame> frame;
    try {
        frame = pool.take(format);
    } catch (const std::bad_alloc&) {
        messages.tell("alloc frame buffer error!");
        return Result::OutOfMemory;
    }
    frame->mark = slice.mark;
    frame->layer = slice.header.layer;
    frame->distance = 2 * slice.header.distance;

    // Moves on by the number of slices in the last picture, so this has to come before the list is
    // cleared.
    picture.firstSlice += static_cast<std::uint32_t>(picture.filters.size());
    picture.filters.clear();
    picture.kernels = &kernelsFor(format.bitDepth, processor);
    if (picture.columns != format.width / 16 || picture.rows != format.height / 16) {
        picture.columns = format.width / 16;
        picture.rows = format.height / 16;
        picture.macroblocks.assign(static_cast<std::size_t>(picture.columns) * picture.rows, {});
        // The map depends on the size, but updateRegions() compares only the regions. Without them
        // it makes a new map even if the same ones come again.
        regions.clear();
        picture.regions.clear();
    }
    picture.missing = picture.columns * picture.rows;
    picture.inOrder = picture.filteredRows = 0;
    picture.hasRegions = slice.sequence.hasRegions;
    picture.limitsOf = {.isOff = true};
    picture.frame = std::move(frame);
    return Result::Done;
}

// What is predicted from the picture in work would be wrong.
void LayerDecoder::State::giveUp() {
    // Both, because finish() moves `newer` on to `older` with its mark. One complete reference
    // later only the older one is stale, and after two neither is.
    if (type != PictureType::B) newer.isStale = older.isStale = true;
    picture.frame = nullptr;
}

// Else a B picture has found others than its own references, which never came.
bool LayerDecoder::State::isBetweenReferences() const {
    const auto isInOrder = [](int earlier, int later) {
        // Counts around the wrap: from 510 to 4 it is (4 - 510) & 511 = 6, less than half of the
        // circle, so 4 comes later.
        return ((later - earlier) & (kDistances - 1)) < kDistances / 2;
    };
    const int own = picture.frame->distance;
    return (!older.frame || isInOrder(older.frame->distance, own)) &&
           (!newer.frame || isInOrder(own, newer.frame->distance));
}

void LayerDecoder::State::setReferences(PictureType slice) {
    Frame& frame = *picture.frame;
    const auto usable = [&](const Reference& reference) {
        const bool isSound =
            reference.frame && !reference.isStale && reference.frame->format() == frame.format();
        return isSound ? reference.frame.get() : nullptr;
    };
    // For P pictures both lie in the past. For B pictures the first one comes later in display
    // order, which is why its distance is turned around below.
    picture.references = {usable(newer), usable(older)};
    picture.distances = {};
    frame.inverseDistances = {};
    for (std::size_t i = 0; i < 2; ++i) {
        if (!picture.references[i]) continue;
        const int back = frame.distance - picture.references[i]->distance;
        const bool isBackward = i == 0 && slice == PictureType::B;
        // From a reference at 508 to a picture at 2, -506 & 511 gives 6. A B picture at 2 with the
        // newer reference at 8 gets 6 as well.
        const int distance = (isBackward ? -back : back) & (kDistances - 1);
        // The entries stay zero then, and nothing is divided by zero.
        if (distance == 0) continue;
        picture.distances.to[i] = distance;
        picture.distances.inverse[i] = kDistances / distance;
        frame.inverseDistances[i] = 16384 / distance;
    }
}

void LayerDecoder::State::updateRegions(const Slice& slice) {
    std::vector<Region> wanted;
    if (slice.sequence.hasRegions) wanted = slice.parameters.regions;
    // Regions are coded in macroblocks of the smaller layer: columns 1 to 2 become 2 to 5 in the
    // larger one.
    if (slice.header.layer > 0) std::ranges::transform(wanted, wanted.begin(), &Region::enlarged);
    if (wanted == regions) return;
    regions = std::move(wanted);
    // A new map counts as a whole picture's worth of work for this packet. decode() starts the
    // count again only when the packet's mark changes.
    picture.decoded += picture.columns * picture.rows;  // a hostile packet could go on with that for hours
    picture.regions =
        regions.empty() ? std::vector<std::int32_t>{} : mapRegions(regions, picture.columns, picture.rows);
}

void LayerDecoder::State::finish() {
    filterRows(picture, picture.rows);
    if (type == PictureType::B) {
        // B pictures are never references, so they leave `newer` and `older` as they are.
        output = lastB = picture.frame;
        lastOutput = output->distance;
        return;
    }
    older = std::move(newer);
    newer = {picture.frame};
    // The one before it has waited for the pictures in between, which have all come. The new one waits for
    // those that are still to come, unless there can be none.
    const bool isNext = newer.frame->distance == (lastOutput + 2) % kDistances;
    // The older one goes first, and there is room for only one output. After an output at 4, a new
    // reference at 6 follows at once; one at 10 waits until the next reference is complete.
    output = giveOut(older);
    if (!output && (isNext || !older.frame)) output = giveOut(newer);
}

// Null for one that is missing or has been given out.
std::shared_ptr<Frame> LayerDecoder::State::giveOut(Reference& reference) {
    if (!reference.frame || reference.isGivenOut) return nullptr;
    // Only marks it: the frame stays here as a reference for later pictures.
    reference.isGivenOut = true;
    lastOutput = reference.frame->distance;
    return reference.frame;
}

Result LayerDecoder::State::decode(const Slice& slice) {
    const SliceHeader& header = slice.header;
    // The end of one can be lost, so that the next one comes with the same distance.
    const bool isNext = isWhole() || picture.frame->distance != 2 * header.distance ||
                        header.firstMacroblock < picture.inOrder;
    if (isNext) {
        // giveUp() looks at the type of the unfinished picture, so this has to come before `type`
        // is set for the new one.
        if (!isWhole()) giveUp();
        // If the new picture can't begin, isWhole() is true without a frame, and the next slice
        // begins one again.
        picture.frame = nullptr;
        type = header.type;
    }
    const std::optional<FrameFormat> format = formatOf(slice.sequence, header.layer);
    if (!format) return Result::Invalid;
    if (isNext) {
        const Result begun = begin(slice, *format);
        if (failed(begun)) return begun;
    }
    type = typeOfBoth(type, header.type);
    // A new mark means a new packet, for which the count of work starts at zero.
    if (std::exchange(packet, slice.mark) != slice.mark) picture.decoded = 0;
    // Later slices may name other headers, so the format is compared for each slice and not only
    // for the first.
    if (picture.frame->format() != *format || header.firstMacroblock >= picture.columns * picture.rows ||
        (header.type == PictureType::B && !isBetweenReferences()))
        return Result::Invalid;
    setReferences(header.type);
    updateRegions(slice);
    // Stays null where the smaller layer doesn't have this picture in half the size.
    picture.smaller = slice.smaller ? slice.smaller->state_->find(picture.frame->distance, *format) : nullptr;
    // One entry for each slice, in their order; begin() counts them to move firstSlice on.
    picture.filters.push_back({slice.parameters.isFilterOff, header.alphaOffset, header.betaOffset});
    const Result result = decodeSlice(picture, slice.parameters, header, slice.data, messages);
    // With another result the picture stays open: it isn't put out and doesn't become a reference.
    if (result == Result::Done) finish();
    return result;
}

const Frame* LayerDecoder::State::find(int distance, const FrameFormat& larger) const {
    for (const Frame* frame : {newer.frame.get(), older.frame.get(), lastB.get()}) {
        if (!frame || frame->distance != distance) continue;
        // Compares the whole format after doubling the size, so bit depth and chroma have to
        // agree, too: 640x352 finds a frame of 320x176.
        FrameFormat format = frame->format();
        format.width *= 2;
        format.height *= 2;
        if (format == larger) return frame;
    }
    return nullptr;
}

LayerDecoder::LayerDecoder(platform::Processor processor, Messages& messages)
    : state_(std::make_unique<State>(processor, messages)) {}

// Defined here, where State is complete, as deleting it requires.
LayerDecoder::~LayerDecoder() = default;

Result LayerDecoder::decode(const Slice& slice) {
    // This stands if an allocation throws, so that running out of memory is treated like the other
    // failures.
    Result result = Result::OutOfMemory;
    try {
        result = state_->decode(slice);
    } catch (const std::bad_alloc&) {
    }
    if (failed(result)) state_->giveUp();
    return result;
}

// Moving leaves `output` empty, so each picture is handed over once.
std::shared_ptr<const Frame> LayerDecoder::takeOutput() { return std::move(state_->output); }

// Only the newer one can still be waiting, since finish() has given out the older one. Null if
// that has happened to this one, too.
std::shared_ptr<const Frame> LayerDecoder::takeLast() { return state_->giveOut(state_->newer); }

void LayerDecoder::forget() {
    State& state = *state_;
    state.newer = state.older = {};
    state.lastB = state.output = nullptr;
    state.picture.frame = nullptr;
    state.lastOutput = -1;
}

PictureType LayerDecoder::type() const { return state_->type; }

}  // namespace codecs::svac
