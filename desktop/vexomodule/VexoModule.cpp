/*
 * Drives one port of the play library for one record or stream, and turns the library's callbacks
 * into calls of the listener. Settings or opening reserve the port; Prepare resets the state and
 * sets the callbacks before anything is opened. The controlling thread moves the phase between
 * closed, opened, playing and paused, while the library's threads note times, index and what was
 * shown in the same atomic state. When a file ends, endCheck_ looks at what is left of it, and the
 * listener hears of the end after that.
 */
#include "desktop/vexomodule/VexoModule.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <system_error>

#include "desktop/base/KWDateTime.h"
#include "desktop/vexomodule/BrokenOff.h"
#include "desktop/vexomodule/ClockSpan.h"
#include "desktop/vexomodule/Creators.h"
#include "desktop/vexomodule/EndCheck.h"
#include "desktop/vexomodule/FisheyeViews.h"
#include "desktop/vexomodule/LibraryTime.h"
#include "desktop/vexomodule/RecordExport.h"
#include "desktop/vexomodule/ToldSpan.h"
#include "platform/file.h"
#include "qzplay/include/FileReader.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {
namespace {

namespace fs = std::filesystem;

constexpr std::uintptr_t kNoWindowInTime = ~std::uintptr_t{0};  // the other way to play without one hurries
constexpr int kByTime = 2;                                      // ms, for the queries of key frames

// A folder of this program alone for a file that nobody keeps: in memory, where there is such a place.
class CPassingFolder {
public:
    CPassingFolder() {
        std::error_code error;
        for (const fs::path& base : {fs::path("/dev/shm"), fs::temp_directory_path(error)}) {
            // mkdtemp writes the name it has chosen over the six X, so path_ itself has to hold
            // the pattern, and each turn sets it anew.
            path_ = base / "vaultine-XXXXXX";
            if (::mkdtemp(path_.data())) return;
        }
        // An empty path tells CatchPicture that there is no folder, and the destructor that there
        // is nothing to remove.
        path_.clear();
    }
    ~CPassingFolder() {
        std::error_code error;
        if (!path_.empty()) fs::remove_all(path_, error);
    }
    CPassingFolder(const CPassingFolder&) = delete;
    CPassingFolder& operator=(const CPassingFolder&) = delete;

    const std::string& Path() const { return path_; }

private:
    std::string path_;
};

std::vector<std::uint8_t> ReadAll(const std::string& path) {
    platform::File file;
    std::vector<std::uint8_t> bytes;
    if (!file.open(path, platform::Access::read, platform::Disposition::openExisting)) return bytes;
    // A negative size counts as 0; cast as it is, it would ask for an enormous buffer.
    bytes.resize(static_cast<std::size_t>(std::max<std::int64_t>(file.size(), 0)));
    // Cut down to what was really read, which can be less than the size told.
    bytes.resize(file.read(bytes.data(), bytes.size()));
    return bytes;
}

// Written by whoever controls the player, and by the library's threads; read by all.
struct PlayerState {
    enum Phase { closed, opened, playing, paused };
    std::atomic<Phase> phase = closed;
    std::atomic<bool> hasBegun = false;  // something was shown or heard
    std::atomic<bool> hasShown = false;  // a picture
    std::atomic<bool> isLost = false;    // something of the file couldn't be read
    std::atomic<bool> isFisheye = false;
    std::atomic<bool> indexDone = false, indexThere = false;
    // Both are 0 from Prepare until OnFileTimeDone; OnFileRef may correct them once there is an
    // index.
    std::atomic<std::uint32_t> start = 0, end = 0;
    // While key frames alone are shown: the second of the last one, and how many lay between it and the one
    // before.
    std::atomic<bool> keyFramesOnly = false;
    std::atomic<std::uint32_t> keyFrame = 0, keyFrameLength = 0;
};

// As its path tells it, or else at the last midnight.
std::uint32_t GuessStart(const std::string& path) {
    const std::uint32_t start = ToldSpan(path).start;
    return start != 0 ? start : KW_SOFT_BASE::GetTodayStartTime();
}

// Times are those of its first and last pictures. With `isMissing` something of it wasn't shown.
RECORD_STATE LookAtEnd(const std::string& path, const ClockSpan& times, bool isMissing,
                       const std::atomic<bool>& isStopped) {
    // Declared before the record, whose function for making readers uses it, and so destroyed
    // after it.
    const auto records = CreateRecordAccess();
    CRecordBytes record(path, [&] { return records->CreateReader(path); });
    const auto isBrokenOff = [&] {
        return IsBrokenOff(path, *records->CreateReader(path), times, [&] { return isStopped.load(); });
    };
    if (record.Open() && record.HasEnd() && !isMissing && !isBrokenOff()) return RECORD_WHOLE;
    // Once the check is stopped the disk isn't asked any more, and a record not found whole is
    // called incomplete.
    return !isStopped && records->IsDiskGone(path) ? RECORD_GONE : RECORD_INCOMPLETE;
}

// One port of the play library.
class CLibraryPlayer : public CVexoModule {
public:
    explicit CLibraryPlayer(IVexoModuleListener& listener) : listener_(listener) {}
    // Close has to come before the members go: callbacks and the check of the end still use them
    // through the pointer to this object.
    ~CLibraryPlayer() override { Close(); }

    int Open(const std::string& path) override {
        if (!Prepare()) return 0;
        isStream_ = false;
        path_ = path;
        const VEXO_TIME start = LibraryTime(GuessStart(path));
        VEXO_SetFileStart(port_, &start);
        if (!VEXO_OpenFile(port_, path.c_str())) return Refused();
        VEXO_SetPercentCallBack(port_, 0, 0, OnPercent, User());  // needs the size of the file
        // Set after the library has opened the file. Callbacks that come before that still find
        // the player closed, and GetPlayPort tells them kNoPort.
        state_.phase = PlayerState::opened;
        return 1;
    }
    int OpenStream(int bufferSize) override {
        if (!Prepare()) return 0;
        isStream_ = true;
        if (!VEXO_OpenStream(port_, nullptr, 0, bufferSize)) return Refused();
        state_.phase = PlayerState::opened;
        return 1;
    }
    int Close() override {
        // Taken out before the library closes it, so that GetRefValue on another thread notices
        // the change and drops what it has read. A port that was merely reserved is closed here
        // too.
        const int port = port_.exchange(kNoPort);
        state_.phase = PlayerState::closed;
        state_.hasBegun = false;
        if (port == kNoPort) return 0;
        const int result = isStream_ ? VEXO_CloseStream(port) : VEXO_CloseFile(port);
        // After the library has closed the port, because until then OnFileEnd can still begin a
        // check.
        endCheck_.Stop();
        return result;
    }
    int CloseStream() override { return Close(); }

    int Play() override {
        if (!IsOpened() || !VEXO_Play(port_, kNoWindowInTime)) return 0;
        state_.phase = PlayerState::playing;
        return 1;
    }
    int Stop() override {
        if (!IsStarted() || !Leave([this] { return VEXO_Stop(port_); })) return 0;
        state_.phase = PlayerState::opened;
        // GetCurrentPlayTime answers 0 again until the next picture or sound. The times of the
        // file and its index stay, since the file is still open.
        state_.hasBegun = false;
        return 1;
    }
    int Pause() override { return SetPaused(true); }
    int Resume() override { return SetPaused(false); }
    int PlayForward() override { return SetDirection(false); }
    int PlayBackward() override { return SetDirection(true); }
    int SetSpeed(float speed) override { return IsOpened() && VEXO_SetPlaySpeed(port_, speed); }
    int ShowKeyFramesOnly(int on) override {
        constexpr unsigned kAll = 0, kKeyFrames = 2;
        // Cleared before the flag is set, so that the first key frame isn't measured against one
        // of an earlier run.
        state_.keyFrame = state_.keyFrameLength = 0;
        state_.keyFramesOnly = on != 0;
        return IsOpened() && VEXO_EnableLargePicAdjustment(port_, on ? kKeyFrames : kAll);
    }
    int StepForward() override { return Step(VEXO_OneByOne); }
    // Goes through Leave, unlike the step forward: going back leaves the end of the record, so a
    // check of that end is no longer wanted.
    int StepBackward() override {
        return Leave([this] { return Step(VEXO_OneByOneBack); });
    }

    int Seek(std::uint32_t time) override {
        if (!IsOpened()) return 0;
        const VEXO_TIME date = LibraryTime(time);
        return Leave([&] { return VEXO_SetPlayedAbsTime(port_, &date); });
    }
    int SeekPart(float position) override {
        return IsOpened() && Leave([&] { return VEXO_SetPlayPos(port_, position); });
    }

    int SetStreamOpenMode(int mode) override { return ReservePort() && VEXO_SetStreamOpenMode(port_, mode); }
    int InputData(const void* data, int length) override { return VEXO_InputData(port_, data, length); }
    int GetBufferValue(int kind) override { return VEXO_GetBufferValue(port_, kind); }
    int ResetBuffer(int kind) override { return VEXO_ResetBuffer(port_, kind); }
    int GetSourceBufferRemain() override { return VEXO_GetSourceBufferRemain(port_); }

    int SetPassword(const std::string& password) override {
        // Counts as done without reserving a port, so a caller needn't ask first whether there is
        // a password.
        if (password.empty()) return 1;
        return ReservePort() &&
               VEXO_SetSecurityKey(port_, password.data(), static_cast<int>(password.size()));
    }

    int IsSeeking() override { return VEXO_IsSeeking(port_); }
    std::uint32_t GetCurrentPlayTime() override {
        // Before something was shown or heard, and after Stop or Close, the library isn't asked at
        // all.
        if (!state_.hasBegun) return 0;
        VEXO_TIME_STATE shown{};
        VEXO_QueryInfo(port_, VEXO_QUERY_TIME_EX, &shown, sizeof shown, nullptr);
        return FromLibraryTime(shown.time);
    }
    std::uint32_t GetFileStartTime() override { return state_.start; }
    std::uint32_t GetFileEndTime() override { return state_.end; }
    int HasPictureAt(std::uint32_t time) override {
        const VEXO_TIME date = LibraryTime(time);
        if (VEXO_HasPictureAt(port_, &date)) return 1;
        // Only a missing index means that nobody knows yet; other errors count as no picture.
        return VEXO_GetLastErrorEx() == VEXO_ERROR_NO_INDEX ? -1 : 0;
    }
    float GetPossibleSpeed() override { return VEXO_GetPossibleSpeed(port_); }
    std::uint32_t GetPictureLength() override {
        return state_.keyFramesOnly ? state_.keyFrameLength.load() : 0;
    }
    int GetFileLengthOfTime() override { return VEXO_GetFileTime(port_); }
    int GetFilePlayedTime() override { return VEXO_GetPlayedTime(port_); }
    int QueryInfo(FRAME_STATE* state) override {
        *state = {};
        // While the size can't be told the answer is 0, and the whole state stays zero.
        if (!VEXO_GetPictureSize(port_, &state->width, &state->height)) return 0;
        state->frameRate = VEXO_GetCurrentFrameRate(port_);
        return VEXO_QueryInfo(port_, VEXO_QUERY_FRAME_NUMBER, &state->number, sizeof state->number, nullptr);
    }
    // A port that is reserved but not opened, as after SetPassword, isn't given out.
    int GetPlayPort() override { return IsOpened() ? port_.load() : kNoPort; }
    int IsOpened() override { return state_.phase != PlayerState::closed; }
    int IsPlaying() override { return state_.phase == PlayerState::playing; }
    int IsPaused() override { return state_.phase == PlayerState::paused; }

    int IsRefFin() override { return state_.indexDone; }
    std::vector<std::uint8_t> GetRefValue() override {
        // One copy serves both queries and the comparison at the end, since port_ can change on
        // another thread in between.
        const int port = port_;
        int size = 0;
        // The first call, without a buffer, asks for the size alone; the second one fills the
        // buffer.
        if (!state_.indexThere || !VEXO_GetShortRefValue(port, nullptr, &size)) return {};
        std::vector<std::uint8_t> index(static_cast<std::size_t>(size));
        if (!VEXO_GetShortRefValue(port, index.data(), &size)) return {};
        // Who has closed the record meanwhile may have left the port to another one.
        return port == port_ ? index : std::vector<std::uint8_t>();
    }
    int SetRefValue(const std::vector<std::uint8_t>& index) override {
        // Refused once something is open. Prepare keeps a port that is reserved already, so the
        // index set here is still there when Open goes on with it.
        return !IsOpened() && ReservePort() &&
               VEXO_SetRefValue(port_, index.data(), static_cast<int>(index.size()));
    }
    int GetKeyFramePos(int time, FRAME_POS* position) override {
        return FindKeyFrame(position, [=, this](VEXO_FRAME_POSITION* found) {
            return VEXO_GetKeyFramePos(port_, time, kByTime, found);
        });
    }
    int GetNextKeyFramePos(int time, FRAME_POS* position) override {
        // Needed for comparison. If the last key frame lies at position 9000 and the time is
        // behind it, both queries find 9000, and the answer is 0 instead of the same frame again.
        FRAME_POS before{};
        return GetKeyFramePos(time, &before) && FindKeyFrame(position, [=, this](VEXO_FRAME_POSITION* found) {
                   return VEXO_GetNextKeyFramePos(port_, time, kByTime, found) &&
                          found->position != before.position;  // behind the last one it comes again
               });
    }
    int GetKeyFramePosByAbsTime(std::uint32_t time, FRAME_POS* position) override {
        return FindKeyFrame(position, [=, this](VEXO_FRAME_POSITION* found) {
            VEXO_TIME date = LibraryTime(time);
            return VEXO_GetKeyFramePosByAbsTime(port_, &date, found);
        });
    }
    int GetNextKeyFramePosByAbsTime(std::uint32_t time, FRAME_POS* position) override {
        // The same comparison as in GetNextKeyFramePos, by the time of recording.
        FRAME_POS before{};
        return GetKeyFramePosByAbsTime(time, &before) &&
               FindKeyFrame(position, [=, this](VEXO_FRAME_POSITION* found) {
                   VEXO_TIME date = LibraryTime(time);
                   return VEXO_GetNextKeyFramePosByAbsTime(port_, &date, found) &&
                          found->position != before.position;
               });
    }

    // Players that are heard share the loudspeaker.
    int OpenAudio() override { return IsOpened() && VEXO_PlaySoundShare(port_); }
    int CloseAudio() override {
        if (!IsOpened()) return 0;
        // A player that wasn't heard anyway counts as silenced, so closing the sound twice
        // succeeds.
        return VEXO_StopSoundShare(port_) || VEXO_GetLastErrorEx() == VEXO_ERROR_SOUND_NOT_SHARED;
    }
    int AdjustWaveAudio(int volume) override {
        // Maps 0 to -100, 50 to 0 and 100 to 100. A volume of 130 is first cut to 100.
        return VEXO_AdjustWaveAudio(port_, 2 * std::clamp(volume, 0, 100) - 100);
    }

    // The library can't do it yet.
    int OpenIVSTrack(int) override { return 0; }
    int CloseIVSTrack() override { return 0; }

    int SetFisheyeParameter(FISHEYE_MOUNTMODE mount, FISHEYE_CALIBRATMODE mode, int width,
                            int height) override {
        // isFisheye is set by a callback during play, so before OnFishEyeStart a call changes
        // nothing although it answers 1.
        if (!IsOpened() || !state_.isFisheye) return 1;
        VEXO_FISHEYE_PARAM views{};
        views.mainMountMode = mount;
        views.mainCalibrateMode = mode;
        views.output = {width, height};
        // The views are read back after they are set, because the regions for the listener are
        // worked out from what the library answers, not from what was asked for.
        if (!VEXO_StartFisheye(port_) || !VEXO_OptFisheyeParams(port_, VEXO_FISHEYE_SET, &views) ||
            !VEXO_OptFisheyeParams(port_, VEXO_FISHEYE_GET, &views))
            return 0;
        // Kept for SetFisheyeEptzParam, which needs the mode to translate a move. It changes only
        // when the library has taken the new views.
        fisheyeMode_ = mode;
        // Unlike most calls of the listener this one comes on the caller's thread, before the
        // method returns.
        listener_.OnGetFeRegion(FisheyeRegions(views), views.output.width, views.output.height);
        return 1;
    }
    int SetFisheyeEptzParam(const FISHEYE_EPTZPARAM& param) override {
        if (!IsOpened()) return 0;
        const VEXO_FISHEYE_EPTZ move = FisheyeMove(param, fisheyeMode_);
        return VEXO_FisheyeEptzUpdate(port_, &move, 0);
    }

    RECORD_STATE CheckRecord() override {
        // Read once, so that the value tested is also the one returned, even if the check of the
        // end finishes in between.
        const int left = left_;
        // The flag passed as false can't be set by anybody, so this look runs to its end on the
        // caller's thread.
        return left == kNotChecked ? LookAtEnd(path_, Times(), LacksPictures(), false)
                                   : static_cast<RECORD_STATE>(left);
    }

    // The library writes files alone.
    SNAPSHOT CatchPicture(PM_IMAGE_TYPE type) override {
        // Lives until the result has been built: the file is read first, then removed together
        // with its folder.
        const CPassingFolder folder;
        const std::string path = folder.Path() + "/picture";
        VEXO_TIME time{};
        if (!IsOpened() || folder.Path().empty() || !VEXO_CatchDatedPic(port_, path.c_str(), type, &time))
            return {};
        return {ReadAll(path), FromLibraryTime(time)};
    }

private:
    std::intptr_t User() const { return reinterpret_cast<std::intptr_t>(this); }
    static CLibraryPlayer& Of(std::intptr_t user) { return *reinterpret_cast<CLibraryPlayer*>(user); }

    // Settings that must be there before the file is opened need the port before, too.
    bool ReservePort() {
        int port = port_;
        // The library writes into a plain int, which the atomic can't offer. When no port is free,
        // port_ stays kNoPort.
        if (port == kNoPort && VEXO_GetFreePort(&port)) port_ = port;
        return port_ != kNoPort;
    }

    bool Prepare() {
        if (IsOpened() || !ReservePort()) return false;
        state_.isFisheye = false;
        left_ = kNotChecked;
        // Reset before the callbacks are set, since some come before opening has returned, and
        // what they note must not be wiped out.
        state_.hasBegun = state_.hasShown = state_.isLost = state_.indexDone = state_.indexThere = false;
        state_.start = state_.end = 0;
        state_.keyFramesOnly = false;
        VEXO_SeekToShown(port_, 1);
        VEXO_SetVisibleDecodeCallBack(port_, OnShown, User());
        VEXO_SetFileTimeDoneCallBack(port_, OnFileTimeDone, User());
        VEXO_SetFileRefCallBackEx(port_, OnFileRef, User());
        VEXO_SetFileEndCallBack(port_, OnFileEnd, User());
        VEXO_SetDigitalSignCallBack(port_, OnDigitalSign, User());
        VEXO_SetGPSCallBack(port_, OnGPS, User());
        VEXO_SetFishEyeInfoCallBack(port_, OnFishEyeInfo, User());
        return true;
    }
    // The next attempt reserves a port anew, so a password or an index given before has to be
    // given again.
    int Refused() {  // the port is free again
        port_ = kNoPort;
        return 0;
    }

    bool IsStarted() const {
        const PlayerState::Phase phase = state_.phase;
        return phase == PlayerState::playing || phase == PlayerState::paused;
    }
    int SetPaused(bool paused) {
        if (!IsStarted() || !VEXO_Pause(port_, paused)) return 0;
        state_.phase = paused ? PlayerState::paused : PlayerState::playing;
        return 1;
    }
    // A refusal to go forward counts as done; one to go backward does so only with
    // VEXO_ERROR_STATE.
    int SetDirection(bool backward) {
        if (!IsStarted()) return 0;
        // Play may go that way already: forward from the start, or as its group has turned it.
        return Leave([&] { return VEXO_SetPlayDirection(port_, backward); }) || !backward ||
               VEXO_GetLastErrorEx() == VEXO_ERROR_STATE;
    }
    int Step(int (*step)(int port)) {
        if (!IsStarted()) return 0;
        // Set before the step, because the picture reaches the listener while the step is still
        // running, and the listener may ask IsPaused.
        state_.phase = PlayerState::paused;
        return step(port_);
    }

    ClockSpan Times() const { return {state_.start, state_.end}; }
    // Whether some weren't shown up to its end.
    bool LacksPictures() const {
        // Where none was, the bytes are there, but nobody can decode them.
        const bool isDark = !state_.hasShown && VEXO_GetFileTotalFrames(port_) > 0;
        // False while the index is still being made; a missing index counts against the record
        // only after OnFileRef.
        const bool isUnknown = state_.indexDone && !state_.indexThere;  // nothing to play was found in it
        return state_.isLost || isDark || isUnknown;
    }

    // Who has left the end of the record needn't hear of it. Play can be at the next one before this returns.
    template <typename Move>
    int Leave(Move move) {
        // Remembered before the move, as the move may lead to another end with a check of its own.
        // Stopping whatever is current afterwards could hit that new one, and its OnFileEnd would
        // be lost.
        const auto before = endCheck_.Current();
        const int result = move();
        // A move that failed leaves the check alone, so the listener still hears of the end.
        if (result) endCheck_.Stop(before);
        return result;
    }

    template <typename Find>
    int FindKeyFrame(FRAME_POS* position, Find find) const {
        VEXO_FRAME_POSITION found{};
        // The caller's position stays as it was when nothing is found.
        if (!find(&found)) return 0;
        *position = {found.position, found.length, found.number, found.time, found.last != 0};
        return 1;
    }

    // ---- On the library's threads ----

    void NoteKeyFrame(const VEXO_TIME& time) {
        constexpr std::uint32_t kLongest = 60;  // pauses of the recording are longer
        const std::uint32_t second = FromLibraryTime(time), before = state_.keyFrame.exchange(second);
        // Taken without a sign, since play can run backward: second 100 after 104 gives 4. The
        // first key frame after a reset is compared with 0, which gives far more than 60, so its
        // length is 0.
        const std::uint32_t length = std::max(second, before) - std::min(second, before);
        state_.keyFrameLength = length < kLongest ? length : 0;
    }
    static void OnShown(int, const VEXO_DECODE_INFO* shown, const VEXO_DECODE_FRAME* frame,
                        std::intptr_t user) {
        CLibraryPlayer& self = Of(user);
        self.state_.hasBegun = true;
        // Sound sets hasBegun but not hasShown, which is how LacksPictures can tell a record that
        // was only heard.
        if (shown->isSound) return self.listener_.OnSound();
        self.state_.hasShown = true;
        if (self.state_.keyFramesOnly) self.NoteKeyFrame(frame->time);
        // The picture has been noted above all the same; only the listener gets nothing to draw.
        if (!shown->planes[0]) return;  // it lies in a graphics card
        platform::Pixels picture{.format = platform::PixelFormat::YV12,
                                 .width = shown->widths[0],
                                 .height = shown->heights[0],
                                 .fullRange = shown->fullRange != 0,
                                 .bt709 = shown->bt709 != 0,
                                 .shapeWidth = shown->shapeWidth,
                                 .shapeHeight = shown->shapeHeight};
        for (int i = 0; i < 3; ++i) {
            // The planes still belong to the library. The cast just fits the type of Pixels; a
            // listener may read them and must copy what it wants to keep.
            picture.planes[i] = const_cast<std::uint8_t*>(shown->planes[i]);
            picture.pitches[i] = shown->strides[i];
        }
        self.listener_.DDrawRenderFE(picture);
    }
    static void OnFileTimeDone(int port, std::uint32_t, std::uint32_t, std::intptr_t user) {
        CLibraryPlayer& self = Of(user);
        VEXO_TIME first{}, last{};
        // The two numbers that come with the callback aren't used; the dates of the first frame
        // and, by -1, of the last one are asked for instead.
        VEXO_GetFrameDate(port, 0, &first);
        VEXO_GetFrameDate(port, -1, &last);
        self.TellTimes({FromLibraryTime(first), FromLibraryTime(last)});
    }
    void TellTimes(const ClockSpan& span) {
        // Stored before the listener is told, so that GetFileStartTime and GetFileEndTime agree
        // with the call when asked inside it.
        state_.start = span.start;
        state_.end = span.end;
        listener_.OnFileTimeDone(span.start, span.end);
    }
    static void OnFileRef(int port, int result, std::intptr_t user) {
        CLibraryPlayer& self = Of(user);
        const ClockSpan ends{self.state_.start, self.state_.end};
        const ClockSpan span = result > 0 ? FindClockSpan(port, ends) : ends;
        // The listener gets OnFileTimeDone a second time, but only where the index has shown other
        // times than before.
        if (span != ends) self.TellTimes(span);
        // Must come before indexDone. In the other order another thread could see a finished index
        // that isn't there, and LacksPictures would count the record as incomplete.
        self.state_.indexThere = result > 0;
        self.state_.indexDone = true;
        self.listener_.OnFileRefFinished(result > 0);
    }
    static void OnPercent(int, int percent, std::intptr_t user) {
        // Percentages from 0 on are ignored; a negative one marks a loss, which stays until the
        // check of the end has finished or a file is prepared anew.
        if (percent < 0) Of(user).state_.isLost = true;
    }
    static void OnFileEnd(int, std::intptr_t user) {
        CLibraryPlayer& self = Of(user);
        // A stream leaves no file to look at, so its end is told at once.
        if (self.isStream_) return self.listener_.OnFileEnd();
        // Path, times and losses are copied now, so the check works on what held at this end,
        // whatever the player does meanwhile.
        self.endCheck_.Begin(
            [path = self.path_, times = self.Times(), isMissing = self.LacksPictures()](
                const std::atomic<bool>& isStopped) { return LookAtEnd(path, times, isMissing, isStopped); },
            [&self](RECORD_STATE left) {
                // The loss is already part of this result; cleared, it doesn't count again when
                // the record is played once more.
                self.state_.isLost = false;
                // Stored before the listener is called, so that CheckRecord inside OnFileEnd
                // answers at once instead of looking again.
                self.left_ = left;
                self.listener_.OnFileEnd();
            });
    }
    static void OnDigitalSign(int, int, int, std::intptr_t user) { Of(user).listener_.OnDemuxDec(); }
    static void OnGPS(const unsigned char* data, int length, std::intptr_t user) {
        VideoGPS gps;
        // Entries too short for the structure are dropped, as the copy would read past their end.
        if (length < static_cast<int>(sizeof gps)) return;
        std::memcpy(&gps, data, sizeof gps);
        Of(user).listener_.OnGPSInfo(gps);
    }

    // Comes with each key frame.
    static void OnFishEyeInfo(int, const int values[9], std::intptr_t user) {
        CLibraryPlayer& self = Of(user);
        // The exchange lets only the first such key frame tell the listener; Prepare resets it for
        // the next record.
        if (values[2] != 0 && !self.state_.isFisheye.exchange(true)) self.listener_.OnFishEyeStart();
    }

    IVexoModuleListener& listener_;
    std::atomic<int> port_ = kNoPort;
    PlayerState state_;
    // Used by the thread that controls the player.
    bool isStream_ = false;
    std::string path_;
    int fisheyeMode_ = FISHEYE_CALIBRAT_ROUND;
    static constexpr int kNotChecked = -1;
    std::atomic<int> left_ = kNotChecked;  // RECORD_STATE, at its end
    CEndCheck endCheck_;
};

}  // namespace

std::unique_ptr<CVexoModule> CreateVexoModule(IVexoModuleListener& listener) {
    // The player keeps a reference to the listener, which therefore has to outlive it.
    return std::make_unique<CLibraryPlayer>(listener);
}

}  // namespace VEXO_MODULE
