#pragma once

#include <vector>

#include "desktop/records/RecordRow.h"

// Which rows of the record browser are shown.
struct RecordFilter {
    bool allChannels = true;
    std::vector<int> channels = {};  // unless all
    ENUM_RECORDTYPES_EX type = RECORDTYPE_ALL;
    // Both belong to the range. Rows that lie partly in it are kept.
    KW_SOFT_BASE::CKWDateTime begin;
    KW_SOFT_BASE::CKWDateTime end;

    bool Keeps(const RecordRow& row) const;
};

// Drops the other rows and numbers the groups anew. Allocates nothing, so it can't fail.
void FilterRecords(std::vector<RecordRow>& rows, const RecordFilter& filter) noexcept;

// What there is to choose from among these rows.
struct FilterChoices {
    std::vector<int> channels;               // in their order
    std::vector<ENUM_RECORDTYPES_EX> types;  // in the order of the rows
    // All times that are known lie in between. Both are the present when there are none.
    KW_SOFT_BASE::CKWDateTime begin;
    KW_SOFT_BASE::CKWDateTime end;
};
FilterChoices GetFilterChoices(const std::vector<RecordRow>& rows);
