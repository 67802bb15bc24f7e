/*
 * A check box made of a checkable push button, with pictures loaded through loadSkin() and a plain
 * form drawn by the style. A click by the user goes to the sink with the box's id and its new
 * state. SetCheck() changes the state without telling the sink, as Qt emits clicked only for
 * clicks.
 */
#include "desktop/uiframework/KWCheckBox.h"

#include <QPushButton>
#include <QStyleOptionButton>

#include "desktop/uiframework/qt/KWQTToggle.h"

namespace {

class CKWQTCheckBox final : public KWQTToggle<QPushButton, CKWCheckBox> {
public:
    explicit CKWQTCheckBox(IKWCheckBoxEvent* sink) : KWQTToggle(sink) {
        captionAlign_ = Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine;
        // Qt has switched the box before it emits this, so checked is the new state.
        connect(this, &QPushButton::clicked, this, [this](bool checked) {
            if (this->sink) this->sink->Check_OnCheckStateChanged(id_, checked);
        });
    }

    int Create(const wchar_t* text, unsigned long style, const tagRECT& rect, void* parent,
               unsigned id) override {
        setText(WTextToQString(text));
        return place(rect, parent, id, style);
    }
    int SetSkin(ImageCheckBox* style) override { return loadSkin(style); }
    void SetCheck(int check) override { setChecked(check != 0); }
    int GetCheck(int* checked) const override {
        *checked = isChecked();
        return 1;
    }
    void SetToolTipText(const wchar_t* text) override { setToolTip(WTextToQString(text)); }
    void EnableWindow(int enable) override { setEnabled(enable != 0); }

protected:
    void paintPlain(QPaintEvent*) override {
        QStyleOptionButton option;
        initStyleOption(&option);
        // The style chooses between a ticked and an empty box by these flags.
        option.state |= isChecked() ? QStyle::State_On : QStyle::State_Off;
        QPainter painter(this);
        style()->drawControl(QStyle::CE_CheckBox, &option, &painter, this);
    }
};

}  // namespace

CKWCheckBox* CreateKWCheckBox(IKWCheckBoxEvent* sink) { return new CKWQTCheckBox(sink); }
