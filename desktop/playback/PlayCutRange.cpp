// The range to cut out of the records that play, chosen by two marks on the time line.

#include <algorithm>

#include "desktop/base/LangText.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

// The first window whose record has told its times; null when there is none.
const PlayWindow* CPlayManagerUILogic::FindCutRange() const {
    const auto found =
        std::ranges::find_if(windows_, [](const auto& each) { return each.second.HasTimes(); });
    return found == windows_.end() ? nullptr : &found->second;
}

bool CPlayManagerUILogic::AreMarksHeld() const {
    return std::ranges::all_of(cutMarks_, [this](std::uint32_t mark) {
        return std::ranges::any_of(windows_, [mark](const auto& each) {
            return each.second.HasTimes() && each.second.start <= mark && mark <= each.second.end;
        });
    });
}

// Marks come back where they were, and stand around the first record when no record holds them any more.
void CPlayManagerUILogic::SetCutState(CutState state) {
    cutState_ = state;
    if (state == CUT_IDLE) Around().ShowCutMarks(false);
    if (state != CUT_MARKS) return Around().ShowCutMenuButton(false);
    const PlayWindow* const range = FindCutRange();
    if (!range) return;
    Around().ShowCutMenuButton(true);
    Around().ShowCutMarks(true);
    if (!AreMarksHeld()) cutMarks_ = {range->start, range->end};
    for (const int which : {0, 1}) Around().SetCutMark(which, cutMarks_[which]);
}

void CPlayManagerUILogic::SelectCutTimeRange() {
    if (IsCutting()) return Refuse(GetLangText(L"Cutting record now, wait please..."));
    if (FindCutRange()) return SetCutState(cutState_ == CUT_IDLE ? CUT_MARKS : CUT_IDLE);
    // The slice preview has marks of its own.
    if (!Around().HasSlicePlayers()) SetCutState(CUT_IDLE);
    Refuse(GetLangText(L"No record played..."));
}

void CPlayManagerUILogic::SetCutMark(std::uint32_t time, int which) { cutMarks_[which ? 1 : 0] = time; }
