/*
 * Checks what dialogs and the main window draw, report and return. A sink writes its calls as
 * words into one string, and tests compare that string. The fixture saves a picture whose pixels
 * encode their own position and uses it as the skin, so a grabbed window tells which part of the
 * picture a pixel came from. Answers that come later are awaited with runUntil. A sink has to
 * outlive its window.
 */
#include <QDialog>
#include <QDropEvent>
#include <QImage>
#include <QMimeData>
#include <QMouseEvent>
#include <QPushButton>
#include <QScreen>
#include <QTimer>
#include <QUrl>
#include <QtTest/QTest>
#include <vector>

#include "desktop/base/KWStreamConvert.h"
#include "desktop/uiframework/KWControls.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWSkinFrame.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

namespace {

// Writes down what a window reports.
struct Sink : IKWDialogEvent {
    int Dlg_OnInitDialog(bool created) override { return say(created ? "create" : "run"); }
    void Dlg_OnOK() override { say("ok"); }
    void Dlg_OnCancel() override { say("cancel"); }
    // The comma notes the call first and then answers: 0 lets the window close, 1 refuses.
    int Dlg_Close() override { return say("close"), refuseClose; }
    void Dlg_Destroy() override { say("destroy"); }
    void OnDlgSize(unsigned, int& width, int& height) override { size = {width, height}; }
    void OnDlgFileDrop(const wchar_t* path) override { dropped.push_back(QString::fromWCharArray(path)); }
    void OnDlgTimer(unsigned id) override { timers.push_back(id); }
    void OnDlgKeyDown(unsigned modifiers, unsigned key) override { keys = {modifiers, key}; }

    int say(const char* what) {
        said += said.isEmpty() ? what : QString(" ") + what;
        return 1;
    }
    QWidget* widget() const { return static_cast<QWidget*>(GetUIWnd()); }

    QString said;
    bool refuseClose = false;
    QSize size;
    QStringList dropped;
    std::vector<unsigned> timers;
    std::pair<unsigned, unsigned> keys;
};

// Sends one event straight to the widget. With a global position it counts as part of a drag: the
// left button is held and the pointer may be far from the widget. QPoint(0, 0) stands for none
// given, so a drag can't go to exactly that point.
void mouse(QWidget* widget, QEvent::Type type, QPoint at, QPoint global = {}) {
    const auto button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
    const auto held = type == QEvent::MouseButtonPress || !global.isNull() ? Qt::LeftButton : Qt::NoButton;
    QMouseEvent event(type, at, global.isNull() ? widget->mapToGlobal(at) : global, button, held, {});
    QApplication::sendEvent(widget, &event);
}

// Red holds x and green holds y, which works up to 255; the picture is 148 by 140.
QRgb coded(int x, int y) { return qRgb(x, y, 7); }

// Windows with a skin whose picture tells for every pixel where it came from.
class Windows : public testkit::QtTest {
protected:
    Windows() {
        QImage picture(148, 140, QImage::Format_RGB32);
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x) picture.setPixel(x, y, coded(x, y));
        EXPECT_TRUE(picture.save(QString::fromStdString(folder / "Frame.png")));
        SetKWSkinPath((testkit::wide(folder.path()) + L"/").c_str());
    }

    static DialogStyle style() {
        DialogStyle s;
        s.frameImage = L"Frame.png";
        s.backgroundColour = L"ABCDEF";
        // Each piece is x, y, width and height in the picture. The narrow or low ones between the
        // corners are repeated to fill the room.
        s.topLeft = L"0,0,10,27", s.top = L"30,0,1,27", s.topRight = L"138,0,10,27";
        s.leftUpper = L"0,27,1,80", s.left = s.leftLower = L"0,110,1,20";
        s.rightUpper = L"147,27,1,80", s.right = s.rightLower = L"147,110,1,20";
        s.bottomLeft = L"0,139,10,1", s.bottom = L"10,139,1,1", s.bottomRight = L"138,139,10,1";
        // A negative x counts from the right edge: in a window 400 wide the button starts at 400 -
        // 28 = 372.
        s.close = {.place = L"-28, 7, 20, 15",
                   .normalPiece = L"11,41,20,15",
                   .hoverPiece = L"41,41,20,15",
                   .pressedPiece = L"71,41,20,15"};
        s.caption = L"10,0,1000,27";
        s.titleColour = L"FFFFFF";
        return s;
    }

    CKWDialog* dialog(Sink& sink, int width = 400, int height = 300) {
        CKWDialog* const made = CreateKWDialog(&sink, nullptr, 0);
        DialogStyle look = style();
        made->SetSkin(&look);
        // This is where the sink hears "create"; a window that skips it, like the child in
        // TakeTheirPlace, doesn't report it.
        made->Create(L"", nullptr);
        made->MoveWindow(100, 100, width, height);
        return made;
    }

    testkit::TempFolder folder;
};

TEST_F(Windows, ComposeTheirFrameFromPieces) {
    Sink sink;
    CKWDialog* const window = dialog(sink);
    const QImage shown = sink.widget()->grab().toImage();
    struct Case {
        QPoint at, from;
    };
    // On the left edge, rows 27 to 106 show the upper piece, then the 20 rows from 110 repeat. Row
    // 132 is 25 below 107, and 25 - 20 = 5 gives picture row 115. The lower piece is aligned to
    // the bottom and starts at 299 - 20 = 279, so that row shows 110 again.
    for (const auto& [at, from] : {
             Case{{0, 0}, {0, 0}},
             Case{{9, 26}, {9, 26}},
             Case{{10, 5}, {30, 5}},
             Case{{389, 5}, {30, 5}},
             Case{{390, 5}, {138, 5}},
             Case{{399, 26}, {147, 26}},
             Case{{0, 27}, {0, 27}},
             Case{{0, 106}, {0, 106}},
             Case{{0, 107}, {0, 110}},
             Case{{0, 132}, {0, 115}},
             Case{{0, 279}, {0, 110}},
             Case{{399, 298}, {147, 129}},
             Case{{0, 299}, {0, 139}},
             Case{{200, 299}, {10, 139}},
             Case{{399, 299}, {147, 139}},
             Case{{400 - 28, 7}, {11, 41}},
         })
        EXPECT_EQ(shown.pixel(at), coded(from.x(), from.y())) << at.x() << "," << at.y();
    EXPECT_EQ(shown.pixel(200, 150), qRgb(0xAB, 0xCD, 0xEF));
    EXPECT_EQ(sink.size, QSize(400, 300));
    DestroyKWDialog(window);
}

TEST_F(Windows, SmallerThanTheFramePictureShowThatOnly) {
    Sink sink;
    CKWDialog* const window = dialog(sink, 140, 100);
    // A window of 140 by 100 is smaller than the picture's 148 by 140, so its middle shows the
    // picture where a larger window has its background colour.
    EXPECT_EQ(sink.widget()->grab().toImage().pixel(70, 70), coded(70, 70));
    DestroyKWDialog(window);
}

TEST_F(Windows, CaptionButtonsShowTheirStateAndStayAtTheRight) {
    Sink sink;
    CKWDialog* const window = dialog(sink);
    window->ShowWindow(1);
    // Widened after it was made, so the button has to follow the right edge from 372 to 472.
    window->MoveWindow(100, 100, 500, 300);
    QWidget* const widget = sink.widget();
    const QPoint button(500 - 28, 7);
    const auto shown = [&] { return widget->grab().toImage().pixel(button); };
    EXPECT_EQ(shown(), coded(11, 41));
    mouse(widget, QEvent::MouseMove, button);
    EXPECT_EQ(shown(), coded(41, 41));
    mouse(widget, QEvent::MouseButtonPress, button);
    EXPECT_EQ(shown(), coded(71, 41));
    mouse(widget, QEvent::MouseMove, {50, 50});
    EXPECT_EQ(shown(), coded(11, 41));
    DestroyKWDialog(window);
}

TEST_F(Windows, CloseUnlessTheSinkRefuses) {
    Sink sink;
    CKWDialog* const window = dialog(sink);
    window->ShowWindow(1);
    sink.refuseClose = true;
    const auto clickClose = [&] {
        sink.said.clear();
        // Point (380, 10) lies in the button, which covers 372 to 391 and 7 to 21. The text is
        // emptied first because the second click has to produce "close" anew.
        QTest::mouseClick(sink.widget(), Qt::LeftButton, {}, {400 - 20, 10});
        runUntil([&] { return sink.said == "close"; });
    };
    clickClose();
    EXPECT_TRUE(window->IsDlgVisible());
    sink.refuseClose = false;
    clickClose();
    EXPECT_FALSE(window->IsDlgVisible());
    DestroyKWDialog(window);
}

TEST_F(Windows, ModalRunsTellHowTheyEnded) {
    struct Case {
        const char* said;
        int result;
        void (*end)(CKWDialog*, QWidget*);
    };
    // Only MFCOK ends with 1. Message 16 is reported like MFCCancel, while closing the widget asks
    // Dlg_Close. Destroying the window in mid-run ends the run with 2 as well.
    for (const Case& c : {
             Case{"run ok", 1, [](CKWDialog*window, QWidget*) { window->MFCOK(); }},
             Case{"run cancel", 2, [](CKWDialog*window, QWidget*) { window->MFCCancel(); }},
             Case{"run cancel", 2, [](CKWDialog*window, QWidget*) { window->SendDlgMessage(16, 0, 0); }},
             Case{"run close", 2, [](CKWDialog*, QWidget*widget) { widget->close(); }},
             Case{"run destroy", 2, [](CKWDialog*window, QWidget*) { DestroyKWDialog(window); }},
         }) {
        SCOPED_TRACE(c.said);
        Sink sink;
        CKWDialog* const window = dialog(sink);
        window->ShowWindow(1);  // one that is shown already becomes modal as well
        sink.said.clear();
        QTimer::singleShot(0, sink.widget(), [&] {
            EXPECT_EQ(QApplication::activeModalWidget(), sink.widget());
            c.end(window, sink.widget());
        });
        EXPECT_EQ(window->DoModalDlg(), c.result);
        EXPECT_EQ(sink.said.toStdString(), c.said);
        if (sink.widget()) DestroyKWDialog(window);
    }
}

TEST_F(Windows, MayRunAgainWhileTheyRun) {
    Sink sink;
    CKWDialog* const window = dialog(sink);
    int inner = 0;
    // The first timer fires in the outer run and starts an inner one, where the second timer
    // fires. One MFCOK ends both with 1, and "ok" is heard once.
    QTimer::singleShot(0, [&] {
        QTimer::singleShot(0, [&] { window->MFCOK(); });
        inner = window->DoModalDlg();
    });
    EXPECT_EQ(window->DoModalDlg(), 1);
    EXPECT_EQ(inner, 1);
    EXPECT_EQ(sink.said, "create run run ok");
    DestroyKWDialog(window);
}

// A passing notice may follow one that is still being read.
TEST_F(Windows, StayModalWhenTheyAreShownAgain) {
    struct : Sink {
        int Dlg_OnInitDialog(bool) override { return window->ShowWindow(1), 1; }
        CKWDialog* window = nullptr;
    } sink;
    sink.window = CreateKWDialog(&sink, nullptr, 0);
    QPushButton other;
    int clicks = 0;
    QObject::connect(&other, &QPushButton::clicked, [&] { ++clicks; });
    other.show();
    // Clicks through the native window, where Qt holds back input that a modal window blocks; a
    // click sent to the widget itself would get past that. The handle needs show() first.
    const auto clickOther = [&] { QTest::mouseClick(other.windowHandle(), Qt::LeftButton, {}, {5, 5}); };
    QTimer::singleShot(0, [&] {
        sink.window->ShowWindow(1);
        clickOther();
        EXPECT_EQ(clicks, 0);
        sink.window->MFCOK();
    });
    EXPECT_EQ(sink.window->DoModalDlg(), 1);
    clickOther();
    EXPECT_EQ(clicks, 1);
    DestroyKWDialog(sink.window);
}

TEST_F(Windows, ReportKeys) {
    Sink dialogSink, mainSink;
    CKWDialog* const small = dialog(dialogSink);
    CKWDialog* const main = CreateKWMainWnd(&mainSink, nullptr);
    struct Case {
        Qt::Key key;
        Qt::KeyboardModifiers modifiers;
        std::pair<unsigned, unsigned> dialog, main;
    };
    // The first number is the modifier: 16 for Shift, 17 for Control, 18 for Alt, and Control wins
    // over Shift. Of these keys a dialog names Escape, F1 and Return or Enter, both as 13, and
    // gives 0 for the rest. The main window passes Return, Enter and A on as Qt's own numbers.
    for (const Case& c : {
             Case{Qt::Key_Escape, {}, {0, 27}, {0, 27}},
             Case{Qt::Key_F1, {}, {0, 112}, {0, 112}},
             Case{Qt::Key_F4, Qt::AltModifier, {18, 0}, {18, 115}},
             Case{Qt::Key_Return, {}, {0, 13}, {0, Qt::Key_Return}},
             Case{Qt::Key_Enter, {}, {0, 13}, {0, Qt::Key_Enter}},
             Case{Qt::Key_A, Qt::ShiftModifier, {16, 0}, {16, Qt::Key_A}},
             Case{Qt::Key_A, Qt::ControlModifier | Qt::ShiftModifier, {17, 0}, {17, Qt::Key_A}},
         }) {
        QTest::keyClick(dialogSink.widget(), c.key, c.modifiers);
        EXPECT_EQ(dialogSink.keys, c.dialog) << c.key;
        QTest::keyClick(mainSink.widget(), c.key, c.modifiers);
        EXPECT_EQ(mainSink.keys, c.main) << c.key;
    }
    DestroyKWDialog(small);
    DestroyKWMainWnd(main);
}

TEST_F(Windows, KeepTimersUnderTheIdsOfTheApplication) {
    Sink sink;
    CKWDialog* const window = dialog(sink);
    const unsigned timer = window->SetDlgTimer(5, 1);
    // Setting id 5 again gives the same timer back, not a second one, so a single KillDlgTimer
    // ends it and the next finds none and returns 0.
    EXPECT_EQ(window->SetDlgTimer(5, 1), timer);
    runUntil([&] { return !sink.timers.empty(); });
    EXPECT_EQ(sink.timers.front(), 5u);
    EXPECT_EQ(window->KillDlgTimer(5), 1);
    EXPECT_EQ(window->KillDlgTimer(5), 0);
    DestroyKWDialog(window);
}

TEST_F(Windows, ReportTheFirstFileDropped) {
    Sink sink;
    CKWDialog* const window = dialog(sink);
    // Four drops make two reports. Of two files only the first counts, the web address and the
    // empty list give nothing, and the last is a local path with bytes that aren't UTF-8.
    for (const QList<QUrl>& urls :
         {QList<QUrl>{QUrl("file:///a b.zav"), QUrl("file:///c.zav")}, QList<QUrl>{QUrl("http://d/e")},
          QList<QUrl>{}, QList<QUrl>{QUrl::fromEncoded("file:///%C3%C5%25.zav")}}) {
        QMimeData data;
        data.setUrls(urls);
        QDragEnterEvent enter({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(sink.widget(), &enter);
        QDropEvent drop({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(sink.widget(), &drop);
    }
    EXPECT_TRUE(sink.dropped.isEmpty());  // the program that it comes from waits no longer than that
    runUntil([&] { return sink.dropped.size() == 2; });
    EXPECT_EQ(sink.dropped[0], "/a b.zav");
    // The bytes C3 C5 come back unchanged through the wide string, and %25 has become a plain
    // percent sign.
    EXPECT_EQ(KW_SOFT_BASE::ToUtf8(sink.dropped[1].toStdWString()), "/\xC3\xC5%.zav");  // no UTF-8
    DestroyKWDialog(window);
}

TEST_F(Windows, TakeTheirPlace) {
    Sink outer, inner;
    CKWDialog* const parent = dialog(outer);
    CKWDialog* const child = CreateKWDialog(&inner, outer.GetUIWnd(), 0);
    // The right and bottom edges belong to the rectangle: 99 - 0 + 1 = 100 wide and 49 - 0 + 1 =
    // 50 high.
    tagRECT rect{0, 0, 99, 49};
    child->MoveWindow(&rect);
    EXPECT_EQ(inner.widget()->size(), QSize(100, 50));
    // Null centres it on its parent, which is 400 by 300 at (100, 100): (400 - 100) / 2 = 150 and
    // (300 - 50) / 2 = 125 from there.
    child->CenterWindow(nullptr);
    child->GetDlgWindowRect(&rect);
    EXPECT_EQ(rect.left, 100 + 150);
    EXPECT_EQ(rect.top, 100 + 125);
    EXPECT_EQ(rect.right, 100 + 249);
    child->Screen2Client(&rect);
    EXPECT_EQ(rect.left, 0);
    EXPECT_EQ(rect.bottom, 49);
    DestroyKWDialog(parent);
    EXPECT_EQ(inner.said, "destroy");  // it went with its parent
}

// The area ends at column 999 and row 719. At the sides and below, 30 pixels stay in reach: x goes
// from 30 - 400 = -370 to 969, and y down to 689. Upwards the window stops at 20, the top of the
// area.
TEST(Dragging, LeavesTheCaptionInReach) {
    const QRect available(0, 20, 1000, 700);
    const QSize window(400, 300);
    struct Case {
        const char* name;
        QPoint to, want;
    };
    for (const Case& c : {Case{"inside", {10, 30}, {10, 30}}, Case{"above", {10, -5}, {10, 20}},
                          Case{"below", {10, 900}, {10, 719 - 30}}, Case{"left", {-500, 30}, {30 - 400, 30}},
                          Case{"right", {1500, 30}, {999 - 30, 30}}})
        EXPECT_EQ(reachablePosition(c.to, window, available), c.want) << c.name;
}

// The sink of the main window refuses the first close, stops playback and closes again.
TEST_F(Windows, OnlyTheMainWindowEndsTheProgram) {
    QApplication::setQuitOnLastWindowClosed(true);
    Sink mainSink, noteSink;
    CKWDialog* const main = CreateKWMainWnd(&mainSink, nullptr);
    main->MoveWindow(0, 0, 300, 200);
    main->ShowWindow(1);
    CKWDialog* const note = dialog(noteSink);
    note->ShowWindow(1);
    mainSink.refuseClose = true;
    QTimer::singleShot(0, [&] {
        main->ShowWindow(0);
        // The cancel is heard at once, the close only when the loop runs again; as it is refused,
        // the window stays.
        main->SendDlgMessage(16, 0, 0);
        EXPECT_EQ(mainSink.said, "cancel");
        EXPECT_NE(mainSink.GetUIWnd(), nullptr);
        runUntil([&] { return mainSink.said == "cancel close"; });
        // Ending the note while the main window is hidden must not end the program. If it did, the
        // second "cancel close" would be missing from the text.
        note->MFCCancel();
        QTimer::singleShot(0, [&] {
            mainSink.refuseClose = false;
            main->SendDlgMessage(16, 0, 0);
        });
    });
    QApplication::exec();
    EXPECT_EQ(mainSink.said, "cancel close cancel close");
    DestroyKWDialog(note);
    DestroyKWMainWnd(main);
}

TEST_F(Windows, TheMainWindowIsDraggedThroughItsViewsAndFillsTheScreen) {
    Sink sink;
    struct Bar : IKWViewEvent {
        int OnCreate() override { return said += "create ", 1; }
        void OnSize(unsigned, int width, int height) override {
            said += QString("%1x%2 ").arg(width).arg(height);
        }
        void OnLButtonDown(unsigned, tagPOINT at) override { said += QString("press %1 ").arg(at.x); }
        QString said;
    } bar;
    CKWDialog* const main = CreateKWMainWnd(&sink, nullptr);
    DialogStyle look = style();
    main->SetSkin(&look);
    main->Create(L"", nullptr);
    main->MoveWindow(50, 60, 400, 300);
    CKWView* const view = CreateKWView(&bar);
    // Here the right and bottom edges lie outside, unlike in MoveWindow: 399 - 1 = 398 wide and 20
    // - 1 = 19 high.
    view->Create(nullptr, L"Bar", KW_STYLE_VISIBLE, {1, 1, 399, 20}, sink.GetUIWnd(), 7);
    main->ShowWindow(1);

    auto* const top = static_cast<QWidget*>(bar.GetUIWnd());
    EXPECT_EQ(bar.said, "create 398x19 ");
    mouse(top, QEvent::MouseButtonPress, {20, 10});
    EXPECT_EQ(bar.said, "create 398x19 press 20 ");
    // The view sits at (1, 1), so the press was at (21, 11) of the window. The pointer has gone 30
    // right and 500 up: x becomes 50 + 30 = 80, and y, which would be -440, stops at 0.
    mouse(top, QEvent::MouseMove, {20, 10}, sink.widget()->pos() + QPoint(21 + 30, 11 - 500));
    EXPECT_EQ(sink.widget()->pos(), QPoint(80, 0));
    mouse(top, QEvent::MouseButtonRelease, {20, 10});

    const QRect before = sink.widget()->geometry();
    main->MacShowMaximize(true);
    // The state changes at once, the geometry only after the event loop has run.
    EXPECT_TRUE(main->IsDlgZoomed());
    runUntil([&] { return sink.widget()->geometry() == sink.widget()->screen()->availableGeometry(); });
    main->MacShowMaximize(false);
    EXPECT_FALSE(main->IsDlgZoomed());
    runUntil([&] { return sink.widget()->geometry() == before; });
    DestroyKWMainWnd(main);
    EXPECT_EQ(bar.GetUIWnd(), nullptr);
}

}  // namespace
