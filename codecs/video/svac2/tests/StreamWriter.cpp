/*
 * Writes a stream one picture at a time, with syntax choices drawn at random within what format_
 * allows, or kept mild when a source is followed. The public write() settles sequence, order and
 * layer; the private one then writes the picture header, codes the tiles through PictureCoder and
 * takes over the results. State lives on between pictures: references_, configurations_,
 * probabilities_, segments_, the blocks in previous_ and parts of parameters_. Choices must
 * therefore be stored exactly as they are written, and the order of the write calls is the order
 * of the syntax. The pictures as coded are collected in pictures_.
 */
#include "codecs/video/svac2/tests/StreamWriter.h"

#include <algorithm>
#include <span>

#include "codecs/video/svac/tests/BitWriter.h"

namespace svac2test {
namespace {

enum Unit { slice = 1, keySlice = 2, sequence = 7, picture = 8, security = 9 };

// Distances are written with 6 bits.
constexpr int furthest = 63;  // reference, in pictures

}  // namespace

// Puts a start code and a header byte before the payload and keeps start codes out of it: after
// two zeros a byte of at most 3 gets a 3 in front. 0, 0, 1 becomes 0, 0, 3, 1, and four zeros
// become 0, 0, 3, 0, 0.
void StreamWriter::unit(int type, bool reference, const std::vector<std::uint8_t>& payload) {
    out_.insert(out_.end(), {0, 0, 1, static_cast<std::uint8_t>(reference << 6 | type << 2)});
    int zeros = 0;
    for (const std::uint8_t byte : payload) {
        if (zeros == 2 && byte <= 3) {
            out_.push_back(3);
            zeros = 0;
        }
        out_.push_back(byte);
        zeros = byte == 0 ? zeros + 1 : 0;
    }
}

std::vector<std::uint8_t> StreamWriter::write(bool key, int number, const Picture* source) {
    out_.clear();
    if (key) {
        sequence_ = {.width = format_.width,
                     .height = format_.height,
                     .tallChroma = format_.tallChroma,
                     .references = format_.references,
                     .largeUnits = format_.largeUnits,
                     .tiles = format_.tiles,
                     .offsets = format_.offsets,
                     .loopFilter = format_.loopFilter,
                     .segments = format_.segments,
                     .layers = format_.layers || format_.ratio >= 0,
                     .ratio = format_.ratio,
                     .reordered = format_.reordered};
        sequenceHeader();
        // The count of pictures starts anywhere in a byte, so that its wrapping round gets used
        // too. What was told before, the reference configurations and the deblocking deltas, is
        // forgotten with a new sequence.
        firstOrder_ = draw(256);
        firstNumber_ = number;
        configurations_.fill({});
        deltasTold_ = false;
    } else if (format_.resized && source == nullptr && chance(40)) {
        resize();
    }
    parameters_.order = firstOrder_ + number - firstNumber_;
    parameters_.layer = format_.layers && !key ? draw(5) : 0;
    if (format_.ratio < 0) {
        // Without `refreshes` a later key picture is still intra, but does not clear the
        // references. The first one does in any case, as there are none yet.
        write(!key, key && (format_.refreshes || references_.empty()), source);
        return out_;
    }
    constexpr int parts[5][2] = {{3, 4}, {1, 2}, {1, 4}, {1, 6}, {1, 8}};
    // With a ratio each call writes two pictures of the same order: a smaller one of random
    // content and then the full size, which can refer to it at distance 0. Ratio 0 makes 640
    // samples into 640 * 3 / 4 = 480. The size must be set back in between, because the second
    // header and the scaling depend on it.
    const auto [over, under] = parts[format_.ratio];
    sequence_.width = format_.width * over / under;
    sequence_.height = format_.height * over / under;
    write(!key, key, nullptr);
    sequence_.width = format_.width;
    sequence_.height = format_.height;
    parameters_.layer = 5;
    write(true, false, source);
    return out_;
}

void StreamWriter::write(bool inter, bool key, const Picture* source) {
    parameters_.usual = format_.usual;
    const bool follows = source != nullptr || format_.usual;
    // Depends on order and size being set already. An inter picture without any usable reference
    // becomes a key picture; writeReferences() relies on the first reference having at least one
    // distance.
    if (inter && distancesOf(0).empty()) {
        inter = false;
        key = true;
    } else if (inter && !sequence_.reordered && !follows && chance(5)) {
        inter = false;  // but what was there before can still be referred to
    }
    parameters_.inter = inter;
    if (!inter) {
        // Intra pictures start again from the default probabilities. The order is brought back
        // below 256 and firstOrder_ moves along: order 300 becomes 44, and the next picture gets
        // 45.
        probabilities_ = {};
        firstOrder_ -= parameters_.order & ~255;
        parameters_.order &= 255;
    }
    if (key) references_.clear();
    if (chance(10)) otherUnit();
    // Taken after otherUnit(), so that the copy below holds the picture header alone.
    const std::size_t before = out_.size();
    const std::vector<Tile> tiles = pictureHeader(follows);
    const std::vector<std::uint8_t> header(out_.begin() + static_cast<std::ptrdiff_t>(before), out_.end());
    // Vectors of the previous picture are not used with layers. After a sequence header there are
    // none either, since sequenceHeader() drops previous_.
    const bool vectors = inter && previous_ != nullptr && !sequence_.layers;
    const int columns = (sequence_.width + 7) / 8;
    const int rows = (sequence_.height + 7) / 8;
    // The map has one entry per block, so one made for another number of columns or rows cannot be
    // carried over.
    if (segmentColumns_ != columns || segmentRows_ != rows) segments_.clear();
    segmentColumns_ = columns;
    segmentRows_ = rows;
    PictureCoder coder(sequence_, parameters_, probabilities_, tiles, vectors ? previous_.get() : nullptr,
                       segments_, random_, source);
    for (std::size_t i = 0; i < tiles.size(); ++i) {
        // writeTiles() can produce tiles without rows, for which no slice is written.
        if (tiles[i].top == tiles[i].bottom || tiles[i].left == tiles[i].right) continue;
        // A picture may go on with its header again.
        if (i > 0 && chance(15)) {
            out_.insert(out_.end(), header.begin(), header.end());
            coder.forgetAbove();
        }
        std::vector<std::uint8_t> payload = coder.tile(static_cast<int>(i));
        payload.push_back(0x80);
        unit(key ? keySlice : slice, true, payload);
    }
    const CodedPicture coded = coder.finish();
    previous_ = coded.blocks;
    // A picture without segmentation leaves the older map in place for those that follow.
    if (parameters_.segmentation.enabled) segments_ = coded.segments;
    updateReferences(coded.picture);
    pictures_.push_back(coded.picture);
}

// What says nothing about pictures.
void StreamWriter::otherUnit() {
    constexpr int types[] = {0, 6, security, 11, 14};
    const int type = types[draw(5)];
    std::vector<std::uint8_t> payload{0x20};  // neither encrypted nor signed
    // Bytes from 0 to 3 give many runs of zeros, which is what makes unit() insert bytes. The
    // security unit keeps to its first byte and the end mark.
    for (int i = draw(40); i > 0 && type != security; --i)
        payload.push_back(static_cast<std::uint8_t>(draw(4)));
    payload.push_back(0x80);
    unit(type, false, payload);
}

void StreamWriter::sequenceHeader() {
    BitWriter bits;
    bits.bits(8, 0);
    bits.bits(8, 0);
    bits.flag(sequence_.reordered);
    bits.bits(16, sequence_.width - 1);
    bits.bits(16, sequence_.height - 1);
    bits.bits(2, sequence_.tallChroma ? 2 : 1);
    bits.bits(2, 0);
    bits.bits(3, sequence_.references);
    bits.bits(3, 0);
    bits.flag(sequence_.largeUnits);
    bits.flag(sequence_.tiles);
    bits.flag(false);
    bits.flag(sequence_.offsets);
    bits.flag(sequence_.loopFilter);
    bits.flag(sequence_.segments);
    bits.flag(sequence_.layers);
    if (sequence_.layers) bits.bits(2, 0);
    bits.flag(sequence_.ratio >= 0);
    if (sequence_.ratio >= 0) {
        bits.bits(3, sequence_.ratio);
        bits.flag(false);
    }
    unit(sequence, true, chance(50) ? bits.finish() : bits.finishPlain());
    // The size may have changed, so vectors from before must not be used for the next picture.
    previous_ = nullptr;
}

// References may have up to twice the size, and down to a sixteenth.
void StreamWriter::resize() {
    const int halves = draw(3);  // of the size, less one
    // The draws 0, 1 and 2 give half, the same and twice the size: 352 becomes 176, 352 or 704. It
    // starts from the size in format_, not the current one, so repeated changes do not add up.
    sequence_.width = std::max(format_.width * (halves == 2 ? 4 : halves + 1) / 2, 8);
    sequence_.height = std::max(format_.height * (halves == 2 ? 4 : halves + 1) / 2, 8);
    const bool reachable = std::any_of(references_.begin(), references_.end(),
                                       [&](const Reference& reference) { return usable(reference); });
    if (!reachable) {
        sequence_.width = format_.width;
        sequence_.height = format_.height;
    }
    sequenceHeader();
}

// ---- References

std::optional<Reference> StreamWriter::find(int order) const {
    // New pictures go to the front of the list, so of two with the same order, as with a ratio,
    // the later one is found.
    const auto found = std::ranges::find(references_, order, &Reference::order);
    return found != references_.end() ? std::optional(*found) : std::nullopt;
}

bool StreamWriter::usable(const Reference& reference) const {
    const Picture& picture = *reference.picture;
    return picture.width() <= 2 * sequence_.width && picture.height() <= 2 * sequence_.height &&
           sequence_.width <= 16 * picture.width() && sequence_.height <= 16 * picture.height();
}

bool StreamWriter::sound(int distance) const {
    const auto reference = find(parameters_.order - distance);
    return reference && usable(*reference);
}

// How far away reference `index` can be. Only the first one can be the same picture in another size, only the
// third one a later picture.
std::vector<int> StreamWriter::distancesOf(int index) const {
    std::vector<int> distances;
    for (int distance = index == 2 ? -furthest : 0; distance <= furthest; ++distance) {
        if ((distance != 0 || index == 0) && sound(distance)) distances.push_back(distance);
    }
    return distances;
}

void StreamWriter::writeReferences(BitWriter& bits) {
    std::vector<int> told;
    for (int i = 0; i < 64; ++i) {
        const auto& distances = configurations_[i].distances;
        // A configuration told before may be named again if each of its distances still leads to a
        // usable picture. Releases and changes of size can spoil it, hence the check on every
        // picture.
        if (!distances.empty() &&
            std::all_of(distances.begin(), distances.end(), [&](int distance) { return sound(distance); }))
            told.push_back(i);
    }
    const bool again = !told.empty() && chance(30);
    const int index = again ? told[draw(static_cast<int>(told.size()))] : draw(64);
    std::vector<int>& distances = configurations_[index].distances;
    if (!again) {
        distances.clear();
        for (int i = 0; i < sequence_.references; ++i) {
            const std::vector<int> from = distancesOf(i);
            // If nothing fits this index, the first reference is repeated. That one exists, since
            // write() turns pictures without it into key pictures.
            distances.push_back(from.empty() ? distances[0] : from[draw(static_cast<int>(from.size()))]);
        }
    }
    parameters_.references.clear();
    for (const int distance : distances)
        parameters_.references.push_back(*find(parameters_.order - distance));

    release_ = drawRelease();
    bits.bits(5, release_.flags);
    bits.flag(!again);
    bits.bits(6, index);
    for (int i = 0; i < sequence_.references && !again; ++i) {
        // Zero after the first reference stands for the same distance as the first, not for this
        // picture. Repeating the first distance in full is just as valid, so both forms are drawn.
        // Only the third distance has a sign.
        const bool asFirst = i > 0 && distances[i] == distances[0] && (distances[0] == 0 || chance(50));
        const int distance = asFirst ? 0 : distances[i];
        if (i == 2) bits.flag(distance < 0);
        bits.bits(6, std::abs(distance));
    }
    bits.bits(3, static_cast<unsigned>(release_.distances.size()));
    for (const int distance : release_.distances) bits.bits(6, distance);
}

// What is not needed any more. The two last pictures in the order of showing stay.
StreamWriter::Release StreamWriter::drawRelease() {
    std::vector<int> orders{parameters_.order};
    for (const Reference& reference : references_) orders.push_back(reference.order);
    std::sort(orders.rbegin(), orders.rend());
    const int count = static_cast<int>(orders.size());
    Release release;
    int left = count;
    for (int i = 2; i < count; ++i) {
        const int order = orders[i];
        const int distance = parameters_.order - order;
        // Pictures are released at random, but surely considered once they are more than 47 away
        // or more than 6 are left: beyond 63 they could no longer be named. The second picture of
        // an equal order is passed over, so each order is released at most once.
        if (order == orders[i - 1] || !(distance > furthest - 16 || left > 6 || chance(25))) continue;
        for (std::size_t r = 0; r < parameters_.references.size(); ++r) {
            // A picture among the current references can be released by its flag. Otherwise, at
            // the last reference, it is released by distance, if that fits 6 bits without a sign
            // and the list still has room. The break keeps it from being released both ways.
            if (parameters_.references[r].order == order && chance(50)) {
                release.flags |= 1 << r;
                --left;
                break;
            }
            if (r + 1 == parameters_.references.size() && distance >= 0 && distance <= furthest &&
                release.distances.size() + parameters_.references.size() < 8 &&
                release.distances.size() < 7) {
                release.distances.push_back(distance);
                --left;
            }
        }
    }
    return release;
}

void StreamWriter::updateReferences(std::shared_ptr<const Picture> picture) {
    // At most 8 pictures are kept, the one added first falling out. Intra pictures write no
    // releases, so release_ may still hold those of an earlier picture and must not be applied.
    references_.insert(references_.begin(), Reference{std::move(picture), parameters_.order});
    if (references_.size() > 8) references_.pop_back();
    if (!parameters_.inter) return;
    const auto free = [&](int order) {
        const auto found = std::ranges::find(references_, order, &Reference::order);
        if (found != references_.end()) references_.erase(found);
    };
    for (std::size_t i = 0; i < parameters_.references.size(); ++i) {
        if ((release_.flags >> i & 1) != 0) free(parameters_.references[i].order);
    }
    for (const int distance : release_.distances) free(parameters_.order - distance);
}

// ---- Picture headers

std::vector<Tile> StreamWriter::pictureHeader(bool follows) {
    BitWriter bits;
    bits.bits(8, parameters_.order);
    if (sequence_.layers) bits.bits(3, parameters_.layer);
    bits.flag(parameters_.inter);
    // The quantiser can change within the picture only if the sequence has no segments.
    parameters_.changesQuantiser = !sequence_.segments && chance(50);
    if (!sequence_.segments) {
        bits.flag(parameters_.changesQuantiser);
        if (parameters_.changesQuantiser) {
            const int index = draw(4);
            bits.bits(3, index);
            // Block sizes come in groups of three per halving, so each step of `index` halves the
            // group: index 2 turns 64 into 16.
            parameters_.quantiserGroup = (sequence_.largeUnits ? block128 : block64) - 3 * index;
        }
    }
    parameters_.references.clear();
    if (parameters_.inter) {
        writeReferences(bits);
        parameters_.highPrecision = chance(50);
        bits.flag(parameters_.highPrecision);
        const bool switchable = chance(60);
        bits.flag(switchable);
        // Maps the number in the stream to that of the filter: 0 and 1 change places. 5 stands for
        // a filter chosen per block, in which case no number follows.
        constexpr int filters[] = {1, 0, 2, 3};
        const int filter = follows ? 1 : draw(4);
        parameters_.filter = switchable ? 5 : filters[filter];
        if (!switchable) bits.bits(3, filter);
    }
    writeDeblocking(bits, follows);
    for (bool& on : parameters_.offsets) {
        on = sequence_.offsets && chance(75);
        if (sequence_.offsets) bits.flag(on);
    }
    writeLoopFilter(bits, follows);
    writeQuantiser(bits, follows);
    writeSegmentation(bits, follows);
    std::vector<Tile> tiles = writeTiles(bits);
    bits.align();
    // Has to come after writeQuantiser(), because lossless pictures leave out the transform mode.
    // The arithmetic coder starts on a whole byte, hence the align().
    const auto probabilities = writeProbabilities(follows);
    bits.bytes(probabilities);
    // Alone in its byte the last bit would be taken for the one that marks the end.
    unit(picture, true, probabilities.back() != 0x80 && chance(50) ? bits.finishPlain() : bits.finish());
    return tiles;
}

void StreamWriter::writeDeblocking(BitWriter& bits, bool follows) {
    parameters_.deblocking = !format_.deblocking || chance(15) ? 0 : 1 + draw(follows ? 16 : 63);
    parameters_.sharpness = draw(8);
    parameters_.deblockingDeltas = chance(50);
    bits.bits(6, parameters_.deblocking);
    bits.bits(3, parameters_.sharpness);
    bits.flag(parameters_.deblockingDeltas);
    if (!parameters_.deblockingDeltas) return;
    // The first time after a sequence start all deltas are told. Later on the update, and each
    // delta in it, may be missing, and then the old value in parameters_ stays in force.
    const bool update = !deltasTold_ || chance(50);
    bits.flag(update);
    if (!update) return;
    const auto tell = [&](int& delta) {
        const bool present = !deltasTold_ || chance(50);
        bits.flag(present);
        if (!present) return;
        const int size = draw(chance(80) ? 8 : 64);
        const bool negative = chance(50);
        bits.bits(6, size);
        bits.flag(negative);
        delta = negative ? -size : size;
    };
    for (int& delta : parameters_.referenceDeltas) tell(delta);
    for (int& delta : parameters_.modeDeltas) tell(delta);
    deltasTold_ = true;
}

Taps StreamWriter::writeTaps(BitWriter& bits, bool follows) {
    Taps taps{};
    int sum = 0;
    for (int i = 0; i < 9; ++i) {
        taps[i] = follows ? draw(3) - 1 : chance(95) ? draw(13) - 6 : draw(401) - 200;
        bits.signedNumber(taps[i]);
        sum += taps[i];
    }
    // The last tap is not written; what is written is how far the sum is from 64, the first nine
    // counting twice. With a sum of 3 and a rest of -1 it is -1 + 64 - 6 = 57, and 57 + 6 makes
    // 63. Following a source the rest is 0, which keeps the brightness of flat areas.
    const int rest = follows ? 0 : draw(7) - 3;
    bits.signedNumber(rest);
    taps[9] = rest + 64 - 2 * sum;
    return taps;
}

void StreamWriter::writeLoopFilter(BitWriter& bits, bool follows) {
    parameters_.loopFilter = {};
    if (!sequence_.loopFilter) return;
    for (bool& on : parameters_.loopFilter) {
        on = chance(75);
        bits.flag(on);
    }
    if (parameters_.loopFilter[0]) {
        const int sets = chance(20) ? 16 : 1 + draw(6);
        bits.bits(4, sets - 1);
        parameters_.lumaTaps.clear();
        std::array<bool, 16> starts{};
        int region = 0;
        for (int set = 0; set < sets; ++set) {
            if (set > 0) {
                // Each later set needs a region of its own. With 6 sets the second can begin at
                // region 15 - 0 - 4 = 11 at most, which leaves 12 to 15 for the other four. With
                // 16 sets every step is 1 and is not written.
                const int most = 15 - region - (sets - 1 - set);  // the sets that follow need regions, too
                const int step = sets == 16 ? 1 : 1 + draw(most);
                if (sets != 16) bits.bits(4, step);
                region += step;
                starts[region] = true;
            }
            parameters_.lumaTaps.push_back(writeTaps(bits, follows));
        }
        int set = 0;
        // Counts the starts up to each region: with starts at 3 and 7 the regions 0 to 2 get set
        // 0, 3 to 6 set 1 and the rest set 2.
        for (int i = 0; i < 16; ++i) parameters_.setOfRegion[i] = set += starts[i];
    }
    for (int plane = 1; plane < 3; ++plane) {
        if (parameters_.loopFilter[plane]) parameters_.chromaTaps[plane - 1] = writeTaps(bits, follows);
    }
}

void StreamWriter::writeQuantiser(BitWriter& bits, bool follows) {
    parameters_.quantiser = follows ? format_.quantiser : chance(15) ? 0 : draw(256);
    bits.bits(8, parameters_.quantiser);
    for (int* delta : {&parameters_.lumaDc, &parameters_.chromaDc, &parameters_.chromaAc}) {
        // At quantiser 0 the deltas stay 0, but their flags are still written.
        const bool present = parameters_.quantiser > 0 && chance(30);
        *delta = 0;
        bits.flag(present);
        if (!present) continue;
        const int size = draw(16);
        const bool negative = chance(50);
        bits.bits(4, size);
        bits.flag(negative);
        *delta = negative ? -size : size;
    }
}

void StreamWriter::writeSegmentation(BitWriter& bits, bool follows) {
    Segmentation& segmentation = parameters_.segmentation;
    // An intra picture drops both the settings and the map. Otherwise the settings last, even
    // through pictures that have segmentation turned off.
    if (!parameters_.inter) {
        segmentation = {};
        segments_.clear();
    }
    if (!sequence_.segments) return;
    segmentation.changesMap = segmentation.changesData = segmentation.foretold = false;
    segmentation.enabled = chance(80);
    bits.flag(segmentation.enabled);
    if (!segmentation.enabled) return;
    // Small blocks cannot be in segments that leave everything out: these need a map that is told, and cannot
    // stay longer than their picture.
    const bool leftOut = std::any_of(segmentation.has.begin(), segmentation.has.end(),
                                     [](const auto& has) { return has[Segmentation::skip]; });
    segmentation.changesData = leftOut || chance(60);
    segmentation.changesMap = chance(60);
    // A probability that is not told counts as 255, not as its value in the last picture, so all
    // are reset before the flags are written.
    segmentation.tree.fill(255);
    segmentation.prediction.fill(255);
    const auto tell = [&](int& probability) {
        const bool present = chance(70);
        bits.flag(present);
        if (!present) return;
        probability = 1 + draw(255);
        bits.bits(8, probability);
    };
    bits.flag(segmentation.changesMap);
    if (segmentation.changesMap) {
        for (int& probability : segmentation.tree) tell(probability);
        segmentation.foretold = parameters_.inter && chance(50);
        bits.flag(segmentation.foretold);
        if (segmentation.foretold) {
            for (int& probability : segmentation.prediction) tell(probability);
        }
    }
    bits.flag(segmentation.changesData);
    if (!segmentation.changesData) return;
    segmentation.absolute = chance(50);
    bits.flag(segmentation.absolute);
    constexpr int sizes[] = {8, 6, 2, 0};
    const int references = parameters_.inter ? sequence_.references : 0;
    // New data replaces all features of all segments, so those without a flag go back to 0.
    // Quantiser and deblocking have a sign bit, which stays clear for absolute values. Leaving
    // everything out takes no value, and is drawn only with a new map and not for segment 0.
    for (int segment = 0; segment < 8; ++segment) {
        for (int feature = 0; feature < 4; ++feature) {
            bool has = chance(30);
            if (feature == Segmentation::skip)
                has = has && segment > 0 && segmentation.changesMap && !follows;
            if (feature == Segmentation::reference) has = has && parameters_.inter;
            bits.flag(has);
            segmentation.has[segment][feature] = has;
            int& value = segmentation.values[segment][feature];
            value = 0;
            if (!has) continue;
            if (feature == Segmentation::quantiser)
                value = follows ? (segmentation.absolute ? format_.quantiser : 5) : draw(256);
            if (feature == Segmentation::deblocking) value = draw(follows ? 10 : 64);
            if (feature == Segmentation::reference) value = draw(std::min(references, 3) + 1);
            bits.bits(sizes[feature], value);
            if (feature >= Segmentation::reference) continue;
            const bool negative = !segmentation.absolute && chance(50);
            bits.flag(negative);
            if (negative) value = -value;
        }
    }
}

std::vector<Tile> StreamWriter::writeTiles(BitWriter& bits) {
    const int unit = sequence_.largeUnits ? 16 : 8;
    const int columns = (sequence_.width + 7) / 8;
    const int rows = (sequence_.height + 7) / 8;
    if (!sequence_.tiles) return {{0, rows, 0, columns}};
    const int unitColumns = (columns + unit - 1) / unit;
    const int unitRows = (rows + unit - 1) / unit;
    std::vector<int> lefts, tops;
    const bool uniform = chance(50);
    bits.flag(uniform);
    if (uniform) {
        // Bounds for the logarithm of the number of columns: no more than 64 units each, and at
        // least two units each as far as it goes beyond `least`. With 30 units least is 0 and most
        // is 3, as 30 >> 3 is 3 but 30 >> 4 is 1. At `most` no closing flag is written.
        int least = 0, most = 0;
        while (64 << least < unitColumns) ++least;
        while (unitColumns >> (most + 1) >= 2) ++most;
        int width = least;
        while (width < most) {
            const bool more = chance(60);
            bits.flag(more);
            if (!more) break;
            ++width;
        }
        const int height = draw(3);
        bits.flag(height > 0);
        if (height > 0) bits.flag(height > 1);
        for (int i = 0; i < 1 << width; ++i) lefts.push_back((unitColumns * i >> width) * unit);
        // With fewer unit rows than tiles some starts coincide: one unit row in four gives 0, 0,
        // 0, 0 and so three empty tiles, which write() passes over.
        for (int i = 0; i < 1 << height; ++i) tops.push_back((unitRows * i >> height) * unit);
    } else {
        const auto cut = [&](int units) {
            std::vector<int> starts{0};
            while (starts.size() < 8 && chance(60)) {
                // Units behind the last start that can still begin a tile. Each new start is at
                // least one unit further on, so no tile of this kind is empty.
                const int left = units - starts.back() / unit - 1;
                if (left <= 0) break;
                starts.push_back(starts.back() + (1 + draw(left)) * unit);
            }
            return starts;
        };
        lefts = cut(unitColumns);
        tops = cut(unitRows);
        bits.signedNumber(static_cast<int>(lefts.size()) - 1);
        bits.signedNumber(static_cast<int>(tops.size()) - 1);
        for (std::size_t i = 1; i < lefts.size(); ++i) bits.signedNumber(lefts[i] - lefts[i - 1] - 1);
        for (std::size_t i = 1; i < tops.size(); ++i) bits.signedNumber(tops[i] - tops[i - 1] - 1);
    }
    // The ends of the picture close the last column and row. They are added after the starts have
    // been written, and need not be a multiple of the unit.
    lefts.push_back(columns);
    tops.push_back(rows);
    std::vector<Tile> tiles;
    for (std::size_t y = 0; y + 1 < tops.size(); ++y) {
        for (std::size_t x = 0; x + 1 < lefts.size(); ++x)
            tiles.push_back({tops[y], tops[y + 1], lefts[x], lefts[x + 1]});
    }
    return tiles;
}

std::vector<std::uint8_t> StreamWriter::writeProbabilities(bool follows) {
    ArithmeticCoder coder;
    Probabilities& p = probabilities_;
    // In 40 of 100 pictures, and whenever a source is followed, nothing changes, though each
    // probability still has its flag. Changes are made in probabilities_ itself, so they also hold
    // for later pictures until an intra one resets them.
    const int changes = follows || chance(40) ? 0 : chance(50) ? 5 : 50;  // percent
    const auto change = [&](std::span<Probability> probabilities) {
        for (Probability& probability : probabilities) {
            if (chance(changes)) {
                coder.change(probability, draw(254));
            } else {
                coder.keep();
            }
        }
    };
    const auto changeAll = [&](auto& rows) {
        for (auto& row : rows) change(row);
    };

    parameters_.transformMode = parameters_.lossless() ? 0 : format_.usual || chance(70) ? 4 : draw(4);
    if (!parameters_.lossless()) {
        // Modes 3 and 4 share the literal 3 and are told apart by one more bit. 4 leaves the
        // transform to each block and so needs the transform probabilities; lossless pictures
        // write nothing and have mode 0.
        coder.literal(2, std::min(parameters_.transformMode, 3));
        if (parameters_.transformMode > 2) coder.bit(parameters_.transformMode - 3);
    }
    if (parameters_.transformMode == 4) {
        changeAll(p.transform8);
        changeAll(p.transform16);
        changeAll(p.transform32);
    }
    // One flag for each transform size the picture can use; after a 0 all its models are passed
    // over. Band 0 has 3 contexts, since codeResidual() gets 0 to 2 for the first token, the
    // others have 6.
    for (int size = 0; size <= std::min(parameters_.transformMode, 3); ++size) {
        const bool changed = changes > 0 && chance(50);
        coder.bit(changed);
        if (!changed) continue;
        for (int kind = 0; kind < 4; ++kind) {
            for (int band = 0; band < 6; ++band) {
                for (int context = 0; context < (band == 0 ? 3 : 6); ++context) {
                    change({p.model(size, kind / 2, kind % 2, band, context), 3});
                }
            }
        }
    }
    change(p.skip);
    for (int plane = 0; plane < 3; ++plane) {
        if (parameters_.loopFilter[plane]) change(p.loopFilter[plane]);
    }
    if (parameters_.inter) {
        changeAll(p.interMode);
        if (parameters_.filter == 5) changeAll(p.filter);
        change(p.inter);
        parameters_.referenceMode = 0;
        // With fewer than three references the mode is 0 and not written. Mode 2 lets blocks
        // choose, so it needs the probabilities of both kinds, while 0 and 1 each do without those
        // of the other.
        if (sequence_.references >= 3) {
            parameters_.referenceMode = draw(3);
            coder.bit(parameters_.referenceMode > 0);
            if (parameters_.referenceMode > 0) coder.bit(parameters_.referenceMode > 1);
        }
        if (parameters_.referenceMode == 2) change(p.compound);
        if (parameters_.referenceMode != 1) changeAll(p.singleReference);
        if (parameters_.referenceMode != 0) changeAll(p.compoundReference);
        changeAll(p.partition);
        changeAll(p.quantiser);
        const auto replace = [&](std::span<Probability> probabilities) {
            for (Probability& probability : probabilities) {
                const bool changed = chance(changes);
                coder.bit(changed, 252);
                if (!changed) continue;
                // Seven bits and a fixed 1 below them: 0 gives 1 and 127 gives 255, so a
                // probability cannot become 0.
                const int value = draw(128);
                coder.literal(7, value);
                probability = static_cast<Probability>(2 * value + 1);
            }
        };
        replace(p.joint);
        for (auto& component : p.vector) {
            replace(component.sign);
            replace(component.classes);
            replace(component.nearInteger);
            replace(component.bits);
        }
        // Three passes over both components, not one: all of the first group is written for both
        // before the fractions begin, and the eighths come last, only with high precision.
        for (auto& component : p.vector) {
            for (auto& row : component.nearFraction) replace(row);
            replace(component.fraction);
        }
        for (auto& component : p.vector) {
            if (!parameters_.highPrecision) break;
            replace(component.nearEighth);
            replace(component.eighth);
        }
    }
    return coder.finish();
}

}  // namespace svac2test
