// The picture that a window shows becomes a file.

#include <chrono>
#include <cwchar>
#include <filesystem>
#include <iterator>
#include <memory>

#include "desktop/base/AppConfig.h"
#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

using namespace LumaplayBase;

namespace {

// "20240315090000_"
std::wstring NameTime(std::uint32_t time) {
    // A time of 15 March 2024, 09:00:00 comes out as 20240315090000 with an underscore, which
    // keeps the number that follows apart from the seconds.
    const auto date = KW_SOFT_BASE::CKWDateTime::FromTime(time);
    wchar_t text[80];
    std::swprintf(text, std::size(text), L"%4d%02d%02d%02d%02d%02d_", date.year, date.month, date.day,
                  date.hour, date.minute, date.second);
    return text;
}

// Tells apart the snapshots of a second.
int GetClockNumber() {
    using namespace std::chrono;
    // The remainder is taken before the cast, so the result is from 0 to 9999 however long the
    // clock has run: 12,345,678 microseconds give 5678. It comes round again every 10 ms, so it is
    // only a first guess that SnapPicture still has to check.
    const auto sinceStart = steady_clock::now().time_since_epoch();
    return static_cast<int>(duration_cast<microseconds>(sinceStart).count() % 10'000);
}

}  // namespace

void CPlayManagerUILogic::SnapPicture(int window) {
    // 10 << 20 is 10,485,760 bytes, or 10 MiB.
    constexpr std::uint64_t kLeastRoom = 10 << 20;
    std::wstring folder = settings_.SnapPath;
    // An empty setting stays empty: a slash alone would turn the name into one in the root folder.
    if (!folder.empty() && !folder.ends_with(L'/')) folder += L'/';
    if (!HasRoom(folder, kLeastRoom,
                 GetLangText(L"There is a few disk space, pertinent operation may be failed!")))
        return;
    // At 64 times its speed a record is far ahead of the time line.
    const auto found = windows_.find(window);
    std::uint32_t time = found == windows_.end() ? 0 : found->second.shown;
    const bool isSlice = Around().HasSlicePlayers();
    // 0 stands for a time that isn't known. The window's own comes first, then the position of the
    // player, asked with -1 for records in step, and at last the PC's local time, so that the name
    // has a date in any case.
    if (time == 0) time = Around().GetPosition(isInStep_ && !isSlice ? -1 : window);
    if (time == 0) {
        KW_SOFT_BASE::CKWDateTime now;
        GetLocalDateTime(&now);
        time = now.ToTime();
    }

    // Whatever the setting holds besides JPEG becomes BMP, so type and suffix agree.
    const auto type = settings_.SnapFormat == VEXO_MODULE::PM_IMAGE_JPEG ? VEXO_MODULE::PM_IMAGE_JPEG
                                                                         : VEXO_MODULE::PM_IMAGE_BMP;
    const std::wstring start = folder + NameTime(time),
                       suffix = type == VEXO_MODULE::PM_IMAGE_JPEG ? L".jpg" : L".bmp";
    // Shared with the task, which has copies of all else it uses: it can still write here after
    // this method has returned.
    const auto path = std::make_shared<std::wstring>();
    const bool isFound = Around().RunBeside([=, taken = snapshots_] {
        std::error_code error;
        int number = GetClockNumber();
        // Names in `taken` may have no file yet, as pictures are saved later by another thread.
        // The number just counts on, from 9999 to 10000 too. Where the folder can't be looked at,
        // exists() answers false and the loop ends.
        do *path = start + std::to_wstring(number++) + suffix;
        while (taken.contains(*path) || std::filesystem::exists(*path, error));
    });
    if (!isFound) return;
    snapshots_.insert(*path);
    if (isSlice) return Around().SnapSlice(window, *path, type);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SnapPicure, PAGE_MAIN, window, *path, type);
}

void CPlayManagerUILogic::Task_SnapPicure_Ret(int result, int) {
    // Only a result of 0 is told; a saved picture brings no message.
    if (!result) Refuse(GetLangText(L"The snapshot could not be saved."));
}
