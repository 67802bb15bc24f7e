// Records that really play, watched on a screen and steered by the mouse. Each picture carries its number.

#include <QAbstractButton>
#include <QElapsedTimer>
#include <QImageReader>
#include <QWidget>
#include <algorithm>
#include <array>
#include <filesystem>
#include <set>

#include "desktop/base/AppConfig.h"
#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWThreadEx.h"
#include "desktop/playback/MainTimeLine.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlayWinManager.h"
#include "desktop/playback/PlaybackPage.h"
#include "desktop/playmanager/CommonPlayLogic.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/vexomodule/PlayModule.h"
#include "platform/thread.h"
#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/ParserMethod/tests/ProbedPackets.h"
#include "testkit/DesktopTest.h"

namespace {

using namespace LumaplayBase;

// The page and its list of records in one. A message to the user fails the test, and the question
// for a folder is answered at once with target, which a test has to set before it cuts.
struct WatchedPage : CPlaybackPage, IPlaybackRecords {
    IPlaybackRecords& GetPlaybackRecords() override { return *this; }
    std::span<const RecordRow> GetRecords() const override { return rows; }
    void ShowNotificationModal(const wchar_t*, int) override {}
    void ShowMessage(const wchar_t* text) override {
        ADD_FAILURE() << QString::fromWCharArray(text).toStdString();
    }
    std::wstring AskForFolder() override { return target; }
    void SetExportPercent(int, int value) override { percent = value; }

    std::vector<RecordRow> rows;
    std::wstring target;
    // The last progress that was reported; the tests expect 100 after a cut.
    int percent = 0;
};

// Sets up the page with the real play module and play logic. The main loop belongs to the thread
// of the test, while playing and exporting have worker threads of their own. What a test asks for
// therefore takes effect later, and it has to wait with runUntil or settle() before it looks.
class WatchRecords : public testkit::DesktopTest {
protected:
    WatchRecords() {
        ::setenv("VAULTINE_SOUND", ("virtual:" + (folder / "heard.wav").string()).c_str(), 1);
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        // The test runs in this thread, so tasks for ML_MAIN run here while a test waits.
        gui_->SetThreadId(platform::threadId());
        CKWMessageLoopManager::GetInstance()->RegisterLoop(gui_, ML_MAIN);
        // Both loops are registered before the page is created, since the play logic and settle()
        // look for them by these numbers.
        for (const int id : {ML_PLAY, ML_EXPORT}) {
            const auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
            EXPECT_EQ(worker->Start(), 0);
            CKWMessageLoopManager::GetInstance()->RegisterLoop(worker->GetLoop(), id);
        }

        host.showFullScreen();
        // The mouse is steered by fixed places, which are right only when the window has this size
        // and is in front.
        runUntil([this] { return host.isActiveWindow() && host.size() == QSize(1280, 720); });
        const auto module = VEXO_MODULE::CreatePlayModule();
        page->Create(&host, module, CreatePlayLogic(module), settings);
        // The windows take the upper 581 rows and the time line the other 139, together the 720 of
        // the screen. Tests that grab the handle count from 581.
        page->GetPlayWinManager().GetView()->MoveWindow(0, 0, 1280, 581);
        page->GetTimeLine().GetView()->MoveWindow(0, 581, 1280, 139);
    }
    // The order matters: closing the channels leaves work to the loops, so they may stop only when
    // the controller is at rest.
    ~WatchRecords() override {
        page->GetController().SetSynPlay(0);
        page->GetController().CloseAllChannel();
        runUntil([this] { return page->GetController().IsAtRest(); });
        CKWMessageLoopManager::GetInstance()->StopAllLoops();
    }

    // Appends to the rows, so the numbers for play() count on from one call to the next. The same
    // clip may be listed more than once; each time makes a row of its own.
    void list(std::initializer_list<const char*> records) {
        for (const char* const record : records)
            page->rows.emplace_back().location =
                std::make_shared<std::wstring>(testkit::wide(testkit::clip(record)));
    }
    void play(const std::vector<int>& rows) {
        EXPECT_EQ(page->GetController().PlaySelectedRecords(0, ChooseRecords(page->rows, rows), 0, 0), 1);
    }

    // Until all that was asked of the play logic is done, and what waited for that is asked.
    void settle() {
        // Tasks of a loop run in the order in which they were posted. The first one here comes
        // after all that the play loop already had, and the second after what those tasks posted
        // to the main loop.
        const auto post = [](int loop, std::function<void()> call) {
            CKWMessageLoopManager::GetInstance()->GetLoop(loop)->PostTask(
                std::make_shared<CKWConcreteTask<int>>(std::move(call)));
        };
        // Written and read in the main thread only, so it needs no lock. It lives until runUntil
        // returns, which is why the tasks may hold a reference to it.
        bool done = false;
        post(ML_PLAY, [&] { post(ML_MAIN, [&done] { done = true; }); });
        runUntil([&done] { return done; });
    }

    // The middle of a window in a layout with so many columns and rows.
    static QPoint middle(int window, int columns) {
        // The layouts are square, so columns also counts the rows. Window 5 of 4 columns: each is
        // 1227 / 4 = 306 wide and 523 / 4 = 130 high, it stands in column 1 and row 1, and its
        // middle is at (48 + 306 + 153, 2 + 130 + 65) = (507, 197).
        const int width = 1227 / columns, height = 523 / columns;
        return QPoint(48 + window % columns * width + width / 2, 2 + window / columns * height + height / 2);
    }

    void mouse(QPoint to, const char* then) {
        // Makes one command such as "mousemove 700 613 click 1". When nothing follows the
        // movement, simplified() takes away the blank at the end.
        input(QString("mousemove %1 %2 %3").arg(to.x()).arg(to.y()).arg(then).simplified());
    }
    // Waits until the program has heard of the click, which can take long to come: what the test asks of the
    // controller next must not overtake it.
    void press(const char* toolTip) {
        for (const auto* each : host.findChildren<QAbstractButton*>()) {
            // Several buttons may carry the same tooltip; the first visible one is taken.
            if (!each->isVisible() || each->toolTip() != toolTip) continue;
            bool isClicked = false;
            // Ends the connection when the function returns, so that a later click doesn't write
            // to isClicked, which is gone by then.
            const QObject listener;
            QObject::connect(each, &QAbstractButton::clicked, &listener, [&] { isClicked = true; });
            mouse(each->mapTo(&host, each->rect().center()), "click 1");
            // A fatal failure also ends the wait, because then no click will come.
            return runUntil([&] { return isClicked || HasFatalFailure(); });  // no click without xdotool
        }
        ADD_FAILURE() << "no button " << toolTip;
    }

    // Where a window has its picture: those of the clips are 4:3.
    static QRect pictureIn(const QWidget& window) {
        // The picture lies inside a frame of 4 pixels and keeps its shape. A window of 308 by 208
        // leaves 300 by 200, in which 4:3 gives 266 by 200, with about 17 free columns on either
        // side.
        constexpr int kFrame = 4;
        const QRect inside = window.rect().adjusted(kFrame, kFrame, -kFrame, -kFrame);
        QRect picture({0, 0}, QSize(4, 3).scaled(inside.size(), Qt::KeepAspectRatio));
        picture.moveCenter(inside.center());
        return picture;
    }
    // The number of the picture that the window at this place shows, from 1; 0 for none. It stands in 16
    // squares, which are black or white.
    int number(QPoint inWindow) {
        const QWidget* const window = host.childAt(inWindow);
        // Windows that are asked about shortly after each other are read from the same screenshot,
        // so an answer can be up to 50 ms old. The timer isn't valid before the first screenshot,
        // which forces that one.
        if (!age_.isValid() || age_.hasExpired(50)) {  // more often would keep the program from its work
            screenshot_ = screen.read(host.winId());
            age_.start();
        }
        const QRect picture = pictureIn(*window);
        return readNumber([&](double x, double y) {
            const QPoint at = window->mapTo(
                &host, picture.topLeft() + QPoint(int(x * picture.width()), int(y * picture.height())));
            // One byte of the pixel is enough, since the squares are black or white.
            return int{screenshot_.at(at.x(), at.y())[1]};
        });
    }
    // Asks for the brightness at places from 0 to 1.
    template <typename Brightness>
    static int readNumber(const Brightness& brightnessAt) {
        int value = 0;
        for (int bit = 0; bit < 16; ++bit) {
            // The squares stand in four rows of four, the lowest bit at the top left, and each is
            // read at its centre. Bit 5 is in column 1 and row 1, so it is read at (3 / 8, 3 / 8).
            // Number 5 has its first and third square white.
            const int brightness = brightnessAt((bit % 4 * 2 + 1) / 8.0, (bit / 4 * 2 + 1) / 8.0);
            // A grey square means that no number can be read here, for example where something
            // else is drawn. One such square spoils the whole number.
            if (brightness > 60 && brightness < 200) return 0;
            value |= (brightness > 128) << bit;
        }
        // Sixteen white squares would read as 65,535, more than the 15,000 pictures of the clip.
        // Sixteen black ones give 0 by themselves.
        return value <= 15'000 ? value : 0;  // all is white before anything is drawn
    }
    // Waits for the picture instead of looking once, since a step or a jump reaches the screen
    // only after other threads have done their part.
    void expectNumber(int wanted) {
        runUntil([&] { return number(kFirst) == wanted; });
    }

    // The frequencies that were heard so far, one for each player.
    std::set<int> tones() const {
        std::set<int> found;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
            if (entry.path().extension() != ".wav") continue;
            const auto file = testkit::readFile(entry.path());
            int samples = 0, waves = 0, last = 0;
            // Starts behind the 44 bytes of a plain WAV header and joins two bytes to a sample,
            // the low one first.
            for (std::size_t at = 44; at + 1 < file.size(); at += 2) {
                const auto sample = static_cast<std::int16_t>(file[at] | file[at + 1] << 8);
                // Silence isn't counted, so pauses don't make a tone seem lower. The sign before
                // it is kept, and a wave that passes through zero still counts.
                if (sample == 0) continue;
                ++samples;
                waves += last < 0 && sample > 0;
                last = sample;
            }
            // Taken at 8000 samples a second and rounded to 100 Hz: 400 waves in 8000 samples give
            // (32,000 + 4000) / 8000 = 4, thus 400. Files with a tenth of a second of sound or
            // less are left out, as they would give no reliable frequency.
            if (samples > 800) found.insert((waves * 80 + samples / 2) / samples * 100);
        }
        return found;
    }

    // Lies in window 0 of the grids that middle() describes, from one column up to four, so it
    // stays right when the layout changes.
    static constexpr QPoint kFirst{200, 100};

    const std::shared_ptr<WatchedPage> page = std::make_shared<WatchedPage>();
    QWidget host;
    // The page gets it in the constructor, but tests still change the folder and the format for
    // pictures afterwards and expect that to count.
    CAppConfig settings;

private:
    const std::shared_ptr<CKWMessageLoop> gui_ = CreateMessageLoop(LoopKind::Gui);
    testkit::VirtualScreen::Picture screenshot_;
    // The time since screenshot_ was taken.
    QElapsedTimer age_;
};

TEST_F(WatchRecords, PictureByPictureAndWhereTheHandleIs) {
    list({"numbers.zav"});
    play({0});
    runUntil([this] { return number(kFirst) > 10 && page->GetController().IsWindowPlaying(0); });
    press("Pause");
    // There are no steps before the record has been read.
    runUntil([this] { return page->GetController().SetPlayDirection(0) == 0; });
    // The call that succeeded has changed the direction, so it is set back before the steps.
    page->GetController().SetPlayDirection(1);

    // The handle leads the picture while it is held, and stays where it is let go.
    CKWPlayProgressPanel& timeLine = page->GetTimeLine().GetPlayProgressPanel();
    timeLine.SetZoom(100);
    const std::uint32_t start = static_cast<std::uint32_t>(timeLine.GetChannel(0)->segments.front().start);
    // There are 25 pictures a second and the first has number 1, so number 1501 is the first of
    // second 60. The handle and the picture must agree on the second, and it must lie beyond the
    // first minute, where the record can't have come by merely playing.
    const auto isShown = [&] {
        const int second = timeLine.GetPosition(0) - static_cast<int>(start);
        return second > 60 && (number(kFirst) - 1) / 25 == second;
    };
    const int row = 581 + 32;
    // The button stays down over the next movements until "mouseup" at 900, so all of this is one
    // drag.
    mouse({650, row}, "mousedown 1");
    mouse({700, row}, "");
    runUntil(isShown);
    mouse({1100, row}, "");
    // Picture 7500 is the middle of the record. The picture must pass it when the handle goes
    // right to 1100, and be before it again once the handle is let go at 900.
    runUntil([&] { return isShown() && number(kFirst) > 25 * 300; });
    mouse({900, row}, "mouseup 1");
    runUntil([&] { return isShown() && number(kFirst) < 25 * 300; });

    // Jumps of the drag may still be under way; the number to count from is read only after them.
    settle();
    const int here = number(kFirst);
    press("Next Frame");
    expectNumber(here + 1);
    press("Previous Frame");
    expectNumber(here);
    press("Previous Frame");
    expectNumber(here - 1);
    press("Next Frame");
    expectNumber(here);

    press("Play Back");
    press("Play");
    // More than 50 pictures back are over two seconds, too many for single steps.
    runUntil([&] { return number(kFirst) < here - 50; });
}

TEST_F(WatchRecords, StepByStepToTheLastPictureAndBack) {
    constexpr int kLast = 15'000;
    list({"numbers.zav", "night.zav"});
    play({0});
    CPlayManagerUILogic& controller = page->GetController();
    runUntil([&] { return number(kFirst) > 10 && controller.IsWindowPlaying(0); });
    press("Pause");
    runUntil([&] { return controller.SetPlayDirection(0) == 0; });  // once it has been read
    controller.SetPlayDirection(1);
    const auto start = static_cast<std::uint32_t>(
        page->GetTimeLine().GetPlayProgressPanel().GetChannel(0)->segments.front().start);
    // The last second begins with picture 599 * 25 + 1 = 14,976, which is kLast - 24.
    controller.Seek(0, start + 599);
    expectNumber(kLast - 24);
    // 24 steps reach the last picture. The other five must neither lose it nor go on to the next
    // record.
    for (int i = 0; i < 24 + 5; ++i) controller.OneStepPlay(1);
    expectNumber(kLast);
    settle();
    press("Previous Frame");
    expectNumber(kLast - 1);
    EXPECT_TRUE(controller.GetRecordChoice().IsRecordPlaying(0));
    press("Play");
    // Played on from its end, the first record is followed by the next row.
    runUntil([&] { return controller.GetRecordChoice().IsRecordPlaying(1); });
}

TEST_F(WatchRecords, CutOutBetweenTwoMarks) {
    constexpr int kFrom = 100, kTo = 110;
    list({"numbers.zav"});
    play({0});
    runUntil([this] { return number(kFirst) > 0; });
    press("Cut: show the marks");
    runUntil([this] { return page->GetController().GetTakeAlong().GetCutState() == CTakeAlong::CUT_MARKS; });
    const auto start = static_cast<std::uint32_t>(
        page->GetTimeLine().GetPlayProgressPanel().GetChannel(0)->segments.front().start);
    page->GetController().GetTakeAlong().SetCutMark(start + kFrom, 0);
    page->GetController().GetTakeAlong().SetCutMark(start + kTo, 1);
    // Has to be set before CutRecord, as the page gives it as the answer when it is asked for a
    // folder.
    page->target = testkit::wide(folder / "cuts/");
    page->GetController().GetTakeAlong().CutRecord(0);
    runUntil([this] { return !page->GetController().GetTakeAlong().IsCutting(); });
    ASSERT_EQ(page->percent, 100);

    const std::filesystem::path cut = std::filesystem::directory_iterator(folder / "cuts")->path();
    page->rows.emplace_back().location = std::make_shared<std::wstring>(testkit::wide(cut));
    play({1});
    // The last picture of the whole record stays until the cut shows its first one.
    runUntil([this] {
        // The cut begins near picture 2500, while the whole record had only just begun when it was
        // cut. Half of 2500 tells the two apart.
        return page->GetController().GetRecordChoice().IsRecordPlaying(1) && number(kFirst) > 25 * kFrom / 2;
    });
    // The middle of the cut is 2625 and the tolerance 175, so 2450 to 2800 will do: the ten
    // seconds between the marks and two more on either side.
    EXPECT_NEAR(number(kFirst), 25 * (kFrom + kTo) / 2, 25 * (kTo - kFrom + 4) / 2);
}

TEST_F(WatchRecords, TheCameraSavesThePictureOnTheScreen) {
    list({"numbers.zav"});
    play({0});
    runUntil([this] { return number(kFirst) > 10; });
    press("Pause");
    settle();
    const QWidget* const window = host.childAt(kFirst);
    const QPoint camera = window->mapTo(&host, pictureIn(*window).topRight() + QPoint(-30, 10));
    const std::filesystem::path pictures = folder / "pictures";
    settings.SnapPath = testkit::wide(pictures);
    for (const QByteArray format : {"bmp", "jpeg"}) {
        settings.SnapFormat = format == "jpeg";
        mouse(kFirst, "");
        mouse(camera, "click 1");
        runUntil([&] { return std::filesystem::exists(pictures) && !std::filesystem::is_empty(pictures); });
        // A file can be found as soon as it is created, so the work that was asked for is given
        // time to end before the file is read.
        settle();
        const std::filesystem::path file = std::filesystem::directory_iterator(pictures)->path();
        QImageReader reader(QString::fromStdString(file.string()));
        EXPECT_EQ(reader.format(), format);
        const QImage picture = reader.read();
        const auto brightness = [&picture](double x, double y) {
            return qGray(picture.pixel(int(x * picture.width()), int(y * picture.height())));
        };
        // The saved picture is read by the same rule as the screen, and both must show the same
        // number.
        expectNumber(readNumber(brightness));
        // The next round waits for a file in an empty folder and takes the first it finds, which
        // must not be this one.
        std::filesystem::remove(file);
    }
}

// The record began at 1:55 in a night in which computers in Berlin leave out the hour from 2 to 3.
TEST_F(WatchRecords, TellsTheRecordersClockInEveryNight) {
    const std::uint32_t start = KW_SOFT_BASE::CKWDateTime{2024, 3, 31, 1, 55, 0}.ToTime();
    // 400 seconds after 1:55:00 it is 2:01:40, in the hour that is left out. A time that took the
    // way through the local clock would come out differently in the names below.
    constexpr std::uint32_t kFrom = 400, kTo = 410;
    list({"night.zav"});
    play({0});
    CKWPlayProgressPanel& timeLine = page->GetTimeLine().GetPlayProgressPanel();
    runUntil([&] { return number(kFirst) > 0 && timeLine.GetChannel(0); });
    const PlayProgressSegment shown = timeLine.GetChannel(0)->segments.front();
    EXPECT_EQ(static_cast<std::uint32_t>(shown.start), start);
    EXPECT_EQ(static_cast<std::uint32_t>(shown.end), start + 599);
    press("Pause");
    runUntil([this] { return page->GetController().SetPlayDirection(0) == 0; });  // once it has been read
    page->GetController().SetPlayDirection(1);
    page->GetController().Seek(0, start + kFrom);
    expectNumber(kFrom * 25 + 1);
    settle();
    press("Next Frame");  // which also moves the handle
    // Picture 10,002 still belongs to second 400, so the handle must stand exactly there.
    runUntil([&] { return timeLine.GetPosition(0) == static_cast<int>(start + kFrom); });

    // Waits for the first file in a folder and gives its name. It suits folders that get a single
    // file.
    const auto nameIn = [this](const char* name) {
        const std::filesystem::path files = folder / name;
        runUntil([&] { return std::filesystem::exists(files) && !std::filesystem::is_empty(files); });
        return std::filesystem::directory_iterator(files)->path().filename().string();
    };
    settings.SnapPath = testkit::wide(folder / "pictures");
    page->GetController().GetTakeAlong().SnapPicture(0);
    // Fourteen digits of the time and the line after them; the rest of the name isn't checked.
    EXPECT_EQ(nameIn("pictures").substr(0, 15), "20240331020140_");

    press("Cut: show the marks");
    runUntil([this] { return page->GetController().GetTakeAlong().GetCutState() == CTakeAlong::CUT_MARKS; });
    page->GetController().GetTakeAlong().SetCutMark(start + kFrom, 0);
    page->GetController().GetTakeAlong().SetCutMark(start + kTo, 1);
    page->target = testkit::wide(folder / "cuts/");
    page->GetController().GetTakeAlong().CutRecord(0);
    runUntil([this] { return !page->GetController().GetTakeAlong().IsCutting(); });
    ASSERT_EQ(page->percent, 100);
    EXPECT_EQ(nameIn("cuts"), "Cut0_20240331020140_20240331020150.zav");
}

TEST_F(WatchRecords, SixteenAtOnce) {
    std::vector<int> rows;
    for (int row = 0; row < 16; ++row) {
        list({"numbers.zav"});
        rows.push_back(row);
    }
    play(rows);
    runUntil([&] {
        // One window that has not come to its tenth picture keeps the test waiting for all.
        for (int window = 0; window < 16; ++window)
            if (number(middle(window, 4)) < 10) return false;
        return true;
    });

    // The buttons for the layouts stand below each other at the left edge: the one at 93 gives
    // four windows, the one at 289 sixteen.
    const auto chooseLayout = [&](int y) { mouse({24, y}, "click 1"); };
    chooseLayout(93);
    runUntil([&] { return number(middle(3, 2)) > 0 && page->GetPlayWinManager().GetWindowCount() == 4; });
    chooseLayout(289);
    runUntil([&] { return page->GetPlayWinManager().GetWindowCount() == 16; });

    // The last window is closed by the button in its corner, and its neighbour plays on.
    const QPoint last = middle(15, 4);
    mouse(last, "");
    const QWidget* const window = host.childAt(last);
    mouse(window->mapTo(&host, pictureIn(*window).topRight() + QPoint(-10, 10)), "click 1");
    runUntil([&] { return !page->GetController().IsWindowPlaying(15) && number(last) == 0; });
    const int before = number(middle(14, 4));
    // More than 25 pictures further is over a second, so the neighbour really plays and doesn't
    // just keep its last picture.
    runUntil([&] { return number(middle(14, 4)) > before + 25; });
    EXPECT_EQ(number(last), 0);
}

TEST_F(WatchRecords, OneRecordInNineSlices) {
    constexpr int kWindows = 9;
    list({"numbers.zav"});
    play({0});
    page->GetPlayWinManager().SelectLayoutForCount(kWindows, true);
    runUntil(
        [&] { return page->GetPlayWinManager().GetWindowCount() == kWindows && number(middle(0, 3)) > 0; });
    CSlicePreviewUILogic& preview = page->GetSlicePreview();
    // Without a picture the number is 0, and -1 / 25 is 0 in whole numbers: an empty window looks
    // like second 0.
    const auto second = [&](int window) { return (number(middle(window, 3)) - 1) / 25; };

    // The seconds of the record between which the slices lie.
    const auto slice = [&](std::uint32_t from, std::uint32_t to) {
        page->SelectSliceRecord(ChooseRecord(page->rows, 0));
        const PlayProgressChannel* row = nullptr;
        settle();
        runUntil([&] {
            // Asked for anew each time, because the row may not be there yet. After the wait it
            // isn't null.
            row = page->GetTimeLine().GetPlayProgressPanel().GetChannel(0);
            return row && page->GetController().IsAtRest();
        });
        const auto start = static_cast<std::uint32_t>(row->segments.front().start);
        preview.SetSliceBound(start + from, 0);
        preview.SetSliceBound(start + to, 1);
        press("SlicePreview");
        runUntil([&] { return preview.IsPreviewing() && !preview.HasSliceRecord(); });
    };
    // 495 seconds in nine slices are 55 for each, so window 4 begins at second 320 and window 8 at
    // 540.
    slice(100, 595);
    for (int window = 0; window < kWindows; ++window)
        runUntil([&] { return second(window) == 100 + window * 55; });
    press("Play");
    for (int window = 0; window < kWindows; ++window)
        runUntil([&] { return second(window) > 100 + window * 55; });

    mouse(middle(4, 3), "click 1");
    runUntil([this] { return page->GetPlayWinManager().GetFocusWindow() == 4; });
    clickAgain([this] { return page->GetController().IsWindowPlaying(4); });
    EXPECT_FALSE(preview.HasPlayers());
    // This place is in the middle window of nine and also in a single large one. Second 320 is
    // where slice 4 began, so the record must go on from there and not from its start.
    runUntil([&] { return number(QPoint(600, 260)) > 25 * 320; });

    // At its end each goes on from its share of the record.
    slice(597, 599);
    press("Play");
    // The share of window 1 begins at second 66 and that of window 8 at 532. Less than 590 rules
    // out the slice itself, which lies at 597. Window 0 is left out: its share begins at 0, which
    // an empty window would also give.
    for (int window = 1; window < kWindows; ++window)
        runUntil([&] { return second(window) >= window * 599 / 9 && second(window) < 590; });
}

TEST_F(WatchRecords, OnlyTheChosenWindowIsHeard) {
    list({"plain.zav", "numbers.zav", "plain.zav"});
    play({0, 1});
    const CPlayManagerUILogic& controller = page->GetController();
    runUntil([&] {
        return controller.GetRecordChoice().IsRecordPlaying(2);
    });  // the first window has gone on with it
    // The sound is judged only when the last record of the first window has ended and its file is
    // closed.
    runUntil(
        [&] { return !controller.GetRecordChoice().IsRecordPlaying(2) && !controller.IsClosingFiles(); });
    // Rows 0 and 2 are the same clip with one tone. That of the record in the second window must
    // not be among them.
    EXPECT_EQ(tones(), std::set{400});
    play({0});
    // Now row 1 isn't taken by another window, so the first one goes on with it after row 0, and
    // its tone is heard too.
    runUntil([&] { return tones().contains(1000); });
}

// A record as a fisheye camera's recorder writes it. All its pictures are the first one of the clip.
void makeFisheye(const char* clip, const std::filesystem::path& target) {
    std::vector<std::uint8_t> file;
    SGCallbacks callbacks = appendTo(file);
    auto* const writer = SG_CreateHandle(SGContainer::ZAV, &callbacks);
    // A key frame can be decoded without others, so it can be repeated as often as needed.
    const auto frames = Quzon::StreamParser::indexedFrames(testkit::clip(clip));
    const auto first =
        std::ranges::find_if(frames, [](const SeenFrame& seen) { return isKeyFrame(seen.info); });
    for (unsigned i = 0; i < 1500; ++i) {
        SGFrameInfo frame = frameToMux(first->info, first->payload);
        // Milliseconds: 40 for each picture are 25 a second, and 1500 pictures make a minute.
        frame.timeStamp = i * 40;
        frame.ext.bytes91[2] = 1;
        EXPECT_EQ(SG_InputFrame(writer, &frame), 0);
    }
    // Comes before the file is written, so that what the writer may still hand over at its end is
    // among the bytes.
    SG_DestroyHandle(writer);
    testkit::writeFile(target, file);
}

TEST_F(WatchRecords, FlatViewsOfAFisheyeFollowTheMouse) {
    makeFisheye("plain.zav", folder / "fisheye.zav");
    const auto path = std::make_shared<std::wstring>(testkit::wide(folder / "fisheye.zav"));
    page->rows.emplace_back().location = path;
    list({"numbers.zav"});
    play({0, 1});
    const QAbstractButton* button = nullptr;
    for (const auto* each : host.findChildren<QAbstractButton*>())
        if (each->toolTip() == "Fish-Eye") button = each;
    ASSERT_TRUE(button);
    // The button is there from the start but shows only later, so its visibility is waited for,
    // not its existence.
    runUntil([&] { return button->isVisible() && page->GetController().IsWindowPlaying(1); });
    // While the record stands still, its pixels change only through the dialog or the mouse, and
    // quarters can be compared byte by byte.
    press("Pause");
    settle();

    // What a quarter of the first window shows, without the lines and buttons that lie over its edges.
    using Bytes = std::vector<std::uint8_t>;
    const auto quarter = [this](int column, int row) {
        // Takes a screenshot of its own, not the shared one of number(), so it is never older than
        // the call.
        constexpr int kEdge = 24;
        const QWidget* const widget = host.childAt(middle(0, 2));
        const int width = widget->width() / 2, height = widget->height() / 2;
        const QPoint from = widget->mapTo(&host, QPoint(column * width + kEdge, row * height + kEdge));
        const auto seen = screen.read(host.winId());
        Bytes bytes;
        for (int y = from.y(); y < from.y() + height - 2 * kEdge; ++y)
            bytes.insert(bytes.end(), seen.at(from.x(), y), seen.at(from.x() + width - 2 * kEdge, y));
        return bytes;
    };
    runUntil([&] {  // the record's colours, and no longer black
        const Bytes bytes = quarter(0, 0);
        // A pixel has four bytes; one with a bright third byte is enough.
        for (std::size_t i = 0; i < bytes.size(); i += 4)
            if (bytes[i + 2] > 200) return true;
        return false;
    });
    const Bytes round = quarter(0, 0);
    press("Fish-Eye");
    QWidget* dialog = nullptr;
    runUntil([&] {
        // The dialog is known only by being another visible top-level window that is 220 wide.
        for (QWidget* const each : QApplication::topLevelWidgets())
            if (each != &host && each->isVisible() && each->width() == 220) dialog = each;
        return dialog != nullptr;
    });
    const auto choose = [&](int x, int y) { mouse(dialog->mapToGlobal(QPoint(x, y)), "click 1"); };
    choose(20, 117);               // on the floor
    choose(50 + 3 * 43 + 16, 26);  // four views
    runUntil([&] { return quarter(0, 0) != round; });
    settle();  // the window knows its views by then

    // In the order top left, top right, bottom left, bottom right, so the last one is the quarter
    // that is dragged below.
    const std::array before{quarter(0, 0), quarter(1, 0), quarter(0, 1), quarter(1, 1)};
    // Right of the middle and below it, thus in the fourth view.
    const QPoint last = middle(0, 2) + QPoint(150, 60);
    mouse(last, "mousedown 1");
    mouse(last + QPoint(40, 20), "mouseup 1");
    runUntil([&] { return quarter(1, 1) != before[3]; });
    // Dragging in one view must leave the other three exactly as they were.
    EXPECT_TRUE(quarter(0, 0) == before[0] && quarter(1, 0) == before[1] && quarter(0, 1) == before[2]);
    EXPECT_GT(number(middle(1, 2)), 0) << "an ordinary record stays as it is";
}

}  // namespace
