#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <string>

#include "qzplay/Src/MediaTool/RecordFile.h"

namespace qzplay {

// Keeps the last seconds of a stream at hand, so that a recording holds what was before its start. They lie
// in a ring of files with one group of pictures each, which are gone with the object.
//
// Frames come on the thread of a source, all else from exported functions. Results are theirs.
class CPreRecord {
public:
    explicit CPreRecord(int port) : port_(port) {}
    ~CPreRecord() { Clear(); }
    CPreRecord(const CPreRecord&) = delete;
    CPreRecord& operator=(const CPreRecord&) = delete;

    // Recorders begin a group every two seconds or more often.
    int Keep(int seconds, const std::string& folder);
    // Writes what is kept, then all that comes.
    int Begin(const std::string& path);
    // Nothing more is kept either.
    int End();

    bool IsActive() const { return isActive_; }
    void Write(const SP_FRAME_INFO& frame);

private:
    struct Group {
        platform::File file;
        std::string path;
        std::int64_t size = 0;
        bool isWhole = true;
    };

    void Clear();
    void WriteGroup(Group& group);

    const int port_;
    std::atomic<bool> isActive_ = false;

    std::mutex mutex_;  // guards all below
    std::deque<Group> groups_;
    int newest_ = -1;
    CRecordFile output_;
    bool isRecording_ = false;
    bool hasKey_ = false;
    bool isWhole_ = true;
};

}  // namespace qzplay
