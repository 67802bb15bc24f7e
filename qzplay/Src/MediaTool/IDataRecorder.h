#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/Picture.h"
#include "infra/Records/Sound.h"

namespace qzplay {

// What a port can be recorded as, by the numbers that callers give.
namespace RecordType {
enum : int {
    None = -1,
    Stream = 0,  // every byte as it came
    AVI = 1,
    ASF = 2,
    Frames = 3,      // as Stream, in files of 1760 MiB, each of which begins with a key frame
    AVIEncoded = 4,  // every picture in MPEG-4, perhaps of another size
    MP4 = 5,
    MP4Encoded = 6,
    MP4Split = 7,  // each frame in a box of its own
    MP4SplitEncoded = 8,
    TS = 9,
    PS = 10,
    ZAVEncoded = 11,
    ZAV = 12,
};
}

// Of encoded pictures. 0: they keep theirs.
struct PictureSize {
    int width = 0;
    int height = 0;
};

// Hears of all that is written to a file.
class IWrittenData {
public:
    virtual ~IWrittenData() = default;
    virtual void OnDataWritten(const std::uint8_t* data, int length, std::int64_t position) = 0;
};

// What a recording tells whoever started it. Calls come under the recorder's lock.
class IRecordEventListener : public IWrittenData {
public:
    // The stream has changed from this key frame on: the size of its pictures, or their codec where the file
    // has one for all. The name of the file to go on in; an empty one: nothing more is recorded. Without an
    // answer the same file goes on.
    virtual std::optional<std::string> OnFrameRateChange() = 0;
    virtual std::optional<std::string> OnPictureSizeChange() = 0;
    // The recorder's clock jumps here: it paused, or was set. Files that know no dates can't tell that.
    virtual std::optional<std::string> OnTimeJump() { return std::nullopt; }

    // A file is complete and closed.
    virtual void OnFileDone(const std::string& path, std::int64_t size) = 0;
};

// Puts frames into a CRecordFile in one format. Made for each file anew.
class IDataRecorder {
public:
    // What became of a frame.
    enum Result : int { Lost = -1, LeftOut = 0, Written = 1 };

    virtual ~IDataRecorder() = default;
    // Whatever the format has before the first frame and behind the last one. False when it isn't in the
    // file.
    virtual bool Begin() { return true; }
    virtual bool End() { return true; }
    // Whether this frame is to be decoded: it is written when its picture is there.
    virtual bool NeedsPicture(const SP_FRAME_INFO& /*frame*/) { return false; }
    // Whether pictures can go on in this file from here, as far as their codec decides.
    virtual bool Holds(const SP_FRAME_INFO& /*key*/) const { return true; }
    // `sound` is what the frame sounds like, perhaps nothing; null when there is no codec for it.
    virtual Result Write(const SP_FRAME_INFO& frame, const VideoDecodeOutput* picture,
                         const AudioDecodeOutput* sound) = 0;

    // Bytes of frames that were written and aren't in the file yet.
    virtual std::int64_t WaitingBytes() const { return 0; }

    // Where a recording goes on in another file, sound can still come of the time before that begins. The
    // file before gets it, as long as it may come; null: it's complete.
    virtual void SetBefore(IDataRecorder* /*before*/) {}
    virtual bool NeedsBefore() const { return false; }
};

}  // namespace qzplay
