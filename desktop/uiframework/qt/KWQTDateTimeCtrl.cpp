#include "desktop/uiframework/KWDateTimeCtrl.h"

#include <QDateTimeEdit>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWQTControl.h"
#include "desktop/uiframework/qt/KWSpinSheet.h"

namespace {

class CKWQTDateTimeCtrl final : public KWQTControl<QDateTimeEdit, CKWDateTimeCtrl> {
public:
    CKWQTDateTimeCtrl(IKWDateTimeCtrlEvent* sink, bool dateMode);

    int Create(unsigned long, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id);
    }
    int SetSkin(ImageDateTimeStyle* style) override;
    using KWQTControl::MoveWindow;
    void MoveWindow(tagRECT* rect) override { setGeometry(CreateRectToQRect(*rect)); }
    void EnableWindow(int enable) override { setEnabled(enable != 0); }
    void GetWindowRect(tagRECT* rect) override { *rect = QRectToRect(this->rect()); }
    int GetTime(_SYSTEMTIME* time) const override;
    int GetDate(_SYSTEMTIME* date) const override;
    int SetTime(_SYSTEMTIME* time) override;
    int SetDate(_SYSTEMTIME* date) override;
    void SetOriginStyle(int on) override { originStyle_ = on == 1; }
    int HasFocus() override { return hasFocus(); }

private:
    bool originStyle_ = false;
};

CKWQTDateTimeCtrl::CKWQTDateTimeCtrl(IKWDateTimeCtrlEvent* sink, bool dateMode) : KWQTControl(sink) {
    setDisplayFormat(dateMode ? "yyyy-MM-dd" : "hh:mm:ss");
    setWrapping(true);
    if (!sink) return;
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

}  // namespace

CKWDateTimeCtrl* CreateKWDateTimeCtrl(IKWDateTimeCtrlEvent* sink, int dateMode) {
    return new CKWQTDateTimeCtrl(sink, dateMode != 0);
}
