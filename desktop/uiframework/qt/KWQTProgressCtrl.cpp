/*
 * Puts a QProgressBar behind the CKWProgressCtrl interface. Range and position are kept by Qt, and
 * the look comes from a style sheet that SetSkin builds from two skin pictures.
 */
#include "desktop/uiframework/KWProgressCtrl.h"

#include <QProgressBar>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

class CKWQTProgressCtrl final : public KWQTControl<QProgressBar, CKWProgressCtrl> {
public:
    explicit CKWQTProgressCtrl(IKWProgressCtrlEvent* sink) : KWQTControl(sink) {
        setAlignment(Qt::AlignCenter);
        setAutoFillBackground(true);
    }

    int Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id, style);
    }
    int SetSkin(ImageProgressCtrlStyle* style) override {
        if (!style) return 0;
        // One picture lies behind the whole bar, the other fills the chunk that grows. Each call
        // replaces the widget's earlier style sheet.
        setStyleSheet("QProgressBar { border: 1px solid grey;border-radius: 5px;background-image: " +
                      SkinUrl(style->background) +
                      ";} QProgressBar::chunk {background-image: " + SkinUrl(style->chunk) + ";}");
        return 1;
    }
    int ModifyStyleEx(unsigned long, unsigned long, unsigned) override { return 1; }
    int GetPos() override { return value(); }
    void GetRange(int& lower, int& upper) override { lower = minimum(), upper = maximum(); }
    // Qt ignores a position outside the range and does not clamp it: with 0 to 100, setting 120
    // leaves the bar where it was. So the range must be set first.
    void SetPos(int position) override { setValue(position); }
    void SetRange(int lower, int upper) override { setRange(lower, upper); }
    void SetTextVisible(int visible) override { setTextVisible(visible != 0); }
};

}  // namespace

CKWProgressCtrl* CreateKWProgressCtrl(IKWProgressCtrlEvent* sink) { return new CKWQTProgressCtrl(sink); }
