#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <thread>
#include <vector>

#include "qzplay/Src/Common/EndThread.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/FileSource/FileAccessor.h"
#include "qzplay/Src/FileSource/FileParser.h"
#include "qzplay/Src/FileSource/FrameQueue.h"
#include "qzplay/Src/FileSource/FrameReader.h"
#include "qzplay/Src/FileSource/IKWDataCallback.h"
#include "qzplay/Src/FileSource/IKWFileSourceListener.h"
#include "qzplay/Src/FileSource/IndexData.h"
#include "qzplay/Src/FileSource/RawAudioManager.h"

namespace qzplay {

// The source of a port that plays a file, a record on a recorder disk or a file on a storage server.
//
//   SetSourcePath, Open     the index is there, or is built in the background
//   Start … Stop            a thread of its own delivers the frames, from the beginning
//   Close                   as new, but for the keys
//
// These, and what sets an index, come from one thread at a time. Seeks and questions may come from any: a
// seek returns at once, the read thread carries it out, and the newest one counts. Where the index doesn't
// reach yet, frames pause until it does.
class CFileStreamSource : private IFileParserListener, private IFileIndexListener {
public:
    CFileStreamSource(IKWDataCallback& data, IKWFileSourceListener& listener);
    CFileStreamSource(const CFileStreamSource&) = delete;
    CFileStreamSource& operator=(const CFileStreamSource&) = delete;
    ~CFileStreamSource() override { Close(); }

    // 1, or 0 for a file that can't be read or is empty.
    int SetSourcePath(const char* path);
    const std::string& SourcePath() const { return path_; }
    // 1; 0 or -1 when it failed.
    int Open();
    // 1, or -1 when it is started already or can't be.
    int Start();
    // Waits for the frame that is being delivered: whoever holds that up has to let it go first. 0, or -1
    // when it wasn't started.
    int Stop();
    int Close();
    // Whether Stop, or with `closes` Close, would wait for the calling thread itself: it is inside a call of
    // this source's.
    bool WaitsForThisThread(bool closes) const;

    // Takes an index that GetIndexData gave for this file; before Open. Nothing is searched then, unless the
    // file has changed. 1, or 0 and a last error.
    int SetIndexData(const void* data, int length);
    // Without a buffer `length` becomes the size that it takes. 1, or 0 and a last error.
    int GetIndexData(void* data, int* length) const;
    // The same without the room that entries keep free: a tenth of the size.
    int GetShortIndexData(void* data, int* length) const;
    // The same for the key frames alone, 40 bytes each: position (8), frame length, number, seconds since
    // 1970 (4 each), zeros. No last error.
    int GetKeyFrameList(void* data, int* length) const;

    int IsIndexReady() const { return indexReady_; }
    bool IsSoundOnly() const { return sound_.IsActive(indexReady_); }
    // Pictures. -1 and a last error as long as the index isn't ready.
    int GetTotalFrames() const;
    bool Reorders() const { return queue_.Reorders(); }
    int GetFrameCount() const { return queue_.FrameCount(); }  // found so far
    // Seconds as IKWFileSourceListener::OnFileTime has them. 0 while they are unknown.
    int GetFileTime(std::uint32_t* start, std::uint32_t* end) const;
    // The first and the last second that the recorder's clock has shown. Where it was set back inside the
    // file, these aren't those of its ends.
    int GetShownTimes(std::uint32_t* first, std::uint32_t* last) const;
    // SeekKind::AbsTime of a picture, -1 being the last one; 0 while it is unknown.
    std::uint32_t GetFrameDate(int number) const;
    int GetFileTimeMs() const;
    std::int64_t GetFileSize() const { return header_.size; }

    // The picture that was sought comes as FrameMode::Target.
    int SeekByFrame(int number);
    // To a picture that was delivered, or with `before` the one in front of it in the file.
    int SeekToPicture(const FrameNode& picture, bool before = false);
    int SeekByTime(int milliseconds);
    int SeekByAbsTime(const LocalDateTime& time);  // 0, the others 1
    int SeekShownAt(std::uint32_t absoluteTime);   // as CFrameReader has it
    int SeekByFilePosition(std::int64_t position);
    int SetPlayPos(float fraction);                     // -1 when nothing is open
    int SetPlayPosByFileOffset(std::int64_t position);  // 0 behind the end of the file
    // Turns round at this frame. An index that a recorder wrote knows groups of pictures alone:
    // `streamNumber`, the frame's number in the stream, then tells where in the group; -1 without. 1, or -1
    // and a last error when that is the direction already.
    int SetDirection(int direction, int frame, int streamNumber);
    // Plays a part of the file; all of it, too, tells its progress. 0 without an index, or when nothing lies
    // in the part.
    int SetPlayRange(const FilePart& part);
    // Whether that would go elsewhere.
    bool IsPart(const FilePart& part) const {
        return !part.isAll() && indexReady_ && queue_.HasPictures(part);
    }
    // The seek to its beginning.
    int SeekToPart(const FilePart& part);
    // The part between two seconds of those that callers are told for the file: its dates, or 0 and its
    // length.
    FilePart PartOf(std::uint32_t from, std::uint32_t to) const;
    // Whether the file has pictures from that AbsTime, or from before and behind it.
    bool Covers(std::uint32_t absoluteTime) const { return queue_.Covers(absoluteTime); }
    // Whether the camera had a picture at that AbsTime that still counted then. 0 and a last error as long as
    // the index doesn't tell.
    int HasPictureAt(std::uint32_t absoluteTime) const;

    // The number of the picture that is shown at this time; -1 when there is none.
    int GetFrameAt(int milliseconds) const;
    // Whether there are no pictures then, but sound.
    bool HasSoundAlone(int milliseconds) const;
    // The same picture with the number and the time that it has in the index. They can differ from those with
    // which it was delivered before the index had come so far.
    FrameNode Counted(FrameNode picture) const;
    // The key frame from which a picture decodes, or the one after it. By Frame or Time; by AbsTime.
    bool GetKeyFramePos(int value, int kind, FrameNode* frame) const;
    bool GetNextKeyFramePos(int value, int kind, FrameNode* frame) const;
    bool GetKeyFramePosByAbsTime(std::uint32_t time, FrameNode* frame) const;
    bool GetNextKeyFramePosByAbsTime(std::uint32_t time, FrameNode* frame) const;

    // When a file without dates began: its frames then have some. For the next Open; 0 is unknown.
    void SetFirstDate(std::uint32_t date) { parser_.SetFirstDate(date); }

    // As CKeyRing has them; they hold beyond Close. Always 0.
    int SetDecryptKey(const void* key, int length);
    int SetKeyRecord(int type, const SP_KEY_BLOCK* record, int size);

    // Reads every frame of the index for the listener, on a thread of its own. The listener may stop that.
    int StartFrameDetect();
    int StopFrameDetect();

private:
    // These run on the parser's threads.
    void OnIndexEntry(const FrameNode& entry) override;
    void OnIndexFinished() override;
    void OnIndexFailed() override;
    void OnFileTime(std::uint32_t start, std::uint32_t end) override;
    void OnIndexProgress(int percent) override;

    // While a record is opened.
    void OnIndexDataInfo(const std::uint8_t* data, std::uint32_t length, std::uint64_t fileSize) override;
    bool CanBeginAt(std::int64_t position);
    bool IsDetecting() const { return thisThread == &detector_; }
    bool IsTelling() const { return thisThread == &teller_; }

    void Fill(const std::vector<FrameIndex>& entries);
    bool CanUseImportedIndex();
    int UseImportedIndex();
    int BuildIndex(std::int64_t resume);
    int WriteIndexData(void* data, int* length, std::size_t entrySize) const;
    void SetFileTime(std::uint32_t start, std::uint32_t end) { fileTime_ = std::uint64_t{start} << 32 | end; }
    void DetectFrames(const std::stop_token& stop);

    IKWFileSourceListener& listener_;

    // Only the owner's thread changes these, while nothing runs.
    std::string path_;
    FileHeader header_;
    struct {
        FileHeader header;
        int streamType = 0;
        std::int64_t end = 0;  // of an index that isn't complete
    } imported_;

    std::atomic<bool> indexReady_ = false;
    std::atomic<int> streamType_ = 0;
    std::atomic<std::uint64_t> fileTime_ = 0;  // start and end in one
    int lastProgress_ = -1;                    // of the indexing thread

    CFileAccessor file_;
    // By SetSourcePath. It stays open until the file is: readers of a record share what its disk couldn't
    // read, and each try takes seconds.
    CFileAccessor examined_;
    CFrameQueue queue_;
    CRawAudioManager sound_;
    CFileParser parser_;
    CFrameReader reader_;
    std::jthread detector_;
    std::jthread teller_;  // of an index that was at hand
};

}  // namespace qzplay
