/*
 * Tests push buttons, radio boxes, check boxes and menus by working the Qt widget behind each
 * control, then reading what the control reported or which colour it paints. Every picture of the
 * skin is of one colour, so a single pixel tells which state is shown. said() empties the log as
 * it hands it over, so an expectation covers just what happened since the one before it, and steps
 * can't be reordered freely.
 */
#include <QMenu>
#include <QPushButton>
#include <QRadioButton>

#include "desktop/uiframework/tests/ControlPage.h"

namespace {

// Whole values are compared, so the top byte has to be FF, as pixel() gives it for an opaque
// picture.
constexpr QRgb kNormal = 0xFF0000FF, kHover = 0xFF00FF00, kPressed = 0xFFFF0000, kDisabled = 0xFF808080;

// Page is built first, so its folder exists and is already the skin path when the pictures are
// written.
struct Buttons : Page {
    Buttons() {
        picture("normal.png", kNormal);
        picture("hover.png", kHover);
        picture("pressed.png", kPressed);
        picture("disabled.png", kDisabled);
    }
    static constexpr ImageButtonStyle kLook{L"normal.png", L"hover.png", L"pressed.png", L"disabled.png"};
};

TEST_F(Buttons, ReportAndSendTheirCommand) {
    // A rectangle is left, top, right and bottom: 110 - 10 by 40 - 10 gives the size of 100 by 30.
    make<CKWButton>(500, {10, 10, 110, 40});
    auto* const button = last<QPushButton>();
    EXPECT_EQ(button->size(), QSize(100, 30));
    QTest::mouseClick(button, Qt::LeftButton);
    EXPECT_EQ(sink.said(), "down 500; up 500; clicked 500; command 500");
    // Of the right button just the release is reported; it neither clicks nor sends a command.
    QTest::mouseClick(button, Qt::RightButton);
    EXPECT_EQ(sink.said(), "up 500");
    QTest::keyClick(button, Qt::Key_Space);
    EXPECT_EQ(sink.said(), "clicked 500; command 500");

    // Id 2 ends in Dlg_OnCancel instead of a command, after the usual reports of the click, and
    // the dialog is hidden.
    make<CKWButton>(2, {10, 50, 110, 80});
    QTest::mouseClick(last<QPushButton>(), Qt::LeftButton);
    EXPECT_EQ(sink.said(), "down 2; up 2; clicked 2; cancel");
    EXPECT_FALSE(window()->isVisible());
}

// The handler destroys the dialog, and the button with it, while the button is still reporting its
// click. Whatever runs after the handler returns must not touch either of them.
TEST_F(Buttons, MayDestroyTheirDialog) {
    struct : IKWButtonEvent {
        void BTN_OnClicked(int) override { DestroyKWDialog(dialog); }
        CKWDialog* dialog;
    } ending;
    ending.dialog = dialog;
    // make() would have the button report to the page's sink, so it is created by hand with
    // another one.
    CKWButton* const button = CreateKWButton(&ending);
    button->Create(L"", KW_STYLE_VISIBLE, {10, 10, 110, 40}, sink.GetUIWnd(), 1);
    QTest::mouseClick(last<QPushButton>(), Qt::LeftButton);
    // The empty window also keeps ~Page from destroying the dialog a second time.
    EXPECT_EQ(sink.GetUIWnd(), nullptr);
}

TEST_F(Buttons, ShowTheirState) {
    CKWButton* const button = make<CKWButton>(5, {0, 0, 40, 20}, L"", kLook);
    auto* const widget = last<QPushButton>();
    const auto shown = [&] { return pixel(widget, {20, 10}); };
    // Entering and leaving are sent as events, so the result doesn't hang on where the real
    // pointer is.
    const auto send = [&](QEvent::Type type) {
        QEvent event(type);
        QApplication::sendEvent(widget, &event);
    };
    EXPECT_EQ(shown(), kNormal);
    send(QEvent::Enter);
    EXPECT_EQ(shown(), kHover);
    QTest::mousePress(widget, Qt::LeftButton);
    EXPECT_EQ(shown(), kPressed);
    QTest::mouseRelease(widget, Qt::LeftButton);
    EXPECT_EQ(shown(), kNormal);
    // The release has already brought back the normal picture, so the button has to be entered
    // again before leaving it can show anything.
    send(QEvent::Enter);
    send(QEvent::Leave);
    EXPECT_EQ(shown(), kNormal);
    QTest::keyPress(widget, Qt::Key_Space);
    EXPECT_EQ(shown(), kPressed);
    QTest::keyRelease(widget, Qt::Key_Space);
    button->EnableWindow(0);
    EXPECT_EQ(shown(), kDisabled);
}

TEST_F(Buttons, GiveTheirText) {
    CKWButton* const button = make<CKWButton>(5, {0, 0, 40, 20}, L"Search");
    wchar_t text[] = L"xxxxxx";
    // The size counts the closing null: 4 leaves room for three letters. With 0 nothing is written
    // and 0 returned.
    EXPECT_EQ(button->GetWindowTextW(text, 4), 3);
    EXPECT_STREQ(text, L"Sea");
    EXPECT_EQ(button->GetWindowTextW(text, 0), 0);
}

// One colour for each case the test tells apart: green for on, blue for off, red for on but
// disabled, grey for off and disabled.
constexpr ImageRadioBox kRadio{L"hover.png",  L"hover.png",  L"hover.png",   L"normal.png",
                               L"normal.png", L"normal.png", L"pressed.png", L"disabled.png"};

TEST_F(Buttons, RadioBoxesToggleEachForItself) {
    CKWRadioBox* const first = make<CKWRadioBox>(314, {0, 0, 100, 20}, L"A", kRadio);
    auto* const widget = last<QRadioButton>();
    CKWRadioBox* const second = make<CKWRadioBox>(315, {0, 20, 100, 40}, L"B", kRadio);
    // Any value but 0 turns it on and is read back as 1, which makes the sum of 2 below. A change
    // made by the program is not reported.
    second->SetCheck(5);
    EXPECT_EQ(sink.said(), "");
    // Far right of the picture and the letter: the whole width of 100 takes the click.
    QTest::mouseClick(widget, Qt::LeftButton, {}, {95, 10});
    EXPECT_EQ(sink.said(), "radio 314 1; command 314");
    EXPECT_EQ(first->GetCheck() + second->GetCheck(), 2);
    EXPECT_EQ(pixel(widget, {5, 10}), kHover);
    // Let go at y 30, below the box of height 20, so the press is taken back and nothing toggles.
    QTest::mousePress(widget, Qt::LeftButton);
    QTest::mouseRelease(widget, Qt::LeftButton, {}, {50, 30});
    EXPECT_EQ(sink.said(), "");
    QTest::keyClick(widget, Qt::Key_Space);
    EXPECT_EQ(sink.said(), "radio 314 0; command 314");
    EXPECT_EQ(pixel(widget, {5, 10}), kNormal);
    first->EnableWindow(0);
    EXPECT_EQ(pixel(widget, {5, 10}), kDisabled);
    second->EnableWindow(0);
    EXPECT_EQ(pixel(last<QRadioButton>(), {5, 10}), kPressed);
}

TEST_F(Buttons, CheckBoxesToggle) {
    CKWCheckBox* const box = make<CKWCheckBox>(743, {0, 0, 15, 15});
    // Neither 0 nor 1, so the first check fails if GetCheck leaves it alone.
    int checked = 7;
    box->GetCheck(&checked);
    EXPECT_EQ(checked, 0);
    QTest::mouseClick(last<QPushButton>(), Qt::LeftButton);
    box->GetCheck(&checked);
    EXPECT_EQ(checked, 1);
    EXPECT_EQ(sink.said(), "check 743 1");
}

TEST_F(Buttons, MenusReportTheirOwnActions) {
    CKWMenu* const menu = CreateKWMenu(&sink);
    menu->Create(0, {}, sink.GetUIWnd(), 0);
    menu->AddAction(L"Help", 10);
    menu->AddSeparator();
    menu->AddAction(L"About", 20);
    auto* const below = static_cast<QMenu*>(menu->AddMenu(L"More"));
    below->addAction("Deep")->setData(30);
    auto* const widget = last<QMenu>();
    // The separator is an action as well, so "About" has index 2.
    const QPoint about = widget->actionGeometry(widget->actions()[2]).center();

    menu->Popup(50, 50);
    EXPECT_TRUE(widget->isWindow());
    // The right button chooses nothing and leaves the menu open for the next click.
    QTest::mouseClick(widget, Qt::RightButton, {}, about);
    EXPECT_EQ(sink.said(), "");
    QTest::mouseClick(widget, Qt::LeftButton, {}, about);
    EXPECT_EQ(sink.said(), "menu 20");
    EXPECT_FALSE(widget->isVisible());
    menu->Popup(50, 50);
    QTest::keyClick(widget, Qt::Key_Down);
    QTest::keyClick(widget, Qt::Key_Return);
    EXPECT_EQ(sink.said(), "menu 10");
    // An entry of the menu below carries data of its own, yet the menu above must not report it.
    below->actions().first()->trigger();
    EXPECT_EQ(sink.said(), "");
}

}  // namespace
