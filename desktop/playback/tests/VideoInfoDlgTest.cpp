/*
 * Gives the dialog its video and checks that it opens only once the event loop runs, as a modal
 * window with two rows and the path as a tooltip. The checks on the open dialog run inside that
 * loop.
 */
#include "desktop/playback/VideoInfoDlg.h"

#include <QLabel>
#include <QPushButton>

#include "desktop/uiframework/KWFramework.h"
#include "testkit/QtTest.h"

namespace {

using VideoInfoDlg = testkit::QtTest;

TEST_F(VideoInfoDlg, OpensWhenItKnowsAVideo) {
    BindKWApplication(qApp);
    SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
    CVideoInfoDlgEventImp dialog(nullptr);
    auto* const window = static_cast<QWidget*>(dialog.GetUIWnd());
    EXPECT_FALSE(window->isVisible());
    dialog.SetVideoInfo(L"1280*720", L"25", L"20 s", L"3 MB", L"/records/7.zav");
    EXPECT_FALSE(window->isVisible());

    // Its user sees two rows and closes it.
    bool closed = false;
    // Queued after SetVideoInfo, so it runs in the loop that runUntil starts; called directly, it
    // would still find the window hidden.
    QMetaObject::invokeMethod(
        window,
        [&] {
            EXPECT_TRUE(window->isModal());
            QStringList shown;
            for (const QLabel* label : window->findChildren<QLabel*>())
                if (label->isVisible()) shown += label->text();
            EXPECT_EQ(shown, (QStringList{"Property", "Resolution:", "Frame Rate:", "1280*720", "25"}));
            EXPECT_EQ(window->findChild<QPushButton*>()->toolTip(), "/records/7.zav");
            closed = window->close();
        },
        Qt::QueuedConnection);
    runUntil([&] { return closed && !window->isVisible(); });
}

}  // namespace
