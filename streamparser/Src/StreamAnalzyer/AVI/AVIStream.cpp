/*
 * Cuts an AVI byte stream into chunks and hands out their pictures and sounds with the number and
 * time that follow from the order of the chunks. BuildFrame sends lists to ReadList, describes
 * chunks of a known track by that track, and passes over the rest through SkipChunk and skipped_.
 * DeliverFrame then gives AAC its header and takes packed MPEG-4 pictures and ADPCM chunks apart.
 * The counters in a Track carry the time, so a chunk has to be counted once and in order. Without
 * a header list FindTrack makes up tracks, which the list replaces when it comes.
 */
#include "streamparser/Src/StreamAnalzyer/AVI/AVIStream.h"

#include <algorithm>

#include "infra/Records/ParserRecord.h"
#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/FrameUnits.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/PictureKind.h"
#include "streamparser/Src/Tools/ParseTools.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kWindow = 4, kChunkHead = 8, kListHead = 12;

constexpr bool IsDigit(std::uint32_t letter) { return letter >= '0' && letter <= '9'; }
constexpr bool IsNumbered(std::uint32_t first, std::uint32_t second) {
    return IsDigit(first & 0xFF) && IsDigit(second & 0xFF);
}

// The last two letters of chunks that a number begins.
enum : std::uint32_t {
    kPicture = 'd' << 8 | 'b',
    kPackedPicture = 'd' << 8 | 'c',
    kSound = 'w' << 8 | 'b',
    kText = 't' << 8 | 'x',
    kPalette = 'p' << 8 | 'c',
};
constexpr bool IsPicture(std::uint32_t name) {
    return (name & 0xFFFF) == kPicture || (name & 0xFFFF) == kPackedPicture;
}

}  // namespace

CAVIStream::Track::Track(AviTrack&& track)
    : AviTrack(std::move(track)), fittedRate(FitFraction(rate, scale)), parser(CreateESParser(encodeType)) {
    if (!parser || codecData.empty()) return;
    SP_FRAME_INFO ignored;
    parser->ParseFrameInfo(codecData, ignored);  // headers that the pictures may lack
    if (encodeType == VideoCodec::MPEG4) TakeMark(codecData);
}

// Writes into the bytes it gets, so they have to be the caller's own. Once packsPictures is set it
// stays set, and DeliverPicture splits chunks from then on.
void CAVIStream::Track::TakeMark(std::span<std::uint8_t> headers) {
    const auto mark = FindPackedMark(headers);
    if (!mark) return;
    headers[*mark] = 0;
    packsPictures = true;
}

void CAVIStream::Track::Count(std::uint64_t length) {
    // Both sums are kept because units drops the rest of a chunk: two chunks of 6 bytes in units
    // of 4 count as 1 and 1, while 12 bytes are 3 units. BuildFrame goes by bytes where a unit
    // size is known.
    units += UnitsIn(length);
    bytes += length;
    ++number;
}

int CAVIStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    // A chunk that isn't wanted is dropped as its bytes arrive: with 1000 to skip and 300 there,
    // 700 are left for the next call.
    const std::uint64_t passed = std::min<std::uint64_t>(skipped_, input.Size());
    input.Consume(static_cast<std::size_t>(passed));
    skipped_ -= passed;
    if (isOver_) input.Clear();
    return CStreamParseBase::ParseData(input, callback);
}

void CAVIStream::Reset() {
    CStreamParseBase::Reset();
    skipped_ = 0;
    isOver_ = false;
    // Tracks, header and counters outlive a reset; a waiting picture goes, as the chunk it belongs
    // to may not come next.
    for (Track& track : tracks_) track.packed.clear();
}

bool CAVIStream::IsStartCode(std::uint32_t window) {
    if (IsNumbered(window >> 24, window >> 16)) {
        const std::uint32_t kind = window & 0xFFFF;
        return IsPicture(window) || kind == kSound || kind == kText || kind == kPalette;
    }
    return window == RiffName("LIST") || window == RiffName("JUNK") || window == RiffName("idx1") ||
           window == RiffName("RIFF") ||
           (window >> 16 == ('i' << 8 | 'x') && IsNumbered(window >> 8, window));
}

bool CAVIStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const Bytes head = input.GetData(start, kChunkHead);
    if (head.empty()) return false;
    const std::uint32_t name = Infra::getBe<std::uint32_t>(&head[0]),
                        length = Infra::getLe<std::uint32_t>(&head[4]);
    if (name == RiffName("RIFF") || name == RiffName("LIST")) return ReadList(input, start, frame);
    // The index ends a file of one segment. With OpenDML indexes another RIFF segment can follow,
    // so then it is passed over like other chunks.
    if (name == RiffName("idx1") && !hasIndexes_) isOver_ = true;
    if (Track* track = FindTrack(name)) return BuildFrame(*track, input, start, length, frame);
    SkipChunk(input, start, isOver_ ? UINT64_MAX : kChunkHead + std::uint64_t{length}, frame);
    return true;
}

bool CAVIStream::BuildFrame(Track& track, const CLogicData& input, std::size_t start, std::uint32_t length,
                            SP_FRAME_INFO& frame) {
    if (!TakeFrame(input, start, kChunkHead, length, frame)) {
        if (!input.Ended()) return false;
        frame.status = FrameStatus::Damaged;  // it can't be as long as it says
    }
    if (frame.status != FrameStatus::Ok) return true;
    // A name that stands there by chance is followed by anything.
    const std::size_t end = start + kChunkHead + length;
    // LeadsOn looks at four bytes behind the chunk and at four that begin one later, so five have
    // to be there unless the input has ended.
    if (!input.Ended() && input.Size() < end + 1 + kWindow) return false;
    if (!LeadsOn(input, end)) {
        frame.status = FrameStatus::Damaged;
        return true;
    }
    frame.streamType = StreamType::AVI;
    // Time and number are those of the chunk's beginning, so they are read before Count moves on.
    frame.timeStamp = track.TimeOf(track.unitBytes > 0 ? track.UnitsIn(track.bytes) : track.units);
    frame.number = track.number;
    track.Count(length);
    // An empty chunk keeps type None, and DeliverFrame drops it. If a packed picture is waiting it
    // goes on, because that picture can be handed out in its place.
    if (length == 0 && track.packed.empty()) return true;
    frame.type = track.type;
    frame.encodeType = track.encodeType;
    if (track.type == FrameType::Video)
        DescribePicture(track, frame);
    else
        DescribeSound(track, frame);
    return true;
}

bool CAVIStream::ReadList(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const Bytes head = input.GetData(start, kListHead);
    if (head.empty()) return false;
    // The first "hdrl" is taken whole, once it is there in full. Other lists, such as "movi", are
    // entered: just their 12 bytes of head are passed.
    const bool isHeader = !hasHeader_ && Infra::getBe<std::uint32_t>(&head[0]) == RiffName("LIST") &&
                          Infra::getBe<std::uint32_t>(&head[8]) == RiffName("hdrl");
    if (!isHeader) {
        SkipChunk(input, start, kListHead, frame);  // its chunks follow
        return true;
    }
    if (!TakeFrame(input, start, kChunkHead, Infra::getLe<std::uint32_t>(&head[4]), frame)) return false;
    if (frame.status != FrameStatus::Ok || frame.payloadLength < static_cast<int>(kWindow)) return true;
    AviHeader header = ReadAviHeader(payloadOf(frame).subspan(kWindow));
    // Tracks made up before the header came are dropped along with their counters, so numbers and
    // times begin again at 0. Pointers from FindTrack don't outlast this.
    tracks_.clear();
    for (AviTrack& track : header.tracks) tracks_.emplace_back(std::move(track));
    hasIndexes_ = header.hasIndexes;
    hasHeader_ = true;
    return true;
}

void CAVIStream::SkipChunk(const CLogicData& input, std::size_t start, std::uint64_t length,
                           SP_FRAME_INFO& frame) {
    // Of a chunk of 1008 bytes with 300 there, the frame covers 300 and 708 go to skipped_ for
    // ParseData.
    const std::uint64_t there = std::min<std::uint64_t>(length, input.Size() - start);
    skipped_ = isOver_ ? 0 : length - there;
    frame.frameLength = static_cast<int>(there);
}

CAVIStream::Track* CAVIStream::FindTrack(std::uint32_t name) {
    const bool isPicture = IsPicture(name);
    if (!IsNumbered(name >> 24, name >> 16) || (!isPicture && (name & 0xFFFF) != kSound)) return nullptr;
    // The name "12wb" gives 12. A track of the other type counts as not found, and BuildFrame
    // skips the chunk.
    const std::size_t number = ((name >> 24) - '0') * 10 + ((name >> 16 & 0xFF) - '0');
    const int type = isPicture ? FrameType::Video : FrameType::Audio;
    // Without a header the first chunk of a number settles its type, and the codec stays 0.
    // Growing tracks_ can move its elements, so a pointer found earlier is no longer good.
    if (!hasHeader_) {
        // Whoever plays it learns that there are pictures which it can't decode.
        AviTrack unknown;
        while (tracks_.size() <= number) tracks_.emplace_back(AviTrack(unknown));
        if (tracks_[number].type == FrameType::None) tracks_[number].type = type;
    }
    return number < tracks_.size() && tracks_[number].type == type ? &tracks_[number] : nullptr;
}

bool CAVIStream::LeadsOn(const CLogicData& input, std::size_t end) {
    const auto windowAt = [&](std::size_t at) {
        const Bytes window = input.GetData(at, kWindow);
        return window.empty() ? 0 : Infra::getBe<std::uint32_t>(window.data());  // nothing comes, or zeros do
    };
    const std::uint32_t next = windowAt(end);
    // An odd length is followed by a byte of padding: behind 5 bytes the next name is at 6.
    return next == 0 || IsStartCode(next) || IsStartCode(windowAt(end + 1));
}

void CAVIStream::DescribePicture(Track& track, SP_FRAME_INFO& frame) {
    Bytes picture = payloadOf(frame);
    if (track.hasLengths) {
        // An empty result leaves the picture as it is. Otherwise buffers_ takes the new bytes,
        // while frame.frame still points to the chunk, whose name DeliverPicture reads later.
        if (auto units = WithStartCodes(picture); !units.empty()) picture = buffers_.Push(std::move(units));
        frame.payload = picture.data();
        frame.payloadLength = static_cast<int>(picture.size());
    }
    frame.interlace = ScanMode::Progressive;
    if (!track.parser)
        frame.subType = FindPictureKind(frame.encodeType, picture);
    else if (track.parser->ParseFrameInfo(picture, frame) != 0)
        frame.subType = VideoSubType::Predicted;  // nothing to begin with
    EndInLastBlocks(track.width, track.height, frame);
    const VideoFormat format{.rate = track.rate, .per = track.scale};
    frame.frameRate = format.FrameRate();
    frame.rateNumerator = track.fittedRate.first;
    frame.rateDenominator = track.fittedRate.second;
    // codecData points into the track and is no copy, so it holds as long as tracks_ isn't
    // replaced. The track's size steps in where the picture gave none.
    if (isKeySubType(frame.subType)) {
        if (frame.width == 0 || frame.height == 0) {
            frame.width = track.width;
            frame.height = track.height;
        }
        frame.codecData = track.codecData.data();
        frame.codecDataLength = static_cast<int>(track.codecData.size());
    }
    keyFrame_.FillFrameInfo(frame);
}

void CAVIStream::DescribeSound(const Track& track, SP_FRAME_INFO& frame) {
    const auto count = std::ranges::count(tracks_, static_cast<int>(FrameType::Audio), &Track::type);
    TellSoundTrack(frame, track.channelIndex, static_cast<int>(count));
    if (frame.encodeType == 0) return;
    frame.sampleRate = track.sampleRate;
    frame.channels = track.channels;
    frame.bitsPerSample = track.bitsPerSample;
    frame.audioBitRate = track.bitRate;
    if (frame.encodeType != AudioCodec::AAC) return;
    frame.codecData = track.codecData.data();
    frame.codecDataLength = static_cast<int>(track.codecData.size());
}

// However long a damaged chunk says that it is, its time is that of what is there.
bool CAVIStream::FindFrameEnd(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    if (!CStreamParseBase::FindFrameEnd(input, start, frame)) return false;
    frame.payload = frame.frame;
    frame.payloadLength = frame.frameLength;
    const auto length = static_cast<std::uint64_t>(frame.frameLength);
    // The length test keeps the subtraction above 0. BuildFrame leaves a damaged chunk before it
    // gets to Count, so the chunk is counted here alone.
    Track* track = length > kChunkHead ? FindTrack(Infra::getBe<std::uint32_t>(frame.frame)) : nullptr;
    if (track) track->Count(length - kChunkHead);
    return true;
}

int CAVIStream::DeliverFrame(SP_FRAME_INFO& frame) {
    // Lists, skipped chunks and empty ones end here; a damaged stretch goes on to the base class
    // even without a type.
    if (frame.type == FrameType::None && frame.status == FrameStatus::Ok) return ParserResult::Ok;
    if (frame.type == FrameType::Audio && frame.status == FrameStatus::Ok) {
        if (frame.encodeType == AudioCodec::AAC) PutHeaderBefore(frame);
        if (frame.encodeType == AudioCodec::ImaAdpcm || frame.encodeType == AudioCodec::MsAdpcm)
            return DeliverBlocks(frame);
    }
    if (frame.type == FrameType::Video && frame.encodeType == VideoCodec::MPEG4 &&
        frame.status == FrameStatus::Ok)
        return DeliverPicture(frame);
    return CStreamParseBase::DeliverFrame(frame);
}

// A chunk can hold the picture of the next one, too.
int CAVIStream::DeliverPicture(SP_FRAME_INFO frame) {
    // frame.frame is still the chunk in the input, so its name leads to the track that BuildFrame
    // used, and the result isn't null.
    Track& track = *FindTrack(Infra::getBe<std::uint32_t>(frame.frame));
    if (isKeyFrame(frame) && FindPackedMark(payloadOf(frame))) {
        std::vector<std::uint8_t> own(frame.payload, frame.payload + frame.payloadLength);
        track.TakeMark(own);
        frame.payload = buffers_.Push(std::move(own)).data();
    }
    if (!track.packsPictures) return CStreamParseBase::DeliverFrame(frame);
    const Bytes chunk = payloadOf(frame);
    // A chunk of 900 bytes whose own picture takes 700 is handed out with 700, and the other 200
    // wait with their position. If own is 0 in the next chunk, the 200 go out with that chunk's
    // number and time, and are parsed again, as the frame described the chunk so far. The old
    // picture and position are taken out first, since new ones may overwrite them.
    std::vector<std::uint8_t> waiting = std::exchange(track.packed, {});
    const std::int64_t waitingPosition = track.packedPosition;
    const std::size_t own = FindPackedPicture(chunk, !waiting.empty());
    if (const Bytes next = chunk.subspan(own); !IsMpeg4StandIn(next)) {
        track.packed.assign(next.begin(), next.end());
        track.packedPosition = frame.payloadPosition + static_cast<std::int64_t>(own);
    }
    if (own > 0) {
        frame.frameLength -= static_cast<int>(chunk.size() - own);
        frame.payloadLength = static_cast<int>(own);
    } else {
        const Bytes picture = buffers_.Push(std::move(waiting));
        frame.frame = frame.payload = picture.data();
        frame.frameLength = frame.payloadLength = static_cast<int>(picture.size());
        frame.framePosition = frame.payloadPosition = waitingPosition;
        track.parser->ParseFrameInfo(picture, frame);
    }
    return CStreamParseBase::DeliverFrame(frame);
}

// A chunk can hold many that are decoded one at a time.
int CAVIStream::DeliverBlocks(const SP_FRAME_INFO& sound) {
    Track& track = *FindTrack(Infra::getBe<std::uint32_t>(sound.frame));
    const Bytes all = payloadOf(sound);
    const std::size_t length = track.DecodedTogether(all.size());
    int result = ParserResult::Ok;
    // With blocks of 1024, 2500 bytes go out as 1024, 1024 and 452.
    for (std::size_t at = 0; at < all.size(); at += length) {
        SP_FRAME_INFO block = sound;
        block.frame = block.payload = &all[at];
        block.frameLength = block.payloadLength = static_cast<int>(std::min(length, all.size() - at));
        block.framePosition = block.payloadPosition = sound.payloadPosition + static_cast<std::int64_t>(at);
        // The first block keeps the chunk's number and time. For the others the time is counted
        // back, as Count has already added the whole chunk: if 2048 bytes are counted, all from
        // this chunk, the block at 1024 begins at byte 1024.
        if (at > 0) {
            block.number = track.number++;
            block.timeStamp =
                track.TimeOf(track.unitBytes > 0 ? track.UnitsIn(track.bytes - all.size() + at)
                                                 : track.units - track.UnitsIn(all.size() - at));
        }
        result = CStreamParseBase::DeliverFrame(block);
    }
    return result;
}

void CAVIStream::PutHeaderBefore(SP_FRAME_INFO& frame) {
    const Bytes body = payloadOf(frame);
    if (IsAdtsHeader(body)) return;  // some writers leave it there
    auto whole = WithAdtsHeader({frame.codecData, static_cast<std::size_t>(frame.codecDataLength)}, body);
    // The sound then goes out without a header. The warning comes once in the parser's life, as
    // Reset leaves the flag set.
    if (whole.empty()) {
        if (!std::exchange(lacksCodecData_, true))
            PARSER_LOG(".\\Src\\StreamAnalzyer\\AVI\\AVIStream", Infra::LogLevel::Warn,
                       "No Codec Data for aac!\n");
        return;
    }
    const auto made = buffers_.Push(std::move(whole));
    frame.payload = made.data();
    frame.payloadLength = static_cast<int>(made.size());
    // The joined bytes stand nowhere in the file, so the position is that of the chunk.
    frame.payloadPosition = frame.framePosition;
}

}  // namespace Quzon::StreamParser
