#include "qzplay/Src/FileSource/RecordFrames.h"

#include <algorithm>
#include <array>
#include <utility>

#include "infra/Records/RecordHeader.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {
namespace {

constexpr std::size_t kPiece = 256 * 1024;

}  // namespace

CRecordFrames::CRecordFrames(CFileAccessor& file, std::int64_t begin, const GoesOn& goesOn,
                             const CKeyRing* keys)
    : file_(file), begin_(begin), at_(begin), goesOn_(goesOn), handle_(SP_CreateStreamParser(0)) {
    VEXO_FileStat stat{};
    if (file_.GetStat(&stat)) end_ = stat.size;
    if (keys) keys->GiveTo({handle_, false});
}

CRecordFrames::~CRecordFrames() { SP_Destroy(handle_); }

bool CRecordFrames::Next(SP_FRAME_INFO& frame) {
    while (SP_GetOneFrame(handle_, &frame) != ParserResult::Ok)
        if (!Feed()) return false;
    frame.framePosition += begin_;
    frame.payloadPosition += begin_;
    return true;
}

bool CRecordFrames::NextKey(SP_FRAME_INFO& frame) {
    while (Next(frame))
        if (isKeyFrame(frame)) return true;
    return false;
}

bool CRecordFrames::FirstKey(SP_FRAME_INFO& frame) {
    constexpr std::int64_t kLargestFrame = 4 * 1024 * 1024, kLongestGroup = 16 * 1024 * 1024;
    const std::int64_t begin = at_;
    givesUpAt_ = begin + kLargestFrame;
    bool isThere = false;
    while (!isThere && Next(frame)) {
        isThere = isKeyFrame(frame);
        givesUpAt_ = begin + kLongestGroup;
    }
    givesUpAt_ = INT64_MAX;
    return isThere;
}

bool CRecordFrames::Feed() {
    if (at_ >= end_ || at_ >= givesUpAt_ || !goesOn_()) return false;
    piece_.resize(kPiece);
    int count = 0;
    if (at_ >= holeEnd_ && file_.Seek(at_, 0)) count = file_.Read(piece_.data(), static_cast<int>(kPiece));
    if (count <= 0) {
        hasGap_ = true;
        if (at_ >= holeEnd_) holeEnd_ = file_.FindReadable(at_, end_, goesOn_);
        count = static_cast<int>(std::min<std::int64_t>(holeEnd_ - at_, kPiece));
        std::fill_n(piece_.begin(), count, std::uint8_t{0});
    }
    at_ += count;
    SP_InputData(handle_, piece_.data(), count);
    if (at_ >= end_) SP_FlushBuffer(handle_);
    return true;
}

std::int64_t FirstFrameOf(CFileAccessor& record) {
    std::array<std::uint8_t, Quzon::Infra::RecordHeader::kSize> start{};
    if (record.Seek(0, 0)) record.Read(start.data(), static_cast<int>(start.size()));
    const auto header = Quzon::Infra::RecordHeader::Parse(start);
    return header ? std::max(header->DataOffset(), 0) : 0;
}

}  // namespace qzplay
