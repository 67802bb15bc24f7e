/*
 * Indexes the frames of an ASF file and later restores single ones from their packets. FindFrames
 * reads the header, measures the picture rate in a first pass over the packets, then in a second
 * one gathers parts into objects, one open object per stream. A finished object is unwrapped,
 * completed, described and handed out with the positions of its packets and of its first byte.
 * RestoreFrame finds the object again by those positions and prepares its bytes the same way, so
 * it needs the packet length and streams that ReadHeader stored.
 */
#include "streamparser/Src/FileAnalzyer/ASF/ASFFile.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "infra/Records/ParserRecord.h"
#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/PictureKind.h"
#include "streamparser/Src/Tools/ParseTools.h"
#include "streamparser/Src/Tools/UsualPace.h"

namespace Quzon::StreamParser {

namespace {

// Serves as the read size and also as the upper limit for a packet's length.
constexpr std::size_t kPiece = 1024 * 1024;
constexpr std::size_t kLongestHeader = 16 * 1024 * 1024;
constexpr std::size_t kLongestObject = 16 * 1024 * 1024;
// The data object's fields ahead of its packets: 16 bytes of GUID, 8 of size, 16 of file ID, 8 of
// packet count and 2 reserved.
constexpr std::int64_t kDataHead = 50;

// Recorders put frames of another maker into these files: the StreamType to open them with, 0 for others.
int NestedType(const AsfStream& stream, Bytes picture) {
    if (stream.codecName == RiffName("N264")) return StreamType::Liyuan;
    return stream.codecName == RiffName("HKH4") ? CNestedFrame::FindType(picture) : 0;
}

// The frame only borrows the bytes of picture; the opened picture comes back in a vector of its
// own, empty if there is none.
std::vector<std::uint8_t> OpenNested(CNestedFrame& nested, int type, Bytes picture, SP_FRAME_INFO& frame) {
    frame.frame = picture.data();
    frame.frameLength = static_cast<int>(picture.size());
    return nested.Open(type, frame);
}

}  // namespace

// The base is built first, so encodeType here is the member already moved in.
CASFFile::Stream::Stream(AsfStream&& stream)
    : AsfStream(std::move(stream)), parser(CreateESParser(encodeType)) {
    // Some writers leave out what AAC is made of, or have zeros there.
    if (encodeType == AudioCodec::AAC && (codecData.size() < 2 || codecData[0] >> 3 == 0)) {
        // The upper five bits of the first byte are the audio object type: 0x12 >> 3 is 2, AAC LC,
        // while 0 names none.
        codecData.resize(2);
        Infra::putBe(codecData.data(), PlainAacConfig(sampleRate, channels));
    }
    if (!parser || codecData.empty()) return;
    SP_FRAME_INFO ignored;
    parser->ParseFrameInfo(codecData, ignored);  // headers that the pictures may lack
}

// Turns an offset in the object into one in the file. The last part that begins at or before it
// holds the byte: with parts {0, 1000} and {500, 3000}, offset 620 is at 3120. There must be a
// part that begins at 0, or std::prev would step before the list.
std::int64_t CASFFile::Object::PositionOf(std::size_t at) const {
    const auto next = std::ranges::upper_bound(parts, at, {}, &std::pair<std::size_t, std::int64_t>::first);
    const auto& [begin, position] = *std::prev(next);
    return position + static_cast<std::int64_t>(at - begin);
}

// Null for streams that ReadHeader left out; callers skip the parts of those.
CASFFile::Stream* CASFFile::FindStream(int number) {
    const auto found = std::ranges::find(streams_, number, &Stream::number);
    return found == streams_.end() ? nullptr : &*found;
}

int CASFFile::ReadHeader(IFileManipulate& file) {
    constexpr std::size_t kHead = 30;
    Data head(kHead);
    if (file.Read(head) != static_cast<std::int64_t>(kHead)) return ParserResult::Refused;
    // The length counts the 30 bytes already read, so a smaller one would make the subtraction
    // below wrap around.
    const std::uint64_t length = AsfHeaderLength(head);
    if (length < kHead || length > kLongestHeader) return ParserResult::Refused;
    Data objects(static_cast<std::size_t>(length) - kHead);
    if (file.Read(objects) != std::ssize(objects)) return ParserResult::Refused;
    AsfHeader header = ReadAsfHeader(objects);
    Data data(static_cast<std::size_t>(kDataHead));
    if (file.Read(data) != kDataHead || !IsAsfData(data)) return ParserResult::WrongFormat;
    // ForParts divides by the packet length and steps by it, so 0 must not get through.
    if (header.packetLength == 0 || header.packetLength > kPiece) return ParserResult::WrongFormat;
    packetLength_ = header.packetLength;
    preroll_ = header.preroll;
    packets_ = static_cast<std::int64_t>(length) + kDataHead;
    // Of several streams of a kind the first one counts.
    for (AsfStream& stream : header.streams)
        if (std::ranges::count(streams_, stream.type, &Stream::type) == 0)
            streams_.emplace_back(std::move(stream));
    return ParserResult::Ok;
}

// Calls onPart(part, its bytes, where its packet begins) until that answers false or the packets end. Where
// they ended.
template <typename OnPart>
std::int64_t CASFFile::ForParts(IFileManipulate& file, std::int64_t end, OnPart onPart) {
    // The buffer holds whole packets, so full reads don't split one: a length of 3200 gives 327
    // packets, or 1046400 bytes.
    const std::size_t count = std::max<std::size_t>(kPiece / packetLength_, 1);
    Data packets(count * packetLength_);
    std::int64_t at = packets_;
    if (!file.Seek(at, 0)) return at;
    while (!IsStopped() && at < end) {
        const std::int64_t read = file.Read(packets);
        // A failed read counts as empty and ends the walk like the end of the file.
        const Bytes all = Bytes(packets).first(static_cast<std::size_t>(std::max<std::int64_t>(read, 0)));
        if (all.size() < packetLength_) return at;
        for (std::size_t first = 0; first + packetLength_ <= all.size(); first += packetLength_) {
            const Bytes packet = all.subspan(first, packetLength_);
            // Behind the last one there may be an index.
            if (packet[0] == 0x90 && packet[1] == 0x08) return at;
            AsfPacketReader reader(packet);
            while (const auto part = reader.Next())
                if (!onPart(*part, packet.subspan(part->position, part->length), at)) return at;
            // Moves on after the packet's last part, so onPart gets the start of the packet that
            // its part lies in.
            at += static_cast<std::int64_t>(packetLength_);
        }
    }
    return at;
}

// Collects one time per video object, up to 10 seconds after the first or 32 MiB into the packets.
// It has to run before the frames are described, because DescribePicture compares their rates with
// rate_.
void CASFFile::MeasureRate(IFileManipulate& file, std::int64_t end) {
    constexpr std::uint32_t kLongEnough = 10'000;
    constexpr std::int64_t kFarthest = 32 * 1024 * 1024;
    std::vector<std::int64_t> times;
    std::uint32_t object = 0;
    ForParts(file, std::min(end, packets_ + kFarthest), [&](const AsfPart& part, Bytes, std::int64_t) {
        // An object can be spread over several parts; those with the number last seen are skipped,
        // or its time would count repeatedly.
        const Stream* const stream = FindStream(part.stream);
        if (!stream || stream->type != FrameType::Video || (!times.empty() && part.object == object))
            return true;
        object = part.object;
        times.push_back(part.time);
        return part.time < times.front() + kLongEnough;
    });
    rate_ = UsualRate(std::move(times));
}

int CASFFile::FindFrames(IFileManipulate& file, std::int64_t /*start*/, std::int64_t end) {
    if (const int result = ReadHeader(file)) return result;
    end = std::min(end, file.GetLength());
    MeasureRate(file, end);
    ForParts(file, end, [&](const AsfPart& part, Bytes data, std::int64_t packet) {
        if (Stream* const stream = FindStream(part.stream)) Add(*stream, part, data, packet);
        SetProgress(packet, end);
        return true;
    });
    // The last object of a stream may never have become whole, and no further part comes to close
    // it.
    for (Stream& stream : streams_) Finish(stream);
    SetPlayTime(end_);
    return ParserResult::Ok;
}

void CASFFile::Add(Stream& stream, const AsfPart& part, Bytes data, std::int64_t packet) {
    Object& object = stream.object;
    // A new object number closes the one before, even if some of its parts are missing.
    if (!object.data.empty() && object.first.object != part.object) Finish(stream);
    // Empty data means that no object is open. If the first part is empty, the next one therefore
    // starts the object afresh.
    if (object.data.empty()) {
        object.first = part;
        object.firstPacket = packet;
        object.parts.clear();
    }
    // A part that would take the object beyond 16 MiB is dropped, while the bytes gathered so far
    // stay.
    if (data.empty() || object.data.size() + data.size() > kLongestObject) return;
    object.parts.emplace_back(object.data.size(), packet + static_cast<std::int64_t>(part.position));
    object.lastPacket = packet;
    object.data.insert(object.data.end(), data.begin(), data.end());
    if (object.IsWhole()) Finish(stream);
}

void CASFFile::Finish(Stream& stream) {
    Object& object = stream.object;
    if (object.data.empty()) return;
    const bool isKey = object.first.isKey;
    // Must come before the codec is used below, since unwrapping the first picture can change
    // stream.encodeType.
    Unwrap(stream, object.data);
    const Data data = Complete(stream, isKey, std::move(object.data));
    // Add takes empty data for a closed object. The parts are kept, because the positions below
    // and in HandOut are looked up in them.
    object.data.clear();
    SP_FRAME_INFO frame;
    frame.type = stream.type;
    frame.encodeType = stream.encodeType;
    frame.streamType = StreamType::ASF;
    frame.number = ++stream.frames;
    // Times in the file include the preroll. With 3000 of it, 3100 becomes 100, and 2000 becomes 0
    // instead of wrapping around.
    frame.timeStamp = object.first.time - std::min(preroll_, object.first.time);
    frame.payload = frame.frame = data.data();
    frame.payloadLength = static_cast<int>(data.size());
    // Reaches to the end of the last packet: from 5050 to a last one at 11450, with packets of
    // 3200, that is 9600 bytes. Packets of other streams in between are included.
    frame.frameLength =
        static_cast<int>(object.lastPacket - object.firstPacket) + static_cast<int>(packetLength_);
    frame.framePosition = object.firstPacket;
    frame.payloadPosition = object.PositionOf(0);
    if (stream.type == FrameType::Video)
        DescribePicture(stream, isKey, frame);
    else
        DescribeSound(stream, frame);
    const double length =
        stream.type == FrameType::Video ? 1000 / frameRateOf(frame) : AudioFrameDurationMs(frame);
    // The clamp keeps the conversion to an unsigned number defined for negative or huge lengths.
    // The maximum is taken because the streams end at different times.
    end_ = std::max(end_, frame.timeStamp + static_cast<std::uint32_t>(std::clamp(length, 0.0, 1e6)));
    HandOut(stream, frame);
}

// Sound can have several blocks in an object.
void CASFFile::HandOut(Stream& stream, SP_FRAME_INFO& object) {
    const Bytes all = payloadOf(object);
    // If less than the whole object, this is the size of one block; it must not be 0, or the loop
    // below wouldn't advance.
    const std::size_t length = stream.DecodedTogether(all.size());
    if (length == all.size()) {
        OnFrame(object);
        return;
    }
    // Their format begins with the samples in each. The bit rate of some writers is any.
    const std::uint64_t samples =
        stream.codecData.size() < 2 ? 0 : Infra::getLe<std::uint16_t>(stream.codecData.data());
    for (std::size_t at = 0; at < all.size(); at += length) {
        SP_FRAME_INFO block = object;
        const Bytes bytes = all.subspan(at, std::min(length, all.size() - at));
        block.frame = block.payload = bytes.data();
        block.payloadLength = static_cast<int>(bytes.size());
        // The blocks share the packets of their object, so this position is what tells them apart
        // in RestoreFrame.
        block.payloadPosition = stream.object.PositionOf(at);
        // The first block keeps the number that Finish gave to the object.
        if (at > 0) block.number = ++stream.frames;
        // Computed from the block's index, so rounding doesn't add up: with 505 samples at 8000
        // Hz, block 2 comes 126 ms after the first. Without codec data the samples are 0 and the
        // blocks share one time.
        if (stream.sampleRate > 0)
            block.timeStamp += static_cast<std::uint32_t>(at / length * samples * 1000 /
                                                          static_cast<std::uint64_t>(stream.sampleRate));
        OnFrame(block);
    }
}

void CASFFile::Unwrap(Stream& stream, Data& object) {
    const int type = NestedType(stream, object);
    if (type == 0) return;
    stream.nested = {};
    Data picture = OpenNested(indexing_, type, object, stream.nested);
    // What can't be opened stays as it was and is handled like an ordinary object.
    if (picture.empty()) return;
    object = std::move(picture);
    // The first one tells the codec. The name of the outer one can mean something else.
    if (stream.frames > 0) return;
    stream.encodeType = stream.nested.encodeType;
    // The constructor chose the parser by the outer codec. Finish counts the frame after this
    // call, so frames is still 0 for the first object.
    stream.parser = CreateESParser(stream.encodeType);
}

// Used by Finish and RestoreFrame alike, so a restored frame gets the same headers and start codes
// as the indexed one. Where a conversion yields nothing, the bytes stay as they are.
CASFFile::Data CASFFile::Complete(const AsfStream& stream, bool isKey, Data object) {
    if (stream.type == FrameType::Audio) {
        if (stream.encodeType != AudioCodec::AAC || IsAdtsHeader(object)) return object;
        Data whole = WithAdtsHeader(stream.codecData, object);
        return whole.empty() ? object : whole;
    }
    if (stream.hasLengths)
        if (Data units = WithStartCodes(object); !units.empty()) object = std::move(units);
    if (isH264(stream.encodeType)) {
        // Some recorders leave the header of predicted pictures to the reader.
        const bool hasNone = object.size() > 4 && object[0] == 0 && object[1] == 0 && object[2] == 1 &&
                             !CH264ESParser::IsUnitHeader(object[3]);
        // Overwrites the byte behind the start code 0 0 1 and inserts none. 0x61 is reference bits
        // 3 and type 1, a slice of a picture that isn't IDR.
        if (hasNone && !isKey) object[3] = 0x61;
    }
    return object;
}

// The kind comes from the nested frame for H26L, from the leading bits if there is no parser, and
// otherwise from the parser; where that fails, the file's key flag decides.
void CASFFile::DescribePicture(Stream& stream, bool isKey, SP_FRAME_INFO& frame) {
    const Bytes picture = payloadOf(frame);
    frame.interlace = ScanMode::Progressive;
    if (frame.encodeType == VideoCodec::H26L) {
        frame.subType = stream.nested.subType;
        frame.interlace = stream.nested.interlace;
        frame.bPictures = stream.nested.bPictures;
        frame.width = stream.nested.width;
        frame.height = stream.nested.height;
    } else if (!stream.parser)
        frame.subType = FindPictureKind(frame.encodeType, picture);
    else if (stream.parser->ParseFrameInfo(picture, frame) != 0)
        frame.subType = isKey ? VideoSubType::Key : VideoSubType::Predicted;
    EndInLastBlocks(stream.width, stream.height, frame);
    // The header inside the pictures is exact, unless it is wrong.
    const auto [rate, per] = rate_;
    const double measured = per > 0 ? double(rate) / per : 0;
    // A header with 29.97 stands against a measured 30, but one with 50 gives way to a measured
    // 25.
    if (measured > 0 && (frame.frameRate == 0 || std::abs(frameRateOf(frame) - measured) >= 1)) {
        // Rates below 0.5 would round to 0, which means unknown here; the exact value is in the
        // fraction.
        frame.frameRate = std::max(static_cast<int>(std::lround(measured)), 1);
        frame.rateNumerator = rate;
        frame.rateDenominator = per;
    }
    // Finish divides by the rate to get the length of a picture, so it needs one even if neither
    // the header nor the times gave any.
    if (frame.frameRate == 0) frame.frameRate = 25;
    if (!isKeySubType(frame.subType)) return;
    if (frame.width == 0 || frame.height == 0) {
        frame.width = stream.width;
        frame.height = stream.height;
    }
    frame.codecData = stream.codecData.data();
    frame.codecDataLength = static_cast<int>(stream.codecData.size());
}

void CASFFile::DescribeSound(const Stream& stream, SP_FRAME_INFO& frame) {
    frame.sampleRate = stream.sampleRate;
    frame.channels = stream.channels;
    frame.bitsPerSample = stream.bitsPerSample;
    frame.audioBitRate = stream.bitRate;
}

// Expects bytes to begin at index.frameOffset and to hold the packets of the frame. The part that
// holds the payload's first byte names the stream and the object; further parts of both are
// appended.
int CASFFile::RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    const Stream* stream = nullptr;
    AsfPart first;
    Data object;
    // For a frame at 5050 with its payload at 5100 this is 50.
    const auto wanted = static_cast<std::size_t>(index.payloadOffset - index.frameOffset);
    for (std::size_t packet = 0; packet + packetLength_ <= bytes.size(); packet += packetLength_) {
        AsfPacketReader reader(bytes.subspan(packet, packetLength_));
        while (const auto part = reader.Next()) {
            const std::size_t at = packet + part->position;
            std::size_t before = 0;
            if (!stream && at <= wanted && wanted < at + part->length) {
                stream = FindStream(part->stream);
                first = *part;
                // A later sound block can begin inside a part: if wanted is 50 and the part starts
                // at 40, its first 10 bytes belong to the block before.
                before = wanted - at;
            }
            if (!stream || part->stream != stream->number || part->object != first.object) continue;
            // Once the object has its stated length, more parts with its number add nothing; a
            // length of 0 sets no such limit.
            if (first.objectLength > 0 && object.size() >= first.objectLength) continue;
            object.insert(object.end(), &bytes[at] + before, &bytes[at] + part->length);
        }
    }
    if (!stream) return ParserResult::OutOfRange;
    if (const int type = NestedType(*stream, object)) {
        // Uses a CNestedFrame apart from the one for indexing, so the two don't share what it may
        // keep.
        SP_FRAME_INFO ignored;
        if (Data picture = OpenNested(reading_, type, object, ignored); !picture.empty())
            object = std::move(picture);
    }
    // Cuts off the blocks behind the wanted one, which are frames of their own.
    object.resize(stream->DecodedTogether(object.size()));
    // The frame points into this member, so its payload is valid until the next call replaces it.
    restored_ = Complete(*stream, first.isKey, std::move(object));
    frame.payload = restored_.data();
    frame.payloadLength = static_cast<int>(restored_.size());
    if (isKeyFrame(frame)) {
        frame.codecData = stream->codecData.data();
        frame.codecDataLength = static_cast<int>(stream->codecData.size());
    }
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
