#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "desktop/vexomodule/PlayModule.h"

// Stands in for the play module in tests: players that play nothing and disks that hold what the test says.
// Calls succeed unless the test wants otherwise. What a real player would tell by itself the test tells in
// its place, when and as often as it likes:
//
//   module->players.back()->listener.OnFileEnd();
//
// One thread at a time uses it all.

namespace VEXO_MODULE {

struct CStandInPlayModule;

struct CStandInPlayer : CVexoModule {
    CStandInPlayer(CStandInPlayModule& module, IVexoModuleListener& listener);
    ~CStandInPlayer() override;

    CStandInPlayModule& module;
    IVexoModuleListener& listener;

    enum { closed, opened, playing, paused } state = closed;
    std::string path;
    std::uint32_t start = 0;
    std::uint32_t end = 0;
    std::uint32_t time = 0;  // where play is
    bool isSeeking = false;  // and not there yet: until the test says so
    std::function<int(std::uint32_t)> hasPictureAt;
    float speed = 1;
    float possibleSpeed = 0;
    bool keyFramesOnly = false;
    bool forward = true;
    bool heard = false;
    int volume = 50;
    int indexFinished = 1;
    std::vector<std::uint8_t> index;
    std::string password;
    int steps = 0;  // those back count as -1
    RECORD_STATE record = RECORD_WHOLE;
    int tracks = 0;
    std::array<int, 4> fisheye{};  // mount, mode, width and height

    int Open(const std::string& file) override;
    int Close() override;
    int Play() override;
    int Stop() override;
    int Pause() override;
    int Resume() override;
    int PlayForward() override;
    int PlayBackward() override;
    int ShowKeyFramesOnly(int on) override;
    int SetSpeed(float value) override;
    int StepForward() override;
    int StepBackward() override;
    int Seek(std::uint32_t to) override;
    int SeekPart(float position) override;
    int OpenStream(int) override { return Open("stream"); }
    int CloseStream() override { return Close(); }
    int SetStreamOpenMode(int) override { return 1; }
    int InputData(const void*, int) override { return state != closed; }
    int GetBufferValue(int) override { return 0; }
    int ResetBuffer(int) override { return 1; }
    int GetSourceBufferRemain() override { return 0; }
    int SetPassword(const std::string& text) override;
    int IsSeeking() override { return isSeeking; }
    std::uint32_t GetCurrentPlayTime() override { return time; }
    std::uint32_t GetFileStartTime() override { return start; }
    std::uint32_t GetFileEndTime() override { return end; }
    int HasPictureAt(std::uint32_t at) override { return hasPictureAt ? hasPictureAt(at) : 0; }
    float GetPossibleSpeed() override { return possibleSpeed; }
    std::uint32_t GetPictureLength() override { return 0; }
    int GetFileLengthOfTime() override { return static_cast<int>(end - start); }
    int GetFilePlayedTime() override { return static_cast<int>(time - start); }
    int QueryInfo(FRAME_STATE* frame) override;
    int GetPlayPort() override { return state == closed ? kNoPort : 101; }
    int IsOpened() override { return state != closed; }
    int IsPlaying() override { return state == playing; }
    int IsPaused() override { return state == paused; }
    int IsRefFin() override { return indexFinished; }
    std::vector<std::uint8_t> GetRefValue() override { return index; }
    int SetRefValue(const std::vector<std::uint8_t>& value) override;
    int GetKeyFramePos(int, FRAME_POS*) override { return 0; }
    int GetNextKeyFramePos(int, FRAME_POS*) override { return 0; }
    int GetKeyFramePosByAbsTime(std::uint32_t, FRAME_POS*) override { return 0; }
    int GetNextKeyFramePosByAbsTime(std::uint32_t, FRAME_POS*) override { return 0; }
    int OpenAudio() override;
    int CloseAudio() override;
    int AdjustWaveAudio(int value) override;
    int OpenIVSTrack(int kinds) override { return tracks = kinds; }
    int CloseIVSTrack() override;
    int SetFisheyeEptzParam(const FISHEYE_EPTZPARAM&) override { return 1; }
    int SetFisheyeParameter(FISHEYE_MOUNTMODE mount, FISHEYE_CALIBRATMODE mode, int width,
                            int height) override;
    RECORD_STATE CheckRecord() override { return record; }
    SNAPSHOT CatchPicture(PM_IMAGE_TYPE type) override;
};

// Members are kept, and told nothing.
struct CStandInPlayGroup : CVexoPlayGroup {
    std::vector<CVexoModule*> members;
    bool open = false;
    bool running = false;
    bool forward = true;
    float speed = 1;
    std::uint32_t time = 0;

    int GroupPlay_Open() override { return open = true; }
    int GroupPlay_Close() override;
    int GroupPlay_AddToPlayGroup(CVexoModule& member) override;
    int GroupPlay_DelFromPlayGroup(CVexoModule& member) override;
    int GroupPlay_Pause() override;
    int GroupPlay_Resume() override { return running = true; }
    int GroupPlay_PlayForward() override { return forward = true; }
    int GroupPlay_PlayBackward() override;
    int GroupPlay_StepForward() override { return 1; }
    int GroupPlay_StepBackward() override { return 1; }
    int GroupPlay_SetPlaySpeed(float value) override;
    int GroupPlay_Seek(std::uint32_t to) override;
    std::uint32_t GroupPlay_QueryGroupPlayingTime() override { return time; }
    int GroupPlay_IsAtMoment(CVexoModule& member) override {
        const std::uint32_t shown = member.GetCurrentPlayTime();
        return time == 0 || shown == 0 || shown == time || shown == time + 1;
    }
};

struct CStandInFileSystem : CFileSystemModule {
    CStandInFileSystem(CStandInPlayModule& module, IFileSystemModuleListener& listener);
    ~CStandInFileSystem() override;

    CStandInPlayModule& module;
    IFileSystemModuleListener& listener;

    int exportIndex = -1;  // of the one that runs
    std::string source;
    std::string destination;
    std::uint32_t start = 0;
    std::uint32_t end = 0;
    std::vector<std::uint8_t> refValue;

    EXTERN_DISKS InitDisk() override;
    std::optional<EXTERN_DISK> FileListSearch(int disk, std::vector<_FILE_INFO>* records) override;
    int FormatDisk(int disk) override;
    int RecordDownloadStartEx(int index, const std::string& from, const std::string& to, std::uint32_t first,
                              std::uint32_t last, int format, const std::vector<std::uint8_t>& ref,
                              bool mayReplace) override;
    int DoDownload() override { return exportIndex >= 0; }
    int RecordDownloadStop() override;
    int StartPreview(const std::string& path) override;
    int SetTimeOver() override { return 1; }
};

struct CStandInPlayModule : CPlayModule {
    // Those that live, in the order in which they were made.
    std::vector<CStandInPlayer*> players;
    std::vector<CStandInPlayGroup*> groups;  // these also when they are gone: don't look into them then
    std::vector<CStandInFileSystem*> fileSystems;

    // Comes first in every call that can fail, with its name and the path if there is one. False: it fails.
    // It may also wait, as a slow disk does, or tell something while the call runs.
    std::function<bool(const std::string& call, const std::string& path)> permits;

    EXTERN_DISKS disks;
    std::map<int, std::vector<_FILE_INFO>> records;  // by the number of their disk

    bool Permits(const std::string& call, const std::string& path = {}) const {
        return !permits || permits(call, path);
    }

    std::unique_ptr<CVexoModule> CreatePlayer(IVexoModuleListener& listener) override;
    std::unique_ptr<CVexoPlayGroup> CreateGroup() override;
    std::unique_ptr<CFileSystemModule> CreateFileSystem(IFileSystemModuleListener& listener) override;
    // Nothing converts, and no disk file can be read.
    std::unique_ptr<CVexoSdkWrapper> CreateSdkWrapper() override { return nullptr; }
    std::shared_ptr<qzplay::IFileImpl> CreateFileReader() override { return nullptr; }
};

}  // namespace VEXO_MODULE
