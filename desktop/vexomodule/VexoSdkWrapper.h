#pragma once

#include <cstdint>
#include <string>

#include "infra/Records/DiskRecord.h"

// A stream that is pushed through the play library for the sake of what comes out, not to be watched.

namespace VEXO_MODULE {

// What StopAVIConvert answers.
enum AVI_RESULT : int {
    AVI_WRITTEN = 1,       // all that was pushed is in the file
    AVI_INCOMPLETE = 2,    // the same, but for frames that are missing, damaged or can't be decrypted
    AVI_NOT_WRITTEN = -2,  // the file can't be written
    AVI_NO_PICTURE = -3,
};

class IAVIConvertListener {
public:
    virtual ~IAVIConvertListener() = default;
    // Both come on a thread of the play library. Times are those of the pictures, in seconds since 1970; 0:
    // nobody knows. The end is behind the last one.
    virtual void OnFirstFile(std::uint32_t /*start*/) {}
    // The pictures have another size or rate, or were recorded behind a long pause, which the file can't
    // follow. The name of the next one; empty: stop here.
    virtual std::string OnNextFile(std::uint32_t /*end*/, std::uint32_t /*start*/) { return {}; }
};

// What a check says of a frame, see VEXO_WATERMARK_… of the play library.
enum WATERMARK_RESULT : int {
    WATERMARK_UNREADABLE = -3,  // it stood where a disk couldn't be read
    WATERMARK_NO_VALUE = -2,    // nobody can say: it has no check value
    WATERMARK_BESIDE = -1,      // neither picture nor sound, and without a check value
    WATERMARK_UNKNOWN = 0,      // can't be checked, or is cut off where the record begins or ends
    WATERMARK_SOUND = 1,
    WATERMARK_MARK_CHANGED = 2,
    WATERMARK_DATA_CHANGED = 3,
    WATERMARK_FRAMES_LOST = 4,  // before this one
    WATERMARK_HEAD_LOST = 6,
    WATERMARK_ENCRYPTED = 7,  // sound, but can't be decrypted
};

class IWatermarkCheckListener {
public:
    virtual ~IWatermarkCheckListener() = default;
    // Every frame, on a thread of the play library. Of kind 0 are texts, in UTF-8, that mark the record; they
    // hold during the call.
    virtual void OnWatermarkCheckInfo(const std::uint8_t* data, int length, _QZTIME time, int kind,
                                      WATERMARK_RESULT result) = 0;
};

// Results are 1 or 0 unless something else is said. One thread at a time.
class CVexoSdkWrapper {
public:
    virtual ~CVexoSdkWrapper() = default;

    virtual void SetAVIConvertListener(IAVIConvertListener* listener) = 0;
    virtual void SetWatermarkListener(IWatermarkCheckListener* listener) = 0;
    virtual int SetStreamOpenMode(int mode) = 0;
    virtual int OpenStream(int bufferSize) = 0;
    virtual int Play() = 0;  // as fast as possible, without a window
    virtual int StartAVIConvert(const std::string& path) = 0;
    // The same for other formats, a VEXO_RECORD_…: what the first file can't follow is missing.
    virtual int StartDataRecord(const std::string& path, int recordType) = 0;
    virtual AVI_RESULT StopAVIConvert() = 0;
    // From now on all that is pushed is checked for the watermark listener, and not played.
    virtual int EnableWaterMarkCallBackEx() = 0;
    // 1 taken, 0 give it again later, -1 the stream can't go on.
    virtual int InputData(const void* data, int length) = 0;
    // Nothing follows what was pushed: without that its last frame may never come out.
    virtual int EndStream() = 0;
    virtual bool HasEnded() const = 0;  // all of it came out
    virtual int GetSourceBufferRemain() = 0;
    virtual int GetBufferValue(int kind) = 0;
    virtual int Stop() = 0;
    virtual int CloseStream() = 0;
};

}  // namespace VEXO_MODULE
