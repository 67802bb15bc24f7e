/*
 * Sends enter and leave events, clicks and a key to the bar in a 400 by 300 window and checks
 * where it lies and what it passes on. The parent writes down the calls it gets as text, so the
 * last comparison covers the calls, the key code and their order at once.
 */
#include "desktop/playback/TopPopDlg.h"

#include <QAbstractButton>
#include <QWidget>
#include <QtTest/QTest>

#include "testkit/QtTest.h"

namespace {

struct Parent : ITopPopParent {
    void LeaveFullScreen() override { said += "window "; }
    void OnKeyDown(unsigned, unsigned key) override { said += "key " + std::to_string(key) + " "; }

    std::string said;
};

class TopPopDlg : public testkit::QtTest {};

TEST_F(TopPopDlg, HidesUntilThePointerComes) {
    QWidget window;
    window.resize(400, 300);
    window.show();
    Parent parent;
    CTopPopDlgEventImp bar(&window, parent);
    QWidget& widget = *static_cast<QWidget*>(bar.GetUIWnd());
    const auto point = [&widget](QEvent::Type type) {
        QEvent event(type);
        QApplication::sendEvent(&widget, &event);
    };
    point(QEvent::Leave);
    EXPECT_FALSE(widget.isVisible());
    // Centred at the top edge: (400 - 179) / 2 is 110 in whole numbers.
    EXPECT_EQ(widget.geometry(), QRect(110, 0, 179, 64));
    bar.GetDialog()->ShowWindow(1);
    point(QEvent::Leave);
    // Of its 64 rows 59 lie above the window, so a strip of 5 stays for the pointer to enter.
    EXPECT_EQ(widget.geometry(), QRect(110, -59, 179, 64));
    point(QEvent::Enter);
    EXPECT_EQ(widget.geometry(), QRect(110, 0, 179, 64));

    auto* const zoom = dynamic_cast<QAbstractButton*>(widget.childAt(30, 30));
    auto* const drag = dynamic_cast<QAbstractButton*>(widget.childAt(90, 30));
    QTest::mouseClick(drag, Qt::LeftButton);
    EXPECT_EQ(drag->toolTip(), "Child-window Switch");
    QTest::mouseClick(zoom, Qt::LeftButton);
    EXPECT_EQ(drag->toolTip(), "Drag");
    EXPECT_TRUE(zoom->isChecked() && !drag->isChecked());

    QTest::mouseClick(widget.childAt(150, 30), Qt::LeftButton);
    QTest::keyClick(&widget, Qt::Key_Escape);
    EXPECT_EQ(parent.said, "window key 27 ");
}

}  // namespace
