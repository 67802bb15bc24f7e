/*
 * Gives tests of controls a shown dialog, a temporary skin folder and a log of what is reported. A
 * test makes a control with make(), gets its widget from last() and acts on it; the callbacks turn
 * into text in PageSink::say(), which said() returns and clears. For the look, picture() writes
 * images of one colour into the folder and pixel() reads what a widget paints.
 */
#pragma once

#include <QImage>
#include <QWidget>
#include <QtTest/QTest>

#include "desktop/uiframework/KWControlTable.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

// A dialog that writes down all that its controls report.
struct PageSink : IKWDialogEvent,
                  IKWButtonEvent,
                  IKWCheckBoxEvent,
                  IKWRadioBoxEvent,
                  IKWEditCtrlEvent,
                  IKWComboBoxEvent,
                  IKWSliderCtrlEvent,
                  IKWListCtrlEvent,
                  IKWMenuEvent,
                  IKWDateTimeCtrlEvent,
                  IKWNumSpinerEvent,
                  IKWCalendarCtrlEvent,
                  IKWImagePanelEvent,
                  IKWScrollAreaEvent {
    int Dlg_OnInitDialog(bool) override { return 1; }
    void Dlg_OnOK() override { say("ok"); }
    void Dlg_OnCancel() override { say("cancel"); }
    void Dlg_Destroy() override { say("destroy"); }
    // For what comes as a message and not through a virtual method. The table is static because a
    // bare pointer to it is returned, and since that carries no length, an empty entry closes it.
    const KW_MSGMAP* GetKWMessageMap() const override {
        static constexpr KW_MSGMAP map[] = {
            KWOn<&PageSink::onCommand>(KW_MSG_COMMAND, 0, 3, 9999),
            KWOnNotify<&PageSink::onList<KW_LIST_BUTTON>>(KW_LIST_BUTTON, 303),
            KWOnNotify<&PageSink::onList<KW_LIST_DOUBLE_CLICK>>(3, 303),
            KWOnNotify<&PageSink::onList<KW_LIST_CHECK>>(10, 303),
            KWOnNotify<&PageSink::onList<KW_LIST_CHECK_ALL>>(11, 303),
            {}};
        return map;
    }
    void onCommand(std::intptr_t, int id) { say("command", id); }
    // The code is a template argument, so that the log shows by which entry of the map the notice
    // came in.
    template <int code>
    void onList(tagNMHDR* header, long*) {
        // Holds only if the header is the front of a KWListNotice, so no other kind of
        // notification may be mapped here.
        const auto& notice = reinterpret_cast<const KWListNotice&>(*header);
        say("list", code, notice.item, notice.subItem, static_cast<int>(notice.data));
    }

    void BTN_OnLButtonDown(int id, unsigned, tagPOINT) override { say("down", id); }
    void BTN_OnLButtonUp(int id, unsigned, tagPOINT) override { say("up", id); }
    void BTN_OnClicked(int id) override { say("clicked", id); }
    void Check_OnCheckStateChanged(int id, int checked) override { say("check", id, checked); }
    // The callback gives the state before the id; the log puts the id first, as for the check box.
    void RADIO_OnClicked(int checked, int id, tagPOINT) override { say("radio", id, checked); }
    void EDIT_OnTextChange(unsigned, wchar_t* text) override { say("text", text); }
    void EDIT_OnEditclicked(unsigned id) override { say("field", id); }
    void EDIT_OnEnterPressed(unsigned, wchar_t* text) override { say("enter", text); }
    void edit_FocusOutEvent(unsigned, wchar_t* text) override { say("left", text); }
    void SelectChanged(int, int index) override { say("changed", index); }
    void SelectActivated(int, int index) override { say("activated", index); }
    void KW_OnSliderPos(int, int position) override { say("slider", position); }
    void ListMenu_OnAction(int action, int row) override { say("row menu", action, row); }
    void Menu_OnAction(int id) override { say("menu", id); }
    void DTN_DateTimeChange(unsigned, _SYSTEMTIME t) override {
        say("time", t.wYear, t.wMonth, t.wDay, t.wHour, t.wMinute, t.wSecond);
    }
    void OnCurrentNumChanged(unsigned, int value) override { say("number", value); }
    void SelectionChanged(int year, int month, int day) override { say("day", year, month, day); }
    void IMGPNL_OnPlayImage(const wchar_t* path) override { say("play", path); }
    void OnChange(int, unsigned position, unsigned maximum) override { say("scrolled", position, maximum); }

    // Joins the values with blanks and the reports with semicolons: say("down", 500) and say("up",
    // 500) leave "down 500; up 500".
    template <class... Values>
    void say(const char* what, Values... values) {
        if (!said_.isEmpty()) said_ += "; ";
        said_ += what;
        ((said_ += " " + text(values)), ...);
    }
    // What was reported since the last time.
    std::string said() { return std::exchange(said_, {}).toStdString(); }

private:
    static QString text(const wchar_t* value) { return QString::fromWCharArray(value); }
    // A wider integer would be ambiguous between this overload and the next, so it has to be cast
    // first, as onList does with its data.
    static QString text(int value) { return QString::number(value); }
    static QString text(unsigned value) { return QString::number(value); }
    QString said_;
};

// Controls on a dialog, with the widget behind each of them at hand.
class Page : public testkit::QtTest {
protected:
    // The members are initialised by now, so the dialog already exists. Waiting until the window
    // is active matters for the keyboard, as Qt gives the focus to widgets of the active window.
    Page() {
        SetKWSkinPath((testkit::wide(folder.path()) + L"/").c_str());
        dialog->MoveWindow(0, 0, 400, 300);
        dialog->ShowWindow(1);
        EXPECT_TRUE(QTest::qWaitForWindowActive(window(), 60'000));
    }
    // A test may have destroyed the dialog itself, which leaves the sink without a window.
    // Otherwise it goes here, while the sink it reports to is still alive.
    ~Page() override {
        if (sink.GetUIWnd()) DestroyKWDialog(dialog);
    }

    QWidget* window() { return static_cast<QWidget*>(sink.GetUIWnd()); }
    template <class Widget>
    Widget* last() {
        // Qt lists children in the order they were added, so the last one belongs to the newest
        // control of that type. Widgets inside other controls are left out. There has to be at
        // least one, since last() must not be called on an empty list.
        return window()->findChildren<Widget*>(QString(), Qt::FindDirectChildrenOnly).last();
    }

    // Makes a control that reports to the page.
    template <class Front>
    Front* make(int id, tagRECT rect, const wchar_t* text = L"",
                std::optional<typename KWKind<Front>::Skin> skin = {}, KWControlLook look = {}) {
        // Takes the same way as the tables of a dialog: a row describes the control and KWRowMaker
        // builds it.
        const KWControlRow row = KWRow<Front>(id, rect, KW_STYLE_VISIBLE, text, skin, look);
        return KWRowMaker<Front>::make(row, &sink, sink.GetUIWnd());
    }

    // A picture of the skin in one colour.
    void picture(const char* name, QRgb colour, int width = 10, int height = 10) {
        // The format has no alpha, so a colour is read back with FF in its top byte.
        QImage image(width, height, QImage::Format_RGB32);
        image.fill(colour);
        EXPECT_TRUE(image.save(QString::fromStdString(folder / name)));
    }
    // The place is counted from the widget's own corner, in pixels of the grabbed image, which are
    // the widget's pixels at a scale of 1.
    static QRgb pixel(QWidget* widget, QPoint at) { return widget->grab().toImage().pixel(at); }

    // Members are initialised in this order, and the dialog is given the sink's address, so the
    // sink has to stand before it.
    testkit::TempFolder folder;
    PageSink sink;
    CKWDialog* dialog = CreateKWDialog(&sink, nullptr, 0);
};
