#include "desktop/uiframework/KWGroupBox.h"

#include <QGroupBox>

#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

class CKWQTGroupBox final : public KWQTControl<QGroupBox, CKWGroupBox> {
public:
    explicit CKWQTGroupBox(IKWGroupBoxEvent* sink) : KWQTControl(sink) {}

    int Create(const wchar_t* text, unsigned long style, const tagRECT& rect, void* parent,
               unsigned id) override {
        setTitle(WTextToQString(text));  // for good: it can be neither changed nor read
        return place(rect, parent, id, style);
    }
    int GetWindowTextW(wchar_t*, int) const override { return -1; }
};

}  // namespace

CKWGroupBox* CreateKWGroupBox(IKWGroupBoxEvent* sink) { return new CKWQTGroupBox(sink); }
