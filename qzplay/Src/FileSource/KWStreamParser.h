#pragma once

#include <atomic>
#include <cstdint>

#include "infra/Records/FrameRecord.h"
#include "qzplay/Src/FileSource/KeyRing.h"

namespace qzplay {

class IKWParserCallback {
public:
    virtual ~IKWParserCallback() = default;
    // One frame; its bytes hold during the call. -1 stops the parsing and drops what was fed.
    virtual int OnFrame(std::intptr_t user, SP_FRAME_INFO& frame) = 0;
    // What was fed, once its frames have been handed out: of a stream within a stream, the inner one.
    virtual int OnRawData(const std::uint8_t* data, int length) = 0;
};

// Cuts a stream into frames: bytes go in, the callback gets the frames on the same thread.
class IKWStreamParser {
public:
    virtual ~IKWStreamParser() = default;
    // 0, also when it is open already: then nothing changes. -1 when there is no parser to be had.
    virtual int Open(std::intptr_t user, IKWParserCallback* callback) = 0;
    // `size`; 0 for nothing to parse, -1 when the callback stopped it.
    virtual int InputData(int unused, const void* data, int size) = 0;
    virtual int Close() = 0;
    // The input has ended: hands out what was held back for its end. 1, or -1 when the callback stopped it.
    virtual int Flush() = 0;
    // The StreamType, 0 as long as it isn't known.
    virtual int GetParam() = 0;
    // Forgets what was fed, as for a seek. Always 1.
    virtual int ClearBuffer() = 0;
};

// The demux library's stream mode. One thread at a time feeds it; keys may come from any thread.
class CKWStreamParser : public IKWStreamParser {
public:
    CKWStreamParser() = default;
    CKWStreamParser(const CKWStreamParser&) = delete;
    CKWStreamParser& operator=(const CKWStreamParser&) = delete;
    ~CKWStreamParser() override { Close(); }

    // Prepares the demux library for this process. 1; 0 when that failed, then the next call tries again.
    static int Startup();

    int Open(std::intptr_t user, IKWParserCallback* callback) override;
    int InputData(int unused, const void* data, int size) override;
    int Close() override;
    int Flush() override;
    int GetParam() override;
    int ClearBuffer() override;

    // Of the demux library, for what is set there; 0 while it isn't open.
    int Handle() const { return handle_; }
    // As SP_CheckFrames; until Close.
    void SetChecks(bool checks);

    const CKeyRing& Keys() const { return keys_; }
    // As CKeyRing has them; keys hold beyond Close. 1, or 0 for what can't be a key.
    int SetDecryptKey(const void* key, int length);
    int SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size);

private:
    int InputFrameData(int handle, const void* data, int size);
    bool InputNested(const SP_FRAME_INFO& frame);
    bool FrameComplete(SP_FRAME_INFO& frame);

    CKeyRing keys_;
    std::atomic<int> handle_ = 0;
    int nested_ = 0;  // parses the streams that frames carry
    int nestedFrames_ = 0;
    std::intptr_t user_ = 0;
    IKWParserCallback* callback_ = nullptr;
};

// Makes a frame of the demux library what the play engine expects: a sound frame belongs to at least one
// channel, what is decrypted counts as clear, and a checksum over encrypted bytes says nothing.
void ConvertFrameRecord(SP_FRAME_INFO& frame);

}  // namespace qzplay
