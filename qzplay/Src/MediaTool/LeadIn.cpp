/*
 * Finds what must be added when a part is cut out of a recording, so that it can be decoded by
 * itself. LeadInOf makes the headers from one key frame. FindLeadIn reads the recording up to the
 * cut, gathers the frames that distribute keys and puts them before those headers. FindGroupEnd
 * looks at the other end, for pictures that stand behind the next key frame but are shown before
 * it.
 */
#include "qzplay/Src/MediaTool/LeadIn.h"

#include <algorithm>
#include <array>
#include <deque>
#include <utility>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/FileSource/HeaderSearch.h"
#include "qzplay/Src/FileSource/RecordFrames.h"
#include "qzplay/Src/MediaTool/PacketLeadIn.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ESParse/StreamHeaders.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"

namespace qzplay {
namespace {

namespace Qzav = Quzon::Qzav;
using Quzon::StreamParser::CQZAVStream;
using Quzon::StreamParser::CStreamHeaders;
using Frame = std::vector<std::uint8_t>;
using GoesOn = CRecordFrames::GoesOn;

constexpr std::size_t kMostKeys = 10;    // players remember no more
constexpr int kFirstWithStreamKeys = 8;  // way of encryption

// The payload as it is at hand. The copy is told of as the frame itself is, but it brings no check value:
// that would say that a recorder had written it.
Frame CopyWithHeaders(const SP_FRAME_INFO& key) {
    // These records tell of the bytes of the original frame, and wouldn't be true of a copy whose
    // payload is as it is at hand.
    constexpr std::array<std::uint8_t, 6> kOfTheirBytes = {Qzav::Tag::Check,      Qzav::Tag::WholeEncryption,
                                                           Qzav::Tag::Encryption, Qzav::Tag::KeyCheck,
                                                           Qzav::Tag::StreamKey,  Qzav::Tag::RingKey};
    const std::span whole(key.frame, static_cast<std::size_t>(key.frameLength));
    if (whole.size() < Qzav::kHeaderSize + whole[Qzav::At::ExtensionLength]) return {};
    const auto payload = payloadOf(key);
    Frame copy;
    copy.reserve(Qzav::kHeaderSize + Qzav::kMaxExtension + payload.size() + Qzav::kTrailerSize);
    copy.assign(whole.begin(), whole.begin() + Qzav::kHeaderSize);
    copy.insert(copy.end(), Qzav::kLeadInRecord.begin(), Qzav::kLeadInRecord.end());
    const auto takeRecord = [&](std::span<const std::uint8_t> record) {
        // A record that doesn't fit is left out whole, while a shorter one behind it can still go
        // in. The lead-in record is there already, so its room is taken first.
        const bool fits = copy.size() + record.size() <= Qzav::kHeaderSize + Qzav::kMaxExtension;
        if (fits && std::ranges::count(kOfTheirBytes, record[0]) == 0)
            copy.insert(copy.end(), record.begin(), record.end());
    };
    Qzav::forEachRecord(whole.subspan(Qzav::kHeaderSize, whole[Qzav::At::ExtensionLength]), takeRecord);
    copy[Qzav::At::ExtensionLength] = static_cast<std::uint8_t>(copy.size() - Qzav::kHeaderSize);
    copy.insert(copy.end(), payload.begin(), payload.end());
    copy.insert(copy.end(), Qzav::kTrailerMagic.begin(), Qzav::kTrailerMagic.end());
    // Room for the length that ends the trailer. It counts the whole copy, these four bytes
    // included, and the header repeats it.
    copy.resize(copy.size() + 4);
    const auto length = static_cast<std::uint32_t>(copy.size());
    Quzon::Infra::putLe(&copy[length - 4], length);
    Quzon::Infra::putLe(&copy[Qzav::At::TotalLength], length);
    // Comes last, after the lengths in the header are set: a later change there could make the sum
    // wrong.
    copy[Qzav::At::HeaderSum] = Qzav::headerSum(copy.data());
    return copy;
}

// Nobody here has the key of the caller's cipher. But that turns the same bytes into the same, and pictures
// begin with their headers: a key frame that begins as the first one does has what that has.
bool BeginsAlike(const SP_FRAME_INFO& first, const SP_FRAME_INFO& key) {
    constexpr std::size_t kBlock = 16;
    const auto begin = [&](const SP_FRAME_INFO& frame) {
        const auto payload = payloadOf(frame);
        // What stands before the encrypted part, and its first cipher block: with an offset of 4,
        // 20 bytes. A shorter payload is compared as far as it goes, and differing lengths count
        // as different.
        return payload.first(std::min(payload.size(), frame.encryption.offset + kBlock));
    };
    return std::ranges::equal(begin(first), begin(key));
}

}  // namespace

std::vector<std::uint8_t> LeadInOf(const SP_FRAME_INFO& key, bool isNext) {
    if (!isKeyFrame(key) || !key.frame || !key.payload) return {};
    switch (key.streamType) {
        // Transport and program streams are asked before lacksHeaders is looked at, so they can
        // get a lead-in even where the key frame has its headers.
        case StreamType::TS:
            return TransportLeadIn(key, isNext);
        case StreamType::PS:
        case StreamType::QZPS:
        case StreamType::HikPS:
            return ProgramLeadIn(key, isNext);
        default:
            break;
    }
    if (!key.lacksHeaders) return {};
    switch (key.streamType) {
        case StreamType::QZAV:
        case StreamType::QZAVVariant:
            return CopyWithHeaders(key);
        case StreamType::H264:
        case StreamType::H265:
        case StreamType::MPEG4:
        case StreamType::MPEG2: {
            CStreamHeaders known;
            known.ReadPayload(key);
            return known.All();
        }
        default:
            return {};
    }
}

LeadIn FindLeadIn(const char* path, std::int64_t position, const GoesOn& goesOn) {
    CFileAccessor file;
    if (!file.Open(path, 1)) return {{}, false};
    SP_FRAME_INFO frame;
    bool needsKeys = false, needsHeaders = false;
    {
        CRecordFrames part(file, position, goesOn);
        if (!part.FirstKey(frame)) return {};  // nothing that could be shown
        CStreamHeaders own;
        own.ReadPayload(frame);
        needsHeaders = !own.HasAllKinds() && frame.codecDataLength == 0;
        // From this way of encryption on, keys travel in the stream itself. They are needed just
        // where the frame couldn't be decrypted here.
        needsKeys = frame.encryption.method >= kFirstWithStreamKeys && !frame.encryption.decrypted;
        if (frame.encryption.method != 0 && !needsKeys) {
            CRecordFrames all(file, FirstFrameOf(file), goesOn);
            SP_FRAME_INFO first;
            // With the caller's cipher nothing can be added. The part counts as whole if its key
            // frame begins like the first of the recording, or if that has none.
            return {{}, !all.FirstKey(first) || BeginsAlike(first, frame)};
        }
    }
    // Saves reading the recording from its beginning.
    if (!needsKeys && !needsHeaders) return {};

    std::deque<Frame> keys;
    CRecordFrames all(file, FirstFrameOf(file), goesOn);
    if (const auto before = needsHeaders ? FindHeadersBefore(path, goesOn) : std::nullopt)
        before->GiveTo(all.Handle());
    // Goes on past the position until a key frame comes: that one stays in `frame`, and LeadInOf
    // takes it below.
    while (all.Next(frame) && (!isKeyFrame(frame) || frame.framePosition < position)) {
        // Keys from the position on are in the part already, so those before it are enough.
        if (frame.type != FrameType::Data || frame.subType != CQZAVStream::kKeyDistribution ||
            frame.framePosition >= position)
            continue;
        // The oldest goes: of 12 before the cut, the last 10 stay.
        if (keys.size() == kMostKeys) keys.pop_front();
        keys.emplace_back(frame.frame, frame.frame + frame.frameLength);
    }
    LeadIn found{LeadInOf(frame)};
    // Nobody can decode pictures without their headers. Keys can come from elsewhere.
    const bool lacksHeaders = needsHeaders && found.frames.empty(), lacksKeys = needsKeys && keys.empty();
    // Missing headers count in any case, missing keys just where the reader met a gap.
    found.isWhole = !lacksHeaders && !(lacksKeys && all.HasGap());
    // From the newest to the oldest, each goes to the front, so they end up in the order of the
    // recording: with keys A and B and headers H, first BH, then ABH.
    for (; !keys.empty(); keys.pop_back())
        found.frames.insert(found.frames.begin(), keys.back().begin(), keys.back().end());
    return found;
}

// Gives `next` itself where nothing has to be added, and also where the file can't be read or no
// key frame begins exactly there.
std::int64_t FindGroupEnd(const char* path, std::int64_t next) {
    CFileAccessor file;
    SP_FRAME_INFO frame;
    if (!file.Open(path, 1)) return next;
    CRecordFrames frames(file, next, [] { return true; });
    if (!frames.FirstKey(frame) || frame.framePosition != next) return next;
    // The place in display order stands in the payload, so it can't be read from encrypted
    // pictures: for those the frame's subtype decides.
    const bool isReadable = frame.encryption.method == 0 || frame.encryption.decrypted;
    const auto parser = isReadable ? Quzon::StreamParser::CreateESParser(frame.encodeType) : nullptr;
    const auto placeOf = [&](const SP_FRAME_INFO& picture) {
        return parser ? parser->GetDisplayPlace(payloadOf(picture)) : std::nullopt;
    };
    const auto key = placeOf(frame);
    std::int64_t end = next;
    while (frames.Next(frame)) {
        // Sound and data in between don't end the search, but they don't move the end either: they
        // are included if another such picture follows.
        if (frame.type != FrameType::Video) continue;
        const auto place = placeOf(frame);
        const bool isBefore =
            key && place ? place->IsBefore(*key) : frame.subType == VideoSubType::Bidirectional;
        if (!isBefore) break;
        // With the key frame at 1000 and two earlier shown pictures behind it, the last at 1600
        // with 80 bytes, the end is 1680. If a picture shown later follows at once, it stays 1000.
        end = frame.framePosition + frame.frameLength;
    }
    return end;
}

}  // namespace qzplay
