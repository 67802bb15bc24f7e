/*
 * Packs frames by predicting each from those before it and writing only the differences. Add and
 * Unpacker::Next run the same Expected through the same steps, so both arrive at the same
 * prediction; whatever changes in one has to change in the other. A frame becomes a head, which
 * holds its type and a bit for each value that differs, followed by those differences in the order
 * of the bits. Prediction starts anew with each block, so that reading can begin there.
 */
#include "streamparser/Src/FileAnalzyer/PackedFrames.h"

#include <algorithm>

namespace Quzon::StreamParser {

namespace {

// Places in the values. Those up to Number go on in steps, but for the length.
enum Value : std::size_t {
    Length,
    TimeStamp,
    Time,
    Number,
    Position,
    HeaderLength,
    Rest,  // of the frame, behind its payload
    Format,
    SubType,
    EncryptionOffset,
    Others,  // the status, and the length of what is encrypted
};

// Small for small numbers of either sign.
std::uint64_t fold(std::uint64_t difference) {
    // The sign ends up in the lowest bit: 3 becomes 6, and -3 becomes 5. Without this a small
    // negative difference would take ten bytes.
    return difference << 1 ^ (difference >> 63 ? ~std::uint64_t{0} : 0);
}
std::uint64_t unfold(std::uint64_t folded) { return folded >> 1 ^ (folded & 1 ? ~std::uint64_t{0} : 0); }

// Seven bits a byte, the lowest first; the last byte is below 128.
void write(std::vector<std::uint8_t>& to, std::uint64_t number) {
    // 300 becomes the bytes 172 and 2: its low seven bits, 44, with the mark 128, then 300 >> 7.
    for (; number >= 128; number >>= 7) to.push_back(static_cast<std::uint8_t>(number | 128));
    to.push_back(static_cast<std::uint8_t>(number));
}
std::uint64_t read(const std::uint8_t*& at) {
    std::uint64_t number = *at & 127;
    // The condition also steps past the byte just used, so that `at` ends behind the number.
    for (int shift = 7; *at++ & 128; shift += 7) number |= std::uint64_t{*at & 127u} << shift;
    return number;
}

template <typename Number>
std::uint64_t wide(Number number) {
    // Extends the sign, so that a negative number comes back unchanged when ToFrame cuts it to its
    // width.
    return static_cast<std::uint64_t>(std::int64_t{number});
}

}  // namespace

CPackedFrames::Expected::Values CPackedFrames::Expected::Of(const Frame& f) {
    Values values;
    values[Length] = wide(f.length);
    values[TimeStamp] = f.timeStamp;
    values[Time] = f.time;
    values[Number] = wide(f.number);
    values[Position] = wide(f.position);
    values[HeaderLength] = wide(f.headerLength);
    // Kept in place of the payload's length, which would differ with nearly every frame. A length
    // of 1000 with 24 of header and 968 of payload leaves 8, and ToFrame subtracts back to 968.
    values[Rest] = wide(f.length) - wide(f.headerLength) - wide(f.payloadLength);
    values[Format] = f.format;
    values[SubType] = wide(f.subType);
    values[EncryptionOffset] = f.encryptionOffset;
    values[Others] = std::uint64_t{f.encryptionLength} << 8 | f.status;
    return values;
}

CPackedFrames::Frame CPackedFrames::Expected::ToFrame(std::uint8_t type, const Values& values) {
    const auto number = [&](Value value) { return static_cast<std::int32_t>(values[value]); };
    return {.type = type,
            .status = static_cast<std::uint8_t>(values[Others]),
            .subType = static_cast<std::int16_t>(values[SubType]),
            .format = static_cast<std::uint32_t>(values[Format]),
            .position = static_cast<std::int64_t>(values[Position]),
            .length = number(Length),
            .headerLength = number(HeaderLength),
            .payloadLength = static_cast<std::int32_t>(values[Length] - values[HeaderLength] - values[Rest]),
            .number = number(Number),
            .timeStamp = static_cast<std::uint32_t>(values[TimeStamp]),
            .time = values[Time],
            .encryptionOffset = static_cast<std::uint32_t>(values[EncryptionOffset]),
            .encryptionLength = static_cast<std::uint32_t>(values[Others] >> 8)};
}

// A frame is expected to start where the last one of whatever type ended, and to count on by the
// last step of its own type. In a new block the steps fit from the third frame of a type on: after
// numbers 100 and 101 it expects 102.
CPackedFrames::Expected::Values CPackedFrames::Expected::For(std::uint8_t type) const {
    Values values = last_[type].values;
    for (const Value value : {TimeStamp, Time, Number}) values[value] += last_[type].steps[value];
    values[Position] = end_;
    return values;
}

void CPackedFrames::Expected::Learn(std::uint8_t type, const Values& values) {
    auto& last = last_[type];
    for (const Value value : {TimeStamp, Time, Number})
        last.steps[value] = values[value] - last.values[value];
    last.values = values;
    end_ = values[Position] + values[Length];
}

void CPackedFrames::Add(const Frame& frame) {
    // A full block is put away only when the next frame comes. Until then last_ holds it, which is
    // where Visit looks for the block behind those in full_.
    if (count_ > 0 && count_ % kBlock == 0) {
        auto block = std::make_unique<std::uint8_t[]>(last_.size());
        std::ranges::copy(last_, block.get());
        full_.push_back(std::move(block));
        last_.clear();
        expected_ = {};
    }
    const std::uint8_t type = frame.type & 3;
    const auto values = Expected::Of(frame), expected = expected_.For(type);
    std::uint64_t changed = 0;
    for (std::size_t i = 0; i < values.size(); ++i)
        if (values[i] != expected[i]) changed |= std::uint64_t{1} << i;
    // Changes up to Position fit into a head of one byte. If only the length of a frame of type 1
    // differs, by 50, the bytes are 5 and 100.
    write(last_, changed << 2 | type);
    for (std::size_t i = 0; i < values.size(); ++i)
        if (changed >> i & 1) write(last_, fold(values[i] - expected[i]));
    expected_.Learn(type, values);
    ++count_;
}

CPackedFrames::Frame CPackedFrames::Unpacker::Next() {
    const std::uint64_t head = read(at_);
    const auto type = static_cast<std::uint8_t>(head & 3);
    auto values = expected_.For(type);
    for (std::uint64_t changed = head >> 2, i = 0; changed != 0; changed >>= 1, ++i)
        if (changed & 1) values[i] += unfold(read(at_));
    expected_.Learn(type, values);
    return Expected::ToFrame(type, values);
}

// Unpacks from the start of the block up to the entry. One behind the last gives a Frame with its
// defaults.
CPackedFrames::Frame CPackedFrames::Read(std::size_t entry) const {
    Frame found;
    Visit(entry, [&](std::size_t, const Frame& frame) {
        found = frame;
        return false;
    });
    return found;
}

}  // namespace Quzon::StreamParser
