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

int CRecordChoice::FindOfCamera(const Order& order, const ChosenRecord& from, int step) {
    const auto keyOf = [&](int row) {
        return std::pair(order.rows[static_cast<std::size_t>(row)].GetRealStart(), row);
    };
    int found = -1;
    for (int row = 0; row < std::ssize(order.rows); ++row) {
        const auto place = static_cast<std::size_t>(row);
        if (order.originals[place] != row || order.played.contains(row) ||
            !order.rows[place].IsOfCamera(from.record))
            continue;
        const bool isBehind = step > 0 ? keyOf(row) > keyOf(from.row) : keyOf(row) < keyOf(from.row);
        const bool isNearer = found < 0 || (step > 0 ? keyOf(row) < keyOf(found) : keyOf(row) > keyOf(found));
        if (isBehind && isNearer) found = row;
    }
    return found;
}

int CRecordChoice::FindFollowing(const Order& order, const ChosenRecord& ended) {
    std::vector<TimedRecord> records;
    CameraPlan::Ids played;
    for (std::size_t row = 0; row < order.rows.size(); ++row) {
        const bool isEnded = std::cmp_equal(row, ended.row);
        if (!order.rows[row].IsOfCamera(ended.record) ||
            (!isEnded && !std::cmp_equal(order.originals[row], row)))
            continue;
        records.push_back(GetTimes(order.rows[row], row));
        if (!isEnded && order.played.contains(static_cast<int>(row))) played.insert(row);
    }
    const auto next = CameraPlan(std::move(records)).GetNext(static_cast<std::size_t>(ended.row), played);
    return next ? static_cast<int>(*next) : -1;
}

int CRecordChoice::FindInList(const Order& order, const ChosenRecord& from, int step) {
    for (int row = from.row + step; row >= 0 && row < std::ssize(order.rows); row += step) {
        const auto place = static_cast<std::size_t>(row);
        if (order.originals[place] == row && !order.played.contains(row) &&
            order.rows[place].streamKind == from.record.streamKind)
            return row;
    }
    return -1;
}

ChosenRecord CRecordChoice::FindAdjacent(const ChosenRecord& playing, int step) const {
    if (!IsListed(playing)) return {};
    const Order order = GetOrder();
    const int ofCamera = FindOfCamera(order, playing, step);
    return ChooseRecord(order.rows, ofCamera >= 0 ? ofCamera : FindInList(order, playing, step));
}

// Several windows can go on together: the lowest row first, so that none takes what another has just played.
PlayChoice CRecordChoice::FindNext(Ended ended) const {
    std::erase_if(ended, [this](const auto& each) { return !IsListed(each.second); });
    if (ended.empty()) return {};
    std::ranges::sort(ended, {}, [](const auto& each) { return each.second.row; });
    PlayChoice choice;
    Order order = GetOrder();
    for (const auto& [id, chosen] : ended) {
        int row = FindFollowing(order, chosen);
        if (row < 0 && !isSideBySide_) row = FindInList(order, chosen, 1);
        if (row < 0) continue;
        order.played.insert(row);
        choice.emplace(id, ChooseRecord(order.rows, row));
    }
    return choice;
}
