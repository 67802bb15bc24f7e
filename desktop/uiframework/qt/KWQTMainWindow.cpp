#include "desktop/uiframework/qt/KWQTMainWindow.h"

#include <QApplication>
#include <QDebug>
#include <QIcon>
#include <QKeyEvent>
#include <QPointer>

namespace {

unsigned mainWindowKey(int qtKey) {
    if (qtKey == Qt::Key_F4) return KW_KEY_F4;
    const unsigned code = KWKeyCode(qtKey);
    return code ? code : static_cast<unsigned>(qtKey);
}

}  // namespace

CKWDialog* CreateKWMainWnd(IKWDialogEvent* sink, void* parent) {
    return new CKWQTMainWindow(sink, static_cast<QWidget*>(parent));
}

void DestroyKWMainWnd(CKWDialog* window) {
    if (window) static_cast<CKWQTMainWindow*>(window)->destroy();
}

CKWQTMainWindow::CKWQTMainWindow(IKWDialogEvent* sink, QWidget* parent)
    : KWSkinnedWindow(sink, parent,
                      Qt::FramelessWindowHint | Qt::WindowSystemMenuHint | Qt::WindowMinimizeButtonHint |
                          Qt::WindowMaximizeButtonHint,
                      Qt::PreciseTimer) {
    connect(this, &CKWQTMainWindow::sgnClose, this, &QWidget::close, Qt::QueuedConnection);
    connect(this, &CKWQTMainWindow::sgnMaximized, this, &QWidget::showMaximized, Qt::QueuedConnection);
    connect(this, &CKWQTMainWindow::sgnMinimized, this, &QWidget::showMinimized, Qt::QueuedConnection);
    connect(this, &CKWQTMainWindow::sgnNormal, this, &QWidget::showNormal, Qt::QueuedConnection);
}

void CKWQTMainWindow::MFCOK() {
    if (sink) sink->Dlg_OnOK();
}

void CKWQTMainWindow::MFCCancel() {
    const QPointer<CKWQTMainWindow> guard(this);
    if (sink) sink->Dlg_OnCancel();
    if (guard) Q_EMIT sgnClose();
}

void CKWQTMainWindow::SetWindowTextW(const wchar_t* title) {
    KWSkinnedWindow::SetWindowTextW(title);
    setWindowTitle(WTextToQString(title));
}

void CKWQTMainWindow::SetDlgIcon(const wchar_t* name) {
    const QIcon icon(SkinFile(name));
    setWindowIcon(icon);
    QApplication::setWindowIcon(icon);
}

void CKWQTMainWindow::MacShowMaximize(bool on) {
    setWindowState(windowState().setFlag(Qt::WindowMaximized, on));
}

void CKWQTMainWindow::changeEvent(QEvent* event) {
    KWSkinnedWindow::changeEvent(event);
    int across = width(), down = height();
    if (sink && event->type() == QEvent::WindowStateChange) sink->OnDlgSize(0, across, down);
}

void CKWQTMainWindow::SetTopWindow(bool on) {
    const bool shown = isVisible();
    setWindowFlag(Qt::WindowStaysOnTopHint, on);
    if (shown) show();  // a change of flags hides a window
}

void CKWQTMainWindow::closeEvent(QCloseEvent* event) {
    qDebug("CKWQTMainWindow::closeEvent!");
    KWSkinnedWindow::closeEvent(event);
}

void CKWQTMainWindow::mousePressEvent(QMouseEvent* event) {
    KWSkinnedWindow::mousePressEvent(event);
    if (sink && event->button() == Qt::LeftButton) sink->OnDlgClick();
}

void CKWQTMainWindow::keyPressEvent(QKeyEvent* event) {
    if (sink) sink->OnDlgKeyDown(KWKeyModifiers(event->modifiers()), mainWindowKey(event->key()));
}

void CKWQTMainWindow::keyReleaseEvent(QKeyEvent* event) {
    if (sink) sink->OnDlgKeyUp(KWKeyModifiers(event->modifiers()), mainWindowKey(event->key()));
}
