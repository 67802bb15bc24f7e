// A large screen whose desktop shows everything twice as large, which is common, has 960 x 540 pixels.

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>
#include <QScrollArea>
#include <QSlider>
#include <QWindow>

#include "desktop/base/AppConfig.h"
#include "desktop/base/ConfigPersistent.h"
#include "desktop/main/MainFrame.h"
#include "desktop/snapshots/ScreenshotDownloadDlg.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/vexomodule/PlayModule.h"
#include "testkit/DesktopTest.h"

namespace {

// Makes the same preparations as OwnSettings, which has another base class and so cannot give the
// small screen.
class SmallScreen : public testkit::DesktopTest {
protected:
    SmallScreen() : DesktopTest(960, 540) {
        std::filesystem::current_path(folder.path());  // the settings go there
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        CAppConfig::GetInstance()->Load(CConfigXMLPersistImp(), 0);
        CAppConfig::GetInstance()->softwareuse = L"0";  // with all buttons
    }
    ~SmallScreen() override { std::filesystem::current_path("/"); }

    // Whether everything that can be pressed or typed into is on the screen, or can be scrolled there, with
    // nothing over it.
    void expectAllInReach(QWidget& window, const char* name) {
        SCOPED_TRACE(name);
        // A window has no handle before its native window exists, and its layout is settled only
        // once it is exposed; positions taken earlier could be wrong.
        runUntil([&] { return window.windowHandle() && window.windowHandle()->isExposed(); });
        int count = 0;
        for (QWidget* const control : window.findChildren<QWidget*>()) {
            const bool isUsed = qobject_cast<QAbstractButton*>(control) ||
                                qobject_cast<QLineEdit*>(control) || qobject_cast<QComboBox*>(control) ||
                                qobject_cast<QSlider*>(control);
            // findChildren() also goes down into dialogs whose parent is this window; their
            // controls have another window() and are left out.
            if (!isUsed || !control->isVisible() || control->window() != &window) continue;
            ++count;
            // Every scroll area around the control is scrolled, from the inside out. The place is
            // measured only afterwards, because scrolling moves it.
            for (QWidget* parent = control->parentWidget(); parent; parent = parent->parentWidget())
                if (auto* const area = qobject_cast<QScrollArea*>(parent)) area->ensureWidgetVisible(control);
            const QRect place({control->mapTo(&window, {0, 0})}, control->size());
            // The topmost visible child at the centre must be the control or a part of it, such as
            // the line edit of a combo box. Anything else covers it; null, for a centre outside
            // the window, fails as well.
            const QWidget* const seen = window.childAt(place.center());
            EXPECT_TRUE(seen == control || control->isAncestorOf(seen)) << where(*control, place);
            // Here the whole rectangle counts, not just its centre.
            EXPECT_TRUE(screen_.contains(place.translated(window.mapToGlobal({0, 0}))))
                << where(*control, place);
        }
        // A window in which hardly anything was found would pass otherwise.
        EXPECT_GT(count, 2);
    }

private:
    static std::string where(const QWidget& control, const QRect& place) {
        const auto* const button = qobject_cast<const QAbstractButton*>(&control);
        return std::string(control.metaObject()->className()) + ' ' +
               (button ? button->text() + button->toolTip() : QString()).toStdString() + " at " +
               std::to_string(place.x()) + ", " + std::to_string(place.y());
    }
    const QRect screen_{0, 0, 960, 540};
};

TEST_F(SmallScreen, EverythingIsInReach) {
    CMainFrameEventImp frame;
    auto& window = *static_cast<QWidget*>(frame.GetUIWnd());
    expectAllInReach(window, "main window");
    // Much less than the window allows: it has to stay at its smallest size, which just fills this
    // screen.
    window.resize(300, 200);
    EXPECT_EQ(window.size(), QSize(960, 540));

    // The factory makes no page, so only the controls of the map window itself are tried.
    CMapDlgEventImp map(&window, [](QWidget*, const auto&) { return nullptr; });
    map.Show();
    expectAllInReach(*static_cast<QWidget*>(map.GetUIWnd()), "map");
    static_cast<QWidget*>(map.GetUIWnd())->hide();

    CSetDlgEventImp settings(&window, map);
    auto& pages = *static_cast<QWidget*>(settings.GetUIWnd());
    pages.show();
    // A tab is a direct child of the dialog, which tells it from a button of the same text within
    // a page.
    for (const char* const name : {"Common", "Window", "Map"}) {
        for (auto* const tab : pages.findChildren<QAbstractButton*>())
            if (tab->text() == name && tab->parentWidget() == &pages) tab->click();
        expectAllInReach(pages, name);
    }
    pages.hide();

    const auto snapshots = CScreenShotDownloadDlg::CreateInstance(VEXO_MODULE::CreatePlayModule());
    static_cast<ISnapshotTasksRet&>(*snapshots).Task_ReadSnapshotList_Ret(std::make_shared<SnapshotList>());
    // ShowDialog() does not return before the dialog is closed. The check is therefore queued
    // first and runs in the dialog's own event loop, and its close() lets the test go on.
    QTimer::singleShot(0, [&] {
        expectAllInReach(*QApplication::activeModalWidget(), "snapshots");
        QApplication::activeModalWidget()->close();
    });
    snapshots->ShowDialog(&window);
}

}  // namespace
