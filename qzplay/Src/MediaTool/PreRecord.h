#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <string>

#include "qzplay/Src/MediaTool/RecordFile.h"

namespace qzplay {

// Keeps the last seconds of a stream at hand, so that a recording holds what was before its start. They lie
// in files without a name, which are gone with the object.
//
// Frames come on the thread of a source, all else from exported functions. Results are theirs.
class CPreRecord {
public:
    CPreRecord() = default;
    CPreRecord(const CPreRecord&) = delete;
    CPreRecord& operator=(const CPreRecord&) = delete;

    // Two minutes at most.
    int Keep(int seconds, const std::string& folder);
    // Writes what is kept, from a key frame on, then all that comes.
    int Begin(const std::string& path);
    // Nothing more is kept either.
    int End();

    bool IsActive() const { return isActive_; }
    void Write(const SP_FRAME_INFO& frame);

private:
    // Whole groups of pictures.
    struct Part {
        platform::File file;
        std::int64_t leadIn = 0;  // bytes in front, for a recording that begins here
        std::int64_t begin = 0;   // of its pictures, in the time of now_
        std::int64_t size = 0;
        bool isWhole = true;
    };

    void Clear();
    void Advance(const SP_FRAME_INFO& picture);
    void Store(const SP_FRAME_INFO& frame);
    bool Copy(Part& part, std::int64_t from);
    bool Put(std::span<const std::uint8_t> bytes);

    std::atomic<bool> isActive_ = false;

    std::mutex mutex_;  // guards all below
    std::string folder_;
    std::int64_t wanted_ = 0;  // ms
    std::int64_t now_ = 0;     // ms that pictures have taken
    std::uint32_t stamp_ = 0;  // of the last one
    std::deque<Part> parts_;
    CRecordFile output_;
    bool isRecording_ = false;
    bool hasKey_ = false;
    bool isWhole_ = true;
};

}  // namespace qzplay
