/*
 * Puts the browser into a real window over CStandInPlayLogic and CStandInPlayModule, so that tests
 * can use it by mouse and read what came of it. BrowserPage is the page around it: it answers
 * questions from its fields and collects notices. BrowserWorld makes logic, page and controller,
 * and then the browser on host. A test fills logic->videos, acts through the controls and reads
 * Requests(), Notices() or Playing(). These call Settle() first, because answers wait in the logic
 * until they are delivered.
 */
#pragma once

#include <QAbstractButton>
#include <QCheckBox>
#include <QComboBox>
#include <QDateTimeEdit>
#include <QDialog>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTableView>
#include <QTimer>
#include <QtTest/QTest>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "desktop/base/AppConfig.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/standin/StandInLoops.h"
#include "desktop/browser/DownloadRecordDlg.h"
#include "desktop/browser/FileList.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/playmanager/standin/StandInPlayLogic.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/vexomodule/standin/StandInPlayModule.h"
#include "infra/Utils/PackedTime.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

using KW_SOFT_BASE::ToUtf8;

// The page around the browser.
struct BrowserPage : IPlaybackSurroundings, IPlaybackWindows {
    // Still empty while the controller is made; BrowserWorld's constructor sets it afterwards.
    // GetPlaybackRecords() dereferences it and can't be used before that.
    std::shared_ptr<CFileListEventImp> browser;
    std::string notices;
    std::vector<VEXO_MODULE::EXTERN_DISK> offered;  // for a format
    std::wstring folder;                            // that the user chooses; "" cancels
    std::function<void()> whenAsked = [] {};        // meanwhile
    // Not owned. ShowExports() needs it, so a test that gets that far sets it to its own dialog,
    // and clears it before that dialog goes.
    CDownloadRecordEventImp* exports = nullptr;
    bool givesUp = false;   // on slow folders
    std::string pointedAt;  // records that were chosen from their menu

    IPlaybackRecords& GetPlaybackRecords() override { return *browser; }
    IPlaybackWindows& GetPlaybackWindows() override { return *this; }
    void ShowFormatDialog(const std::vector<VEXO_MODULE::EXTERN_DISK>& disks) override { offered = disks; }
    std::wstring AskForFolder() override {
        whenAsked();
        return folder;
    }
    std::wstring AskForFile(const wchar_t* name) override { return AskForFolder() + name; }
    // The work is done at once, within the call. When the page gives up, it isn't done at all, and
    // false says so.
    bool RunBeside(const std::function<void()>& work) override { return !givesUp && (work(), true); }
    void SelectSliceRecord(const ChosenRecord& record) override { pointedAt += ToUtf8(record.path) + "|"; }
    void PreviewStart(const ChosenRecord& record) override { pointedAt += ToUtf8(record.path) + "|"; }
    void ShowExports(const wchar_t* title, const std::vector<std::wstring>& records,
                     std::size_t left) override {
        exports->SetFileNames(records, left);
        exports->Show(title);
    }
    int GetFocusWindow() const override { return 2; }
    int GetWindowCount() const override { return 16; }
    void ShowNotificationModal(const wchar_t* text, int) override {
        notices += QString::fromWCharArray(text).toStdString() + "|";
    }
};

// The browser over a play logic that plays nothing, used by the mouse.
class BrowserWorld : public testkit::QtTest {
protected:
    BrowserWorld() {
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        settings.windowNum = L"4";
        settings.windowChannels[4] = {L"1", L"2", L"3", L"4"};
        logic->disks.disks = {{"PhysicalDrive0", L"", 1, true}, {"PhysicalDrive1", L"", 2, true}};
        host.resize(CFileListEventImp::kWidth, 639);
        page->browser = CFileListEventImp::CreateInstance(&host, *controller, *page, module);
        page->browser->GetView()->MoveWindow(0, 0, host.width(), host.height());
        host.show();
        EXPECT_TRUE(QTest::qWaitForWindowActive(&host, 60'000));
        Settle();
    }

    // A group for each time, of this many channels.
    void AddRecords(int groups, int channels) {
        for (int i = 0; i < groups * channels; ++i) {
            _FILE_INFO record{};
            // Integer division makes the group: with 4 channels, record 5 is channel 1 of group 1
            // and runs from second 600 to 1199. The next group starts at 1200, so groups don't
            // overlap.
            const int start = i / channels * 600;
            record.channel = i % channels;
            record.type = static_cast<std::uint8_t>(i / channels % 3);
            record.startTime = Time(start);
            record.endTime = Time(start + 599);
            record.kibibytes = 1000;
            // Tells the records of one call apart. A second call counts from 0 again and adds its
            // records behind those already there.
            record.firstCluster = static_cast<std::uint32_t>(i);
            std::strcpy(record.devicePath, "PhysicalDrive1");
            std::strcpy(record.partitionName, "0");
            logic->videos.push_back(record);
        }
    }
    static _QZTIME Time(int second) {
        // Time(600) is 12:10:00 on this day. Counting in seconds lets an offset run past the hour
        // without any carrying here.
        const std::int64_t noon = Quzon::Infra::toSeconds({2024, 5, 1, 12, 0, 0, 0});
        return Quzon::Infra::packTime(*Quzon::Infra::toTime(noon + second));
    }

    // Every request is carried out and answered until nothing moves any more.
    void Settle() {
        loops.RunAll();
        // An answer may put new work into the loops, and that work may ask for more, so the two
        // take turns until no answer is left.
        while (!logic->answers.empty()) {
            logic->DeliverAll();
            loops.RunAll();
        }
    }
    std::string Notices() {
        Settle();
        // Reading empties the text, so a call tells only what came since the last one. Tests also
        // call it just to drop what is old.
        return std::exchange(page->notices, "");
    }
    // What the play logic was asked since the last time.
    std::string Requests() {
        Settle();
        std::string text;
        for (const std::string& each : std::exchange(logic->requests, {})) text += each + "|";
        return text;
    }
    std::string Playing() {
        Settle();
        std::string text;
        for (const auto& [window, player] : logic->players) {
            const QString path = QString::fromStdWString(player.path);
            // A player in window 2 with "/x/ch1.zav" gives "2:ch1 "; the name ends at its first
            // dot.
            text +=
                std::to_string(window) + ":" + path.section('/', -1).section('.', 0, 0).toStdString() + " ";
        }
        return text;
    }

    // ---- The controls ----

    template <class Widget>
    std::vector<Widget*> Shown() {
        std::vector<Widget*> shown;
        for (Widget* const each : host.findChildren<Widget*>())
            if (each->isVisible()) shown.push_back(each);
        return shown;
    }
    // The button with this text that is lowest in the window.
    QAbstractButton* Button(const QString& text) {
        QAbstractButton* found = nullptr;
        for (auto* const each : Shown<QAbstractButton>())
            if (each->text() == text) found = each;
        if (!found) ADD_FAILURE() << "no button " << qPrintable(text);
        return found;
    }
    void Click(const QString& text) { QTest::mouseClick(Button(text), Qt::LeftButton); }
    // By the arrows, which have no text.
    void Turn(int pages) {
        std::vector<QPushButton*> arrows = Shown<QPushButton>();
        std::erase_if(arrows, [](const QPushButton* each) { return !each->text().isEmpty(); });
        // Only the sign counts: Turn(1) and Turn(5) both press the second arrow once, Turn(-1) the
        // first.
        QTest::mouseClick(arrows.at(pages > 0), Qt::LeftButton);
    }
    // The fields of the tab that is shown: those of the filter are the first and the last day.
    std::vector<QLineEdit*> Dates() {
        std::vector<QLineEdit*> dates = Shown<QLineEdit>();
        // A date is known by its '-', so a field that a test has emptied is no longer found.
        std::erase_if(dates, [](const QLineEdit* each) { return !each->text().contains('-'); });
        return dates;
    }
    void ChooseSource(int index) {
        QComboBox* const source = Shown<QComboBox>().front();
        source->setCurrentIndex(index);
        // setCurrentIndex() doesn't emit activated(), which Qt keeps for choices made by the user,
        // so it is sent by hand.
        emit source->activated(index);
    }
    // Out of those that are listed.
    void ChooseListed(int disk) { Shown<QComboBox>().at(1)->setCurrentIndex(disk); }
    void ChooseDisk(int disk) {
        ChooseSource(1);
        // Lets the list of disks arrive before one is chosen from it.
        Settle();
        ChooseListed(disk);
        Click("Search");
        Settle();
    }
    static void Choose(const testkit::TempFolder& folder, QDialog& dialog) {
        dynamic_cast<QFileDialog&>(dialog).setDirectory(QString::fromStdString(folder.path().string()));
        QTest::keyClick(&dialog, Qt::Key_Return);
    }

    QTableView& List() { return *host.findChild<QTableView*>(); }
    QModelIndex Cell(int line, int column) { return List().model()->index(line, column); }
    void DoubleClick(int line) {
        // Column 1, because column 0 holds the tick box.
        const QPoint at = List().visualRect(Cell(line, 1)).center();
        QTest::mouseClick(List().viewport(), Qt::LeftButton, {}, at);
        QTest::mouseDClick(List().viewport(), Qt::LeftButton, {}, at);
    }

    // Does something to the dialog that opens next, and closes it.
    template <typename Action>
    void WhenAsked(Action action) {
        // Has to be set up before the step that opens the dialog: that step doesn't return until
        // the dialog is closed, and the timer fires inside its event loop. The action is copied,
        // but what it captures by reference must live until then.
        QTimer::singleShot(0, qApp, [=] {
            auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_NE(dialog, nullptr);
            action(*dialog);
            dialog->close();
        });
    }

    CStandInLoops loops;
    CAppConfig settings;
    const std::shared_ptr<CStandInPlayLogic> logic = std::make_shared<CStandInPlayLogic>();
    const std::shared_ptr<BrowserPage> page = std::make_shared<BrowserPage>();
    const std::shared_ptr<VEXO_MODULE::CPlayModule> module =
        std::make_shared<VEXO_MODULE::CStandInPlayModule>();
    const std::shared_ptr<CPlayManagerUILogic> controller =
        CPlayManagerUILogic::CreateInstance(page, logic, settings);
    // Declared last and so destroyed first, together with its child widgets, while controller,
    // page and logic still exist.
    QWidget host;
};
