#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "desktop/base/KWDateTime.h"

// What the name of an exported record tells.
struct RecordName {
    std::wstring device;  // empty for a cut
    int channel = 0;      // from 1, in 24 bits; 0 for a cut whose camera wasn't known
    int extraStream = 0;  // from 1 to 127; 0 is the main stream
    // All 0 when the recorder had noted none. So is an end that isn't later than the start: the clock was set
    // back meanwhile, as each autumn, when an hour's record goes from 02:00:00 to 02:00:00.
    KW_SOFT_BASE::CKWDateTime start;
    KW_SOFT_BASE::CKWDateTime end;
};

// Reads the names that recorders give to exported records:
//   device_ch2_20230101120000_20230101130000.zav
// with "main_" or "extra3_" before the times where a camera has several streams. Fourteen zeros stand for a
// time that nobody knows. What this program cuts out of records is called "Cut2_…" and so on.
class CNamingRuleParser {
public:
    // Extensions are written with their dot, in small letters.
    explicit CNamingRuleParser(std::vector<std::wstring> extensions = OfExports());

    // Whatever the case of its letters.
    bool IsAcceptedExtension(std::wstring_view extension) const;

    // Nothing for other names.
    std::optional<RecordName> Parse(std::wstring_view fileName) const;
    // Takes only letters and digits in the device's name, and the times as they are.
    std::optional<RecordName> ParseByGroups(std::wstring_view fileName) const;
    // The path of the same record with these times, where its name tells any; 0 stays as it is. What ends in
    // the second of its start lasts up to the next one: an end is believed only when it is later than the
    // start. Of what ends before nobody knows when that was.
    std::string WithTimes(const std::string& path, std::uint32_t start, std::uint32_t end = 0) const;
    // "2023-1-31"
    std::optional<KW_SOFT_BASE::CKWDateTime> ParseDate(std::wstring_view text) const;

private:
    static std::vector<std::wstring> OfExports();

    std::vector<std::wstring> extensions_;
};
