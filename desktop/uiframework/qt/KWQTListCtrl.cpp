#include "desktop/uiframework/qt/KWQTListCtrl.h"

#include <QContextMenuEvent>
#include <QHeaderView>
#include <QIcon>
#include <QKeyEvent>
#include <QScrollBar>

#include "desktop/uiframework/KWButton.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"

namespace {

constexpr int kHeight = 27;  // of rows and header, until the skin tells another
constexpr int kBoxNumber = Qt::UserRole + 1;
const QColor kRowColour(255, 255, 255);
const QColor kHighlight(113, 170, 227);
const QColor kCurrentWindow(72, 145, 255);

}  // namespace

// The two buttons of a recorder in the list: its settings and its web page.
class CKWQTListCtrl::ButtonCell : public QWidget, private IKWButtonEvent {
public:
    ButtonCell(CKWQTListCtrl& list, const QModelIndex& at, int height) : list_(list), at_(at) {
        constexpr int kSize = 16;
        struct {
            unsigned id;
            const wchar_t* picture;
            const wchar_t* toolTip;
            int x;
        } constexpr buttons[] = {{2134, L"icon_set.png", L"config", 0},
                                 {2135, L"icon_weblogin.png", L"login", 18}};
        for (const auto& [id, picture, toolTip, x] : buttons) {
            CKWButton* const button = CreateKWButton(this);
            button->Create(L"", KW_STYLE_VISIBLE, {0, 0, kSize, kSize}, static_cast<QWidget*>(this), id);
            ImageButtonStyle look{picture, picture, picture, picture};
            button->SetSkin(&look);
            button->SetToolTipText(KWText(toolTip));
            button->MoveWindow(x, (height - kSize) / 2, kSize, kSize);
        }
    }

private:
    void BTN_OnClicked(int id) override { list_.buttonClicked(at_.row(), id); }

    CKWQTListCtrl& list_;
    const QPersistentModelIndex at_;
};

CKWListCtrl* CreateKWListCtrl(IKWListCtrlEvent* sink) { return new CKWQTListCtrl(sink); }
void DestroyKWListCtrl(CKWListCtrl*) {}

CKWQTListCtrl::CKWQTListCtrl(IKWListCtrlEvent* sink) : KWQTControl(sink) {
    setSelectionBehavior(SelectRows);
    setSelectionMode(NoSelection);
    setEditTriggers(NoEditTriggers);
    setFocusPolicy(Qt::TabFocus);
    setTabKeyNavigation(false);
    verticalHeader()->setVisible(false);
    verticalHeader()->setMinimumSectionSize(1);
    verticalHeader()->setDefaultSectionSize(kHeight);
    horizontalHeader()->setFixedHeight(kHeight);
    horizontalHeader()->setMinimumSectionSize(1);
    QFont narrow = font();  // a date and its time fit into the columns of the record browser
    narrow.setLetterSpacing(QFont::PercentageSpacing, 98);
    setFont(narrow);
    verticalScrollBar()->setStyleSheet("QScrollBar:vertical {min-height: 8px;}");
    connect(this, &QTableWidget::cellClicked, this, &CKWQTListCtrl::cellClicked);
    connect(this, &QTableWidget::cellDoubleClicked, this, &CKWQTListCtrl::cellDoubleClicked);
}

int CKWQTListCtrl::SetSkin(ListCtrlStyle* style) {
    if (!style) return 0;
    horizontalHeader()->setFixedHeight(style->headerHeight);
    verticalHeader()->setDefaultSectionSize(style->rowHeight);
    return 1;
}

// Columns.

int CKWQTListCtrl::InsertColumn(int column, const wchar_t* text, int, int, int) {
    if (column < 0 || column > columnCount()) return -1;
    insertColumn(column);
    setHorizontalHeaderItem(column, new QTableWidgetItem(WTextToQString(text)));
    for (int i = 0; i < columnCount(); ++i) setColumnWidth(i, width() / columnCount());
    return column;
}

int CKWQTListCtrl::InsertColumnCheck(int column, ImageRadioBox&) {
    const int inserted = InsertColumn(column, L"", 0, 0, 0);
    if (inserted != 0 || headerBox_) return inserted;
    headerBox_ = new QCheckBox(horizontalHeader());
    headerBox_->setGeometry(3, (horizontalHeader()->height() - 20) / 2, 15, 20);
    headerBox_->setFocusPolicy(Qt::TabFocus);
    headerBox_->setToolTip(WTextToQString(KWText(L"Tick all of this page")));
    headerBox_->show();
    connect(headerBox_, &QCheckBox::clicked, this, [this](bool checked) { headerClicked(checked); });
    connect(horizontalScrollBar(), &QScrollBar::valueChanged, headerBox_,
            [this](int position) { headerBox_->setVisible(position == 0); });
    return inserted;
}

int CKWQTListCtrl::SetColumnWidth(int column, int width) {
    setColumnWidth(column, width);
    return 1;
}

void CKWQTListCtrl::SetColumnTextAlign(int column, unsigned flags) {
    alignments_[column] = HorizontalAlignment(flags) | Qt::AlignVCenter;
}

void CKWQTListCtrl::SetColumnHeaderText(int column, const wchar_t* text) {
    if (QTableWidgetItem* const header = horizontalHeaderItem(column)) header->setText(WTextToQString(text));
}

void CKWQTListCtrl::SetHorizontalHeaderVisible(int show) { horizontalHeader()->setVisible(show != 0); }

void CKWQTListCtrl::SetObjectName(const wchar_t* name) {
    setObjectName(WTextToQString(name));
    horizontalHeader()->setObjectName(objectName());
}

void CKWQTListCtrl::SortColumn(int column, int ascending) {
    // The times that column 1 shows are repeated in column 7 in a form that sorts.
    constexpr int kShown = 1;
    constexpr int kSortable = 7;
    const Qt::SortOrder order = ascending ? Qt::AscendingOrder : Qt::DescendingOrder;
    scrollToTop();
    sortItems(column == kShown && columnCount() > kSortable ? kSortable : column, order);
    horizontalHeader()->setSortIndicator(column, order);
    horizontalHeader()->setSortIndicatorShown(true);
}

// Rows.

bool CKWQTListCtrl::holds(int row, int column) const {
    return row >= 0 && row < rowCount() && column >= 0 && column < columnCount();
}

template <class Change>
void CKWQTListCtrl::changeItem(int row, int column, Change change) {
    if (QTableWidgetItem* const known = item(row, column)) {
        change(*known);
        return;
    }
    auto* const made = new QTableWidgetItem;
    if (alignments_.contains(column)) made->setTextAlignment(alignments_[column]);
    change(*made);
    setItem(row, column, made);
}

int CKWQTListCtrl::addRow(int row) {
    if (row < 0 || row > rowCount()) return -1;
    setRowCount(rowCount() + 1);
    forgetColours();
    return row;
}

int CKWQTListCtrl::InsertItem(int row, const wchar_t* text, int) {
    if (addRow(row) < 0) return -1;
    SetItemText(row, 0, text);
    return row;
}

int CKWQTListCtrl::InsertItem(int row, const wchar_t* text) {
    if (addRow(row) < 0) return -1;
    SetItemCheckBox(row);
    SetItemText(row, 1, text);
    return row;
}

int CKWQTListCtrl::InsertRow(int count) {
    if (count < 0) return -1;
    closeMenu();
    for (int row = 0; row < rowCount(); ++row)
        if (hasCheckBox(row)) item(row, 0)->setData(Qt::CheckStateRole, {});
    setRowCount(count);
    return 0;
}

int CKWQTListCtrl::DeleteAllItems() {
    closeMenu();
    coloured_.clear();
    setRowCount(0);
    if (headerBox_) headerBox_->setChecked(false);
    return 1;
}

int CKWQTListCtrl::GetItemText(int row, int column, wchar_t* buffer, int size) const {
    if (!holds(row, column)) return -1;
    const QTableWidgetItem* const cell = item(row, column);
    return cell ? CopyCharacters(cell->text(), buffer, size) : 0;
}

int CKWQTListCtrl::SetItemText(int row, int column, const wchar_t* text) {
    if (!holds(row, column)) return 0;
    changeItem(row, column, [text](QTableWidgetItem& cell) { cell.setText(WTextToQString(text)); });
    return 1;
}

std::intptr_t CKWQTListCtrl::dataOf(int row) const {
    const QTableWidgetItem* const first = item(row, 0);
    return first ? static_cast<std::intptr_t>(first->data(Qt::UserRole).toLongLong()) : 0;
}

unsigned long CKWQTListCtrl::GetItemData(int row) const {
    return static_cast<unsigned long>(holds(row) ? dataOf(row) : -1);
}

int CKWQTListCtrl::SetItemData(int row, unsigned long data) {
    if (!holds(row)) return 0;
    changeItem(row, 0, [data](QTableWidgetItem& first) {
        first.setData(Qt::UserRole, static_cast<qlonglong>(data));
    });
    return 1;
}

void CKWQTListCtrl::SetItemIcon(int row, int column, const wchar_t* path) {
    if (QTableWidgetItem* const cell = item(row, column)) cell->setIcon(QIcon(WTextToQString(path)));
}

void CKWQTListCtrl::SetToolTipText(int row, int column, const wchar_t* text) {
    if (QTableWidgetItem* const cell = item(row, column)) cell->setToolTip(WTextToQString(text));
}

void CKWQTListCtrl::SetItemWidget(int row, int column, void*) {
    if (!holds(row, column)) return;
    setCellWidget(row, column, new ButtonCell(*this, model()->index(row, column), rowHeight(row)));
}

void CKWQTListCtrl::buttonClicked(int row, int buttonId) {
    if (!item(row, 0)) return;
    const QPointer<CKWQTListCtrl> guard(this);
    notify(KW_LIST_BUTTON, row, 0, dataOf(row));
    if (guard) tellParent(KW_MSG_COMMAND, 0, nullptr, buttonId);
}

void CKWQTListCtrl::notify(KWListNotification code, int item, int subItem, std::intptr_t data) {
    KWListNotice notice{{}, item, subItem, data};
    tellParent(KW_MSG_NOTIFY, code, &notice, id_);
}

// Colours. Rows have the colour of the table until they are given one, and lose it when a row is added.

void CKWQTListCtrl::paintRow(int row, const QColor& colour) {
    if (!holds(row)) return;
    for (int column = 0; column < columnCount(); ++column)
        changeItem(row, column, [&colour](QTableWidgetItem& cell) { cell.setBackground(colour); });
    coloured_.insert(model()->index(row, 0));
}

void CKWQTListCtrl::forgetColours() {
    for (const QPersistentModelIndex& row : std::exchange(coloured_, {})) {
        for (int column = 0; column < columnCount(); ++column) {
            if (QTableWidgetItem* const cell = item(row.row(), column)) cell->setData(Qt::BackgroundRole, {});
        }
    }
}

void CKWQTListCtrl::SetHighlight(int on, int row) { paintRow(row, on ? kHighlight : kRowColour); }

void CKWQTListCtrl::SetCurWinlight(int on, int box) {
    paintRow(GetSelRow(box), on ? kCurrentWindow : kRowColour);
}

// Check boxes.

bool CKWQTListCtrl::hasCheckBox(int row) const {
    const QTableWidgetItem* const first = item(row, 0);
    return first && first->data(Qt::CheckStateRole).isValid();
}

int CKWQTListCtrl::SetItemCheckBox(int row) {
    if (!holds(row)) return 0;
    changeItem(row, 0, [this](QTableWidgetItem& first) {
        first.setData(kBoxNumber, ++lastBox_);
        first.setCheckState(Qt::Unchecked);
        first.setFlags(Qt::ItemIsEnabled);  // the list turns it on and off by itself
    });
    return 0;
}

int CKWQTListCtrl::GetCheck(int row) const {
    return hasCheckBox(row) && item(row, 0)->checkState() == Qt::Checked;
}

int CKWQTListCtrl::SetCheck(int row, int check) {
    if (!holds(row)) return 0;
    if (hasCheckBox(row)) item(row, 0)->setCheckState(check ? Qt::Checked : Qt::Unchecked);
    return 1;
}

bool CKWQTListCtrl::allChecked() const {
    for (int row = 0; row < rowCount(); ++row)
        if (!GetCheck(row)) return false;
    return rowCount() > 0;
}

int CKWQTListCtrl::SetAllCheck() {
    if (headerBox_) headerBox_->setChecked(allChecked());
    return 1;
}

void CKWQTListCtrl::headerClicked(bool checked) {
    for (int row = 0; row < rowCount(); ++row) SetCheck(row, checked);
    notify(KW_LIST_CHECK_ALL, checked, 0);
}

void CKWQTListCtrl::cellClicked(int row, int column) {
    if (column != 0 || !hasCheckBox(row)) return;
    const int checked = !GetCheck(row);
    SetCheck(row, checked);
    SetAllCheck();
    notify(KW_LIST_CHECK, checked, row);
}

void CKWQTListCtrl::cellDoubleClicked(int row, int column) {
    if (column == 0 && hasCheckBox(row))
        cellClicked(row, column);  // two quick clicks on a check box are two clicks
    else
        notify(KW_LIST_DOUBLE_CLICK, row, GetCurCheckBox(row), dataOf(row));
}

void CKWQTListCtrl::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Space)
        cellClicked(currentRow(), 0);
    else if (event->key() == Qt::Key_Return && currentRow() >= 0)
        cellDoubleClicked(currentRow(), 1);
    else
        QTableWidget::keyPressEvent(event);
}

// Asked for so rarely that the rows need no order by box.
int CKWQTListCtrl::GetSelRow(int box) {
    for (int row = 0; row < rowCount(); ++row)
        if (hasCheckBox(row) && GetCurCheckBox(row) == box) return row;
    return -1;
}

int CKWQTListCtrl::GetCurCheckBox(int row) {
    return hasCheckBox(row) ? item(row, 0)->data(kBoxNumber).toInt() : 0;
}

int CKWQTListCtrl::neighbour(int box, int step) {
    constexpr int kUnknown = -1;
    constexpr int kEnd = -2;
    const int row = GetSelRow(box);
    if (row < 0) return kUnknown;
    return holds(row + step) ? GetCurCheckBox(row + step) : kEnd;
}

// The menu of a row.

void CKWQTListCtrl::AddMenuAction(const wchar_t* text, int id) {
    if (menu_) {
        menu_->AddSeparator();
    } else {
        menu_ = CreateKWMenu(this);
        menu_->Create(0, {}, static_cast<QWidget*>(this), 0);
    }
    menu_->AddAction(text, id);
}

void CKWQTListCtrl::contextMenuEvent(QContextMenuEvent* event) {
    const bool byMouse = event->reason() == QContextMenuEvent::Mouse;
    menuRow_ = model()->index(byMouse ? rowAt(event->y()) : currentRow(), 0);
    if (!menu_ || !menuRow_.isValid()) return;
    const QPoint at =
        byMouse ? event->globalPos()
                : viewport()->mapToGlobal(visualRect(menuRow_.sibling(menuRow_.row(), 1)).bottomLeft());
    menu_->Popup(at.x(), at.y());
}

// Whoever points at a row means what it shows.
void CKWQTListCtrl::closeMenu() {
    menuRow_ = QPersistentModelIndex();
    if (menu_) menu_->Close();
}

void CKWQTListCtrl::Menu_OnAction(int id) {
    if (sink && menuRow_.isValid()) sink->ListMenu_OnAction(id, menuRow_.row());
}
