#pragma once

#include <string>

// What becomes of something that is taken along as a file: a record, a piece of one, or a picture. Whoever
// shows it has the words from here, so that they mean the same everywhere. The guides explain them.

namespace VEXO_MODULE {

// What OnDownloadPercent tells besides 0 to 99. A batch goes on after those that concern one file alone.
enum DOWNLOAD_RESULT : int {
    DOWNLOAD_DONE = 100,        // the file is whole, has its name, and has reached its disk
    DOWNLOAD_INCOMPLETE = 101,  // the same, but something is missing that the disk couldn't give
    DOWNLOAD_BROKEN_OFF = 102,  // the file ends where the disk went; ends the batch
    DOWNLOAD_DISK_GONE = -1,    // before it gave anything of this one; ends the batch
    DOWNLOAD_NOT_WRITTEN = -2,  // the target can't be written; ends the batch
    DOWNLOAD_SKIPPED = -3,      // there is nothing to save: no picture lies between the marks, for example
    DOWNLOAD_TOO_LARGE = -4,    // the drive has no files of its size: those of FAT32 end at 4 GiB
    DOWNLOAD_NO_ROOM = -5,      // the drive has too little for this one
    DOWNLOAD_UNREADABLE = -6,   // the disk can give nothing of it
    DOWNLOAD_ONLY_ZAV = -9,     // nothing that other players could show: it is encrypted, or sound alone
    DOWNLOAD_ONLY_SOUND = -10,  // it has no pictures between which it could be cut
    // Of what lies between the marks of a cut. Nothing is tried then.
    DOWNLOAD_UNCUT_AVI = -7,  // AVI files can't be cut
    DOWNLOAD_UNCUT = -8,      // the camera has more there than the record that is cut
};

constexpr bool IsDiskGone(int result) {
    return result == DOWNLOAD_BROKEN_OFF || result == DOWNLOAD_DISK_GONE;
}
// There is no such file in the batch.
constexpr bool IsLeftOut(int result) { return result == DOWNLOAD_UNCUT_AVI || result == DOWNLOAD_UNCUT; }
constexpr bool EndsBatch(int result) { return IsDiskGone(result) || result == DOWNLOAD_NOT_WRITTEN; }

// Why a file couldn't be written, by the errno value of the first call that failed.
DOWNLOAD_RESULT WhyNotWritten(int error);

// For the user: "42%", "No room".
std::wstring NameResult(int value);
// What he can do about it, or why it is so; empty where the name says all.
std::wstring ExplainResult(int value);

}  // namespace VEXO_MODULE
