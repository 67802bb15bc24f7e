#include "desktop/uiframework/qt/KWQTTreeCtrl.h"

#include "desktop/uiframework/qt/KWConvert.h"

CKWTreeCtrl* CreateKWTreeCtrl(IKWTreeCtrlEvent* sink) { return new CKWQTTreeCtrl(sink); }

CKWQTTreeCtrl::CKWQTTreeCtrl(IKWTreeCtrlEvent* sink) : CKWTreeCtrl(sink) {
    setHeaderHidden(true);
    connect(this, &QTreeWidget::itemClicked, this, [this](QTreeWidgetItem* item) {
        if (this->sink) this->sink->OnItemClick(item, id_);
    });
}

int CKWQTTreeCtrl::Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id) {
    id_ = id;
    setParent(static_cast<QWidget*>(parent));
    setGeometry(CreateRectToQRect(rect));
    setVisible(style & KW_STYLE_VISIBLE);
    return 1;
}

void CKWQTTreeCtrl::MoveWindow(tagRECT* rect) { setGeometry(RectToQRect(*rect)); }

void* CKWQTTreeCtrl::InsertItem(const wchar_t* text, void* parentItem) {
    auto* item = new QTreeWidgetItem({WTextToQString(text)});
    if (parentItem)
        static_cast<QTreeWidgetItem*>(parentItem)->addChild(item);
    else
        addTopLevelItem(item);
    return item;
}

int CKWQTTreeCtrl::DeleteItem(void* item) {
    delete static_cast<QTreeWidgetItem*>(item);
    return item != nullptr;
}

int CKWQTTreeCtrl::DeleteAllItems() {
    clear();
    return 1;
}
