#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "qzplay/Src/MediaTool/RecordFile.h"

namespace qzplay {

// What a recorder wants to be fed with.
enum class RecordInput {
    Nothing,
    Bytes,    // of a pushed stream: WriteData
    Frames,   // as they stand in the stream
    Payloads  // decrypted, and with the sound that they make
};

struct RecordOrder {
    int type = RecordType::None;
    std::string path;
    std::string source;  // the file that is recorded, if it is one: nothing is written over it
    PictureSize size;
};

// The recordings of a port: one at a time, in one file or in several.
//
// Frames come on the threads of a source, all else from exported functions. What a recording has to tell, its
// listener hears under the recorder's lock and on either of them: from there only Input and IsCalling may be
// called.
class CRecorder {
public:
    CRecorder();
    ~CRecorder();
    CRecorder(const CRecorder&) = delete;
    CRecorder& operator=(const CRecorder&) = delete;

    static bool IsType(int recordType);

    // Divides all recordings that begin from now on; the next file begins with the first key frame beyond it.
    // 0 while something is recorded.
    int SetSegmentSize(unsigned megabytes);
    // Begins a recording, and ends the one before. 1, or 0 and a last error: then the one before goes on. The
    // listener goes with the recording.
    int Open(const RecordOrder& order, std::shared_ptr<IRecordEventListener> listener);
    // 1 when all that came is recorded; else 0 and a last error.
    int Close();

    RecordInput Input() const { return input_; }
    // Whether the calling thread is inside a call of the listener.
    bool IsCalling() const { return holder_ == std::this_thread::get_id(); }

    // The length, or -1.
    int WriteData(std::span<const std::uint8_t> data);
    // An IDataRecorder::Result.
    int Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture = nullptr,
              const AudioDecodeOutput* sound = nullptr);
    // Whether it is to be written when it has been decoded.
    bool NeedsPicture(const SP_FRAME_INFO& frame);
    // A frame came that can't be written.
    void Miss();
    // A key frame of a pushed stream, whether it is recorded or not. Bytes from the middle of a stream that
    // lacks something may need what stands before it.
    void NoteKeyFrame(const SP_FRAME_INFO& key);

private:
    class Lock;
    class Recording;

    std::vector<std::uint8_t> LeadIn() const;

    std::mutex mutex_;  // guards what follows but the two atomics, up to the next one
    std::atomic<std::thread::id> holder_;
    std::atomic<RecordInput> input_ = RecordInput::Nothing;

    std::unique_ptr<Recording> recording_;
    std::int64_t segmentSize_ = 0;  // of those to come; 0: they aren't cut
    int segment_ = 0;               // goes on from recording to recording: none overwrites another

    mutable std::mutex leadInMutex_;    // never waits for a listener
    std::vector<std::uint8_t> leadIn_;  // of the last key frame
};

}  // namespace qzplay
