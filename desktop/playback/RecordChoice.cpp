#include "desktop/playback/RecordChoice.h"

#include <algorithm>
#include <cwchar>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlaybackSurroundings.h"

using State = PlayWindow::State;

CRecordChoice::CRecordChoice(std::weak_ptr<IPlaybackSurroundings> surroundings, const CAppConfig& settings,
                             const PlayWindows& windows)
    : CPlaybackPart(std::move(surroundings), nullptr), settings_(settings), windows_(windows) {}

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

int CRecordChoice::FindFreeRow(const ChosenRecord& from, int step, const std::set<int>& played) const {
    const auto rows = Records().GetRecords();
    for (int row = from.row + step; row >= 0 && row < std::ssize(rows); row += step)
        if (rows[static_cast<std::size_t>(row)].streamKind == from.record.streamKind && !played.contains(row))
            return row;
    return -1;
}

std::vector<int> CRecordChoice::FindNextGroup(const RecordRow& row, int step) const {
    const auto rows = Records().GetRecords();
    for (int group = row.group + step;; group += step) {
        std::vector<int> found = GetGroupRows(rows, group);
        if (found.empty()) return found;
        std::erase_if(found, [&](int each) {
            return rows[static_cast<std::size_t>(each)].streamKind != row.streamKind;
        });
        if (!found.empty()) return found;
    }
}

// A window alone goes through the list. Of several each stays with its camera, or they would take each
// other's records whenever one ends a moment earlier. That needs a list in which cameras have more than one
// record.
int CRecordChoice::FindNextRow(const ChosenRecord& ended, const std::set<int>& played) const {
    const auto rows = Records().GetRecords();
    const auto isOfCamera = [&](const RecordRow& row) {
        return row.channel == ended.record.channel && row.streamKind == ended.record.streamKind;
    };
    if (!isSideBySide_ || std::ranges::count_if(rows, isOfCamera) < 2) return FindFreeRow(ended, 1, played);
    for (int row = ended.row + 1; row < std::ssize(rows); ++row)
        if (isOfCamera(rows[static_cast<std::size_t>(row)]) && !played.contains(row)) return row;
    return -1;
}

std::vector<ChosenRecord> CRecordChoice::FindAdjacent(const ChosenRecord& playing, bool isGroup,
                                                      int step) const {
    const auto records = Records().GetRecords();
    std::vector<int> rows;
    if (isGroup)
        rows = FindNextGroup(records[static_cast<std::size_t>(playing.row)], step);
    else if (const int free = FindFreeRow(playing, step, GetPlayedRows()); free >= 0)
        rows = {free};
    return ChooseRecords(records, rows);
}

// Recorders change files at the same second on all channels, so several windows can go on together: the
// lowest row first, so that none takes what another has just played.
PlayChoice CRecordChoice::FindNext(Ended ended, bool isInStep) const {
    const auto records = Records().GetRecords();
    std::erase_if(ended, [this](const auto& each) { return !IsListed(each.second); });
    if (ended.empty()) return {};
    std::ranges::sort(ended, {}, [](const auto& each) { return each.second.row; });

    if (isInStep) {
        const RecordRow& row = records[static_cast<std::size_t>(ended.front().second.row)];
        return PlaceInStep(ChooseRecords(records, FindNextGroup(row, 1)), 0);
    }
    PlayChoice choice;
    std::set<int> played = GetPlayedRows();
    for (const auto& [id, chosen] : ended) played.insert(chosen.row);
    for (const auto& [id, chosen] : ended) {
        const int row = FindNextRow(chosen, played);
        if (row < 0) continue;
        played.insert(row);
        choice.emplace(id, ChooseRecord(records, row));
    }
    return choice;
}

// ---- In step ----

PlayChoice CRecordChoice::ChooseInStep(const std::vector<ChosenRecord>& records, int streamFilter) {
    LoadSynLayout();
    return PlaceInStep(records, streamFilter);
}

void CRecordChoice::LoadSynLayout() {
    const auto number = [](const std::wstring& text) {
        return static_cast<int>(std::wcstol(text.c_str(), nullptr, 10));
    };
    synWindows_.clear();
    synWindowCount_ = number(settings_.windowNum);
    const auto found = settings_.windowChannels.find(synWindowCount_);
    if (found == settings_.windowChannels.end()) return Refuse(GetLangText(L"Layout config didn't found..."));
    if (std::ssize(found->second) < synWindowCount_) return Refuse(GetLangText(L"Layout config error..."));
    for (int i = 0; i < synWindowCount_; ++i)
        synWindows_[number(found->second[static_cast<std::size_t>(i)])] = i;
}

PlayChoice CRecordChoice::PlaceInStep(const std::vector<ChosenRecord>& records, int streamFilter) const {
    PlayChoice choice;
    for (const ChosenRecord& chosen : records) {
        const bool isMeant = !streamFilter || streamFilter == static_cast<int>(chosen.record.streamKind);
        const auto window = synWindows_.find(chosen.record.channel);
        if (!isMeant || chosen.path.empty() || window == synWindows_.end()) continue;
        const auto other = choice.find(window->second);
        const bool isSmaller = other != choice.end() && chosen.record.streamKind == StreamKind::Extra &&
                               other->second.record.streamKind == StreamKind::Main;
        if (!isSmaller) choice.insert_or_assign(window->second, chosen);
    }
    return choice;
}
