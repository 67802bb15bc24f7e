/*
 * A combo box painted from pieces of one picture; face() picks the piece from the state of the
 * box. The sink hears of changed and chosen items, and of the text of an editable box when the
 * focus leaves it. Adding, deleting and clearing items block the signals, so the sink hears
 * nothing of them, while SetCurSel() does reach it. Where Qt's own look is wanted,
 * SetOriginStyle(1) has to come before SetSkin(), which then leaves the box alone.
 */
#include "desktop/uiframework/KWComboBox.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QFocusEvent>
#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <QSignalBlocker>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWNumberInput.h"
#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

// AddString() gives the rows this height and opensUpwards() reckons with it, so both have to use
// the same value.
constexpr int kItemHeight = 25;

class CKWQTComboBox final : public KWQTControl<QComboBox, CKWComboBox> {
public:
    explicit CKWQTComboBox(IKWComboBoxEvent* sink);

    int Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id, style);
    }
    int SetSkin(ImageComboBoxStyle* style) override;
    int AddString(const wchar_t* text) override;
    int DeleteString(unsigned index) override;
    int GetLBText(int index, wchar_t* buffer) const override;
    int GetCurSel() const override { return currentIndex(); }
    int SetCurSel(int index) override;
    int GetCount() const override { return count(); }
    void EnableWindow(int enable) override { setEnabled(enable != 0); }
    void SetComboxEditable(bool editable) override;
    // Only an editable box has a line edit; for others this does nothing.
    void InputNumberOnly() override {
        if (lineEdit()) TakeNumbersOnly(lineEdit());
    }
    // A box that can't be edited gives an empty text here, even with an item chosen. GetLBText()
    // has the texts of the items.
    int GetWindowTextW(wchar_t* buffer, int size) const override {
        return CopyText(lineEdit() ? lineEdit()->text() : QString(), buffer, size);
    }
    // Only 1 turns it on; any other value turns it off.
    void SetOriginStyle(int on) override { originStyle_ = on == 1; }
    void Clear() override;

protected:
    void showPopup() override;
    void hidePopup() override;
    void enterEvent(QEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    bool opensUpwards() const;
    const QRect& face() const;

    QPixmap picture_;
    QRect normal_, hover_, openDown_, openUp_, disabled_;  // pieces of the picture
    // Kept by showPopup() and hidePopup(), and read by face() and Clear().
    bool open_ = false;
    bool originStyle_ = false;
};

CKWQTComboBox::CKWQTComboBox(IKWComboBoxEvent* sink) : KWQTControl(sink) {
    setFrame(false);
    setFocusPolicy(Qt::StrongFocus);
    setInsertPolicy(NoInsert);  // what is typed is the application's business
    view()->viewport()->setFocusPolicy(Qt::NoFocus);
    // Without a sink nothing is connected, so the two handlers below need not check for it.
    if (!sink) return;
    // Comes for changes by SetCurSel() as well, whereas activated comes only when the user
    // chooses, even if it is the same item again.
    connect(this, qOverload<int>(&QComboBox::currentIndexChanged), this,
            [this](int index) { this->sink->SelectChanged(id_, index); });
    connect(this, qOverload<int>(&QComboBox::activated), this,
            [this](int index) { this->sink->SelectActivated(id_, index); });
}

int CKWQTComboBox::SetSkin(ImageComboBoxStyle* style) {
    if (!style || originStyle_) return 0;
    picture_ = SkinPixmap(style->image);
    normal_ = WTextToQRect(style->normal);
    hover_ = WTextToQRect(style->hover);
    openDown_ = WTextToQRect(style->openDown);
    openUp_ = WTextToQRect(style->openUp);
    disabled_ = WTextToQRect(style->disabled);
    setStyleSheet(
        "QComboBox {subcontrol-position: bottom;}"
        "QComboBox {combobox-popup: 0;}"  // a list below the box, with as many rows as it may show
        "QComboBox QAbstractItemView {border: 1px solid darkgray;border-top-width: 0px;outline:0px;"
        "background-color: rgb(255,255,255);"
        "selection-background-color: rgb(18,138,250);"
        "subcontrol-origin: content;"
        "background-clip:content;"
        "position: absolute;}"
        "QComboBox QAbstractItemView::item:selected {Background: rgba(255,0,0,50%);}");
    view()->setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);  // it was made before it was such a list
    return 1;
}

int CKWQTComboBox::AddString(const wchar_t* text) {
    const QSignalBlocker filling(this);  // the first item becomes the current one
    addItem(WTextToQString(text));
    setItemData(count() - 1, QSize(1, kItemHeight), Qt::SizeHintRole);
    return count() - 1;
}

int CKWQTComboBox::DeleteString(unsigned index) {
    // In an empty box the count is 0 and every index is refused.
    if (index >= static_cast<unsigned>(count())) return -1;
    // Removing the current item makes another one current, which the sink would take for a choice.
    const QSignalBlocker quiet(this);
    removeItem(static_cast<int>(index));
    return count();
}

int CKWQTComboBox::GetLBText(int index, wchar_t* buffer) const {
    if (index < 0 || index >= count()) return -1;
    return CopyCharacters(itemText(index), buffer, std::numeric_limits<int>::max());
}

int CKWQTComboBox::SetCurSel(int index) {
    if (index < 0 || index >= count()) return -1;
    // The sink is called from within setCurrentIndex() and may delete the box.
    const QPointer<CKWQTComboBox> guard(this);
    setCurrentIndex(index);
    // Asked anew, since the sink may have chosen another item meanwhile.
    return guard ? currentIndex() : -1;
}

void CKWQTComboBox::SetComboxEditable(bool editable) {
    setEditable(editable);
    // Has to follow setEditable(), which makes the line edit that the rule for numbers is set on.
    InputNumberOnly();
}

void CKWQTComboBox::Clear() {
    const QSignalBlocker quiet(this);
    if (open_) hidePopup();  // who chooses from it means what it showed
    clear();
}

void CKWQTComboBox::showPopup() {
    // Set before Qt opens the list, so that a repaint on the way shows the open piece already.
    open_ = true;
    QComboBox::showPopup();
    update();
}

void CKWQTComboBox::hidePopup() {
    open_ = false;
    QComboBox::hidePopup();
    update();
}

void CKWQTComboBox::enterEvent(QEvent* event) {
    QComboBox::enterEvent(event);
    // The piece depends on whether the mouse is over the box, so it is drawn again here and in
    // leaveEvent().
    update();
}

void CKWQTComboBox::leaveEvent(QEvent* event) {
    QComboBox::leaveEvent(event);
    update();
}

void CKWQTComboBox::focusOutEvent(QFocusEvent* event) {
    // The box's own list and menu give the focus back.
    if (sink && lineEdit() && event->reason() != Qt::PopupFocusReason) {
        const QPointer<CKWQTComboBox> guard(this);
        // The sink gets a copy that lasts only for the call. What it writes there doesn't reach
        // the field.
        std::wstring now = lineEdit()->text().toStdWString();
        sink->edit_FocusOutEvent(static_cast<unsigned>(id_), now.data());
        if (!guard) return;
        // When only the window lost the focus, Qt would give it back to the box along with the
        // window. This gives it up for good.
        clearFocus();
    }
    QComboBox::focusOutEvent(event);
}

void CKWQTComboBox::keyPressEvent(QKeyEvent* event) {
    // Key_Enter is the key of the number pad; Return goes straight to Qt. In a box that can't be
    // edited the key is dropped.
    if (sink && event->key() == Qt::Key_Enter) {
        if (!lineEdit()) return;
        const QPointer<CKWQTComboBox> guard(this);
        // Runs focusOutEvent() at once, which hands the text to the sink. The sink may delete the
        // box there, hence the guard.
        clearFocus();
        if (!guard) return;
    }
    QComboBox::keyPressEvent(event);
}

// Whoever scrolls the page around the box doesn't mean to choose.
void CKWQTComboBox::wheelEvent(QWheelEvent* event) {
    if (hasFocus())
        QComboBox::wheelEvent(event);
    else
        event->ignore();
}

// Reckons where a list below the box would end. With the box ending at 900 and 8 items, that is
// 900 + 8 * 25 = 1100, beyond the last line, 1079, of a screen 1080 high, so the answer is yes.
// Items beyond maxVisibleItems() don't count, as the list scrolls to them.
bool CKWQTComboBox::opensUpwards() const {
    const int items = std::min(maxVisibleItems(), count());
    const int bottom = mapToGlobal({0, height()}).y() + items * kItemHeight;
    return bottom > QGuiApplication::primaryScreen()->geometry().bottom();
}

const QRect& CKWQTComboBox::face() const {
    // The order matters: a disabled box shows that before all else, and an open one stays open
    // wherever the mouse is.
    if (!isEnabled()) return disabled_;
    if (open_) return opensUpwards() ? openUp_ : openDown_;
    return underMouse() ? hover_ : normal_;
}

void CKWQTComboBox::paintEvent(QPaintEvent* event) {
    if (originStyle_) {
        QComboBox::paintEvent(event);
        return;
    }
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);  // a box need not have its picture's size
    // Before SetSkin() the pieces are empty and no picture is drawn.
    if (!face().isEmpty()) painter.drawPixmap(rect(), picture_, face());
    // In an editable box the line edit draws the text itself.
    if (!lineEdit()) {
        painter.setPen(palette().color(QPalette::Text));
        // Keeps a square at the right end free of text: a box of 120 by 25 centres it in the left
        // 95.
        DrawCaption(painter, rect().adjusted(0, 0, -height(), 0), Qt::AlignCenter, currentText());
    }
}

}  // namespace

CKWComboBox* CreateKWComboBox(IKWComboBoxEvent* sink) { return new CKWQTComboBox(sink); }
