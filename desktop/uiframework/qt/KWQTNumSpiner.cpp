/*
 * Puts a QSpinBox behind the CKWNumSpiner interface. Calls go straight to the spin box, and its
 * valueChanged signal comes back to the sink as OnCurrentNumChanged with the control's id. The
 * signal does not tell who made the change, so a number set through SetCurrentNum, or moved by a
 * narrower SetRange, is reported just like one the user typed.
 */
#include "desktop/uiframework/KWNumSpiner.h"

#include <QSpinBox>

#include "desktop/uiframework/qt/KWQTControl.h"
#include "desktop/uiframework/qt/KWSpinSheet.h"

namespace {

class CKWQTNumSpiner final : public KWQTControl<QSpinBox, CKWNumSpiner> {
public:
    explicit CKWQTNumSpiner(IKWNumSpinerEvent* sink) : KWQTControl(sink) {
        // Qt 5 has valueChanged for int and for text, so the overload must be named.
        connect(this, qOverload<int>(&QSpinBox::valueChanged), this, [this](int value) {
            if (this->sink) this->sink->OnCurrentNumChanged(static_cast<unsigned>(id_), value);
        });
    }

    int Create(const wchar_t*, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id);
    }
    void SetRange(int min, int max) override { setRange(min, max); }
    void GetRange(int& min, int& max) override { min = minimum(), max = maximum(); }
    void SetStep(int step) override { setSingleStep(step); }
    int GetStep() override { return singleStep(); }
    // The value is clamped to the range, so the range has to be set first; an unchanged value
    // sends no signal.
    void SetCurrentNum(int value) override { setValue(value); }
    int GetCurrentNum() override { return value(); }
    void StepUp() override { stepUp(); }
    void StepDown() override { stepDown(); }
    int SetSkin(ImageNumSpinerStyle* style) override {
        // The original style holds off only later skins: a style sheet that is already set stays.
        if (!style || originStyle_) return 0;
        setStyleSheet(SpinSheet("QSpinBox", *style));
        return 1;
    }
    using KWQTControl::MoveWindow;
    void MoveWindow(tagRECT* rect) override { setGeometry(CreateRectToQRect(*rect)); }
    void EnableWindow(int enable) override { setEnabled(enable != 0); }
    void SetCircleStep(int wrap) override { setWrapping(wrap != 0); }
    void SetOriginStyle(int on) override { originStyle_ = on == 1; }

private:
    bool originStyle_ = false;
};

}  // namespace

CKWNumSpiner* CreateKWNumSpiner(IKWNumSpinerEvent* sink) { return new CKWQTNumSpiner(sink); }
