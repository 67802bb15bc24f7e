/*
 * Takes pictures from header to finished frame, and carries over the references, probabilities,
 * modes and segments that later pictures draw on. A picture header picks one of ten layers and
 * makes a picture ready there, or goes on with the one in work; slices then add tiles to the layer
 * picked last. Filters follow the decoding LCU by LCU, so rows needed unfiltered are copied aside
 * before an LCU is handed over. Once no tile is left to do, the frame becomes a reference and the
 * output, and the shared state is renewed from it. A failed header leaves its layer without a
 * frame.
 */
#include "codecs/video/svac2/PictureDecoder.h"

#include <new>
#include <utility>

#include "codecs/video/svac2/FilterQueue.h"
#include "codecs/video/svac2/LcuDecoder.h"
#include "codecs/video/svac2/ReferenceBuffer.h"

namespace codecs::svac2 {

namespace {

// Arithmetic coded data begins with a 0.
Result start(std::span<const std::uint8_t> data, ArithmeticDecoder& decoder) {
    decoder = ArithmeticDecoder(data);
    return decoder.readBit() ? Result::Invalid : Result::Done;
}

// False: the sizes are too different.
bool setScale(Reference& reference, const FrameFormat& to) {
    const FrameFormat& from = reference.frame->format();
    if (from.width > 2 * to.width || from.height > 2 * to.height || to.width > 16 * from.width ||
        to.height > 16 * from.height)
        return false;
    // Fixed point with 14 bits of fraction. For a picture 960 wide, a reference 1920 wide gives
    // 32768 and one 480 wide gives 8192. The limits above keep the result between 1024 and 32768.
    reference.scaleX = (from.width << 14) / to.width;
    reference.scaleY = (from.height << 14) / to.height;
    return true;
}

// Each layer has its own picture in work, so a header for one layer leaves the unfinished picture
// of another as it is. What finished pictures hand on is shared by the layers and kept in State.
struct Layer {
    FramePool pool;
    PictureState picture;  // without a frame: there is none in work
    AboveContexts above;
    SegmentMap segments;
    std::vector<bool> doneTiles;
    std::int64_t packet = -1;  // the mark of the last one, and how many pictures it has begun
    int begun = 0;

    // True of an empty list as well, so the list has to be filled by beginNew before this is
    // asked.
    bool isWhole() const { return std::ranges::find(doneTiles, false) == doneTiles.end(); }
};

}  // namespace

struct PictureDecoder::State {
    State(const HeaderReader& reader, svac::Messages& log, bool hasWorker)
        : headers(reader), messages(log), filters(hasWorker) {}

    const HeaderReader& headers;
    svac::Messages& messages;
    std::array<Layer, 10> layers;
    Layer* current = &layers[0];
    ReferenceBuffer references;
    bool hasStarted = false;  // there was a picture that needs no other

    // Of the picture in work, and as the last whole one left them.
    Probabilities probabilities = Probabilities::defaults();
    // Each header starts from these again, and only an intra header and finish write them. What a
    // picture that is given up has read into the working set is therefore lost with it.
    Probabilities savedProbabilities = Probabilities::defaults();

    // Of the last whole picture.
    ModeGrid previousModes;
    SegmentMap previousSegments;
    FrameFormat previousFormat;

    std::shared_ptr<const Frame> output;
    FilterQueue filters;  // last: its thread reads the layers

    FrameFormat formatOf(const PictureHeader& header) const;
    Result begin(std::span<const std::uint8_t> coded, std::int64_t mark);
    void beginNew(const PictureHeader& header, const FrameFormat& format, std::int64_t mark);
    Result setReferences(PictureState& picture, const FrameFormat& format) const;
    bool canUsePreviousModes() const;
    Result decodeTile(std::size_t number, ArithmeticDecoder decoder);
    void keepLastRows(int lcuRow, const TileContext& tile, int column);
    Result finish();
};

// Layers 0 to 4 have the base size of the sequence, 5 to 9 its full size.
FrameFormat PictureDecoder::State::formatOf(const PictureHeader& header) const {
    const SequenceHeader& sequence = *headers.sequence();
    const bool isBase = header.layer < 5;
    return {isBase ? sequence.baseWidth : sequence.width, isBase ? sequence.baseHeight : sequence.height,
            sequence.isYuv422};
}

Result PictureDecoder::State::begin(std::span<const std::uint8_t> coded, std::int64_t mark) {
    const PictureHeader& header = headers.picture();
    const FrameFormat format = formatOf(header);
    PictureState& picture = current->picture;
    // Compared before the stored header is overwritten below, as the tiles of the last header are
    // part of the test. Another order, kind, size or tile layout drops the unfinished picture and
    // begins a new one.
    const bool isNew = !picture.frame || picture.frame->order != header.order ||
                       picture.frame->isIntra != header.isIntra || picture.frame->format() != format ||
                       picture.header.tiles != header.tiles;

    probabilities = savedProbabilities;
    // The saved set is reset too, at once: even if this intra picture is never finished, the next
    // one starts from the defaults.
    if (header.isIntra) probabilities = savedProbabilities = Probabilities::defaults();
    picture.header = header;
    ArithmeticDecoder decoder;
    if (failed(start(coded, decoder))) return Result::Invalid;
    // Works on the layer's copy of the header, since it fills in fields that the plain header
    // lacks. The copy must be made before this.
    readCodedHeader(decoder, picture.header, probabilities);

    // Another mark means another packet, and the count starts again. Within one packet the ninth
    // new picture is refused; headers that go on with a picture don't count.
    if (std::exchange(current->packet, mark) != mark) current->begun = 0;
    if (isNew) {
        // Fields may come in pairs. What has more pictures in one packet would hold up everything for hours.
        constexpr int kMostPictures = 8;
        if (++current->begun > kMostPictures) return Result::Invalid;
        beginNew(picture.header, format, mark);
    }
    // Done for each header, also when the picture goes on, because the list of references belongs
    // to the header.
    const Result result = setReferences(picture, format);
    if (failed(result)) return result;
    current->above.clear(picture.columns);
    filters.begin(picture, isNew);
    return Result::Done;
}

// Sizes everything that depends on the format and the tiles, and takes the frame last. Until then
// the layer has none, so an allocation that fails half way leaves no picture in work.
void PictureDecoder::State::beginNew(const PictureHeader& header, const FrameFormat& format,
                                     std::int64_t mark) {
    const SequenceHeader& sequence = *headers.sequence();
    PictureState& picture = current->picture;
    picture.frame = nullptr;
    // Sizes are rounded up. 1920x1080 gives 240 columns and 135 rows; with LCUs of 64 samples that
    // is 30 LCU columns and 142 >> 3 = 17 LCU rows, with 128 it is 15 and 9.
    picture.columns = (format.width + 7) / 8;
    picture.rows = (format.height + 7) / 8;
    picture.lcuLog = sequence.hasLargeLcus ? 4 : 3;
    picture.lcuColumns = (picture.columns + picture.lcuSize() - 1) >> picture.lcuLog;
    picture.lcuRows = (picture.rows + picture.lcuSize() - 1) >> picture.lcuLog;
    picture.chromaShiftY = format.isYuv422 ? 0 : 1;
    picture.modes.clear(picture.columns, picture.rows);
    const std::size_t lcus = static_cast<std::size_t>(picture.lcuColumns) * picture.lcuRows;
    for (std::size_t plane = 0; plane < 3; ++plane) {
        picture.sao[plane].assign(lcus, {});
        picture.alf[plane].assign(lcus, 0);
        // Wide enough for luma, rounded up to whole LCUs: 30 LCUs of 64 samples make 1920. Chroma
        // rows use only the first half.
        for (auto& rows : picture.lastRows)
            rows[plane].resize(static_cast<std::size_t>(picture.lcuColumns) * 8 << picture.lcuLog);
    }

    // One entry more than there are LCUs, as the right and lower ends of the last tiles are marked
    // as well.
    picture.beginsTileColumn.assign(static_cast<std::size_t>(picture.lcuColumns) + 1, 0);
    picture.beginsTileRow.assign(static_cast<std::size_t>(picture.lcuRows) + 1, 0);
    current->doneTiles.clear();
    for (const Tile& tile : header.tiles) {
        for (const int column : {tile.left, tile.right})
            picture.beginsTileColumn[static_cast<std::size_t>(column)] = 1;
        for (const int row : {tile.top, tile.bottom})
            picture.beginsTileRow[static_cast<std::size_t>(row)] = 1;
        // A tile without LCUs has nothing to decode, so it counts as done from the start.
        // Otherwise the picture would wait for a slice for it.
        current->doneTiles.push_back(tile.left == tile.right || tile.top == tile.bottom);
    }

    // Segments live on from picture to picture as long as the size stays the same. Both maps are
    // checked, because finish may swap them and they must then fit the same picture.
    for (SegmentMap* const map : {&previousSegments, &current->segments})
        if (header.isIntra || map->columns != picture.columns || map->rows != picture.rows)
            map->clear(picture.columns, picture.rows);

    picture.frame = current->pool.take(format);
    picture.frame->mark = mark;
    picture.frame->layer = header.layer;
    picture.frame->order = header.order;
    picture.frame->isIntra = header.isIntra;
    picture.frame->isSound = true;
}

Result PictureDecoder::State::setReferences(PictureState& picture, const FrameFormat& format) const {
    const ReferenceList& list = headers.references();
    picture.references = {};
    for (int i = 0; i < list.count; ++i) {
        const int order = list.orders[static_cast<std::size_t>(i)];
        // Entry 0 stays empty: kinds of reference count from 1, the list from 0.
        Reference& reference = picture.references[static_cast<std::size_t>(i) + 1];
        reference.frame = references.find(order);
        // Settled before a substitute is looked for, so that a nearest picture in place of the
        // right one is never marked as sound, whatever it is itself.
        reference.isSound = reference.frame && reference.frame->isSound;
        // Vectors and probabilities of all that follows depend on this picture: it is decoded all the same.
        if (!reference.frame) reference.frame = references.nearest(order);
        if (!reference.frame || reference.frame->format().isYuv422 != format.isYuv422 ||
            !setScale(reference, format)) {
            messages.tell("a picture has no reference");
            return Result::NoPicture;
        }
    }
    return Result::Done;
}

// Modes are looked up by place, so they are of use only if the last whole picture had the same
// size. Needs a frame in work.
bool PictureDecoder::State::canUsePreviousModes() const {
    return !current->picture.header.isIntra && !headers.sequence()->hasTemporalLayers &&
           previousFormat.width == current->picture.frame->format().width &&
           previousFormat.height == current->picture.frame->format().height;
}

// The decoder comes by value, already past the start bit and the tile number. Tiles are given in
// LCUs, the context counts units of 8x8 and is cut at the picture's edge: 17 LCU rows of 8 units
// end at 136, but 1080 lines have only 135.
Result PictureDecoder::State::decodeTile(std::size_t number, ArithmeticDecoder decoder) {
    PictureState& picture = current->picture;
    const Tile& place = picture.header.tiles[number];
    const int size = picture.lcuSize();
    TileContext tile{.picture = picture,
                     .probabilities = probabilities,
                     .above = current->above,
                     .segments = current->segments,
                     .previousSegments = previousSegments,
                     .previousModes = canUsePreviousModes() ? &previousModes : nullptr,
                     .messages = messages,
                     .decoder = decoder,
                     .top = place.top * size,
                     .left = place.left * size,
                     .right = std::min(place.right * size, picture.columns),
                     .bottom = std::min(place.bottom * size, picture.rows),
                     .quantiser = picture.header.quantiser.index};
    LcuDecoder lcus(tile);
    for (int lcuRow = place.top; lcuRow < place.bottom; ++lcuRow) {
        // Nothing lies to the left of a tile's first LCU, so what the end of the row above left
        // here must not be seen.
        tile.hasCoefficientsLeft = {};
        tile.partitionLeft = {};
        for (int lcuColumn = place.left; lcuColumn < place.right; ++lcuColumn) {
            const Result result = lcus.decode(lcuRow * size, lcuColumn * size);
            if (failed(result)) return result;
            // Must come before the filters hear of this LCU, since they may change its samples
            // from then on. The last LCU row of a tile is left out: what lies below is in another
            // tile and doesn't predict from it.
            if (lcuRow + 1 < place.bottom) keepLastRows(lcuRow, tile, lcuColumn * size);
            filters.follow(picture, lcuRow, lcuColumn);
        }
    }
    return Result::Done;
}

void PictureDecoder::State::keepLastRows(int lcuRow, const TileContext& tile, int column) {
    PictureState& picture = current->picture;
    const int size = picture.lcuSize(), width = std::min(size, tile.right - column);
    for (int plane = 0; plane < 3; ++plane) {
        const int x = column * 8 >> picture.shiftX(plane);
        const int y = ((lcuRow + 1) * size * 8 >> picture.shiftY(plane)) - 1;
        // The two buffers take turns: while LCU row 2 fills buffer 0, the samples of row 1 above
        // it stay whole in buffer 1.
        auto& row = picture.lastRows[static_cast<std::size_t>(lcuRow % 2)][static_cast<std::size_t>(plane)];
        std::copy_n(picture.frame->plane(plane).at(x, y), width * 8 >> picture.shiftX(plane),
                    row.begin() + x);
    }
}

Result PictureDecoder::State::finish() {
    // The move also leaves the layer without a picture in work, so further slices need a new
    // header first.
    const std::shared_ptr<const Frame> frame = std::move(current->picture.frame);
    const ReferenceList& list = headers.references();
    references.add(frame);
    for (std::size_t i = 0; i < static_cast<std::size_t>(list.count); ++i)
        if (list.isLast[i]) references.remove(list.orders[i]);
    for (std::size_t i = 0; i < static_cast<std::size_t>(list.removals); ++i)
        references.remove(list.removed[i]);

    savedProbabilities = probabilities;
    previousFormat = frame->format();
    // The old grid goes to the layer in exchange; beginNew clears it before it is filled again.
    std::swap(previousModes, current->picture.modes);
    // Without segmentation the older map stays, for the next picture that has it.
    if (current->picture.header.segmentation.isOn) std::swap(previousSegments, current->segments);
    // Lets go of the reference frames, which the layer would otherwise hold until its next header.
    current->picture.references = {};
    output = frame;
    return Result::Done;
}

PictureDecoder::PictureDecoder(const HeaderReader& headers, svac::Messages& messages, bool hasWorker,
                               platform::Processor processor)
    : state_(std::make_unique<State>(headers, messages, hasWorker)) {
    for (Layer& layer : state_->layers) layer.picture.processor = processor;
}

// Has to stand here, where State is complete, as the unique_ptr deletes it.
PictureDecoder::~PictureDecoder() = default;

void PictureDecoder::beginSequence() {
    for (Layer& layer : state_->layers) layer.picture.frame = nullptr;
    state_->previousFormat = {};
}

Result PictureDecoder::beginPicture(std::span<const std::uint8_t> coded, std::int64_t mark) {
    State& state = *state_;
    state.current = &state.layers[static_cast<std::size_t>(state.headers.picture().layer)];
    Result result = Result::NoPicture;
    try {
        result = state.begin(coded, mark);
    } catch (const std::bad_alloc&) {
        state.messages.tell("alloc frame buffer error!");
    }
    // With no frame, the slices that follow are turned away in decodeSlice.
    if (failed(result)) state.current->picture.frame = nullptr;
    return result;
}

// Also makes this layer the current one. Otherwise slices of the unreadable header would go into
// the picture of the layer used before.
void PictureDecoder::giveUpPicture() {
    state_->current = &state_->layers[static_cast<std::size_t>(state_->headers.picture().layer)];
    state_->current->picture.frame = nullptr;
}

Result PictureDecoder::decodeSlice(std::span<const std::uint8_t> data, bool isIdr) {
    State& state = *state_;
    Layer& layer = *state.current;
    PictureState& picture = layer.picture;
    // The picture in work keeps its own references, which setReferences has already shared out.
    if (isIdr) state.references.clear();
    state.hasStarted |= isIdr || (picture.frame && picture.frame->isIntra);
    if (!state.hasStarted) return Result::NotWhole;
    if (!picture.frame) return Result::NoPicture;

    ArithmeticDecoder decoder;
    Result result = start(data, decoder);
    // Without tiles in the sequence no number is coded, and the slice is tile 0.
    std::size_t number = 0;
    if (!failed(result) && state.headers.sequence()->hasTiles) {
        const int read = decoder.readExpGolomb();
        if (read < 0 || static_cast<std::size_t>(read) >= layer.doneTiles.size()) result = Result::NoSuchTile;
        number = static_cast<std::size_t>(read);
    }
    // A tile that comes a second time is not decoded again.
    if (!failed(result) && !layer.doneTiles[number]) {
        result = state.decodeTile(number, decoder);
        // Needed after a failure too: the filters may still be at work on this frame, which is
        // handed on or dropped below.
        state.filters.finish();
        layer.doneTiles[number] = true;
    }
    if (!failed(result)) result = layer.isWhole() ? state.finish() : Result::NotWhole;
    if (failed(result)) picture.frame = nullptr;
    return result;
}

// Leaves nothing behind: a second call without a new picture gives null.
std::shared_ptr<const Frame> PictureDecoder::takePicture() { return std::move(state_->output); }

// With the references gone, a picture that names any finds neither the right one nor a nearest,
// and setReferences turns it down.
void PictureDecoder::forget() {
    for (Layer& layer : state_->layers) {
        layer.picture.frame = nullptr;
        layer.picture.references = {};
    }
    state_->references.clear();
    state_->output = nullptr;
}

}  // namespace codecs::svac2
