#include <algorithm>
#include <atomic>
#include <utility>

#include "desktop/vexomodule/Creators.h"
#include "desktop/vexomodule/LibraryTime.h"

namespace VEXO_MODULE {
namespace {

class CLibraryPlayGroup : public CVexoPlayGroup {
public:
    ~CLibraryPlayGroup() override { GroupPlay_Close(); }

    int GroupPlay_Open() override {
        if (!group_) group_ = VEXO_OpenPlayGroup();
        return group_ != nullptr;
    }
    int GroupPlay_Close() override { return VEXO_ClosePlayGroup(std::exchange(group_, nullptr)); }
    int GroupPlay_AddToPlayGroup(CVexoModule& member) override {
        return VEXO_AddToPlayGroup(group_, member.GetPlayPort());
    }
    int GroupPlay_DelFromPlayGroup(CVexoModule& member) override {
        return VEXO_DelFromPlayGroup(group_, member.GetPlayPort());
    }
    int GroupPlay_Pause() override { return VEXO_PausePlayGroup(group_, 1); }
    int GroupPlay_Resume() override { return VEXO_PausePlayGroup(group_, 0); }
    int GroupPlay_PlayForward() override { return VEXO_SetPlayGroupDirection(group_, 0); }
    int GroupPlay_PlayBackward() override { return VEXO_SetPlayGroupDirection(group_, 1); }
    int GroupPlay_StepForward() override { return VEXO_StepPlayGroup(group_); }
    int GroupPlay_StepBackward() override { return 0; }  // the library's groups step forward alone
    int GroupPlay_SetPlaySpeed(float speed) override {
        if (!VEXO_SetPlayGroupSpeed(group_, speed)) return 0;
        speed_ = speed;
        return 1;
    }
    int GroupPlay_Seek(std::uint32_t time) override {
        const VEXO_TIME date = LibraryTime(time);
        return VEXO_SeekPlayGroup(group_, &date);
    }
    std::uint32_t GroupPlay_QueryGroupPlayingTime() override {
        VEXO_TIME date{};
        return VEXO_QueryGroupPlayingTime(group_, &date) ? FromLibraryTime(date) : 0;
    }
    int GroupPlay_IsAtMoment(CVexoModule& member) override {
        const std::uint32_t moment = GroupPlay_QueryGroupPlayingTime(), shown = TimeNear(moment, member);
        if (moment == 0 || shown == 0) return 1;  // nobody knows yet
        // The group knows its members as they were up to a second of play before, and these may be a second
        // apart. The rest is for threads that come late.
        const auto isNear = [this](std::uint32_t time, std::uint32_t other, float seconds) {
            constexpr float kLate = 0.25F;
            const std::uint32_t distance = std::max(time, other) - std::min(time, other);
            return static_cast<float>(distance) <= seconds + kLate * speed_;
        };
        const std::uint32_t start = member.GetFileStartTime(), end = member.GetFileEndTime();
        const bool hasTimes = start <= end && end != 0;
        // A clock that was set back inside the record has shown other times, too.
        const std::uint32_t nearest = std::clamp(moment, std::min(start, shown), std::max(end, shown));
        if (hasTimes && !isNear(moment, nearest, 2)) return 0;
        return isNear(moment, shown, 3);
    }

private:
    // What the member's picture stands for, as near to the moment as it gets.
    static std::uint32_t TimeNear(std::uint32_t moment, CVexoModule& member) {
        const std::uint32_t shown = member.GetCurrentPlayTime(), length = member.GetPictureLength();
        return shown > length ? std::clamp(moment, shown - length, shown + length) : shown;
    }

    void* group_ = nullptr;
    std::atomic<float> speed_ = 1;
};

}  // namespace

std::unique_ptr<CVexoPlayGroup> CreateVexoPlayGroup() { return std::make_unique<CLibraryPlayGroup>(); }

}  // namespace VEXO_MODULE
