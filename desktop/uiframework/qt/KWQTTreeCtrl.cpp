/*
 * A tree without a header behind the CKWTreeCtrl interface. InsertItem hands out the address of
 * each QTreeWidgetItem as an untyped handle, which callers pass back as a parent or for deletion
 * and which the sink gets with a click.
 */
#include "desktop/uiframework/KWTreeCtrl.h"

#include <QTreeWidget>

#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

class CKWQTTreeCtrl final : public KWQTControl<QTreeWidget, CKWTreeCtrl> {
public:
    explicit CKWQTTreeCtrl(IKWTreeCtrlEvent* sink) : KWQTControl(sink) {
        setHeaderHidden(true);
        connect(this, &QTreeWidget::itemClicked, this, [this](QTreeWidgetItem* item) {
            if (this->sink) this->sink->OnItemClick(item, static_cast<unsigned>(id_));
        });
    }

    int Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id, style);
    }
    void* InsertItem(const wchar_t* text, void* parentItem) override {
        auto* const item = new QTreeWidgetItem({WTextToQString(text)});
        // A null parent puts the item at the top level. Either way the tree owns it from then on,
        // so DeleteAllItems ends all handles.
        if (parentItem)
            static_cast<QTreeWidgetItem*>(parentItem)->addChild(item);
        else
            addTopLevelItem(item);
        return item;
    }
    int DeleteItem(void* item) override {
        // Qt takes the item out of its tree and deletes its children too, so their handles end
        // with it. For null nothing happens and the result is 0.
        delete static_cast<QTreeWidgetItem*>(item);
        return item != nullptr;
    }
    int DeleteAllItems() override {
        clear();
        return 1;
    }
};

}  // namespace

CKWTreeCtrl* CreateKWTreeCtrl(IKWTreeCtrlEvent* sink) { return new CKWQTTreeCtrl(sink); }
