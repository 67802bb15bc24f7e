/*
 * Declares a tree widget that is reached through the CKWTreeCtrl interface, with its items passed
 * as untyped pointers.
 */
#pragma once

#include <QTreeWidget>

#include "desktop/uiframework/KWTreeCtrl.h"

/* QTreeWidget has to stay the first base, because Qt's moc expects the QObject side first. */
class CKWQTTreeCtrl final : public QTreeWidget, public CKWTreeCtrl {
    Q_OBJECT
public:
    explicit CKWQTTreeCtrl(IKWTreeCtrlEvent* sink);

    int Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id) override;
    void ShowWindow(int show) override { setVisible(show != 0); }
    void MoveWindow(tagRECT* rect) override;
    void MoveWindow(int x, int y, int width, int height) override { setGeometry(x, y, width, height); }
    void* InsertItem(const wchar_t* text, void* parentItem) override;
    int DeleteItem(void* item) override;
    int DeleteAllItems() override;

private:
    unsigned id_ = 0;
};
