/*
 * Lets a user enter a date or a time and tells the sink about changes. A date is left to Qt's own
 * editing; for a time, key presses and the line edit's mouse releases are intercepted, and digits
 * go into the chosen part as numbers. That part is read back from the selection or cursor each
 * time, while typing_ remembers how far the entry has come, so whatever breaks off an entry must
 * reset it. Typed and pasted times end in setTime, from where dateTimeChanged leads to the sink.
 */
#include "desktop/uiframework/KWDateTimeCtrl.h"

#include <QClipboard>
#include <QContextMenuEvent>
#include <QDateTimeEdit>
#include <QGuiApplication>
#include <QLineEdit>
#include <QMenu>
#include <QRegularExpression>
#include <algorithm>
#include <memory>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWQTControl.h"
#include "desktop/uiframework/qt/KWSpinSheet.h"

namespace {

class CKWQTDateTimeCtrl final : public KWQTControl<QDateTimeEdit, CKWDateTimeCtrl> {
public:
    CKWQTDateTimeCtrl(IKWDateTimeCtrlEvent* sink, bool dateMode);

    // The style is not looked at, so its visible bit has no effect here.
    int Create(unsigned long, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id);
    }
    int SetSkin(ImageDateTimeStyle* style) override;
    using KWQTControl::MoveWindow;
    // Converts the rectangle as Create does, where the inherited version takes RectToQRect.
    void MoveWindow(tagRECT* rect) override { setGeometry(CreateRectToQRect(*rect)); }
    void EnableWindow(int enable) override { setEnabled(enable != 0); }
    // This is relative to the widget itself: it starts at 0, 0 and tells no place on the screen.
    void GetWindowRect(tagRECT* rect) override { *rect = QRectToRect(this->rect()); }
    int GetTime(_SYSTEMTIME* time) const override;
    int GetDate(_SYSTEMTIME* date) const override;
    int SetTime(_SYSTEMTIME* time) override;
    int SetDate(_SYSTEMTIME* date) override;
    // Only exactly 1 turns it on. SetSkin then refuses with 0, but a skin set earlier stays.
    void SetOriginStyle(int on) override { originStyle_ = on == 1; }
    int HasFocus() override { return hasFocus(); }

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // ---- Typing a time ----
    //
    // Qt takes digits as changes of the text, and moves on by itself, so that the colon behind two digits
    // leaves out a part. Here each part is chosen as a whole, and what is typed becomes its value.

    static constexpr int kParts = 3;  // "hh:mm:ss"
    int part() const;                 // the chosen one; the first of several
    void select(int part);
    void setPart(int part, int value);
    void typeDigit(int digit);
    void typeColon();
    void moveTypedBack();
    void clearParts();  // all that are chosen
    void paste(QClipboard::Mode from = QClipboard::Clipboard);

    // part() tells where the next digit goes; this tells what the digit means there.
    struct Typing {
        int first = -1;           // the part that it began with
        int digit = -1;           // the first of a part whose second may follow
        bool hasMovedOn = false;  // to the next part: a colon has nothing to do any more
        bool isAtEnd = false;     // the last part is complete
        bool isBeyond = false;    // and there was a colon behind it
    } typing_;                    // since the last click
    bool originStyle_ = false;
    bool timeOnly_ = false;
};

CKWQTDateTimeCtrl::CKWQTDateTimeCtrl(IKWDateTimeCtrlEvent* sink, bool dateMode) : KWQTControl(sink) {
    setDisplayFormat(dateMode ? "yyyy-MM-dd" : "hh:mm:ss");
    // Stepping up from the highest value goes on with the lowest.
    setWrapping(true);
    timeOnly_ = !dateMode;
    if (timeOnly_) {
        setAttribute(Qt::WA_InputMethodEnabled, false);  // digits come as keys
        lineEdit()->installEventFilter(this);
    }
    if (!sink) return;
    // Both getters are needed, as each fills only its own fields. Values set by the program are
    // reported too, if they differ from the old ones.
    connect(this, &QDateTimeEdit::dateTimeChanged, this, [this] {
        _SYSTEMTIME now;
        GetDate(&now);
        GetTime(&now);
        this->sink->DTN_DateTimeChange(static_cast<unsigned>(id_), now);
    });
}

int CKWQTDateTimeCtrl::SetSkin(ImageDateTimeStyle* style) {
    if (!style || originStyle_) return 0;
    setStyleSheet(SpinSheet("QDateTimeEdit", *style));
    return 1;
}

int CKWQTDateTimeCtrl::GetTime(_SYSTEMTIME* out) const {
    out->wHour = static_cast<std::uint16_t>(time().hour());
    out->wMinute = static_cast<std::uint16_t>(time().minute());
    out->wSecond = static_cast<std::uint16_t>(time().second());
    return 1;
}

int CKWQTDateTimeCtrl::GetDate(_SYSTEMTIME* out) const {
    out->wYear = static_cast<std::uint16_t>(date().year());
    out->wMonth = static_cast<std::uint16_t>(date().month());
    out->wDay = static_cast<std::uint16_t>(date().day());
    return 1;
}

int CKWQTDateTimeCtrl::SetTime(_SYSTEMTIME* time) {
    setTime({time->wHour, time->wMinute, time->wSecond});
    return 1;
}

int CKWQTDateTimeCtrl::SetDate(_SYSTEMTIME* date) {
    setDate({date->wYear, date->wMonth, date->wDay});
    return 1;
}

// ---- Typing a time ----

int CKWQTDateTimeCtrl::part() const {
    // Two digits and a colon take three places: 0 to 2 is the hour, 3 to 5 the minute, 6 to 8 the
    // second.
    const QLineEdit& field = *lineEdit();
    const int at = field.hasSelectedText() ? field.selectionStart() : field.cursorPosition();
    return std::min(at / 3, kParts - 1);
}

// Clamping lets callers ask for the part before the first or behind the last and stay where they
// are.
void CKWQTDateTimeCtrl::select(int part) { setSelectedSection(sectionAt(std::clamp(part, 0, kParts - 1))); }

// The other two parts keep their values. The caller sees to it that the value fits the part.
void CKWQTDateTimeCtrl::setPart(int part, int value) {
    int parts[] = {time().hour(), time().minute(), time().second()};
    parts[part] = value;
    setTime({parts[0], parts[1], parts[2]});
}

// A second digit joins the first: 2 then 3 gives hour 23, while 2 then 7 is ignored and the 2
// still waits for a digit that fits. A first digit that no second could follow completes its part
// at once: 3 as an hour, because 30 is over 23, or 6 as a minute.
void CKWQTDateTimeCtrl::typeDigit(int digit) {
    // Several chosen parts are replaced together: with all of 12:34:56 chosen, a 7 gives 07:00:00.
    if (lineEdit()->selectedText().contains(':')) clearParts();
    if (typing_.isBeyond) moveTypedBack();
    const int now = part(), most = now == 0 ? 23 : 59;
    const bool isSecond = typing_.digit >= 0;
    const int value = isSecond ? typing_.digit * 10 + digit : digit;
    if (value > most) return;
    setPart(now, value);
    const bool isComplete = isSecond || digit * 10 > most;
    const bool isLast = now == kParts - 1;
    select(isComplete ? now + 1 : now);
    // The first part is carried along from digit to digit, because moveTypedBack must know which
    // parts belong to this entry.
    typing_ = {.first = typing_.first < 0 ? now : typing_.first,
               .digit = isComplete ? -1 : digit,
               .hasMovedOn = isComplete && !isLast,
               .isAtEnd = isComplete && isLast};
}

// When 12 has moved on to the minutes by itself, the first colon is only swallowed; a second one
// skips the minutes. Behind the seconds there is nothing to choose, so isBeyond waits for a digit
// to show that more follows.
void CKWQTDateTimeCtrl::typeColon() {
    const bool isBeyond = typing_.isAtEnd || (typing_.digit >= 0 && part() == kParts - 1);
    if (!isBeyond && !typing_.hasMovedOn) select(part() + 1);
    typing_ = {.first = typing_.first, .isBeyond = isBeyond};
}

// Another part follows the last one: the time was typed from one in the middle on.
void CKWQTDateTimeCtrl::moveTypedBack() {
    int parts[] = {time().hour(), time().minute(), time().second()};
    if (typing_.first <= 0) return;
    // Begun in the minutes, 12:30: has put 12 and 30 into minutes and seconds. They move to hours
    // and minutes, and the digit that follows goes into the seconds. Nothing moves if the new hour
    // would be over 23.
    std::copy(parts + typing_.first, parts + kParts, parts + typing_.first - 1);
    if (!QTime::isValid(parts[0], parts[1], parts[2])) return;
    setTime({parts[0], parts[1], parts[2]});
    --typing_.first;
}

void CKWQTDateTimeCtrl::clearParts() {
    // Each colon in the selection adds a part. The span is worked out first, since setPart changes
    // the text it is read from.
    const int first = part(), last = first + lineEdit()->selectedText().count(':');
    for (int each = first; each <= last; ++each) setPart(each, 0);
    select(first);
    typing_ = {};
}

// Also out of a text that tells the day, too. Without seconds they are 0.
void CKWQTDateTimeCtrl::paste(QClipboard::Mode from) {
    // The checks for neighbouring digits keep 123:45 from being read as 23:45. Out of 2024-03-15
    // 9:05 comes 09:05:00.
    static const QRegularExpression kTime("(?<!\\d)(\\d{1,2}):(\\d{2})(?::(\\d{2}))?(?!\\d)");
    const auto found = kTime.match(QGuiApplication::clipboard()->text(from));
    const QTime time(found.captured(1).toInt(), found.captured(2).toInt(), found.captured(3).toInt());
    // Without a match the empty captures would make a valid midnight, so hasMatch is asked as
    // well. 25:10 matches but is no time; the old value then stays.
    if (found.hasMatch() && time.isValid()) setTime(time);
    select(0);
    typing_ = {};
}

void CKWQTDateTimeCtrl::keyPressEvent(QKeyEvent* event) {
    const int key = event->key();
    // Many keyboards need Shift for the colon. Handled here, it does not reach the reset below and
    // break off the entry.
    const bool isModifier = (Qt::Key_Shift <= key && key <= Qt::Key_ScrollLock) || key == Qt::Key_AltGr;
    if (!timeOnly_ || isModifier) return QDateTimeEdit::keyPressEvent(event);
    if (event->matches(QKeySequence::SelectAll)) return lineEdit()->selectAll();
    if (event->matches(QKeySequence::Paste)) return paste();
    const QChar typed = event->text().isEmpty() ? QChar() : event->text().at(0);
    if (typed.isDigit()) return typeDigit(typed.digitValue());
    if (typed.isPunct() || typed == ' ') return typeColon();
    typing_ = {};
    switch (key) {
        case Qt::Key_Backspace:
        case Qt::Key_Delete:
            return clearParts();
        case Qt::Key_Left:
            return select(part() - 1);
        case Qt::Key_Right:
            return select(part() + 1);
        default:
            // Letters are swallowed, while keys such as Up and Down still step the value through
            // Qt.
            if (!typed.isLetter()) QDateTimeEdit::keyPressEvent(event);
    }
}

void CKWQTDateTimeCtrl::focusInEvent(QFocusEvent* event) {
    QDateTimeEdit::focusInEvent(event);
    typing_ = {};
}

// The field's own "Paste" would put the text between the digits.
void CKWQTDateTimeCtrl::contextMenuEvent(QContextMenuEvent* event) {
    if (!timeOnly_) return QDateTimeEdit::contextMenuEvent(event);
    const std::unique_ptr<QMenu> menu(new QMenu);
    // Copies the whole time, whichever part is chosen, and leaves all of it selected.
    menu->addAction(QLineEdit::tr("&Copy"), lineEdit(),
                    [this] { lineEdit()->selectAll(), lineEdit()->copy(); });
    menu->addAction(QLineEdit::tr("&Paste"), this, [this] { paste(); });
    menu->exec(event->globalPos());
}

// A click chooses a part; dragging and several clicks may choose more. The middle button pastes.
bool CKWQTDateTimeCtrl::eventFilter(QObject* watched, QEvent* event) {
    if (watched != lineEdit() || event->type() != QEvent::MouseButtonRelease)
        return QDateTimeEdit::eventFilter(watched, event);
    typing_ = {};
    if (static_cast<QMouseEvent*>(event)->button() == Qt::MiddleButton) {
        paste(QClipboard::Selection);
        // Consumed, so that the field does not insert the selection itself.
        return true;
    }
    if (!lineEdit()->hasSelectedText()) select(part());
    return false;
}

}  // namespace

CKWDateTimeCtrl* CreateKWDateTimeCtrl(IKWDateTimeCtrlEvent* sink, int dateMode) {
    return new CKWQTDateTimeCtrl(sink, dateMode != 0);
}
