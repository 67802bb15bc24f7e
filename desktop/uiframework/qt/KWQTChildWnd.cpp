#include "desktop/uiframework/qt/KWQTChildWnd.h"

#include "desktop/uiframework/qt/KWConvert.h"

CKWChildWnd* CreateKWChildWnd(IKWChildWndEvent* sink) { return new CKWQTChildWnd(sink); }

CKWQTChildWnd::CKWQTChildWnd(IKWChildWndEvent* sink) : CKWChildWnd(sink) {
    if (sink) sink->uiWnd = static_cast<CKWChildWnd*>(this);
}

int CKWQTChildWnd::Create(const wchar_t* title, unsigned long style, const tagRECT& rect, void* parent,
                          unsigned) {
    setParent(static_cast<QWidget*>(parent));
    setWindowTitle(WTextToQString(title));
    setGeometry(CreateRectToQRect(rect));
    setVisible(style & KW_STYLE_VISIBLE);
    return 1;
}

void CKWQTChildWnd::MoveWindow(tagRECT* rect) { setGeometry(RectToQRect(*rect)); }

void CKWQTChildWnd::resizeEvent(QResizeEvent*) {
    if (sink) sink->OnSize(0, width(), height());
}
