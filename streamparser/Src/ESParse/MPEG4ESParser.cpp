/*
 * Reads MPEG-4 Part 2 video: the format from layer headers, the kind of a picture from the two
 * bits behind its code, and its display place from the time it tells. Everything walks the units
 * with NextUnit, after which the first byte is the code. The time in a picture can only be read
 * with the ticks of the layer, so the parser keeps the last readable layer; ParseFrameInfo and
 * GetDisplayPlace renew it, GetFrameType only uses it. GetDisplayPlace needs the frames in stream
 * order, because each picture counts its seconds from earlier ones.
 */
#include "streamparser/Src/ESParse/MPEG4ESParser.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <string_view>
#include <utility>

#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

bool IsLayer(Bytes unit) { return unit[0] >= Mpeg4Code::FirstLayer && unit[0] <= Mpeg4Code::LastLayer; }

// The upper two bits decide: 0x96 >> 6 is 2, a B picture. 1 and 3 both count as predicted.
int KindOf(std::uint8_t picture) {
    switch (picture >> 6) {
        case 0:
            return VideoSubType::Key;
        case 2:
            return VideoSubType::Bidirectional;
        default:
            return VideoSubType::Predicted;
    }
}

bool IsBPicture(Bytes unit) {
    return unit[0] == Mpeg4Code::Picture && unit.size() > 1 && KindOf(unit[1]) == VideoSubType::Bidirectional;
}

// How long the fields are that count ticks within a second.
int TickBits(std::uint32_t ticks) { return std::max(1, static_cast<int>(std::bit_width(ticks - 1))); }

// Where B pictures are packed into the frame before them, a picture without content fills their place.
bool IsPlaceholder(Bytes picture, const std::optional<Mpeg4Layer>& layer) {
    // Zero ticks must not reach TickBits, where ticks - 1 would wrap around and give 32 bits.
    if (!layer || layer->ticks == 0) return false;
    CBitReader bits(picture.subspan(1));
    bits.GetBits(2);
    while (bits.GetBit() && bits.Ok()) {
    }
    // The ticks lie between two single bits. With 25 ticks a second, bit_width(24) is 5, so 7 bits
    // are skipped; with 1 tick the field still has one bit.
    bits.SkipBits(1 + TickBits(layer->ticks) + 1);
    const bool isCoded = bits.GetBit();
    // A header that is cut off doesn't count as a placeholder.
    return bits.Ok() && !isCoded;
}

// A key picture without content becomes a predicted one, so that nobody takes it for a place to
// start from. Reads picture[1]: callers check for two bytes first.
int SubTypeOf(Bytes picture, const std::optional<Mpeg4Layer>& layer) {
    const int kind = KindOf(picture[1]);
    return kind == VideoSubType::Key && IsPlaceholder(picture, layer) ? int{VideoSubType::Predicted} : kind;
}

bool ReadTiming(CBitReader& bits, Mpeg4Layer& layer) {
    VideoFormat& format = layer.format;
    const std::uint32_t resolution = layer.ticks = bits.GetBits(16);
    if (resolution == 0) return false;
    bits.GetBit();
    // 30000 ticks with a step of 1001, read from 15 bits, give 29.97 pictures a second.
    if (bits.GetBit()) {  // a fixed number of ticks a picture
        format.rate = resolution;
        format.per = bits.GetBits(TickBits(resolution));
    } else if (resolution <= 120) {
        // So coarse a clock is taken for the picture rate itself: 25 ticks mean 25 pictures a
        // second.
        format.rate = resolution;
    } else if (resolution % 1000 == 0 && resolution > 1000 && resolution <= 60000) {
        // Finer clocks without a fixed step count 1000 or 1001 ticks a picture. That of phones has
        // milliseconds, and tells nothing of the rate.
        format.rate = resolution;
        // 24000 ticks become 24000 / 1000, or 24 a second. A clock of 90000 passes none of these
        // tests and leaves the rate as it was.
        format.per = 1000;
    }
    return true;
}

void ReadSampleShape(CBitReader& bits, VideoFormat& format) {
    constexpr std::uint32_t kSpelledOut = 15;
    constexpr struct {
        int width, height;
    } kShapes[] = {{1, 1}, {1, 1}, {12, 11}, {10, 11}, {16, 11}, {40, 33}};
    const std::uint32_t shape = bits.GetBits(4);
    // Codes 2 to 5 take their shape from the table, 0 and 1 are square; 6 to 14 leave the format
    // unchanged.
    if (shape < std::size(kShapes)) {
        format.pixelWidth = kShapes[shape].width;
        format.pixelHeight = kShapes[shape].height;
    }
    if (shape != kSpelledOut) return;
    format.aspectWidth = static_cast<int>(bits.GetBits(8));
    format.aspectHeight = static_cast<int>(bits.GetBits(8));
    if (format.aspectWidth == 0 || format.aspectHeight == 0) return;
    format.pixelWidth = format.aspectWidth;
    format.pixelHeight = format.aspectHeight;
}

// Studio streams have a header of their own, from the type of the object on.
bool ReadStudioLayer(CBitReader& bits, VideoFormat& format) {
    bits.GetBits(4);
    if (bits.GetBits(2) != 0) return false;  // not rectangular
    bits.GetBits(4);
    // The bit is set for progressive streams, hence the negation.
    format.interlaced = !bits.GetBit();
    bits.GetBit();  // RGB
    const std::uint32_t chroma = bits.GetBits(2);
    format.bitDepth = static_cast<int>(bits.GetBits(4));
    bits.GetBit();
    format.width = static_cast<int>(bits.GetBits(14));
    bits.GetBit();
    format.height = static_cast<int>(bits.GetBits(14));
    bits.GetBit();
    ReadSampleShape(bits, format);
    // Other depths than 10 bits are refused. The ticks stay 0 here, by which GetDisplayPlace knows
    // that such pictures have no time it can read.
    return chroma != 0 && format.bitDepth == 10;
}

bool ReadUsualLayer(CBitReader& bits, Mpeg4Layer& layer) {
    VideoFormat& format = layer.format;
    if (bits.GetBit()) bits.GetBits(7);  // version, priority
    ReadSampleShape(bits, format);
    if (bits.GetBit()) {
        bits.GetBits(2);  // chroma format
        // A set bit promises that nothing is reordered; otherwise one picture has to wait for the
        // B pictures shown before it. Without this block the field keeps its default.
        format.reordered = bits.GetBit() ? 0 : 1;
        if (bits.GetBit()) bits.SkipBits(79);  // buffer sizes
    }
    if (bits.GetBits(2) != 0) return false;  // not rectangular
    // This and the other single bits that are dropped separate the fields; skipping one would
    // shift all that follows.
    bits.GetBit();
    if (!ReadTiming(bits, layer)) return false;
    bits.GetBit();
    format.width = static_cast<int>(bits.GetBits(13));
    bits.GetBit();
    format.height = static_cast<int>(bits.GetBits(13));
    bits.GetBit();
    format.interlaced = bits.GetBit();
    return true;
}

}  // namespace

std::optional<Mpeg4Layer> ReadMpeg4Layer(Bytes unit) {
    constexpr std::uint32_t kSimple = 1, kStudio = 14;  // and 15
    CBitReader bits(unit);
    Mpeg4Layer layer;
    bits.GetBits(9);  // code, random access
    const std::uint32_t type = bits.GetBits(8);
    layer.isSimple = type == kSimple;
    const bool isStudio = type == kStudio || type == kStudio + 1;
    const bool isRead = isStudio ? ReadStudioLayer(bits, layer.format) : ReadUsualLayer(bits, layer);
    // Ok() is asked once for all fields read above, so values from a header that is cut off never
    // get out.
    if (!isRead || !bits.Ok() || layer.format.width == 0 || layer.format.height == 0) return std::nullopt;
    return layer;
}

std::optional<VideoFormat> FindMpeg4Format(Bytes data) {
    while (NextUnit(data))
        if (IsLayer(data))
            if (const auto layer = ReadMpeg4Layer(data)) return layer->format;
    return std::nullopt;
}

bool HasMpeg4BPicture(Bytes data) {
    while (NextUnit(data))
        if (IsBPicture(data)) return true;
    return false;
}

bool IsMpeg4StandIn(Bytes frame) {
    constexpr std::size_t kPicture = 20;  // no other has less, but for B pictures in which nothing moves
    return frame.size() < kPicture && !HasMpeg4BPicture(frame);
}

std::optional<std::size_t> FindPackedMark(Bytes headers) {
    constexpr std::string_view kName = "DivX";
    constexpr std::size_t kLongest = 64;
    for (Bytes unit = headers; NextUnit(unit) && unit[0] != Mpeg4Code::Picture;) {
        if (unit[0] != Mpeg4Code::UserData) continue;
        // Such as DivX503b1393p.
        const Bytes text = unit.subspan(1, std::min(FindStartCode(unit) - 1, kLongest));
        // The text ends at a zero, at the next start code or after 64 bytes, whichever comes
        // first.
        const auto end = std::ranges::find(text, 0);
        const auto length = static_cast<std::size_t>(end - text.begin());
        // Being longer than the name makes both first() and the look at the last letter valid. The
        // offset counts from the start of the headers: in 17 bytes that hold a start code, the
        // user data code and DivX503b1393p, it is 17 - 14 + 13 = 16, the final p.
        if (length > kName.size() && std::ranges::equal(text.first(kName.size()), kName) &&
            text[length - 1] == 'p')
            return headers.size() - unit.size() + length;
    }
    return std::nullopt;
}

std::size_t FindPackedPicture(Bytes frame, bool waits) {
    if (waits && IsMpeg4StandIn(frame)) return 0;
    bool isSecond = false;
    for (Bytes unit = frame; NextUnit(unit);) {
        if (unit[0] != Mpeg4Code::Picture) continue;
        // With a picture waiting, a frame that begins with a B picture is in its own place
        // already.
        if (!isSecond && waits && IsBPicture(unit)) return 0;
        const Bytes picture = frame.last(unit.size() + 3);
        if (std::exchange(isSecond, true))
            return frame.size() - (IsMpeg4StandIn(picture) ? 0 : picture.size());
    }
    return frame.size();
}

int CMPEG4ESParser::ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) {
    while (NextUnit(data)) {
        // A layer that can't be read leaves the former one in force.
        if (IsLayer(data))
            if (const auto layer = ReadMpeg4Layer(data)) layer_ = layer;
        if (data[0] != Mpeg4Code::Picture || data.size() < 2) continue;
        frame.subType = SubTypeOf(data, layer_);
        frame.fieldFlags = 0;
        if (layer_) FillFormat(layer_->format, frame);
        return 0;
    }
    return -1;
}

int CMPEG4ESParser::GetFrameType(Bytes data) const {
    while (NextUnit(data))
        if (data[0] == Mpeg4Code::Picture && data.size() > 1) return SubTypeOf(data, layer_);
    return -1;
}

// A picture tells its time: whole seconds by as many 1 bits, then ticks.
std::optional<DisplayPlace> CMPEG4ESParser::PlaceOf(Bytes picture) {
    CBitReader bits(picture.subspan(1));
    // Everything but B pictures moves the clock on.
    const bool isLast = bits.GetBits(2) != 2;  // of those that came so far, unless it is a B picture
    std::int64_t seconds = 0;
    while (bits.GetBit() && bits.Ok()) ++seconds;
    bits.GetBit();
    const std::int64_t ticks = layer_->ticks;
    const std::int64_t within = bits.GetBits(TickBits(layer_->ticks));
    if (!bits.Ok()) return std::nullopt;
    // Changed only after Ok(), so a picture that is cut off leaves the seconds alone. B pictures
    // count from the second before the latest other picture, hence the two values.
    if (isLast) {
        lastSecond_ = second_;
        second_ += seconds;
    }
    // With 25 ticks and second_ at 3, a P picture with one 1 bit and 2 ticks lies at 4 * 25 + 2 =
    // 102. A B picture behind it with no 1 bit and 24 ticks lies at 3 * 25 + 24 = 99, so it is
    // shown earlier.
    const std::int64_t time = (isLast ? second_ : lastSecond_ + seconds) * ticks + within;

    constexpr int kLongestGap = 10;  // seconds; more, or a step back, is another clock
    DisplayPlace place = place_;
    const std::int64_t passed = time - start_ - place_.count;
    // B pictures never open a sequence, as stepping back is normal for them. With 25 ticks, a gap
    // of more than 250 does.
    if (isLast && (place.sequence == 0 || passed < 0 || passed > kLongestGap * ticks)) {
        ++place.sequence;
        start_ = time;
    }
    place.count = time - start_;
    constexpr int kUsualRate = 25;
    const VideoFormat& format = layer_->format;
    // Ticks from one picture to the next: 30000 * 1001 / 30000 = 1001, or 1000 / 25 = 40 where the
    // rate is unknown.
    const std::int64_t step = format.rate > 0 ? ticks * format.per / format.rate : ticks / kUsualRate;
    place.step = static_cast<int>(std::max<std::int64_t>(1, step));
    if (isLast) place_ = place;
    return place;
}

std::optional<DisplayPlace> CMPEG4ESParser::GetDisplayPlace(Bytes frame) {
    while (NextUnit(frame)) {
        if (IsLayer(frame))
            if (const auto layer = ReadMpeg4Layer(frame)) layer_ = layer;
        if (frame[0] == Mpeg4Code::GroupOfPictures) {
            CBitReader bits(frame.subspan(1));
            const std::int64_t hours = bits.GetBits(5), minutes = bits.GetBits(6);
            bits.GetBit();
            const std::int64_t seconds = bits.GetBits(6);
            // A group restarts both clocks with its time of day: 1:02:03 becomes 3723 seconds.
            if (bits.Ok()) second_ = lastSecond_ = (hours * 60 + minutes) * 60 + seconds;
        }
        if (frame[0] != Mpeg4Code::Picture) continue;
        if (!layer_ || layer_->ticks == 0) return std::nullopt;
        hasB_ = hasB_ || IsBPicture(frame);
        // As they come, whatever their clock says: that of phones goes on as it likes.
        const auto place = PlaceOf(frame);
        // PlaceOf has run even where the plain count is returned, so its clock is up to date when
        // the first B picture sets hasB_ for good and the times take over.
        return layer_->isSimple && !hasB_ ? DisplayPlace{.count = pictures_++} : place;
    }
    return std::nullopt;
}

bool CMPEG4ESParser::HasPicture(Bytes data) const {
    while (NextUnit(data))
        if (data[0] == Mpeg4Code::Picture) return true;
    return false;
}

// Only the first unit is looked at; codes 0x30 to 0xAF open no frame.
bool CMPEG4ESParser::IsFrameStart(Bytes data) const {
    // A picture lies in one unit: whatever has a code of its own opens a new one.
    return NextUnit(data) &&
           (IsLayer(data) || data[0] < Mpeg4Code::FirstLayer || data[0] >= Mpeg4Code::Sequence);
}

}  // namespace Quzon::StreamParser
