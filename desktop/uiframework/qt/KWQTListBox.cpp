#include "desktop/uiframework/KWListBox.h"

#include <QListWidget>
#include <limits>

#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

// The mouse is left to the sink; rows are chosen with the keyboard and by the application.
class CKWQTListBox final : public KWQTControl<QListWidget, CKWListBox> {
public:
    explicit CKWQTListBox(IKWListBoxEvent* sink) : KWQTControl(sink) {}

    int Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id, style);
    }
    int GetCount() const override { return count(); }
    int GetText(int index, wchar_t* buffer) const override {
        if (!holds(index)) return -1;
        return CopyCharacters(item(index)->text(), buffer, std::numeric_limits<int>::max());
    }
    int GetCurSel() const override { return currentRow(); }
    int SetCurSel(int index) override {
        if (!holds(index)) return -1;
        setCurrentRow(index);
        return currentRow();
    }
    int AddString(const wchar_t* text) override {
        addItem(WTextToQString(text));
        return count() - 1;
    }
    int DeleteString(unsigned index) override {
        if (index < static_cast<unsigned>(count())) delete takeItem(static_cast<int>(index));
        return count();
    }

protected:
    void mousePressEvent(QMouseEvent*) override {
        if (sink) sink->LISTBOX_OnLButtonDown();
    }
    void mouseReleaseEvent(QMouseEvent*) override {
        if (sink) sink->LISTBOX_OnLButtonUp();
    }
    void mouseMoveEvent(QMouseEvent*) override {
        if (sink) sink->LISTBOX_OnMouseMove();
    }

private:
    bool holds(int index) const { return index >= 0 && index < count(); }
};

}  // namespace

CKWListBox* CreateKWListBox(IKWListBoxEvent* sink) { return new CKWQTListBox(sink); }
