/*
 * Decides which rows of the record browser stay, and gathers from a list of rows what can be
 * chosen to filter by. Filtering works in place and keeps the order of the rows.
 */
#include "desktop/records/RecordFilter.h"

#include <algorithm>
#include <set>
#include <utility>

bool RecordFilter::Keeps(const RecordRow& row) const {
    // A row whose start isn't known passes the upper limit whatever its start says; its end must
    // still reach the range.
    return (allChannels || std::ranges::find(channels, row.channel) != channels.end()) &&
           (type == RECORDTYPE_ALL || row.type == type) && (row.start <= end || !row.isStartKnown) &&
           row.end >= begin;
}

void FilterRecords(std::vector<RecordRow>& rows, const RecordFilter& filter) noexcept {
    std::erase_if(rows, [&filter](const RecordRow& row) { return !filter.Keeps(row); });
    // What remains of a group stays together, however far apart its rows now begin.
    int before = -1;
    int group = -1;
    for (RecordRow& row : rows) {
        // Groups 0, 0, 2, 5 become 0, 0, 1, 2. The old number is kept for comparing, as the row
        // already holds the new one.
        if (row.group != before) ++group;
        before = std::exchange(row.group, group);
    }
}

FilterChoices GetFilterChoices(const std::vector<RecordRow>& rows) {
    FilterChoices choices;
    const KW_SOFT_BASE::CKWDateTime none;
    const auto cover = [&](const KW_SOFT_BASE::CKWDateTime& time) {
        // An empty time would otherwise become the earliest.
        if (time == none) return;
        choices.begin = choices.begin == none ? time : std::min(choices.begin, time);
        choices.end = std::max(choices.end, time);
    };
    std::set<int> channels;
    for (const RecordRow& row : rows) {
        channels.insert(row.channel);
        if (std::ranges::find(choices.types, row.type) == choices.types.end())
            choices.types.push_back(row.type);
        cover(row.GetNotedStart());
        cover(row.GetNotedEnd());
    }
    if (choices.begin == none) {
        GetLocalDateTime(&choices.begin);
        choices.end = choices.begin;
    }
    choices.channels.assign(channels.begin(), channels.end());
    return choices;
}
