#include "desktop/playback/RecordsInStep.h"

#include <algorithm>
#include <cmath>
#include <cwchar>
#include <tuple>
#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/records/CameraPlan.h"
#include "desktop/records/CameraRecords.h"

namespace {

// Seconds that players may be behind what they told before. More is a clock that was set back inside a
// record.
constexpr std::int64_t kLate = 60;

// Seconds after which players have come to another moment.
constexpr int kPatience = 5;

// Seconds at normal speed by which players may be ahead of the moment that they told.
constexpr float kAhead = 3;

// Where time goes on by itself, what began up to so many seconds ago is played whole: its camera has just
// changed files.
constexpr std::uint32_t kWhole = 3;

}  // namespace

CRecordsInStep::CRecordsInStep(std::weak_ptr<IPlaybackSurroundings> surroundings, const CAppConfig& settings)
    : CPlaybackPart(std::move(surroundings), nullptr), settings_(settings) {}

// Windows by channels.
std::map<int, int> CRecordsInStep::LoadSynLayout() {
    const auto number = [](const std::wstring& text) {
        return static_cast<int>(std::wcstol(text.c_str(), nullptr, 10));
    };
    std::map<int, int> windows;
    windowCount_ = number(settings_.windowNum);
    const auto found = settings_.windowChannels.find(windowCount_);
    if (found == settings_.windowChannels.end())
        Refuse(GetLangText(L"Layout config didn't found..."));
    else if (std::ssize(found->second) < windowCount_)
        Refuse(GetLangText(L"Layout config error..."));
    else
        for (int i = 0; i < windowCount_; ++i)
            windows[number(found->second[static_cast<std::size_t>(i)])] = i;
    return windows;
}

// Where several recorders have a camera of this channel, it is that of the recorder that was chosen; where a
// camera has two streams, the one that was chosen; and where a record lies in several files, that file.
bool CRecordsInStep::Begin(const ChosenRecord& first, int streamFilter) {
    const std::map<int, int> windows = LoadSynLayout();
    const auto rows = Records().GetRecords();
    const auto isMeant = [&](const RecordRow& row) {
        return windows.contains(row.channel) && (row.isStartKnown || &row - rows.data() == first.row) &&
               (streamFilter == 0 || streamFilter == static_cast<int>(row.streamKind));
    };
    const auto distance = [&](const RecordRow& row) {
        return std::tuple(row.recorder != first.record.recorder, row.streamKind != first.record.streamKind,
                          row.recorder, row.streamKind);
    };
    std::map<int, const RecordRow*> cameras;
    for (const RecordRow& row : rows) {
        if (!isMeant(row)) continue;
        const RecordRow*& camera = cameras.try_emplace(row.channel, &row).first->second;
        if (distance(row) < distance(*camera)) camera = &row;
    }
    const int chosen = FindRow(rows, first);
    const std::vector<int> originals = FindOriginals(rows, chosen);
    std::map<int, std::vector<TimedRecord>> plan;
    std::vector<ChosenRecord> records;
    std::optional<std::size_t> firstPlace;
    for (int i = 0; i < std::ssize(rows); ++i) {
        const RecordRow& row = rows[static_cast<std::size_t>(i)];
        if (originals[static_cast<std::size_t>(i)] != i || !isMeant(row) ||
            !row.IsOfCamera(*cameras.at(row.channel)))
            continue;
        if (i == chosen) firstPlace = records.size();
        plan[windows.at(row.channel)].push_back(GetTimes(row, records.size()));
        records.push_back({.row = i, .record = row, .path = {}});
    }
    if (plan.empty()) {
        Refuse(GetLangText(L"Layout config mismatched..."));
        return false;
    }
    plan_ = StepPlan(std::move(plan));
    clock_ = RecorderClock(rows);
    records_ = std::move(records);
    first_ = firstPlace;
    Choose(first.record.GetRealStart());
    if (first.startAt != 0 || !first_) GoTo(first.startAt != 0 ? first.startAt : GetTime());
    return true;
}

void CRecordsInStep::End() {
    records_.clear();
    plan_ = {};
    Choose(0);
}

void CRecordsInStep::Choose(std::uint32_t moment) {
    Move(moment, clock_.GetShown(moment));
    chosen_.reset();
    isReached_ = false;
    leftOut_.clear();
    ended_.clear();
}

// After a jump players still tell where they were, until they tell where they are now. From then on a time
// against the direction of play is late, or far away that of a clock that was set back inside a record.
bool CRecordsInStep::Follow(std::uint32_t time, int second, float speed) {
    constexpr int kUnsteady = 2;  // seconds by which that may be early
    if (!IsOn()) return true;
    if (!chosen_) chosen_ = second;
    const bool isBackward = speed < 0;
    const auto passed = static_cast<std::int64_t>(std::max(std::abs(speed), 1.F) *
                                                  static_cast<float>(second - *chosen_ + kUnsteady));
    const std::int64_t distance = std::int64_t{time} - time_, lead = isBackward ? -distance : distance;
    isReached_ |= (lead >= -kLate && lead <= passed) || second - *chosen_ >= kPatience;
    if (std::exchange(speed_, speed) != speed) speedSince_ = second;
    if (!isReached_) return false;
    std::uint32_t moment = moment_ + time - time_;
    if (lead < -kLate) {  // the other hour, if this one came twice
        for (const std::uint32_t other : clock_.Find(time))
            if (isBackward ? other < moment_ : other > moment_) moment = other;
    } else if (lead < 0 &&
               (second - speedSince_ > kUnsteady || plan_.GetRecords(moment) != plan_.GetRecords(moment_))) {
        // At high speed the moment runs ahead by a key frame or two. At another one it comes back to what is
        // shown, but to no record that has ended.
        return false;
    }
    Move(moment, time);
    return true;
}

// Where there was nothing to what was recorded next.
bool CRecordsInStep::GoTo(std::uint32_t time) {
    const std::vector<std::uint32_t> shown = clock_.Find(time, moment_);
    const auto found =
        std::ranges::find_if(shown, [&](std::uint32_t each) { return !plan_.GetRecords(each).empty(); });
    const auto moment = found == shown.end() ? plan_.GetNext(shown.front()) : std::optional(*found);
    if (moment) Choose(*moment);
    return moment.has_value();
}

bool CRecordsInStep::GoOn(bool isBackward) {
    const auto next =
        isBackward ? plan_.GetPrevious(moment_, GetLeftOut()) : plan_.GetNext(moment_, GetLeftOut());
    if (next) Choose(*next);
    return next.has_value();
}

bool CRecordsInStep::GoToGroup(int step) {
    // Where the clock was set back a group has records of both hours.
    std::map<std::pair<int, std::uint32_t>, std::uint32_t> groups;
    for (const ChosenRecord& each : records_) {
        const std::uint32_t start = each.record.GetRealStart();
        std::uint32_t& first =
            groups.try_emplace({each.record.group, each.record.setBack}, start).first->second;
        first = std::min(first, start);
    }
    std::set<std::uint32_t> starts;
    for (const auto& [group, start] : groups) starts.insert(start);
    auto found = starts.upper_bound(moment_);  // behind the group that plays now
    if (step < 0) {
        if (std::distance(starts.begin(), found) < 2) return false;
        std::advance(found, -2);
    }
    if (found == starts.end()) return false;
    Choose(*found);
    return true;
}

std::optional<std::size_t> CRecordsInStep::GetPlace(const ChosenRecord& record) const {
    const auto found = std::ranges::lower_bound(records_, record.row, {}, &ChosenRecord::row);
    if (found == records_.end() || found->row != record.row) return {};
    return static_cast<std::size_t>(found - records_.begin());
}

void CRecordsInStep::LeaveOut(const ChosenRecord& record) {
    if (const auto place = GetPlace(record)) leftOut_.insert(*place);
}

void CRecordsInStep::LeaveEnded(int window, const ChosenRecord& record, float speed) {
    const auto place = GetPlace(record);
    if (!place || !ended_.insert(*place).second) return;
    // Players are ahead of what they tell.
    const auto ahead = static_cast<std::uint32_t>(kAhead * std::max(std::abs(speed), 1.F));
    ended_.merge(plan_.GetPassed(window, *place, moment_, ahead, speed < 0));
}

StepPlan::Ids CRecordsInStep::GetLeftOut() const {
    StepPlan::Ids leftOut = leftOut_;
    leftOut.insert(ended_.begin(), ended_.end());
    return leftOut;
}

PlayChoice CRecordsInStep::Find(std::uint32_t moment, const StepPlan::Ids& leftOut) const {
    const auto rows = Records().GetRecords();
    PlayChoice choice;
    for (const auto& [window, place] : plan_.GetRecords(moment, leftOut, first_)) {
        ChosenRecord chosen = records_[place];
        chosen.path = chosen.record.GetPath();
        if (FindRow(rows, chosen) < 0) continue;  // there is another list now
        choice.emplace(window, std::move(chosen));
    }
    return choice;
}

// Where a camera changes files the next one may begin in a second, while an event beside both goes on.
// Players go by the clock: where it was set back none begins the second hour before the first one is over.
PlayChoice CRecordsInStep::GetRecords(int ahead) const {
    const StepPlan::Ids leftOut = GetLeftOut();
    PlayChoice choice;
    for (const int seconds : {std::clamp(ahead, -1, 1), 0, ahead}) {
        PlayChoice found = Find(moment_ + static_cast<std::uint32_t>(seconds), leftOut);
        std::erase_if(found, [&](const auto& each) {
            return seconds != 0 && each.second.record.setBack != moment_ - time_;
        });
        choice.merge(found);
    }
    for (auto& [window, chosen] : choice)
        if (chosen.record.GetRealStart() + (ahead > 0 ? kWhole : 0) < moment_) chosen.startAt = time_;
    return choice;
}
