/*
 * Drives the real panel in a window on a virtual screen and checks what a user would see and what
 * the panel reports. The fixture gives the pictures plain colours, so that one pixel tells whether
 * the handle, a mark or a record is there. The mouse sends its events through the X server and
 * waits for their arrival; the sink gathers the reports as text, which a test takes and compares.
 */
#include <gtest/gtest.h>
#include <QApplication>
#include <QDialog>
#include <QImage>
#include <QMouseEvent>
#include <QProcess>
#include <QWidget>
#include <QtTest/QTest>
#include <functional>

#include "desktop/timeline/KWPlayProgressPanel.h"
#include "desktop/timeline/TimeLinePanelSkin.h"
#include "desktop/uiframework/KWFramework.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

constexpr int kNoon = 1'714'564'800;  // on the 1st of May 2024
constexpr int kMinute = 60;

// Reports as "channel/segment+minutes after noon", with a '*' when the button was released.
struct Sink : IPlayProgressEvent {
    void OnPositionChanged(unsigned, int channel, int segment, int position, VIDEOCUT_TYPE cut,
                           bool moving) override {
        // Seconds are cut off, so tests place the pointer on full minutes, ten pixels apart.
        const int minutes = (position - kNoon) / kMinute;
        const std::string what = cut == VIDEOCUT_NONE
                                     ? std::to_string(channel) + "/" + std::to_string(segment)
                                 : cut == VIDEOCUT_LEFT ? "left"
                                                        : "right";
        said += what + "+" + std::to_string(minutes) + (moving ? " " : "* ");
        // Runs inside the report, while the panel is still handling the mouse, so a test can
        // replace a row at just that moment.
        if (afterwards) afterwards();
    }
    // Empties the text as well, so that the next check sees only newer reports.
    std::string take() { return std::exchange(said, {}); }

    std::string said;
    std::function<void()> afterwards;
};

// A mouse as a user has it: its events come from the X server, one after the other.
class Mouse : public QObject {
public:
    // Needs the application to exist already; the fixture declares its mouse after it for this
    // reason.
    Mouse() { qApp->installEventFilter(this); }
    void move(int x, int y) { act(QEvent::MouseMove, {"mousemove", QString::number(x), QString::number(y)}); }
    void press() { act(QEvent::MouseButtonPress, {"mousedown", "1"}); }
    void release() { act(QEvent::MouseButtonRelease, {"mouseup", "1"}); }
    void turnWheel() { act(QEvent::Wheel, {"click", "4"}); }

protected:
    bool eventFilter(QObject* object, QEvent* event) override {
        // Only the arrival at a window counts, not the event that Qt passes on to a widget
        // afterwards. Nothing is held back.
        if (object->isWindowType() && event->type() == awaited_) awaited_ = QEvent::None;
        return false;
    }

private:
    // The awaited type is set before the command runs, so the event can't be missed. If xdotool
    // fails, the assertion leaves before the loop, which would otherwise wait forever. The last
    // call handles what the event has set off.
    void act(QEvent::Type event, const QStringList& command) {
        awaited_ = event;
        ASSERT_EQ(QProcess::execute("xdotool", command), 0);
        while (awaited_ != QEvent::None) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
        QApplication::processEvents();
    }
    QEvent::Type awaited_ = QEvent::None;
};

// A row with half an hour of record; its axis begins at pixel 156 and is 800 wide.
class Panel : public testing::Test {
protected:
    Panel() {
        // A picture is a single pixel wide, so its colour stands exactly at the place it marks.
        for (const auto& [name, colour] : {std::pair{"bg_curtime.png", Qt::red},
                                           {"videorecord.png", Qt::blue},
                                           {"VedioCutLeft.png", Qt::green},
                                           {"VedioCutRight.png", Qt::yellow},
                                           {"bg_curtime_text.png", Qt::black}}) {
            QImage image(1, 120, QImage::Format_RGB32);
            image.fill(colour);
            EXPECT_TRUE(image.save(QString::fromStdString(folder_ / name)));
        }
        SetKWSkinPath((testkit::wide(folder_.path()) + L"/").c_str());
        const tagRECT place{0, 0, 1000, 139};
        panel->Create(0, L"", 0, &place, nullptr, 201);
        UpdateTimeLinePanelSkin(panel, 1000, 139);
        panel->SetSkin(&kTimeLinePanelSkin);
        // The 1440 minutes of a day divided by 18 are 80, spread over 800 pixels.
        panel->SetZoom(18);  // ten pixels a minute, noon in the middle
        panel->ShowWindow(1);
        EXPECT_TRUE(QTest::qWaitForWindowExposed(widget(), 60'000));
        addRow(0);
    }
    // The panel has to go while the application still lives; members are destroyed only after this
    // body.
    ~Panel() override { delete panel; }

    void addRow(int channel) {
        const PlayProgressChannel row{
            channel, L"1", {{5, kNoon - 10 * kMinute, kNoon + 20 * kMinute, 2}}, {}};
        panel->AddChannel(&row);
    }
    // The axis begins at 156 and noon lies 400 further on: minute(20), the end of the record, is
    // pixel 756.
    static int minute(int afterNoon) { return 156 + 400 + afterNoon * 10; }
    // Has the widget paint itself anew, so changes show without waiting for a paint event.
    QRgb colourAt(int x) { return widget()->grab().toImage().pixel(x, kRow); }
    QWidget* widget() { return dynamic_cast<QWidget*>(panel); }

    static constexpr int kRow = 38;  // in the first row, below what stands at its top

private:
    testkit::TempFolder folder_;
    testkit::VirtualScreen screen_;
    // A member only for the sake of order: the environment has to be set after the screen is there
    // and before the application below reads it. Without a scale factor, a pixel of the test is a
    // pixel of the window.
    const bool plain_ = qputenv("QT_XCB_GL_INTEGRATION", "none") && qputenv("QT_QPA_PLATFORM", "xcb") &&
                        qunsetenv("QT_SCALE_FACTOR");
    int count_ = 1;
    char name_[5] = "test";
    char* arguments_[2] = {name_, nullptr};
    QApplication application_{count_, arguments_};

protected:
    Sink sink;
    Mouse mouse;
    CKWPlayProgressPanel* panel = CreateKWPlayProgressPanel(&sink);
};

// While the handle is held, it follows the pointer and ignores SetPosition. The press itself
// reports nothing; moves report as moving, and the release repeats the last place as final.
// Replacing the row during a report must not break off the drag.
TEST_F(Panel, LeadsThePictureWithTheHandle) {
    for (const bool replaced : {false, true}) {
        SCOPED_TRACE(replaced ? "the row is replaced after each report" : "the row stays");
        sink.afterwards = replaced ? std::function<void()>([&] { addRow(0); }) : nullptr;
        mouse.move(minute(1), kRow);
        mouse.press();
        EXPECT_EQ(colourAt(minute(1)), QColor(Qt::red).rgb());
        for (const int to : {2, 5, 3}) {
            mouse.move(minute(to), kRow);
            EXPECT_EQ(colourAt(minute(to)), QColor(Qt::red).rgb()) << to;
            panel->SetPosition(0, kNoon, false);  // the play still reports where it was
            EXPECT_EQ(panel->GetPosition(0), kNoon + to * kMinute);
        }
        mouse.release();
        EXPECT_EQ(sink.take(), "0/5+2 0/5+5 0/5+3 0/5+3* ");

        mouse.press();
        mouse.move(minute(10), kRow);
        // The record ends at minute 20. The handle is still drawn under the pointer, but no move
        // is reported; the release reports segment -1, and the handle goes back to minute 10, the
        // last place within the record.
        mouse.move(minute(25), kRow);  // beside the record
        EXPECT_EQ(colourAt(minute(25)), QColor(Qt::red).rgb());
        mouse.release();
        EXPECT_EQ(sink.take(), "0/5+10 0/-1+25* ");
        EXPECT_EQ(colourAt(minute(10)), QColor(Qt::red).rgb());
        EXPECT_NE(colourAt(minute(25)), QColor(Qt::red).rgb());
    }
}

// A drag must end without a release when its row is removed, a dialog takes the mouse or the
// window is hidden. Otherwise the row would refuse positions from then on.
TEST_F(Panel, LetsGoWhenTheRowOrTheWindowIsGone) {
    mouse.move(minute(1), kRow);
    mouse.press();
    panel->RemoveChannel(0);
    addRow(0);
    mouse.move(minute(2), kRow);
    mouse.release();
    EXPECT_EQ(sink.take(), "");

    // Tries to move the position by one second; a held handle refuses that.
    const auto takesPositions = [&] {
        const int other = panel->GetPosition(0) + 1;
        panel->SetPosition(0, other, false);
        return panel->GetPosition(0) == other;
    };
    mouse.press();
    EXPECT_FALSE(takesPositions());
    QDialog notice;  // takes the release
    notice.setModal(true);
    notice.setGeometry(0, 300, 100, 100);
    notice.show();
    // Waits until Qt counts no button as pressed, not until a window gets the release as Mouse
    // does.
    EXPECT_EQ(QProcess::execute("xdotool", {"mouseup", "1"}), 0);
    while (QApplication::mouseButtons()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_TRUE(takesPositions());
    notice.hide();

    mouse.press();
    EXPECT_FALSE(takesPositions());
    panel->ShowWindow(0);
    EXPECT_TRUE(takesPositions());
}

// Five turns go from zoom 18 to 23, which is about 12.8 pixels a minute. Zooming around the middle
// would push the handle from 30 to 38 pixels beside noon; around the pointer it stays.
TEST_F(Panel, TheWheelZoomsIntoTheMinuteUnderThePointer) {
    panel->SetPosition(0, kNoon + 3 * kMinute, false);
    mouse.move(minute(3), kRow);
    for (int i = 0; i < 5; ++i) mouse.turnWheel();
    mouse.move(minute(0), kRow);  // its line hides the handle
    EXPECT_EQ(colourAt(minute(3)), QColor(Qt::red).rgb());
}

TEST_F(Panel, MovesEachCutMark) {
    panel->SetCutPosition(0, kNoon);
    panel->EnableCut(true);
    const auto drag = [&](int from, int to) {
        mouse.move(from, kRow);
        mouse.press();
        mouse.move(to, kRow);
        mouse.release();
        const std::string said = sink.take();
        // Drops the report of the move and keeps the final one from the release.
        return said.substr(said.find(' ') + 1);
    };
    const auto reset = [&](int left, int right) {
        panel->SetCutPosition(0, kNoon + left * kMinute);
        panel->SetCutPosition(1, kNoon + right * kMinute);
    };
    struct Case {
        const char* name;
        int left, right;  // minutes after noon
        int from, to;     // pixels
        const char* said;
    };
    for (const Case& c : {
             // With marks at 0 and 10, a press at 4 takes the left one and a press at 6 the right.
             // Where both share a place, the side of the press decides, and right on top of them
             // the direction of the first move.
             Case{"the left one is nearer", 0, 10, minute(4), minute(2), "left+2* "},
             Case{"the right one is nearer", 0, 10, minute(6), minute(7), "right+7* "},
             Case{"it stops at the other", 0, 10, minute(0), minute(15), "left+10* "},
             Case{"it stays among the records", 0, 10, minute(9), minute(30), "right+20* "},
             Case{"both in one place, from the left", 5, 5, minute(5) - 2, minute(3), "left+3* "},
             Case{"both in one place, from the right", 5, 5, minute(5) + 2, minute(8), "right+8* "},
             Case{"both under the pointer, to the left", 5, 5, minute(5), minute(3), "left+3* "},
             Case{"both under the pointer, to the right", 5, 5, minute(5), minute(8), "right+8* "},
         }) {
        SCOPED_TRACE(c.name);
        reset(c.left, c.right);
        EXPECT_EQ(drag(c.from, c.to), c.said);
    }
    // The last case leaves the left mark at 5. Without cutting, the record shows there again.
    EXPECT_EQ(colourAt(minute(5)), QColor(Qt::green).rgb());
    panel->EnableCut(false);
    EXPECT_EQ(colourAt(minute(5)), QColor(Qt::blue).rgb());
}

// Whoever cuts looks at all of them.
TEST_F(Panel, ShowsMarksHandleAndTimesBesideEachOther) {
    panel->EnableCut(true);
    // Leaves the button pressed on purpose, since the picture during the drag is what gets
    // checked.
    const auto drag = [&](int handle, int otherMark) {
        panel->SetPosition(0, kNoon + handle * kMinute, false);
        panel->SetCutPosition(0, kNoon - 4 * kMinute);
        panel->SetCutPosition(1, kNoon + otherMark * kMinute);
        mouse.move(minute(-4), kRow);
        mouse.press();
        mouse.move(minute(0), kRow);
    };
    const auto expectAll = [&](int handle, int otherMark) {
        EXPECT_EQ(colourAt(minute(handle)), QColor(Qt::red).rgb());
        EXPECT_EQ(colourAt(minute(0)), QColor(Qt::green).rgb());
        EXPECT_EQ(colourAt(minute(otherMark)), QColor(Qt::yellow).rgb());
    };
    // A strip to the right of the dragged mark, where its time stands if nothing is in the way.
    const auto timeBesideMark = [&] { return widget()->grab({minute(0) + 9, kRow - 8, 40, 8}).toImage(); };
    drag(-9, 20);
    const QImage alone = timeBesideMark();
    mouse.release();
    for (const auto& [handle, otherMark] : {std::pair{-9, 20}, {-1, 20}, {-2, 2}, {3, 20}, {2, 4}, {4, 2}}) {
        SCOPED_TRACE(testing::Message() << handle << ' ' << otherMark);
        drag(handle, otherMark);
        expectAll(handle, otherMark);
        // Here the handle is to the left and the other mark far off, so the time must look as it
        // did with nothing near. In the other pairs something stands close on the right, and the
        // time may move.
        if (handle < 0 && otherMark == 20) {
            EXPECT_EQ(timeBesideMark(), alone);
        }
        mouse.release();
        mouse.move(minute(0), 130);  // below the axis
        expectAll(handle, otherMark);
    }
}

}  // namespace
