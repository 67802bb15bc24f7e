#include "desktop/playback/RecordChoice.h"

#include <algorithm>

#include "desktop/playback/PlaybackSurroundings.h"

using State = PlayWindow::State;

namespace {

template <typename Condition>
int FindRowFrom(std::span<const RecordRow> rows, int from, int step, Condition isWanted) {
    for (int row = from + step; row >= 0 && row < std::ssize(rows); row += step)
        if (isWanted(row, rows[static_cast<std::size_t>(row)])) return row;
    return -1;
}

}  // namespace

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

std::set<int> CRecordChoice::GetPlayedRows() const {
    std::set<int> rows;
    for (const auto& [id, window] : windows_)
        if (window.state != State::closing) rows.insert(GetRow(window.chosen));
    rows.erase(-1);
    return rows;
}

int CRecordChoice::FindOfCamera(const ChosenRecord& from, int step, const std::set<int>& played) const {
    return FindRowFrom(Records().GetRecords(), from.row, step, [&](int row, const RecordRow& record) {
        return record.IsOfCamera(from.record) && !played.contains(row);
    });
}

int CRecordChoice::FindInList(const ChosenRecord& from, int step, const std::set<int>& played) const {
    return FindRowFrom(Records().GetRecords(), from.row, step, [&](int row, const RecordRow& record) {
        return record.streamKind == from.record.streamKind && !played.contains(row);
    });
}

ChosenRecord CRecordChoice::FindAdjacent(const ChosenRecord& playing, int step) const {
    const std::set<int> played = GetPlayedRows();
    const int ofCamera = FindOfCamera(playing, step, played);
    return ChooseRecord(Records().GetRecords(), ofCamera >= 0 ? ofCamera : FindInList(playing, step, played));
}

// Several windows can go on together: the lowest row first, so that none takes what another has just played.
PlayChoice CRecordChoice::FindNext(Ended ended) const {
    const auto records = Records().GetRecords();
    std::erase_if(ended, [this](const auto& each) { return !IsListed(each.second); });
    std::ranges::sort(ended, {}, [](const auto& each) { return each.second.row; });
    PlayChoice choice;
    std::set<int> played = GetPlayedRows();
    for (const auto& [id, chosen] : ended) {
        int row = FindOfCamera(chosen, 1, played);
        if (row < 0 && !isSideBySide_) row = FindInList(chosen, 1, played);
        if (row < 0) continue;
        played.insert(row);
        choice.emplace(id, ChooseRecord(records, row));
    }
    return choice;
}
