#pragma once

#include <atomic>
#include <map>
#include <string>
#include <vector>

class IConfigPersistent;

// The settings of the program, each named like its item in section "UIConfig" of "config.xml". They belong to
// the GUI thread, which reads and writes them directly; others may read those that are atomic.
//
// Load comes once, when there is an application object and before anything looks here: the defaults come with
// it. Save keeps what was changed since.
class CAppConfig {
public:
    static CAppConfig* GetInstance();

    void Load(const IConfigPersistent& store);
    // The same as on a system of this language, numbered as below.
    void Load(const IConfigPersistent& store, int systemLanguage);
    // Writes what this program has changed since Load or the last Save, and what "config.xml" in the current
    // folder lacks. All else there stays: its user, or another running program, may have changed it
    // meanwhile. False when the file could not be written; it is then as it was.
    bool Save();

    std::atomic<int> Language = 0;  // 0 English, any other Chinese; the system's until the user chooses one

    // Folders, with a '/' at their end.
    std::wstring SnapPath;
    std::wstring VideoPath;
    std::wstring MapPath;
    // Records that are taken along go to VideoPath without a question. It is off at each start and never
    // saved.
    bool UseVideoPath = false;

    std::atomic<bool> ShowGPS = false;
    std::atomic<int> ShowTrace = 0;  // lines drawn over the video: 1 rules, 2 alarms, 4 tracks
    bool CleanIndex = false;         // empty the index folder at the end
    int VideoFormat = 0;             // of records that are taken along, see ExportFormats.h
    int SnapFormat = 1;              // of snapshots: 0 BMP, 1 JPEG

    // How many windows play together, as a decimal number, and the channel that each shows, window 1 first,
    // by that number.
    std::wstring windowNum;
    std::map<int, std::vector<std::wstring>> windowChannels;

    std::wstring softwareuse;  // only with "0" there are maps and the formatting of disks
    int MapType = 0;           // 0 offline, 1 online, 2 the third map page
    bool isForeign = false;

private:
    int systemLanguage_ = 0;
    std::map<std::wstring, std::wstring> kept_;  // the values by their items, as this program last saw them
};
