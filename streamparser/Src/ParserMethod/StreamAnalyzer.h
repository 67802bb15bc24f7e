#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "streamparser/Src/ESParse/StreamHeaders.h"
#include "streamparser/Src/ParserMethod/HandleMgr.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/KeyList.h"

namespace Quzon::StreamParser {

// One pushed stream: takes its bytes, finds out their format, queues the frames. Any thread may call; the
// bytes of a frame handed out hold until the next InputData, Flush or Clear. All results are ParserResults.
class CStreamAnalyzer : public IDemuxObject, private IFrameCallBack {
public:
    // Undetected as long as the format isn't known: the input waits. BufferFull while more waits than any
    // frame takes.
    int InputData(const void* data, int length);
    // Empty, with a cleared record, when no frame is left.
    int GetOneFrame(SP_FRAME_INFO& frame);
    // The input has ended: hands out what was held back for its end.
    int Flush();
    // Forgets all input and its frames, as for a seek. Format, keys and parameters stay, and so do the
    // headers that key frames may lack.
    void Clear();

    // StreamType, 0 before it is known.
    int GetStreamType() const;
    // What was fed and not consumed yet; -1 before any input.
    int GetRemainData(const std::uint8_t*& data, int& length) const;

    // Keys may come before the first data.
    int SetKey(int type, const void* key, int length);
    int SetRtpParam(const SP_RTP_PARAM& param);
    int SetHeaders(int encodeType, Bytes headers);
    // As SP_CheckFrames.
    int SetChecks(bool checks);

private:
    int OnFrame(SP_FRAME_INFO& frame) override;
    int ChooseAnalyser();
    void UseAnalyser(std::unique_ptr<IStreamAnalzyer> analyser);
    bool KeepFrames();

    struct QueuedFrame {
        SP_FRAME_INFO info;
        std::vector<std::uint8_t> own;  // its bytes, once the input that they were in has gone
    };

    mutable std::mutex mutex_;
    CLogicData input_;
    int type_ = StreamType::Unknown;
    std::unique_ptr<IStreamAnalzyer> analyser_;
    std::size_t nextTry_ = 0;  // size of the input at which its format is looked for again
    CKeyList keys_;
    bool checks_ = false;
    CStreamHeaders headers_;
    CFrameBuffers completed_;  // payloads that got some of them, since the last input
    std::deque<QueuedFrame> queue_;
    std::size_t kept_ = 0;  // bytes that its frames own
    std::vector<std::vector<std::uint8_t>> handedOut_;
};

}  // namespace Quzon::StreamParser
