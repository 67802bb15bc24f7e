#include "desktop/playback/PlaybackPage.h"

#include <QAbstractButton>
#include <QLabel>
#include <QMenu>
#include <QWidget>
#include <QtTest/QTest>
#include <algorithm>
#include <string>
#include <vector>

#include "desktop/base/AppConfig.h"
#include "desktop/base/standin/StandInLoops.h"
#include "desktop/playback/MainTimeLine.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlayWinManager.h"
#include "desktop/playmanager/standin/StandInPlayLogic.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/vexomodule/standin/StandInPlayModule.h"
#include "testkit/QtTest.h"

namespace {

constexpr std::uint32_t kNoon = 1'714'564'800;  // on the 1st of May 2024

struct TestPage : CPlaybackPage, IPlaybackRecords {
    IPlaybackRecords& GetPlaybackRecords() override { return *this; }
    std::span<const RecordRow> GetRecords() const override { return rows; }
    void ShowNotificationModal(const wchar_t* text, int) override { notices += text; }
    std::wstring AskForFile(const wchar_t* name) override {
        proposed = name;
        return {};
    }

    std::vector<RecordRow> rows;
    std::wstring notices;
    std::wstring proposed;  // for a cut
};

// The page over a play logic that plays nothing, used by the mouse.
class PlaybackPage : public testkit::QtTest {
protected:
    PlaybackPage() {
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        for (int i = 0; i < 16; ++i) {
            RecordRow row;
            row.channel = i + 1;
            row.location = std::make_shared<std::wstring>(L"record " + std::to_wstring(i));
            page->rows.push_back(row);
        }
        host.resize(1000, 700);
        page->Create(&host, std::make_shared<VEXO_MODULE::CStandInPlayModule>(), logic, settings);
        page->GetPlayWinManager().GetView()->MoveWindow(0, 0, 1000, 560);
        page->GetTimeLine().GetView()->MoveWindow(0, 560, 1000, 139);
        host.show();
        settle();
        requests();
    }

    void settle() {
        loops.RunAll();
        while (!logic->answers.empty()) {
            logic->DeliverAll();
            loops.RunAll();
        }
    }
    // What the play logic was asked since the last time.
    std::string requests() {
        settle();
        std::string text;
        for (const std::string& each : std::exchange(logic->requests, {}))
            text += (text.empty() ? "" : "|") + each;
        return text;
    }
    void play(const std::vector<int>& rows) {
        page->GetController().PlaySelectedRecords(0, ChooseRecords(page->rows, rows), 0, 0);
        settle();
        for (const auto& [window, player] : logic->players)
            logic->Post(&ICommonPlayLogicRet::OnPlayTimeInfoChanged, window, kNoon - 600, kNoon + 600,
                        player.handle);
        requests();
    }

    void click(QPoint at) {
        QWidget* const widget = host.childAt(at);
        ASSERT_NE(widget, nullptr);
        QTest::mouseClick(widget, Qt::LeftButton, {}, widget->mapFrom(&host, at));
    }
    // The button of the play bar that tells this of itself.
    QAbstractButton* button(const char* toolTip) {
        for (auto* const each : host.findChildren<QAbstractButton*>())
            if (each->isVisible() && each->toolTip() == toolTip) return each;
        ADD_FAILURE() << "no button " << toolTip;
        return nullptr;
    }
    std::string press(const char* toolTip) {
        if (QAbstractButton* const found = button(toolTip)) QTest::mouseClick(found, Qt::LeftButton);
        return requests();
    }
    QPoint onBar(int x, int y) {
        const QWidget* const bar =
            static_cast<QWidget*>(page->GetPlayWinManager().GetPlayBar().GetView()->GetUIWnd());
        return bar->mapTo(&host, {x, y});
    }
    bool shows(const char* text) {
        const auto labels = host.findChildren<QLabel*>();
        return std::ranges::any_of(labels, [text](const QLabel* label) { return label->text() == text; });
    }
    bool isOn(const char* toolTip) { return button(toolTip)->isChecked(); }

    CStandInLoops loops;
    CAppConfig settings;
    std::shared_ptr<CStandInPlayLogic> logic = std::make_shared<CStandInPlayLogic>();
    std::shared_ptr<TestPage> page = std::make_shared<TestPage>();
    QWidget host;
};

TEST_F(PlaybackPage, PlayBarSteersWhatPlays) {
    play({0, 1});
    static constexpr struct {
        const char* button;
        const char* requests;
    } presses[] = {
        {"Pause", "Task_Pause 1"},
        {"Next Frame", "Task_OneStepPlay 1"},
        {"Previous Frame", "Task_OneStepPlay 0"},
        {"Next Frame", "Task_OneStepPlay 1"},
        {"Play", "Task_SetPlaySpeed 1|Task_Pause 0|Task_SetPlayDirection 1"},
        {"Mute", "Task_MutePlay 1 1"},
        {"Unmute", "Task_MutePlay 0 1"},
        {"Next Group", "Task_Play 1 2|Task_OpenAudio 1|Task_SetPlayDirection 1|Task_SetPlaySpeed 1"},
        {"Close", "StopDisplay 0|StopDisplay 1|Task_Stop 0|Task_Stop 1"},
    };
    for (const auto& [name, wanted] : presses) EXPECT_EQ(press(name), wanted) << name;
    EXPECT_FALSE(isOn("Play"));
}

TEST_F(PlaybackPage, RowsOfTheTimeLineAreNamedByTheirChannels) {
    page->rows[1].channel = -1;  // nobody knows
    play({4, 1});
    CKWPlayProgressPanel& timeLine = page->GetTimeLine().GetPlayProgressPanel();
    EXPECT_EQ(timeLine.GetChannel(0)->name, L"5");
    EXPECT_EQ(timeLine.GetChannel(1)->name, L"");
}

TEST_F(PlaybackPage, PlaysBackwardOnceRecordsAreIndexed) {
    play({0});
    EXPECT_EQ(press("Play Back"), "");
    EXPECT_NE(std::exchange(page->notices, {}), L"");
    EXPECT_FALSE(isOn("Play Back"));

    logic->Post(&ICommonPlayLogicRet::OnFileRefFinished, 0, 1, logic->players.at(0).handle);
    requests();
    EXPECT_EQ(press("Play Back"), "Task_SetPlayDirection 0");
    EXPECT_TRUE(isOn("Play Back"));
    press("Pause");
    EXPECT_EQ(press("Play"), "Task_SetPlaySpeed 1|Task_Pause 0|Task_SetPlayDirection 0");
    EXPECT_EQ(press("Play Back"), "Task_SetPlayDirection 1");
    EXPECT_EQ(page->notices, L"");
}

TEST_F(PlaybackPage, SlidersSetSpeedAndVolume) {
    play({0});
    press("Pause");
    const QPoint speed = onBar(304, 30), volume = onBar(455, 30);
    click(speed + QPoint(2, 0));
    EXPECT_EQ(requests(), "Task_SetPlaySpeed 0.015625");
    EXPECT_TRUE(shows("1/64X"));
    click(speed + QPoint(114, 0));
    EXPECT_EQ(requests(), "Task_SetPlaySpeed 64");
    EXPECT_TRUE(shows("64X"));
    EXPECT_EQ(press("Next Frame"), "Task_OneStepPlay 1");
    EXPECT_EQ(press("Previous Frame"), "");  // the file would be read again for each picture
    EXPECT_NE(page->notices, L"");

    click(volume + QPoint(79, 0));
    EXPECT_EQ(requests(), "Task_SetPlayVolume 100 0");
    click(volume);
    EXPECT_EQ(requests(), "Task_MutePlay 1 0|Task_SetPlayVolume 0 0");
    EXPECT_TRUE(isOn("Unmute"));
    click(volume + QPoint(40, 0));
    EXPECT_EQ(requests(), "Task_MutePlay 0 0|Task_SetPlayVolume 50 0");
}

TEST_F(PlaybackPage, EveryButtonCanBePressedWithNothingPlaying) {
    for (int round = 0; round < 2; ++round) {
        for (auto* const each : host.findChildren<QAbstractButton*>())
            if (each->isVisible() && each->toolTip() != "Sync Play") QTest::mouseClick(each, Qt::LeftButton);
        EXPECT_FALSE(isOn("Play"));
        press("Sync Play");
    }
    EXPECT_TRUE(logic->players.empty());
    play({3});
    EXPECT_EQ(logic->players.size(), 1u);
    EXPECT_TRUE(isOn("Pause"));
}

TEST_F(PlaybackPage, ChecksNoRecordsOfOtherFormats) {
    page->rows[3].fileKind = VEXO_OBJECT_AVI;
    play({3});
    press("WaterMark");
    EXPECT_EQ(page->notices, L"No record played or this format is not supported...");
}

TEST_F(PlaybackPage, SoundAndTimeLineFollowTheChosenWindow) {
    play({0, 1, 2});
    click({200, 100});
    EXPECT_EQ(requests(), "Task_CloseAudio 2|Task_OpenAudio 0");
    click({800, 400});  // nothing plays there
    EXPECT_EQ(requests(), "Task_CloseAudio 0|Task_OpenAudio 3");
    click({800, 100});
    EXPECT_EQ(requests(), "Task_CloseAudio 3|Task_OpenAudio 1");

    // The second row of the time line; its record lies around noon.
    const QPoint noon(156 + 400, 560 + 20 + 23 + 12);
    click(noon);
    EXPECT_EQ(requests(), "Task_Seek 1 " + std::to_string(kNoon));
    press("Cut: show the marks");
    click({800, 400});
    click(noon);  // there are no marks now, until this chooses a window that plays
    EXPECT_EQ(requests(),
              "Task_CloseAudio 1|Task_OpenAudio 3|Task_CloseAudio 3|Task_OpenAudio 1|Task_Seek 1 " +
                  std::to_string(kNoon));
    EXPECT_EQ(page->GetPlayWinManager().GetFocusWindow(), 1);
    click(noon);
    EXPECT_EQ(requests(), "");
    click(noon - QPoint(0, 23));  // also by a mark
    EXPECT_EQ(requests(), "Task_CloseAudio 1|Task_OpenAudio 0");
}

// A smaller layout hides windows that play on. Their rows stay, and bring them back.
TEST_F(PlaybackPage, RowsLeadToTheirWindows) {
    play({0, 1, 2, 3});
    page->GetPlayWinManager().SelectLayoutForCount(1, true);
    EXPECT_EQ(page->GetPlayWinManager().GetFocusWindow(), 0);
    const QPoint third(156 + 100, 560 + 20 + 2 * 23 + 12);  // beside its record
    click(third);
    EXPECT_EQ(page->GetPlayWinManager().GetFocusWindow(), 2);
    EXPECT_EQ(page->GetPlayWinManager().GetWindowCount(), 4);

    QTest::mouseDClick(host.childAt({200, 400}), Qt::LeftButton);  // enlarges it
    click(third);
    EXPECT_EQ(host.childAt({800, 100}), host.childAt({200, 400}));
}

// One that was never shown has no size for the views of a fisheye, until it is.
TEST_F(PlaybackPage, FisheyesWaitForRoom) {
    page->GetController().PlaySelectedRecords(5, {ChooseRecord(page->rows, 0)}, 0, 0);
    settle();
    requests();
    logic->Post(&ICommonPlayLogicRet::OnFishEyeStart, 5, logic->players.at(5).handle);
    EXPECT_EQ(requests(), "");
    page->GetPlayWinManager().SelectLayoutForCount(9, true);
    EXPECT_EQ(requests().substr(0, 24), "Task_SetFisheyeParameter");
}

// Slices play at their own speed, and what is played on from one of them begins with it.
TEST_F(PlaybackPage, SlicesKeepTheSpeedSliderInTheMiddle) {
    const QPoint fast = onBar(304 + 114, 30);
    click(fast);
    EXPECT_TRUE(shows("64X"));
    page->SelectSliceRecord(ChooseRecord(page->rows, 0));
    settle();
    press("SlicePreview");
    ASSERT_TRUE(page->GetSlicePreview().IsPreviewing());
    EXPECT_TRUE(shows("1X"));
    click(fast);
    EXPECT_TRUE(shows("1X"));
}

TEST_F(PlaybackPage, CutMarksGoWithTheirMenu) {
    play({0});
    const QPoint marks(156 + 398, 560 + 20 + 12);  // in the record, left of its middle
    press("Cut: show the marks");
    click(marks);
    EXPECT_EQ(requests(), "");  // it has moved the left mark
    const auto cut = [&] {
        page->GetController().GetTakeAlong().CutRecord(1);
        return page->proposed;
    };
    const std::wstring before = cut();
    EXPECT_NE(before.find(L"_2024050111"), before.npos) << QString::fromStdWString(before).toStdString();
    press("Cut: show the marks");
    press("Cut: save what is marked");
    auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_NE(menu, nullptr);
    QTest::keyClick(menu, Qt::Key_Escape);
    QApplication::processEvents();
    click(marks);
    EXPECT_NE(requests(), "");
    press("Cut: show the marks");
    EXPECT_EQ(cut(), before);
}

TEST_F(PlaybackPage, NoRecordPlaysBehindAnEnlargedWindow) {
    const auto isSeen = [this](QPoint at) {
        const QWidget* const window = host.childAt(at);
        return window && window != host.childAt({200, 100});
    };
    for (const std::vector<int>& rows : {std::vector{0, 1, 2, 3}, std::vector{0}}) {
        click({800, 400});
        QTest::mouseDClick(host.childAt({800, 400}), Qt::LeftButton);
        EXPECT_FALSE(isSeen({800, 400}));
        play(rows);
        EXPECT_TRUE(isSeen({800, 400}));
        press("Close");
    }
}

TEST_F(PlaybackPage, ClosesOneWindowByItsOwnButton) {
    play({0, 1, 2});
    const QPoint corner(48 + 470 - 14, 254 + 14);  // of the third one
    QTest::mouseMove(host.childAt(corner));
    click(corner);
    EXPECT_EQ(requests(), "StopDisplay 2|Task_Stop 2");
    EXPECT_EQ(logic->players.size(), 2u);
}

TEST_F(PlaybackPage, MakesRoomForRecords) {
    CKWVideoWindow& windows = page->GetPlayWinManager().GetVideoWindow();
    static constexpr struct {
        int records;
        bool force;
        int windows;
    } cases[] = {{0, true, 4},   {3, true, 4},    {1, true, 1},  {5, false, 6},
                 {2, false, 6},  {7, false, 8},   {9, false, 9}, {10, false, 13},
                 {13, true, 13}, {14, false, 16}, {4, true, 4},  {17, false, 4}};
    for (const auto& [records, force, wanted] : cases) {
        page->GetPlayWinManager().SelectLayoutForCount(records, force);
        EXPECT_EQ(windows.GetCurrentSubWinCount(), wanted) << records;
    }
    const QPoint six(24, 142);
    for (int times = 0; times < 2; ++times) {
        click(six);
        EXPECT_EQ(windows.GetCurrentSubWinCount(), 6);
        EXPECT_TRUE(dynamic_cast<QAbstractButton*>(host.childAt(six))->isChecked());
    }
}

}  // namespace
