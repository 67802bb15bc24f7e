/*
 * Finds the start codes in a stream and reads the headers behind them, up to the next picture.
 * What the sequence headers say stays in the object, since later pictures need it to be read at
 * all: without a Vol no Vop is read. Times also carry over from picture to picture, so headers
 * have to be parsed in the order of the stream. Features that the decoder can't handle are turned
 * down while the headers are read.
 */
#include "codecs/video/mpeg4/Headers.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace codecs::mpeg4 {
namespace {

namespace StartCode {
enum : std::uint32_t {
    FirstVol = 0x120,
    LastVol = 0x12F,
    SequenceBegin = 0x1B0,
    UserData = 0x1B2,
    Group = 0x1B3,
    VisualObject = 0x1B5,
    Vop = 0x1B6,
};
}

constexpr int kBitsOfQuantiser = 5;

void readMatrix(BitReader& reader, Matrix& matrix) {
    if (!reader.readBit()) return;
    std::uint8_t last = 0;
    for (std::size_t i = 0; i < matrix.size(); ++i) {
        const int value = reader.read(8);
        // Nothing has been written yet at this point.
        if (value == 0 && last == 0) return;  // forbidden: the default one stays
        // A zero ends the list, and the last value fills the remaining places: 8, 17, 0 means one
        // 8 and 63 times 17.
        if (value == 0) {
            for (; i < matrix.size(); ++i) matrix[kZigzag[i]] = last;
            return;
        }
        matrix[kZigzag[i]] = last = static_cast<std::uint8_t>(value);
    }
}

// An encoder that puts several pictures into one frame tells it so.
bool hasPackedPictures(BitReader reader) {
    // The reader is a copy, so parse goes on from the start of the text and looks for the next
    // start code there.
    const std::span data = reader.data().subspan(std::min(reader.byte(), reader.data().size()));
    constexpr std::string_view kName = "DivX";
    constexpr std::size_t kLongest = 64;
    std::size_t length = 0;
    while (length < std::min(data.size(), kLongest) && data[length] != 0) ++length;
    // Being longer than the name keeps the comparison within the data and makes the last character
    // one that follows the name.
    return length > kName.size() && std::equal(kName.begin(), kName.end(), data.begin()) &&
           data[length - 1] == 'p';
}

int readModuloTimeBase(BitReader& reader) {
    int seconds = 0;
    while (reader.readBit() && !reader.isBeyondEnd()) ++seconds;
    return seconds;
}

// Rounds to the nearest, halves away from zero. Division cuts towards zero, so the half has to
// take the sign of `a`: 7 / 2 gives 4 and −7 / 2 gives −4. `b` must be positive.
std::int64_t roundedRatio(std::int64_t a, std::int64_t b) { return (a >= 0 ? a + b / 2 : a - b / 2) / b; }

}  // namespace

Headers::Found Headers::parse(BitReader& reader, Vop& vop) {
    for (reader.align(); reader.byte() < reader.data().size();) {
        const std::uint32_t code = reader.peek(32);
        // Start codes begin with the bytes 00 00 01 on a byte boundary. Anything else is passed
        // over bytewise, which also skips the rest of headers that aren't read to their end.
        if (code >> 8 != 1) {
            reader.skip(8);
            continue;
        }
        reader.skip(32);
        if (code >= StartCode::FirstVol && code <= StartCode::LastVol) {
            if (!readVol(reader)) return Found::Unsupported;
        } else if (code == StartCode::SequenceBegin) {
            reader.skip(8);
        } else if (code == StartCode::UserData) {
            if (hasPackedPictures(reader)) return Found::Unsupported;
        } else if (code == StartCode::Group) {
            readGroup(reader);
        } else if (code == StartCode::VisualObject) {
            if (!readVisualObject(reader)) return Found::Unsupported;
        } else if (code == StartCode::Vop) {
            // The reader stays right behind the picture's header, where its data begin.
            return hasVol() && readVop(reader, vop) ? Found::Vop : Found::Nothing;
        }
        reader.align();
    }
    return Found::Nothing;
}

bool Headers::readVisualObject(BitReader& reader) {
    if (reader.readBit()) reader.skip(4 + 3);  // version and priority
    constexpr int kVideo = 1;
    if (reader.read(4) != kVideo) return false;
    // Cleared first, so that nothing remains of an earlier object. readVol copies both, so they
    // count only for a Vol that comes later.
    fullRange_ = bt709_ = false;
    if (reader.readBit()) {
        reader.skip(3);  // video_format
        fullRange_ = reader.readBit();
        if (reader.readBit()) {
            reader.skip(8 + 8);  // primaries and transfer
            bt709_ = reader.read(8) == 1;
        }
    }
    return true;
}

bool Headers::readVol(BitReader& reader) {
    // Filled apart from vol_, which keeps the former values if this header is turned down.
    Vol vol;
    vol.fullRange = fullRange_;
    vol.bt709 = bt709_;
    reader.skip(1);  // random_accessible_vol
    constexpr int kSimple = 1, kOwnAspect = 15;
    const int type = reader.read(8);
    // The version decides below how wide the sprite field is and which bits exist at all; a wrong
    // one would shift everything after it.
    int version = 1;
    if (reader.readBit()) {
        version = reader.read(4);
        reader.skip(3);
    }
    if (reader.read(4) == kOwnAspect) reader.skip(8 + 8);
    if (reader.readBit()) {  // vol_control_parameters
        reader.skip(2);      // chroma_format
        vol.lowDelay = reader.readBit();
        if (reader.readBit()) {
            reader.skip(15 + 1 + 15 + 1);  // bit rate
            reader.skip(15 + 1 + 3 + 11 + 1 + 15 + 1);
        }
    } else {
        vol.lowDelay = type == kSimple;  // which has no bidirectional pictures
    }
    if (reader.read(2) != 0) return false;  // not a rectangle
    reader.skip(1);
    // A resolution of 0 would make the subtraction below negative and its unsigned value huge.
    vol.timeIncrementResolution = std::max(reader.read(16), 1);
    const auto largest = static_cast<unsigned>(vol.timeIncrementResolution - 1);
    // As many bits as the largest increment needs, but at least one: a resolution of 25 has
    // increments up to 24 and takes 5 bits.
    vol.timeIncrementBits = std::max(static_cast<int>(std::bit_width(largest)), 1);
    reader.skip(1);
    if (reader.readBit()) reader.skip(vol.timeIncrementBits);  // fixed_vop_time_increment
    reader.skip(1);
    vol.width = reader.read(13);
    reader.skip(1);
    vol.height = reader.read(13);
    reader.skip(1);
    vol.interlaced = reader.readBit();
    // Here and at complexity estimation a set bit means that the tool is off; for the other tools
    // it means that it is on.
    if (!reader.readBit()) return false;                       // overlapped prediction
    if (reader.read(version == 1 ? 1 : 2) != 0) return false;  // sprites
    if (reader.readBit()) return false;                        // not 8 bits
    vol.hasMatrices = reader.readBit();
    if (vol.hasMatrices) {
        readMatrix(reader, vol.intraMatrix);
        readMatrix(reader, vol.interMatrix);
    }
    if (version != 1 && reader.readBit()) return false;  // quarters of a sample
    if (!reader.readBit()) return false;                 // complexity estimation
    reader.skip(1);                                      // resync_marker_disable
    if (reader.readBit()) return false;                  // partitions
    if (version != 1) {
        if (reader.readBit()) reader.skip(2 + 1);  // upstream messages
        if (reader.readBit()) return false;        // reduced resolution
    }
    if (reader.readBit()) return false;  // scalability
    // Beyond the end the reader gives zeros, so a single check after all fields finds a header
    // that was cut off.
    if (reader.isBeyondEnd() || vol.width == 0 || vol.height == 0) return false;
    // Who once held back a picture goes on so: it would come out too late otherwise.
    vol.lowDelay = vol.lowDelay && (!hasVol() || vol_.lowDelay);
    vol_ = vol;
    return true;
}

// Seconds count from its time code.
void Headers::readGroup(BitReader& reader) {
    const int hours = reader.read(5), minutes = reader.read(6);
    reader.skip(1);
    // 1 h 2 min 3 s makes 3723.
    timeBase_ = (hours * 60 + minutes) * 60 + reader.read(6);
    reader.skip(2);
}

bool Headers::readVop(BitReader& reader, Vop& vop) {
    vop = {};
    const int type = reader.read(2);
    if (type > 2) return false;  // only with sprites
    vop.type = static_cast<VopType>(type);
    if (vop.type == VopType::Bidirectional) vol_.lowDelay = false;  // whatever the headers say
    const int seconds = readModuloTimeBase(reader);
    reader.skip(1);
    // The time is set even for a picture that isn't coded, as those after it count from it.
    setTime(vop, seconds, reader.read(vol_.timeIncrementBits));
    reader.skip(1);
    vop.isCoded = reader.readBit();
    if (!vop.isCoded) return !reader.isBeyondEnd();

    if (vop.type == VopType::Predicted) vop.rounding = reader.read(1);
    constexpr int kThresholds[8] = {32, 13, 15, 17, 19, 21, 23, 1};
    // Quantisers in the header go from 1 to 31, so 32 lies above all of them and 1 above none.
    vop.dcThreshold = kThresholds[reader.read(3)];
    if (vol_.interlaced) {
        vop.topFieldFirst = reader.readBit();
        vop.alternateVerticalScan = reader.readBit();
    }
    vop.quantiser = std::max(reader.read(kBitsOfQuantiser), 1);
    if (vop.type != VopType::Intra) vop.fcodeForward = std::max(reader.read(3), 1);
    if (vop.type == VopType::Bidirectional) vop.fcodeBackward = std::max(reader.read(3), 1);
    return !reader.isBeyondEnd();
}

void Headers::setTime(Vop& vop, std::int64_t seconds, std::int64_t increment) {
    const std::int64_t resolution = vol_.timeIncrementResolution;
    if (vop.type != VopType::Bidirectional) {
        // Bidirectional pictures come after the later of their two anchors but are shown before
        // it. Their seconds count from the time base before that anchor, which is why it is kept.
        previousTimeBase_ = timeBase_;
        timeBase_ += seconds;
        const std::int64_t time = timeBase_ * resolution + increment;
        // Two anchors at the same time still get a distance of 1, never 0.
        trd_ = time == lastAnchorTime_ ? 1 : time - lastAnchorTime_;
        lastAnchorTime_ = time;
        return;
    }
    const std::int64_t time = (previousTimeBase_ + seconds) * resolution + increment;
    vop.trd = trd_;
    // The bracket is the time of the older anchor. With a resolution of 25 and anchors at 24 and
    // 27, trd is 3; a picture one second and 0 ticks after base 0 is at 25, so trb is 1.
    vop.trb = time - (lastAnchorTime_ - trd_);
}

void Headers::countFields(Vop& vop) {
    // Needs the times that setTime has just given a bidirectional picture, before another anchor
    // moves lastAnchorTime_.
    const std::int64_t older = lastAnchorTime_ - vop.trd;
    // The first such distance is taken for the length of a frame and kept from then on.
    if (frameTime_ == 0) frameTime_ = std::max<std::int64_t>(vop.trb, 1);
    // Each time is rounded to whole frames before subtracting. Times 24, 25 and 27 with a frame
    // time of 1 give a trd of 6 fields and a trb of 2.
    const std::int64_t from = roundedRatio(older, frameTime_);
    const std::int64_t trd = 2 * (roundedRatio(lastAnchorTime_, frameTime_) - from);
    const std::int64_t trb = 2 * (roundedRatio(older + vop.trb, frameTime_) - from);
    // Otherwise the field distances stay as they were: the picture must lie at least a frame after
    // the older anchor and before the newer one.
    if (trd > trb && trb > 1 && trd < 1 << 16) {
        vop.fieldTrd = static_cast<int>(trd);
        vop.fieldTrb = static_cast<int>(trb);
    }
}

int Headers::readPacketHeader(BitReader& reader, const Vop& vop, int& quantiser) const {
    const int count = (vol_.width + 15) / 16 * ((vol_.height + 15) / 16);
    // Just enough bits for the highest number: 176 × 144 has 99 macroblocks, so 7 bits. A single
    // macroblock has no bits to read, and peek(0) would shift by 64, which is undefined.
    const int number = count > 1 ? reader.read(std::bit_width(static_cast<unsigned>(count - 1))) : 0;
    quantiser = std::max(reader.read(kBitsOfQuantiser), 1);
    if (reader.readBit()) {  // the header of the picture once more
        // The repeated fields are only stepped over, as `vop` has them already. Their widths must
        // match what readVop reads.
        readModuloTimeBase(reader);
        reader.skip(1 + vol_.timeIncrementBits + 1 + 2 + 3);
        if (vop.type != VopType::Intra) reader.skip(3);
        if (vop.type == VopType::Bidirectional) reader.skip(3);
    }
    return number < count ? number : -1;
}

}  // namespace codecs::mpeg4
