// From a disk to the picture of a record, in the program's own window.

#include <unistd.h>

#include <QAbstractButton>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QMenu>
#include <QTableView>
#include <QtTest/QTest>
#include <deque>

#include "desktop/base/AppConfig.h"
#include "desktop/base/ConfigPersistent.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWThreadEx.h"
#include "desktop/main/MainFrame.h"
#include "desktop/map/WebView.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/vexomodule/tests/RecordWithPositions.h"
#include "infra/Utils/PackedTime.h"
#include "platform/event.h"
#include "platform/thread.h"
#include "qzfs/tests/TestDisk.h"
#include "testkit/DesktopTest.h"

namespace {

using namespace LumaplayBase;
using Quzon::QZFS::TestDisk;

// Hours of one fixed day, so that the records of a test lie in a known order and don't depend on
// the clock.
_QZTIME Time(int hour) { return Quzon::Infra::packTime({2024, 3, 15, hour, 0, 0, 0}); }

// Starts the program's main window much as the program itself would, with settings, message loops
// and skin, and drives it through real widgets. The helpers wait with runUntil until the window
// has reacted, since searching, playing and dialogs go on in the event loop. Tests set
// VAULTINE_DISKS and the settings they need before they search.
class FindRecords : public testkit::DesktopTest {
protected:
    FindRecords() {
        ::setenv("VAULTINE_SOUND", ("virtual:" + (folder / "heard.wav").string()).c_str(), 1);
        std::filesystem::current_path(folder.path());  // the settings go there
        PrepareWebViews();
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        CAppConfig::GetInstance()->Load(CConfigXMLPersistImp(), 0);  // what another test has set is gone
        CAppConfig::GetInstance()->softwareuse = L"0";               // with the button that erases disks
        // The thread of the test plays the part of the GUI thread, so its loop gets this thread's
        // id and is registered as the main one.
        gui_->SetThreadId(platform::threadId());
        CKWMessageLoopManager::GetInstance()->RegisterLoop(gui_, ML_MAIN);
        // These loops run on threads of their own. They are registered before the frame is made,
        // so that it can post to them by id from the start.
        for (const int id : {ML_PLAY, ML_HELPER, ML_EXPORT}) {
            const auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
            EXPECT_EQ(worker->Start(), 0);
            CKWMessageLoopManager::GetInstance()->RegisterLoop(worker->GetLoop(), id);
        }
        frame_ = std::make_unique<CMainFrameEventImp>();
        runUntil([this] { return Window().isActiveWindow(); });
    }
    ~FindRecords() override {
        // A test that has closed the window itself must not do so again. The loops are stopped
        // only after the window is closed, as it may still have work for them.
        if (Window().isVisible()) Close();
        CKWMessageLoopManager::GetInstance()->StopAllLoops();
        // Leaves the test's folder before the base class is destroyed.
        std::filesystem::current_path("/");
    }

    // As the program ends: when all is at rest.
    void Close() {
        // Close only begins the end; exec then handles events until the application quits.
        frame_->Close();
        QApplication::exec();
    }
    QWidget& Window() { return *static_cast<QWidget*>(frame_->GetUIWnd()); }
    QTableView& List() { return *Window().findChild<QTableView*>(); }
    QModelIndex Cell(int row, int column) { return List().model()->index(row, column); }

    // Finds a button by its text or, for those that show just a picture, by its tool tip. Hidden
    // ones are skipped. The result is null when there is none, and Click uses it unchecked, so the
    // button must be visible by then.
    static QAbstractButton* Button(QWidget& window, const char* text) {
        for (auto* const each : window.findChildren<QAbstractButton*>())
            if (each->isVisible() && (each->text() == text || each->toolTip() == text)) return each;
        return nullptr;
    }
    struct Answer {
        const char* title;
        const char* button;  // null closes the dialog
    };
    // Clicks a button. These answers are given to the dialogs that come up then, one after the other.
    void Click(const char* button, std::deque<Answer> answers = {}) {
        // The answers have to be ready and the timer running before the click, because a modal
        // dialog keeps click() from returning until it is answered.
        answers_ = std::move(answers);
        AnswerNext();
        Button(Window(), button)->click();
        // Returns when each answer has been used and no dialog is left. A dialog that doesn't
        // come, or one that was not expected, therefore keeps the test waiting here.
        runUntil([this] { return answers_.empty() && !QApplication::activeModalWidget(); });
    }
    // Dialogs run loops of their own, so the next one must be looked for inside of them.
    void AnswerNext() {
        // Looks every 10 ms whether the next expected dialog is up, by its title and, if one is
        // named, its button. If not, the answer stays in the queue and is tried again. It stops by
        // itself when the queue is empty.
        if (answers_.empty()) return;
        QTimer::singleShot(10, qApp, [this] {
            auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            // A copy, since pop_front below destroys the original before its button is used.
            const Answer answer = answers_.front();
            const bool isThere = dialog && dialog->windowTitle() == answer.title &&
                                 (!answer.button || Button(*dialog, answer.button));
            if (isThere) answers_.pop_front();
            // Set up before the click: that click may open the next dialog and not return until it
            // is answered too.
            AnswerNext();
            if (isThere) answer.button ? Button(*dialog, answer.button)->click() : dialog->reject();
        });
    }

    void Search(int disk, std::deque<Answer> answers = {}) {
        QComboBox* const source = Window().findChildren<QComboBox*>().at(0);
        QComboBox* const number = Window().findChildren<QComboBox*>().at(1);
        source->setCurrentIndex(1);
        // Qt sends activated() only when a user chooses, not for setCurrentIndex, so it is sent by
        // hand.
        emit source->activated(1);
        // Both test disks must be listed before one is selected. They are numbered as in
        // VAULTINE_DISKS: 0 is the first path there, 1 the second.
        runUntil([&] { return number->count() == 2; });
        number->setCurrentIndex(disk);
        Click("Search", std::move(answers));
        // The search is over when its button can be used again.
        runUntil([&] { return Button(Window(), "Search")->isEnabled(); });
    }
    // Of the first row.
    void ChooseFromMenu(const char* text) {
        // Sends real mouse input, which needs a point on the screen rather than one in the widget.
        // Button 1 is the left one, 3 the right one.
        const auto click = [this](const QWidget& in, QPoint at, int button) {
            const QPoint point = in.mapToGlobal(at);
            input(QString("mousemove %1 %2 click %3").arg(point.x()).arg(point.y()).arg(button));
        };
        click(*List().viewport(), List().visualRect(Cell(0, 1)).center(), 3);
        const auto* const menu = List().findChild<QMenu*>();
        runUntil([&] { return menu->isVisible(); });
        // The click on the matching entry leaves the function, so the failure below is reached
        // only when the menu has no such text.
        for (QAction* const action : menu->actions())
            if (action->text() == text) return click(*menu, menu->actionGeometry(action).center(), 1);
        ADD_FAILURE() << "no " << text;
    }
    void Drop(const char* name) {
        // Calls the handler directly in place of a real drag from another program.
        static_cast<IKWDialogEvent&>(*frame_).OnDlgFileDrop(testkit::wide(folder / name).c_str());
    }
    // Compares with the background that the list gives to a row whose record is playing.
    bool IsMarked() { return Cell(0, 1).data(Qt::BackgroundRole).value<QColor>() == QColor(113, 170, 227); }
    // In the first window. The pictures of the records are black and white there in turn, the ground is grey.
    int GetBrightness() { return screen.read(Window().winId()).at(390, 90)[1]; }
    // The first row is marked, and the first window shows a picture.
    bool Plays() {
        // Read once, so that both comparisons are about the same picture. A value such as 20 or
        // 230 is a picture; one between 60 and 200 counts as the grey ground.
        const int brightness = GetBrightness();
        return IsMarked() && (brightness < 60 || brightness > 200);
    }

private:
    std::deque<Answer> answers_;
    // Declared before the frame and so destroyed after it.
    const std::shared_ptr<CKWMessageLoop> gui_ = CreateMessageLoop(LoopKind::Gui);
    std::unique_ptr<CMainFrameEventImp> frame_;
};

// Plays a record from the second disk, then goes through the dialogs for erasing the first:
// refused during play, cancelled halfway, and confirmed. The contents of both disks are compared
// to see that only the confirmed erasing changes anything, and only on the chosen disk.
TEST_F(FindRecords, OnADiskAndEraseAnother) {
    const TestDisk other, disk;  // the last one can be written to
    {
        // The partition is closed and released within this block, so the copy of the disk taken
        // below holds the finished record.
        const auto partition = disk.write();
        Quzon::QZFS::addRecord(*partition, {.start = Time(9), .end = Time(10)},
                               testkit::readFile(testkit::clip("numbers.zav")));
        ASSERT_TRUE(partition->Close());
    }
    const auto before = disk.contents(), otherBefore = other.contents();
    ::setenv("VAULTINE_DISKS", (other.path() + ":" + disk.path()).c_str(), 1);

    Search(1);
    ASSERT_EQ(List().model()->rowCount(), 1);
    const QPoint row = List().viewport()->mapToGlobal(List().visualRect(Cell(0, 1)).center());
    input(QString("mousemove %1 %2 click 1").arg(row.x()).arg(row.y()));
    // The first click has to select the row before the next one follows.
    runUntil([this] { return List().currentIndex().row() == 0; });
    clickAgain([this] { return Plays(); });

    // The notice is the only dialog expected, and it is closed without a choice.
    Click("Erase a disk", {{"Notification", nullptr}});  // not while it plays
    EXPECT_EQ(other.contents(), otherBefore);

    Search(0, {{"Notification", nullptr}});  // it is empty
    // Cancelling the question leads back to the list of disks, which needs an answer of its own.
    Click("Erase a disk", {{"Erase a disk", "OK"}, {"Note", "Cancel"}, {"Erase a disk", "Cancel"}});
    EXPECT_EQ(other.contents(), otherBefore);
    // This time both dialogs are confirmed, and the last notice tells that it is done.
    Click("Erase a disk", {{"Erase a disk", "OK"}, {"Note", "OK"}, {"Notification", nullptr}});
    EXPECT_NE(other.contents(), otherBefore);
    EXPECT_EQ(disk.contents(), before);
}

// The program ends while the slices are shown.
TEST_F(FindRecords, AndSeeAllOfOneAtAGlance) {
    const TestDisk other, disk;
    {
        const auto partition = disk.write();
        Quzon::QZFS::addRecord(*partition, {.start = Time(9), .end = Time(10)},
                               testkit::readFile(testkit::clip("numbers.zav")));
        ASSERT_TRUE(partition->Close());
    }
    ::setenv("VAULTINE_DISKS", (other.path() + ":" + disk.path()).c_str(), 1);
    Search(1);

    ChooseFromMenu("Slice preview");
    // The row is marked once its record is in use, so the button pressed next refers to this
    // record.
    runUntil([this] { return IsMarked(); });
    Click("SlicePreview");
    // Nothing is closed here: the fixture's destructor ends the program from this state.
    runUntil([this] { return Plays(); });
}

#ifndef __SANITIZE_ADDRESS__  // the web engine's threads crash its leak check
// On the real map: where the record begins, and the way as it plays.
TEST_F(FindRecords, AndWhereTheRecorderWas) {
    // Positions are stored in units of which 3,600,000 make a degree.
    constexpr int kUnit = 3600;  // a thousandth of a degree
    const TestDisk other, disk;
    {
        // Five places at zero come first, then 10,000 that move east by a thousandth of a degree
        // each, from 0.010, at a constant latitude of 0.020. The zeros must not show up on the
        // map.
        std::vector<std::pair<std::int32_t, std::int32_t>> way(5);  // it looked for satellites first
        for (int i = 0; i < 10'000; ++i) way.emplace_back(kUnit * (10 + i), kUnit * 20);
        const auto partition = disk.write();
        Quzon::QZFS::addRecord(*partition, {.start = Time(9), .end = Time(10)},
                               RecordWithPositions("numbers.zav", way));
        ASSERT_TRUE(partition->Close());
    }
    ::setenv("VAULTINE_DISKS", (other.path() + ":" + disk.path()).c_str(), 1);
    CAppConfig::GetInstance()->ShowGPS = true;
    Search(1);

    // Longitudes in thousandths of a degree.
    const auto track = [this] {
        // The script writes the longitudes into the title of the page, where they can be read as a
        // property. It may take effect only after this call has read the title, so callers ask
        // repeatedly. An empty title gives the single value 0, which can't be mistaken for the
        // start at 10.
        std::vector<long> longitudes;
        for (QWidget* const each : Window().findChildren<QWidget*>()) {
            auto* const page = dynamic_cast<IWebView*>(each);
            if (!page) continue;
            page->Run("document.title = track.map(place => Math.round(1000 * place[0]))");
            for (const QString& longitude : each->property("title").toString().split(','))
                longitudes.push_back(longitude.toLong());
        }
        return longitudes;
    };
    const std::vector<long> start{10};
    // True at first to enter the loop. Each round resets it, and only a notice closed by the timer
    // sets it again, which makes the loop choose the menu entry once more.
    bool gaveUp = true;  // as a slow machine may
    QTimer notices;
    QObject::connect(&notices, &QTimer::timeout, [&gaveUp] {
        if (QWidget* const notice = QApplication::activeModalWidget()) gaveUp = notice->close();
    });
    // The timer also runs while a notice has its own loop, which is what lets it close that
    // notice.
    notices.start(10);
    while (std::exchange(gaveUp, false)) {
        ChooseFromMenu("Show the start on the map");
        runUntil([&] { return gaveUp || track() == start; });
    }
    emit List().doubleClicked(Cell(0, 1));
    // More than 20 places show that the way grows during play and isn't just the start.
    runUntil([&] { return track().size() > 20; });
    const std::vector<long> shown = track();
    // The recorded way goes on by one thousandth per place, so a gap, a repeated place or a wrong
    // order would break this.
    for (std::size_t i = 1; i < shown.size(); ++i) EXPECT_EQ(shown[i], shown[i - 1] + 1);
}
#endif

TEST_F(FindRecords, InTheFolderOfADroppedFile) {
    std::filesystem::create_directory(folder / "records");
    // Empty files will do, because the list is only counted and nothing is played.
    for (const char* name : {"records/a.zav", "records/b.zav", "c.zav"})
        testkit::writeFile(folder / name, {});
    // Dropping one file lists its whole folder, a.zav and b.zav. Dropping the test's folder itself
    // lists c.zav alone, without those in the folder below.
    Drop("records/b.zav");
    EXPECT_EQ(List().model()->rowCount(), 2);
    Drop("");
    EXPECT_EQ(List().model()->rowCount(), 1);
}

// Those of the camera button, as when the program is closed while a slow drive still has to take them.
TEST_F(FindRecords, AndKeepTheLastPictures) {
    // In memory, which takes them at once on every machine.
    const std::filesystem::path pictures = "/dev/shm/vaultine-test-" + std::to_string(::getpid());
    CAppConfig::GetInstance()->SnapPath = testkit::wide(pictures);
    std::filesystem::create_directory(folder / "records");
    std::filesystem::copy(testkit::clip("numbers.zav"), folder / "records");
    Drop("records/numbers.zav");
    emit List().doubleClicked(Cell(0, 1));
    runUntil([this] { return GetBrightness() > 200; });  // black is also what waits for its first picture

    platform::Event isWritten;
    // Keeps the export thread busy until the event is set, so that the pictures taken meanwhile
    // have to queue up behind it.
    const auto drive = std::make_shared<CKWConcreteTask<int>>([&] { isWritten.wait(); });
    CKWMessageLoopManager::GetInstance()->PostTask(ML_EXPORT, drive);
    const QPoint button(620, 77);
    // Finds whatever widget lies at that point of the window; mapFrom turns the point into its own
    // coordinates for the click.
    QWidget& video = *Window().childAt(button);
    for (int i = 0; i < 3; ++i)
        QTest::mouseClick(&video, Qt::LeftButton, {}, video.mapFrom(&Window(), button));
    // Fires in the event loop that Close runs, so the program is already ending with three
    // pictures outstanding when the thread is let go.
    QTimer::singleShot(200, [&] { isWritten.set(); });
    Close();
    std::error_code error;  // when there is none
    // If the folder is missing, the iterator is at its end at once and the count is 0, so the
    // check below fails instead of an exception ending the test.
    const auto count = std::distance(std::filesystem::directory_iterator(pictures, error), {});
    // Set once more in case the timer didn't get to it, so that the thread isn't left waiting.
    isWritten.set();
    std::filesystem::remove_all(pictures);
    EXPECT_EQ(count, 3);
}

// Downloads two records into a folder that doesn't exist yet and expects one file for each, equal
// to the original byte for byte, with the disk unchanged.
TEST_F(FindRecords, AndTakeThemAlong) {
    const TestDisk other, disk;
    const auto record = testkit::readFile(testkit::clip("numbers.zav"));
    {
        const auto partition = disk.write();
        // The same clip is stored twice, from 9 to 10 and from 10 to 11, so each file can be
        // compared with the one original.
        for (const int hour : {9, 10})
            Quzon::QZFS::addRecord(*partition, {.start = Time(hour), .end = Time(hour + 1)}, record);
        ASSERT_TRUE(partition->Close());
    }
    const auto before = disk.contents();
    ::setenv("VAULTINE_DISKS", (other.path() + ":" + disk.path()).c_str(), 1);
    CAppConfig::GetInstance()->UseVideoPath = true;
    CAppConfig::GetInstance()->VideoPath = testkit::wide(folder / "Video/");  // nobody has made it yet

    Search(1);
    // The first check box in the list selects both records, as the count below confirms.
    List().findChild<QCheckBox*>()->click();
    Click("Download", {{"Save", "Done"}});
    int count = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder / "Video")) {
        ++count;
        // Compared inside EXPECT_TRUE, so that a failure names the file and doesn't print all its
        // bytes.
        EXPECT_TRUE(testkit::readFile(file) == record) << file;
    }
    EXPECT_EQ(count, 2);
    EXPECT_EQ(disk.contents(), before);
}

}  // namespace
