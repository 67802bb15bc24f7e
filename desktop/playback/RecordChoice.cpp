#include "desktop/playback/RecordChoice.h"

#include <algorithm>
#include <span>

#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/records/CameraPlan.h"
#include "desktop/records/CameraRecords.h"

using State = PlayWindow::State;

CRecordChoice::CRecordChoice(std::weak_ptr<IPlaybackSurroundings> surroundings, const PlayWindows& windows)
    : CPlaybackPart(std::move(surroundings), nullptr), windows_(windows) {}

bool CRecordChoice::IsRecordPlaying(int row) const {
    return row >= 0 && std::ranges::any_of(windows_, [&](const auto& each) {
               return each.second.state == State::playing && GetRow(each.second.chosen) == row;
           });
}

int CRecordChoice::GetRow(const ChosenRecord& chosen) const {
    return FindRow(Records().GetRecords(), chosen);
}

CRecordChoice::Order CRecordChoice::GetOrder() const {
    Order order{Records().GetRecords(), {}, {}};
    order.originals = FindOriginals(order.rows);
    for (const auto& [id, window] : windows_) {
        const int row = GetRow(window.chosen);
        if (window.state != State::closing && row >= 0)
            order.played.insert(order.originals[static_cast<std::size_t>(row)]);
    }
    return order;
}

// Where the clock was set back, the rows of both hours stand by turns: the first one goes before the second.
std::vector<int> CRecordChoice::GetRows(const Order& order, const ChosenRecord& from, int step) {
    const auto keyOf = [&](int row) {
        return std::pair(order.rows[static_cast<std::size_t>(row)].setBack, row);
    };
    std::vector<int> rows;
    for (int row = 0; row < std::ssize(order.rows); ++row)
        if (order.originals[static_cast<std::size_t>(row)] == row && !order.played.contains(row) &&
            (step > 0 ? keyOf(row) > keyOf(from.row) : keyOf(row) < keyOf(from.row)))
            rows.push_back(row);
    std::ranges::sort(rows, {}, keyOf);
    if (step < 0) std::ranges::reverse(rows);
    return rows;
}

// The row stands for the other files of its record, too.
std::vector<TimedRecord> CRecordChoice::GetCamera(const Order& order, int row) {
    const auto chosen = static_cast<std::size_t>(row);
    std::vector<TimedRecord> records;
    for (std::size_t place = 0; place < order.rows.size(); ++place) {
        const int original = order.originals[place];
        const bool isOther = std::cmp_equal(original, place) && original != order.originals[chosen];
        if ((isOther || place == chosen) && order.rows[place].IsOfCamera(order.rows[chosen]))
            records.push_back(GetTimes(order.rows[place], place));
    }
    return records;
}

// Where nobody noted an end the power went, and with it all that was recorded beside. Only the player knows
// when that was.
CameraPlan CRecordChoice::GetPlan(const Order& order, const PlayWindow& ended) {
    std::vector<TimedRecord> records = GetCamera(order, ended.chosen.row);
    const RecordRow& record = ended.chosen.record;
    if (record.IsOnRecorderDisk() && record.isStartKnown && !record.isEndKnown) {
        const std::uint32_t end = record.GetRealStart() + (ended.end - ended.start);
        for (TimedRecord& each : records)
            if (!each.isEndKnown && each.start <= end) each.end = end, each.isEndKnown = true;
    }
    return CameraPlan(std::move(records));
}

// Of one type a recorder writes one record at a time: where two overlap its clock was corrected, and all of
// the second is new. In a folder nobody knows the types, and what holds all of the first one is taken for a
// continuous record beside an event.
bool CRecordChoice::IsBeside(const CameraPlan& camera, const RecordRow& next, std::size_t nextRow,
                             const ChosenRecord& ended) {
    const auto [start, end] = camera.GetSpan(nextRow);
    const auto [begun, over] = camera.GetSpan(static_cast<std::size_t>(ended.row));
    const bool isOther =
        next.IsOnRecorderDisk() ? next.diskType != ended.record.diskType : start <= begun + kChange;
    return isOther && start + kChange < over && end > over + kChange;
}

// A copy counts as the record that it is one of.
CameraPlan::Ids CRecordChoice::GetBefore(const Order& order, const PlayWindow& window) {
    CameraPlan::Ids before;
    for (const int row : window.before)
        before.insert(static_cast<std::size_t>(order.originals[static_cast<std::size_t>(row)]));
    return before;
}

ChosenRecord CRecordChoice::FindFollowing(const Order& order, const PlayWindow& window) {
    const ChosenRecord& ended = window.chosen;
    const CameraPlan camera = GetPlan(order, window);
    const auto row = static_cast<std::size_t>(ended.row);
    CameraPlan::Ids leftOut = GetBefore(order, window);
    auto next = camera.GetNext(row, leftOut);
    const auto isBeside = [&] { return IsBeside(camera, order.rows[*next], *next, ended); };
    if (next && order.played.contains(static_cast<int>(*next))) {
        // Behind an event, the other window shows what comes.
        if (isBeside() || (ended.record.diskType > 0 && order.rows[*next].diskType == 0)) return {};
        leftOut.insert(order.played.begin(), order.played.end());
        next = camera.GetNext(row, leftOut);
    }
    if (!next) return {};
    ChosenRecord following = ChooseRecord(order.rows, static_cast<int>(*next));
    // Names of files may follow another clock than their pictures.
    if (isBeside()) following.startAt = window.end != 0 ? window.end : ended.record.end.ToTime();
    return following;
}

// No event that lies beside another record of its camera: it would lead to that, and that to the event again.
ChosenRecord CRecordChoice::FindOther(const Order& order, const PlayWindow& window) {
    const RecordRow& ended = window.chosen.record;
    const CameraPlan::Ids before = GetBefore(order, window);
    std::map<RecordRow::Camera, CameraPlan> cameras;
    for (const int row : GetRows(order, window.chosen, 1)) {
        const auto place = static_cast<std::size_t>(row);
        const RecordRow& record = order.rows[place];
        if (record.IsOfCamera(ended) || record.streamKind != ended.streamKind || before.contains(place))
            continue;
        auto found = cameras.find(record.GetCamera());
        if (found == cameras.end()) found = cameras.emplace(record.GetCamera(), GetCamera(order, row)).first;
        const CameraPlan& camera = found->second;
        const auto [start, end] = camera.GetSpan(place);
        const auto longest = camera.GetRecord(start);
        if (!longest || camera.GetSpan(*longest).second <= end + kChange)
            return ChooseRecord(order.rows, row);
    }
    return {};
}

ChosenRecord CRecordChoice::FindAdjacent(const ChosenRecord& playing, int step) const {
    if (!IsListed(playing)) return {};
    const Order order = GetOrder();
    const std::vector<int> rows = GetRows(order, playing, step);
    const auto rowOf = [&](int row) -> const RecordRow& { return order.rows[static_cast<std::size_t>(row)]; };
    auto found = std::ranges::find_if(rows, [&](int row) { return rowOf(row).IsOfCamera(playing.record); });
    if (found == rows.end())
        found = std::ranges::find(rows, playing.record.streamKind,
                                  [&](int row) { return rowOf(row).streamKind; });
    return found == rows.end() ? ChosenRecord() : ChooseRecord(order.rows, *found);
}

// Several windows can go on together: the lowest row first, so that none takes what another has just played.
PlayChoice CRecordChoice::FindNext(Ended ended) const {
    std::erase_if(ended, [this](const auto& each) { return !IsListed(each.second); });
    if (ended.empty()) return {};
    std::ranges::sort(ended, {}, [](const auto& each) { return each.second.row; });
    PlayChoice choice;
    Order order = GetOrder();
    for (const auto& [id, chosen] : ended) {
        const PlayWindow& window = windows_.at(id);
        ChosenRecord next = FindFollowing(order, window);
        if (next.path.empty() && !isSideBySide_) next = FindOther(order, window);
        if (next.path.empty()) continue;
        order.played.insert(next.row);
        choice.emplace(id, std::move(next));
    }
    return choice;
}
