/*
 * Turns the outcome of an export into words for the user. One table holds a name and, for some
 * results, a reason; NameResult and ExplainResult both look there through FindWords, and
 * NameResult shows a value without a row as a percentage. WhyNotWritten makes such a result out of
 * an errno value.
 */
#include "desktop/base/ExportResult.h"

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "desktop/base/LangText.h"

namespace VEXO_MODULE {
namespace {

struct Words {
    DOWNLOAD_RESULT result;
    const wchar_t* name;
    const wchar_t* reason;
};
// Rows are found by their result, not by their place, so their order is free. Where the reason is
// null, ExplainResult gives empty text.
constexpr Words kWords[] = {
    {DOWNLOAD_INCOMPLETE, LangKey(L"Incomplete"), nullptr},
    {DOWNLOAD_BROKEN_OFF, LangKey(L"Incomplete"), nullptr},
    {DOWNLOAD_DISK_GONE, LangKey(L"Failed"), nullptr},
    {DOWNLOAD_NOT_WRITTEN, LangKey(L"Failed"), nullptr},
    {DOWNLOAD_SKIPPED, LangKey(L"Skip"), LangKey(L"There is nothing to save.")},
    {DOWNLOAD_TOO_LARGE, LangKey(L"Too large"),
     LangKey(L"This drive can't hold a file of that size. On FAT32 they end at 4 GB.")},
    {DOWNLOAD_NO_ROOM, LangKey(L"No room"), LangKey(L"The target drive has too little room for this one.")},
    {DOWNLOAD_UNREADABLE, LangKey(L"Unreadable"), LangKey(L"The recorder disk can't read it.")},
    {DOWNLOAD_ONLY_ZAV, LangKey(L"Only as ZAV"),
     LangKey(L"It can't become an AVI file, but can be saved as ZAV.")},
    {DOWNLOAD_ONLY_SOUND, LangKey(L"Sound alone"), LangKey(L"Nothing can be cut out of sound alone.")},
    {DOWNLOAD_UNCUT_AVI, LangKey(L"AVI files can't be cut."), nullptr},
    {DOWNLOAD_UNCUT, LangKey(L"Not cut out"),
     LangKey(L"This camera recorded more between the marks. Play this record, and cut the rest out of it.")},
};

const Words* FindWords(int value) {
    const auto found = std::ranges::find(kWords, value, &Words::result);
    return found == std::end(kWords) ? nullptr : found;
}

}  // namespace

DOWNLOAD_RESULT WhyNotWritten(int error) {
    if (error == EFBIG) return DOWNLOAD_TOO_LARGE;
    // A used-up quota counts as a full drive. The difference matters to a batch: EndsBatch is true
    // for DOWNLOAD_NOT_WRITTEN, but not for DOWNLOAD_NO_ROOM.
    return error == ENOSPC || error == EDQUOT ? DOWNLOAD_NO_ROOM : DOWNLOAD_NOT_WRITTEN;
}

std::wstring NameResult(int value) {
    const Words* const words = FindWords(value);
    // DOWNLOAD_DONE has no row and becomes "100%", just as 42 becomes "42%".
    return words ? GetLangText(words->name) : std::to_wstring(value) + L"%";
}

std::wstring ExplainResult(int value) {
    const Words* const words = FindWords(value);
    return words && words->reason ? GetLangText(words->reason) : L"";
}

}  // namespace VEXO_MODULE
