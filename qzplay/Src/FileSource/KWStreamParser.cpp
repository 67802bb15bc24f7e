/*
 * Feeds bytes to a parser of the demux library and hands its frames to the callback. InputData
 * leads to InputFrameData, which takes out every finished frame; an ordinary one goes to
 * FrameComplete, while one that carries a stream goes through InputNested into a second parser and
 * InputFrameData again. A -1 from the callback travels back up through all of these. Open must
 * come before input, and Close ends both parsers.
 */
#include "qzplay/Src/FileSource/KWStreamParser.h"

#include <mutex>

#include "infra/Infra3/PrintLog.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {
constexpr LogSource kLog{"VEXOSDK", "Src\\Common\\StreamParser"};
constexpr int kInputBuffer = 1024 * 1024;
}  // namespace

void ConvertFrameRecord(SP_FRAME_INFO& frame) {
    if (frame.type == FrameType::Audio && frame.channelCount == 0) frame.channelCount = 1;
    // The order matters. The status is kept here before it may be reset, and the method is cleared
    // last because the checksum test needs it: a decrypted frame with a payload checksum status
    // ends with Ok and method 0, while watermarkKind still has the old status.
    frame.watermarkKind = frame.status;
    if (frame.encryption.method != 0 && frame.status == FrameStatus::PayloadChecksum)
        frame.status = FrameStatus::Ok;
    if (frame.encryption.decrypted) frame.encryption.method = 0;
}

int CKWStreamParser::Startup() {
    static std::mutex mutex;
    static bool started = false;
    const std::lock_guard lock(mutex);
    if (started) return 1;
    QZ_LOG(kLog, LogLevel::Debug, "CKWStreamParser::Startup %p\n", static_cast<void*>(&started));
    SP_STARTUP startup;
    startup.module = &started;  // any address in the play library
    if (SP_Startup(&startup) != ParserResult::Ok) return 0;
    QZ_LOG(kLog, LogLevel::Debug, "SP_GetVersion:%s\n", SP_GetVersion());
    started = true;
    return 1;
}

int CKWStreamParser::Open(std::intptr_t user, IKWParserCallback* callback) {
    if (handle_ != 0) return 0;
    // Nothing is stored until there is a parser, so a failed Open can simply be tried again.
    const int handle = SP_CreateStreamParser(kInputBuffer);
    if (handle == 0) {
        QZ_LOG(kLog, LogLevel::Error, "Open Failed. m_hParser is null!\n");
        return -1;
    }
    callback_ = callback;
    user_ = user;
    handle_ = handle;  // before the keys: one that is set meanwhile comes twice rather than never
    keys_.GiveTo({handle, false});
    return 0;
}

int CKWStreamParser::InputData(int, const void* data, int size) {
    if (!data || size <= 0 || handle_ == 0) {
        QZ_LOG(kLog, LogLevel::Error, "InputData Failed. wrong param! pBuf is %p, nSize is %d\n", data, size);
        return 0;
    }
    return InputFrameData(handle_, data, size);
}

int CKWStreamParser::InputFrameData(int handle, const void* data, int size) {
    SP_InputData(handle, data, size);
    SP_FRAME_INFO frame;
    while (SP_GetOneFrame(handle, &frame) == ParserResult::Ok) {
        // Nothing is looked for inside a nested stream: it could hold itself.
        const bool isOuter = frame.nested && handle != nested_;
        if (!(isOuter ? InputNested(frame) : FrameComplete(frame))) return -1;
    }
    // Once there is an inner parser, only its input is reported. A first nested payload of 1000
    // bytes is reported as 1000; a later one with a nestedHeader of 40 as 960. This comes after
    // the loop, which may have just created that parser.
    if (nested_ == 0 || handle == nested_) callback_->OnRawData(static_cast<const std::uint8_t*>(data), size);
    return size;
}

// The first frame is fed whole: its header tells the format. Later ones go on behind theirs.
bool CKWStreamParser::InputNested(const SP_FRAME_INFO& frame) {
    const int skipped = nestedFrames_ == 0 ? 0 : frame.nestedHeader;
    // A frame with nothing behind its header is passed over without stopping the parse. It isn't
    // counted, so the next one is still fed whole as the first.
    if (!frame.payload || skipped < 0 || skipped >= frame.payloadLength) return true;
    if (nested_ == 0) {
        nested_ = SP_CreateStreamParser(kInputBuffer);
        if (nested_ == 0) {
            QZ_LOG(kLog, LogLevel::Error, "CreateSecondParser Fail.\n");
            return false;
        }
        keys_.GiveTo({nested_, false});
    }
    ++nestedFrames_;
    if (InputFrameData(nested_, frame.payload + skipped, frame.payloadLength - skipped) >= 0) return true;
    QZ_LOG(kLog, LogLevel::Error, "CKWStreamParser.InputFrameData Failed!\n");
    return false;
}

bool CKWStreamParser::FrameComplete(SP_FRAME_INFO& frame) {
    QZ_LOG(kLog, LogLevel::Trace,
           "Enter FrameComplete, streamType:%d, frameType:%d, frameSubType:%d, frameSeq:%d, frameLen:%d, "
           "frameRate:%d, width:%d, height:%d\n",
           frame.streamType, frame.type, frame.subType, frame.number, frame.frameLength, frame.frameRate,
           frame.width, frame.height);
    ConvertFrameRecord(frame);
    if (callback_->OnFrame(user_, frame) != -1) return true;
    // Empties both parsers, whichever the frame came from: the outer one may still hold bytes
    // behind a refused inner frame.
    ClearBuffer();
    return false;
}

int CKWStreamParser::Flush() {
    if (handle_ == 0) return 1;
    // Adds no input, so OnRawData isn't called here, only OnFrame for what now comes out.
    SP_FlushBuffer(handle_);
    SP_FRAME_INFO frame;
    while (SP_GetOneFrame(handle_, &frame) == ParserResult::Ok) {
        ConvertFrameRecord(frame);
        if (callback_->OnFrame(user_, frame) != -1) continue;
        SP_ClearBuffer(handle_);
        return -1;
    }
    return 1;
}

int CKWStreamParser::Close() {
    // The handle reads 0 before its parser is destroyed, and a second Close, such as the
    // destructor's, finds nothing to destroy.
    if (const int handle = handle_.exchange(0)) SP_Destroy(handle);
    if (nested_ != 0) SP_Destroy(nested_);
    // With the count at 0 the next stream's first nested frame is fed whole again.
    nested_ = nestedFrames_ = 0;
    callback_ = nullptr;
    return 0;
}

int CKWStreamParser::GetParam() {
    unsigned type = 0;
    if (handle_ != 0) SP_GetStreamType(handle_, &type);
    return static_cast<int>(type);
}

int CKWStreamParser::ClearBuffer() {
    if (handle_ != 0) SP_ClearBuffer(handle_);
    // The inner parser and the frame count stay, so after a seek nested frames still go in behind
    // their headers.
    if (nested_ != 0) SP_ClearBuffer(nested_);
    return 1;
}

void CKWStreamParser::SetChecks(bool checks) {
    if (handle_ != 0) SP_CheckFrames(handle_, checks);
}

int CKWStreamParser::SetDecryptKey(const void* key, int length) {
    // Before Open the handle is 0: the key is only kept, and Open hands it over.
    return keys_.SetDecryptKey(key, length, {handle_, false});
}

int CKWStreamParser::SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size) {
    return keys_.SetKeyRecord(type, record, size, {handle_, false});
}

}  // namespace qzplay
