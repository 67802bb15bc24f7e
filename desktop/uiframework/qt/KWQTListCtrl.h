#pragma once

#include <QCheckBox>
#include <QPersistentModelIndex>
#include <QTableView>

#include "desktop/uiframework/KWListCtrl.h"
#include "desktop/uiframework/KWMenu.h"
#include "desktop/uiframework/qt/KWListModel.h"
#include "desktop/uiframework/qt/KWQTControl.h"

// The check box of a row is a state of it, not a widget: a list of 10,000 rows fills and scrolls like a short
// one. Whatever has to find its row again does it by the model's own index, which the model keeps right when
// rows are sorted, added or taken out. So there is nothing here to keep in step with the rows.
//
// A click never takes the keyboard away from the window; Tab leads into the list.
class CKWQTListCtrl final : public KWQTControl<QTableView, CKWListCtrl>, private IKWMenuEvent {
public:
    explicit CKWQTListCtrl(IKWListCtrlEvent* sink);

    int Create(unsigned long, const tagRECT& rect, void* parent, unsigned id, bool) override {
        return place(rect, parent, id);
    }
    int SetSkin(ListCtrlStyle* style) override;

    int InsertColumn(int column, const wchar_t* text, int, int, int) override;
    int InsertColumnCheck(int column, ImageRadioBox& style) override;
    int SetColumnWidth(int column, int width) override;
    void KeepTextEnds() override { setTextElideMode(Qt::ElideLeft); }
    void SetColumnTextAlign(int column, unsigned flags) override {
        model_->setAlignment(column, HorizontalAlignment(flags) | Qt::AlignVCenter);
    }
    void SetColumnHeaderText(int column, const wchar_t* text) override;
    void SetHorizontalHeaderVisible(int show) override;
    void SetObjectName(const wchar_t* name) override;
    void SetShowGrid(int show) override { setShowGrid(show != 0); }
    void SortColumn(int column, int ascending) override;

    int GetItemCount() const override { return model_->rowCount(); }
    int InsertItem(int row, const wchar_t* text, int) override;
    int InsertItem(int row, const wchar_t* text) override;
    int InsertRow(int count) override;
    int DeleteAllItems() override;
    void ScrollToBottom() override { scrollToBottom(); }
    void ShowRow(int row) override { scrollTo(model()->index(row, 0)); }
    int GetItemText(int row, int column, wchar_t* buffer, int size) const override;
    int SetItemText(int row, int column, const wchar_t* text) override;
    unsigned long GetItemData(int row) const override;
    int SetItemData(int row, unsigned long data) override;
    void SetItemIcon(int row, int column, const wchar_t* path) override;
    void SetToolTipText(int row, int column, const wchar_t* text) override;
    void SetItemWidget(int row, int column, void*) override;
    int GetNextSelectedItem(void*&) const override { return -1; }
    int SubItemHitTest(void*) override { return -1; }

    int SetItemCheckBox(int row) override;
    int GetCheck(int row) const override;
    int SetCheck(int row, int check) override;
    int SetAllCheck() override;
    int IsCheck(int row) override { return GetCheck(row); }
    int GetSelRow(int box) override;
    int GetPreCheckBox(int box) override { return neighbour(box, -1); }
    int GetNextCheckBox(int box) override { return neighbour(box, 1); }
    int GetCurCheckBox(int row) override;

    void SetRowColor(int row, int red, int green, int blue) override { paintRow(row, {red, green, blue}); }
    void SetHighlight(int on, int row) override;
    void SetCurWinlight(int on, int box) override;

    void AddMenuAction(const wchar_t* text, int id) override;

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    class ButtonCell;

    int addRow(int row);
    void paintRow(int row, const QColor& colour);
    bool hasCheckBox(int row) const { return model_->holds(row) && model_->row(row).box != 0; }
    bool allChecked() const;
    int neighbour(int box, int step);

    void notify(KWListNotification code, int item, int subItem, std::intptr_t data = 0);
    void buttonClicked(int row, int buttonId);
    void cellClicked(int row, int column);
    void cellDoubleClicked(int row, int column);
    void headerClicked(bool checked);
    void closeMenu();
    void Menu_OnAction(int id) override;

    CKWListModel* const model_ = new CKWListModel(this);
    int lastBox_ = 0;           // the number that the application knows the newest check box by
    bool areColoured_ = false;  // some rows don't have the colour of the table
    QCheckBox* headerBox_ = nullptr;
    CKWMenu* menu_ = nullptr;
    QPersistentModelIndex menuRow_;  // that was clicked
};
