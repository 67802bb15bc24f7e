/*
 * A child window that tells its sink its new width and height whenever it is resized.
 */
#include "desktop/uiframework/KWChildWnd.h"

#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

class CKWQTChildWnd final : public KWQTControl<QWidget, CKWChildWnd> {
public:
    explicit CKWQTChildWnd(IKWChildWndEvent* sink) : KWQTControl(sink) {
        // Done in the constructor, so that the sink can reach its window before Create() is
        // called. The cast picks the interface part of the object.
        if (sink) sink->uiWnd = static_cast<CKWChildWnd*>(this);
    }

    int Create(const wchar_t* title, unsigned long style, const tagRECT& rect, void* parent,
               unsigned id) override {
        setWindowTitle(WTextToQString(title));
        return place(rect, parent, id, style);
    }

protected:
    void resizeEvent(QResizeEvent*) override {
        if (sink) sink->OnSize(0, width(), height());
    }
};

}  // namespace

CKWChildWnd* CreateKWChildWnd(IKWChildWndEvent* sink) { return new CKWQTChildWnd(sink); }
