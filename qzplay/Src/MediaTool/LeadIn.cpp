#include "qzplay/Src/MediaTool/LeadIn.h"

#include <algorithm>
#include <array>
#include <deque>
#include <utility>

#include "infra/Records/QzavFrame.h"
#include "infra/Records/RecordHeader.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/FileSource/FileAccessor.h"
#include "streamparser/Src/ESParse/StreamHeaders.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"

namespace qzplay {
namespace {

namespace Qzav = Quzon::Qzav;
using Quzon::StreamParser::CQZAVStream;
using Quzon::StreamParser::CStreamHeaders;
using Frame = std::vector<std::uint8_t>;
using GoesOn = std::function<bool()>;

constexpr std::size_t kPiece = 256 * 1024;
constexpr std::int64_t kFirstHole = 4096;  // so much is passed over where nothing can be read, then ever more
constexpr std::size_t kMostKeys = 10;      // players remember no more
constexpr int kFirstWithStreamKeys = 8;    // way of encryption

// What the demux library adds to a payload stands elsewhere.
bool HasOwnPayload(const SP_FRAME_INFO& frame) {
    const auto address = [](const std::uint8_t* at) { return reinterpret_cast<std::uintptr_t>(at); };
    return address(frame.payload) >= address(frame.frame) &&
           address(frame.payload) < address(frame.frame) + static_cast<std::uintptr_t>(frame.frameLength);
}

// The payload as it is at hand. The copy is told of as the frame itself is, but it brings no check value:
// that would say that a recorder had written it.
Frame CopyWithHeaders(const SP_FRAME_INFO& key) {
    constexpr std::array<std::uint8_t, 6> kOfTheirBytes = {0x88, 0x89, 0x95, 0xB3, 0xB5, 0xB6};
    const std::span whole(key.frame, static_cast<std::size_t>(key.frameLength));
    if (whole.size() < Qzav::kHeaderSize + whole[Qzav::At::ExtensionLength]) return {};
    const auto payload = payloadOf(key);
    Frame copy;
    copy.reserve(Qzav::kHeaderSize + Qzav::kMaxExtension + payload.size() + Qzav::kTrailerSize);
    copy.assign(whole.begin(), whole.begin() + Qzav::kHeaderSize);
    copy.insert(copy.end(), Qzav::kLeadInRecord.begin(), Qzav::kLeadInRecord.end());
    const auto takeRecord = [&](std::span<const std::uint8_t> record) {
        const bool fits = copy.size() + record.size() <= Qzav::kHeaderSize + Qzav::kMaxExtension;
        if (fits && std::ranges::count(kOfTheirBytes, record[0]) == 0)
            copy.insert(copy.end(), record.begin(), record.end());
    };
    Qzav::forEachRecord(whole.subspan(Qzav::kHeaderSize, whole[Qzav::At::ExtensionLength]), takeRecord);
    copy[Qzav::At::ExtensionLength] = static_cast<std::uint8_t>(copy.size() - Qzav::kHeaderSize);
    copy.insert(copy.end(), payload.begin(), payload.end());
    copy.insert(copy.end(), Qzav::kTrailerMagic.begin(), Qzav::kTrailerMagic.end());
    copy.resize(copy.size() + 4);
    const auto length = static_cast<std::uint32_t>(copy.size());
    Quzon::Infra::putLe(&copy[length - 4], length);
    Quzon::Infra::putLe(&copy[Qzav::At::TotalLength], length);
    copy[Qzav::At::HeaderSum] = Qzav::headerSum(copy.data());
    return copy;
}

// The frames of a record from a place on. What can't be read is passed over.
class CFrames {
public:
    CFrames(CFileAccessor& file, std::int64_t begin, const GoesOn& goesOn)
        : file_(file), begin_(begin), at_(begin), goesOn_(goesOn), handle_(SP_CreateStreamParser(0)) {
        VEXO_FileStat stat{};
        if (file_.GetStat(&stat)) end_ = stat.size;
    }
    ~CFrames() { SP_Destroy(handle_); }
    CFrames(const CFrames&) = delete;
    CFrames& operator=(const CFrames&) = delete;

    // Its position is that in the file; its bytes hold until the next call. False at the end, and after a
    // stop.
    bool Next(SP_FRAME_INFO& frame) {
        while (SP_GetOneFrame(handle_, &frame) != ParserResult::Ok)
            if (!Feed()) return false;
        frame.framePosition += begin_;
        return true;
    }
    bool NextKey(SP_FRAME_INFO& frame) {
        while (Next(frame))
            if (isKeyFrame(frame)) return true;
        return false;
    }
    bool HasGap() const { return hasGap_; }

private:
    bool Feed() {
        if (at_ >= end_ || !goesOn_()) return false;
        piece_.resize(kPiece);
        int count = 0;
        if (at_ >= holeEnd_ && file_.Seek(at_, 0))
            count = file_.Read(piece_.data(), static_cast<int>(kPiece));
        if (count > 0) {
            hole_ = kFirstHole;
        } else {
            hasGap_ = true;
            // Each try can cost seconds.
            if (at_ >= holeEnd_) holeEnd_ = std::min(at_ + std::exchange(hole_, hole_ * 2), end_);
            count = static_cast<int>(std::min<std::int64_t>(holeEnd_ - at_, kPiece));
            std::fill_n(piece_.begin(), count, std::uint8_t{0});
        }
        at_ += count;
        SP_InputData(handle_, piece_.data(), count);
        if (at_ >= end_) SP_FlushBuffer(handle_);
        return true;
    }

    CFileAccessor& file_;
    const std::int64_t begin_;
    std::int64_t at_, end_ = 0;
    const GoesOn& goesOn_;
    const int handle_;
    std::vector<std::uint8_t> piece_;
    std::int64_t hole_ = kFirstHole, holeEnd_ = 0;
    bool hasGap_ = false;
};

// Nobody here has the key of the caller's cipher. But that turns the same bytes into the same, and pictures
// begin with their headers: a key frame that begins as the first one does has what that has.
bool BeginsAlike(const SP_FRAME_INFO& first, const SP_FRAME_INFO& key) {
    constexpr std::size_t kBlock = 16;
    const auto begin = [&](const SP_FRAME_INFO& frame) {
        const auto payload = payloadOf(frame);
        return payload.first(std::min(payload.size(), frame.encryption.offset + kBlock));
    };
    return std::ranges::equal(begin(first), begin(key));
}

std::int64_t FirstFrame(CFileAccessor& file) {
    std::array<std::uint8_t, Quzon::Infra::RecordHeader::kSize> start{};
    if (file.Seek(0, 0)) file.Read(start.data(), static_cast<int>(start.size()));
    const auto header = Quzon::Infra::RecordHeader::Parse(start);
    return header ? std::max(header->DataOffset(), 0) : 0;
}

}  // namespace

std::vector<std::uint8_t> LeadInOf(const SP_FRAME_INFO& key) {
    if (!isKeyFrame(key) || !key.frame || !key.payload || HasOwnPayload(key)) return {};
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
        CFrames part(file, position, goesOn);
        if (!part.NextKey(frame)) return {};  // nothing that could be shown
        CStreamHeaders own;
        own.ReadPayload(frame);
        needsHeaders = !own.HasAllKinds();
        needsKeys = frame.encryption.method >= kFirstWithStreamKeys && !frame.encryption.decrypted;
        if (frame.encryption.method != 0 && !needsKeys) {
            CFrames all(file, FirstFrame(file), goesOn);
            SP_FRAME_INFO first;
            return {{}, !all.NextKey(first) || BeginsAlike(first, frame)};
        }
    }
    if (!needsKeys && !needsHeaders) return {};

    std::deque<Frame> keys;
    CFrames all(file, FirstFrame(file), goesOn);
    while (all.Next(frame) && (!isKeyFrame(frame) || frame.framePosition < position)) {
        if (frame.type != FrameType::Data || frame.subType != CQZAVStream::kKeyDistribution ||
            frame.framePosition >= position)
            continue;
        if (keys.size() == kMostKeys) keys.pop_front();
        keys.emplace_back(frame.frame, frame.frame + frame.frameLength);
    }
    LeadIn found{LeadInOf(frame)};
    const bool isMissing = (needsHeaders && found.frames.empty()) || (needsKeys && keys.empty());
    found.isWhole = !isMissing || !all.HasGap();
    for (; !keys.empty(); keys.pop_back())
        found.frames.insert(found.frames.begin(), keys.back().begin(), keys.back().end());
    return found;
}

}  // namespace qzplay
