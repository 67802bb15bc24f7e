/*
 * Turns each frame into one self-contained record of header, extension, payload and trailer, built
 * in a single reused buffer. InputData checks a frame, puts its payload behind empty room,
 * encrypts it there, collects the extension records, and only then fills in the header so that it
 * ends where the payload begins. The last key frame's format is shared state: later pictures take
 * their size, codec and derived times from it. Numbers, clock and user data are also carried from
 * frame to frame, so the frames have to come in the order of the recording.
 */
#include "streampackage/Src/zavpacket/ZavPacket.h"

#include <algorithm>
#include <concepts>
#include <optional>

#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"

namespace Quzon::StreamPackage {

using namespace Qzav;

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

// The payload is put behind room for the longest head; the head then ends where the payload begins.
constexpr std::size_t kHeadRoom = kHeaderSize + kMaxExtension;
// The prefix for sub type 22 fills all 20 bytes. kMostPayload takes them off for every frame, also
// for those without a prefix.
constexpr std::size_t kMostPrefix = 20;
// Readers take a frame beyond their limit for damage.
constexpr std::size_t kMostPayload = kMaxFrameLength - kHeadRoom - kMostPrefix - kTrailerSize;

// The two header bytes by which readers tell what a frame is. kindOf chooses them and PutHeader
// writes them.
struct KindPair {
    std::uint8_t kind;
    std::uint8_t subKind;
};

// MJPEG is asked for first because each of its pictures stands alone, whatever the sub type says.
// An unknown sub type gives the pair 0, 0.
KindPair videoKind(int subType, int encodeType) {
    if (encodeType == VideoCodec::MJPEG) return {Kind::Picture, 0};
    switch (subType) {
        case VideoSubType::Key:
            return {Kind::Key, 0};
        case VideoSubType::KeySmart:
            return {Kind::Key, 1};
        case VideoSubType::KeySmartLong:
            return {Kind::Key, 2};
        case VideoSubType::KeyJpeg:
            return {Kind::Picture, 0};
        case VideoSubType::Predicted:
            return {Kind::Predicted, 0};
        case VideoSubType::ReferencePredicted:
            return {Kind::Predicted, 1};
        case VideoSubType::Bidirectional:
            return {Kind::Bidirectional, 0};
        default:
            return {0, 0};
    }
}

const AttachmentTag* attachmentTag(int subType) {
    const auto* tag = std::find_if(kAttachmentTags.begin(), kAttachmentTags.end(),
                                   [&](const AttachmentTag& entry) { return entry.subType == subType; });
    return tag == kAttachmentTags.end() ? nullptr : tag;
}

// The inverse of what readers make of them, so that every sub type comes back.
KindPair dataKind(int subType) {
    // Attachments go first: they share one sub kind, and it is the tag in their prefix that tells
    // them apart.
    if (attachmentTag(subType)) return {Kind::Data, kAttachmentSubKind};
    // The place in the table is the sub kind, so the sub type at index 5 becomes sub kind 5. Entry
    // 0 is left for later, so that a value found further on gets that index instead.
    const auto* known = std::find(kDataSubTypes.begin() + 1, kDataSubTypes.end(), subType);
    if (known != kDataSubTypes.end())
        return {Kind::Data, static_cast<std::uint8_t>(known - kDataSubTypes.begin())};
    if (subType == kDataSubTypes[0]) return {Kind::Data, 0};
    if (subType < 0 || subType > 256) return {Kind::Data, 1};  // data of no kind
    // The cast keeps 1 to 255 as they are and turns 256 into 0.
    return {Kind::PrivateData, static_cast<std::uint8_t>(subType)};
}

// The extension of the frame as its recorder wrote it. None for frames of other formats, and where nobody has
// kept it.
std::optional<std::span<const u8>> extensionOf(const SP_FRAME_INFO& frame) {
    // The fixed header must be there before its length byte may be read, and the extension that
    // byte announces must lie within the frame too. An extension of length 0 comes back as an
    // empty span, not as nullopt: AddMarks then still holds to what the recorder said. The span
    // points into the caller's frame.
    const bool isQzav = frame.streamType == StreamType::QZAV || frame.streamType == StreamType::QZAVVariant ||
                        frame.streamType == StreamType::ZUVE;
    if (!isQzav || !frame.frame || frame.frameLength < static_cast<int>(kHeaderSize)) return std::nullopt;
    const std::span whole(frame.frame, static_cast<std::size_t>(frame.frameLength));
    const std::size_t length = whole[At::ExtensionLength];
    if (whole.size() < kHeaderSize + length) return std::nullopt;
    return whole.subspan(kHeaderSize, length);
}

// Reading the kind bytes straight from the frame relies on extensionOf, which gives a value only
// when the whole fixed header is present.
KindPair kindOf(const SGFrameInfo& frame) {
    if (frame.type == FrameType::Video) return videoKind(frame.subType, frame.encodeType);
    if (frame.type == FrameType::Audio) return {Kind::Audio, 0};
    // Data that no reader here knows keeps its kind.
    if (extensionOf(frame)) return {frame.frame[At::Kind], frame.frame[At::SubKind]};
    return dataKind(frame.subType);
}

// What readers expect, and take off again, before the data of some sub types. Returns its length.
std::size_t putPrefix(const SGFrameInfo& frame, std::uint8_t* at) {
    if (frame.type != FrameType::Data) return 0;
    if (const AttachmentTag* tag = attachmentTag(frame.subType)) {
        std::copy(tag->tag.begin(), tag->tag.end(), at);
        // The checksum is over the caller's payload, so it holds for the data before encryption,
        // unlike the one in AddProtection.
        Infra::putLe(at + 4, Infra::crc32(payloadOf(frame)));
        Infra::putLe(at + 8, static_cast<u32>(frame.payloadLength));
        return kAttachmentHead;
    }
    if (frame.subType == 21) {
        at[0] = 4;
        std::copy(frame.prefix21.begin(), frame.prefix21.end(), at + 1);
        return 4;
    }
    // The first field repeats the prefix's own length of 20. Bytes not set here are zero because
    // PutPayload hands in a zeroed array.
    if (frame.subType == 22) {
        Infra::putLe<std::uint16_t>(at, 20);
        Infra::putLe(at + 2, frame.prefix22.first);
        Infra::putLe(at + 4, frame.prefix22.second);
        at[6] = frame.prefix22.third;
        at[10] = frame.prefix22.fourth;
        Infra::putLe(at + 12, frame.prefix22.fifth);
        return 20;
    }
    return 0;
}

// Of the records that came with a frame these are written anew: its format, and how its payload is protected.
constexpr std::array<u8, 11> kToldAnew = {
    Tag::SmallSize,     Tag::Codec,      Tag::Size,     Tag::Sound,     Tag::Check,  Tag::WholeEncryption,
    Tag::SoundWithRate, Tag::Encryption, Tag::KeyCheck, Tag::StreamKey, Tag::RingKey};

// Whether such a record still holds. Callers clear what isn't so any more.
bool isStillTrue(u8 tag, const SP_FRAME_INFO& frame) {
    // Keeps a copied record from contradicting the frame or standing beside a new one of the same
    // tag. Some tags in kToldAnew, such as StreamKey, get no successor here: the old protection is
    // gone, and its record goes with it.
    if (tag == Tag::CodedSize) return frame.codedWidth != 0 || frame.codedHeight != 0;
    if (tag == Tag::SoundTrack) return frame.bytes96[0] != 0;
    if (tag == Tag::Reference) return frame.ext.referenceNumber != 0;
    return std::ranges::count(kToldAnew, tag) == 0;
}

// The regions of a frame, 16 bytes for each.
std::span<const u8> gridTableOf(const SP_FRAME_INFO& frame) {
    const std::size_t offset = frame.ext.gridTableOffset;
    // Starting with a std::size_t keeps the product out of narrower types. A grid of 4 columns and
    // 3 rows takes 192 bytes; one without columns or rows gives an empty span, which AddMarks
    // takes for no regions.
    const std::size_t length = std::size_t{16} * frame.ext.gridColumns * frame.ext.gridRows;
    if (!frame.frame || offset + length > static_cast<std::size_t>(std::max(frame.frameLength, 0))) return {};
    return {frame.frame + offset, length};
}

// An extension record: each field takes the bytes of its type, little-endian.
template <std::unsigned_integral... Fields>
auto record(u8 tag, Fields... fields) {
    // The argument types are the layout. A tag, a u8 and three u16 make 8 bytes, so a changed cast
    // at a call shifts all the fields behind it.
    std::array<u8, (sizeof(tag) + ... + sizeof(fields))> bytes;
    u8* at = bytes.data();
    const auto put = [&at](auto field) {
        Infra::putLe(at, field);
        at += sizeof(field);
    };
    put(tag);
    (put(fields), ...);
    return bytes;
}

}  // namespace

// The records of one frame. One that does not fit into the 255 bytes is left out, never cut.
class CZavPacket::Extension {
public:
    void Add(std::span<const u8> record, std::span<const u8> data = {}) {
        // A record and its data go in together or not at all. A shorter record may still fit after
        // a refused one, so the order of the Add calls in InputData decides who gets the room
        // first.
        if (record.size() + data.size() > bytes_.size() - Bytes().size()) return;
        const auto end = std::copy(record.begin(), record.end(), bytes_.begin() + length_);
        length_ = std::copy(data.begin(), data.end(), end) - bytes_.begin();
    }
    std::span<const u8> Bytes() const { return std::span(bytes_).first(static_cast<std::size_t>(length_)); }

private:
    std::array<u8, kMaxExtension> bytes_;
    std::ptrdiff_t length_ = 0;
};

CZavPacket::CZavPacket(const SGCallbacks& callbacks) : CPackage(callbacks), rememberedTime_(CurrentClock()) {}

// Only takes settings and delivers nothing. Without a header the defaults stay: a checksum of kind
// 0 and the frames' own times.
int CZavPacket::WriteHeader(const SGHeaderInfo* header) {
    if (!header) return SGResult::Ok;
    stampWithCurrentTime_ = header->stampWithCurrentTime;
    // Two bytes are the tag and the length itself, so only a longer record has content. The
    // assignment zeroes the rest: a length of 10 gives 8 zero bytes, which stand in until a frame
    // brings data of its own.
    if (header->userRecordLength > 2) {
        userRecord_ = {Tag::UserData, header->userRecordLength};
        userRecordLength_ = header->userRecordLength;
    }
    // The caller counts from 1 and uses 0 for no choice. So 1 selects the sum, 2 the exclusive or,
    // and 3 the CRC.
    if (header->checksumKind != 0) checksumKind_ = header->checksumKind - 1;
    if (header->noChecksum) checksum_ = false;
    return SGResult::Ok;
}

int CZavPacket::SetEncrypt(int kind, const void* key, int length) {
    // The old key is dropped before anything is checked. No key or a length of 0 is thus the way
    // to switch encryption off and counts as success.
    cipher_ = CAes();
    if (!key || length == 0) return SGResult::Ok;
    return kind == 0 && cipher_.SetKey(key, length) ? SGResult::Ok : SGResult::Failure;
}

bool CZavPacket::IsFrameSupported(const SGFrameInfo& frame) const {
    if (frame.type == FrameType::Video)
        return frame.encodeType == VideoCodec::H264 ||
               std::ranges::find(VideoTypes(), frame.encodeType) != VideoTypes().end();
    return frame.type == FrameType::Data || (frame.type == FrameType::Audio && frame.encodeType != 0);
}

std::span<const int> CZavPacket::VideoTypes() const {
    static constexpr std::array kTypes = {4, 1, 12, 3, 9, 35, 129, 11};
    return kTypes;
}

std::span<const int> CZavPacket::AudioTypes() const {
    static constexpr std::array kTypes = {14, 22, 26, 31, 16, 11, 34, 25, 30, 29, 28, 27, 8, 32, 33};
    return kTypes;
}

// Tells of the last frame that got as far as Describe. A refused frame leaves the description as
// it was.
int CZavPacket::GetFrameInfo(SGFrameDescription* info) const {
    if (!info) return SGResult::NullArgument;
    *info = last_;
    return SGResult::Ok;
}

// The order matters. Protection needs the payload in the buffer, already encrypted; the header
// needs the finished records; and Deliver passes on what Describe has just filled in. Stamps are
// drawn after the last possible refusal, so that a refused frame uses up no number.
int CZavPacket::InputData(const SGFrameInfo& frame) {
    if (const int refusal = CheckFrame(frame)) return refusal;
    if (payloadOf(frame).size() > kMostPayload) return SGResult::Failure;
    if (frame.type == FrameType::Video) {
        if (isKeySubType(frame.subType)) {
            key_ = {frame.encodeType, frame.interlace, frame.width, frame.height, frame.frameRate};
            keySeen_ = true;
        }
        // Holds back pictures only. Sound and data may come before the first key frame.
        if (!keySeen_) return SGResult::Failure;
    }

    Region encrypted;
    if (const int error = PutPayload(frame, encrypted)) return error;
    Extension extension;
    AddVideoFormat(frame, extension);
    AddAudioFormat(frame, extension);
    AddProtection(encrypted, extension);
    AddMarks(frame, extension);
    AddUserData(frame, extension);
    const Stamps stamps = NextStamps(frame);
    const auto whole = PutHeader(frame, extension, stamps);
    Describe(frame, stamps);
    Deliver(whole, SGSeek::Append, 0, &last_);
    return SGResult::Ok;
}

// Puts prefix and payload into the frame buffer and encrypts there what the frame asks for, in whole blocks.
int CZavPacket::PutPayload(const SGFrameInfo& frame, Region& encrypted) {
    std::array<std::uint8_t, kMostPrefix> prefix{};
    const std::size_t prefixLength = putPrefix(frame, prefix.data());
    const auto payload = payloadOf(frame);
    const std::size_t room = kHeadRoom + prefixLength + payload.size() + kTrailerSize;
    // The trailer that PutHeader appends is counted in. A quarter more is reserved so that slowly
    // growing frames don't ask for memory each time: a need of 40000 bytes reserves 50000.
    if (frame_.Capacity() < room)
        if (const int error = frame_.Reserve(room + room / 4)) return error;

    static constexpr std::array<std::uint8_t, kHeadRoom> kHead{};
    frame_.Clear();
    // These zeros hold the place of header and extension, whose length isn't known yet. Header
    // bytes that PutHeader doesn't set stay zero through them.
    frame_.Append(kHead.data(), kHead.size());
    frame_.Append(prefix.data(), prefixLength);
    frame_.Append(payload.data(), payload.size());

    if (!cipher_.HasKey() || frame.encryptOffset >= payload.size()) return SGResult::Ok;
    // The check above keeps the subtraction from wrapping. With 1000 bytes of payload, offset 100
    // and a wanted length of 5000, 900 bytes remain and 896 are encrypted; the last 4 stay plain.
    // Less than one block leaves the frame unencrypted and is no error.
    const std::size_t length =
        std::min<std::size_t>(frame.encryptLength, payload.size() - frame.encryptOffset) / 16 * 16;
    if (length == 0) return SGResult::Ok;
    // Counted from the prefix, which readers see as part of the payload: behind a prefix of 20
    // bytes, offset 100 becomes 120.
    encrypted = {prefixLength + frame.encryptOffset, length};
    std::uint8_t* const at = frame_.Data().data() + kHeadRoom + encrypted.offset;
    std::size_t written = length;
    // The record that tells readers of it holds 16 bits of the offset.
    const bool done = encrypted.offset <= 0xFFFF && cipher_.Encrypt(at, length, at, &written);
    // When encryption fails or its offset can't be recorded, the frame is refused rather than
    // written in plain.
    return done ? SGResult::Ok : SGResult::Failure;
}

// AddProtection writes `checksumKind_` beside the sum, so the cases here must keep their numbers
// for readers to choose the same method.
std::uint32_t CZavPacket::Checksum(std::span<const std::uint8_t> data) const {
    switch (checksumKind_) {
        case 0:
            return Infra::sumWords32(data);
        case 1:
            return Infra::xorWords32(data);
        default:
            return Infra::crc32(data);
    }
}

void CZavPacket::AddVideoFormat(const SGFrameInfo& frame, Extension& extension) const {
    if (frame.type != FrameType::Video) return;
    // Pictures that stand alone carry the whole format. Of the others, ReferencePredicted repeats
    // the key frame's, and the rest say something only when their rate differs.
    const bool own = isKeySubType(frame.subType) || frame.encodeType == VideoCodec::MJPEG;
    const bool fromKey = frame.subType == VideoSubType::ReferencePredicted;
    if (own || fromKey) {
        const u8 scan = static_cast<u8>(ScanMode::Progressive - key_.interlace);
        // The bitwise or is divisible by 8 only if both sizes are. Below 2048 an eighth fits into
        // one byte, so 1920 by 1080 is stored as 240 and 135. A size such as 2560 by 1440 takes
        // the longer record with 16 bits for each.
        if ((key_.width | key_.height) % 8 == 0 && key_.width < 2048 && key_.height < 2048)
            extension.Add(record(Tag::SmallSize, scan, u8(key_.width / 8), u8(key_.height / 8)));
        else
            extension.Add(record(Tag::Size, scan, u16{0}, u16(key_.width), u16(key_.height)));
    }
    // If the key frame said 25 and a predicted one says 15, the codec record comes again with 15.
    // Rates above 255 are written as 255, since the field is one byte.
    const bool ownRate = frame.frameRate != key_.frameRate && (frame.subType == VideoSubType::Predicted ||
                                                               frame.subType == VideoSubType::Bidirectional);
    if (own || fromKey || ownRate) {
        const u8 codec = codeOf(kVideoCodecs, static_cast<u32>(key_.encodeType));
        extension.Add(
            record(Tag::Codec, u8{0}, codec, u8(std::min(own ? key_.frameRate : frame.frameRate, 255))));
    }
    const SP_FRAME_INFO_EX& ext = frame.ext;
    // Where the recorder's extension is at hand, AddMarks copies these records from it, and they
    // would otherwise appear twice.
    if (own && ext.bytes91[2] != 0 && !extensionOf(frame)) {
        extension.Add(record(Tag::Fisheye, ext.bytes91[0], ext.bytes91[1], ext.bytes91[2], u32{0}));
        extension.Add(record(Tag::FisheyeLens, ext.byte9A, ext.words9A[0], ext.words9A[1], ext.words9A[2]));
    }
}

void CZavPacket::AddAudioFormat(const SGFrameInfo& frame, Extension& extension) const {
    if (frame.type != FrameType::Audio) return;
    // Both G711u types are written under one code, so readers can't tell them apart afterwards.
    const u8 codec = u8(frame.encodeType == AudioCodec::G711uOther ? AudioCodec::G711u : frame.encodeType);
    const u8 rate = codeOf(kSampleRates, static_cast<u32>(frame.sampleRate));
    extension.Add(record(Tag::Sound, u8(frame.channels), codec, rate));
    // Comes in addition to the plain sound record. The 8 is the length of this record, tag
    // included: six single bytes and a u16.
    if (frame.audioBitRate != 0)
        extension.Add(record(Tag::SoundWithRate, u8{8}, u8(frame.channels), codec, rate,
                             codeOf(kBitRates, static_cast<u32>(frame.audioBitRate)), u16{0}));
}

void CZavPacket::AddProtection(Region encrypted, Extension& extension) const {
    if (checksum_) {
        const auto payload = frame_.Data().subspan(kHeadRoom);
        // The sum is taken over the bytes as written: just the encrypted part if there is one,
        // otherwise prefix and payload. It has to be done before PutHeader, or the trailer at the
        // end of the buffer would be summed as well.
        const u32 sum =
            Checksum(encrypted.length > 0 ? payload.subspan(encrypted.offset, encrypted.length) : payload);
        extension.Add(record(Tag::Check, sum, u16{0}, u8(checksumKind_)));
    }
    if (encrypted.length > 0)
        extension.Add(record(Tag::Encryption, u8{0}, u16(encrypted.offset), u32(encrypted.length)));
}

// What the frame tells beside its pictures or its sound: all that its recorder said, where that is at hand.
void CZavPacket::AddMarks(const SGFrameInfo& frame, Extension& extension) const {
    // A recorder's extension replaces all the marks below, even if it is empty or its records no
    // longer hold.
    if (const auto told = extensionOf(frame)) {
        forEachRecord(*told, [&](std::span<const u8> record) {
            if (isStillTrue(record[0], frame)) extension.Add(record);
        });
        return;
    }
    // Regions go in whole or not at all. A grid of 4 by 4 needs 256 bytes and so never fits.
    if (const auto regions = gridTableOf(frame); !regions.empty())
        extension.Add(record(Tag::Regions, u8{0}, frame.ext.gridColumns, frame.ext.gridRows, u16(key_.width),
                             u16(key_.height)),
                      regions);
    if (frame.byte8B != 0 && frame.subType == VideoSubType::Key)
        extension.Add(record(Tag::Mark8B, frame.byte8B, u16{0}));
    if (frame.rateNumerator != 0)
        extension.Add(record(Tag::ExactRate, u8{0}, frame.rateNumerator, frame.rateDenominator, u16{0}));
    if (frame.bytes96[0] > 1)
        extension.Add(record(Tag::SoundTrack, frame.bytes96[0], frame.bytes96[1], u8{0}));
    if (frame.bytes94[0] != 0) extension.Add(record(Tag::Group, frame.bytes94[0], frame.bytes94[1], u8{0}));
}

void CZavPacket::AddUserData(const SGFrameInfo& frame, Extension& extension) {
    // User data goes with pictures where reading can begin. `userRecord_` is kept, so each such
    // picture repeats the last data until new data comes.
    if (frame.type != FrameType::Video || extensionOf(frame) ||
        !(beginsGroup(frame.subType) || frame.encodeType == VideoCodec::MJPEG))
        return;
    const std::size_t length = frame.ext.lengthB1;
    if (frame.ext.dataB1 && length > 0) {
        // Forgetting the old record first means that data too long for an extension ends the
        // repetition, instead of leaving outdated data in the stream.
        userRecordLength_ = 0;
        if (length > userRecord_.size() - 2) return;
        userRecordLength_ = length + 2;
        userRecord_[0] = Tag::UserData;
        // The length counts the tag and itself: 10 bytes of data give 12. With at most 253 bytes
        // of data it fits into one byte.
        userRecord_[1] = static_cast<std::uint8_t>(userRecordLength_);
        std::copy_n(frame.ext.dataB1, length, userRecord_.begin() + 2);
    }
    // With `userRecordLength_` 0 this adds nothing.
    extension.Add({userRecord_.data(), userRecordLength_});
}

CZavPacket::Stamps CZavPacket::NextStamps(const SGFrameInfo& frame) {
    std::uint32_t& next = nextNumber_[static_cast<std::size_t>(frame.type)];
    // Each frame type counts for itself from 1. A number from the caller restarts the count there:
    // after a 7, the next frame of that type without a number gets 8.
    if (frame.number != 0) next = static_cast<std::uint32_t>(frame.number);
    const std::uint32_t number = next++;

    std::uint32_t timeStamp = frame.timeStamp;
    // Picture 4 at 25 frames a second gets 120 ms. Counting from the number each time, rather than
    // adding up intervals, keeps rounding from piling up: at 30 a second the pictures get 0, 33,
    // 66 and 100. Sound and data without times take the last value derived here.
    if (!frame.HasTimeStamp() && frame.type == FrameType::Video && key_.frameRate > 0)
        timeStamp = derivedTimeStamp_ =
            static_cast<std::uint32_t>((std::int64_t{number} - 1) * 1000 / key_.frameRate);
    else if (!frame.HasTimeStamp() && frame.type != FrameType::Video)
        timeStamp = derivedTimeStamp_;
    return {number, timeStamp, DateTime(frame)};
}

// Sound and data between the pictures of a recording without times of its own share the last picture's.
_QZTIME CZavPacket::DateTime(const SGFrameInfo& frame) {
    const bool video = frame.type == FrameType::Video;
    const bool own = frame.wallClock != 0 && !stampWithCurrentTime_;
    const std::int64_t now = CurrentClock();
    // Only a picture without a usable time of its own moves the remembered clock.
    if (video && !own) rememberedTime_ = now;
    // Before the first picture, sound takes the current time, while data takes the time at which
    // the writer was made.
    const bool remembered = video || videoWritten_ || frame.type == FrameType::Data;
    videoWritten_ = videoWritten_ || video;
    return PackClock(own ? frame.wallClock : remembered ? rememberedTime_ : now);
}

// Writes all but the payload and returns the whole frame.
std::span<const std::uint8_t> CZavPacket::PutHeader(const SGFrameInfo& frame, const Extension& extension,
                                                    const Stamps& stamps) {
    const auto records = extension.Bytes();
    // Moves the start so that the records end exactly at the payload. With 20 bytes of records,
    // the frame begins at byte 235 of the buffer.
    const std::size_t start = kHeadRoom - records.size() - kHeaderSize;
    // Runs from the header through the trailer, which isn't in the buffer yet and is therefore
    // added. Header and trailer carry the same number, so a frame can be measured from either end.
    const auto length = static_cast<std::uint32_t>(frame_.Length() - start + kTrailerSize);

    std::array<std::uint8_t, kTrailerSize> trailer{};
    std::copy(kTrailerMagic.begin(), kTrailerMagic.end(), trailer.begin());
    Infra::putLe(trailer.data() + 4, length);
    frame_.Append(trailer.data(), trailer.size());

    // Taken after the trailer was appended, so that the span covers it. It points into `frame_`
    // and holds until the next frame is put there.
    const auto whole = frame_.Data().subspan(start);
    std::uint8_t* const header = whole.data();
    const KindPair kind = kindOf(frame);
    std::copy(kHeaderMagic.begin(), kHeaderMagic.end(), header);
    header[At::Kind] = kind.kind;
    header[At::SubKind] = kind.subKind;
    header[6] = 1;
    Infra::putLe(header + At::Number, stamps.number);
    Infra::putLe(header + At::TotalLength, length);
    Infra::putLe(header + At::DateTime, stamps.dateTime);
    // The field holds the lower 16 bits, so 70000 ms is written as 4464. Describe passes on the
    // full value.
    Infra::putLe(header + At::TimeStamp, static_cast<std::uint16_t>(stamps.timeStamp));
    header[At::ExtensionLength] = static_cast<std::uint8_t>(records.size());
    // Has to follow the other header fields, because it is computed from them.
    header[At::HeaderSum] = headerSum(header);
    std::copy(records.begin(), records.end(), header + kHeaderSize);
    return whole;
}

void CZavPacket::Describe(const SGFrameInfo& frame, const Stamps& stamps) {
    last_ = DescribeFrame(frame);
    last_.presentationTime = last_.decodingTime = stamps.timeStamp;
    // The date is replaced only if the frame's own clock was used; otherwise the one from
    // DescribeFrame stays, though the header carries a substitute.
    if (last_.valid && frame.wallClock != 0 && !stampWithCurrentTime_) last_.dateTime = stamps.dateTime;
}

}  // namespace Quzon::StreamPackage
