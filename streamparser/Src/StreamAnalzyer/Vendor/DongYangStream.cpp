#include "streamparser/Src/StreamAnalzyer/Vendor/DongYangStream.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/WrappedStream.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kHeader = 4;
constexpr std::size_t kShortCode = 3;
constexpr const char* kSource = ".\\Src\\StreamAnalzyer\\Vendor\\DongYangStream";

// Where a start code begins, when 00 00 01 stands at `code`. The zero before it may be the header's.
struct Unit {
    std::size_t begin, end;
    bool isCertain;  // its length says the same
};

Unit Judge(Bytes data, std::size_t code, std::size_t next) {
    const auto begins = [&](std::size_t at) { return std::min<std::size_t>(at > 0 && data[at - 1] == 0, 1); };
    const std::size_t end = next == data.size() ? next : next - kHeader;
    for (const std::size_t before : {begins(code), std::size_t{0}})
        for (const std::size_t shorter : {next == data.size() ? 0 : begins(next), std::size_t{0}}) {
            const std::size_t begin = code - before, length = end - shorter - begin;
            if (begin < kHeader || end - shorter < code + kShortCode) continue;
            const auto told = Infra::getLe<std::uint16_t>(&data[begin - kHeader]);
            const auto without = static_cast<std::uint16_t>(length - kShortCode - before);
            if (told == static_cast<std::uint16_t>(length) || told == without)
                return {begin, end - shorter, true};
        }
    // One byte too many behind a unit does less harm than one too few.
    return {std::max(code - begins(code), kHeader), std::max(end, code + kShortCode), false};
}

// AVI files have the length of a picture before it as well, behind the name of its chunk.
bool IsInAviChunk(Bytes data, const Unit& unit) {
    if (unit.begin < 2 * kHeader) return false;
    const std::uint8_t* const name = &data[unit.begin - 2 * kHeader];
    return std::isdigit(name[0]) && std::isdigit(name[1]) && name[2] == 'd' &&
           (name[3] == 'c' || name[3] == 'b');
}

}  // namespace

CDongYangStream::CDongYangStream() : video_(*this, FrameBytes::Packets) {
    video_.SetCodec(VideoCodec::H264High);
}

void CDongYangStream::Reset() {
    video_.Reset();
    open_ = searched_ = 0;
}

int CDongYangStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    callback_ = &callback;
    video_.BeginInput(input.Size());
    const Bytes data = input.All();
    std::size_t kept = 0;
    std::size_t code = FindStartCode(data, std::exchange(open_, 0));
    for (;;) {
        if (code == data.size()) {
            // What may still become a header and its start code.
            kept = data.size() - std::min(data.size(), kHeader + kShortCode);
            break;
        }
        const std::size_t next = FindStartCode(data, std::max(searched_, code + kShortCode));
        if (next == data.size() && !input.Ended() && next - code <= kLargestFrame) {
            searched_ = std::max(code + kShortCode, data.size() - 2);
            open_ = std::min(code, kHeader + 1);  // another start code may stand among these bytes
            kept = code - open_;
            break;
        }
        searched_ = 0;
        if (code < kHeader) {
            PARSER_LOG(kSource, Infra::LogLevel::Warn,
                       "Header is not enough! MAYBE lost data or it's not DONGYANG stream!\n");
        } else if (next - code <= kLargestFrame) {
            const Unit unit = Judge(data, code, next);
            const std::size_t start = unit.begin - kHeader;
            video_.Add(PieceOf(input.Offset(start), data.subspan(start, unit.end - start),
                               data.subspan(unit.begin, unit.end - unit.begin)));
        }
        code = next;
    }
    if (input.Ended()) {
        video_.End();
        kept = data.size();
    }
    searched_ -= std::min(searched_, kept);
    input.Consume(kept);
    return ParserResult::Ok;
}

int CDongYangStream::OnFrame(SP_FRAME_INFO& frame) {
    frame.streamType = GetStreamType();
    frame.interlace = ScanMode::Progressive;
    return callback_->OnFrame(frame);
}

// H.264 of others has any bytes before its start codes. Three that fit in a row are no accident.
std::size_t CDongYangStream::Detect(Bytes data) {
    constexpr int kEnough = 3;
    int fitting = 0;
    for (std::size_t code = FindStartCode(data); code < data.size();) {
        const std::size_t next = FindStartCode(data, code + kShortCode);
        if (next == data.size()) break;
        const Unit unit = Judge(data, code, next);
        fitting = unit.isCertain && !IsInAviChunk(data, unit) ? fitting + 1 : 0;
        if (fitting == kEnough) return next + kShortCode;
        code = next;
    }
    return 0;
}

}  // namespace Quzon::StreamParser
