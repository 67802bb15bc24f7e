/*
 * Passes the maker's file header, if there is one, and leaves the rest to the program stream
 * parser. The sound format in that header is handed to stream_ before any packet is parsed. Frames
 * of another container take a second way: ParseFrame copies their bytes into frame_ and flushes
 * them through the same stream_, without looking for a header.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/HikPsStream.h"

#include <algorithm>
#include <array>

#include "infra/Records/ParserRecord.h"
#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/FileAnalzyer/IFileAnalzyer.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::array<std::uint8_t, 4> kFileMark{'I', 'M', 'K', 'H'};
constexpr std::array<std::uint8_t, 4> kPack{0, 0, 1, PsCode::Pack};
constexpr std::size_t kFileHeader = 40;

std::size_t Find(Bytes data, const std::array<std::uint8_t, 4>& mark) {
    // Gives the size of the data when the mark isn't there, which PassHeader relies on when it
    // compares two results.
    return static_cast<std::size_t>(std::search(data.begin(), data.end(), mark.begin(), mark.end()) -
                                    data.begin());
}

class CIndexedFrame : public IFrameCallBack {
public:
    CIndexedFrame(const SP_INDEX_INFO& index, const SP_FRAME_INFO& container, IIndexCallBack& callback)
        : index_(index), container_(container), callback_(callback) {}
    int OnFrame(SP_FRAME_INFO& frame) override {
        // The entry leads to the container's bytes, while payload, time and format stay those of
        // the inner frame.
        frame.frame = container_.frame;
        frame.frameLength = container_.frameLength;
        return callback_.OnIndexFrame(index_, frame);
    }

private:
    const SP_INDEX_INFO& index_;
    const SP_FRAME_INFO& container_;
    IIndexCallBack& callback_;
};

}  // namespace

int CHikPsStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    if (!isHeaderPassed_) isHeaderPassed_ = PassHeader(input);
    return isHeaderPassed_ ? stream_.ParseData(input, callback) : int{ParserResult::Ok};
}

int CHikPsStream::FlushRemainder(CLogicData& input, IFrameCallBack& callback) {
    // At the end the flush goes on even if neither mark was found.
    if (!isHeaderPassed_) isHeaderPassed_ = PassHeader(input);
    return stream_.FlushRemainder(input, callback);
}

// False as long as neither header nor stream has begun.
bool CHikPsStream::PassHeader(CLogicData& input) {
    const Bytes data = input.All();
    const std::size_t header = Find(data, kFileMark), pack = Find(data, kPack);
    // A pack before any header means there is none to pass: nothing is consumed. If both are
    // missing, the two are equal and the search goes on.
    if (pack < header) return true;
    const Bytes fields = input.GetData(header, kFileHeader);
    if (fields.empty()) {
        const std::size_t kept = std::min(data.size(), kFileMark.size() - 1);
        // The last 3 bytes may begin either mark: of 100 bytes without one, 97 go. A header at 60
        // that isn't whole yet stays, and 60 go.
        input.Consume(std::min(header, data.size() - kept));
        return false;
    }
    const auto numberAt = [&](std::size_t at) {
        // Capped, as a larger unsigned value would turn negative in an int.
        return static_cast<int>(std::min<std::uint32_t>(Infra::getLe<std::uint32_t>(&fields[at]), INT32_MAX));
    };
    stream_.SetMedia(
        {.channels = fields[14], .bits = fields[15], .sampleRate = numberAt(16), .bitRate = numberAt(20)});
    input.Consume(header + kFileHeader);
    return true;
}

std::size_t CHikPsStream::Detect(Bytes data) {
    // Older recorders begin files of another format with the same letters.
    constexpr std::size_t kFormatAt = 8, kProof = 10;
    const bool isHeader = data.size() >= kProof && Find(data.first(4), kFileMark) == 0;
    // The format number is little-endian, so bytes 8 and 9 have to be 02 00.
    return isHeader && Infra::getLe<std::uint16_t>(&data[kFormatAt]) == 2 ? kProof : 0;
}

int CHikPsStream::ParseFrame(const SP_FRAME_INFO& frame, IFrameCallBack& callback) {
    if (!frame.frame || frame.frameLength <= 0) return ParserResult::BadArgument;
    frame_.Clear();
    if (const int result = frame_.InputData(frame.frame, static_cast<std::size_t>(frame.frameLength)))
        return result;
    // The container's frame is complete, so nothing has to wait for more input.
    frame_.SetEnded(true);
    return stream_.FlushRemainder(frame_, callback);
}

int CHikPsStream::ParseFrameWithIndex(const SP_INDEX_INFO& index, const SP_FRAME_INFO& frame,
                                      IIndexCallBack& callback) {
    CIndexedFrame indexed(index, frame, callback);
    return ParseFrame(frame, indexed);
}

}  // namespace Quzon::StreamParser
