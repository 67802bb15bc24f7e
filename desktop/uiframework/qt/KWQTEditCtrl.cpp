/*
 * Provides a one-line text field that reports typing, clicks, Return and the loss of focus to its
 * sink. The name given to the field decides its style sheet and whether its text is hidden. Sink
 * calls may come in the middle of Qt's work on the field, so a QPointer is checked wherever
 * something is still to be done after one.
 */
#include "desktop/uiframework/KWEditCtrl.h"

#include <QFocusEvent>

#include "desktop/uiframework/qt/KWNumberInput.h"
#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

constexpr char kPassword[] = "psw";

// The looks that a field chooses by its name.
QString styleSheetOf(const QString& name) {
    // The first picture is for the normal and disabled states, the second for hover and focus.
    const QString withSymbol =
        "QLineEdit:enabled{padding-left:40;border: 1px solid rgb(195,195,195);background-image: "
        "url(./Skin/%1); }QLineEdit:disabled{padding-left:40;border: 1px solid "
        "rgb(195,195,195);background-image: url(./Skin/%1);background-color:rgb(230,230,230) "
        "}QLineEdit:hover{padding-left:40;border: 1px solid rgb(49,83,239);background-image: "
        "url(./Skin/%2); }QLineEdit:focus{padding-left:40;border: 1px solid "
        "rgb(239,83,49);background-image: url(./Skin/%2); }";
    if (name == "user") return withSymbol.arg("icon_user.png", "icon_user_h.png");
    if (name == kPassword) return withSymbol.arg("icon_password.png", "icon_password_h.png");
    if (name == "email")
        return "QLineEdit{padding-left:40;border: 1px solid rgb(195,195,195);background-image: "
               "url(./Skin/icon_email.png); }";
    if (name == "commonbtn")
        return "QLineEdit{padding-left:5;padding-right:117;border: 1px solid rgb(195,195,195);}";
    // Any other name, an empty one too, gets the plain look.
    return "QLineEdit{padding-left:5;border: 1px solid rgb(195,195,195);}";
}

// Return and a loss of focus are each reported once. Qt's own signal for the end of editing comes with both
// of them, twice with Return, and is not used.
class CKWQTEditCtrl final : public KWQTControl<QLineEdit, CKWEditCtrl> {
public:
    explicit CKWQTEditCtrl(IKWEditCtrlEvent* sink);

    int Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id, style);
    }
    int SetSkin(const wchar_t* image) override;
    int GetWindowTextW(wchar_t* buffer, int size) const override;
    void SetWindowTextW(const wchar_t* text) override;
    void EnableWindow(int enable) override { setEnabled(enable != 0); }
    // This is the place within the parent, not on the screen.
    void GetmapToGlobal(int& x, int& y) override { x = pos().x(), y = pos().y(); }
    void InputNumberOnly() override { TakeNumbersOnly(this); }
    void SetObjectName1(const wchar_t* name) override;

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    using Report = void (IKWEditCtrlEvent::*)(unsigned id, wchar_t* text);
    // The sink gets a copy that it may write to without changing the field, and that is gone after
    // the call. Callers check first that there is a sink.
    void report(Report what) {
        std::wstring now = text().toStdWString();
        (sink->*what)(static_cast<unsigned>(id_), now.data());
    }
};

CKWQTEditCtrl::CKWQTEditCtrl(IKWEditCtrlEvent* sink) : KWQTControl(sink) {
    setAutoFillBackground(true);
    setFrame(false);
    if (!sink) return;
    connect(this, &QLineEdit::textChanged, this, [this] { report(&IKWEditCtrlEvent::EDIT_OnTextChange); });
    connect(this, &QLineEdit::returnPressed, this, [this] {
        const QPointer<CKWQTEditCtrl> guard(this);
        report(&IKWEditCtrlEvent::EDIT_OnEnterPressed);
        // Giving up the focus leads to focusOutEvent, so the sink hears of Return first and then
        // of the lost focus.
        if (guard) clearFocus();
    });
}

int CKWQTEditCtrl::SetSkin(const wchar_t* image) {
    const QPixmap picture = SkinPixmap(image);
    QPalette look = palette();
    // Without a picture the base brush is empty, and 1 is returned all the same.
    look.setBrush(QPalette::Base, picture.isNull() ? QBrush() : QBrush(picture));
    setPalette(look);
    return 1;
}

int CKWQTEditCtrl::GetWindowTextW(wchar_t* buffer, int size) const {
    CopyText(text(), buffer, size);
    // The length of the whole text in wchar_t, whatever the size of the buffer.
    return static_cast<int>(text().toStdWString().size());
}

void CKWQTEditCtrl::SetWindowTextW(const wchar_t* text) {
    const QPointer<CKWQTEditCtrl> guard(this);
    // A text that differs is reported through textChanged before this returns, hence the guard.
    setText(WTextToQString(text));
    // Shows the beginning of a text that is longer than the field, and selects nothing.
    if (guard) home(false);
}

void CKWQTEditCtrl::SetObjectName1(const wchar_t* name) {
    // The name must be set first, because the two lines below read it back. Any name but the
    // password one makes the text readable again.
    setObjectName(WTextToQString(name));
    setEchoMode(objectName() == kPassword ? Password : Normal);
    setStyleSheet(styleSheetOf(objectName()));
}

void CKWQTEditCtrl::mousePressEvent(QMouseEvent* event) {
    const QPointer<CKWQTEditCtrl> guard(this);
    // The sink is told before the field moves its cursor; other buttons are not reported.
    if (sink && event->button() == Qt::LeftButton) sink->EDIT_OnEditclicked(static_cast<unsigned>(id_));
    if (guard) QLineEdit::mousePressEvent(event);
}

void CKWQTEditCtrl::focusOutEvent(QFocusEvent* event) {
    // The field's own menu gives the focus back.
    if (sink && event->reason() != Qt::PopupFocusReason) {
        const QPointer<CKWQTEditCtrl> guard(this);
        report(&IKWEditCtrlEvent::edit_FocusOutEvent);
        if (!guard) return;
        // When the whole window loses the focus, Qt remembers the field and would give it back
        // later. This makes it forget.
        clearFocus();
    }
    QLineEdit::focusOutEvent(event);
}

}  // namespace

CKWEditCtrl* CreateKWEditCtrl(IKWEditCtrlEvent* sink) { return new CKWQTEditCtrl(sink); }
