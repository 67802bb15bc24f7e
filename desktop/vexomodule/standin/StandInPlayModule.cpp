/*
 * Keeps what is asked of players, groups and disks as plain fields, and answers from them. Players
 * and file systems enter themselves in the module's lists when made and leave them when destroyed,
 * so the module must outlive them. A player goes from closed to opened to playing, and to paused
 * and back; calls that don't fit the state return 0. Where a call checks both, the state comes
 * before Permits, so a refused state never reaches the test's function.
 */
#include "desktop/vexomodule/standin/StandInPlayModule.h"

#include <algorithm>

namespace VEXO_MODULE {

// ---- Players ----

CStandInPlayer::CStandInPlayer(CStandInPlayModule& owner, IVexoModuleListener& told)
    : module(owner), listener(told) {
    module.players.push_back(this);
}

CStandInPlayer::~CStandInPlayer() { std::erase(module.players, this); }

// An open player must be closed before it takes another file; until then path stays that of the
// first.
int CStandInPlayer::Open(const std::string& file) {
    if (state != closed || !module.Permits("Open", file)) return 0;
    path = file;
    state = opened;
    return 1;
}

// Only the state changes: path, time and the settings stay readable, and are still there after the
// next Open.
int CStandInPlayer::Close() {
    if (state == closed) return 0;
    state = closed;
    return 1;
}

// Also goes on from a pause, and succeeds when it is playing already.
int CStandInPlayer::Play() {
    if (state == closed || !module.Permits("Play", path)) return 0;
    state = playing;
    return 1;
}

int CStandInPlayer::Stop() {
    if (state != playing && state != paused) return 0;
    state = opened;
    return 1;
}

int CStandInPlayer::Pause() {
    if (state != playing) return 0;
    state = paused;
    return 1;
}

int CStandInPlayer::Resume() {
    if (state != paused) return 0;
    state = playing;
    return 1;
}

// The assignment yields true, which is returned as 1.
int CStandInPlayer::PlayForward() { return forward = true; }

int CStandInPlayer::PlayBackward() {
    forward = false;
    return 1;
}

int CStandInPlayer::ShowKeyFramesOnly(int on) {
    keyFramesOnly = on != 0;
    return 1;
}

int CStandInPlayer::SetSpeed(float value) {
    speed = value;
    return 1;
}

// The step is counted even if the call fails. Pause stops a playing player; one that is paused
// already makes it return 0, so the state is asked as well. Opened or closed, the result is 0.
int CStandInPlayer::StepForward() {
    ++steps;
    return Pause() || state == paused;
}

int CStandInPlayer::StepBackward() {
    --steps;
    return Pause() || state == paused;
}

int CStandInPlayer::Seek(std::uint32_t to) {
    if (state == closed || !module.Permits("Seek", path)) return 0;
    time = to;
    // Without play there is nothing to wait for, so a player that is only opened has arrived at
    // once.
    isSeeking = state != opened;
    return 1;
}

// From start 1000 to end 1600, position 0.25 is 150 seconds in, so it seeks 1150. The difference
// is unsigned: end mustn't be before start.
int CStandInPlayer::SeekPart(float position) {
    return Seek(start + static_cast<std::uint32_t>(position * static_cast<float>(end - start)));
}

int CStandInPlayer::SetPassword(const std::string& text) {
    password = text;
    return 1;
}

// The frame is filled in even when the player is closed and the result is 0.
int CStandInPlayer::QueryInfo(FRAME_STATE* frame) {
    *frame = {0, 0, 0, 25};
    return state != closed;
}

int CStandInPlayer::SetRefValue(const std::vector<std::uint8_t>& value) {
    index = value;
    return 1;
}

int CStandInPlayer::OpenAudio() { return heard = true; }

int CStandInPlayer::CloseAudio() {
    heard = false;
    return 1;
}

int CStandInPlayer::AdjustWaveAudio(int value) {
    volume = value;
    return 1;
}

int CStandInPlayer::CloseIVSTrack() {
    tracks = 0;
    return 1;
}

int CStandInPlayer::SetFisheyeParameter(FISHEYE_MOUNTMODE mount, FISHEYE_CALIBRATMODE mode, int width,
                                        int height) {
    if (!module.Permits("SetFisheyeParameter", path)) return 0;
    fisheye = {mount, mode, width, height};
    return 1;
}

// Three fixed bytes serve as the picture; its time is what tells one from another. A failure gives
// an empty snapshot.
SNAPSHOT CStandInPlayer::CatchPicture(PM_IMAGE_TYPE) {
    if (state == closed || !module.Permits("CatchPicture", path)) return {};
    return {{'p', 'i', 'c'}, time};
}

// ---- Groups ----

int CStandInPlayGroup::GroupPlay_Close() {
    open = false;
    return 1;
}

// Adding a member twice keeps it once and still succeeds, so one removal is enough.
int CStandInPlayGroup::GroupPlay_AddToPlayGroup(CVexoModule& member) {
    if (std::ranges::find(members, &member) == members.end()) members.push_back(&member);
    return 1;
}

// Returns 0 for a member that wasn't in the group.
int CStandInPlayGroup::GroupPlay_DelFromPlayGroup(CVexoModule& member) {
    return std::erase(members, &member) > 0;
}

int CStandInPlayGroup::GroupPlay_Pause() {
    running = false;
    return 1;
}

int CStandInPlayGroup::GroupPlay_PlayBackward() {
    forward = false;
    return 1;
}

int CStandInPlayGroup::GroupPlay_SetPlaySpeed(float value) {
    speed = value;
    return 1;
}

// Seeking also sets a paused group running.
int CStandInPlayGroup::GroupPlay_Seek(std::uint32_t to) {
    time = to;
    return running = true;
}

// ---- Disks ----

CStandInFileSystem::CStandInFileSystem(CStandInPlayModule& owner, IFileSystemModuleListener& told)
    : module(owner), listener(told) {
    module.fileSystems.push_back(this);
}

CStandInFileSystem::~CStandInFileSystem() { std::erase(module.fileSystems, this); }

EXTERN_DISKS CStandInFileSystem::InitDisk() {
    return module.Permits("InitDisk") ? module.disks : EXTERN_DISKS();
}

std::optional<EXTERN_DISK> CStandInFileSystem::FileListSearch(int disk, std::vector<_FILE_INFO>* found) {
    // Asks with count, since the index below would create an entry for an unknown disk. On failure
    // found is left untouched.
    if (!module.Permits("FileListSearch") || !module.records.count(disk)) return std::nullopt;
    *found = module.records[disk];
    // The number is a key in records and a position in disks.disks, so a test has to fill both.
    return module.disks.disks.at(static_cast<std::size_t>(disk));
}

int CStandInFileSystem::FormatDisk(int disk) {
    if (!module.Permits("FormatDisk") || !module.records.count(disk)) return 0;
    // The emptied entry stays, so the disk is still found afterwards, with no records.
    module.records[disk].clear();
    return 1;
}

int CStandInFileSystem::RecordDownloadStartEx(int index, const std::string& from, const std::string& to,
                                              std::uint32_t first, std::uint32_t last, int,
                                              const std::vector<std::uint8_t>& ref, bool) {
    // One export at a time: the next is refused until RecordDownloadStop sets the index back to
    // -1.
    if (exportIndex >= 0 || !module.Permits("RecordDownloadStartEx", from)) return 0;
    exportIndex = index;
    source = from;
    destination = to;
    start = first;
    end = last;
    refValue = ref;
    return 1;
}

// Source, destination and times are kept, so they can still be read after the stop. Succeeds when
// nothing runs, too.
int CStandInFileSystem::RecordDownloadStop() {
    exportIndex = -1;
    return 1;
}

int CStandInFileSystem::StartPreview(const std::string& path) { return module.Permits("StartPreview", path); }

// ---- The module ----

std::unique_ptr<CVexoModule> CStandInPlayModule::CreatePlayer(IVexoModuleListener& listener) {
    return std::make_unique<CStandInPlayer>(*this, listener);
}

std::unique_ptr<CVexoPlayGroup> CStandInPlayModule::CreateGroup() {
    auto group = std::make_unique<CStandInPlayGroup>();
    // The address stays the same when ownership passes to the caller, so the list points to the
    // group in use.
    groups.push_back(group.get());
    return group;
}

std::unique_ptr<CFileSystemModule> CStandInPlayModule::CreateFileSystem(IFileSystemModuleListener& listener) {
    return std::make_unique<CStandInFileSystem>(*this, listener);
}

}  // namespace VEXO_MODULE
