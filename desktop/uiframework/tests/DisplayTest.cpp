/*
 * Tests the controls that mostly show something: texts, pictures, thumbnails, scroll areas,
 * progress bars, groups and frames, and the tables that fill a dialog with controls. The
 * expectations compare the geometry of the Qt widgets, painted pixels and the page's log. Much of
 * it is arithmetic on pixels, so a changed rectangle or margin changes the numbers that follow.
 * FormatDialog is a sink of its own and shows the way from a table row to a member that points to
 * the control.
 */
#include <QGroupBox>
#include <QHelpEvent>
#include <QLabel>
#include <QMessageBox>
#include <QProgressBar>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QTableView>
#include <QToolTip>

#include "desktop/uiframework/tests/ControlPage.h"

namespace {

using Displays = Page;

TEST_F(Displays, TextsGrowAndNeverShrink) {
    CKWStatic* const text = make<CKWStatic>(-1, {20, 30, 60, 40}, L"A");
    auto* const label = last<QLabel>();
    EXPECT_EQ(label->geometry().topLeft(), QPoint(20, 30));
    const QSize small = label->size();
    // From 60 - 20: the short text leaves the width as it was given.
    EXPECT_EQ(small.width(), 40);
    text->SetStaticText(L"A text that is much too long for it");
    int width, height;
    text->GetTextSize(width, height);
    EXPECT_GT(width, 100);
    EXPECT_GE(height, small.height());
    EXPECT_EQ(label->geometry().topLeft(), QPoint(20, 30));
    // Bold letters are wider, so the label has to grow once more although the text is the same.
    text->SetTextBold(1);
    EXPECT_GT(label->width(), width);
    text->GetTextSize(width, height);
    text->SetStaticText(L"Short");
    EXPECT_EQ(label->size(), QSize(width, height));

    text->SetTextAlignFlag(0x2014);  // broken into lines it grows downwards
    // Starts again from 80 by 10. With line breaks the width stays at 80 and only the height
    // follows the text.
    label->resize(80, 10);
    text->SetStaticText(L"A text that is much too long for it");
    text->GetTextSize(width, height);
    EXPECT_EQ(width, 80);
    EXPECT_GT(height, 30);
    // Room for six characters and the closing null.
    wchar_t cut[7];
    text->GetStaticText(cut, 7);
    EXPECT_STREQ(cut, L"A text");
}

TEST_F(Displays, TextsAreAligned) {
    CKWStatic* const text = make<CKWStatic>(-1, {0, 0, 10, 10});
    // The flags that are set and the Qt value that is read back, which is a different number: 0x10
    // alone gives 0x1001, but 0x30, which has that bit and 0x20 as well, gives 0x101.
    for (const auto& [flags, qt] :
         {std::pair{0u, 1u}, {5u, 0x84u}, {6u, 0x82u}, {0x30u, 0x101u}, {0x10u, 0x1001u}}) {
        text->SetTextAlignFlag(flags);
        EXPECT_EQ(text->GetTextAlignFlag(), qt) << flags;
    }
    // Without a colour of its own the text shows the dialog's ground, the same as at a place with
    // no control.
    EXPECT_EQ(pixel(window(), {5, 5}), pixel(window(), {300, 200}));
    // The lowest byte is red, as in a Windows COLORREF, while QRgb has red above green and blue:
    // 0x0000FF turns into 0xFFFF0000.
    text->SetBgColor(0x0000FF, 1);
    EXPECT_EQ(pixel(window(), {5, 5}), 0xFFFF0000);
}

TEST_F(Displays, PicturesFillTheirPlace) {
    picture("title.png", 0xFF1234AB);
    // The picture of 10 by 10 is stretched over 100 by 50, so (99, 49) is its last pixel and (100,
    // 49) already lies outside.
    CKWPictureCtrl* const control = make<CKWPictureCtrl>(-1, {0, 0, 100, 50}, L"", L"title.png");
    EXPECT_EQ(pixel(window(), {99, 49}), 0xFF1234AB);
    EXPECT_NE(pixel(window(), {100, 49}), 0xFF1234AB);
    // A file that can't be loaded takes the old picture away instead of leaving it there.
    control->SetImage(L"missing.png");
    EXPECT_NE(pixel(window(), {99, 49}), 0xFF1234AB);
}

TEST_F(Displays, ThumbnailsStandInTheMiddleOrScroll) {
    constexpr UIImagePanelStyle look{.backgroundColour = L"FFFFFF",
                                     .thumbnailHeight = 60,
                                     .thumbnailWidth = 80,
                                     .marginX = 3,
                                     .marginY = 3,
                                     .spacing = 3};
    CKWImagePanel* const panel = make<CKWImagePanel>(1, {0, 0, 600, 100}, L"", look);
    auto* const widget = last<QWidget>();
    auto* const bar = widget->findChild<QScrollBar*>();
    const auto add = [&](const char* name, QRgb colour) {
        picture(name, colour);
        const std::wstring path = testkit::wide(folder / name);
        return panel->AddItem(path.c_str(), QString(name).toStdWString().c_str(), L"", L"", L"");
    };
    EXPECT_EQ(add("1.png", 0xFF110000), 1);
    EXPECT_EQ(add("2.png", 0xFF220000), 1);
    // The same path again is refused with 0, so three thumbnails are in the panel, not four.
    EXPECT_EQ(add("2.png", 0xFF220000), 0);
    EXPECT_EQ(add("3.png", 0xFF330000), 1);
    // Three thumbnails take 3 + 3 * 80 + 2 * 3 + 3 = 252 pixels. The strip has 400 of the panel's
    // 600, so 148 are to spare, 74 on each side; the left margin of 3 comes on top.
    constexpr int kFirst = 3 + 74;
    EXPECT_EQ(pixel(widget, {kFirst, 10}), 0xFF110000);
    EXPECT_EQ(pixel(widget, {kFirst - 1, 10}), 0xFFFFFFFF);
    EXPECT_EQ(bar->maximum(), 0);

    EXPECT_EQ(panel->GetHotImagePath(), nullptr);
    // One thumbnail and one gap further, 80 + 3, is the first column of the second picture.
    QTest::mouseDClick(widget, Qt::LeftButton, {}, {kFirst + 83, 10});
    EXPECT_EQ(sink.said(), "play " + (folder / "2.png").string());
    EXPECT_EQ(panel->GetHotImagePath(), testkit::wide(folder / "2.png"));
    // Beside the thumbnails a double click plays nothing and clears the hot picture.
    QTest::mouseDClick(widget, Qt::LeftButton, {}, {5, 10});
    EXPECT_EQ(panel->GetHotImagePath(), nullptr);
    EXPECT_EQ(sink.said(), "");

    panel->MoveWindow(0, 0, 400, 100);
    // The strip is now 400 - 200 = 200 wide and its content still 252, so it scrolls by 52.
    EXPECT_EQ(bar->maximum(), 252 - 200);
    bar->setValue(52);
    // The third picture covers 169 to 248 of the content. Scrolled by 52 that is 117 to 196, so
    // this is its last column.
    EXPECT_EQ(pixel(widget, {196, 10}), 0xFF330000);
    panel->DelByItemName(L"1.png");
    EXPECT_EQ(panel->GetCount(), 2);
    // Two thumbnails take 3 + 2 * 80 + 3 + 3 = 169, which fits into 200 again.
    EXPECT_EQ(bar->maximum(), 0);
}

TEST_F(Displays, ScrollAreasMoveTheirPage) {
    CKWScrollArea* const area = CreateKWScrollArea(&sink);
    // The page is 1100 high and 100 of it are in sight, so 1000 is the furthest it can scroll.
    area->Create(KW_STYLE_VISIBLE, {0, 0, 200, 100}, 180, 1100, sink.GetUIWnd(), 4);
    auto* const page = static_cast<QWidget*>(area->GetUIWnd());
    area->SetRange(0, 1000, 30);
    // At the top already: nothing moves and nothing is reported.
    area->SetUPNextValue();
    EXPECT_EQ(sink.said(), "");
    area->SetDownNextValue();
    EXPECT_EQ(sink.said(), "scrolled 30 1000");
    EXPECT_EQ(page->y(), -30);
    area->SetValue(5000, false);
    EXPECT_EQ(sink.said(), "scrolled 1000 1000");
    // A range wider than the page is cut to 0 and 1000, at both ends.
    area->SetRange(-500, 5000, 30);
    area->SetValue(5000, false);
    area->SetValue(-500, false);
    EXPECT_EQ(sink.said(), "scrolled 0 1000");  // there is nothing beyond the page
    // With true the value is reached over time, which needs the event loop. The second call comes
    // before the first has arrived and must not be overtaken by it.
    area->SetValue(400, true);
    area->SetValue(700, true);  // the newer one counts
    auto* const bar = last<QScrollArea>()->verticalScrollBar();
    runUntil([&] { return bar->value() == 700; });
    area->SrollToTop(0);
    EXPECT_EQ(bar->value(), 0);
}

// A record's text or a file's name can look like HTML, which would load what it names.
TEST_F(Displays, ShowEveryTextAsItIs) {
    constexpr const wchar_t* kText = L"<b>OK</b>";
    // The labels of tool tips and of the message box are made inside Qt, not by a control. This
    // call is all the preparation they get here.
    InitKWFramework();
    // Tool tips and message boxes are windows of their own, so all widgets of the program are
    // searched and not just the page's children.
    const auto labels = [] {
        QList<QLabel*> found;
        for (QWidget* widget : QApplication::allWidgets())
            if (auto* const label = qobject_cast<QLabel*>(widget); label && label->isVisible())
                found += label;
        return found;
    };
    // Counts as well as checks: with no label found the format would never be looked at, and a
    // second one would be left over from an earlier step. So each step has to clear its text
    // before the next begins.
    const auto expectText = [&](const char* what) {
        int found = 0;
        for (const QLabel* label : labels()) {
            if (label->text() != QString::fromWCharArray(kText)) continue;
            EXPECT_EQ(label->textFormat(), Qt::PlainText) << what;
            ++found;
        }
        EXPECT_EQ(found, 1) << what;
    };
    CKWStatic* const text = make<CKWStatic>(-1, {0, 0, 100, 20}, kText);
    expectText("label");
    text->SetStaticText(L"");

    // Asks for the tool tip at once, without the delay of a resting pointer.
    const auto pointAt = [](QWidget* widget, QPoint at) {
        QHelpEvent event(QEvent::ToolTip, at, widget->mapToGlobal(at));
        QApplication::sendEvent(widget, &event);
    };
    make<CKWButton>(1, {0, 20, 100, 40}, L"", {}, {.toolTip = kText});
    pointAt(last<QPushButton>(), {5, 5});
    expectText("tool tip of a control");
    // Nothing has a tool tip there, which hides the one still shown.
    pointAt(window(), {300, 5});

    CKWListCtrl* const list = make<CKWListCtrl>(2, {0, 50, 400, 250});
    list->InsertColumn(0, L"Path", 0, -1, -1);
    list->InsertItem(0, L"a", 0);
    list->SetToolTipText(0, 0, kText);
    auto* const table = last<QTableView>();
    // An item view gets its tool tip events through the viewport, and visualRect() counts in the
    // viewport's coordinates, too.
    pointAt(table->viewport(), table->visualRect(table->model()->index(0, 0)).center());
    expectText("tool tip in a list");
    QToolTip::hideText();

    QMessageBox question(QMessageBox::NoIcon, "", QString::fromWCharArray(kText));
    // show() returns at once, where exec() would wait for an answer.
    question.show();
    expectText("question");
}

TEST_F(Displays, ScrollAreasFollowTheKeyboardNotTheMouse) {
    InitKWFramework();
    CKWScrollArea* const area = CreateKWScrollArea(&sink);
    area->Create(KW_STYLE_VISIBLE, {0, 0, 200, 100}, 180, 1100, sink.GetUIWnd(), 4);
    // The view is 100 high: the first button, from 90 to 110, is cut in half, and the second, from
    // 500 to 520, is out of sight.
    for (const int y : {90, 500})
        CreateKWButton(&sink)->Create(L"", KW_STYLE_VISIBLE, {0, y, 50, y + 20}, area->GetUIWnd(), y);
    // Sent to the native window, so it takes Qt's usual way to the button. If the focus moved the
    // page, the button would slip from under the pointer during the click.
    QTest::mouseClick(window()->windowHandle(), Qt::LeftButton, {}, {25, 95});  // half of it is in sight
    EXPECT_EQ(sink.said(), "down 90; up 90; clicked 90");
    auto* const bar = last<QScrollArea>()->verticalScrollBar();
    EXPECT_EQ(bar->value(), 0);
    window()->setFocus();
    QTest::keyClick(window(), Qt::Key_Backtab);  // to the last control
    // The lower edge at 520 minus the view's 100: from 420 on the button is wholly in sight.
    EXPECT_GE(bar->value(), 420);
}

TEST_F(Displays, ShowProgressGroupsAndFrames) {
    CKWProgressCtrl* const progress = make<CKWProgressCtrl>(1, {0, 0, 100, 10});
    progress->SetRange(0, 50);
    progress->SetPos(25);
    // A step changes nothing: the text below still stands for 25 of 50.
    EXPECT_EQ(progress->StepIt(), 0);
    EXPECT_EQ(last<QProgressBar>()->text(), "50%");

    CKWGroupBox* const group = CreateKWGroupBox(nullptr);
    group->Create(L"Title", KW_STYLE_VISIBLE, {0, 0, 100, 100}, sink.GetUIWnd(), 1);
    // The title given to Create() stays, and asking for it yields -1.
    group->SetWindowTextW(L"Other");
    EXPECT_EQ(group->GetWindowTextW(nullptr, 0), -1);
    EXPECT_EQ(last<QGroupBox>()->title(), "Title");

    struct : IKWFrameEvent {
        void OnFrame() override {}
    } frameSink;
    CKWFrameWnd* const frame = CreateKWFrameWnd(&frameSink);
    frame->Create(L"", L"Frame", 0, {0, 0, 100, 100}, sink.GetUIWnd(), L"", 0, nullptr);
    // For a frame, the sink's window is the CKWFrameWnd itself.
    EXPECT_EQ(frameSink.GetUIWnd(), frame);
    EXPECT_EQ(frame->CreateChildWnd(), nullptr);
}

// A sink as the application writes them.
struct FormatDialog : IKWDialogEvent, IKWButtonEvent {
    // A row named by a member stores the control there; a row named by a type is for a control the
    // dialog needs no pointer to. The style 0 leaves the Cancel button hidden.
    int Dlg_OnInitDialog(bool) override {
        static constexpr ImageButtonStyle look{L"normal.png", L"hover.png"};
        static constexpr KWControlRow controls[] = {
            KWRow<CKWStatic>(-1, {30, 65, 100, 93}, KW_STYLE_VISIBLE, L"Disk", {}, {.textColour = 0x1E1E1E}),
            KWRow<&FormatDialog::disk_>(322, {120, 70, 240, 98}, KW_STYLE_VISIBLE, L""),
            KWRow<&FormatDialog::ok_>(500, {50, 130, 120, 158}, KW_STYLE_VISIBLE, L"OK", look,
                                      {.toolTip = L"OK"}),
            KWRow<CKWButton>(2, {170, 130, 240, 158}, 0, L"Cancel", look),
        };
        CreateKWControls(*this, GetUIWnd(), controls);
        return 1;
    }
    void BTN_OnClicked(int id) override { clicked_ = id; }

    // Null until the table has been worked through, so not to be used before Dlg_OnInitDialog.
    CKWComboBox* disk_ = nullptr;
    CKWButton* ok_ = nullptr;
    int clicked_ = 0;
};

TEST_F(Displays, TablesBecomeControls) {
    // Turns every key that begins with O into "Gut" and leaves the others. It holds for the whole
    // program, so it is taken back at the end, or later tests would see it.
    SetKWLanguage([](const wchar_t* key) -> const wchar_t* { return *key == L'O' ? L"Gut" : key; });
    FormatDialog format;
    CKWDialog* const dialog = CreateKWDialog(&format, nullptr, 0);
    // Runs Dlg_OnInitDialog, so the controls exist from here on.
    dialog->Create(L"", nullptr);
    const auto buttons = static_cast<QWidget*>(format.GetUIWnd())->findChildren<QPushButton*>();
    ASSERT_EQ(buttons.size(), 2);
    // Left 50 and top 130, then 120 - 50 wide and 158 - 130 high.
    EXPECT_EQ(buttons[0]->geometry(), QRect(50, 130, 70, 28));
    EXPECT_EQ(buttons[0]->text(), "Gut");
    EXPECT_EQ(buttons[0]->toolTip(), "Gut");
    EXPECT_TRUE(buttons[1]->isHidden());
    // Index 0 shows that the member was filled and that the box began empty.
    EXPECT_EQ(format.disk_->AddString(L"Disk 0"), 0);
    // A hidden button reports nothing, even if the program clicks it.
    buttons[1]->click();
    EXPECT_EQ(format.clicked_, 0);
    buttons[0]->click();
    EXPECT_EQ(format.clicked_, 500);
    DestroyKWDialog(dialog);
    SetKWLanguage(nullptr);
}

}  // namespace
