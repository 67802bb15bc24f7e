#pragma once

#include <gtest/gtest.h>

#include <QLoggingCategory>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "desktop/base/AppConfig.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/standin/StandInLoops.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/playmanager/standin/StandInPlayLogic.h"

inline std::string Utf8(const std::wstring& text) {
    return KW_SOFT_BASE::CKWStreamConvert(text.c_str(), KW_SOFT_BASE::CodePage::Utf8).ToString();
}

// Surroundings that keep what the user would see.
struct TestPage : IPlaybackSurroundings, IPlaybackRecords, IPlaybackWindows, IPlaybackTimeLine, IPlaybackBar {
    std::vector<RecordRow> rows;
    bool isFiltering = false, isReverse = false, hasSlices = false;
    int windowCount = 16, focus = 0;
    float sliderSpeed = 1;

    // Highlights are indexes into rows, while videos are window numbers.
    std::set<int> highlights, videos;
    std::map<int, std::uint32_t> pictures;  // the newest of each window, by its time
    std::map<int, std::string> times;       // "100-200" by windows
    std::map<int, std::uint32_t> places;    // of the handles on the time line
    bool isPlayShown = false, areMarksShown = false, isCutMenuShown = false;
    std::string notices;
    // Each entry ends with its own bar, as in "browser 1|records 24 0|", unlike notices, where the
    // bar stands between entries.
    std::string disks;          // what was told of them
    bool searchesNext = false;  // as soon as they are told
    std::string regions;        // the windows whose fisheye views were taken away
    int rests = 0;
    std::wstring folder, file;  // what the user chooses; "" cancels
    std::string slicePicture;   // that was asked for last
    std::string exports;        // the list of records that become files, and what was told of them
    std::string firstExport;    // what the list calls its first record
    std::function<void()> whenAsked = [] {};  // meanwhile
    // Weak, so that the page does not keep the controller alive. It is empty until PlaybackWorld
    // has created the controller.
    std::weak_ptr<CPlayManagerUILogic> controller;

    // One object plays all four parts, so what is told through one interface can be seen through
    // the others.
    IPlaybackRecords& GetPlaybackRecords() override { return *this; }
    IPlaybackWindows& GetPlaybackWindows() override { return *this; }
    IPlaybackTimeLine& GetPlaybackTimeLine() override { return *this; }
    IPlaybackBar& GetPlaybackBar() override { return *this; }

    // A view of rows, not a copy: it must not be used after rows has been replaced or has grown.
    std::span<const RecordRow> GetRecords() const override { return rows; }
    bool IsFiltering() const override { return isFiltering; }
    void SetRecordHighlight(const ChosenRecord& record, bool on) override {
        // A record that is no longer in the list gives a negative row, and nothing is highlighted.
        if (const int row = FindRow(rows, record); row >= 0) Set(highlights, row, on);
    }
    // Highlights are row numbers and would point at strange records if they outlived the rows.
    void ClearRecordList() override { rows.clear(), highlights.clear(); }
    void SetExternDisks(const std::vector<VEXO_MODULE::EXTERN_DISK>& found) override {
        disks += "browser " + std::to_string(found.size()) + "|";
        // Starts the search while the controller is still inside its call to the page, which tests
        // reentry.
        if (searchesNext) controller.lock()->GetDisks().SearchDiskRecord(0);
    }
    // The parameter hides the member of the same name: the files are counted here, not the
    // windows.
    bool SetDiskRecords(std::span<const _FILE_INFO> videos, std::span<const _FILE_INFO> snapshots) override {
        disks += "records " + std::to_string(videos.size()) + " " + std::to_string(snapshots.size()) + "|";
        return true;
    }
    void ShowFormatDialog(const std::vector<VEXO_MODULE::EXTERN_DISK>& found) override {
        disks += "dialog " + std::to_string(found.size()) + "|";
    }
    std::wstring AskForFolder() override {
        // Runs before the answer is read, so the hook can change the controller's state and even
        // the answer itself.
        whenAsked();
        return folder;
    }
    std::wstring AskForFile(const wchar_t* proposedName) override {
        whenAsked();
        // No separator is put between the two, so file has to end with one: "out/" and "a.mp4"
        // give "out/a.mp4". An empty file stays empty, since a bare proposed name would no longer
        // mean cancel.
        return file.empty() ? file : file + proposedName;
    }
    void ShowMessage(const wchar_t* text) override { Note(text, ""); }
    void ShowExports(const wchar_t* title, const std::vector<std::wstring>& records, std::size_t) override {
        // Assigned, not appended: a new list drops the progress of the one before. A title
        // "Export" with two records, then 50 percent for record 0, reads "Export 2 0:50".
        exports = Utf8(title) + " " + std::to_string(records.size());
        firstExport = records.empty() ? "" : Utf8(records.front());
    }
    void SetExportPercent(int record, int value) override {
        exports += " " + std::to_string(record) + ":" + std::to_string(value);
    }
    void SetExportName(int record, const std::wstring& path) override {
        exports += " " + std::to_string(record) + ":" + Utf8(path);
    }
    int GetWindowCount() const override { return windowCount; }
    int GetFocusWindow() const override { return focus; }
    void SetFocusWindow(int window) override {
        if (window == focus) return;
        // The focus moves before the controller hears of it, so a GetFocusWindow from within
        // ChangeAudio already gives the new window. Choosing the focused window again never gets
        // this far.
        const int old = std::exchange(focus, window);
        if (const auto each = controller.lock()) each->ChangeAudio(window, old);
    }
    void SetWindowVideo(int window, bool on) override {
        Set(videos, window, on);
        // Dropped on both switches: a window that is turned on again must look "loading" until a
        // new picture arrives, not show the old one.
        pictures.erase(window);
    }
    void ShowPicture(int window, const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO&) override {
        // Erased first, so that an empty picture takes the old one away instead of leaving it.
        pictures.erase(window);
        if (picture) pictures[window] = picture.time;
    }
    // "700" for the picture of that time, "loading" or "empty".
    std::string GetLook(int window) const {
        // The video switch counts first: a picture that came for a window without video still
        // looks "empty".
        if (!videos.contains(window)) return "empty";
        const auto found = pictures.find(window);
        return found == pictures.end() ? "loading" : std::to_string(found->second);
    }
    void RemoveFisheyeRegion(int window) override { regions += std::to_string(window) + " "; }
    void SelectLayoutForCount(int count, bool force) override {
        // Wishes that are not forced are ignored, so the count a test has set stays.
        if (force) windowCount = count;
    }
    void SetChannelRecord(int window, const RecordRow&, std::uint32_t start, std::uint32_t end) override {
        times[window] = std::to_string(start) + "-" + std::to_string(end);
    }
    void RemoveChannel(int window) override { times.erase(window); }
    void SetPosition(int window, std::uint32_t time) override { places[window] = time; }
    std::uint32_t GetPosition(int window) const override {
        const auto found = places.find(window);
        // A handle that was never placed reads as 0, the same as one placed at 0.
        return found == places.end() ? 0 : found->second;
    }
    void ShowCutMarks(bool on) override { areMarksShown = on; }
    void SetPlayPauseState(bool playing) override { isPlayShown = playing; }
    bool IsReverseChecked() const override { return isReverse; }
    void UncheckReverse() override { isReverse = false; }
    float ReadSliderSpeed() override { return sliderSpeed; }
    void ShowCutMenuButton(bool on) override { isCutMenuShown = on; }
    bool HasSlicePlayers() const override { return hasSlices; }
    // Nothing is written to a file; window and path are kept as text, and the image type is
    // ignored.
    void SnapSlice(int window, const std::wstring& path, VEXO_MODULE::PM_IMAGE_TYPE) override {
        slicePicture = std::to_string(window) + " " + Utf8(path);
    }
    void ContinueClose() override { ++rests; }
    void ShowNotification(const wchar_t* text, int milliseconds) override {
        // The duration is part of the text here but not for modal ones: "Saved" for 3000 and then
        // a modal "Failed" read "Saved 3000|Failed".
        Note(text, " " + std::to_string(milliseconds));
    }
    void ShowNotificationModal(const wchar_t* text, int) override { Note(text, ""); }

private:
    static void Set(std::set<int>& values, int value, bool on) {
        if (on)
            values.insert(value);
        else
            values.erase(value);
    }
    void Note(const wchar_t* text, const std::string& more) {
        notices += (notices.empty() ? "" : "|") + Utf8(text) + more;
    }
};

// The controller between a play logic and surroundings that do as the test says.
struct PlaybackWorld {
    static constexpr int kCameras = 4;

    // Rows stand as a disk's do: one record of each camera in every group.
    explicit PlaybackWorld(int groups = 6) {
        QLoggingCategory::setFilterRules("default.debug=false\ndefault.info=false");  // millions of lines
        settings.windowNum = L"4";
        settings.windowChannels[4] = {L"1", L"2", L"3", L"4"};
        page->rows = MakeRows(groups, L"disk/");
        controller = CPlayManagerUILogic::CreateInstance(page, logic, settings);
        // Has to follow the creation, so whatever the controller tells the page while it is being
        // created finds no controller here.
        page->controller = controller;
        // Work left over from the start is run and its requests are forgotten, so that the first
        // Requests() shows what the test itself caused.
        loops.RunAll();
        logic->requests.clear();
    }

    // Row 5, for example, is channel 2 in group 1, lasts from 2000 to 3000 and has the path folder
    // + "5".
    static std::vector<RecordRow> MakeRows(int groups, const std::wstring& folder) {
        std::vector<RecordRow> rows;
        for (int i = 0; i < groups * kCameras; ++i) {
            RecordRow row;
            row.channel = i % kCameras + 1;
            row.group = i / kCameras;
            row.kibibytes = 1000;
            row.start = KW_SOFT_BASE::CKWDateTime::FromTime(1000 * static_cast<unsigned>(row.group + 1));
            // The end equals the start of the next group, so the records of one camera follow each
            // other without a gap.
            row.end = KW_SOFT_BASE::CKWDateTime::FromTime(1000 * static_cast<unsigned>(row.group + 2));
            row.location = std::make_shared<std::wstring>(folder + std::to_wstring(i));
            rows.push_back(row);
        }
        return rows;
    }

    // As the browser does it after a search or a filter.
    void ReplaceRows(const std::wstring& folder) {
        page->rows = MakeRows(6, folder);
        page->highlights.clear();
        // The new rows must be in place by now, since the controller is asked by row number.
        for (int row = 0; row < std::ssize(page->rows); ++row)
            if (controller->GetRecordChoice().IsRecordPlaying(row)) page->highlights.insert(row);
    }
    // What was asked of the play logic since the last time.
    std::string Requests() {
        loops.RunAll();
        std::string text;
        // Taking the list empties it, so each request is reported once. Code that searches
        // logic->requests later will not find those taken here.
        for (const std::string& each : std::exchange(logic->requests, {}))
            text += (text.empty() ? "" : "|") + each;
        return text;
    }
    // Every request is carried out and answered until nothing moves any more.
    void Settle() {
        loops.RunAll();
        while (!logic->answers.empty()) {
            logic->DeliverAll();
            // An answer can set off tasks that ask for more, so the loops run again before the
            // answers are checked.
            loops.RunAll();
        }
    }
    // Calls the ticks directly, without running the loops or delivering answers. Whoever needs the
    // effects of a tick must call Settle or RunAll afterwards.
    void Seconds(int count) {
        for (; count > 0; --count) {
            for (int quarter = 0; quarter < 4; ++quarter) controller->OnQuarterSecond();
            controller->OnSecond();
        }
    }
    // What a double click does, before anything has moved.
    void Choose(int firstWindow, const std::vector<int>& rows, int closeAllInGroup = 1) {
        // The numbers are looked up in the present rows; the controller gets records, not indexes.
        controller->PlaySelectedRecords(firstWindow, ChooseRecords(page->rows, rows), closeAllInGroup, 0);
    }
    void Play(int firstWindow, const std::vector<int>& rows) {
        Choose(firstWindow, rows);
        Settle();
    }
    // Throws when the window has no player, so a test must have let the opening finish first.
    PlayHandle Player(int window) const { return logic->players.at(window).handle; }
    // For events whose arguments begin with the window and end with the handle. The handle is read
    // now, so an event still queued when the window gets another player carries the old one.
    template <typename Method, typename... Arguments>
    void Tell(int window, Method event, Arguments... arguments) {
        logic->Post(event, window, arguments..., Player(window));
    }
    void Picture(int window, std::uint32_t time) {
        RENDER_VIDEOINFO picture{.memory = std::make_shared<std::uint8_t>(), .picture = {}};
        picture.time = time;
        // This event names its player by the handle in front and has no window, so Tell does not
        // fit it.
        logic->Post(&ICommonPlayLogicRet::OnDDRenderSubWinExFE, Player(window), picture,
                    std::shared_ptr<void>(), RENDER_VIDEOINFO{});
    }
    void End(int window) { Tell(window, &ICommonPlayLogicRet::OnFileEnd); }
    void Times(int window, std::uint32_t start, std::uint32_t end) {
        Tell(window, &ICommonPlayLogicRet::OnPlayTimeInfoChanged, start, end);
    }

    // "0:3 2:7": windows and the numbers in the paths that their players have.
    std::string Playing() const {
        std::string text;
        for (const auto& [window, player] : logic->players)
            text += (text.empty() ? "" : " ") + std::to_string(window) + ":" +
                    Utf8(player.path.substr(player.path.find(L'/') + 1));
        return text;
    }

    // Members are destroyed in reverse order, so the loops outlast this world's hold on logic,
    // page and controller.
    CStandInLoops loops;
    CAppConfig settings;
    std::shared_ptr<CStandInPlayLogic> logic = std::make_shared<CStandInPlayLogic>();
    std::shared_ptr<TestPage> page = std::make_shared<TestPage>();
    std::shared_ptr<CPlayManagerUILogic> controller;
};

// A table of these: what users do, and what they see.
struct PlaybackCase {
    const char* name;
    // Returns what was seen as text, which must equal want exactly.
    std::function<std::string(PlaybackWorld&)> act;
    std::string want;
};

inline void RunCases(const std::vector<PlaybackCase>& cases) {
    for (const PlaybackCase& c : cases) {
        SCOPED_TRACE(c.name);
        // A fresh world for each case, so none depends on those before it; a mismatch does not
        // stop the rest.
        PlaybackWorld world;
        EXPECT_EQ(c.act(world), c.want);
    }
}

inline std::string YesOrNo(bool value) { return value ? "yes" : "no"; }
