#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "desktop/base/FisheyeEptzParam.h"
#include "desktop/base/FisheyeSubwinRegion.h"
#include "platform/surface.h"

// Players, as the program sees them. One object plays one record or stream for one window; groups keep
// several in step. What stands behind them is the play library, which nobody outside this folder knows.

namespace VEXO_MODULE {

// Where the recorder was, as it writes it beside the video. It travels by value.
struct VideoGPS {
    std::int32_t first;
    std::int32_t longitude;  // in 1/3,600,000 degree
    std::int32_t latitude;
    std::int32_t rest[29];

    bool IsUsable() const { return longitude != 0 && latitude != 0; }
};
static_assert(sizeof(VideoGPS) == 128);

struct FRAME_POS {
    std::int64_t position;  // from the beginning of the record
    std::int32_t length;
    std::int32_t number;
    std::int32_t time;  // ms after the first frame
    bool isLast;
};

struct FRAME_STATE {
    int number;
    int width;
    int height;
    int frameRate;
};

// What is left of a record when it has ended.
enum RECORD_STATE : int {
    RECORD_WHOLE,
    RECORD_INCOMPLETE,  // some of it is missing or can't be read
    RECORD_GONE,        // with its disk
};

enum PM_IMAGE_TYPE : int { PM_IMAGE_BMP = 0, PM_IMAGE_JPEG = 1 };

struct SNAPSHOT {
    std::vector<std::uint8_t> file{};  // what a file of this type holds; empty when there is no picture
    std::uint32_t time = 0;            // when it was recorded; 0: nobody knows
};

// Where a fisheye camera hangs, and which of its flat views are shown: 1 is the round picture itself.
enum FISHEYE_MOUNTMODE : int { FISHEYE_MOUNT_TOP = 1, FISHEYE_MOUNT_SIDE = 2, FISHEYE_MOUNT_FLOOR = 3 };
enum FISHEYE_CALIBRATMODE : int { FISHEYE_CALIBRAT_ROUND = 1 };

constexpr int kNoPort = 512;  // what a player without a port answers when asked for it

// What happens in a player. The calls come on its threads, some of them while Open, Play or a seek has not
// returned yet. What they pass is valid until they return. Only questions to the player are allowed inside.
class IVexoModuleListener {
public:
    virtual ~IVexoModuleListener() = default;

    // A picture is shown: copy it, and return.
    virtual void DDrawRenderFE(const platform::Pixels& /*picture*/) {}
    // A piece of sound is heard. Some records have no pictures.
    virtual void OnSound() {}
    // When the record begins and ends.
    virtual void OnFileTimeDone(std::uint32_t /*start*/, std::uint32_t /*end*/) {}
    virtual void OnFileRefFinished(int /*indexCreated*/) {}
    virtual void OnFileEnd() {}
    // A frame could not be decrypted.
    virtual void OnDemuxDec() {}
    virtual void OnGPSInfo(const VideoGPS& /*gps*/) {}
    // Comes once for a record of a fisheye camera.
    virtual void OnFishEyeStart() {}
    // Where the flat views stand in its picture, which has that size.
    virtual void OnGetFeRegion(std::vector<FISHEYE_SUBWIN_REGION> /*regions*/, int /*width*/,
                               int /*height*/) {}
};

// Results are 1 or 0 unless something else is said. Times are those of CKWDateTime, in seconds; paths are
// UTF-8. One thread at a time controls a player. Stopping, closing and seeking wait for callbacks that run.
class CVexoModule {
public:
    virtual ~CVexoModule() = default;  // closes

    virtual int Open(const std::string& path) = 0;
    virtual int Close() = 0;
    // Plays for the listener alone: the program draws by itself.
    virtual int Play() = 0;
    virtual int Stop() = 0;
    virtual int Pause() = 0;
    virtual int Resume() = 0;
    virtual int PlayForward() = 0;
    virtual int PlayBackward() = 0;
    // Leaves out all others: who plays fast on a slow computer keeps to the speed so.
    virtual int ShowKeyFramesOnly(int on) = 0;
    virtual int SetSpeed(float speed) = 0;
    // Pause, and return when the neighbouring picture has been shown.
    virtual int StepForward() = 0;
    virtual int StepBackward() = 0;
    // To the picture that the camera had then; behind a pause of the recording where it had none.
    virtual int Seek(std::uint32_t time) = 0;
    virtual int SeekPart(float position) = 0;  // from 0 to 1

    virtual int OpenStream(int bufferSize) = 0;
    virtual int CloseStream() = 0;
    virtual int SetStreamOpenMode(int mode) = 0;
    virtual int InputData(const void* data, int length) = 0;
    virtual int GetBufferValue(int kind) = 0;
    virtual int ResetBuffer(int kind) = 0;
    virtual int GetSourceBufferRemain() = 0;

    // An encrypted record's; an empty one changes nothing.
    virtual int SetPassword(const std::string& password) = 0;

    // These can be asked on every thread. Times are 0 where there is none yet.
    // Whether what was sought last is still to come. The listener gets it when that is over.
    virtual int IsSeeking() = 0;
    virtual std::uint32_t GetCurrentPlayTime() = 0;
    virtual std::uint32_t GetFileStartTime() = 0;
    virtual std::uint32_t GetFileEndTime() = 0;
    // Whether the camera had a picture at that time: one counts until the next is due. -1: nobody knows yet.
    virtual int HasPictureAt(std::uint32_t time) = 0;
    // How fast it could show all pictures on this computer, whoever holds it back. 0 while nobody knows.
    virtual float GetPossibleSpeed() = 0;
    // How many seconds the picture stands for. 0 where others follow it at once.
    virtual std::uint32_t GetPictureLength() = 0;
    virtual int GetFileLengthOfTime() = 0;  // seconds
    virtual int GetFilePlayedTime() = 0;    // seconds
    virtual int QueryInfo(FRAME_STATE* state) = 0;
    virtual int GetPlayPort() = 0;  // kNoPort while nothing is open
    virtual int IsOpened() = 0;
    virtual int IsPlaying() = 0;
    virtual int IsPaused() = 0;

    // The index of a record. It can have 100 MB. An index that failed counts as finished.
    virtual int IsRefFin() = 0;
    virtual std::vector<std::uint8_t> GetRefValue() = 0;  // on every thread; empty until it is there
    virtual int SetRefValue(const std::vector<std::uint8_t>& index) = 0;  // before Open
    virtual int GetKeyFramePos(int time, FRAME_POS* position) = 0;        // ms after the first frame
    virtual int GetNextKeyFramePos(int time, FRAME_POS* position) = 0;
    virtual int GetKeyFramePosByAbsTime(std::uint32_t time, FRAME_POS* position) = 0;
    virtual int GetNextKeyFramePosByAbsTime(std::uint32_t time, FRAME_POS* position) = 0;

    // Players are silent until they are told to be heard; several can be.
    virtual int OpenAudio() = 0;
    virtual int CloseAudio() = 0;
    virtual int AdjustWaveAudio(int volume) = 0;  // 0 silent, 50 as recorded, 100 twice as loud

    // Lines of the video analysis over the picture, by the bits of the setting ShowTrace.
    virtual int OpenIVSTrack(int kinds) = 0;
    virtual int CloseIVSTrack() = 0;
    // The size is that of the window; 0 when it stays. Nothing changes, and the answer is 1, where the record
    // isn't one of a fisheye camera.
    virtual int SetFisheyeParameter(FISHEYE_MOUNTMODE mount, FISHEYE_CALIBRATMODE mode, int width,
                                    int height) = 0;
    virtual int SetFisheyeEptzParam(const FISHEYE_EPTZPARAM& param) = 0;

    // What can be had of the record. OnFileEnd comes when that is known; before, this looks, and takes a
    // while.
    virtual RECORD_STATE CheckRecord() = 0;

    // The picture that was shown last.
    virtual SNAPSHOT CatchPicture(PM_IMAGE_TYPE type) = 0;
};

// Players that run, pause, seek and turn round together. Take a player out before it closes.
class CVexoPlayGroup {
public:
    virtual ~CVexoPlayGroup() = default;

    virtual int GroupPlay_Open() = 0;
    virtual int GroupPlay_Close() = 0;
    virtual int GroupPlay_AddToPlayGroup(CVexoModule& member) = 0;
    virtual int GroupPlay_DelFromPlayGroup(CVexoModule& member) = 0;
    virtual int GroupPlay_Pause() = 0;
    virtual int GroupPlay_Resume() = 0;
    virtual int GroupPlay_PlayForward() = 0;
    virtual int GroupPlay_PlayBackward() = 0;
    virtual int GroupPlay_StepForward() = 0;
    virtual int GroupPlay_StepBackward() = 0;
    virtual int GroupPlay_SetPlaySpeed(float speed) = 0;
    // Also resumes a group that is paused.
    virtual int GroupPlay_Seek(std::uint32_t time) = 0;
    virtual std::uint32_t GroupPlay_QueryGroupPlayingTime() = 0;  // 0: none yet
    // Whether the picture of a member is of that moment. Where its record has none, another one stays. As the
    // question before it can be asked on every thread, but not while the group is closed.
    virtual int GroupPlay_IsAtMoment(CVexoModule& member) = 0;
};

}  // namespace VEXO_MODULE
