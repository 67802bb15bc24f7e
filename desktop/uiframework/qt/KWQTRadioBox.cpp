/*
 * A radio box drawn from skin pictures, with a caption whose look can be set. The setters here
 * only change members that KWQTToggle paints from. A click runs from mouseReleaseEvent, which
 * keeps the pointer's place, through Qt's clicked signal to reportClick, which tells the sink and
 * then the parent.
 */
#include <QMouseEvent>
#include <QRadioButton>

#include "desktop/uiframework/KWRadioBox.h"
#include "desktop/uiframework/qt/KWQTToggle.h"

namespace {

class CKWQTRadioBox final : public KWQTToggle<QRadioButton, CKWRadioBox> {
public:
    explicit CKWQTRadioBox(IKWRadioBoxEvent* sink) : KWQTToggle(sink) {
        // Qt sends clicked for the user's clicks but not for setChecked, so SetCheck does not
        // reach the sink.
        connect(this, &QRadioButton::clicked, this, [this](bool checked) { reportClick(checked); });
    }

    int Create(const wchar_t* text, unsigned long style, const tagRECT& rect, void* parent,
               unsigned id) override {
        SetWindowTextW(text);
        return place(rect, parent, id, style);
    }
    int SetSkin(ImageRadioBox* style) override { return loadSkin(style); }
    void SetCheck(int check) override { setChecked(check != 0); }
    int GetCheck() const override { return isChecked(); }
    int GetWindowTextW(wchar_t* buffer, int size) const override {
        return CopyCharacters(text(), buffer, size);
    }
    void SetWindowTextW(const wchar_t* text) override { setText(WTextToQString(text)); }
    void SetBoldHeavy(int bold) override { SetBold(*this, bold != 0); }
    void SetTextColor(unsigned long colour) override { set(captionColour_, colourOf(colour)); }
    void SetTextOffset(int pixels) override { set(captionOffset_, pixels); }
    void SetTextAlign(unsigned long flags) override;
    void GetRadioClientRect(tagRECT* rect) override { *rect = QRectToRect(this->rect()); }
    void GetRadioWindowRect(tagRECT* rect) override { *rect = GlobalRect(*this); }
    void SetBkColor(unsigned long colour) override { set(backgroundColour_, colourOf(colour)); }
    void SetBkRect(bool whole) override { set(wholeBackground_, whole); }
    void SetToolTipText(const wchar_t* text) override { setToolTip(WTextToQString(text)); }
    int IsWindowVisible() override { return isVisible(); }
    int IsWindow() override { return 1; }
    void SetEnabled(int enable) override { setEnabled(enable != 0); }
    void EnableAnimation(int enable) override { fades_ = enable != 0; }
    void SetExpendBGImge(int tile) override { set(tiled_, tile == 1); }
    void EnableWindow(int enable) override { setEnabled(enable != 0); }

protected:
    void mouseReleaseEvent(QMouseEvent* event) override {
        // The place must be stored before the base class runs, because its release handler sends
        // clicked and reportClick reads the place during that call.
        releasedAt_ = {event->x(), event->y()};
        KWQTToggle::mouseReleaseEvent(event);
    }

private:
    static QColor colourOf(unsigned long colour) { return ColorRefToQColor(static_cast<unsigned>(colour)); }
    // Changes a member that the painting uses and asks for a repaint, so that no setter can forget
    // it. Value is deduced from both arguments, so their types must agree.
    template <class Value>
    void set(Value& member, Value value) {
        member = value;
        update();
    }
    void reportClick(bool checked);

    tagPOINT releasedAt_;
};

// The number is compared as a whole and not as a set of bits: 2 gives right, while 6 gives no
// horizontal flag. The caption stays on one line and vertically centred in each case.
void CKWQTRadioBox::SetTextAlign(unsigned long flags) {
    const int horizontal = flags == 0   ? Qt::AlignLeft
                           : flags == 1 ? Qt::AlignHCenter
                           : flags == 2 ? Qt::AlignRight
                                        : 0;
    set(captionAlign_, horizontal | Qt::AlignVCenter | Qt::TextSingleLine);
}

// The sink may delete the box while it handles the click. The guard is null then, and the parent
// is not told from a dead object.
void CKWQTRadioBox::reportClick(bool checked) {
    const QPointer<CKWQTRadioBox> guard(this);
    // The place is emptied as it is handed over, so that a later click from the keyboard does not
    // repeat it.
    if (sink) sink->RADIO_OnClicked(checked, id_, std::exchange(releasedAt_, {}));
    if (guard) tellParent(KW_MSG_COMMAND, 0, nullptr, id_);
}

}  // namespace

CKWRadioBox* CreateKWRadioBox(IKWRadioBoxEvent* sink) { return new CKWQTRadioBox(sink); }
void DestroyKWRadioBox(CKWRadioBox*) {}
