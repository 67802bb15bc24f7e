#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <thread>

#include "qzplay/Src/MediaTool/RecordFile.h"

namespace qzplay {

// What a recorder wants to be fed with.
enum class RecordInput {
    Nothing,
    Bytes,    // of the stream: WriteData
    Frames,   // as they stand in the stream
    Payloads  // decrypted, and with the sound that they make
};

// The recordings of a port: one at a time, in one file or in several.
//
// Frames come on the threads of a source, all else from exported functions. What the recorder has to tell,
// the listener hears under its lock and on either of them: from there only Input and IsCalling may be called.
class CRecorder {
public:
    explicit CRecorder(IRecordEventListener& listener) : file_(&listener), listener_(listener) {}
    ~CRecorder() { Close(); }
    CRecorder(const CRecorder&) = delete;
    CRecorder& operator=(const CRecorder&) = delete;

    // Of all recordings that begin from now on; the next file begins with the first key frame beyond it.
    // 0 while something is recorded.
    int SetSegmentSize(unsigned megabytes);
    // Ends what was recorded before. 1, or 0 and a last error. `source` is the file that is recorded, if it
    // is one: nothing is written over it.
    int Open(int recordType, const std::string& path, const std::string& source = {}, PictureSize size = {});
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

private:
    struct Format {
        int width = 0;
        int height = 0;
        int frameRate = 0;
        bool operator==(const Format&) const = default;
    };
    class Lock;

    RecordInput InputOf(int recordType) const;
    std::unique_ptr<IDataRecorder> CreateRecorder(int recordType);
    bool BeginFile(const std::string& path);
    void EndFile();
    bool FollowStream(const SP_FRAME_INFO& key);
    std::string SegmentName();

    std::mutex mutex_;  // guards all below but the two atomics
    std::atomic<std::thread::id> holder_;
    std::atomic<RecordInput> input_ = RecordInput::Nothing;

    CRecordFile file_;
    IRecordEventListener& listener_;
    std::unique_ptr<IDataRecorder> recorder_;
    int type_ = RecordType::None;
    std::string path_, source_;
    PictureSize size_;
    Format format_;
    std::int64_t chosenSize_ = 0;   // of segments; 0: there are none
    std::int64_t segmentSize_ = 0;  // in this recording
    int segment_ = 0;               // goes on from recording to recording: none overwrites another
    bool isWhole_ = false;          // every frame could be recorded
    bool isStored_ = false;         // the files took all that they were given
    bool isEmpty_ = true;
};

}  // namespace qzplay
