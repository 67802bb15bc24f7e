/*
 * Runs the program's dialogs as frameless windows whose sink hears of opening, keys, OK and
 * Cancel. DoModalDlg waits in an event loop of its own, and several such waits may be nested;
 * hiding or destroying the dialog ends them all. A sink may destroy the dialog from within a call,
 * so the code that goes on afterwards holds a QPointer and looks at it before touching a member.
 */
#include "desktop/uiframework/qt/KWQTDialog.h"

#include <QApplication>
#include <QIcon>
#include <QKeyEvent>
#include <QPointer>

#include "desktop/uiframework/qt/KWResizeEdges.h"

CKWDialog* CreateKWDialog(IKWDialogEvent* sink, void* parent, unsigned) {
    return new CKWQTDialog(sink, static_cast<QWidget*>(parent));
}

void DestroyKWDialog(CKWDialog* dialog) {
    // The cast holds because CreateKWDialog makes nothing but CKWQTDialog.
    if (dialog) static_cast<CKWQTDialog*>(dialog)->destroy();
}

CKWQTDialog::CKWQTDialog(IKWDialogEvent* sink, QWidget* parent)
    : KWSkinnedWindow(sink, parent, Qt::Dialog | Qt::FramelessWindowHint | Qt::WindowSystemMenuHint,
                      Qt::CoarseTimer) {
    // Only the main window ends the program: it is hidden while playback stops, and dialogs may close then.
    setAttribute(Qt::WA_QuitOnClose, false);
    // Queued, these take effect back in the event loop, so the code that emits one finishes first.
    connect(this, &CKWQTDialog::sgnClose, this, &QWidget::close, Qt::QueuedConnection);
    connect(this, &CKWQTDialog::sgnMaximized, this, &QWidget::showMaximized, Qt::QueuedConnection);
    connect(this, &CKWQTDialog::sgnMinimized, this, &QWidget::showMinimized, Qt::QueuedConnection);
    connect(this, &CKWQTDialog::sgnNormal, this, &QWidget::showNormal, Qt::QueuedConnection);
}

CKWQTDialog::~CKWQTDialog() {
    reportDestruction();
    // The loops live on the stacks of waiting DoModalDlg calls, which find their guard empty and
    // return without touching the dialog.
    for (QEventLoop* run : runs_) run->quit();
}

int CKWQTDialog::DoModalDlg() {
    constexpr int kCancelled = 2;
    const QPointer<CKWQTDialog> guard(this);
    if (sink) sink->Dlg_OnInitDialog(false);
    // Hiding while an earlier call still waits would end that wait through hideEvent.
    if (guard && runs_.empty()) hide();  // a window that is shown does not become modal any more
    if (!guard) return kCancelled;
    setModal(true);
    // Clears what an earlier run left, so that a dialog hidden without an answer counts as
    // cancelled.
    setResult(Rejected);
    show();
    SetFocus();
    QEventLoop run;
    runs_.push_back(&run);
    run.exec(QEventLoop::DialogExec);
    if (!guard) return kCancelled;
    // The loop is about to leave the stack, so its address must not stay in the list.
    std::erase(runs_, &run);
    return result() == Rejected ? kCancelled : result();
}

void CKWQTDialog::SetSkin(DialogStyle* style) {
    titleAlign_ = style->titleAlign == L"center"  ? Qt::AlignHCenter
                  : style->titleAlign == L"right" ? Qt::AlignRight
                                                  : Qt::AlignLeft;
    titleColour_ = HexWTextToQColor(style->titleColour);
    KWSkinnedWindow::SetSkin(style);
}

// A window 400 wide centres a title of 101 at 150. On the left, a caption of 30 and a title 17
// high give 15 - 8 = 7 from the top.
QPoint CKWQTDialog::titlePosition(QSize title) const {
    constexpr int kTop = 8;
    switch (titleAlign_) {
        case Qt::AlignHCenter:
            return {(width() - title.width() + 1) / 2, kTop};
        case Qt::AlignRight:
            return {width() - title.width() + 1, kTop};
        default:
            return {15, frame_.captionHeight() / 2 - (title.height() - 1) / 2};
    }
}

int CKWQTDialog::ModifyDlgStyleEx(unsigned long remove, unsigned long add, unsigned) {
    const bool shown = isVisible();
    // Removal comes first, so a flag named in both masks ends up set.
    setWindowFlags((windowFlags() & ~Qt::WindowFlags(static_cast<int>(remove))) |
                   Qt::WindowFlags(static_cast<int>(add)));
    if (shown) show();  // a change of flags hides a window
    return 1;
}

void CKWQTDialog::SetDlgIcon(const wchar_t* path) {
    const QIcon icon(WTextToQString(path));
    setWindowIcon(icon);
    // Windows without an icon of their own take this one as well.
    QApplication::setWindowIcon(icon);
}

void CKWQTDialog::VariableSize(bool on) {
    delete edges_;
    edges_ = on ? new KWResizeEdges(this) : nullptr;
}

void CKWQTDialog::accept() {
    const QPointer<CKWQTDialog> guard(this);
    // The sink hears of it while the dialog is still open, but cannot refuse: unless destroyed,
    // the dialog closes.
    if (sink) sink->Dlg_OnOK();
    if (guard) QDialog::accept();
}

void CKWQTDialog::reject() {
    const QPointer<CKWQTDialog> guard(this);
    if (sink) sink->Dlg_OnCancel();
    if (guard) QDialog::reject();
}

void CKWQTDialog::showEvent(QShowEvent* event) {
    QDialog::showEvent(event);
    if (sink) sink->OnDlgShowWindow(1, 0);
}

void CKWQTDialog::hideEvent(QHideEvent* event) {
    QDialog::hideEvent(event);
    if (event->spontaneous()) return;  // minimized
    // quit only marks a loop to end, so runs_ does not change during this walk.
    for (QEventLoop* run : runs_) run->quit();
}

// Escape and Return mean what the sink makes of them.
void CKWQTDialog::keyPressEvent(QKeyEvent* event) {
    // QDialog's own handling is left out, so without a sink Escape closes nothing.
    if (!sink) return;
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    sink->OnDlgKeyDown(KWKeyModifiers(event->modifiers()),
                       isReturn ? KW_KEY_RETURN : KWKeyCode(event->key()));
}
