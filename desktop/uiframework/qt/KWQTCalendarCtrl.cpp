/*
 * Two date controls built on one pop-up month. In the first the application shows the month and is
 * told which day was chosen. The second pairs the month with a read-only field: a left click opens
 * the month, and the chosen day is written into the field. An open month filters the events of the
 * whole application to catch Escape, and hiding it ends that. Create() puts the parts into the
 * parent's window and has to come before they are shown.
 */
#include <QApplication>
#include <QCalendarWidget>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPointer>
#include <QTextCharFormat>

#include "desktop/uiframework/KWCalendarCtrl.h"
#include "desktop/uiframework/qt/KWConvert.h"

namespace {

// Numbers that are no date, such as 31 February, give an invalid QDate; they are not moved to a
// neighbouring day.
QDate dateOf(unsigned year, unsigned month, unsigned day) {
    return {static_cast<int>(year), static_cast<int>(month), static_cast<int>(day)};
}

// An invalid date is told as 0, 0, 0.
void tellDate(const QDate& date, unsigned& year, unsigned& month, unsigned& day) {
    year = static_cast<unsigned>(date.year());
    month = static_cast<unsigned>(date.month());
    day = static_cast<unsigned>(date.day());
}

// A month that appears above the controls around it. The keyboard stays with the field that it was opened
// for, so that a date can be typed as well. It goes once a day is chosen, with Escape, or when the user turns
// to another control.
class PopUpCalendar : public QCalendarWidget {
public:
    PopUpCalendar() {
        // The month's own parts may take the focus without closing it. When the application loses
        // the focus, now is null and the month goes, too.
        connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
            if (now != this && !isAncestorOf(now)) hide();
        });
    }
    void place(const tagRECT& rect, void* parent) {
        setVerticalHeaderFormat(NoVerticalHeader);
        setParent(static_cast<QWidget*>(parent));
        setGeometry(CreateRectToQRect(rect));
        // An explicit hide keeps Qt from showing the month together with its parent.
        hide();
    }
    void open() {
        show();
        // Controls made later lie above it otherwise.
        raise();
        // Opening a month that is open already is harmless here, as Qt keeps a filter only once
        // per object.
        qApp->installEventFilter(this);  // the keys go to the field
    }
    void mark(const QDate& date, const QBrush& background) {
        QTextCharFormat format;
        format.setBackground(background);
        setDateTextFormat(date, format);
    }
    void unmark(const QDate& date) { setDateTextFormat(date, {}); }
    void hideEvent(QHideEvent* event) override {
        qApp->removeEventFilter(this);
        QCalendarWidget::hideEvent(event);
    }

    bool eventFilter(QObject* watched, QEvent* event) override {
        // Qt asks with ShortcutOverride before it sends the key press. Accepting it keeps Escape
        // from setting off a shortcut of the window.
        const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::ShortcutOverride;
        if (!isVisible() || !isKey || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Escape)
            return QCalendarWidget::eventFilter(watched, event);
        // Not at the ShortcutOverride already: hiding removes the filter, and the key press that
        // follows would get through to the field.
        if (event->type() == QEvent::KeyPress) hide();
        event->accept();
        return true;
    }

    template <class Chosen>
    void whenChosen(Chosen chosen) {
        // Qt emits clicked for the mouse, and activated for Enter and for a double click. A double
        // click therefore calls chosen more than once.
        connect(this, &QCalendarWidget::clicked, this, chosen);
        connect(this, &QCalendarWidget::activated, this, chosen);
    }
};

class CKWQtCalendarCtrl final : public PopUpCalendar, public CKWCalendarCtrl {
public:
    explicit CKWQtCalendarCtrl(IKWCalendarCtrlEvent* sink) : CKWCalendarCtrl(sink) {
        whenChosen([this](const QDate& date) {
            if (!isVisible()) return;  // a double click chooses once
            // Comes before the sink is told, so that a month which the sink opens again stays
            // open.
            hide();
            if (this->sink) this->sink->SelectionChanged(date.year(), date.month(), date.day());
        });
    }

    // Both 0 and 1 give the day a white ground, and any other value takes its format away. The day
    // is selected in each case, without a call to the sink, which hears only of the user's choice.
    void SetDate(unsigned year, unsigned month, unsigned day, int marked) override {
        const QDate date = dateOf(year, month, day);
        if (marked == 0 || marked == 1)
            mark(date, Qt::white);
        else
            unmark(date);
        setSelectedDate(date);
    }
    int Create(unsigned long, const tagRECT& rect, void* parent, unsigned) override {
        place(rect, parent);
        return 1;
    }
    void MoveWindow(int x, int y, int width, int height) override { setGeometry(x, y, width, height); }
    void ClearSelData(unsigned year, unsigned month, unsigned day) override {
        mark(dateOf(year, month, day), Qt::white);
    }
    void GetDate(unsigned& year, unsigned& month, unsigned& day) override {
        tellDate(selectedDate(), year, month, day);
    }
    // Turns to the month only; the selected day stays.
    void SetEditDate(unsigned year, unsigned month, unsigned) override {
        setCurrentPage(static_cast<int>(year), static_cast<int>(month));
    }
    void ShowWindow(int show) override { show ? open() : hide(); }
};

// Holds its two parts, which stand in the parent for themselves, and goes with it like any control.
class CKWQtEditCalendarCtrl final : public QObject, public CKWEditCalendarCtrl {
public:
    explicit CKWQtEditCalendarCtrl(IKWEditCalendarCtrlEvent* sink);
    // The parent may have deleted the parts before. The pointers are null then, and deleting null
    // does nothing.
    ~CKWQtEditCalendarCtrl() override {
        delete field_;
        delete calendar_;
    }

    void SetDate(unsigned year, unsigned month, unsigned day, int marked) override;
    int Create(unsigned long, const tagRECT& edit, const tagRECT& calendar, void* parent, unsigned) override;
    // The sizes are fixed and those passed in are ignored. The month ends 2 pixels above the
    // field: with y at 300 it reaches from 118 to 298. Its left edge stays at 10 whatever x is.
    void MoveWindow(int x, int y, int, int) override {
        field_->setGeometry(x, y, 100, 25);
        calendar_->setGeometry(10, y - 182, 270, 180);
    }
    void ClearSelData(unsigned year, unsigned month, unsigned day) override {
        calendar_->mark(dateOf(year, month, day), Qt::white);
    }
    void GetDate(unsigned& year, unsigned& month, unsigned& day) override {
        tellDate(calendar_->selectedDate(), year, month, day);
    }
    void SetEditDate(unsigned year, unsigned month, unsigned day) override {
        calendar_->setSelectedDate(dateOf(year, month, day));
        showDate();
    }
    // The month is closed either way, since only a click on the field opens it.
    void ShowWindow(int show) override {
        calendar_->hide();
        field_->setVisible(show != 0);
    }

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void showDate() {
        const QDate date = calendar_->selectedDate();
        // No leading zeros, and a space at the end: 5 March 2024 becomes "2024-3-5 ".
        field_->setText(QString("%1-%2-%3 ").arg(date.year()).arg(date.month()).arg(date.day()));
    }

    // Both parts exist from the start, so the constructor can connect them, but they have no
    // parent until Create().
    const QPointer<QLineEdit> field_{new QLineEdit};
    const QPointer<PopUpCalendar> calendar_{new PopUpCalendar};
};

CKWQtEditCalendarCtrl::CKWQtEditCalendarCtrl(IKWEditCalendarCtrlEvent* sink) : CKWEditCalendarCtrl(sink) {
    field_->setReadOnly(true);
    field_->installEventFilter(this);
    calendar_->whenChosen([this] {
        showDate();
        calendar_->hide();
    });
}

// 1 marks the day green, 0 white, and any other value takes the mark away. Neither the selection
// nor the field changes.
void CKWQtEditCalendarCtrl::SetDate(unsigned year, unsigned month, unsigned day, int marked) {
    const QDate date = dateOf(year, month, day);
    if (marked == 0 || marked == 1)
        calendar_->mark(date, marked ? Qt::green : Qt::white);
    else
        calendar_->unmark(date);
}

int CKWQtEditCalendarCtrl::Create(unsigned long, const tagRECT& edit, const tagRECT& calendar, void* parent,
                                  unsigned) {
    auto* const window = static_cast<QWidget*>(parent);
    // Makes the window own this object as well, not just the two parts that can be seen.
    setParent(window);
    field_->setParent(window);
    field_->setGeometry(CreateRectToQRect(edit));
    calendar_->place(calendar, window);
    return 1;
}

bool CKWQtEditCalendarCtrl::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress &&
        static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton)
        calendar_->open();
    // The field still gets the click itself.
    return false;
}

}  // namespace

CKWCalendarCtrl* CreateKWCalendarCtrl(IKWCalendarCtrlEvent* sink) { return new CKWQtCalendarCtrl(sink); }
CKWEditCalendarCtrl* CreateKWEditCalendarCtrl(IKWEditCalendarCtrlEvent* sink) {
    return new CKWQtEditCalendarCtrl(sink);
}
