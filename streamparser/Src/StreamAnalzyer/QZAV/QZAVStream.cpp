#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "infra/Records/FrameHole.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"
#include "infra/Utils/PackedTime.h"
#include "security/EncryptedRegion.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVExtension.h"

namespace Quzon::StreamParser {

namespace {

using Infra::getBe;
using Infra::getLe;

constexpr std::uint8_t kStreamKeyRecord = 0xB5;
constexpr std::uint8_t kRingRecord = 0xB6;
constexpr std::size_t kSector = 512;
constexpr std::size_t kEnvelope = Qzav::kHeaderSize + Qzav::kTrailerSize;
static_assert(Qzav::kMaxFrameLength <= kLargestFrame);
constexpr CQZAVStream::Make kQzav{.header = getBe<std::uint32_t>(Qzav::kHeaderMagic.data()),
                                  .trailer = getBe<std::uint32_t>(Qzav::kTrailerMagic.data()),
                                  .streamType = StreamType::QZAV,
                                  .keepsFaulty = false,
                                  .hasKeysInStream = true};

int DataSubType(std::uint8_t kind, std::uint8_t subKind) {
    if (kind == Qzav::Kind::PrivateData) return subKind ? subKind : 256;
    return subKind < Qzav::kDataSubTypes.size() ? Qzav::kDataSubTypes[subKind] : 0;
}

void SetKind(std::uint8_t kind, std::uint8_t subKind, SP_FRAME_INFO& frame) {
    const auto is = [&frame](int type, int subType) {
        frame.type = type;
        frame.subType = subType;
    };
    switch (kind) {
        case Qzav::Kind::Key:
            return is(FrameType::Video, subKind == 1   ? VideoSubType::KeySmart
                                        : subKind == 2 ? VideoSubType::KeySmartLong
                                                       : VideoSubType::Key);
        case Qzav::Kind::Predicted:
            return is(FrameType::Video,
                      subKind == 1 ? VideoSubType::ReferencePredicted : VideoSubType::Predicted);
        case Qzav::Kind::Bidirectional:
            return is(FrameType::Video, VideoSubType::Bidirectional);
        case Qzav::Kind::Picture:
            return is(FrameType::Video, VideoSubType::KeyJpeg);
        case Qzav::Kind::Audio:
            return is(FrameType::Audio, 0);
        case Qzav::Kind::Data:
        case Qzav::Kind::DataToo:
        case Qzav::Kind::PrivateData:
            return is(FrameType::Data, DataSubType(kind, subKind));
        default:
            return is(FrameType::None, 0);
    }
}

bool IsClear(const SP_FRAME_INFO& frame) {
    return frame.encryption.method == 0 || frame.encryption.decrypted;
}

void SkipPayload(SP_FRAME_INFO& frame, std::size_t bytes) {
    frame.payload += bytes;
    frame.payloadLength -= static_cast<int>(bytes);
}

// Two kinds of data begin with a prefix that tells its own length.
void TakePrefix(SP_FRAME_INFO& frame) {
    Infra::ByteReader reader(payloadOf(frame));
    std::size_t length = 0;
    if (frame.subType == 21) length = reader.u8();
    if (frame.subType == 22) length = reader.le<std::uint16_t>();
    if (length > static_cast<std::size_t>(frame.payloadLength)) return;
    if (!IsClear(frame)) {
        // Whoever has the key later must find the region where it is. A prefix inside it can't be read yet.
        if (frame.encryption.offset < length) return;
        frame.encryption.offset -= static_cast<std::uint32_t>(length);
    }
    if (frame.subType == 21) {
        for (std::uint8_t& byte : frame.prefix21) byte = reader.u8();
    } else if (frame.subType == 22) {
        frame.prefix22.first = reader.le<std::uint16_t>();
        frame.prefix22.second = reader.le<std::uint16_t>();
        frame.prefix22.third = static_cast<std::uint8_t>(reader.le<std::uint16_t>());
        reader.skip(2);
        frame.prefix22.fourth = reader.u8();
        if (length == 20) {
            reader.skip(1);
            frame.prefix22.fifth = reader.le<std::uint32_t>();
        }
    }
    SkipPayload(frame, length);
}

// A picture or a text with a head of its own.
void TakeAttachment(SP_FRAME_INFO& frame) {
    const Bytes payload = payloadOf(frame);
    frame.status = FrameStatus::AttachmentDamaged;
    if (payload.size() < Qzav::kAttachmentHead) return;
    for (const Qzav::AttachmentTag& known : Qzav::kAttachmentTags)
        if (std::equal(known.tag.begin(), known.tag.end(), payload.begin())) frame.subType = known.subType;
    const std::uint32_t check = getLe<std::uint32_t>(&payload[4]);
    const std::uint32_t length = getLe<std::uint32_t>(&payload[8]);
    SkipPayload(frame, Qzav::kAttachmentHead);
    const Bytes data = payload.subspan(Qzav::kAttachmentHead);
    if (length == data.size() && Infra::crc32(data) == check)
        frame.status = FrameStatus::Ok;
    else
        frame.payloadLength = static_cast<int>(std::min<std::size_t>(length, data.size()));
}

void TakePicture(const SP_FRAME_INFO& from, SP_FRAME_INFO& to) {
    to.encodeType = from.encodeType;
    to.interlace = from.interlace;
    to.width = from.width;
    to.height = from.height;
    to.frameRate = from.frameRate;
    to.codedWidth = from.codedWidth;
    to.codedHeight = from.codedHeight;
    to.byte8B = from.byte8B;
    to.h265Value = from.h265Value;
}

// Frames predicted from the key frame alone share its extension, too.
void TakeExtension(const SP_FRAME_INFO_EX& key, SP_FRAME_INFO& frame) {
    const SP_FRAME_INFO_EX own = frame.ext;
    frame.ext = key;
    frame.ext.frameNumber = own.frameNumber;
    frame.ext.subType = own.subType;
    frame.ext.privateData = own.privateData;
    frame.ext.privateLength = own.privateLength;
}

enum class PayloadCheck { Sound, Changed, Unknown };

// Whether a frame's payload is the one that its check value was reckoned from. That of an encrypted frame
// covers what is encrypted, which are whole blocks, and nothing else. Strictly, no value but 0 is sound
// without a way to reckon it.
PayloadCheck CheckPayload(Bytes bytes, bool isStrict) {
    const Bytes extension = bytes.subspan(Qzav::kHeaderSize, bytes[Qzav::At::ExtensionLength]);
    const auto check = FindQZAVPayloadCheck(extension);
    if (!check) return PayloadCheck::Unknown;
    SP_FRAME_INFO frame;
    frame.payload = bytes.data() + Qzav::kHeaderSize + extension.size();
    frame.payloadLength = static_cast<int>(bytes.size() - kEnvelope - extension.size());
    ReadQZAVExtension(extension, frame);
    Bytes covered = payloadOf(frame);
    if (frame.encryption.method != 0) {
        // The length is what was asked of the recorder: it may be more than there was.
        covered = covered.subspan(std::min<std::size_t>(frame.encryption.offset, covered.size()));
        covered = covered.first(std::min<std::size_t>(frame.encryption.length, covered.size()) / 16 * 16);
    }
    const auto is = [&check](std::uint32_t value) {
        return value == check->value ? PayloadCheck::Sound : PayloadCheck::Changed;
    };
    switch (check->kind) {
        case 0:
            return is(Infra::sumWords32(covered));
        case 1:
            return is(Infra::xorWords32(covered));
        case 2:
            return is(Infra::crc32(covered));
        default:
            return isStrict && check->value != 0 ? PayloadCheck::Changed : PayloadCheck::Unknown;
    }
}

// Whether zeros alone can have made these bytes of a frame's trailer.
bool MayBeZeroed(Bytes bytes, std::uint32_t magic, std::uint32_t length) {
    std::array<std::uint8_t, Qzav::kTrailerSize> whole;
    Infra::putBe(whole.data(), magic);
    Infra::putLe(&whole[4], length);
    return std::ranges::equal(bytes, whole,
                              [](std::uint8_t is, std::uint8_t was) { return is == was || is == 0; });
}

// Nothing can read encrypted units of this codec. Each one tells by itself whether it is.
void RefuseSecuredUnits(SP_FRAME_INFO& frame) {
    constexpr std::uint8_t kIsEncrypted = 2;
    if (frame.type != FrameType::Video || frame.encodeType != VideoCodec::SVAC2) return;
    for (Bytes unit = payloadOf(frame); NextUnit(unit);)
        if ((unit[0] & kIsEncrypted) != 0) frame.status = FrameStatus::DecryptionFailed;
}

// The headers inside the stream know better than the recorder how large the picture is.
void MeasurePicture(SP_FRAME_INFO& frame) {
    if (!isKeyFrame(frame) || !IsClear(frame) || (frame.ext.gridWidth && frame.ext.gridHeight)) return;
    const Bytes payload = payloadOf(frame);
    const auto format = FindVideoFormat(frame.encodeType, payload);
    if (!format) return;
    const auto isSize = [](int size) { return size >= 1 && size <= 14999; };
    if (isSize(format->width) && isSize(format->height)) {
        // Of pictures that aren't cropped the recorder may know where they end.
        const auto seen = [](int recorded, int coded) { return coded % 16 == 0 ? recorded : 0; };
        const int width = seen(frame.width, format->width), height = seen(frame.height, format->height);
        frame.width = format->width;
        frame.height = format->height;
        EndInLastBlocks(width, height, frame);
    }
    if (frame.encodeType == VideoCodec::H265) frame.h265Value = format->bitDepth;
    if (isH264(frame.encodeType) && format->interlaced) {
        const int structure = CH264ESParser().GetPictureStructure(payload);
        if (structure == PictureStructure::TopField || structure == PictureStructure::BottomField)
            frame.interlace = ScanMode::Interlaced;
    }
}

}  // namespace

CQZAVStream::CQZAVStream() : CQZAVStream(kQzav) {}

bool CQZAVStream::HasSoundHeader(const std::uint8_t* header) const {
    return getBe<std::uint32_t>(header) == make_->header &&
           Qzav::headerSum(header) == header[Qzav::At::HeaderSum];
}

std::size_t CQZAVStream::Detect(Bytes head) { return Detect(head, kQzav); }

std::size_t CQZAVStream::Detect(Bytes head, const Make& make) {
    std::array<std::uint8_t, 4> mark;
    Infra::putBe(mark.data(), make.header);
    for (std::size_t at = 0; at + Qzav::kHeaderSize <= head.size(); ++at) {
        const void* magic = ::memmem(&head[at], head.size() - at, mark.data(), mark.size());
        if (!magic) break;
        at = static_cast<std::size_t>(static_cast<const std::uint8_t*>(magic) - head.data());
        if (at + Qzav::kHeaderSize > head.size()) break;
        const std::uint8_t kind = head[at + Qzav::At::Kind];
        const bool known = kind == 0x80 || kind == 0xF0 || kind == 0xF1 || (kind >= 0xFB && kind <= 0xFE);
        const std::uint32_t length = getLe<std::uint32_t>(&head[at + Qzav::At::TotalLength]);
        if (known && length <= 10 * 1024 * 1024 &&
            Qzav::headerSum(&head[at]) == head[at + Qzav::At::HeaderSum])
            return at + Qzav::kHeaderSize;
    }
    return 0;
}

int CQZAVStream::SetDecryptKey(int type, const void* key, int length) {
    if (!key || length <= 0 || (type != KeyType::Aes && !make_->hasKeysInStream))
        return ParserResult::BadArgument;
    bool taken = false;
    if (type == KeyType::Aes) taken = aes_.SetKey(key, length);
    if (type == KeyType::Stream) taken = decrypt_.SetKey(type, key, length);
    if (type >= KeyType::Caller && type <= KeyType::RingLast && length == sizeof(SP_KEY_BLOCK)) {
        const auto& block = *static_cast<const SP_KEY_BLOCK*>(key);
        taken = type == KeyType::Caller
                    ? decrypt_.AddKey(block.key, block.keyLength, block.second, block.secondLength)
                    : ring_.AddKey(block);
    }
    return taken ? ParserResult::Ok : ParserResult::BadArgument;
}

void CQZAVStream::Reset() {
    CStreamParseBase::Reset();
    lastNumber_.reset();
    hasDamage_ = false;
    between_ = {};
    keyFrames_.clear();
    orders_.clear();
    lastKey_ = nullptr;
    lastTime_.reset();
    fitsChecks_.reset();
    hasSteppedOver_ = false;
}

bool CQZAVStream::SetParam(std::string_view name, std::int64_t value) {
    if (name == kChecksFrames) checks_ = value != 0;
    return true;
}

bool CQZAVStream::IsStartCode(std::uint32_t window) {
    return window == make_->header || window == make_->trailer;
}

bool CQZAVStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const auto stepOver = [&](int status) {
        // Where the input just ends in the middle of a frame, none is damaged.
        hasDamage_ = hasDamage_ || (status == FrameStatus::Damaged && !input.Ended());
        between_.zeros = 0;
        if (frame.hasHole && !between_.sector) between_.sector = input.Offset(start);
        between_.hasCut = hasSteppedOver_ = true;
        frame.status = status;
        frame.frame = input.All().data() + start;
        frame.frameLength = 4;
        return true;
    };
    const std::size_t left = input.Size() - start;
    if (checks_ && lastTime_) frame.time = *lastTime_;
    if (getBe<std::uint32_t>(input.GetData(start, 4).data()) == make_->trailer) {
        if (left < Qzav::kTrailerSize && !input.Ended()) return false;
        // Who cuts a recording out of a running stream begins in the middle of a frame, and zeros there are
        // its own. Any other frame that only ends here has lost its header: to zeros, if they reach there.
        const auto header = FindHeaderBefore(input, start);
        const bool isCutOff = !lastTime_ && (!header || *header < input.First());
        frame.hasHole = checks_ && !isCutOff && between_.sector &&
                        (!header || *between_.sector < *header + std::int64_t{Qzav::kHeaderSize});
        stepOver(checks_ && isCutOff ? FrameStatus::Incomplete : FrameStatus::StrayTrailer);
        if (isCutOff) between_ = {};
        return true;
    }
    // Nothing is shorter than an empty frame, and only the last one has nothing behind it.
    if (left < (input.Ended() ? kEnvelope : 48)) return CheckEnd(input, start, left, frame);

    const std::uint8_t* header = input.GetData(start, Qzav::kHeaderSize).data();
    const bool isSound = HasSoundHeader(header);
    // A damaged one tells no time that anybody who checks it could rely on.
    if (isSound || !checks_)
        frame.time = Infra::unpackTime(getLe<std::uint32_t>(header + Qzav::At::DateTime));
    if (isSound && checks_ && !lastTime_) TellUnknownBeginning(input, start, frame);
    if (isSound) lastTime_ = frame.time;
    frame.timeStamp = getLe<std::uint16_t>(header + Qzav::At::TimeStamp);
    const std::uint32_t length = getLe<std::uint32_t>(header + Qzav::At::TotalLength);
    if (!isSound || length < kEnvelope + header[Qzav::At::ExtensionLength] ||
        length > Qzav::kMaxFrameLength) {
        if (checks_ && !FindZerosAt(input, start, Qzav::kHeaderSize, frame)) return false;
        return stepOver(FrameStatus::Damaged);
    }

    const Bytes bytes = input.GetData(start, length);
    if (bytes.empty()) return CheckEnd(input, start, length - Qzav::kTrailerSize, frame);
    const std::uint8_t* trailer = &bytes[length - Qzav::kTrailerSize];
    const bool isSameLength = getLe<std::uint32_t>(trailer + 4) == length;
    if (getBe<std::uint32_t>(trailer) != make_->trailer || (!isSameLength && !make_->keepsFaulty)) {
        SP_FRAME_INFO cut;
        SetKind(header[Qzav::At::Kind], header[Qzav::At::SubKind], cut);
        between_.hasCutPicture = between_.hasCutPicture || cut.type == FrameType::Video;
        if (checks_ && !FindZerosAt(input, start, length, frame)) return false;
        frame.hasHole = frame.hasHole && MayBeZeroed(bytes.last(Qzav::kTrailerSize), make_->trailer, length);
        return stepOver(FrameStatus::Damaged);
    }

    // The payload is checked before it is decrypted.
    const PayloadCheck check =
        checks_ || make_->keepsFaulty ? CheckPayload(bytes, !checks_) : PayloadCheck::Unknown;
    Describe(bytes, frame);
    if (!FindHole(input, start, frame)) return false;
    Unlock(frame);
    MeasurePicture(frame);
    Inherit(frame);
    FindReordered(frame);
    RefuseSecuredUnits(frame);
    CheckNumber(frame);
    // Its length, with which it ends, may end with the first zeros of a hole.
    between_.zeros = static_cast<std::size_t>(std::countl_zero(length)) / 8;
    if (check == PayloadCheck::Changed && frame.status != FrameStatus::AttachmentDamaged)
        frame.status = FrameStatus::PayloadChecksum;
    // The check value knows better than any rule which zeros are meant.
    if (checks_ && check != PayloadCheck::Unknown)
        frame.hasHole = check == PayloadCheck::Changed && hasZeroSector(bytes);
    frame.lacksCheck = checks_ && check == PayloadCheck::Unknown;
    if (!isSameLength) frame.status = FrameStatus::Incomplete;
    return true;
}

// Where the header of the frame stood that ends with this trailer; nothing when that isn't all there.
std::optional<std::int64_t> CQZAVStream::FindHeaderBefore(const CLogicData& input, std::size_t trailer) {
    const Bytes bytes = input.GetData(trailer, Qzav::kTrailerSize);
    if (bytes.empty()) return std::nullopt;
    return input.Offset(trailer + bytes.size()) - std::int64_t{getLe<std::uint32_t>(&bytes[4])};
}

// Before the first header there may be the rest of a frame, which ends with a trailer, or less than a
// trailer. Nobody knows what anything else is.
void CQZAVStream::TellUnknownBeginning(const CLogicData& input, std::size_t first,
                                       const SP_FRAME_INFO& frame) {
    const std::int64_t length = input.Offset(first) - input.First();
    if (hasSteppedOver_ || length < std::int64_t{Qzav::kTrailerSize}) return;
    SP_FRAME_INFO notice;
    notice.status = FrameStatus::Incomplete;
    notice.time = frame.time;
    notice.hasHole = true;
    DeliverFrame(notice);
}

// Zeros in a picture that look as if the recorder wrote them may still stand in the place of something else:
// then its check value is wrong, too. That is reckoned only for such pictures, and only in recordings whose
// pictures fit theirs. False while it takes more input to know that.
bool CQZAVStream::FindHole(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const Zeros zeros = findZeros(frame.type, CodecOf(frame), payloadOf(frame));
    frame.hasHole = zeros == Zeros::Hole;
    if (checks_ || frame.type != FrameType::Video) return true;
    if (!fitsChecks_ && !TryChecks(input, start)) return false;
    if (zeros != Zeros::MayBeOwn || !fitsChecks_.value_or(false)) return true;
    const Bytes bytes(frame.frame, static_cast<std::size_t>(frame.frameLength));
    frame.hasHole = CheckPayload(bytes, false) == PayloadCheck::Changed;
    return true;
}

// Finds out whether the pictures of this recording fit their check values: mostly the first one does. The
// next ones are asked only where it doesn't. False while they aren't in the input.
bool CQZAVStream::TryChecks(const CLogicData& input, std::size_t first) {
    constexpr int kPictures = 4;
    for (int changed = 0; changed < kPictures;) {
        const bool isLast = input.Ended() || input.Size() > kLargestFrame / 2;  // nobody waits for ever
        const Bytes header = input.GetData(first, Qzav::kHeaderSize);
        if (header.empty()) return isLast;
        const std::uint32_t length = getLe<std::uint32_t>(&header[Qzav::At::TotalLength]);
        if (!HasSoundHeader(header.data()) || length < kEnvelope + header[Qzav::At::ExtensionLength])
            return true;
        const Bytes bytes = input.GetData(first, length);
        if (bytes.empty()) return isLast;
        first += length;
        SP_FRAME_INFO frame;
        SetKind(header[Qzav::At::Kind], header[Qzav::At::SubKind], frame);
        if (frame.type != FrameType::Video) continue;
        const PayloadCheck check = CheckPayload(bytes, false);
        if (check == PayloadCheck::Unknown) return true;
        if (check == PayloadCheck::Sound) {
            fitsChecks_ = true;
            return true;
        }
        ++changed;
    }
    fitsChecks_ = false;
    return true;
}

// Zeros that damaged these bytes may go on behind them. False while that isn't in the input.
bool CQZAVStream::FindZerosAt(const CLogicData& input, std::size_t start, std::size_t length,
                              SP_FRAME_INFO& frame) {
    const std::size_t left = input.Size() - start, needed = length + kSector;
    frame.hasHole = hasZeroSector(input.GetData(start, std::min(left, needed)));
    return left >= needed || input.Ended();
}

// Tells who checks a recording whether it just ends in the middle of this frame: then nothing begins before
// its trailer, which would stand `body` bytes behind its start.
bool CQZAVStream::CheckEnd(const CLogicData& input, std::size_t start, std::size_t body,
                           SP_FRAME_INFO& frame) {
    if (!checks_ || !input.Ended()) return false;
    const std::size_t next = FindNextStartCode(input, start + 4).value_or(start);
    const bool isLast = next >= std::min(start + body, input.Size());
    frame.status = isLast ? FrameStatus::Incomplete : FrameStatus::Damaged;
    frame.hasHole = !isLast && hasZeroSector(input.GetData(start, input.Size() - start));
    frame.frame = input.All().data() + start;
    frame.frameLength = isLast ? static_cast<int>(input.Size() - start) : 4;
    return true;
}

int CQZAVStream::ParseRecord(std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    if (bytes.size() < Qzav::kHeaderSize || getBe<std::uint32_t>(bytes.data()) != make_->header ||
        Qzav::kHeaderSize + bytes[Qzav::At::ExtensionLength] > bytes.size())
        return ParserResult::BadArgument;
    const SP_FRAME_INFO known = frame;
    frame.ext = {};
    frame.encryption = {};
    frame.status = FrameStatus::Ok;  // there may be a key now
    Describe(bytes, frame);
    Unlock(frame);
    if (frame.type == FrameType::Video) {
        TakePicture(known, frame);
        if (known.subType == VideoSubType::Bidirectional) frame.subType = known.subType;
    }
    if (frame.subType == VideoSubType::ReferencePredicted) TakeExtension(known.ext, frame);
    RefuseSecuredUnits(frame);
    return ParserResult::Ok;
}

// Frames behind a key frame needn't tell it.
int CQZAVStream::CodecOf(const SP_FRAME_INFO& frame) const {
    const auto key = keyFrames_.find(frame.bytes94[1]);
    return frame.encodeType != 0 || key == keyFrames_.end() ? frame.encodeType : key->second.encodeType;
}

// What the frame's own bytes tell before they are decrypted.
void CQZAVStream::Describe(Bytes bytes, SP_FRAME_INFO& frame) {
    const std::uint8_t subKind = bytes[Qzav::At::SubKind];
    const std::size_t extension = bytes[Qzav::At::ExtensionLength];
    const std::size_t length = getLe<std::uint32_t>(&bytes[Qzav::At::TotalLength]);
    const Bytes payload = bytes.subspan(Qzav::kHeaderSize + extension);
    SetKind(bytes[Qzav::At::Kind], subKind, frame);
    frame.streamType = make_->streamType;
    frame.number = static_cast<int>(getLe<std::uint32_t>(&bytes[Qzav::At::Number]));
    frame.ext.frameNumber = frame.number;
    if (frame.type == FrameType::Video) frame.ext.subType = frame.subType;
    frame.frame = bytes.data();
    frame.frameLength = static_cast<int>(bytes.size());
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(
        std::min(length > kEnvelope + extension ? length - kEnvelope - extension : 0, payload.size()));
    ReadQZAVExtension(bytes.subspan(Qzav::kHeaderSize, extension), frame);
}

// Decrypts a frame that is described, and takes what stands before or within its data.
void CQZAVStream::Unlock(SP_FRAME_INFO& frame) {
    Decrypt(frame);
    if (frame.type != FrameType::Data) return;
    TakePrefix(frame);
    if (frame.subType == kKeyDistribution) LearnKeys(payloadOf(frame));
    if (frame.frame[Qzav::At::SubKind] == Qzav::kAttachmentSubKind && IsClear(frame)) TakeAttachment(frame);
}

void CQZAVStream::Decrypt(SP_FRAME_INFO& frame) {
    const SP_ENCRYPTION& encryption = frame.encryption;
    if (encryption.method == 0 || encryption.length == 0) return;
    if (!DecryptRegion(frame)) frame.status = FrameStatus::DecryptionFailed;
}

// Turns the payload where it stands; the record that says "encrypted" says so no more. Without a key all
// stays as it is, for the play graph may have one. False when the region or the key is wrong.
bool CQZAVStream::DecryptRegion(SP_FRAME_INFO& frame) {
    SP_ENCRYPTION& encryption = frame.encryption;
    const auto region = Security::encryptedRegion(frame);
    if (!region) return false;
    std::uint8_t* record = const_cast<std::uint8_t*>(frame.frame) + encryption.recordOffset;
    if (record[0] == kStreamKeyRecord) {
        if (encryption.method == 8 && keysInStream_) encryption.method = 9;
        if (encryption.method > 9 || !decrypt_.HasKey()) return true;
        if (!decrypt_.Decrypt(frame, region->data(), static_cast<int>(region->size()), region->data()))
            return false;
        record[2] = 0;
    } else if (record[0] == kRingRecord) {
        if (!ring_.DecryptFrame(encryption, *region)) return true;
        record[2] = 0;
    } else {
        if (encryption.method != 1 || !aes_.HasKey()) return true;
        std::size_t length = region->size();
        if (!aes_.Decrypt(region->data(), region->size(), region->data(), &length)) return false;
        record[1] = 0xFF;
    }
    encryption.decrypted = true;
    return true;
}

// A key-distribution frame: a list of keys, or one key that a caller's key unwraps.
void CQZAVStream::LearnKeys(Bytes payload) {
    Infra::ByteReader reader(payload);
    const int form = reader.u8();
    if (form == 3) {
        const std::size_t length = reader.le<std::uint16_t>();
        reader.skip(1);
        const Bytes keys = reader.take(length > 0 ? length - 1 : 0);
        if (!keys.empty()) decrypt_.SetKey(KeyType::Stream, keys.data(), static_cast<int>(keys.size()));
    }
    if (form != 4) return;
    const std::size_t ownerLength = reader.u8();
    const std::size_t itemsLength = reader.le<std::uint16_t>();
    const int mode = reader.u8();
    reader.skip(3);
    const Bytes owner = reader.take(ownerLength);
    if (!reader.ok()) return;
    keysInStream_ = true;
    Infra::ByteReader items(reader.rest().first(std::min(itemsLength, reader.left())));
    while (items.left() > 0) {
        const int type = items.u8();
        const std::size_t length = items.u8();
        Infra::ByteReader item(items.take(length));
        if (type != 1) continue;
        SP_KEY_RECORD record;
        record.unwrapMode = item.u8();
        std::ranges::copy(item.take(record.keyId.size()), record.keyId.begin());
        std::ranges::copy(item.take(record.vector.size()), record.vector.begin());
        record.key = item.rest().data();
        record.keyLength = static_cast<int>(item.left());
        record.ownerId = owner.data();
        record.ownerIdLength = static_cast<int>(owner.size());
        decrypt_.SetDecryptMode(mode);
        if (!item.ok()) return;
        decrypt_.AddKeyRecord(record);
        ring_.SetStreamKey(item.rest(), owner);
        return;
    }
}

// Frames behind a key frame are described by it.
void CQZAVStream::Inherit(SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Video || frame.subType == VideoSubType::KeyJpeg) return;
    const std::uint8_t group = frame.bytes94[1];
    if (isKeyFrame(frame)) {
        SP_FRAME_INFO& key = keyFrames_[group];
        key = frame;
        forgetInput(key);
        lastKey_ = &key;
        return;
    }
    if (const auto key = keyFrames_.find(group); key != keyFrames_.end()) lastKey_ = &key->second;
    if (!lastKey_) return;
    const int ownRate = frame.frameRate;
    TakePicture(*lastKey_, frame);
    if (ownRate != 0) frame.frameRate = ownRate;
    if (frame.subType == VideoSubType::ReferencePredicted) TakeExtension(lastKey_->ext, frame);
}

// Recorders call every picture behind a key frame predicted, also one that is shown before a picture which
// came earlier.
void CQZAVStream::FindReordered(SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Video || !IsClear(frame)) return;
    Order& order = orders_[frame.bytes94[1]];
    if (isKeyFrame(frame) && (!order.parser || order.parser->GetEncodeType() != frame.encodeType))
        order = {CreateESParser(frame.encodeType), {}};
    const auto place = order.parser ? order.parser->GetDisplayPlace(payloadOf(frame)) : std::nullopt;
    if (!place) {
        order.isLost = order.isLost || frame.hasHole;
        return;
    }
    // Counts that begin anew, or went on unseen, are no reason to take all that follows for B pictures.
    const bool isFirst = std::exchange(order.isLost, false) || isKeyFrame(frame) ||
                         (lastNumber_ && static_cast<std::uint32_t>(frame.number) - *lastNumber_ > 1);
    if (isFirst || order.latest.IsBefore(*place))
        order.latest = *place;
    else if (frame.subType == VideoSubType::Predicted && place->IsBefore(order.latest))
        frame.subType = VideoSubType::Bidirectional;
}

void CQZAVStream::PassOver(Bytes bytes, std::int64_t offset) {
    between_.endsInZeros = bytes.back() == 0;
    for (auto byte = bytes.begin(); byte != bytes.end() && !between_.sector; ++byte) {
        between_.zeros = *byte == 0 ? between_.zeros + 1 : 0;
        if (between_.zeros == kSector)
            between_.sector = offset + (byte - bytes.begin()) + 1 - std::int64_t{kSector};
    }
}

// Numbers count on by one, or repeat; anything else tells that frames are missing.
void CQZAVStream::CheckNumber(const SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Video) return;
    const Between before = std::exchange(between_, {});
    const bool hasCut = before.sector && before.hasCut && !checks_;
    if (frame.bytes96[0] != 0) {
        if (hasCut) TellGap(frame, before, before.hasCutPicture);
        return;
    }
    const auto number = static_cast<std::uint32_t>(frame.number);
    const std::uint32_t passed = lastNumber_ ? number - *lastNumber_ : 0;
    // A recorder that was started anew counts from the beginning: no frame is missing then.
    const bool isAnew = checks_ && passed > INT32_MAX;
    const bool isGap = passed > 1 && !isAnew;
    if (isGap || hasCut) TellGap(frame, before, isGap || before.hasCutPicture);
    hasDamage_ = false;
    lastNumber_ = number;
}

void CQZAVStream::TellGap(const SP_FRAME_INFO& next, const Between& before, bool lacksPictures) {
    SP_FRAME_INFO notice;
    notice.type = lacksPictures ? FrameType::Video : FrameType::Audio;
    notice.number = static_cast<int>(static_cast<std::uint32_t>(next.number) - 1);
    notice.timeStamp = next.timeStamp;
    notice.time = next.time;
    notice.status = FrameStatus::NumberGap;
    notice.hasHole = before.sector.has_value();
    notice.isDamaged = before.hasCut;
    DeliverFrame(notice);
}

// Behind the last frames there is none whose number could tell that they are missing.
int CQZAVStream::FlushRemainder(CLogicData& input, IFrameCallBack& callback) {
    const int result = ParseData(input, callback);
    if (!checks_ && lastNumber_ && std::exchange(hasDamage_, false)) {
        SP_FRAME_INFO next;
        next.number = static_cast<int>(*lastNumber_ + 2);
        // Zeros up to the end are no hole where the recording just ends before them: whoever knows how long
        // it is can tell.
        if (between_.endsInZeros) between_.sector.reset();
        TellGap(next, between_);
    }
    return result;
}

}  // namespace Quzon::StreamParser
