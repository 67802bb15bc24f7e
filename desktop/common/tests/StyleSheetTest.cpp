/*
 * Loads the program's style sheet and checks that a scroll bar's handle follows the mouse instead
 * of jumping.
 */
#include <QApplication>
#include <QMouseEvent>
#include <QScrollBar>
#include <QtTest/QTest>

#include "desktop/uiframework/KWFramework.h"
#include "testkit/QtTest.h"

namespace {

struct StyleSheet : testkit::QtTest {
    StyleSheet() {
        BindKWApplication(qApp);
        LoadKWStyleSheet(GetAppPath() + L"/Style.css");
    }
    // The application object outlives the test, so the sheet is taken off again.
    ~StyleSheet() override { qApp->setStyleSheet({}); }
};

// Who moves a day by a pixel doesn't want to be an hour away.
TEST_F(StyleSheet, ScrollBarsStayUnderTheMouse) {
    for (const auto orientation : {Qt::Horizontal, Qt::Vertical}) {
        SCOPED_TRACE(orientation);
        QScrollBar bar(orientation);
        bar.resize(500, 500);
        bar.setRange(0, 9500);
        bar.setPageStep(500);
        bar.setValue(1900);
        bar.show();
        // If the groove has all 500 pixels, the handle is 25 long and starts at 1900 / 20 = 95, so
        // 110 hits it. A pixel is then worth 20.
        QTest::mousePress(&bar, Qt::LeftButton, {}, {110, 110});
        QMouseEvent move(QEvent::MouseMove, QPoint(111, 111), Qt::NoButton, Qt::LeftButton, {});
        qApp->sendEvent(&bar, &move);
        EXPECT_NEAR(bar.value(), 1900, 50);
        QTest::mouseRelease(&bar, Qt::LeftButton, {}, {111, 111});
    }
}

}  // namespace
