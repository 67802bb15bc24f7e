#include <QFrame>

#include "desktop/uiframework/KWFrameWnd.h"
#include "desktop/uiframework/qt/KWConvert.h"

namespace {

class CKWQTFrame final : public QFrame, public CKWFrameWnd {
public:
    explicit CKWQTFrame(IKWFrameEvent* sink) : CKWFrameWnd(sink) {
        if (sink) sink->uiWnd = static_cast<CKWFrameWnd*>(this);
    }

    int Create(const wchar_t*, const wchar_t* title, unsigned long, const tagRECT& rect, void* parent,
               const wchar_t*, unsigned long, void*) override {
        setWindowTitle(WTextToQString(title));
        setGeometry(CreateRectToQRect(rect));
        setParent(static_cast<QWidget*>(parent));
        return 1;
    }
    void ShowWindow(int show) override { setVisible(show != 0); }
};

}  // namespace

CKWFrameWnd* CreateKWFrameWnd(IKWFrameEvent* sink) { return new CKWQTFrame(sink); }
