#pragma once

#include <string>

// A stream that is pushed through the play library for the sake of what comes out, not to be watched.

namespace VEXO_MODULE {

// What StopAVIConvert answers.
enum AVI_RESULT : int {
    AVI_WRITTEN = 1,       // all that was pushed is in the file
    AVI_NOT_WRITTEN = -2,  // the file can't be written, or some of it is missing
    AVI_NO_PICTURE = -3,
};

class IAVIConvertListener {
public:
    virtual ~IAVIConvertListener() = default;
    // The picture has another size, which the file can't follow. The name of the next one; empty: stop here.
    // Comes on a thread of the play library.
    virtual std::string OnNextFile() { return {}; }
};

// Results are 1 or 0 unless something else is said. One thread at a time.
class CVexoSdkWrapper {
public:
    virtual ~CVexoSdkWrapper() = default;

    virtual void SetAVIConvertListener(IAVIConvertListener* listener) = 0;
    virtual int SetStreamOpenMode(int mode) = 0;
    virtual int OpenStream(int bufferSize) = 0;
    virtual int Play() = 0;  // as fast as possible, without a window
    virtual int StartAVIConvert(const std::string& path) = 0;
    virtual AVI_RESULT StopAVIConvert() = 0;
    // 1 taken, 0 give it again later, -1 the stream can't go on.
    virtual int InputData(const void* data, int length) = 0;
    virtual int GetSourceBufferRemain() = 0;
    virtual int GetBufferValue(int kind) = 0;
    virtual int Stop() = 0;
    virtual int CloseStream() = 0;
};

}  // namespace VEXO_MODULE
