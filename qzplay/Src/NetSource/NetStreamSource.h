#pragma once

#include <cstdint>

#include "infra/Records/ParserRecord.h"
#include "infra/Records/Property.h"
#include "qzplay/Src/NetSource/INetFrame.h"

namespace qzplay {

// The source of a port that plays what its caller pushes: keeps the bytes until there is time for them, cuts
// them into frames on a thread of its own and delivers those.
//
//   Open                    bytes are taken from now on
//   Start … Stop            frames are delivered; Stop forgets everything held
//   Close                   as new, but for the keys
//
// These come from one thread at a time. Everything else may come from any thread, also while a frame is
// being delivered, and never waits for that.
class CNetStreamSource final : public Property {
public:
    CNetStreamSource(int port, INetFrame& data);
    ~CNetStreamSource() override;
    CNetStreamSource(const CNetStreamSource&) = delete;
    CNetStreamSource& operator=(const CNetStreamSource&) = delete;

    // `bufferSize`: the most bytes it holds, undecoded frames included; 0 or less takes the usual size. 1, or
    // 0 and a last error.
    int Open(int bufferSize);
    int Close();
    // 1, or 0 and error 19 when there is no thread to be had. 1 when it is started already.
    int Start();
    // Waits for the frame that is being delivered: whoever holds that up has to let it go first.
    int Stop();

    // 0 real-time stream, 1 file stream: keeps whole groups of pictures that were played, as far as the
    // buffer reaches, so that play can go back to them. While nothing runs.
    void SetOpenMode(int mode);
    // Of a file stream: 0 keeps nothing that was played, anything else is the usual.
    int SetCacheMode(int mode);

    // All or nothing: 1, or 0 and error 40 when it holds as much as it may, error 1 when it isn't open.
    int InputData(const void* data, int length);
    // Forgets what is held. The next frame delivered is a key frame.
    int ClearBuffer();

    // In a real-time stream no frame is delivered before so much (µs) waits here and in play together; and
    // again once both have run dry. A stream that pauses before goes on after that time all the same.
    void SetStartTime(int microseconds);
    bool IsReady() const;

    int GetBufferSize() const;     // bytes held and not yet delivered
    int GetMaxBufferSize() const;  // the limit, 0 when it isn't open
    bool IsFull() const;
    int GetDelayTime() const;  // µs from the oldest to the newest frame not yet delivered, by their stamps
    int GetAudioFrameCount() const;  // among them

    // Of a file stream; 1, or 0 when the frame is not held. The picture that was sought comes as
    // FrameMode::Target. A SetDirection turns round at this frame.
    int SetDirection(int direction, int frameNumber);
    int SeekByFrame(int frameNumber);
    int SeekByTime(int milliseconds);  // after the first picture of the stream

    // As the file source has them.
    int SetDecryptKey(const void* key, int length);
    int SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size);

    // PropertyId::Flush: 1 drops what is held and what play has queued of it. 0 ends the stream for now: all
    // that is held is delivered at once, then OnFlush.
    int SetInt32(int id, int value) override;
};

}  // namespace qzplay
