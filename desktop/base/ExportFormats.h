#pragma once

#include <iterator>

#include "qzplay/include/vexo.h"

// What records can be taken along as. A new format is a row here: the settings offer it, files get its
// ending, and the play library writes it.

namespace VEXO_MODULE {

// The numbers, which the settings keep, are the places of the rows.
enum EXPORT_FORMAT : int { EXPORT_ZAV = 0, EXPORT_AVI = 1 };

struct ExportFormat {
    const wchar_t* name;
    const wchar_t* ending;
    int recordType;  // VEXO_RECORD_…; kAsRecorded: the recorder's own frames, byte for byte
};

inline constexpr int kAsRecorded = VEXO_RECORD_STREAM;
inline constexpr ExportFormat kExportFormats[] = {
    {L"ZAV", L".zav", kAsRecorded},
    {L"AVI", L".avi", VEXO_RECORD_AVI},
};

constexpr bool IsExportFormat(int number) { return number >= 0 && number < std::ssize(kExportFormats); }

}  // namespace VEXO_MODULE
