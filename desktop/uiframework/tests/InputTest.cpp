/*
 * Drives the input controls with Qt's own mouse and key events and checks two sides of each: the
 * value it holds afterwards and the notices it gave its sink. The fixture's make creates a
 * control, last finds the Qt widget behind it, and sink.said() returns the notices since the
 * previous call, joined by "; ". Since said() also empties the record, a bare call to it throws
 * away what the preparation caused. Many cases depend on where the focus is, so the tests move it
 * to a spare field to end an input.
 */
#include <QCalendarWidget>
#include <QClipboard>
#include <QComboBox>
#include <QDateTimeEdit>
#include <QLineEdit>
#include <QScreen>
#include <QScrollBar>
#include <QSlider>
#include <QSpinBox>
#include <QTableView>

#include "desktop/uiframework/tests/ControlPage.h"

namespace {

struct Inputs : Page {
    // Somewhere else to go: the dialog itself takes no focus from a click on another control.
    void clickElsewhere() { QTest::mouseClick(elsewhere, Qt::LeftButton); }
    // The click gives notices of its own, such as "field 329", so they are dropped here and the
    // test sees just what follows. Setting the focus as well covers widgets that take none from a
    // click.
    void focus(QWidget* widget) {
        QTest::mouseClick(widget, Qt::LeftButton);
        widget->setFocus(Qt::MouseFocusReason);
        sink.said();
    }
    // Built anew for each test along with the fixture. It is shown explicitly, since a child added
    // to a visible window stays hidden until then, and a hidden field cannot take the focus.
    QLineEdit* elsewhere = [this] {
        auto* const field = new QLineEdit(window());
        field->setGeometry(0, 200, 50, 20);
        field->show();
        return field;
    }();
};

TEST_F(Inputs, FieldsReportEachEndOfTypingOnce) {
    make<CKWEditCtrl>(329, {0, 0, 100, 20});
    auto* const field = last<QLineEdit>();
    struct Case {
        const char* name;
        std::function<void()> end;
        const char* said;
    };
    // Return moves the focus away as well, so the field could easily report its end twice; "left"
    // must come once, after "enter".
    for (const Case& c : {
             Case{"Return", [&] { QTest::keyClick(field, Qt::Key_Return); }, "text 7; enter 7; left 7"},
             Case{"Enter", [&] { QTest::keyClick(field, Qt::Key_Enter); }, "text 7; enter 7; left 7"},
             Case{"Tab", [&] { QTest::keyClick(field, Qt::Key_Tab); }, "text 7; left 7"},
             Case{"elsewhere", [&] { elsewhere->setFocus(Qt::MouseFocusReason); }, "text 7; left 7"},
         }) {
        SCOPED_TRACE(c.name);
        // Cleared before focus(), which drops any notice this causes.
        field->clear();
        focus(field);
        QTest::keyClick(field, Qt::Key_7);
        c.end();
        EXPECT_FALSE(field->hasFocus());
        EXPECT_EQ(sink.said(), c.said);
    }
    // A click reports the field by its id, here without any typing.
    QTest::mouseClick(field, Qt::LeftButton);
    EXPECT_EQ(sink.said(), "field 329");
}

TEST_F(Inputs, FieldsAreReachedByTab) {
    make<CKWEditCtrl>(1, {0, 0, 100, 20});
    auto* const first = last<QLineEdit>();
    make<CKWEditCtrl>(2, {0, 30, 100, 50});
    auto* const second = last<QLineEdit>();
    focus(first);
    // Qt's tab order follows the order of creation unless it is changed, so the second field comes
    // next.
    QTest::keyClick(first, Qt::Key_Tab);
    EXPECT_TRUE(second->hasFocus());
    QTest::keyClick(second, Qt::Key_Backtab);
    EXPECT_TRUE(first->hasFocus());
}

// The sink forgets its controls when the dialog is destroyed.
TEST_F(Inputs, FieldsReportTheirEndBeforeTheDialogDoes) {
    make<CKWEditCtrl>(329, {0, 0, 100, 20});
    focus(last<QLineEdit>());
    DestroyKWDialog(dialog);
    // Nothing was typed, so the text after "left" is empty.
    EXPECT_EQ(sink.said(), "left ; destroy");
}

TEST_F(Inputs, FieldsKeepTheirText) {
    CKWEditCtrl* const field = make<CKWEditCtrl>(329, {0, 0, 100, 20});
    field->SetWindowTextW(L"12345");
    // A text set by the program is reported just like a typed one.
    EXPECT_EQ(sink.said(), "text 12345");
    wchar_t text[4];
    // Returns the full length, 5, although 4 places hold just three characters and the terminator.
    // A result not below the size passed tells the caller that the text was cut.
    EXPECT_EQ(field->GetWindowTextW(text, 4), 5);
    EXPECT_STREQ(text, L"123");

    auto* const widget = last<QLineEdit>();
    EXPECT_EQ(widget->echoMode(), QLineEdit::Normal);
    // The object name works as a switch here: "psw" turns the field into one that hides its text.
    field->SetObjectName1(L"psw");
    EXPECT_EQ(widget->echoMode(), QLineEdit::Password);
}

TEST_F(Inputs, NumbersHaveNoLeadingZero) {
    CKWEditCtrl* const field = make<CKWEditCtrl>(329, {0, 0, 100, 20});
    field->InputNumberOnly();
    auto* const widget = last<QLineEdit>();
    // The keys are judged one by one: in "012" the 0 is refused while the field is empty, and then
    // 1 and 2 are taken. A 0 after another digit is fine, letters are passed over, and a seventh
    // digit no longer fits.
    for (const auto& [typed, taken] :
         {std::pair{"0", ""}, {"012", "12"}, {"1x0", "10"}, {"999999", "999999"}, {"1234567", "123456"}}) {
        widget->clear();
        QTest::keyClicks(widget, typed);
        EXPECT_EQ(widget->text(), taken) << typed;
    }
}

TEST_F(Inputs, ComboBoxesReportChoicesNotTheirFilling) {
    CKWComboBox* const box = make<CKWComboBox>(304, {0, 0, 120, 24});
    EXPECT_EQ(box->GetCurSel(), -1);
    EXPECT_EQ(box->AddString(L"Local Disk"), 0);
    EXPECT_EQ(box->AddString(L"Extern Disk"), 1);
    EXPECT_EQ(box->AddString(L"Disk 2"), 2);
    // The first text added became the choice by itself. Neither that nor choosing the same row
    // again is a change, so the sink hears nothing.
    EXPECT_EQ(box->GetCurSel(), 0);
    EXPECT_EQ(box->SetCurSel(0), 0);
    EXPECT_EQ(sink.said(), "");
    EXPECT_EQ(box->SetCurSel(1), 1);
    EXPECT_EQ(sink.said(), "changed 1");
    // A row out of range is answered with -1, and the choice stays where it was.
    EXPECT_EQ(box->SetCurSel(3), -1);
    EXPECT_EQ(box->DeleteString(5), -1);
    // Returns the number of texts left. The chosen "Extern Disk" moves up from row 1 to row 0,
    // which is no new choice and so gives no notice.
    EXPECT_EQ(box->DeleteString(0), 2);
    wchar_t text[20] = {};
    // No size is passed, so the buffer must have room for the text and its terminator; here 11 + 1
    // of 20.
    EXPECT_EQ(box->GetLBText(0, text), 11);
    EXPECT_STREQ(text, L"Extern Disk");
    EXPECT_EQ(sink.said(), "");

    auto* const widget = last<QComboBox>();
    // One notch of the wheel downwards. A box that took it would change its choice while the user
    // means to scroll past it.
    QWheelEvent scrollsThePage({5, 5}, widget->mapToGlobal(QPoint(5, 5)), {}, {0, -120}, {}, {}, {}, false);
    QApplication::sendEvent(widget, &scrollsThePage);
    EXPECT_EQ(sink.said(), "");
    QTest::keyClick(widget, Qt::Key_Down);
    // A choice by the user gives "activated" after "changed"; SetCurSel above gave "changed"
    // alone.
    EXPECT_EQ(sink.said(), "changed 1; activated 1");
    box->Clear();
    // Clearing a box that is already empty has to work as well.
    box->Clear();
    EXPECT_EQ(box->GetCount(), 0);
    EXPECT_EQ(sink.said(), "");
    box->AddString(L"1");
    widget->showPopup();
    // The one entry is already chosen, so taking it again is activated but not changed.
    QTest::keyClick(widget->view(), Qt::Key_Return);
    EXPECT_EQ(sink.said(), "activated 0");
}

TEST_F(Inputs, ComboBoxesTakeTypedNumbers) {
    CKWComboBox* const box = make<CKWComboBox>(725, {0, 0, 96, 24});
    box->AddString(L"1");
    box->SetComboxEditable(true);
    auto* const widget = last<QComboBox>();
    widget->setFocus();
    // Marks the "1", so that the typed digits replace it and do not follow it.
    widget->lineEdit()->selectAll();
    QTest::keyClicks(widget, "2048");
    QTest::keyClick(widget, Qt::Key_Return);
    // Return neither reports the number nor adds it to the list, which an editable QComboBox does
    // by default. The number is handed over when the focus leaves.
    EXPECT_EQ(sink.said(), "");
    elsewhere->setFocus();
    EXPECT_EQ(sink.said(), "left 2048");
    EXPECT_EQ(box->GetCount(), 1);
    wchar_t text[3];
    // Returns the number of characters copied, unlike the edit field, which answers with the full
    // length.
    EXPECT_EQ(box->GetWindowTextW(text, 3), 2);
    EXPECT_STREQ(text, L"20");
}

TEST_F(Inputs, ComboBoxesShowTheFaceOfTheirState) {
    // Four bands of 10 rows, each with its own red: rows 0 to 9 have 1 and rows 30 to 39 have 4.
    // The rectangles in look give left, top, width and height within this picture, so the red of a
    // drawn pixel names the band that was used.
    QImage faces(10, 40, QImage::Format_RGB32);
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 10; ++x) faces.setPixel(x, y, qRgb(y / 10 + 1, 0, 0));
    ASSERT_TRUE(faces.save(QString::fromStdString(folder / "faces.png")));
    constexpr ImageComboBoxStyle look{L"faces.png",  L"0,0,10,10",  L"0,0,10,10",
                                      L"0,10,10,10", L"0,20,10,10", L"0,30,10,10"};
    CKWComboBox* const box = make<CKWComboBox>(1, {0, 0, 100, 24}, L"", look);
    auto* const widget = last<QComboBox>();
    const auto face = [&] { return qRed(pixel(widget, {99, 23})); };  // the last pixel is no neighbour's
    // More entries than the open list shows at once, so that it needs its scroll bar.
    for (int i = 0; i < 20; ++i) box->AddString(L"x");
    EXPECT_EQ(face(), 1);
    widget->showPopup();
    EXPECT_EQ(face(), 2);
    EXPECT_TRUE(widget->view()->verticalScrollBar()->isVisible());
    widget->hidePopup();
    // Puts the box near the lower edge of the screen, where the list has to open upwards, which
    // has a face of its own.
    window()->move(0, widget->screen()->geometry().bottom() - 30);
    widget->showPopup();
    EXPECT_EQ(face(), 3);
    widget->hidePopup();
    box->EnableWindow(0);
    EXPECT_EQ(face(), 4);

    CKWComboBox* const plain = make<CKWComboBox>(2, {0, 50, 100, 74});
    // After this the box keeps its plain style, and SetSkin refuses with 0.
    plain->SetOriginStyle(1);
    ImageComboBoxStyle again = look;
    EXPECT_EQ(plain->SetSkin(&again), 0);
}

constexpr ImageSliderStyle kSlider{L"slider.png", L"0,0,200,20", L"0,0,200,20", L"0,0,20,20",
                                   L"0,0,20,20",  L"0,0,20,20",  L"0,0,20,20"};

TEST_F(Inputs, SlidersFollowTheMouse) {
    picture("slider.png", 0xFF00FF00, 200, 20);
    CKWSliderCtrl* const slider = make<CKWSliderCtrl>(459, {0, 0, 200, 20}, L"", kSlider);
    auto* const widget = last<QSlider>();
    slider->SetRange(0, 100, 0);
    slider->SetPos(10);
    struct Case {
        int x, value;
    };
    // The thumb is 20 wide, so its centre travels from 10 to 190 and the value is (x - 10) * 100 /
    // 180: 110 gives 55.6, which is 56. Clicks at 5 and 195 lie beyond the way and are held to 0
    // and 100.
    for (const auto& [x, value] : {Case{5, 0}, Case{100, 50}, Case{110, 56}, Case{195, 100}}) {
        QTest::mouseClick(widget, Qt::LeftButton, {}, {x, 10});
        EXPECT_EQ(slider->GetPos(), value) << x;
    }
    // Neither SetRange nor SetPos appears here: the slider reports what the user does, not what
    // the program sets.
    EXPECT_EQ(sink.said(), "slider 0; slider 50; slider 56; slider 100");
    // The right button and the left arrow leave the value alone.
    QTest::mouseClick(widget, Qt::RightButton, {}, {5, 10});
    QTest::keyClick(widget, Qt::Key_Left);
    EXPECT_EQ(slider->GetPos(), 100);
    QTest::keyClick(widget, Qt::Key_PageDown);
    QTest::keyClick(widget, Qt::Key_End);
    QTest::keyClick(widget, Qt::Key_End);
    // Page Down goes one step, End goes back to 100, and the second End changes nothing, so it
    // stays silent.
    EXPECT_EQ(sink.said(), "slider 99; slider 100");

    // A range of a single value and a thumb as wide as its track leave nothing to divide by.
    // Clicking and painting must still work, and the value stays within the range.
    slider->SetRange(7, 7, 0);
    QTest::mouseClick(widget, Qt::LeftButton, {}, {5, 10});
    slider->SetRange(0, 9, 0);
    slider->MoveWindow(0, 0, 20, 20);  // no way to go
    QTest::mouseClick(widget, Qt::LeftButton, {}, {5, 10});
    EXPECT_EQ(slider->GetPos(), 9);
    widget->grab();
}

TEST_F(Inputs, SlidersMayReportOnlyTheRelease) {
    CKWSliderCtrl* const slider =
        make<CKWSliderCtrl>(458, {0, 0, 200, 20}, L"", {}, {.mode = SLIDER_REPORTS_RELEASE});
    slider->SetRange(0, 200, 0);
    auto* const widget = last<QSlider>();
    QTest::mousePress(widget, Qt::LeftButton, {}, {50, 10});
    // Made by hand so that it carries the held left button, which marks it as a drag and not as a
    // mere passing over.
    QMouseEvent move(QEvent::MouseMove, QPoint(70, 10), Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(widget, &move);
    EXPECT_EQ(sink.said(), "");
    QTest::mouseRelease(widget, Qt::LeftButton, {}, {70, 10});
    // 200 values on 200 pixels, so the place of the release, 70, is the value. The press at 50 and
    // the move went unreported.
    EXPECT_EQ(sink.said(), "slider 70");
}

TEST_F(Inputs, TimesWrapAndReport) {
    CKWDateTimeCtrl* const time = make<CKWDateTimeCtrl>(319, {0, 0, 80, 24});
    auto* const widget = last<QDateTimeEdit>();
    _SYSTEMTIME value{.wHour = 23, .wMinute = 5, .wSecond = 59};
    time->SetTime(&value);
    EXPECT_EQ(widget->text(), "23:05:59");
    sink.said();
    widget->setCurrentSection(QDateTimeEdit::SecondSection);
    // The seconds go round from 59 to 0 without carrying over, so the minutes stay at 5.
    QTest::keyClick(widget, Qt::Key_Up);
    EXPECT_EQ(widget->text(), "23:05:00");
    // The day comes from QDateTimeEdit, which starts on 1 January 2000; SetTime set just the time.
    EXPECT_EQ(sink.said(), "time 2000 1 1 23 5 0");

    CKWDateTimeCtrl* const date = make<CKWDateTimeCtrl>(320, {0, 0, 80, 24}, L"", {}, {.mode = 1});
    value = {.wYear = 2024, .wMonth = 2, .wDay = 29, .wHour = 7};
    date->SetDate(&value);
    // The same day again is no change, so one notice is expected for both calls.
    date->SetDate(&value);
    EXPECT_EQ(sink.said(), "time 2024 2 29 0 0 0");
    date->GetDate(&value);
    EXPECT_EQ(value.wDay, 29);
    // GetDate leaves the time fields as they were, so one structure can take a day and a time from
    // two controls.
    EXPECT_EQ(value.wHour, 7);
}

// The field shows 12:34:56; a place is that of a part: 0 hours, 1 minutes, 2 seconds.
TEST_F(Inputs, TimesBecomeWhatIsTyped) {
    CKWDateTimeCtrl* const time = make<CKWDateTimeCtrl>(319, {0, 0, 80, 24});
    auto* const widget = last<QDateTimeEdit>();
    auto* const line = widget->findChild<QLineEdit*>();
    // A part and its colon take three characters, so left(3 * part) is the text in front of it.
    // One digit and 2 pixels further on, the click lands inside the part.
    const auto click = [=](int part) {
        const int letter = line->fontMetrics().horizontalAdvance('0');
        const int left = line->fontMetrics().horizontalAdvance(line->text().left(3 * part));
        QTest::mouseClick(line, Qt::LeftButton, {}, {left + letter + 2, 10});
    };
    const auto key = [=](int key) {
        QTest::keyClick(widget, static_cast<Qt::Key>(key), Qt::ControlModifier);
    };
    // Colons need "Shift" on most keyboards, digits on some.
    const auto type = [=](const char* text) {
        for (; *text; ++text) {
            // Sent as real key events around each character, so the field sees Shift go down and
            // up in the middle of a part and must not take that for the end of it.
            QTest::keyPress(widget, Qt::Key_Shift);
            QTest::keyClick(widget, *text, Qt::ShiftModifier);
            QTest::keyRelease(widget, Qt::Key_Shift);
        }
    };
    const auto paste = [=](const char* text) {
        QGuiApplication::clipboard()->setText(text);
        key(Qt::Key_V);
    };
    struct Case {
        const char* name;
        std::function<void()> act;
        const char* shown;
    };
    // A part is complete after two digits, or after a colon, which makes "9:8:7" the same as
    // "090807". Colons alone pass over a part and keep it, so "::8" changes just the seconds. With
    // everything marked, or pasted, parts that are not given become 00. A pasted day is skipped,
    // and a text without a valid time leaves the field as it was.
    for (const Case& c : {
             // Typing that starts at a later part first fills from there on: "5:7" at the minutes
             // gives 12:05:07. If colons lead past the seconds, it was a whole time and is read
             // from the hours: "21:43:05" at the minutes gives 21:43:05. Without colons the last
             // part is simply typed again, so "3040" leaves 40. In "25" the 5 is refused, as there
             // is no such hour, and 02 stays.
             Case{"with colons", [&] { click(0), type("09:08:07"); }, "09:08:07"},
             {"digits alone", [&] { click(0), type("090807"); }, "09:08:07"},
             {"one digit for each", [&] { click(0), type("9:8:7"); }, "09:08:07"},
             {"one digit that could have a second", [&] { click(0), type("1:2:3"); }, "01:02:03"},
             {"over all of it", [&] { click(2), key(Qt::Key_A), type("21:00"); }, "21:00:00"},
             {"pasted", [&] { click(1), paste("21:43:05"); }, "21:43:05"},
             {"pasted over all of it", [&] { click(1), key(Qt::Key_A), paste("21:43"); }, "21:43:00"},
             {"pasted with its day", [&] { paste("2024-03-15 09:08:07"); }, "09:08:07"},
             {"pasted text without a time", [&] { paste("99:99, 2024-03-15"); }, "12:34:56"},
             {"a whole time from the minutes on", [&] { click(1), type("21:43:05"); }, "21:43:05"},
             {"a whole time from the seconds on", [&] { click(2), type("9:43:5"); }, "09:43:05"},
             {"the seconds twice", [&] { click(2), type("3040"); }, "12:34:40"},
             {"the minutes alone", [&] { click(1), type("05"); }, "12:05:56"},
             {"minutes and seconds", [&] { click(1), type("5:7"); }, "12:05:07"},
             {"colons lead on", [&] { click(0), type("::8"); }, "12:34:08"},
             {"no such hour", [&] { click(0), type("25"); }, "02:34:56"},
             {"letters", [&] { click(0), type("a0b1"); }, "01:34:56"},
             {"corrected",
              [&] { click(0), type("1"), QTest::keyClick(widget, Qt::Key_Backspace), type("08"); },
              "08:34:56"},
             {"deleted", [&] { click(0), key(Qt::Key_A), QTest::keyClick(widget, Qt::Key_Delete); },
              "00:00:00"},
             {"back to the left", [&] { click(2), QTest::keyClick(widget, Qt::Key_Left), type("01"); },
              "12:01:56"},
         }) {
        SCOPED_TRACE(c.name);
        _SYSTEMTIME value{.wHour = 12, .wMinute = 34, .wSecond = 56};
        // Ends the typing of the previous case first, so that SetTime gives each case the same
        // start.
        elsewhere->setFocus();
        time->SetTime(&value);
        widget->setFocus();
        c.act();
        EXPECT_EQ(widget->text().toStdString(), c.shown);
        elsewhere->setFocus();
        // Asked a second time because leaving the field completes the input, and that must not
        // alter what was shown.
        EXPECT_EQ(widget->text().toStdString(), c.shown);
        time->GetTime(&value);
        EXPECT_EQ(QTime(value.wHour, value.wMinute, value.wSecond).toString().toStdString(), c.shown);
    }
}

TEST_F(Inputs, SpinnersCountInACircle) {
    CKWNumSpiner* const spinner = make<CKWNumSpiner>(9, {0, 0, 80, 24});
    spinner->SetRange(1, 5);
    spinner->SetCircleStep(1);
    // Drops whatever the range and the step reported.
    sink.said();
    spinner->SetCurrentNum(9);
    spinner->SetCurrentNum(5);
    spinner->StepUp();
    // 9 lies outside the range: both settings together give the one notice "number 5". Stepping up
    // from 5 then goes round to 1.
    EXPECT_EQ(sink.said(), "number 5; number 1");
}

// Wherever the program is installed.
TEST_F(Inputs, StyleSheetsFindTheirPictures) {
    // Blanks, quotes and brackets all have a meaning in a style sheet's url(), so a path put there
    // as it is would break the rule.
    const std::wstring place = testkit::wide(folder.path()) + L"/My \"own\" (programs)/Skin/";
    std::filesystem::create_directories(place);
    picture("My \"own\" (programs)/Skin/box.png", 0xFF12AB34);
    SetKWSkinPath(place.c_str());
    make<CKWNumSpiner>(9, {0, 0, 80, 24}, L"", ImageNumSpinerStyle{.box = L"box.png"});
    // The picture's own colour shows up, so the control found the file through the skin path.
    EXPECT_EQ(pixel(last<QSpinBox>(), {3, 3}), 0xFF12AB34);
}

// Row 0 of the table holds the names of the days, so weeks count from 1, while columns count from
// 0: with Monday first, row 2 and column 1 in March 2024 is Tuesday the 5th.
void clickDay(QCalendarWidget* calendar, int row, int column) {
    auto* const days = calendar->findChild<QTableView*>();
    QTest::mouseClick(days->viewport(), Qt::LeftButton, {},
                      days->visualRect(days->model()->index(row, column)).center());
}

TEST_F(Inputs, CalendarsGoOverTheEndOfAMonth) {
    CKWCalendarCtrl* const calendar = make<CKWCalendarCtrl>(321, {0, 0, 300, 180});
    auto* const widget = last<QCalendarWidget>();
    // Otherwise the first day depends on the locale, and the columns would mean other days.
    widget->setFirstDayOfWeek(Qt::Monday);
    calendar->SetDate(2024, 2, 29, 0);
    calendar->ShowWindow(1);
    clickDay(widget, 5, 5);  // the fifth week ends with the 3rd of March
    // February is shown, but the notice must name the month of the day clicked.
    EXPECT_EQ(sink.said(), "day 2024 3 2");
    EXPECT_FALSE(widget->isVisible());

    calendar->SetDate(2023, 12, 31, 0);
    calendar->ShowWindow(1);
    // The keys go to the table inside, which has the focus in a real calendar. One day after 31
    // December the year changes too.
    QTest::keyClick(widget->findChild<QTableView*>(), Qt::Key_Right);
    QTest::keyClick(widget->findChild<QTableView*>(), Qt::Key_Return);
    EXPECT_EQ(sink.said(), "day 2024 1 1");
    calendar->SetEditDate(2020, 5, 5);
    unsigned year, month, day;
    calendar->GetDate(year, month, day);
    // SetEditDate does not touch the day that GetDate returns: the year is still 2024, not 2020.
    EXPECT_EQ(year, 2024u);
}

TEST_F(Inputs, DateFieldsOpenACalendar) {
    CKWEditCalendarCtrl* const control = CreateKWEditCalendarCtrl(nullptr);
    // The first rectangle is the field's, the second that of the calendar, which lies right below
    // it.
    control->Create(0, {0, 0, 100, 20}, {0, 20, 270, 200}, sink.GetUIWnd(), 1);
    control->ShowWindow(1);
    control->SetEditDate(2024, 3, 7);
    auto* const field = last<QLineEdit>();
    auto* const calendar = last<QCalendarWidget>();
    // Month and day have no leading zeros, and a blank follows the day.
    EXPECT_EQ(field->text(), "2024-3-7 ");
    QTest::mouseClick(field, Qt::RightButton);
    EXPECT_FALSE(calendar->isVisible());
    QTest::mouseClick(field, Qt::LeftButton);
    EXPECT_TRUE(calendar->isVisible());
    elsewhere->setFocus();
    EXPECT_FALSE(calendar->isVisible());
    QTest::mouseClick(field, Qt::LeftButton);
    calendar->setFirstDayOfWeek(Qt::Monday);
    clickDay(calendar, 2, 1);
    EXPECT_EQ(field->text(), "2024-3-5 ");
    EXPECT_FALSE(calendar->isVisible());
    QTest::mouseClick(field, Qt::LeftButton);
    // Escape goes to the field while the calendar is open, and must close the calendar alone.
    QTest::keyClick(field, Qt::Key_Escape);
    EXPECT_FALSE(calendar->isVisible());
    EXPECT_TRUE(field->isVisible());
    QTest::mouseClick(field, Qt::LeftButton);
    // The calendar must not outlive its field or call back into it; the test passes if this
    // returns without a crash.
    DestroyKWDialog(dialog);  // while it is open
}

}  // namespace
